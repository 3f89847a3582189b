/*
 * Refuses frames and metadata that the pipeline could not work with, and logs the first problem
 * found. The checks keep no state and build on one another: check_raw_image adds the size limits
 * to check_raw_samples, and check_frame_info ends with the black levels. The pixel format should
 * be checked first, because the later checks take bit depth and Bayer order from it.
 */
#include "api/input_check.h"

#include <cmath>
#include <cstdlib>
#include <limits>

#include "api/frame_record.h"
#include "base/raw_format.h"

namespace nyxe {

namespace {

// The thumbnails of smaller frames are too small to align.
constexpr int kLeastSide = 528;

// What lies beyond these limits is an error of the caller's, not a dark night: it would give a useless picture.
constexpr float kMostSensorGain = 100000; // ISO 5 million, more than any camera has
constexpr float kMostDigitalGain = 1024;  // the least sample of 10 bits becomes white
constexpr float kLeastDigitalGain = 1.0f / 32;
constexpr float kMostColourGain = 32; // for white balance and lens shading; candles and wide lenses need up to 8

// Any comparison with NaN is false, so it counts as outside.
bool is_within(float value, float least, float most) { return value >= least && value <= most; } // nor NaN

// Some cameras leave it out.
bool is_digital_gain(float value) {
    // Two ranges are valid: 0 to 0.001 for a gain that was left out, and 1/32 to 1024 for a real
    // one. 0.01 lies between them and is refused. The test against 0 is needed because is_missing
    // alone accepts negative values.
    return (value >= 0 && is_missing(value)) || is_within(value, kLeastDigitalGain, kMostDigitalGain);
}

} // namespace

int check_frame_size(int width, int height) {
    // The byte count is computed in 64 bits and must fit 32 signed ones: 32768 x 32768 samples
    // make 2147483648 bytes, one too many.
    if (width < kLeastSide || height < kLeastSide || width % 2 != 0 || height % 2 != 0 ||
        adjusted_height(width, height) < kLeastSide ||
        std::int64_t{width} * height * 2 > std::numeric_limits<std::int32_t>::max())
        return NYXE_REFUSE("frames of %d x %d: both sides must be even and at least %d", width, height, kLeastSide);
    return KEL_NYXE_OK;
}

int check_raw_image(const OvlxImage& image, const char* name) {
    if (const int result = check_raw_samples(image, name)) return result;
    return check_frame_size(image.width, image.height);
}

int check_raw_samples(const OvlxImage& image, const char* name) {
    std::int32_t depth = 0;
    std::int32_t bayer = 0;
    parse_raw_format(image.pixelFormat, depth, bayer);
    if (depth != 10 && depth != 12 && depth != 14)
        return NYXE_REFUSE("%s: pixel format 0x%x is not RAW of 10, 12 or 14 bits", name, image.pixelFormat);
    if (image.width < 2 || image.height < 2 || image.width % 2 != 0 || image.height % 2 != 0)
        return NYXE_REFUSE("%s: %d x %d samples are no whole Bayer cells", name, image.width, image.height);
    if (image.planes[0] == nullptr) return NYXE_REFUSE("%s: plane 0 is null", name);
    // Samples are read as 16-bit values, which need even addresses; an odd pitch would break that
    // from the second row on.
    if (reinterpret_cast<std::uintptr_t>(image.planes[0]) % 2 != 0 || image.pitches[0] % 2 != 0)
        return NYXE_REFUSE("%s: rows must start at even addresses", name);
    // The pitch counts bytes, so 4000 samples need at least 8000.
    if (image.pitches[0] < 2 * image.width || std::int64_t{image.pitches[0]} * image.height > INT32_MAX)
        return NYXE_REFUSE("%s: a pitch of %d bytes does not fit %d samples", name, image.pitches[0], image.width);
    return KEL_NYXE_OK;
}

int check_frame_info(const _tag_RAWFrameInfo& info, const OvlxImage& image, const char* name) {
    std::int32_t depth = 0;
    std::int32_t bayer = 0;
    parse_raw_format(image.pixelFormat, depth, bayer);
    // The two digital gains are also limited together: 64 and 32 pass alone, but their product of
    // 2048 is refused.
    if (!is_within(info.sensorGain, 0, kMostSensorGain) || !is_digital_gain(info.ispGain) ||
        !is_digital_gain(info.adrc_gain) || info.ispGain * info.adrc_gain > kMostDigitalGain)
        return NYXE_REFUSE("%s: gains sensor %f, isp %f, adrc %f", name, info.sensorGain, info.ispGain, info.adrc_gain);
    if (!std::isfinite(info.shutter) || info.shutter <= 0) return NYXE_REFUSE("%s: shutter %f", name, info.shutter);
    // Looks at the three gains that white_balance picks, between 1/32 and 32.
    for (const float gain : white_balance(info, bayer))
        if (!is_within(gain, 1 / kMostColourGain, kMostColourGain))
            return NYXE_REFUSE("%s: white-balance gain %f", name, gain);
    return check_black_level(info, image, name);
}

int check_black_level(const _tag_RAWFrameInfo& info, const OvlxImage& image, const char* name) {
    std::int32_t depth = 0;
    std::int32_t bayer = 0;
    parse_raw_format(image.pixelFormat, depth, bayer);
    // At 10 bits white is 1023, so 1022 is the highest level that passes. 0 passes as well, since
    // it stands for a level that is filled in later.
    for (const std::uint32_t black : info.blackLevel)
        if (black >= (1u << depth) - 1)
            return NYXE_REFUSE("%s: black level %u reaches white at %d bits", name, black, depth);
    return KEL_NYXE_OK;
}

int check_black_drift(const _tag_RAWFrameInfo& info, const _tag_RAWFrameInfo& first, std::uint32_t pixel_format,
                      const char* name) {
    // Half the default level is the tolerance: a default of 64 would allow a difference of 32
    // either way.
    const int most = static_cast<int>(default_black_level(pixel_format)) / 2; // sensors drift by a few counts
    for (int position = 0; position < 4; ++position) {
        // Signed, because an unsigned difference below zero would wrap to a huge number.
        const auto black = static_cast<int>(info.blackLevel[position]);
        const auto expected = static_cast<int>(first.blackLevel[position]);
        if (std::abs(black - expected) > most)
            return NYXE_REFUSE("%s: black level %d, where frame 0 has %d", name, black, expected);
    }
    return KEL_NYXE_OK;
}

int check_lens_shading(const _tag_RAWFrameInfo& info) {
    // Gains that are switched off or were left empty are not checked; fill_lens_shading replaces
    // empty ones by 1.
    if (info.bEnableLSC == 0 || !has_lens_shading_gains(info)) return KEL_NYXE_OK;
    for (const auto& table : info.lscTable)
        for (int point = 0; point < kLensShadingPoints; ++point)
            if (!is_within(table[point], 1 / kMostColourGain, kMostColourGain))
                return NYXE_REFUSE("lens-shading gain %d is %f", point, table[point]);
    return KEL_NYXE_OK;
}

} // namespace nyxe
