/*
 * Builds on first use, and then keeps, a table of 65536 normal quantiles, so that sixteen random
 * bits become a normal value by one lookup.
 */
#include "simulator/random.h"

#include <cmath>
#include <vector>

namespace nyxe::sim {

const float* normal_table() {
    static const std::vector<float> table = [] {
        std::vector<float> values(65536);
        double x = 0; // Newton's steps from one quantile to the next, outward from the middle
        // Solves only the upper half: the distribution is symmetric, so entry 65535 - i is the
        // negative of entry i.
        for (int i = 32768; i < 65536; ++i) {
            const double target = (i + 0.5) / 65536;
            for (int step = 0; step < 20; ++step) {
                const double below = 0.5 * std::erfc(-x / std::sqrt(2.0));
                const double density = std::exp(-x * x / 2) / std::sqrt(2 * 3.14159265358979323846);
                x += (target - below) / density;
            }
            values[static_cast<std::size_t>(i)] = static_cast<float>(x);
            values[static_cast<std::size_t>(65535 - i)] = static_cast<float>(-x);
        }
        return values;
    }();
    return table.data();
}

} // namespace nyxe::sim
