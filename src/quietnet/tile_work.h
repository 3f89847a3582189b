// Cuts the frame into tiles, puts several at a time through the network and joins the results.
#pragma once

#include <cstddef>
#include <cstdint>

#include "quietnet/context.h"
#include "quietnet/progress.h"
#include "quietnet/quietnet.h"

namespace nyxe::quietnet {

// Of one tile: its four Bayer planes, interleaved.
constexpr std::size_t kTensorValues = static_cast<std::size_t>(kTileSide) * kTileSide * 4;

int Quietnet_RunTiles(QuietnetContext& context, const QuietnetParam& param, View<const std::uint16_t> noisy,
                      View<std::uint16_t> denoised, const Progress& progress);

} // namespace nyxe::quietnet
