/*
 * Tabulates a bell-shaped weight over all sample values, with one side optionally held at 1.
 */
#include "nyxa/blend/preference.h"

#include <cmath>
#include <cstddef>

namespace nyxe {

std::vector<float> build_gaussian_lut(const Preference& preference, int bits) {
    std::vector<float> table(std::size_t{1} << bits);
    for (std::size_t i = 0; i < table.size(); ++i) {
        // Dividing by 1 << (bits - 8) gives 8-bit levels, so `bits` must be at least 8: at 10
        // bits, index 512 is level 128.
        const float distance =
            static_cast<float>(i) / static_cast<float>(1 << (bits - 8)) - static_cast<float>(preference.centre);
        const bool flat = (preference.shape == Preference::kFlatAbove && distance >= 0) ||
                          (preference.shape == Preference::kFlatBelow && distance < 0);
        table[i] = flat ? 1.0f : std::exp(-distance * distance / (2 * preference.width * preference.width));
    }
    return table;
}

} // namespace nyxe
