/*
 * Works out output shapes for layers that convert, crop, rotate or resize camera pictures. Three
 * templates cover nearly all of them: convert derives the size from the input, resize reads it
 * from the layer, and crop limits a rectangle to the input. Their template arguments, chosen in
 * kRules, say which sets of separate planes are accepted and how many channels come out. The
 * templates check the arriving planes with has_planes before they write a shape, and take the
 * picture's size from the first input, which is the luma plane when planes come separately.
 */
#include "engine/layers/camera.h"

#include "engine/layers/rules.h"

namespace nyxe::engine {
namespace {

using Op = KelN_OpType;

// How the planes of a picture may arrive, each in a tensor of its own. A single tensor with all of them always may.
enum PlaneSet { kSingle = 0, kYuv = 1, kYvu = 2, kPairs = 4 };

// `accepted` is a sum of PlaneSet flags. Two inputs have to be luma and chroma pairs, in either
// order within the pair; three have to be separate planes in an order that the flags allow. Other
// counts are refused, none included.
bool has_planes(const LayerCall& call, int accepted) {
    // Compares by position: `i` moves on with each wanted layout, so the first one meets input 0.
    // The comparison stops at the first mismatch.
    const auto layouts = [&](std::initializer_list<std::uint32_t> wanted) {
        std::uint32_t i = 0;
        return std::all_of(wanted.begin(), wanted.end(),
                           [&](std::uint32_t layout) { return call.input(i++).layout == layout; });
    };
    switch (call.inputs()) {
    case 1: return true;
    case 2: return (accepted & kPairs) != 0 && (layouts({kYPlane, kUvPlane}) || layouts({kYPlane, kVuPlane}));
    case 3:
        return ((accepted & kYuv) != 0 && layouts({kYPlane, kUPlane, kVPlane})) ||
               ((accepted & kYvu) != 0 && layouts({kYPlane, kVPlane, kUPlane}));
    default: return false;
    }
}

// No picture has 0 channels, so the number is free to mean that the input's count stays.
constexpr int kKeepsChannels = 0;

// Halves or doubles the width: packed formats keep two bytes for a pixel.
enum class Width { kSame, kHalf, kDouble };

// Copies the first input's shape and then corrects channels, height and width. A single
// one-channel tensor with chroma pairs has half as many rows again as the picture: 720 rows hold
// 480 of luma and 240 of chroma, so the output is 720 * 2 / 3 = 480 high.
template <int planes, int channels, Width width = Width::kSame> std::uint32_t convert(const LayerCall& call) {
    if (!has_planes(call, planes) || call.outputs() != 1) return kNetInvalid;
    const KelN_Tensor& in = call.input();
    KelN_Tensor& out = call.output();
    copy_shape(in, out, 4);
    if (channels != kKeepsChannels) out.shape[kC] = channels;
    // A single plane that holds the rows of chroma pairs below those of luma.
    if (planes == kPairs && call.inputs() == 1 && in.shape[kC] == 1)
        out.shape[kH] = static_cast<std::uint32_t>(std::int64_t{2} * extent(in, kH) / 3);
    // A packed row that is 1280 wide holds 640 pixels. An odd width is rounded down.
    if (width == Width::kHalf) out.shape[kW] = static_cast<std::uint32_t>(extent(in, kW) >> 1);
    if (width == Width::kDouble) out.shape[kW] = in.shape[kW] * 2;
    return kNetOk;
}

// The output's height and width stand in the layer.
template <int planes, int channels, std::size_t height, std::size_t width> std::uint32_t resize(const LayerCall& call) {
    if (!has_planes(call, planes) || call.outputs() != 1) return kNetInvalid;
    // `height` and `width` are word positions in the record, its head of 8 words included. They
    // have to follow the structs in the header: a field added before the size moves them.
    const std::uint32_t* words = reinterpret_cast<const std::uint32_t*>(&call.layer());
    KelN_Tensor& out = call.output();
    out.shape[kN] = call.input().shape[kN];
    out.shape[kC] = channels != kKeepsChannels ? channels : call.input().shape[kC];
    out.shape[kH] = words[height];
    out.shape[kW] = words[width];
    return kNetOk;
}

// The rectangle fills words 8 to 11 and is followed by chlorder and mode, so the width is word 14
// and the height word 15.
template <int planes> constexpr auto to_rgb_resize = resize<planes, 3, 15, 14>;
// These records have no chlorder, which puts both one word earlier than above.
template <int planes> constexpr auto to_i444_resize = resize<planes, 3, 14, 13>;
// Here the height comes first: word 19, then the width in word 20.
template <int planes, int channels> constexpr auto rotate_resize = resize<planes, channels, 19, 20>;

// The output is as large as the rectangle, but not larger than the first input: a height of 300 on
// an input of 240 rows gives 240. The position of the rectangle plays no part in the shape.
template <int planes, int channels> std::uint32_t crop(const LayerCall& call) {
    if (!has_planes(call, planes) || call.outputs() != 1) return kNetInvalid;
    const KelN_CropRectangle& rectangle = call.layer<KelN_CropLayer>().crop;
    // kKeepsChannels is 0, so the sum over the inputs starts from nothing. Planes of 1 and 2
    // channels give an output of 3; a fixed count is used as it is.
    std::int64_t sum = channels;
    if (channels == kKeepsChannels)
        for (std::uint32_t i = 0; i < call.inputs(); ++i) sum += extent(call.input(i), kC);
    set_shape(call.output(), extent(call.input(), kN), sum, std::min(rectangle.height, extent(call.input(), kH)),
              std::min(rectangle.width, extent(call.input(), kW)));
    return kNetOk;
}

// Batch, channels and height stay; the width is word 9 of the record, the second parameter.
std::uint32_t infer_op82(const LayerCall& call) {
    if (!has(call, 1, 1)) return kNetInvalid;
    copy_shape(call.input(), call.output(), 3);
    call.output().shape[kW] = reinterpret_cast<const std::uint32_t*>(&call.layer())[9];
    return kNetOk;
}

// No operator here has defaults. The plane flags follow the formats: YV12 stores V before U, I420
// and YUV422P store U before V, and NV21 has chroma in pairs. kSingle means that the picture has
// to come in one tensor. A row whose resize positions don't fit its record would read the size
// from other fields.
constexpr LayerRules kRules[] = {
    {Op::NV21ToRGB, nullptr, convert<kPairs, 3>},
    {Op::RGBToNV21, nullptr, convert<kSingle, 2>},
    {Op::Crop, nullptr, crop<kYuv | kYvu | kPairs, kKeepsChannels>},
    {Op::YV12ToRGB, nullptr, convert<kYvu, 3>},
    {Op::Crop_YV12ToRGB_Resize, nullptr, to_rgb_resize<kYvu>},
    {Op::Crop_Resize, nullptr, resize<kSingle, kKeepsChannels, 14, 13>},
    {Op::RGBToYV12, nullptr, convert<kSingle, 2>},
    {Op::I420ToRGB, nullptr, convert<kYuv, 3>},
    {Op::RGBToI420, nullptr, convert<kSingle, 2>},
    {Op::YUV422PToRGB, nullptr, convert<kYuv, 3>},
    {Op::RGBToYUV422P, nullptr, convert<kSingle, 2>},
    {Op::YUYVToRGB, nullptr, convert<kSingle, 3, Width::kHalf>},
    {Op::RGBToYUYV, nullptr, convert<kSingle, 1, Width::kDouble>},
    {Op::Op82, nullptr, infer_op82},
    {Op::Crop_I420ToRGB_Resize, nullptr, to_rgb_resize<kYuv>},
    {Op::Op84, nullptr, resize<kSingle, kKeepsChannels, 15, 16>},
    {Op::Crop_Rotate_Resize, nullptr, rotate_resize<kSingle, kKeepsChannels>},
    {Op::Crop_YV12ToRGB_Rotate_Resize, nullptr, rotate_resize<kYvu, 3>},
    {Op::Crop_NV21ToRGB_Resize, nullptr, to_rgb_resize<kPairs>},
    {Op::Crop_NV21ToRGB_Rotate_Resize, nullptr, rotate_resize<kPairs, 3>},
    {Op::Crop_YUV422PToRGB_Resize, nullptr, to_rgb_resize<kYuv>},
    {Op::Crop_YUV422PToRGB_Rotate_Resize, nullptr, rotate_resize<kYuv, 3>},
    {Op::Crop_YUYVToRGB_Resize, nullptr, to_rgb_resize<kSingle>},
    {Op::Crop_YUYVToRGB_Rotate_Resize, nullptr, rotate_resize<kSingle, 3>},
    {Op::Op95, nullptr, convert<kSingle, 1>},
    {Op::Op96, nullptr, convert<kSingle, 1>},
    {Op::Op97, nullptr, convert<kSingle, 1, Width::kHalf>},
    {Op::Crop_RGBToGray_Rotate_Resize, nullptr, rotate_resize<kSingle, 1>},
    {Op::Crop_YPlaneToGray_Rotate_Resize, nullptr, rotate_resize<kSingle, 1>},
    {Op::Crop_YUYVToGray_Rotate_Resize, nullptr, rotate_resize<kSingle, 1>},
    {Op::Crop_I420ToRGB_Rotate_Resize, nullptr, rotate_resize<kYuv, 3>},
    {Op::Op117, nullptr, convert<kPairs, 3>},
    {Op::Op118, nullptr, crop<kPairs, 3>},
    {Op::Crop_NV21ToI444_Resize, nullptr, to_i444_resize<kPairs>},
    {Op::Op120, nullptr, convert<kSingle, 3, Width::kHalf>},
    {Op::Crop_UYVYToI444_Resize, nullptr, to_i444_resize<kSingle>},
    {Op::Op122, nullptr, convert<kSingle, 1, Width::kHalf>},
    {Op::Op123, nullptr, rotate_resize<kSingle, 1>},
    {Op::Op124, nullptr, convert<kSingle, 3, Width::kHalf>},
    {Op::Op125, nullptr, to_rgb_resize<kSingle>},
    {Op::Op126, nullptr, rotate_resize<kSingle, 3>},
};

} // namespace

// Initialised at compile time, like the table it refers to, so no start-up code has to run first.
constinit const LayerFamily kCameraLayers{kRules};

} // namespace nyxe::engine
