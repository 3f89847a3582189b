/*
 * Runs one tile through the network on the neural engine. create() gives net_ a copy of the model,
 * weights made from the blob and a workspace of the size the engine asks for; run() then spreads
 * the window's interleaved 16-bit samples into float planes from 0 to 1, runs the net on them and
 * writes the result back. Runs of one object share net_ and planes_, so they must not overlap.
 */
#include "quietnet/engine_tiles.h"

#include <algorithm>
#include <utility>

#include "nyxe/nyxe.h"
#include "quietnet/engine_weights.h"

namespace nyxe::quietnet {

using namespace engine;

namespace {

constexpr int kPlanes = 4;
constexpr std::size_t kTilePlanes = std::size_t{kPlanes} * kTileSide * kTileSide;
constexpr float kOne = 65535;

// Calls visit(sample of the tile, sample of the planes) for the window's samples.
template <class Visit> void for_samples(const TileAxis::Window& rows, const TileAxis::Window& columns, Visit visit) {
    // The planes are as tight as the window: in one 2 high and 3 wide, y = 1 and x = 2 of plane 1
    // is at (1 * 2 + 1) * 3 + 2 = 11.
    const auto width = static_cast<std::size_t>(columns.length()), height = static_cast<std::size_t>(rows.length());
    for (std::size_t y = 0; y < height; ++y) {
        const std::size_t line = (y + static_cast<std::size_t>(rows.begin)) * kTileSide;
        for (std::size_t plane = 0; plane < kPlanes; ++plane)
            for (std::size_t x = 0; x < width; ++x)
                visit((line + static_cast<std::size_t>(columns.begin) + x) * kPlanes + plane,
                      (plane * height + y) * width + x);
    }
}

} // namespace

int EngineTiles::create(std::span<const std::uint8_t> model, std::span<const std::uint8_t> network) {
    OwnedNet::Memory copy(model.size()), workspace(qubo_query_model(model.data(), kWorkspaceSize));
    if (!copy || !workspace) return KEL_NYXE_ERR_NO_MEMORY;
    // Has to come before engine_weights, which reads the weights' size and the layers from the
    // copy.
    std::copy(model.begin(), model.end(), copy.begin());
    OwnedNet::Memory weights = engine_weights(copy, network);
    if (!weights) return KEL_NYXE_ERR_NO_MEMORY;
    return static_cast<int>(net_.create(std::move(copy), std::move(weights), std::move(workspace)));
}

int EngineTiles::run(const TileAxis::Window& rows, const TileAxis::Window& columns, const std::uint16_t* input,
                     std::uint16_t* output) {
    // Sized once, for a full tile in and out, so later windows need no new memory.
    if (!planes_) planes_ = Buffer<float>(2 * kTilePlanes);
    if (!planes_) return KEL_NYXE_ERR_NO_MEMORY;
    float *in = planes_.data(), *out = in + kTilePlanes;
    for_samples(rows, columns, [&](std::size_t sample, std::size_t at) { in[at] = input[sample] * (1 / kOne); });

    constexpr std::uint32_t kTight[] = {1, 1, 1, 1};
    const std::uint32_t shape[] = {1, kPlanes, static_cast<std::uint32_t>(rows.length()),
                                   static_cast<std::uint32_t>(columns.length()), 1};
    qubo_set_input_shape5d(net(), 0, shape);
    qubo_set_input_layout(net(), 0, kPlanar);
    qubo_set_input_shape4d(net(), 0, kTight);
    qubo_set_input_data_type(net(), 0, kF32);
    qubo_set_input_data(net(), 0, in);
    qubo_set_output_layout(net(), 0, kPlanar);
    qubo_set_output_shape5d(net(), 0, shape);
    qubo_set_output_shape4d(net(), 0, kTight);
    qubo_set_output_data_type(net(), 0, kF32);
    qubo_set_output_data(net(), 0, out);
    const std::uint32_t result = qubo_net_run(net(), 0);
    // `output` is still untouched when the engine fails.
    if (result != kNetOk) return static_cast<int>(result);

    for_samples(rows, columns, [&](std::size_t sample, std::size_t at) {
        // The clamp keeps the value within what 16 bits can hold; adding 0.5 rounds, so 0.5
        // becomes 32768.
        output[sample] = static_cast<std::uint16_t>(std::clamp(out[at], 0.0f, 1.0f) * kOne + 0.5f);
    });
    return KEL_NYXE_OK;
}

} // namespace nyxe::quietnet
