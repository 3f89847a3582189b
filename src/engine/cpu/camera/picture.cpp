/*
 * Describes the tensors of a layer as a Picture of up to three components, each a pointer with row
 * distances and a step, without copying samples. find_picture serves the inputs and
 * find_output_picture the output; both choose a placing function by format, and for inputs also by
 * the number of tensors. The size is set before the chroma is placed, because the last row and
 * column that chroma serves derive from it. In formats with chroma, component 1 is U and component
 * 2 is V, whichever comes first in memory. On a refusal the picture may be half filled, so look at
 * the code first.
 */
#include "engine/cpu/camera/picture.h"

#include <algorithm>

#include "engine/core/log.h"
#include "engine/cpu/camera/refusals.h"
#include "engine/cpu/input_output/camera_planes.h"

namespace nyxe::engine {
namespace {

// A plane that starts at a byte of a tensor's batch.
template <class T> T* start(const KelN_Tensor& tensor, std::uint32_t batch, std::uint64_t offset = 0) {
    // The cast comes before the sum, so the batch distance and the offset count in elements of T.
    return reinterpret_cast<T*>(tensor.bound) + strides(tensor).batch * batch + offset;
}

template <class T> Component<T> full(T* data, std::uint64_t row, std::ptrdiff_t step = 1) {
    const auto distance = static_cast<std::ptrdiff_t>(row);
    // Row 5 lies two steps of 2 * distance and one of distance behind the first, which makes five
    // rows.
    return {data, 2 * distance, distance, 0, step};
}

// Chroma for every second column.
template <class T> Component<T> half_wide(T* data, std::uint64_t row, std::ptrdiff_t step = 1) {
    const auto distance = static_cast<std::ptrdiff_t>(row);
    // Every row has its own samples, while columns 6 and 7 both read sample 3.
    return {data, 2 * distance, distance, 1, step};
}

// Chroma for every second row and column of a picture.
template <class T>
Component<T> quarter(T* data, std::uint64_t row, std::int32_t height, std::int32_t width, std::ptrdiff_t step = 1) {
    // The zero makes an odd row read the chroma of the even row above it. The last two values
    // round down to whole pairs: a height of 5 gives 3, so row 4 reads chroma row 1 as rows 2 and
    // 3 do. Both sizes need to be at least 2, since 1 would give -1.
    return {data, static_cast<std::ptrdiff_t>(row), 0, 1, step, height / 2 * 2 - 1, width / 2 * 2 - 1};
}

// Two chroma rows that share one of luma's length.
template <class T> Component<T> half_in_pairs(T* data, std::uint64_t row, std::int32_t width) {
    // The even and the odd row of a pair lie side by side: row 3 starts one tensor row plus width
    // / 2 samples behind the first.
    return {data, static_cast<std::ptrdiff_t>(row), width / 2, 1, 1, PTRDIFF_MAX, width / 2 * 2 - 1};
}

// A pixel takes two elements, so a tensor width of 8 is 4 pixels. With luma first, pixel 2 has its
// luma at element 4, U at 5 and V at 7, because its column is halved to 1 and then stepped by 4.
// The caller sets the height.
template <class T> void place_packed(const KelN_Tensor& tensor, T* data, bool luma_first, Picture<T>& picture) {
    const std::uint64_t row = strides(tensor).row;
    const std::ptrdiff_t luma = luma_first ? 0 : 1, chroma = luma_first ? 1 : 0;
    picture.width = static_cast<std::int32_t>(tensor.shape[kW] / 2);
    picture.components[0] = full(data + luma, row, 2);
    picture.components[1] = half_wide(data + chroma, row, 4);
    picture.components[2] = half_wide(data + chroma + 2, row, 4);
}

// Everything in one tensor: the second channel holds the chroma. Pairs may also lie below the luma of a single channel.
template <class T>
std::uint32_t place_in_one(const LayerCall& call, PictureFormat format, const KelN_Tensor& tensor, std::uint32_t batch,
                           Picture<T>& picture) {
    const TensorStrides distance = strides(tensor);
    T* const data = start<T>(tensor, batch);
    picture.width = static_cast<std::int32_t>(tensor.shape[kW]);
    picture.height = static_cast<std::int32_t>(tensor.shape[kH]);
    if (format == PictureFormat::kYuyv || format == PictureFormat::kUyvy) {
        place_packed(tensor, data, format == PictureFormat::kYuyv, picture);
        // An odd last pixel has half its chroma at most. It is read with that beside it, and written into the gap.
        const std::uint32_t missing = tensor.shape[kW] % 4;
        // A tensor width of 10 holds 5 pixels, and with luma first the last V would be element 11,
        // outside the row. Capping the chroma at column 3 makes pixel 4 read U at 5 and V at 7.
        if (missing != 0 && std::is_const_v<T>)
            for (int c = 1; c < 3; ++c) picture.components[c].last_column = picture.width - 2;
        // For an output of width 10 the rows must lie at least 12 elements apart. A remainder of 1
        // or 3 would end in the middle of a pixel and is refused.
        if (missing == 0 || (missing == 2 && picture.width > 1 &&
                             (std::is_const_v<T> || distance.row >= std::uint64_t{tensor.shape[kW]} + 2)))
            return kNetOk;
        return KELN_FAIL(kNetInvalid, "[ERROR] A packed picture lacks chroma for its last pixel.");
    }
    const bool below = format == PictureFormat::kNv && tensor.shape[kC] == 1;
    // A tensor height of 720 means 480 rows of luma and 240 of pairs. This has to come before the
    // chroma pointer, which is found from the corrected height.
    if (below) picture.height = picture.height * 2 / 3;
    if (!below && tensor.shape[kC] < 2) return KELN_FAIL(kNetInvalid, "[ERROR] The picture has no chroma.");
    T* const chroma = data + (below ? static_cast<std::uint64_t>(picture.height) * distance.row : distance.channel);
    // A picture that is written has chroma for an odd last column too, behind its rows.
    const bool has_room = std::is_const_v<T> || picture.width % 2 == 0 || distance.row > tensor.shape[kW];
    // One row or column would give quarter a last one of -1. An output of pairs that is 5 wide has
    // its third pair at elements 4 and 5, so rows exactly 5 apart have no room for it.
    if (picture.height < 2 || picture.width < 2 || !has_room)
        return KELN_FAIL(kNetInvalid, "[ERROR] The picture has no chroma for its last row or column.");
    picture.components[0] = full(data, distance.row);
    if (format == PictureFormat::kNv) {
        // Outputs need no layout of their own.
        if (std::is_const_v<T> && tensor.layout != kNv21 && tensor.layout != kNv12)
            return refuse_order(call, tensor.layout);
        // An output whose layout is not kNv12 gets V first.
        const std::ptrdiff_t u = tensor.layout == kNv12 ? 0 : 1;
        picture.components[1] = quarter(chroma + u, distance.row, picture.height, picture.width, 2);
        picture.components[2] = quarter(chroma + 1 - u, distance.row, picture.height, picture.width, 2);
        return kNetOk;
    }
    if (format == PictureFormat::kYuv422) {
        // U takes the first half of the channel and V the second, with two chroma rows in each row
        // of the tensor.
        T* const second = chroma + distance.channel / 2;
        picture.components[1] = half_in_pairs(chroma, distance.row, picture.width);
        picture.components[2] = half_in_pairs(second, distance.row, picture.width);
        return kNetOk;
    }
    const ChromaPlanes planes = chroma_planes(call.net, tensor);
    // The nearer plane is U for kI420 and V for kYv12; 3 - u is then the other component.
    const int u = format == PictureFormat::kI420 ? 1 : 2;
    picture.components[u] = quarter(chroma, planes.row, picture.height, picture.width);
    picture.components[3 - u] = quarter(chroma + planes.second, planes.row, picture.height, picture.width);
    return kNetOk;
}

// Relies on find_picture for the size and the luma. The pairs must have exactly half the rows, so
// an odd luma height is refused. Sizes are compared before layouts, which decides the message when
// both are wrong.
std::uint32_t place_pairs_apart(const LayerCall& call, std::uint32_t batch, Picture<const std::uint8_t>& picture) {
    const KelN_Tensor &luma = call.input(0), &pairs = call.input(1);
    if (luma.shape[kN] != pairs.shape[kN] || luma.shape[kC] != pairs.shape[kC] ||
        pairs.shape[kH] * 2 != luma.shape[kH] || luma.shape[kW] != pairs.shape[kW] || luma.shape[kW] < 2)
        return refuse_pairs(call);
    if (luma.layout != kYPlane || (pairs.layout != kUvPlane && pairs.layout != kVuPlane))
        return refuse_pair_layouts(call);
    const auto* chroma = start<const std::uint8_t>(pairs, batch);
    const std::ptrdiff_t u = pairs.layout == kUvPlane ? 0 : 1;
    picture.components[1] = quarter(chroma + u, strides(pairs).row, picture.height, picture.width, 2);
    picture.components[2] = quarter(chroma + 1 - u, strides(pairs).row, picture.height, picture.width, 2);
    return kNetOk;
}

// Relies on find_picture for the size and the luma, like place_pairs_apart, but takes U and V from
// inputs 1 and 2.
std::uint32_t place_planes_apart(const LayerCall& call, PictureFormat format, std::uint32_t batch,
                                 Picture<const std::uint8_t>& picture) {
    const int rows = format == PictureFormat::kYuv422 ? 1 : 2;
    for (std::uint32_t i = 1; i < 3; ++i) {
        const KelN_Tensor& plane = call.input(i);
        // Planes of the luma's width hold two rows of 4:2:2 in each.
        const auto width = static_cast<std::int32_t>(plane.shape[kW]),
                   height = static_cast<std::int32_t>(plane.shape[kH]);
        const bool in_pairs = rows == 1 && width == picture.width && width > 1;
        const int lines = in_pairs ? 2 : rows;
        // An odd last luma row may share the chroma above: 2 chroma rows serve 5 of luma, as 2 * 2
        // + 1 is 5, but not 6. An odd last column needs its own sample, so a luma width of 5 asks
        // for 3.
        if (width < (picture.width + 1) / 2 || height * lines + lines - 1 < picture.height ||
            plane.shape[kN] != call.input(0).shape[kN])
            return KELN_FAIL(kNetInvalid, "[ERROR] A chroma plane of %d x %d is too small.", width, height);
        const auto* data = start<const std::uint8_t>(plane, batch);
        const std::uint64_t row = strides(plane).row;
        // With kYv12, input 1 goes to component 2. The doubled plane width lets quarter use the
        // plane's own last sample, where the luma's width would cut an odd column off.
        picture.components[format == PictureFormat::kYv12 ? 3 - i : i] =
            in_pairs    ? half_in_pairs(data, row, picture.width)
            : rows == 2 ? quarter(data, row, picture.height, 2 * width)
                        : half_wide(data, row);
    }
    return kNetOk;
}

template <class T> std::uint32_t place_channels(const KelN_Tensor& tensor, std::uint32_t batch, Picture<T>& picture) {
    const TensorStrides distance = strides(tensor);
    picture.width = static_cast<std::int32_t>(tensor.shape[kW]);
    picture.height = static_cast<std::int32_t>(tensor.shape[kH]);
    // A tensor of four channels gives three components; the fourth is left out.
    picture.count = static_cast<int>(std::min<std::uint32_t>(tensor.shape[kC], 3));
    for (int c = 0; c < picture.count; ++c)
        picture.components[c] =
            full(start<T>(tensor, batch, distance.channel * static_cast<std::uint64_t>(c)), distance.row);
    return kNetOk;
}

} // namespace

std::uint32_t find_picture(const LayerCall& call, PictureFormat format, std::uint32_t batch,
                           Picture<const std::uint8_t>& picture) {
    for (std::uint32_t i = 0; i < call.inputs(); ++i)
        if (call.input(i).type != kU8)
            return KELN_FAIL(kNetUnsupported, "[ERROR] A picture of type %u is not supported.", call.input(i).type);
    const KelN_Tensor& first = call.input();
    picture.count = 3;
    if (format == PictureFormat::kPlanes) return place_channels(first, batch, picture);
    if (call.inputs() == 1) return place_in_one(call, format, first, batch, picture);
    picture.width = static_cast<std::int32_t>(first.shape[kW]);
    picture.height = static_cast<std::int32_t>(first.shape[kH]);
    // With several inputs the first is luma alone, and the functions below add the chroma to it.
    picture.components[0] = full(start<const std::uint8_t>(first, batch), strides(first).row);
    if (format == PictureFormat::kNv && call.inputs() == 2) return place_pairs_apart(call, batch, picture);
    const bool three =
        format == PictureFormat::kI420 || format == PictureFormat::kYv12 || format == PictureFormat::kYuv422;
    if (three && call.inputs() == 3) return place_planes_apart(call, format, batch, picture);
    // Packed formats with several inputs end here, and so does kNv with three.
    return refuse_inputs(call);
}

std::uint32_t find_output_picture(const LayerCall& call, PictureFormat format, std::uint32_t batch,
                                  Picture<std::uint8_t>& picture) {
    if (call.output().type != kU8)
        return KELN_FAIL(kNetUnsupported, "[ERROR] A picture of type %u is not supported.", call.output().type);
    picture.count = 3;
    if (format == PictureFormat::kPlanes) return place_channels(call.output(), batch, picture);
    // Because T is not const here, place_in_one asks for room behind the rows when the last column
    // is odd.
    return place_in_one(call, format, call.output(), batch, picture);
}

} // namespace nyxe::engine
