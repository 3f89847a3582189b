/*
 * Turns semi-planar luma and chroma into interleaved 24-bit blue, green and red, and swaps the
 * outer channels of 24-bit pixels. The conversion takes two rows at a time, as they share one
 * chroma row: convert_wide() does blocks of 16 columns and convert_pair() the columns left over.
 * Both use the same constants and rounding, and have to change together, or the right edge would
 * differ from the rest.
 */
#include <algorithm>

#include <opencv2/core/hal/intrin.hpp>

#include "kinetta/images.h"

namespace nyxe {

namespace {

// The full-range BT.601 matrix in steps of 1/32.
constexpr int kBits = 5;
// Half a step, added before the shift so that it rounds to nearest rather than down.
constexpr int kHalf = 1 << (kBits - 1);
// Each factor is its matrix entry times 32, rounded: 1.772 x 32 = 56.7 becomes 57.
constexpr int kBlueCb = 57;
constexpr int kGreenCb = 11;
constexpr int kGreenCr = 23;
constexpr int kRedCr = 45;

// The shift comes before the clamp, so sums below zero end at 0 and those above 255 x 32 at 255.
std::uint8_t to_byte(int value) { return static_cast<std::uint8_t>(std::clamp(value >> kBits, 0, 255)); }

// `cb` and `cr` are already centred on 0. Luma 100 with cb = 10 and cr = -20 starts at 3216: blue
// is 3786 >> 5 = 118, green 3566 >> 5 = 111 and red 2316 >> 5 = 72.
void convert_pair(const std::uint8_t* luma, int cb, int cr, std::uint8_t* bgr) {
    for (int i = 0; i < 2; ++i, bgr += 3) {
        const int y = (luma[i] << kBits) + kHalf;
        bgr[0] = to_byte(y + kBlueCb * cb);
        bgr[1] = to_byte(y - (kGreenCb * cb + kGreenCr * cr));
        bgr[2] = to_byte(y + kRedCr * cr);
    }
}

// What the chroma of 16 pixels adds to one colour: each pair counts for two pixels.
struct Shift {
    cv::v_int16x8 left, right;

    // Zipping a vector with itself doubles each lane: pairs 0 to 3 become the shifts of pixels 0
    // to 7 in `left`, pairs 4 to 7 those of pixels 8 to 15 in `right`.
    explicit Shift(const cv::v_int16x8& pairs) { cv::v_zip(pairs, pairs, left, right); }
};

cv::v_uint8x16 add(const cv::v_int16x8& left, const cv::v_int16x8& right, const Shift& shift) {
    // v_pack_u saturates to 0..255, which does the work of the clamp in to_byte().
    return cv::v_pack_u((left + shift.left) >> kBits, (right + shift.right) >> kBits);
}

// 16 pixels of two rows at a time; no sum leaves 16 bits. Returns how many columns it did.
int convert_wide(const std::uint8_t* const luma[2], const std::uint8_t* chroma, int cb_at, int width,
                 std::uint8_t* const bgr[2]) {
    const auto times = [](const cv::v_int16x8& value, int factor) {
        return cv::v_mul_wrap(value, cv::v_setall_s16(static_cast<short>(factor)));
    };
    const cv::v_int16x8 grey = cv::v_setall_s16(128);
    int x = 0;
    for (; x + 16 <= width; x += 16) {
        // A pair takes two bytes for two columns, so column x is also the byte offset into the
        // chroma row. Loaded as 16-bit lanes on a little-endian processor, the first byte of a
        // pair is the low one.
        const cv::v_uint16x8 pairs = cv::v_reinterpret_as_u16(cv::v_load(chroma + x));
        const cv::v_int16x8 first = cv::v_reinterpret_as_s16(pairs & cv::v_setall_u16(255)) - grey;
        const cv::v_int16x8 second = cv::v_reinterpret_as_s16(pairs >> 8) - grey;
        const cv::v_int16x8 cb = cb_at == 0 ? first : second;
        const cv::v_int16x8 cr = cb_at == 0 ? second : first;
        const Shift blue(times(cb, kBlueCb));
        // The largest sums stay far from 32767: luma reaches 255 x 32 + 16 = 8176 and the
        // strongest shift, blue, is 57 x 128 = 7296 in size. Larger factors or more bits need this
        // checked again.
        const Shift green(times(cb, -kGreenCb) + times(cr, -kGreenCr));
        const Shift red(times(cr, kRedCr));
        for (int row = 0; row < 2; ++row) {
            cv::v_uint16x8 low, high;
            cv::v_expand(cv::v_load(luma[row] + x), low, high);
            const cv::v_int16x8 half = cv::v_setall_s16(kHalf);
            const cv::v_int16x8 left = cv::v_reinterpret_as_s16(low << kBits) + half;
            const cv::v_int16x8 right = cv::v_reinterpret_as_s16(high << kBits) + half;
            cv::v_store_interleave(bgr[row] + 3 * x, add(left, right, blue), add(left, right, green),
                                   add(left, right, red));
        }
    }
    // The first column not done, a multiple of 16: with width 38 it is 32, and the caller goes on
    // from there in pairs.
    return x;
}

// `cb_at` is the place of Cb in a chroma pair.
std::int32_t semi_planar_to_bgr(const OvlxImage* source, const OvlxImage* target, std::uint32_t format, int cb_at) {
    if (source == nullptr || target == nullptr) return kImageMissing;
    if (source->pixelFormat != format || target->pixelFormat != kPixelsBgr) return kImageRefused;
    if (std::min({source->width, source->height, target->width, target->height}) < 2) return kImageRefused;
    // The target's size decides how much is converted, and the source has to be at least as large.
    // An odd last column or row of the target is left untouched: width 5 converts 4 columns.
    const int width = target->width & ~1;
    for (int y = 0; y + 2 <= target->height; y += 2) {
        const std::uint8_t* chroma = source->planes[1] + std::ptrdiff_t{chroma_pitch(*source)} * (y / 2);
        const std::uint8_t* top = source->planes[0] + std::ptrdiff_t{source->pitches[0]} * y;
        std::uint8_t* top_out = target->planes[0] + std::ptrdiff_t{target->pitches[0]} * y;
        const std::uint8_t* const luma[2] = {top, top + source->pitches[0]};
        std::uint8_t* const bgr[2] = {top_out, top_out + target->pitches[0]};
        for (int x = convert_wide(luma, chroma, cb_at, width, bgr); x < width; x += 2)
            for (int row = 0; row < 2; ++row)
                convert_pair(luma[row] + x, chroma[x + cb_at] - 128, chroma[x + 1 - cb_at] - 128, bgr[row] + 3 * x);
    }
    return 0;
}

} // namespace

std::int32_t kinetta_SemiPlanar801To201(const OvlxImage* source, const OvlxImage* target) {
    // NV12 stores Cb first in each pair, NV21 further down stores Cr first.
    return semi_planar_to_bgr(source, target, kPixelsNv12, 0);
}

std::int32_t kinetta_SemiPlanar802To201(const OvlxImage* source, const OvlxImage* target) {
    return semi_planar_to_bgr(source, target, kPixelsNv21, 1);
}

std::int32_t kinetta_Reorder24(const std::uint8_t* source, std::uint8_t* target, std::int64_t width,
                               std::int64_t height) {
    if (source == nullptr || target == nullptr) return kImageMissing;
    if (width < 1 || height < 1) return kImageRefused;
    // The pixels are taken as one run, so the rows must follow each other without padding.
    const std::int64_t pixels = width * height;
    std::int64_t i = 0;
    // Each block is loaded whole before it is stored, so the target may be the source itself.
    for (; i + 16 <= pixels; i += 16) {
        cv::v_uint8x16 first, second, third;
        cv::v_load_deinterleave(source + 3 * i, first, second, third);
        cv::v_store_interleave(target + 3 * i, third, second, first);
    }
    for (; i < pixels; ++i) {
        // The copy serves the same case: std::reverse_copy must not write into the range it reads.
        const std::uint8_t pixel[3] = {source[3 * i], source[3 * i + 1], source[3 * i + 2]};
        std::reverse_copy(pixel, pixel + 3, target + 3 * i);
    }
    return 0;
}

} // namespace nyxe
