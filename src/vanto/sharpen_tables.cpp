#include "vanto/sharpen_tables.h"

#include <algorithm>
#include <cmath>

#include "base/convert.h"

namespace nyxe::vanto {

namespace {

constexpr int kKnee = 92; // detail from which the strength no longer changes

// Perceived brightness (of 255) at 64 evenly spaced levels from black to white.
constexpr std::uint8_t kBrightness[] = {0,   12,  25,  40,  55,  69,  81,  91,  101, 110, 119, 127, 134, 141, 148, 154,
                                        160, 165, 170, 174, 179, 182, 186, 190, 193, 196, 199, 202, 205, 207, 210, 212,
                                        214, 216, 218, 220, 222, 224, 226, 227, 229, 231, 232, 234, 235, 237, 238, 239,
                                        241, 242, 243, 244, 245, 246, 247, 248, 249, 250, 250, 251, 252, 253, 253, 254};

double brightness(int level) {
    const double position = 63.0 * level / (kSharpenLevels - 1);
    const int i = std::min(static_cast<int>(position), 62);
    const double t = position - i;
    return (kBrightness[i] * (1 - t) + kBrightness[i + 1] * t) / 255;
}

// Levels above 70 count five times, so that the caller's 0..107 spans the whole range.
int strength_of(int sharpness) { return std::clamp(sharpness < 70 ? sharpness : 5 * sharpness - 280, 0, 255); }

SharpenTables::Strengths strengths(int strength, double sigma) {
    SharpenTables::Strengths table{};
    for (int detail = 0; detail < static_cast<int>(table.size()); ++detail) {
        const double x = std::min(detail, kKnee - 34);
        table[static_cast<std::size_t>(detail)] =
            truncate<std::uint8_t>((1 - std::exp(-x * x / (2 * sigma * sigma))) * strength + 0.5);
    }
    return table;
}

int bonus(int level) {
    constexpr double kMost = 48;
    return static_cast<int>(std::clamp((brightness(level) - 0.5) / 0.2, 0.0, 1.0) * kMost);
}

int factor(int level) {
    constexpr struct {
        int below;
        int factor;
    } kClasses[] = {{406, 12}, {481, 10}, {594, 8}, {706, 6}, {1044, 4}, {1456, 2}, {kSharpenLevels, 1}};
    return std::find_if(std::begin(kClasses), std::end(kClasses), [&](const auto& c) { return level < c.below; })
        ->factor;
}

} // namespace

SharpenTables::SharpenTables(int sharpness)
    : inner(strengths(strength_of(sharpness), 5)), outer(strengths(strength_of(sharpness), 20)) {
    for (int level = 0; level < kSharpenLevels; ++level) {
        bright_bonus[static_cast<std::size_t>(level)] = static_cast<std::uint8_t>(bonus(level));
        detail_factor[static_cast<std::size_t>(level)] = static_cast<std::uint8_t>(factor(level));
    }
}

} // namespace nyxe::vanto
