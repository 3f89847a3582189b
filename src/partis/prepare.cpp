/*
 * Crops, scales, turns and converts a picture into the tightly packed bytes of a network's input.
 * PARTIS_PrepareInput checks the picture, narrows a copy of its description to the crop and picks
 * the route. Gray and colour pictures are scaled and turned as one plane. Two-plane pictures keep
 * luma and chroma apart until a last conversion, except with kAreas, which converts first. Scaling
 * aims at the size before the turn, so that the turn ends on the input size. The first step that
 * fails ends the work with its code.
 */
#include "partis/prepare.h"

#include <cstring>

#include "kinetta/images.h"
#include "kinetta/turn.h"
#include "partis/area_resize.h"
#include "partis/rectangles.h"
#include "partis/state.h"

namespace nyxe::partis {

namespace {

struct Size {
    std::int32_t width, height;
};

bool on_its_side(std::uint32_t angle) { return angle == 90 || angle == 270; }

bool turns(std::uint32_t angle) { return on_its_side(angle) || angle == 180; }

bool whole_turn(std::uint32_t angle) { return angle == 0 || angle == 360; }

// For the two-plane formats this is the luma plane, which has one byte for each pixel.
int bytes_per_pixel(std::uint32_t format) { return format == kPixelsBgr ? 3 : 1; }

bool two_planes(std::uint32_t format) { return format == kPixelsNv12 || format == kPixelsNv21; }

// An image with tight rows; the chroma follows the luma.
OvlxImage tight(std::uint32_t format, Size size, std::uint8_t* data) {
    // A 4 x 6 image in two planes has its luma in bytes 0 to 23 and its chroma from byte 24. Both
    // have a pitch of 4, because a row of chroma pairs is as long as a row of luma.
    const std::int32_t pitch = size.width * bytes_per_pixel(format);
    OvlxImage image = {format, size.width, size.height, {data}, {pitch}};
    if (two_planes(format)) {
        image.planes[1] = data + std::ptrdiff_t{pitch} * size.height;
        image.pitches[1] = pitch;
    }
    return image;
}

// Owns the memory that its image points into. `memory` must stay declared before `image`: members
// are initialised in that order, and `image` takes the address. The extra row makes room for the
// last chroma row of an odd height: 4 x 5 in two planes has 20 + 3 * 4 = 32 bytes and gets 4 * 6 *
// 3 / 2 = 36.
struct WorkImage {
    Buffer<std::uint8_t> memory;
    OvlxImage image;

    WorkImage(std::uint32_t format, Size size, void* memory_manager)
        : memory(take<std::uint8_t>(static_cast<std::size_t>(size.width) * static_cast<std::size_t>(size.height + 1) *
                                        (two_planes(format) ? 3 : 2 * bytes_per_pixel(format)) / 2,
                                    memory_manager)),
          image(tight(format, size, memory.data())) {}
};

// The part of the image that the rectangle marks, in place.
std::int32_t crop_to(const __tag_rect* region, OvlxImage& image) {
    if (region == nullptr) return 0;
    __tag_rect rect = *region;
    const std::int32_t result = PARTIS_AlignRect(image.height, image.width, rect);
    if (result != 0) return result;
    // Only pointers and sizes change. The pitches stay those of the whole picture, so no pixel is
    // copied.
    image.planes[0] += std::ptrdiff_t{image.pitches[0]} * rect.top + rect.left * bytes_per_pixel(image.pixelFormat);
    // This relies on the even left and top that PARTIS_AlignRect gives. With left 6 and top 4 the
    // chroma starts 2 rows down and 6 bytes in, at the first byte of a pair; an odd left would
    // swap the two chroma values.
    if (two_planes(image.pixelFormat))
        image.planes[1] += std::ptrdiff_t{chroma_pitch(image)} * (rect.top / 2) + rect.left;
    image.width = rect.right - rect.left + 1;
    image.height = rect.bottom - rect.top + 1;
    return 0;
}

// One plane, gray or in colours.
std::int32_t resize(const OvlxImage& source, const OvlxImage& target, ResizeMode mode, void* memory_manager) {
    const std::uint8_t* from = source.planes[0];
    std::uint8_t* to = target.planes[0];
    // Copied row by row because the pitches can differ: the rows of a crop lie a whole picture's
    // pitch apart.
    if (source.width == target.width && source.height == target.height) {
        for (int y = 0; y < target.height; ++y)
            std::memcpy(to + std::ptrdiff_t{target.pitches[0]} * y, from + std::ptrdiff_t{source.pitches[0]} * y,
                        static_cast<std::size_t>(target.width) * bytes_per_pixel(target.pixelFormat));
        return 0;
    }
    // Gray has a single kernel here, whatever `mode` says; means and areas apply to colours.
    const bool gray = target.pixelFormat == kPixelsGray;
    if (!gray && mode == ResizeMode::kMeans) return kinetta_Resize_C(&source, &target);
    if (!gray && mode == ResizeMode::kAreas) {
        PARTIS_ResizeArea(from, source.pitches[0], source.width, source.height, to, target.pitches[0], target.width,
                          target.height);
        return 0;
    }
    // The work memory grows with the target's width alone: 256 columns take 2560 bytes in gray and
    // 5632 in colours.
    const std::int32_t work_size = (gray ? 10 : 22) * target.width;
    const auto work = take<std::uint8_t>(static_cast<std::size_t>(work_size), memory_manager);
    return (gray ? kinetta_Resize_A : kinetta_Resize_D)(work.data(), work_size, from, source.width, source.height,
                                                        source.pitches[0], to, target.width, target.height,
                                                        target.pitches[0]);
}

// A view of the same memory, not a copy, so what is written through it lands in the image.
cv::Mat pixels_of(const OvlxImage& image) {
    return {image.height, image.width, image.pixelFormat == kPixelsGray ? CV_8UC1 : CV_8UC3, image.planes[0],
            static_cast<std::size_t>(image.pitches[0])};
}

std::int32_t prepare_plane(const OvlxImage& crop, Size upright, std::uint32_t angle, const OvlxImage& prepared,
                           ResizeMode mode, void* memory_manager) {
    // Without a turn the scaling writes straight into `prepared` and needs no buffer between.
    if (whole_turn(angle)) return resize(crop, prepared, mode, memory_manager);
    if (!turns(angle)) return KEL_NYXE_ERR_INVALID_PARAM;
    const WorkImage scaled(prepared.pixelFormat, upright, memory_manager);
    const std::int32_t result = resize(crop, scaled.image, mode, memory_manager);
    if (result != 0) return result;
    kinetta::turn(angle, pixels_of(scaled.image), pixels_of(prepared));
    return 0;
}

// Callers pass two-plane pictures only, so what is not NV12 is NV21.
std::int32_t to_colours(const OvlxImage& source, const OvlxImage& target) {
    return (source.pixelFormat == kPixelsNv12 ? kinetta_SemiPlanar801To201 : kinetta_SemiPlanar802To201)(&source,
                                                                                                         &target);
}

// Scales and turns luma and chroma, half the bytes of colours, and converts at the end.
std::int32_t prepare_two_planes(const OvlxImage& crop, Size upright, std::uint32_t angle, const OvlxImage& prepared,
                                ResizeMode mode, void* memory_manager) {
    const WorkImage scaled(crop.pixelFormat, upright, memory_manager);
    std::int32_t result = 0;
    if (mode == ResizeMode::kMeans) { // the order of the chroma does not matter here, and only one is accepted
        OvlxImage from = crop;
        OvlxImage to = scaled.image;
        // Only these two descriptions are relabelled. `scaled.image` keeps the true format, by
        // which to_colours later picks its converter.
        from.pixelFormat = to.pixelFormat = kPixelsNv21;
        result = kinetta_ResizeYuv802(&from, &to);
    } else {
        const std::int32_t work_size = 18 * upright.width;
        const auto work = take<std::uint8_t>(static_cast<std::size_t>(work_size), memory_manager);
        result = kinetta_Resize_B(work.data(), work_size, &crop, &scaled.image);
    }
    if (result != 0) return result;
    if (!turns(angle)) return to_colours(scaled.image, prepared);
    const Size size = {prepared.width, prepared.height};
    // Has the size of the network's input, while `scaled` has the size before the turn.
    const WorkImage turned(crop.pixelFormat, size, memory_manager);
    kinetta_RotatePlane8(angle, scaled.image.planes[0], upright.width, upright.width, upright.height,
                         turned.image.planes[0], size.width, size.width, size.height);
    // Chroma has half the rows, and its two bytes must move as one, hence the 16-bit turn.
    kinetta_RotatePlane16(angle, scaled.image.planes[1], upright.width, upright.width, upright.height / 2,
                          turned.image.planes[1], size.width, size.width, size.height / 2);
    return to_colours(turned.image, prepared);
}

} // namespace

std::int32_t PARTIS_PrepareInput(const PARTIS_Engine& engine, const OvlxImage& source, const __tag_rect* region,
                                 std::uint32_t angle, std::uint8_t* prepared, ResizeMode mode) {
    const std::uint32_t format = source.pixelFormat;
    const bool red_first = format == kPixelsRgb;
    if (format != kPixelsBgr && format != kPixelsGray && !red_first && !two_planes(format))
        return KEL_NYXE_ERR_INVALID_PARAM;
    if (source.planes[0] == nullptr || source.width < 1 || source.height < 1 ||
        (two_planes(format) && source.planes[1] == nullptr))
        return KEL_NYXE_ERR_INVALID_PARAM;
    OvlxImage crop = source;
    // The channels are treated alike until the end, so red-first pixels can pass as blue-first.
    // The new label also matters to bytes_per_pixel, which would otherwise answer 1 and make the
    // crop start at the wrong byte.
    if (red_first) crop.pixelFormat = kPixelsBgr;
    std::int32_t result = crop_to(region, crop);
    if (result != 0) return result;

    const Size size = {static_cast<std::int32_t>(engine.inputWidth), static_cast<std::int32_t>(engine.inputHeight)};
    // For an input of 256 x 144 and an angle of 90, the picture is first scaled to 144 x 256.
    const Size upright = on_its_side(angle) ? Size{size.height, size.width} : size; // before the turn
    // Means are for shrinking, so a crop smaller than the target in either direction goes
    // bilinear. With a target of 144 x 256, a crop of 200 x 400 keeps the means and one of 120 x
    // 400 does not.
    if (mode == ResizeMode::kMeans && (crop.width < upright.width || crop.height < upright.height))
        mode = ResizeMode::kBilinear;
    const OvlxImage out = tight(format == kPixelsGray ? kPixelsGray : kPixelsBgr, size, prepared);
    if (two_planes(format) && mode == ResizeMode::kAreas) {
        // The area scaling takes one plane of colours, so the whole crop is converted at its full
        // size first. This buffer therefore grows with the crop, not with the network's input.
        const WorkImage colours(kPixelsBgr, {crop.width, crop.height}, engine.memMgr);
        result = to_colours(crop, colours.image);
        return result != 0 ? result : prepare_plane(colours.image, upright, angle, out, mode, engine.memMgr);
    }
    result = (two_planes(format) ? prepare_two_planes : prepare_plane)(crop, upright, angle, out, mode, engine.memMgr);
    // Swaps red and blue in place, now that the picture is at its final size.
    if (result == 0 && red_first) result = kinetta_Reorder24(prepared, prepared, size.width, size.height);
    return result;
}

} // namespace nyxe::partis
