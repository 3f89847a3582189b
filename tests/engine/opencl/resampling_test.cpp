/*
 * Compares layers that read their input at computed places with known results: resizing, sampling
 * by a grid, camera pictures to colours and back, prior boxes and shifted comparisons, and beside
 * them a plain scale with bias. Each function returns a list of Case objects, which the suites at
 * the end run through GpuOperator in its four forms. Most of the resizing cases rely on the
 * processor's result, while the others describe each output element by a small formula over the
 * same input. Those formulas favour plainness over speed, so the tensors are small.
 */
#include "engine/layers/resampling.h"

#include <bit>

#include "engine/layers/camera.h"
#include "engine/layers/statistics.h"
#include "gpu_operator.h"

namespace nyxe::engine::testing {
namespace {

const Floats kInput({2, 3, 7, 11}, noise);

std::vector<Case> resizes() {
    std::vector<Case> all;
    // 0 sets neither rule, 1 aligns the corners, 2 uses half pixels; both together follow in the
    // next loop.
    for (const std::uint32_t flags : {0u, 1u, 2u})
        for (const std::uint32_t width : {27u, 5u, 21u, 22u}) {
            Case one{"resize_bilinear_" + std::to_string(flags) + "_to_" + std::to_string(width),
                     OneLayer(Op::ResizeBilinear)};
            one.layer.input(kInput);
            auto& layer = one.layer.parameters<KelN_ResizeBilinearLayer>();
            layer.aligns_corners = flags == 1;
            layer.half_pixels = flags == 2;
            layer.height = 12;
            layer.width = width;
            all.push_back(one);
        }
    // Corners on corners, yet centres on centres: the last places lie far behind the input.
    for (const std::uint32_t rows : {7u, 3000u})
        for (const std::uint32_t height : {2u, 3u, 6u, 12u}) {
            Case one{"resize_bilinear_of_" + std::to_string(rows) + "_rows_to_" + std::to_string(height),
                     OneLayer(Op::ResizeBilinear)};
            one.layer.input(Floats({2, 3, rows, 11}, noise));
            auto& layer = one.layer.parameters<KelN_ResizeBilinearLayer>();
            layer.aligns_corners = layer.half_pixels = 1;
            layer.height = height;
            layer.width = height == 6 ? 21 : height; // 21: half a sample a step
            all.push_back(one);
        }
    for (const std::uint32_t mode : {0u, 1u, 2u}) {
        Case one{"resize_nearest_" + std::to_string(mode), OneLayer(Op::ResizeNearestNeighbor)};
        one.layer.input(kInput);
        auto& layer = one.layer.parameters<KelN_ResizeNearestNeighborLayer>();
        layer.mode = mode;
        // Neither 13 from 7 nor 29 from 11 is a whole factor, so the chosen elements are not
        // evenly repeated.
        layer.height = 13;
        layer.width = 29;
        all.push_back(one);
    }
    for (const std::uint32_t factor : {2u, 3u}) {
        Case one{"upsample_" + std::to_string(factor), OneLayer(Op::UpSample)};
        one.layer.input(kInput);
        one.layer.parameters<KelN_UpSampleLayer>().factor = factor;
        // A factor other than 1 shows whether the values are scaled as well as repeated.
        one.layer.parameters<KelN_UpSampleLayer>().multiplier = 0.5f;
        all.push_back(one);
    }
    TensorForm deep;
    deep.layout = kPlanar5D;
    const Floats volume({1, 2, 3, 9, 4}, noise);
    Case doubled{"upsample3d_2x2x2", OneLayer(Op::UpSample3D, {deep})};
    doubled.layer.input(volume, deep);
    auto* words = &doubled.layer.parameters<std::uint32_t>();
    words[8] = words[9] = words[10] = 2;
    doubled.expected = [=] {
        // Whole division repeats each element twice along each axis: rows 4 and 5 of the output
        // both take row 2.
        return made({1, 2, 6, 18, 8}, [&](Index i) { return at(volume, {i.n, i.c, i.h / 2, i.w / 2, i.d / 2}); });
    };
    all.push_back(doubled);
    return all;
}

// Places between elements, also outside the input.
std::vector<Case> samplings() {
    std::vector<Case> all;
    // The last axis holds the pair of x and y for one output place. The values reach from -1.2 to
    // 1.2, so some places fall outside the input.
    const Floats grid({2, 5, 19, 2}, [](std::size_t i) { return 1.2f * noise(i); });
    for (const std::uint32_t border : {0u, 1u}) {
        Case one{border == 0 ? "grid_sample_4d" : "grid_sample_4d_with_edges", OneLayer(Op::GridSample)};
        one.layer.input(kInput).input(grid);
        auto* words = &one.layer.parameters<std::uint32_t>();
        words[9] = border;
        words[10] = 1; // -1 and 1 are the outer elements' middles
        one.expected = [=] {
            return made({2, 3, 5, 19}, [&](Index i) {
                const auto place = [&](std::uint32_t axis, int size) {
                    // Maps -1 to 0 and 1 to size - 1. A grid value of 1.2 on the width of 11 gives
                    // 2.2 / 2 * 10 = 11, one element behind the last: without edges it yields 0,
                    // with edges it is held at 10.
                    const float p = (at(grid, {i.n, i.h, i.w, axis, 0}) + 1) / 2 * static_cast<float>(size - 1);
                    return border == 0 ? p : std::min(std::max(p, 0.0f), static_cast<float>(size - 1));
                };
                const float x = place(0, 11), y = place(1, 7);
                float sum = 0;
                // Goes over the whole input, though only elements less than one step away have a
                // weight above zero. Neighbours outside the input are not visited and so count as
                // zero.
                for (int h = 0; h < 7; ++h)
                    for (int w = 0; w < 11; ++w)
                        sum += std::max(0.0f, 1 - std::abs(x - static_cast<float>(w))) *
                               std::max(0.0f, 1 - std::abs(y - static_cast<float>(h))) *
                               at(kInput, {i.n, i.c, static_cast<std::uint32_t>(h), static_cast<std::uint32_t>(w), 0});
                return sum;
            });
        };
        one.tolerance = 3; // places of 16 bits
        all.push_back(one);
    }
    TensorForm deep;
    deep.layout = kPlanar5D;
    const Floats volume({1, 2, 5, 9, 4}, noise);
    // Whole numbers, so that 16 bits hold the places.
    const Floats places({1, 3, 7, 3, 6}, [](std::size_t i) { return static_cast<float>(i % 3) - 1; });
    Case one{"grid_sample_5d", OneLayer(Op::GridSample, {deep})};
    one.layer.input(volume, deep).input(places, deep);
    (&one.layer.parameters<std::uint32_t>())[10] = 1;
    one.expected = [=] {
        return made({1, 2, 6, 7, 3}, [&](Index i) {
            const auto place = [&](std::uint32_t axis, float size) {
                // In memory the places run by depth, height, width and then axis, which in this
                // layout makes them the channel, depth, height and width of the tensor. That is
                // why the output's d, h and w are given in another order here.
                return (at(places, {i.n, i.d, i.w, axis, i.h}) + 1) / 2 * (size - 1);
            };
            float sum = 0;
            for (std::uint32_t d = 0; d < 4; ++d)
                for (std::uint32_t h = 0; h < 5; ++h)
                    for (std::uint32_t w = 0; w < 9; ++w) {
                        const auto near = [](float p, std::uint32_t k) {
                            return std::max(0.0f, 1 - std::abs(p - static_cast<float>(k)));
                        };
                        // Axis 0 is the width, 1 the height and 2 the depth.
                        sum += near(place(0, 9), w) * near(place(1, 5), h) * near(place(2, 4), d) *
                               at(volume, {0, i.c, h, w, d});
                    }
            return sum;
        });
    };
    all.push_back(one);
    return all;
}

std::vector<Case> pictures() {
    std::vector<Case> all;
    // Turns noise from -1 to 1 into whole numbers from 0 to 255.
    const auto byte = [](std::size_t i) { return std::floor(127.5f * (noise(i) + 1)); };
    TensorForm camera;
    camera.layout = kNv21;
    // Chroma rows are half as many as luma rows; what follows them has no meaning. The last of an odd number of rows
    // has the chroma of those above it.
    for (const std::uint32_t height : {6u, 5u, 4u}) {
        const bool u_first = height == 4;
        // The first channel is the luma plane. The second holds the chroma rows, in which the two
        // colour values of a pair of pixels stand side by side.
        const Floats picture({1, 2, height, 20}, byte);
        Case colours{u_first       ? "nv12_to_rgb"
                     : height == 6 ? "nv21_to_rgb"
                                   : "nv21_to_rgb_of_odd_height",
                     OneLayer(Op::NV21ToRGB)};
        camera.layout = u_first ? kNv12 : kNv21;
        colours.layer.input(picture, camera);
        colours.expected = [=] {
            return made({1, 3, height, 20}, [&](Index i) {
                // pair is the first column of two that share their chroma. With a height of 5, row
                // 4 would ask for chroma row 2, but there are only 5 / 2 = 2 rows, so it takes row
                // 1.
                const std::uint32_t pair = i.w / 2 * 2, row = std::min(i.h / 2, height / 2 - 1);
                const float y = at(picture, {0, 0, i.h, i.w, 0});
                // u_first counts as 0 or 1: for NV21 v stands at pair and u behind it, for NV12
                // the other way round.
                const float v = at(picture, {0, 1, row, pair + u_first, 0}) - 128,
                            u = at(picture, {0, 1, row, pair + !u_first, 0}) - 128;
                return i.c == 0 ? y + 1.402f * v : i.c == 1 ? y - 0.34414f * u - 0.71414f * v : y + 1.772f * u;
            });
        };
        all.push_back(colours);
    }
    camera.layout = kNv21;
    // What the caller's buffer has behind the chroma rows stays as it was.
    const Floats rgb({1, 3, 6, 20}, byte);
    Case back{"rgb_to_nv21", OneLayer(Op::RGBToNV21, {camera})};
    back.layer.input(rgb);
    back.expected = [=] {
        return made({1, 2, 6, 20}, [&](Index i) {
            if (i.c == 1 && i.h >= 3) return std::bit_cast<float>(0xCDCDCDCD);
            // A pair of chroma values comes from the lower right pixel of its 2 x 2 square, not
            // from an average: chroma row 1, column 4 reads the pixel in row 3, column 5.
            const std::uint32_t h = i.c == 0 ? i.h : 2 * i.h + 1, w = i.c == 0 ? i.w : i.w / 2 * 2 + 1;
            const auto colour = [&](std::uint32_t c) { return at(rgb, {0, c, h, w, 0}); };
            const float r = colour(0), g = colour(1), b = colour(2);
            // No limit is needed, as the three factors add up to 1 and the result stays within 0
            // to 255.
            if (i.c == 0) return std::floor(0.299f * r + 0.587f * g + 0.114f * b);
            // Chroma can reach 128 + 0.5 * 255 = 255.5, hence the upper limit. At the lower end it
            // stops at 128 - 127.5 = 0.5, so none is needed there. Even columns hold v, odd ones
            // u.
            return std::floor(std::min(
                128 + (i.w % 2 == 0 ? 0.5f * r - 0.4187f * g - 0.0813f * b : -0.1687f * r - 0.3313f * g + 0.5f * b),
                255.0f));
        });
    };
    // The fill pattern read as a float is about -4.3e8, and the tolerance grows with the largest
    // value. This factor brings it back to about 0.009 for 32 bits and 1.7 for 16.
    back.tolerance = 1e-6f; // of what stayed, which is huge
    all.push_back(back);
    return all;
}

std::vector<Case> detection() {
    std::vector<Case> all;
    Case boxes{"priorbox", OneLayer(Op::PriorBox)};
    boxes.layer.input(Floats({1, 1, 3, 5}, noise)).input(Floats({1, 1, 60, 100}, noise));
    auto& layer = boxes.layer.parameters<KelN_PriorBoxLayer>();
    layer.minimum_count = layer.maximum_count = 2;
    layer.minimum_sizes[0] = 10;
    layer.minimum_sizes[1] = 20;
    layer.maximum_sizes[0] = 15;
    layer.maximum_sizes[1] = 40;
    layer.aspect_count = 2;
    layer.aspect_ratios[0] = 1;
    layer.aspect_ratios[1] = 2;
    // For each of the two sizes: the smallest itself, one between smallest and largest, and one
    // stretched by the ratio 2. The ratio 1 adds no box of its own.
    layer.boxes_per_cell = 6;
    layer.variance_count = 4;
    layer.variances[0] = layer.variances[1] = 0.1f;
    layer.variances[2] = layer.variances[3] = 0.2f;
    layer.clips = 1;
    boxes.expected = [] {
        return made({1, 2, 3 * 5 * 6 * 4, 1}, [](Index i) {
            // The rows run by cell, box and corner, 6 * 4 = 24 to a cell. Row 29 is cell 1, box 1,
            // corner 1. The first channel holds places, the second variances.
            const std::uint32_t corner = i.h % 4, box = i.h / 4 % 6, cell = i.h / 24;
            if (i.c == 1) return corner < 2 ? 0.1f : 0.2f;
            const float smallest = box < 3 ? 10 : 20, largest = box < 3 ? 15 : 40;
            // The middle box of each three has the geometric mean as its side, for 10 and 15 about
            // 12.2.
            const float side = box % 3 == 1 ? std::sqrt(smallest * largest) : smallest;
            const float stretch = box % 3 == 2 ? std::sqrt(2.0f) : 1;
            // One cell covers 100 / 5 = 60 / 3 = 20 pixels, and boxes stand around its centre:
            // cell 7 is column 2 of row 1, so x = 50 and y = 30.
            const float x = (static_cast<float>(cell % 5) + 0.5f) * 20, y = (static_cast<float>(cell / 5) + 0.5f) * 20;
            const float sign = corner < 2 ? -1 : 1;
            const float place =
                corner % 2 == 0 ? (x + sign * side * stretch / 2) / 100 : (y + sign * side / stretch / 2) / 60;
            // Boxes at the rim do reach outside: in cell 0 the stretched box of size 20 begins at
            // x = 10 - 14.1, which becomes 0.
            return std::min(std::max(place, 0.0f), 1.0f);
        });
    };
    all.push_back(boxes);

    const Floats left({1, 3, 4, 21}, noise), right({1, 3, 4, 21}, positive);
    Case volume{"cost_volume", OneLayer(Op::CostVolume)};
    volume.layer.input(left).input(right);
    (&volume.layer.parameters<std::uint32_t>())[9] = 2;
    (&volume.layer.parameters<std::uint32_t>())[10] = 4;
    volume.expected = [=] {
        return made({1, 4, 4, 21}, [&](Index i) {
            // Output channel c compares left with right shifted by 2 * c columns, so its first 2 *
            // c columns have no partner and are zero. The test also keeps i.w - 2 * i.c below from
            // wrapping, as both are unsigned.
            if (i.w < 2 * i.c) return 0.0f;
            float sum = 0;
            for (std::uint32_t c = 0; c < 3; ++c)
                sum += at(left, {0, c, i.h, i.w, 0}) * at(right, {0, c, i.h, i.w - 2 * i.c, 0});
            // The mean over the three channels, not the sum.
            return sum / 3;
        });
    };
    // The first constant is a factor for each channel, the second is added afterwards.
    Case gman{"gman", OneLayer(Op::Op53)};
    gman.layer.input(kInput).constant(Floats({3}, noise)).constant(Floats({3}, positive));
    gman.expected = [] {
        return made({2, 3, 7, 11}, [](Index i) { return at(kInput, i) * noise(i.c) + positive(i.c); });
    };
    all.insert(all.end(), {volume, gman});
    return all;
}

} // namespace

INSTANTIATE_TEST_SUITE_P(Resizes, GpuOperator, ::testing::ValuesIn(resizes()), name_of);
INSTANTIATE_TEST_SUITE_P(Samplings, GpuOperator, ::testing::ValuesIn(samplings()), name_of);
INSTANTIATE_TEST_SUITE_P(Pictures, GpuOperator, ::testing::ValuesIn(pictures()), name_of);
INSTANTIATE_TEST_SUITE_P(Detection, GpuOperator, ::testing::ValuesIn(detection()), name_of);

} // namespace nyxe::engine::testing
