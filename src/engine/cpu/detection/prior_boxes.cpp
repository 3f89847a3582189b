/*
 * Lays a fixed set of boxes around the centre of every feature cell and writes them to channel 0
 * of the output, with their variances in channel 1. The run function first checks that the layer's
 * sizes make exactly the promised number of boxes, since the loop over cells advances by that
 * number while write_cell follows the sizes. Clipping comes after all boxes are written.
 */
#include <cmath>

#include "engine/core/grid.h"
#include "engine/core/log.h"
#include "engine/cpu/detection/detection.h"
#include "engine/layers/statistics.h"

namespace nyxe::engine {
namespace {

// Appends boxes around one centre, as left, top, right and bottom over the image's size.
struct BoxWriter {
    float* next;
    float centre_x, centre_y, image_width, image_height;

    void box(float width, float height) {
        const float half_width = width * 0.5f, half_height = height * 0.5f;
        *next++ = (centre_x - half_width) / image_width;
        *next++ = (centre_y - half_height) / image_height;
        *next++ = (centre_x + half_width) / image_width;
        *next++ = (centre_y + half_height) / image_height;
    }
};

// The plain square is written for every minimum size anyway, so ratios of 1 are skipped. Counting
// and writing both ask here and must agree.
bool is_square(float ratio) { return std::abs(static_cast<double>(ratio) - 1.0) < 1e-6; }

// Has to match what write_cell writes. Two minimum sizes with maximum sizes and the ratios 1, 2
// and 0.5 give (2 + 0 + 1 + 1) * 2 = 8.
std::uint32_t boxes_of_a_cell(const KelN_PriorBoxLayer& layer) {
    std::uint32_t shapes = layer.maximum_count > 0 ? 2 : 1;
    for (std::uint32_t i = 0; i < layer.aspect_count; ++i) shapes += is_square(layer.aspect_ratios[i]) ? 0 : 1;
    return shapes * layer.minimum_count;
}

void write_cell(const KelN_PriorBoxLayer& layer, BoxWriter writer) {
    for (std::uint32_t k = 0; k < layer.minimum_count; ++k) {
        const float size = layer.minimum_sizes[k];
        writer.box(size, size);
        if (layer.maximum_count > 0) {
            // The geometric mean: sizes 30 and 60 give a square of about 42.4.
            const float between = std::sqrt(size * layer.maximum_sizes[k]);
            writer.box(between, between);
        }
        for (std::uint32_t i = 0; i < layer.aspect_count; ++i) {
            if (is_square(layer.aspect_ratios[i])) continue;
            // Keeps the area and sets width over height to the ratio: size 10 with ratio 4 becomes
            // 20 x 5.
            const double stretch = std::sqrt(static_cast<double>(layer.aspect_ratios[i]));
            writer.box(static_cast<float>(size * stretch), static_cast<float>(size / stretch));
        }
    }
}

} // namespace

std::uint32_t mf_KelN_PriorBox_OpEnv_Run(const OperatorCall& call) {
    const auto& layer = call.layer<KelN_PriorBoxLayer>();
    if (call.output().type != kF32) return KELN_FAIL(kNetUnsupported, "Error: Unsupported Data Type (U8) in priorbox.");
    constexpr std::uint32_t kMost = KelN_PriorBoxLayer::kSizes;
    // The counts are checked first because boxes_of_a_cell reads that many ratios. A maximum size
    // is needed for each minimum one, as write_cell takes both by the same index.
    if (layer.minimum_count > kMost || layer.maximum_count > kMost || layer.aspect_count > kMost ||
        (layer.maximum_count > 0 && layer.maximum_count < layer.minimum_count) ||
        boxes_of_a_cell(layer) != layer.boxes_per_cell)
        return KELN_FAIL(kNetInvalid, "Error: the sizes in priorbox do not make %u boxes.", layer.boxes_per_cell);

    const std::uint32_t *features = call.input(0).shape, *image = call.input(1).shape;
    const auto out = grid<float>(call.output());
    const auto height = static_cast<float>(layer.image_height != 0 ? layer.image_height : image[kH]);
    const auto width = static_cast<float>(layer.image_width != 0 ? layer.image_width : image[kW]);
    // A step of about zero means that the cells share the image evenly: 300 over 10 cells is 30,
    // which puts cell 2 with offset 0.5 at 75.
    const auto step = [](float given, float extent, std::uint32_t cells) {
        return std::abs(given) < 1e-6f ? extent / static_cast<float>(cells) : given;
    };
    const float step_y = step(layer.step_height, height, features[kH]);
    const float step_x = step(layer.step_width, width, features[kW]);
    float* boxes = out.row(0, 0, 0, 0);
    for (std::uint32_t y = 0; y < features[kH]; ++y)
        for (std::uint32_t x = 0; x < features[kW]; ++x, boxes += 4 * layer.boxes_per_cell)
            write_cell(layer, {boxes, step_x * (static_cast<float>(x) + layer.offset),
                               step_y * (static_cast<float>(y) + layer.offset), width, height});
    // In place and on the boxes alone; a value that is not a number becomes 0.
    if (layer.clips != 0)
        map(
            out.at(kChannel, 0), [](float x) { return x > 0.0f ? std::min(x, 1.0f) : 0.0f; },
            Grid<const float>(out.at(kChannel, 0)));
    float* variances = out.row(0, 1, 0, 0);
    // A single variance serves all values, otherwise four take turns: value 6 gets number 2.
    for (std::ptrdiff_t i = 0; i < out.extent[kRow]; ++i)
        variances[i] = layer.variances[layer.variance_count == 1 ? 0 : i % 4];
    return kNetOk;
}

} // namespace nyxe::engine
