/*
 * Turns what the caller says of a burst into the constants the merge works with: sizes, filter
 * pattern, a gain for each position of the filter cell, noise model and number of pyramid levels.
 * plexo_set_tuning drives the rest, and its order counts, since the noise model reads the digital
 * gain, and the level count the half sizes, from the tuning itself. The frame's format is checked
 * before the tuning is touched.
 */
#include "plexo/plexo_tuning.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <cstdio>

#include "base/bayer.h"
#include "base/log.h"
#include "base/raw_format.h"
#include "plexo/kernel_records.h"
#include "plexo/plexo.h"

namespace nyxe::plexo {
namespace {

constexpr std::array<int, 4> kColourOfChannel = {2, 1, 1, 0}; // R, Gr, Gb, B

// A cell of R, Gr, Gb, B gives 2 + (1 << 2) + (1 << 4) + 0 = 0x16, and the product repeats that
// byte to 0x16161616.
std::uint32_t pattern_word(int bayer) {
    std::uint32_t cell = 0;
    const std::array<int, 4> channels = bayer_channels(bayer);
    for (int position = 0; position < 4; ++position)
        cell |= static_cast<std::uint32_t>(kColourOfChannel[channels[position]]) << (2 * position);
    return cell * 0x01010101u;
}

// The digital gain, and what brings the range above black to full range. In steps of 1/1024, as everywhere else, so
// that every merge gives the same brightness.
float stretched_gain(float ispGain, int blackLevel, int whiteLevel) {
    // Black must be below white, or this divides by zero; plexo_set_tuning makes sure of it. White
    // 1023 and black 64 give 1047552 / 959 = 1092, cut to a whole number.
    const int stretch = whiteLevel * 1024 / (whiteLevel - blackLevel);
    const float gain = std::floor(ispGain * static_cast<float>(stretch) + 0.5f) / 1024;
    // With ispGain 1 and the levels above, the 959 steps over black come to 959 * 1092 / 1024 /
    // 1023, or 0.9997 of FULL_RANGE.
    return gain * FULL_RANGE / static_cast<float>(whiteLevel);
}

// Measured on the sensor: the variance grows with the gain and, for the part that does not depend on the light, with
// its square.
void plexo_noise_model(plexo_tuning& tuning, float sensorGain) {
    constexpr float kScale = 4.003911f; // from the levels of the measurement to those of the luminance
    const double gain = tuning.ispGain * 100 * sensorGain;
    tuning.noiseA = static_cast<float>(0.0005 * gain + 0.0050057) * kScale;
    tuning.noiseB = static_cast<float>(0.000394 * gain + 7.06e-7 * gain * gain + 0.225) * kScale;
}

// The coarsest level still has room for a few patches.
int coarsest_level(int halfRows, int halfCols) {
    // Half sizes of 1500 x 2000 give log2(15.6) + 0.5, cut to 4, by the long side, and 46, which
    // is six bits wide, so 5, by the short one; the result is 4.
    const int by_long_side = static_cast<int>(std::log2(std::max(halfRows, halfCols) / 128.0) + 0.5);
    // A short side under 32 gives -1 and one under 64 at most 0; both lie below finestLevel, so
    // there is no motion search.
    const int by_short_side = std::bit_width(static_cast<unsigned>(std::min(halfRows, halfCols)) / 32) - 1;
    return std::min({by_long_side, by_short_side, kMaxLevels - 1});
}

void log_metadata(const plexo_param& param, int depth, int bayer, const plexo_tuning& tuning) {
    constexpr int kPattern[] = {0, 2, 3, 1}; // the module's own numbers: RGGB, BGGR, GRBG, GBRG
    const auto real = [](int line, const char* name, double value) {
        std::printf("FILE: import/mf, LINE: %d: %s=%f\n/n", line, name, value);
    };
    const auto whole = [](int line, const char* name, int value) {
        std::printf("FILE: import/mf, LINE: %d: %s=%d\n/n", line, name, value);
    };
    real(__LINE__, "meta_para.awb_gain[0]", param.wbGain[0]);
    real(__LINE__, "meta_para.awb_gain[3]", param.wbGain[2]);
    real(__LINE__, "meta_para.sensorGain", param.sensorGain);
    real(__LINE__, "meta_para.ispGain", param.ispGain);
    whole(__LINE__, "meta_para.depth", depth);
    whole(__LINE__, "meta_para.black_level[0]", tuning.blackLevel[0]);
    whole(__LINE__, "meta_para.width", tuning.cols);
    whole(__LINE__, "meta_para.height", tuning.rows);
    whole(__LINE__, "meta_para.patt", kPattern[bayer]);
    whole(__LINE__, "meta_para.pack", 0);
    whole(__LINE__, "meta_para.pixelFormat", static_cast<int>(param.inputImages[0].pixelFormat));
    whole(__LINE__, "meta_para.isNeedLSC", tuning.lscEnable);
}

} // namespace

bool plexo_set_tuning(plexo_tuning& tuning, const plexo_param& param) {
    const OvlxImage& frame = param.inputImages[0];
    std::int32_t depth = 0;
    std::int32_t bayer = 0;
    parse_raw_format(frame.pixelFormat, depth, bayer);
    if (depth < 10 || depth > 14) {
        QV_REPORT_ERROR("Unsupported format or combination of formats", "unsupported RAW format type %u\n",
                        frame.pixelFormat);
        return false;
    }

    // Also puts demosaic back to 0, and nothing below sets it, so a choice has to be stored after
    // this call.
    tuning = {};
    tuning.rows = frame.height;
    tuning.cols = frame.width;
    tuning.halfRows = frame.height / 2;
    tuning.halfCols = frame.width / 2;
    tuning.pattern = pattern_word(bayer);
    tuning.plain = param.method == Method::kPlain;
    tuning.ispGain = param.ispGain;
    // FrameWeight multiplies the measured noise by this to the power of -0.27: 8 gives 0.57, while
    // a value below 1 would raise the noise.
    tuning.gainDivisor = std::max(param.gainDivisor, 1.0f);
    tuning.whiteLevel = (1 << depth) - 1;
    tuning.mergedBlack = param.mergedBlack;
    for (int position = 0; position < 4; ++position) {
        const int black = static_cast<int>(param.blackLevel[position]);
        // stretched_gain relies on this. The tuning is only half filled at this point.
        if (black >= tuning.whiteLevel) return false;
        tuning.blackLevel[position] = black;
        tuning.posGain[position] =
            param.wbGain[colour_at(tuning.pattern, position)] * stretched_gain(param.ispGain, black, tuning.whiteLevel);
    }

    tuning.lscEnable = param.lscEnable;
    tuning.lscCols = param.lscCols;
    tuning.lscRows = param.lscRows;
    const std::array<int, 4> channels = bayer_channels(bayer);
    // Only pointers are kept, so the caller's grids must last as long as the tuning is used.
    for (int position = 0; position < 4; ++position) tuning.lscPlane[position] = param.lscGains[channels[position]];

    plexo_noise_model(tuning, param.sensorGain);
    tuning.levels = coarsest_level(tuning.halfRows, tuning.halfCols);
    if ((param.flags & plexo_param::kLogMetadata) != 0) log_metadata(param, depth, bayer, tuning);
    return true;
}

} // namespace nyxe::plexo
