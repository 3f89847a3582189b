/*
 * Launches the kernels that copy, clear, frame, differentiate and resize images, each sized by its
 * destination or by an image of the same shape. Most of the work on the processor is in the tables
 * for area resizing: OclAreaResizeTables fills and uploads them, and OclResizeAREA can then use
 * them for any pair of images with those sizes. Fields are counted in floats by their records, so
 * their widths are halved wherever a kernel works by pixels.
 */
#include "plexo/image_ops.h"

#include <algorithm>
#include <cmath>
#include <vector>

#include <opencv2/core.hpp>

namespace nyxe::plexo {
namespace {

constexpr WorkSize kLocal = {32, 8};

// Work items of four columns, rounded up so that the last columns are covered: 10 columns need 3.
constexpr int quarters(int cols) { return (cols + 3) / 4; }

// Source pixels for each destination pixel, so halving an image gives 2.
gpu::Ratio ratio(cv::Size from, cv::Size to) {
    const auto divide = [](int a, int b) { return static_cast<float>(static_cast<double>(a) / b); };
    return {divide(from.width, to.width), divide(from.height, to.height)};
}

// One direction of the tables of an area resize. `offsets` has an entry more than there are destination pixels.
void fill_area_table(int from, int to, int* offsets, int* indices, float* shares) {
    constexpr double kSliver = 1e-3; // covered parts this small are dropped
    // From 5 pixels to 2 the scale is 2.5. Pixel 0 covers 0 to 2.5 and gets sources 0, 1 and 2
    // with shares 0.4, 0.4 and 0.2; pixel 1 gets 2, 3 and 4 with 0.2, 0.4 and 0.4. The offsets are
    // 0, 3 and 6, and the shares of a pixel add up to 1.
    const double scale = static_cast<double>(from) / to;
    int count = 0;
    const auto add = [&](int index, double share) {
        indices[count] = index;
        shares[count++] = static_cast<float>(share);
    };
    for (int i = 0; i < to; ++i) {
        const double begin = i * scale;
        const double end = begin + scale;
        const double width = std::min(scale, from - begin);
        // At the far edge `end` equals `from`, which is no pixel. `last` then stays at from - 1,
        // and that pixel is added whole by the final step of the loop.
        const int last = std::min(static_cast<int>(std::floor(end)), from - 1);
        const int first = std::min(static_cast<int>(std::ceil(begin)), last);
        offsets[i] = count;
        if (first - begin > kSliver) add(first - 1, (first - begin) / width);
        for (int index = first; index < last; ++index) add(index, 1 / width);
        if (end - last > kSliver) add(last, std::min(std::min(end - last, 1.0), width) / width);
    }
    // Closes the last range: the entries of pixel i run from offsets[i] up to offsets[i + 1].
    offsets[to] = count;
}

} // namespace

void OclCopyDataBuffer2buffer(OclEnv& env, const OclMem& from, const OclMem& to) {
    // Anything but floats is copied as bytes, so images of 16-bit elements must not come here.
    env.launch(from.elemCode == Elem::kF32 ? "Knl_CopyDataFloat" : "Knl_CopyDataUchar", "OclCopyDataBuffer2buffer",
               {quarters(to.cols), to.rows}, kLocal, from, shape_of(from), to, shape_of(to));
}

void OclSetZero(OclEnv& env, const OclMem& floats) {
    env.launch("Knl_SetZero", "OclSetZero", {quarters(floats.cols), floats.rows}, kLocal, floats, shape_of(floats));
}

void OclCopyMakerBorder(OclEnv& env, const OclMem& from, const OclMem& to, int border) {
    env.launch("Knl_CopyMakeBorder", "OclCopyMakerBorder", {to.cols, to.rows}, kLocal, from, shape_of(from), to,
               shape_of(to), border);
}

void OclSpatialGradient(OclEnv& env, const OclMem& gray, const OclMem& dx, const OclMem& dy) {
    // Only the shape of `gray` is passed, so `dx` and `dy` must have the same one.
    env.launch("Knl_spatialGradient", "OclSpatialGradient", {gray.cols, gray.rows}, kLocal, gray, dx, dy,
               shape_of(gray));
}

void OclAreaResizeTables(OclEnv& env, const OclMem& from, const OclMem& to, OclMem& offsets, OclMem& indices,
                         OclMem& shares) {
    // Enough as long as `to` is no larger than `from`: neighbouring destination pixels share at
    // most one source pixel, so a direction needs at most from + to entries.
    const int entries = 2 * (from.cols + from.rows);
    std::vector<int> offset(to.cols + to.rows + 2);
    std::vector<int> index(entries);
    std::vector<float> share(entries);
    // Columns come first, then rows, in the same arrays. From 400 x 300 to 200 x 150, the offsets
    // of the rows begin at 201 of 352 and their entries at 800 of 1400. Those offsets count from
    // the start of the rows' own part.
    fill_area_table(from.cols, to.cols, offset.data(), index.data(), share.data());
    fill_area_table(from.rows, to.rows, offset.data() + to.cols + 1, index.data() + 2 * from.cols,
                    share.data() + 2 * from.cols);
    ensure_size(env, offsets, 1, static_cast<int>(offset.size()), Elem::kI32);
    ensure_size(env, indices, 1, entries, Elem::kI32);
    ensure_size(env, shares, 1, entries, Elem::kF32);
    offsets.OclMemWrite(env, offset.data(), offset.size() * sizeof(offset[0]));
    indices.OclMemWrite(env, index.data(), index.size() * sizeof(index[0]));
    shares.OclMemWrite(env, share.data(), share.size() * sizeof(share[0]));
}

void OclResizeAREA(OclEnv& env, const OclMem& from, const OclMem& to, const AreaTables& tables) {
    env.launch("Knl_ResizeAREA", "OclResizeAREA", {to.cols, to.rows}, kLocal, from, shape_of(from), to, shape_of(to),
               ratio({from.cols, from.rows}, {to.cols, to.rows}), tables.offsets, tables.indices, tables.shares);
}

void OclResizeRescale_32fc2(OclEnv& env, const OclMem& from, const OclMem& to, FieldPoints wanted, float scale) {
    // The ratio comes from the full size of the wanted field, not from `to`, which has only the
    // chosen points.
    env.launch("Knl_ResizeLN", "OclResizeRescale_32fc2", {to.cols / 2, to.rows}, kLocal, from, shape_of(from, 2), to,
               shape_of(to, 2), wanted.points, ratio({from.cols / 2, from.rows}, {wanted.cols, wanted.rows}), scale);
}

void OclBoxC2(OclEnv& env, const OclMem& to, const OclMem& from, float scale) {
    constexpr int kFloatsEach = 16; // of a work item in each of two rows
    // 16 floats are 8 vectors: a field of 3000 floats by 1125 rows needs 188 x 563 work items,
    // both rounded up.
    env.launch("Knl_BoxC2", "OclBoxC2", {(to.cols + kFloatsEach - 1) / kFloatsEach, (to.rows + 1) / 2}, {64, 4}, from,
               shape_of(from, 2), to, shape_of(to, 2), scale);
}

} // namespace nyxe::plexo
