/*
 * Fills the lookup tables that sharpening reads for each cell, so that the exponentials and
 * logarithms are worked out once per tuning. Strength follows detail in two tables that differ
 * only in how fast they rise. The gain and gray tables go through Tone, which lifts a level by the
 * tone settings and then reads off how bright it looks. Black and white are those of green alone.
 */
#include "vanto/sharpen_tables.h"

#include <algorithm>
#include <cmath>
#include <cstddef>
#include <iterator>

#include "base/convert.h"

namespace nyxe::vanto {

namespace {

// Perceived brightness, of 255, at evenly spaced levels from black to white.
constexpr std::uint8_t kCurve[] = {0,   12,  25,  40,  55,  69,  81,  91,  101, 110, 119, 127, 134, 141, 148, 154,
                                   160, 165, 170, 174, 179, 182, 186, 190, 193, 196, 199, 202, 205, 207, 210, 212,
                                   214, 216, 218, 220, 222, 224, 226, 227, 229, 231, 232, 234, 235, 237, 238, 239,
                                   241, 242, 243, 244, 245, 246, 247, 248, 249, 250, 250, 251, 252, 253, 253, 254};
constexpr int kLast = static_cast<int>(std::size(kCurve)) - 1;

// Both take and give values from 0 to 1.
float CurveLookup(float x) {
    const float place = std::clamp(x, 0.0f, 1.0f) * kLast;
    // Held one short of the last entry so that i + 1 exists: an x of 1 gives i = 62 and t = 1,
    // which is 254 / 255.
    const int i = std::min(static_cast<int>(place), kLast - 1);
    const float t = place - static_cast<float>(i);
    return (static_cast<float>(kCurve[i]) * (1 - t) + static_cast<float>(kCurve[i + 1]) * t) / 255;
}

float CurveInverseLookup(float y) {
    const float wanted = y * 255;
    const std::uint8_t* next =
        std::find_if(kCurve, kCurve + kLast, [&](std::uint8_t value) { return value >= wanted; });
    if (next == kCurve + kLast) return 1;
    if (next == kCurve) return 0;
    // The entry before next is below wanted and next is not, so the two differ even though the
    // curve repeats 250 and 253.
    const float t = (wanted - static_cast<float>(next[-1])) / static_cast<float>(next[0] - next[-1]);
    return (static_cast<float>(next - kCurve - 1) + t) / kLast;
}

// Levels above 70 count five times, so that 0 to 107 spans the whole range.
int strength_of(int level) { return std::clamp(level < 70 ? level : 5 * level - 280, 0, 255); }

// From nothing on flat areas to the main strength, and on toward the one of the strongest edges before the knee.
SharpenTables::Strengths strengths(float sigma, int main, int edges, int knee) {
    constexpr int kTurn = 33; // steps before the knee
    const int end = std::clamp(knee, 1, 128);
    const int turn = std::max(end - kTurn, 0);
    SharpenTables::Strengths table{};
    for (int detail = 0; detail < static_cast<int>(table.size()); ++detail) {
        const int x = std::min(detail, end - 1);
        double strength = 0;
        if (x < turn) {
            strength = (1 - std::exp(-static_cast<float>(x * x) / (2 * sigma * sigma))) * static_cast<float>(main);
        } else {
            // With knee 92, main 200 and edges 100, this part starts at detail 59 with 179 and
            // comes down to 103 at 91, where x stays for stronger detail.
            const float way = std::exp(-static_cast<float>((end + 10 - x) * (end + 10 - x)) / 800);
            strength = (1 - way - 0.113) * (main - edges) + edges;
        }
        table[static_cast<std::size_t>(detail)] = truncate<std::uint8_t>(strength + 0.5);
    }
    return table;
}

int factor(int level) {
    constexpr struct {
        int below;
        int factor;
    } kClasses[] = {{406, 12}, {481, 10}, {594, 8}, {706, 6}, {1044, 4}, {1456, 2}, {kSharpenLevels, 1}};
    // The last class ends at kSharpenLevels, so a level below that always finds one.
    return std::find_if(std::begin(kClasses), std::end(kClasses), [&](const auto& c) { return level < c.below; })
        ->factor;
}

// How bright a level is going to look.
class Tone {
public:
    Tone(const SharpenTuning& tuning, int black, int white) : black_(black), range_(std::max(white - black, 1)) {
        // Up to 83 the tone level brightens nothing and tau_ stays 1. A level of 150 with weight
        // 70 gives 0.8 and a tau_ of 1.8.
        const float brighter = static_cast<float>(tuning.toneLevel * 1.2 / 100) - 1;
        tau_ = std::max(static_cast<float>(brighter / 70.0 * tuning.toneWeight + 1), 1.0f);
    }

    float brightness(int level) const { return CurveLookup(share(toned(level))); }

private:
    float share(int level) const { return static_cast<float>(level - black_) / static_cast<float>(range_); }

    int toned(int level) const {
        // A tau_ of 1 would divide by log 1, which is 0. Above it, 0 and 1 stay in place and what
        // lies between rises: with 1.8, a brightness of 0.5 becomes log 1.4 / log 1.8, about 0.57.
        if (tau_ - 1 < 1e-6f || level <= black_) return level;
        const double lifted = std::log((tau_ - 1.0) * CurveLookup(share(level)) + 1) / std::log(tau_);
        const float back = CurveInverseLookup(static_cast<float>(std::clamp(lifted, 0.0, 1.0)));
        return static_cast<int>(static_cast<double>(back) * range_ + black_ + 0.5);
    }

    int black_, range_;
    float tau_;
};

int bright_gain(float brightness) {
    // This is 1024 up to a brightness of 0.5, 1280 at 0.6 and 1536 from 0.7 on.
    return truncate<int>((std::clamp((brightness - 0.5) / 0.2, 0.0, 1.0) * 0.5 + 1) * 1024 + 0.5);
}

// The darker a level, the more gray; none where it looks brighter than a limit, and none beyond kMostDark levels.
void fill_gray(std::array<std::uint16_t, kSharpenLevels>& gray, const Tone& tone, int black, int white, int level) {
    constexpr int kMostDark = 126;
    gray = {};
    const float strength = static_cast<float>(std::clamp(level, 1, 100));
    const bool wider = strength > 79;
    const float limit = wider ? ((strength - 80) * 0.6f + 20) / 255 : 20 / 255.0f;
    const float most = wider ? 1 : strength * 0.01f + 0.2f;
    const float least_bright = std::min(limit, tone.brightness(black + kMostDark));
    // Strength 50 gives 717 at black, where brightness is 0, and 358 halfway to least_bright.
    // Brightness does not fall as levels rise, so the first one above the limit ends the loop.
    for (int v = black; v < std::min(white, black + kMostDark); ++v) {
        const float brightness = tone.brightness(v);
        if (brightness > least_bright) break;
        gray[static_cast<std::size_t>(v)] =
            truncate<std::uint16_t>(most * (1 - brightness / least_bright) * 1024 + 0.5);
    }
}

} // namespace

SharpenTables::SharpenTables(const SharpenTuning& tuning, int green) {
    const int edges = strength_of(tuning.baseSharpLevel);
    // With knee 0, strengths() holds x at 0 and uses only its second part, where equal main and
    // edges cancel out. Both tables then hold the strongest edges' strength throughout.
    const int main = tuning.knee != 0 ? strength_of(tuning.sharpLevel) : edges;
    inner = strengths(5, main, edges, tuning.knee);
    outer = strengths(20, main, edges, tuning.knee);

    const int black = std::clamp(tuning.blackLevel[static_cast<std::size_t>(green)], 0, kSharpenLevels - 1);
    // Black is limited first, since clamp needs a lower bound that is not above the upper one;
    // white then cannot lie below black.
    const int white = std::clamp(tuning.whiteLevel[static_cast<std::size_t>(green)], black, kSharpenLevels - 1);
    const Tone tone(tuning, black, white);
    for (int level = 0; level < kSharpenLevels; ++level) {
        const auto at = static_cast<std::size_t>(level);
        detail_factor[at] = static_cast<std::uint8_t>(factor(level));
        gain[at] = static_cast<std::uint16_t>(bright_gain(tone.brightness(std::min(level, white))));
    }
    fill_gray(gray, tone, black, white, tuning.darkLevel);
}

} // namespace nyxe::vanto
