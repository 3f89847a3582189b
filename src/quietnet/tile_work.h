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

// What the context's result frame needs.
std::size_t result_samples(const QuietnetContext& context);

// Denoises the frame in place. It stays as it was unless every tile went well.
int Quietnet_RunTiles(QuietnetContext& context, const QuietnetParam& param, std::uint16_t* samples,
                      const Progress& progress);

} // namespace nyxe::quietnet
