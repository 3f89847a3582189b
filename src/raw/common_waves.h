// What the four colours of a Bayer cell show alike. Each has noise of its own: so the products of the waves of two hold
// none of it on average, however dark it is.
#pragma once

#include <array>
#include <cstddef>

#include "raw/patch_stack.h"

namespace nyxe::raw {

// Waves run down by 0 to 7 periods a patch and across by -7 to 7, from column 1 on.
using WaveTable = std::array<std::array<float, kWaves>, kWaves / 2>;

inline float& at(WaveTable& table, int down, int across) {
    return table[static_cast<std::size_t>(down)][static_cast<std::size_t>(kWaves / 2 + across)];
}
inline float at(const WaveTable& table, int down, int across) {
    return table[static_cast<std::size_t>(down)][static_cast<std::size_t>(kWaves / 2 + across)];
}

// Calls body(down, across) for each wave, but not for the constant.
template <class Body> void each_wave(Body&& body) {
    constexpr int kHalf = kWaves / 2;
    for (int down = 0; down < kHalf; ++down)
        for (int across = 1 - kHalf; across < kHalf; ++across)
            if (down != 0 || across != 0) body(down, across);
}

// The waves of one frame's patch, in units of the noise and as the first place of the cell sees them.
class CommonWaves {
public:
    // `variances` are those of the noise.
    CommonWaves(const PatchStack& patch, std::size_t frame, const ColourValues& variances);

    // to += share * the mean product of two colours, one of each patch.
    void add_products(const CommonWaves& other, float share, WaveTable& to) const;

private:
    struct Amplitudes {
        WaveTable cosine, sine;
    };
    std::array<Amplitudes, 4> colours_;
    Amplitudes sums_{};
};

// The mean of each wave and its neighbours, which count less. `weigh` gives a further weight for a wave that runs down
// and across by so many periods.
template <class Weigh> WaveTable with_neighbours(const WaveTable& from, Weigh&& weigh) {
    constexpr int kHalf = kWaves / 2;
    WaveTable to{};
    for (int down = 0; down < kHalf; ++down)
        for (int across = 1 - kHalf; across < kHalf; ++across) {
            float sum = 0, weights = 0;
            for (int y = down - 1; y <= down + 1 && y < kHalf; ++y)
                for (int x = across - 1; x <= across + 1; ++x) {
                    if ((x == 0 && y == 0) || x <= -kHalf || x >= kHalf) continue;
                    const float weight = static_cast<float>((y == down ? 2 : 1) * (x == across ? 2 : 1)) * weigh(y, x);
                    // What runs down by -1 is what runs down by 1, seen from the other end.
                    sum += weight * (y < 0 ? at(from, -y, -x) : at(from, y, x));
                    weights += weight;
                }
            at(to, down, across) = sum / weights;
        }
    return to;
}

} // namespace nyxe::raw
