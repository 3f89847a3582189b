// Where each colour lies in the 2 x 2 Bayer cell. Positions count in raster order: 0 and 1 on the even row, 2 and 3
// on the odd one.
#pragma once

#include <array>

#include "nyxe/nyxe.h"

namespace nyxe {

enum BayerChannel { kRed = 0, kGreenOnRed = 1, kGreenOnBlue = 2, kBlue = 3 };

// The channel at each position. Unknown orders count as RGGB.
constexpr std::array<int, 4> bayer_channels(int order) {
    switch (order) {
    case ZBP_GRBG: return {kGreenOnRed, kRed, kBlue, kGreenOnBlue};
    case ZBP_GBRG: return {kGreenOnBlue, kBlue, kRed, kGreenOnRed};
    case ZBP_BGGR: return {kBlue, kGreenOnBlue, kGreenOnRed, kRed};
    default: return {kRed, kGreenOnRed, kGreenOnBlue, kBlue};
    }
}

// The position of each channel: the inverse of bayer_channels, and for these four orders the same table.
constexpr std::array<int, 4> bayer_positions(int order) {
    std::array<int, 4> positions{};
    const std::array<int, 4> channels = bayer_channels(order);
    for (int position = 0; position < 4; ++position)
        positions[static_cast<std::size_t>(channels[static_cast<std::size_t>(position)])] = position;
    return positions;
}

// Spreads three values R, G, B over the four positions.
template <class T> constexpr std::array<T, 4> bayer_spread(const T* rgb, int order) {
    constexpr int kColour[4] = {0, 1, 1, 2};
    std::array<T, 4> spread{};
    const std::array<int, 4> channels = bayer_channels(order);
    for (std::size_t position = 0; position < 4; ++position) spread[position] = rgb[kColour[channels[position]]];
    return spread;
}

constexpr bool is_bayer_order(int order) { return order >= ZBP_RGGB && order <= ZBP_BGGR; }

} // namespace nyxe
