/*
 * Turns clean light into noisy Bayer samples and fills in the frame's report. Both sides use the
 * same black levels and lens gain, so the report describes what was done to the samples; change
 * these only in the shared helpers. Noise comes from the frame's place, the row and the column
 * alone, which lets rows run in parallel with the same result.
 */
#include "simulator/sensor.h"

#include <algorithm>
#include <cmath>

#include "base/bayer.h"
#include "base/parallel.h"
#include "simulator/random.h"

namespace nyxe::sim {
namespace {

constexpr int kGridWidth = 17;
constexpr int kGridHeight = 13;

// The lens loses light towards the corners, a little more in red than in blue. This gain brings it back; `radius` is
// 1 in the corners.
float lens_gain(float falloff, int channel, float squared_radius) {
    constexpr float kChannel[4] = {1.1f, 1.0f, 1.0f, 0.9f};
    return 1 + falloff * kChannel[channel] * squared_radius;
}

// Halving the sum gives 1 in the corners, where dx and dy are both 1 or -1, and 0 in the middle.
float squared_radius(float x, float y, int width, int height) {
    const float dx = 2 * x / static_cast<float>(width) - 1, dy = 2 * y / static_cast<float>(height) - 1;
    return (dx * dx + dy * dy) / 2;
}

// By position of the Bayer cell, in samples.
std::array<std::uint32_t, 4> black_levels(const CaptureSettings& settings) {
    // Settings give the levels on a 10-bit scale: at depth 12 a level of 64 becomes 256. The depth
    // must be at least 10, or the shift would be negative.
    std::array<std::uint32_t, 4> levels;
    for (std::size_t i = 0; i < 4; ++i)
        levels[i] = static_cast<std::uint32_t>(
            std::lround(settings.black_levels[i] * static_cast<float>(1 << (settings.depth - 10))));
    return levels;
}

} // namespace

void expose(const cv::Mat& clean, const CaptureSettings& settings, float gain, std::uint64_t place,
            const View<std::uint16_t>& frame) {
    const int width = clean.cols, height = clean.rows;
    const std::array<int, 4> channels = bayer_channels(settings.bayer);
    const float unit = static_cast<float>(1 << (settings.depth - 10));
    const float white = static_cast<float>((1 << settings.depth) - 1);
    const std::array<std::uint32_t, 4> blacks = black_levels(settings);
    // Variances on the 10-bit scale: shot is per unit of signal, read is constant. Sensor gain 2
    // with noise 1 gives 0.3 and 2.16.
    const float shot = 0.15f * settings.sensor_gain * settings.noise;
    const float read = (0.04f * settings.sensor_gain * settings.sensor_gain + 2) * settings.noise;
    const float row_noise = settings.row_noise * std::sqrt(read);
    const float* table = normal_table();
    float random_frame[4];
    // Frame, rows and pixels each start from a differently mixed place, so that their random
    // values do not repeat one another.
    normals(scramble(place ^ 0xF), table, random_frame);
    const float drift = settings.black_drift * random_frame[0], phase = 3 * random_frame[1];
    parallel_rows(height, width, [&](int y) {
        const float* light = clean.ptr<float>(y);
        std::uint16_t* out = frame.row(y);
        float random[4] = {};
        normals(scramble(~place) + static_cast<std::uint64_t>(y), table, random);
        // Has to be taken before the loop over x, which overwrites random with the values for
        // pixels.
        const float offset = drift + row_noise * random[0];
        // Flicker runs through 3.3 waves from the first row to the last, as 6.2832 is one full
        // turn; the phase is drawn once for the frame.
        constexpr float kBands = 3.3f * 6.2832f; // while the frame is read
        const float lit = gain * (1 + settings.flicker * std::sin(phase + kBands * static_cast<float>(y) / height));
        for (int x = 0; x < width; ++x) {
            // One call serves four neighbouring samples, which pick theirs by x % 4.
            if (x % 4 == 0)
                normals(scramble(place + static_cast<std::uint64_t>(y)) + static_cast<std::uint64_t>(x), table, random);
            const float radius = squared_radius(static_cast<float>(x), static_cast<float>(y), width, height);
            const int channel = channels[position(x, y)];
            const auto black = static_cast<float>(blacks[position(x, y)]);
            // Light of 1 at gain 1 fills the range above black: with black at 64 that is 959 in
            // the middle of the frame, and less towards the corners. Blacks are in full-depth
            // samples, hence the division by unit.
            const float signal = light[x] * lit * (1023 - black / unit) / lens_gain(settings.falloff, channel, radius);
            const float noisy = signal + offset + random[x % 4] * std::sqrt(shot * signal + read);
            // Noise can push a dark sample below zero and a bright one past white, so the clamp
            // comes before the cast. Adding 0.5 makes the cast round.
            out[x] = static_cast<std::uint16_t>(std::clamp(noisy * unit + black + 0.5f, 0.0f, white));
        }
        // What lies in the padding is nobody's business, so it shows when somebody reads it.
        std::fill(out + width, out + frame.pitch() / 2, std::uint16_t{0xFFFF});
    });
}

_tag_RAWFrameInfo frame_info(const CaptureSettings& settings, const Exposure& exposure) {
    _tag_RAWFrameInfo info = {};
    const std::array<std::uint32_t, 4> blacks = black_levels(settings);
    std::copy(blacks.begin(), blacks.end(), info.blackLevel);
    const std::array<float, 4> gains = bayer_spread(settings.white_balance.data(), settings.bayer);
    std::copy(gains.begin(), gains.end(), info.wbGain);
    // The shutter gives up what the ISP gain adds later: ev -2 yields 0.025 at gain 1 and 0.0125
    // at gain 2.
    info.shutter = 0.1f * std::exp2(exposure.ev) / exposure.isp_gain;
    info.sensorGain = settings.sensor_gain;
    info.ispGain = exposure.isp_gain;
    info.totalGain = info.sensorGain * info.ispGain;
    info.luxIndex = static_cast<std::uint32_t>(settings.lux_index);
    info.expIndex = 300;
    info.adrc_gain = settings.adrc_gain;
    info.bEnableLSC = settings.falloff > 0;
    // These tables go by colour channel, as lens_gain does, whereas the black levels go by
    // position in the Bayer cell.
    for (int channel = 0; channel < 4; ++channel) {
        info.nLscChannelLength[channel] = kGridWidth * kGridHeight;
        for (int y = 0; y < kGridHeight; ++y)
            for (int x = 0; x < kGridWidth; ++x)
                info.lscTable[channel][y * kGridWidth + x] = lens_gain(
                    settings.falloff, channel,
                    squared_radius(static_cast<float>(x), static_cast<float>(y), kGridWidth - 1, kGridHeight - 1));
    }
    return info;
}

} // namespace nyxe::sim
