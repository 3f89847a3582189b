#include "lumfa/lumfa.h"

#include <algorithm>
#include <chrono>
#include <cmath>
#include <new>
#include <vector>

#include <opencv2/core.hpp>

#include "base/bayer.h"
#include "base/convert.h"
#include "base/guard.h"
#include "base/legal_notice.h"
#include "base/mat.h"
#include "base/parallel.h"
#include "base/raw_format.h"
#include "burst/merge.h"
#include "burst/normalise.h"
#include "lumfa/check.h"
#include "lumfa/reference.h"
#include "lumfa/report.h"
#include "lumfa/tone.h"
#include "raw/lens_shading.h"

namespace nyxe {

using namespace lumfa;

namespace {

constexpr float kWhite = 16383.0f;

// Some cameras report too little gain in the dark.
void correct_gains(md& record) {
    if (record.luxindex < 100) return;
    float factor = 1.0f;
    if ((record.cameramode & ~0xFF) == 0x1000) {
        if (record.luxindex > 480) factor = (record.luxindex - 400) / 100 + 1;
        if (record.cameramode == 0x1080) record.sensorgain /= 100;
    } else if (record.cameramode == 0x48C && record.luxindex > 400) {
        factor = (record.luxindex - 400) / 100 + 1;
    }
    record.ispgain *= factor;
}

// The noise that luminance shows at the frame's gain, as measured on the sensors this merge was made for.
burst::NoiseModel noise_model(const md& record) {
    const double iso = record.ispgain * 100.0 * record.sensorgain;
    const double slope = iso * 0.0005 + 0.0050057;
    const double offset = iso * 0.000394 + iso * 7.06e-7 * iso + 0.225;
    return {static_cast<float>(slope) * record.csvar, static_cast<float>(offset) * record.csvar};
}

// Merging works on whole 16 x 16 blocks around the middle of the frame.
__tag_rect crop_of(const OvlxImage& image) {
    const int width = image.width & ~15;
    const int height = image.height & ~15;
    const int left = (image.width - width) / 2 & ~1;
    const int top = (image.height - height) / 2 & ~1;
    return {left, top, left + width, top + height};
}

View<std::uint16_t> cropped(const OvlxImage& image, const __tag_rect& crop) {
    const View<std::uint16_t> all(reinterpret_cast<std::uint16_t*>(image.planes[0]), image.width, image.height,
                                  image.pitches[0]);
    return all.part(crop.left, crop.top, crop.right - crop.left, crop.bottom - crop.top);
}

View<std::int16_t> as_signed(View<std::uint16_t> view) {
    return {reinterpret_cast<std::int16_t*>(view.data()), view.width(), view.height(), view.pitch()};
}

class Run {
public:
    explicit Run(md& record) : record_(record) {
        std::int32_t depth = 0;
        parse_raw_format(record.input[0].pixelFormat, depth, bayer_);
        const std::array<float, 3> rgb = {record.wbbgr[2], record.wbbgr[1], record.wbbgr[0]};
        stretch_ = bayer_spread(rgb.data(), bayer_);
        for (std::size_t i = 0; i < 4; ++i)
            stretch_[i] *= kWhite / static_cast<float>(record.whitelevel[i] - record.blacklevel[i]);
    }

    void operator()(Report& report) {
        record_.croprect = crop_of(record_.input[0]);
        std::vector<burst::Frame> frames = normalise();
        const int reference = choose_reference(frames, record_.idxref, bayer_);
        std::swap(frames[0], frames[static_cast<std::size_t>(reference)]);
        record_.idxref = reference;
        if ((record_.stepmask & kLumfaMerge) != 0) merge(frames);
        report.end_stage("lumfa implement");
        const View<std::int16_t> merged = frames[0].samples;
        if ((record_.stepmask & kLumfaLensShading) != 0 && record_.lsctable != nullptr) correct_lens(merged);
        report.end_stage("lens shading");
        if ((record_.stepmask & kLumfaTone) != 0) lumfa_tone(merged);
        report.end_stage("tone mapping");
        write_back(merged);
        report.end_stage("clip");
    }

private:
    std::vector<burst::Frame> normalise() const {
        burst::Normalisation how{14, {}, {}, 6};
        for (std::size_t i = 0; i < 4; ++i) {
            how.black[i] = record_.blacklevel[i];
            how.gain[i] = stretch_[i] * record_.ispgain;
        }
        std::vector<burst::Frame> frames;
        const std::size_t count = (record_.stepmask & kLumfaMerge) != 0 ? static_cast<std::size_t>(record_.count) : 1;
        for (std::size_t i = 0; i < count; ++i) {
            const View<std::uint16_t> samples = cropped(record_.input[i], record_.croprect);
            const cv::Mat luminance = burst::luminance_image(samples.width() / 2, samples.height() / 2);
            burst::normalise(samples, {}, how, view_of<std::int16_t>(luminance));
            frames.push_back({as_signed(samples), luminance});
        }
        return frames;
    }

    void merge(const std::vector<burst::Frame>& frames) const {
        const auto end = std::chrono::steady_clock::now() + std::chrono::milliseconds(record_.chktime);
        const auto domain = record_.spatial != 0 ? burst::BlendDomain::kPixels : burst::BlendDomain::kFrequencies;
        burst::merge(frames, {noise_model(record_), record_.tilesize, domain, {}, [end] {
                                  return std::chrono::steady_clock::now() >= end;
                              }});
    }

    void correct_lens(View<std::int16_t> samples) const {
        constexpr float kEven[3] = {1, 1, 1};
        cv::Mat gains(samples.height(), samples.width(), CV_16UC1);
        lsc_resize(*record_.lsctable, gains, bayer_, kEven);
        parallel_rows(samples.height(), samples.width(), [&](int y) {
            const auto* gain = gains.ptr<std::uint16_t>(y);
            std::int16_t* row = samples.row(y);
            for (int x = 0; x < samples.width(); ++x)
                row[x] = saturate<std::int16_t>(std::int64_t{row[x]} * gain[x] >> 10);
        });
    }

    // Back to the frame's own units. The digital gain stays in.
    void write_back(View<std::int16_t> merged) const {
        const View<std::uint16_t> out = cropped(record_.input[0], record_.croprect);
        parallel_rows(out.height(), out.width(), [&](int y) {
            const std::int16_t* from = merged.row(y);
            std::uint16_t* to = out.row(y);
            for (int x = 0; x < out.width(); ++x) {
                const auto position = static_cast<std::size_t>(2 * (y % 2) + x % 2);
                const float value =
                    static_cast<float>(record_.blacklevel[position]) + static_cast<float>(from[x]) / stretch_[position];
                to[x] = static_cast<std::uint16_t>(
                    std::nearbyint(std::clamp(value, 0.0f, static_cast<float>(record_.whitelevel[position]))));
            }
        });
    }

    md& record_;
    std::int32_t bayer_ = ZBP_RGGB;
    std::array<float, 4> stretch_; // by position: from black..white of the frame to the full 14 bits, white-balanced
};

} // namespace

int lumfa_run(md& record) {
    Report report(record);
    if (!lumfa_check(record)) return KEL_NYXE_ERR_INVALID_PARAM;
    correct_gains(record);
    report.end_stage("lumfa camera");
    return guarded([&] {
        Run run(record);
        run(report);
        return KEL_NYXE_OK;
    });
}

ModuleVersionInfo lumfa_version() {
    return {1, 0, 125235020, 33, "Telvane_LUMFA_1.0.125235020.33", "Feb 23 2021, 10:43:52", kLegalNotice};
}

} // namespace nyxe
