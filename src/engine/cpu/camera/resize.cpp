// Rectangles of pictures, resized to the output.
#include "engine/core/grid.h"
#include "engine/core/log.h"
#include "engine/cpu/arrangement/pick.h"
#include "engine/cpu/camera/camera.h"
#include "engine/cpu/camera/colours.h"
#include "engine/cpu/camera/refusals.h"
#include "engine/cpu/resampling/interpolation.h"
#include "engine/layers/camera.h"

namespace nyxe::engine {
namespace {

// A weight of one is 4194304. A sample of 255 times that is 1069547520, which still fits a signed
// 32-bit number.
constexpr int kWeightBits = 22;

// One axis of the rectangle. It may lie partly or wholly beside the picture, whose edge then goes on.
struct CropAxis {
    std::int32_t first, length; // in the picture
    std::int32_t extent;        // of the picture
    std::int32_t out;

    // Takes 64 bits so that a far start plus an offset cannot overflow before it is clamped. The
    // extent must be at least 1, or the bounds would cross.
    std::int32_t inside(std::int64_t place) const {
        return static_cast<std::int32_t>(std::clamp<std::int64_t>(place, 0, extent - 1));
    }
    float scale() const { return static_cast<float>(length) / static_cast<float>(out); }

    // Places are found within the rectangle and then moved by `first`. Clamping leaves the weight
    // alone: with an extent of 640, neighbours at 642 and 643 both become 639, and blending two
    // equal samples gives that sample.
    KelN_ResizeCoef<std::int32_t> between(std::int32_t i) const {
        constexpr auto kOne = static_cast<float>(1 << kWeightBits);
        const auto place = ResizeAxis{length, scale(), true}.at<std::int32_t>(i, kOne);
        return {inside(std::int64_t{first} + place.left), inside(std::int64_t{first} + place.right), place.weight};
    }
    // Steps in 16 bits of fraction and rounds down. A length of 300 for 200 outputs gives a step
    // of 98304, so output 3 takes place 4, from 4.5. The step has 64 bits because 65536 pixels
    // shrunk to one already need 33.
    std::int32_t nearest(std::int32_t i) const {
        const auto step = static_cast<std::int64_t>(scale() * 65536.0f);
        return inside(first + ((i * step) >> 16));
    }
};

// Places count in pixels of the picture, so that each keeps its own chroma when the rectangle begins at an odd one too.
struct Crop {
    // A negative top or left becomes 0 while the length stays: left -10 with width 100 covers
    // columns 0 to 99.
    CropAxis rows, columns;

    // `width` is that of the picture, as far as a component serves it.
    Crop(const KelN_CropRectangle& crop, const Picture<std::uint8_t>& out, std::int32_t height, std::int32_t width)
        : rows{std::max(crop.top, 0), crop.height, height, out.height}, columns{std::max(crop.left, 0), crop.width,
                                                                                width, out.width} {}
};

void interpolate(const Component<const std::uint8_t>& from, const Component<std::uint8_t>& to, const Crop& crop) {
    // Both have one type, because interpolate_plane takes them so.
    struct Places {
        const CropAxis& axis;
        auto operator()(std::int32_t i) const { return axis.between(i); }
    };
    // The source is read through SampleRow, which halves and steps the columns. The output passes
    // a bare pointer, which suits planes with a step of 1.
    interpolate_plane<std::int32_t>(
        crop.rows.out, crop.columns.out, Places{crop.rows}, Places{crop.columns}, kWeightBits,
        [&](std::int32_t y) { return from.row(y); }, [&](std::int32_t y) { return to.row(y).data; });
}

// Works in strips of 1024 columns, so that the table of places has a fixed size on the stack and
// is worked out once for all rows. An output of 2500 columns takes strips of 1024, 1024 and 452.
void take_nearest(const Component<const std::uint8_t>& from, const Component<std::uint8_t>& to, const Crop& crop) {
    constexpr std::int32_t kColumns = 1024;
    std::ptrdiff_t places[kColumns];
    for (std::int32_t first = 0; first < crop.columns.out; first += kColumns) {
        const std::int32_t count = std::min(kColumns, crop.columns.out - first);
        // Halving and step are already in the table, so the loop below indexes the bare pointer.
        // For chroma in pairs, column 7 becomes sample 3 and place 6.
        for (std::int32_t x = 0; x < count; ++x)
            places[x] = (crop.columns.nearest(first + x) >> from.halved) * from.step;
        for (std::int32_t y = 0; y < crop.rows.out; ++y) {
            const std::uint8_t* source = from.row(crop.rows.nearest(y)).data;
            std::uint8_t* out = to.row(y).data + first;
            for (std::int32_t x = 0; x < count; ++x) out[x] = source[places[x]];
        }
    }
}

// Fills the output's channels with the picture's components, batch by batch, and calls finish(output) on each.
template <class Finish>
std::uint32_t resize(const OperatorCall& call, PictureFormat format, const KelN_CropRectangle& rectangle,
                     std::uint32_t mode, const Finish& finish) {
    if (const std::uint32_t code = check_types(call); code != kNetOk) return code;
    if (mode > kNearest) return refuse_mode(call, mode);
    // A float turns 16777217 into 16777216, and scale() divides lengths as floats.
    constexpr std::int32_t kMostPixels = 1 << 24; // that floats can tell apart
    if (std::min(rectangle.width, rectangle.height) < 1 || std::max(rectangle.width, rectangle.height) > kMostPixels)
        return KELN_FAIL(kNetInvalid, "[ERROR] The crop is empty or too large.");
    for (std::uint32_t n = 0; n < call.output().shape[kN]; ++n) {
        Picture<const std::uint8_t> picture;
        Picture<std::uint8_t> out;
        if (const std::uint32_t code = find_picture(call, format, n, picture); code != kNetOk) return code;
        if (const std::uint32_t code = find_output_picture(call, PictureFormat::kPlanes, n, out); code != kNetOk)
            return code;
        // Stands before the first sample is read or written. A fourth output channel has to be
        // refused by shape, since place_channels counts three at most and would leave it unfilled.
        if (call.output().shape[kN] != call.input().shape[kN] || picture.count != out.count ||
            call.output().shape[kC] > 3 || picture.width < 1 || picture.height < 1)
            return KELN_FAIL(kNetInvalid, "[ERROR] The output does not fit the picture.");
        for (int c = 0; c < picture.count; ++c) {
            const auto& component = picture.components[c];
            // Chroma may end before the picture does: for pairs 5 wide the last column is 3, so
            // the width is 4 and column 4 is clamped to 3. Taking one off before the minimum and
            // adding it after keeps INT32_MAX from overflowing.
            const std::int32_t width = std::min(picture.width - 1, component.last_column) + 1;
            const Crop crop(rectangle, out, picture.height, width);
            (mode == kNearest ? take_nearest : interpolate)(component, out.components[c], crop);
        }
        // Runs after the last component, because a colour conversion needs all three of a pixel.
        finish(out);
    }
    return kNetOk;
}

constexpr auto kAsTheyAre = [](const Picture<std::uint8_t>&) {};

} // namespace

std::uint32_t crop_and_resize(const OperatorCall& call, PictureFormat format) {
    const auto& layer = call.layer<KelN_CropResizeLayer>();
    return resize(call, format, layer.crop, layer.mode, kAsTheyAre);
}

// Takes kNearest alone. Types are checked here too, ahead of resize, so that a wrong type is
// reported before a wrong mode.
std::uint32_t crop_to_i444_and_resize(const OperatorCall& call, PictureFormat format) {
    const auto& layer = call.layer<KelN_CropResizeLayer>();
    if (const std::uint32_t code = check_types(call); code != kNetOk) return code;
    if (layer.mode != kNearest) return refuse_mode(call, layer.mode);
    const KelN_CropRectangle& crop = layer.crop;
    const std::uint32_t* in = call.input().shape;
    // A rectangle that just touches the right or lower edge is logged too: left 0 and width 640 in
    // 640 columns. The work goes on regardless, with places clamped to the picture. The sums have
    // 64 bits so that they cannot overflow.
    if (format == PictureFormat::kNv &&
        (std::int64_t{crop.left} + crop.width >= in[kW] || std::int64_t{crop.top} + crop.height >= in[kH])) {
        KELN_LOG("[WARNING] The parameters of cropping is not correct in Crop_NV21ToI444_Resize_Neon.");
        KELN_LOG("Crop[X,Y,H,W]: %d, %d, %d, %d Out[H,W]: %d, %d", crop.left, crop.top, crop.height, crop.width,
                 layer.height, layer.width);
    }
    return resize(call, format, layer.crop, layer.mode, kAsTheyAre);
}

// Resizes luma and chroma into the three output channels first and converts them there, without a
// buffer between. The format must therefore give three components.
std::uint32_t crop_to_rgb_and_resize(const OperatorCall& call, PictureFormat format) {
    const auto& layer = call.layer<KelN_CropToRgbResizeLayer>();
    if (const std::uint32_t code = check_types(call); code != kNetOk) return code;
    if (layer.mode > kNearest) return refuse_mode(call, layer.mode);
    if (layer.chlorder > kBgr) return refuse_order(call, layer.chlorder);
    // kBgr swaps the two outer channels: red goes to channel 2 and blue to 2 - 2, which is 0.
    const int red = layer.chlorder == kBgr ? 2 : 0;
    return resize(call, format, layer.crop, layer.mode, [&](const Picture<std::uint8_t>& out) {
        for (std::int32_t y = 0; y < out.height; ++y) {
            std::uint8_t* rows[3];
            for (int c = 0; c < 3; ++c) rows[c] = out.components[c].row(y).data;
            // Sources and targets are the same rows, so to_rgb has to read a pixel's three samples
            // before it stores one.
            to_rgb(rows[0], rows[1], rows[2], rows[red], rows[1], rows[2 - red], out.width);
        }
    });
}

// Channels of any type, or luma and chroma pairs of one tensor. Beyond the lower and right edge the last row and column
// are repeated.
std::uint32_t crop(const OperatorCall& call) {
    const KelN_Tensor &in = call.input(), &out = call.output();
    if (call.inputs() != 1 || in.type != out.type || (in.type != kF32 && in.type != kU8))
        return KELN_FAIL(kNetUnsupported, "Error: Unsupported data element type in Crop.");
    const bool pairs = in.layout == kNv21 || in.layout == kNv12;
    const KelN_CropRectangle& rectangle = call.layer<KelN_CropLayer>().crop;
    if (!pairs && in.layout != kPlanar) return KELN_FAIL(kNetInvalid, "[ERROR] The input data layout in crop.");
    // A chroma pair serves two rows and two columns, so an odd size would end in half a pair.
    if (pairs && (rectangle.height % 2 != 0 || rectangle.width % 2 != 0))
        return KELN_FAIL(kNetInvalid, "[ERROR] The height and width of the cropped image should be even in crop");
    if (in.shape[kN] != out.shape[kN] || in.shape[kC] != out.shape[kC] || (pairs && in.shape[kC] != 2))
        return KELN_FAIL(kNetInvalid, "[ERROR] The output of the crop has other channels.");

    const auto cut = [&]<class T>(const Grid<T>& to, const Grid<const T>& from, int halved) {
        pick_elements(to, from, [&](GridAxis axis, std::ptrdiff_t i) {
            if (axis != kRow && axis != kColumn) return i;
            // A negative start becomes 0. For chroma the start is halved downwards: left 5 begins
            // at pair 2, which serves columns 4 and 5.
            const std::ptrdiff_t first = std::max(axis == kRow ? rectangle.top : rectangle.left, 0) >> halved;
            return std::min(first + i, from.extent[axis] - 1);
        });
    };
    // The argument carries nothing but its type, which picks the element for both grids.
    const auto cut_picture = [&](auto element) -> std::uint32_t {
        using T = decltype(element);
        const auto to = grid<T>(out);
        const auto from = grid<const T>(in);
        if (!pairs) return cut(to, from, 0), kNetOk;
        // The chroma as two channels of half the size, whose elements take turns.
        const auto chroma = [](auto picture) {
            picture = picture.at(kChannel, 1);
            // An image of 480 x 640 gives 240 x 320 pairs. The row step is kept, so chroma rows
            // lie one tensor row apart and fill the upper half of the second channel.
            picture.extent = {picture.extent[kBatch], 2, 1, picture.extent[kRow] / 2, picture.extent[kColumn] / 2};
            picture.step[kChannel] = 1;
            picture.step[kColumn] = 2;
            return picture;
        };
        cut(to.at(kChannel, 0), from.at(kChannel, 0), 0);
        cut(chroma(to), chroma(from), 1);
        return kNetOk;
    };
    return in.type == kF32 ? cut_picture(float{}) : cut_picture(std::uint8_t{});
}

} // namespace nyxe::engine
