#include "engine/cpu/convolution/weight_orders.h"

#include <algorithm>
#include <limits>
#include <type_traits>

namespace nyxe::engine {
namespace {

// Gives every weight to `take`, in the order of plain kernels.
template <class Stored, class Take>
void restore(const TransformedKernels& shape, const Stored* transformed, const Take& take) {
    using Sum = std::conditional_t<std::is_same_v<Stored, float>, float, int>;
    const int depth = shape.dimensions == 3 ? 3 : 1;
    const std::ptrdiff_t blocks = (shape.outputs + 3) / 4, position = blocks * shape.inputs * 4;
    // Along an axis: g0 is the first value, g1 the second less the third, g2 the last.
    const auto axis = [](int tap, auto&& value) { return tap == 1 ? value(1) - value(2) : value(tap == 0 ? 0 : 3); };
    const int scale = std::is_same_v<Stored, float> ? 1 : shape.dimensions == 3 ? 8 : 4;
    for (int o = 0; o < shape.outputs; ++o) {
        for (int c = 0; c < shape.channels; ++c) {
            const Stored* from = transformed + (o / 4 * std::ptrdiff_t{shape.inputs} + c) * 4 + o % 4;
            const auto at = [&](int z, int y, int x) {
                return static_cast<Sum>(from[((z * 4 + y) * 4 + x) * position]);
            };
            for (int z = 0; z < depth; ++z) {
                for (int y = 0; y < 3; ++y) {
                    for (int x = 0; x < 3; ++x) {
                        const auto plane = [&](int i) {
                            return axis(y, [&](int j) { return axis(x, [&](int k) { return at(i, j, k); }); });
                        };
                        const Sum value = depth == 3 ? axis(z, plane) : plane(0);
                        take(value / static_cast<Sum>(scale));
                    }
                }
            }
        }
    }
}

} // namespace

void restore_kernels(const TransformedKernels& shape, const float* transformed, float* kernels) {
    restore(shape, transformed, [&](float weight) { *kernels++ = weight; });
}

bool restore_kernels(const TransformedKernels& shape, const std::int16_t* transformed, std::uint8_t* kernels,
                     std::int32_t& zero) {
    constexpr int kFastest = 128;
    std::uint8_t* next = kernels;
    int least = std::numeric_limits<int>::max(), most = std::numeric_limits<int>::min();
    restore(shape, transformed, [&](int weight) {
        least = std::min(least, weight);
        most = std::max(most, weight);
        *next++ = static_cast<std::uint8_t>(weight + kFastest);
    });
    if (next != kernels && most - least > 255) return false;
    zero = next == kernels ? kFastest : std::clamp(kFastest, -least, 255 - most);
    if (zero != kFastest)
        std::transform(kernels, next, kernels,
                       [&](std::uint8_t weight) { return static_cast<std::uint8_t>(weight + zero - kFastest); });
    return true;
}

} // namespace nyxe::engine
