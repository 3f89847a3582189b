// Cuts the frame into tiles, puts them through the tensor processor three at a time and joins the results.
#pragma once

#include <cstddef>
#include <cstdint>

#include "quietnet/context.h"
#include "quietnet/quietnet.h"

namespace nyxe {

// Of one tile: its four Bayer planes, interleaved.
constexpr std::size_t kTensorValues = static_cast<std::size_t>(kTileSide) * kTileSide * 4;

// What the context's result frame needs.
std::size_t result_samples(const QuietnetContext& context);

// What the caller asks about whether to go on; without a callback always yes.
struct Progress {
    KEL_NYXE_ProgressCallback callback = nullptr;
    void* parameter = nullptr;

    bool cancelled() const { return callback != nullptr && callback(0, 0, parameter) == KEL_NYXE_ERR_CANCELLED; }
};

// Denoises the frame in place. It stays as it was unless every tile went well.
int Quietnet_RunTiles(QuietnetContext& context, const QuietnetParam& param, std::uint16_t* samples,
                      const Progress& progress);

} // namespace nyxe
