// Rectangles of pictures, turned and resized. The output's pixels walk through the picture in steps of 1 / 65536.
#include <cmath>

#include "base/convert.h"
#include "engine/core/log.h"
#include "engine/cpu/camera/camera.h"
#include "engine/cpu/camera/colours.h"
#include "engine/cpu/camera/refusals.h"
#include "engine/cpu/resampling/interpolation.h"
#include "engine/layers/camera.h"

namespace nyxe::engine {
namespace {

// Positions in the picture, 65536 to a pixel. They are held in 64 bits because a step is
// multiplied by a row or column count, which can go past 32 bits.
struct Place {
    std::int64_t x, y;
    Place operator+(const Place& step) const { return {x + step.x, y + step.y}; }
    Place operator*(std::int64_t count) const { return {x * count, y * count}; }
};

// 1.5 becomes 98304. A float has 24 significant bits, so beyond 256 pixels a start is coarser than
// 1 / 65536.
std::int64_t fixed(float value) { return truncate<std::int32_t>(value * 65536.0f); }

// A linear map from the output to the picture: output pixel (x, y) lies at start + row * y +
// column * x. Floats are used only to set it up, so stepping through a row adds no rounding of its
// own.
struct Walk {
    Place start, row, column;

    Walk(const KelN_CropRotateResizeLayer& layer, std::uint32_t height, std::uint32_t width) {
        const auto angle = static_cast<float>(static_cast<double>(layer.angle) * 3.141592653 / 180.0);
        const float c = std::cos(angle), s = std::sin(angle);
        // Picture pixels for one output pixel: a crop of 200 rows shown in 100 with a zoom of 1
        // gives 2. A larger zoom makes the steps longer.
        const float scale_y = layer.zoom * static_cast<float>(layer.crop_height) / static_cast<float>(height);
        const float scale_x = layer.zoom * static_cast<float>(layer.crop_width) / static_cast<float>(width);
        const auto x = static_cast<float>(layer.output_x), y = static_cast<float>(layer.output_y);
        // Walks back from the anchor, so that output pixel (output_x, output_y) falls on
        // (source_x, source_y) but for the fractions cut off.
        start = {fixed(static_cast<float>(layer.source_x) - (scale_x * c * x + scale_y * s * y)),
                 fixed(static_cast<float>(layer.source_y) - (scale_y * c * y + scale_x * s * -x))};
        // At 90 degrees with scales of 1, a row down goes 65536 to the right in the picture, and a
        // column to the right goes 65536 up.
        row = {fixed(scale_y * s), fixed(scale_y * c)};
        column = {fixed(scale_x * c), -fixed(scale_x * s)};
    }
};

// The last row and column count only as neighbours.
template <class T> bool inside(const Picture<const T>& picture, const Place& place) {
    // Of 4 columns, x from 0 up to just below 3.0 passes, so that x + 1 can still be read. The
    // tests against 0 are needed, as a negative place would pass the other two. A picture one
    // pixel wide or high has nothing inside.
    return place.x >= 0 && place.y >= 0 && (place.x >> 16) < picture.width - 1 && (place.y >> 16) < picture.height - 1;
}

// Blends four neighbours for count places along a line. Each of these places must be inside the
// picture, since rows y and y + 1 are fetched without a test.
template <class T>
void sample(const Component<const T>& component, Place place, const Place& step, T* out, std::ptrdiff_t count) {
    for (std::ptrdiff_t i = 0; i < count; ++i, place = place + step) {
        const std::int64_t x = place.x >> 16, y = place.y >> 16;
        const SampleRow<const T> above = component.row(y), below = component.row(y + 1);
        // Differences of 16-bit samples times a share need more than 32 bits.
        const auto between = [](std::int64_t a, std::int64_t b, std::int64_t share) {
            // The shift rounds down: from 20 to 10 at a share of 16384 gives 20 + (-163840 >> 16)
            // = 17. A share stays below 65536, so the result lies between a and b and fits T.
            return a + (((b - a) * share) >> 16);
        };
        const std::int64_t next = std::min<std::int64_t>(x + 1, component.last_column);
        const std::int64_t share_x = place.x & 0xFFFF, share_y = place.y & 0xFFFF;
        out[i] = static_cast<T>(
            between(between(above[x], above[next], share_x), between(below[x], below[next], share_x), share_y));
    }
}

// Calls finish(samples of each component, first column, count, row) for the stretches of the output that lie in the
// picture. The rest of it is 0 already.
template <class T, class Write>
void walk_through(const Picture<const T>& picture, const Walk& walk, std::int32_t height, std::int32_t width,
                  const Write& write) {
    constexpr std::ptrdiff_t kStretch = 256;
    T samples[3][kStretch];
    for (std::int32_t y = 0; y < height; ++y) {
        const Place start = walk.start + walk.row * y;
        // A straight line enters a picture once and leaves it once.
        std::ptrdiff_t first = 0;
        while (first < width && !inside(picture, start + walk.column * first)) ++first;
        // A row that misses the picture ends with first and last both at width, and nothing is
        // written. If columns 10 to 299 are inside, first is 10, last is 300, and the stretches
        // hold 256 and 34.
        std::ptrdiff_t last = first;
        while (last < width && inside(picture, start + walk.column * last)) ++last;
        for (std::ptrdiff_t x = first; x < last; x += kStretch) {
            const std::ptrdiff_t count = std::min(kStretch, last - x);
            // Only picture.count components are filled, so write must not read the others.
            for (int c = 0; c < picture.count; ++c)
                sample(picture.components[c], start + walk.column * x, walk.column, samples[c], count);
            write(samples, x, count, y);
        }
    }
}

template <class T> void clear(const KelN_Tensor& tensor) {
    std::fill_n(reinterpret_cast<T*>(tensor.bound), strides(tensor).all, T{0});
}

// A single channel of 16 bits.
std::uint32_t rotate_wide(const OperatorCall& call, const KelN_CropRotateResizeLayer& layer) {
    const KelN_Tensor &in = call.input(), &out = call.output();
    // Tested before clear, so that a refused call leaves the output as it was. The caller has
    // already found the input to be 16 bits.
    if (out.type != kU16 || in.shape[kC] != 1 || out.shape[kC] != 1 || in.shape[kN] != out.shape[kN])
        return KELN_FAIL(kNetUnsupported,
                         "[ERROR] Unsupported the channel size of input and output in Crop_Rotate_Resize(U16).");
    clear<std::uint16_t>(out);
    const auto from = view<const std::uint16_t>(in);
    const auto to = view<std::uint16_t>(out);
    const Walk walk(layer, out.shape[kH], out.shape[kW]);
    const auto row = static_cast<std::ptrdiff_t>(from.row_stride);
    for (std::uint32_t n = 0; n < in.shape[kN]; ++n) {
        const Picture<const std::uint16_t> picture{static_cast<std::int32_t>(from.width),
                                                   static_cast<std::int32_t>(from.height),
                                                   {{from.plane(n, 0), 2 * row, row}},
                                                   1};
        walk_through(picture, walk, static_cast<std::int32_t>(to.height), static_cast<std::int32_t>(to.width),
                     [&](const auto& samples, std::ptrdiff_t x, std::ptrdiff_t count, std::int32_t y) {
                         std::copy_n(samples[0], count, to.row(n, 0, static_cast<std::size_t>(y)) + x);
                     });
    }
    return kNetOk;
}

// The same for bytes: as they are, as colours made of luma and chroma, or as the gray of colours.
struct ByteWriter {
    Finish finish;
    int red; // place of the red plane
    const Picture<std::uint8_t>& out;

    template <class Samples>
    void operator()(Samples& samples, std::ptrdiff_t x, std::ptrdiff_t count, std::int32_t y) const {
        // Blue is at 2 - red: with red at 2 the blue samples are in 0, and green stays at 1 in
        // both orders.
        if (finish == Finish::kGray) {
            std::uint8_t* gray = out.components[0].row(y).data + x;
            for (std::ptrdiff_t i = 0; i < count; ++i)
                gray[i] =
                    static_cast<std::uint8_t>(luma_sum(samples[red][i], samples[1][i], samples[2 - red][i]) >> 16);
            return;
        }
        // The three buffers are both source and target: luma and chroma go in, and red lands in
        // samples[red], so the copy below needs no order of its own.
        if (finish == Finish::kRgb)
            to_rgb(samples[0], samples[1], samples[2], samples[red], samples[1], samples[2 - red], count);
        for (int c = 0; c < out.count; ++c) std::copy_n(samples[c], count, out.components[c].row(y).data + x);
    }
};

} // namespace

std::uint32_t rotate_and_resize(const OperatorCall& call, PictureFormat format, Finish finish) {
    const auto& layer = call.layer<KelN_CropRotateResizeLayer>();
    const KelN_Tensor &in = call.input(), &result = call.output();
    if (in.type == kU16 && format == PictureFormat::kPlanes && finish == Finish::kKeep) return rotate_wide(call, layer);
    if (const std::uint32_t code = check_types(call); code != kNetOk) return code;
    // When colours are kept, the layer's order isn't read, so an odd value in it can't cause a
    // refusal.
    const std::uint32_t order = finish == Finish::kKeep ? std::uint32_t{kRgb} : layer.chlorder;
    if (order > kBgr) return refuse_order(call, format == PictureFormat::kNv ? in.layout : order);
    if (in.shape[kN] != result.shape[kN]) return KELN_FAIL(kNetInvalid, "[ERROR] The output has other batches.");
    const Walk walk(layer, result.shape[kH], result.shape[kW]);
    for (std::uint32_t n = 0; n < result.shape[kN]; ++n) {
        Picture<const std::uint8_t> picture;
        Picture<std::uint8_t> out;
        if (const std::uint32_t code = find_picture(call, format, n, picture); code != kNetOk) return code;
        if (const std::uint32_t code = find_output_picture(call, PictureFormat::kPlanes, n, out); code != kNetOk)
            return code;
        // A gray output takes the luma of a picture alone.
        if (finish == Finish::kKeep && out.count == 1) picture.count = 1;
        // Colours and gray are both made of three components; otherwise the input must have as
        // many as the output.
        const int wanted = finish == Finish::kKeep ? out.count : 3;
        if (picture.count != wanted || (finish == Finish::kRgb && out.count != 3) || result.shape[kC] > 3 ||
            (format == PictureFormat::kPlanes && picture.count == 2))
            return KELN_FAIL(kNetUnsupported,
                             "[ERROR] Unsupported the channel size of input and output in Crop_Rotate_Resize(U8).");
        // Clears all batches at once, hence only for the first: later it would wipe pictures
        // already written. It comes after the checks, so a refusal at the first picture leaves the
        // output untouched.
        if (n == 0) clear<std::uint8_t>(result);
        walk_through(picture, walk, out.height, out.width, ByteWriter{finish, order == kBgr ? 2 : 0, out});
    }
    return kNetOk;
}

} // namespace nyxe::engine
