#include "base/ovlx_image.h"

#include <limits>

#include "ostrel/ostrel.h"

namespace nyxe {

namespace {

struct Format {
    std::uint32_t first; // the codes it stands for
    std::uint32_t last;
    int pixel_bytes;   // of plane 0
    int planes;        // in all
    int chroma_width;  // planes 1 and 2 have this part of plane 0's width
    int chroma_height; // and this part of its rows
    int copied;        // planes that the copy functions know how to copy
};

constexpr Format kFormats[] = {
    {0x201, 0x201, 3, 1, 1, 1, 0}, // interleaved colour
    {0x301, 0x301, 3, 1, 1, 1, 1}, {0x302, 0x302, 4, 1, 1, 1, 1}, {0x303, 0x303, 3, 1, 1, 1, 1},
    {0x304, 0x304, 4, 1, 1, 1, 1}, {0x401, 0x404, 3, 1, 1, 1, 1}, {0x501, 0x508, 2, 1, 1, 1, 1},
    {0x601, 0x601, 1, 3, 2, 2, 3}, // planar YUV
    {0x602, 0x602, 1, 3, 1, 2, 1}, {0x603, 0x603, 1, 3, 2, 1, 1}, {0x604, 0x604, 1, 3, 1, 1, 3},
    {0x605, 0x605, 1, 3, 2, 2, 3}, {0x606, 0x606, 1, 3, 1, 2, 1}, {0x607, 0x607, 1, 3, 2, 1, 1},
    {0x608, 0x608, 1, 3, 1, 1, 3}, {0x701, 0x701, 1, 1, 1, 1, 1}, // gray
    {0x801, 0x802, 1, 2, 1, 2, 2},                                // luma, then interleaved chroma
    {0x803, 0x803, 1, 2, 1, 1, 2}, {0xD00, 0xDFF, 2, 1, 1, 1, 1}, // RAW
    {0xE00, 0xEFF, 6, 1, 1, 1, 0},
};

const Format* find_format(std::uint32_t code) {
    for (const Format& format : kFormats)
        if (code >= format.first && code <= format.last) return &format;
    return nullptr;
}

bool fits(const __tag_rect& rect, const OvlxImage& image) {
    return rect.left >= 0 && rect.top >= 0 && rect.right >= rect.left && rect.bottom >= rect.top &&
           rect.right <= image.width && rect.bottom <= image.height;
}

// The byte of plane `plane` at which the rectangle starts.
std::uint8_t* start_of(const OvlxImage& image, const __tag_rect& rect, const Format& format, int plane) {
    std::int64_t x = rect.left;
    std::int64_t y = rect.top;
    if (plane > 0) {
        x /= format.chroma_width;
        y /= format.chroma_height;
        if (format.planes == 2) x &= ~std::int64_t{1}; // never between the two halves of a chroma pair
    }
    return image.planes[plane] + y * image.pitches[plane] + x * format.pixel_bytes;
}

} // namespace

int calcOvlxPlaneLayout(OvlxImage* image, std::int32_t width, std::int32_t height, std::uint32_t code,
                        std::uint32_t rows[3]) {
    if (image == nullptr || width < 0 || height < 0) return KEL_NYXE_ERR_INVALID_PARAM;
    *image = {code, width, height, {}, {}};
    rows[0] = rows[1] = rows[2] = 0;
    const Format* format = find_format(code);
    if (format == nullptr) return kUnsupportedFormat;
    if (width > std::numeric_limits<std::int32_t>::max() / format->pixel_bytes - 4) return KEL_NYXE_ERR_INVALID_PARAM;
    for (int plane = 0; plane < format->planes; ++plane) {
        const int bytes = plane == 0 ? width * format->pixel_bytes : width / format->chroma_width;
        image->pitches[plane] = (bytes + 3) & ~3;
        rows[plane] = static_cast<std::uint32_t>(plane == 0 ? height : height / format->chroma_height);
    }
    return KEL_NYXE_OK;
}

int createOvlxImage(OvlxImage** image, std::int32_t width, std::int32_t height, std::uint32_t format, void* manager) {
    if (image == nullptr) return KEL_NYXE_ERR_INVALID_PARAM;
    *image = nullptr;
    OvlxImage layout;
    std::uint32_t rows[3];
    if (const int result = calcOvlxPlaneLayout(&layout, width, height, format, rows)) return result;

    std::int64_t bytes = 0;
    std::int64_t offsets[3];
    for (int plane = 0; plane < 3; ++plane) {
        offsets[plane] = bytes;
        bytes += std::int64_t{layout.pitches[plane]} * rows[plane];
    }
    auto* created = static_cast<OvlxImage*>(OstMemAlloc(manager, sizeof(OvlxImage)));
    auto* block = static_cast<std::uint8_t*>(OstMemAlloc(manager, bytes));
    if (created == nullptr || block == nullptr) {
        OstMemFree(manager, block);
        OstMemFree(manager, created);
        return KEL_NYXE_ERR_NO_MEMORY;
    }
    for (int plane = 0; plane < 3; ++plane)
        if (layout.pitches[plane] != 0) layout.planes[plane] = block + offsets[plane];
    layout.planes[0] = block; // the block's owner, even of an empty image
    *created = layout;
    *image = created;
    return KEL_NYXE_OK;
}

void releaseOvlxImage(OvlxImage** image, void* manager) {
    if (image == nullptr || *image == nullptr) return;
    OstMemFree(manager, (*image)->planes[0]);
    OstMemFree(manager, *image);
    *image = nullptr;
}

int copyOvlxImage(OvlxImage* to, const OvlxImage* from) { return copyOvlxImageRect(to, nullptr, from, nullptr); }

int copyOvlxImageRect(OvlxImage* to, const __tag_rect* to_rect, const OvlxImage* from, const __tag_rect* from_rect) {
    if (to == nullptr || from == nullptr || to->pixelFormat != from->pixelFormat) return KEL_NYXE_ERR_INVALID_PARAM;
    const __tag_rect target = to_rect != nullptr ? *to_rect : __tag_rect{0, 0, to->width, to->height};
    const __tag_rect source = from_rect != nullptr ? *from_rect : __tag_rect{0, 0, from->width, from->height};
    const int width = source.right - source.left;
    const int height = source.bottom - source.top;
    if (!fits(target, *to) || !fits(source, *from) || target.right - target.left != width ||
        target.bottom - target.top != height)
        return KEL_NYXE_ERR_INVALID_PARAM;

    const Format* format = find_format(from->pixelFormat);
    if (format == nullptr) return kUnsupportedFormat;
    for (int plane = 0; plane < format->copied; ++plane) {
        const int rows = plane == 0 ? height : height / format->chroma_height;
        const std::int64_t bytes =
            plane == 0 ? std::int64_t{width} * format->pixel_bytes : width / format->chroma_width;
        std::uint8_t* output = start_of(*to, target, *format, plane);
        const std::uint8_t* input = start_of(*from, source, *format, plane);
        for (int row = 0; row < rows; ++row, output += to->pitches[plane], input += from->pitches[plane])
            OstMemCpy(output, input, bytes);
    }
    return format->copied == format->planes ? KEL_NYXE_OK : kUnsupportedFormat;
}

} // namespace nyxe
