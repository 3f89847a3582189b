// The normal distribution, of mean 0 and deviation 1, and what black makes of noise that has it: samples cannot be
// darker than 0.
#pragma once

#include <cmath>
#include <numbers>

namespace nyxe {

inline double normal_density(double x) { return std::exp(-x * x / 2) / std::sqrt(2 * std::numbers::pi); }
inline double normal_share_below(double x) { return std::erfc(-x / std::numbers::sqrt2) / 2; }

// How far the middle lies above what `share` of all are below.
inline double normal_middle_above(double share) {
    double low = -5, high = 5;
    while (high - low > 1e-4) {
        const double middle = (low + high) / 2;
        (normal_share_below(-middle) > share ? low : high) = middle;
    }
    return low;
}

// The mean of noise that is cut off at 0, by how far its middle lies above.
inline double cut_normal_mean(double middle) { return middle * normal_share_below(middle) + normal_density(middle); }

} // namespace nyxe
