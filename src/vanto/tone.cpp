// Two exposures are made of the frame's own brightness, one as it is and one much brighter, and fused; a curve over the
// whole picture follows. What that changes in the brightness of a cell becomes a gain for its samples. Linear
// brightness has 12 bits or, as the sum of two greens, 13; encoded brightness has 12.
#include "vanto/tone.h"

#include <algorithm>
#include <array>
#include <cmath>

#include <opencv2/imgproc.hpp>

#include "base/enlarged_rows.h"
#include "base/mat.h"
#include "raw/pair_fusion.h"
#include "vanto/face_emphasis.h"
#include "vanto/pyramid_kernels.h"
#include "vanto/tone_curve.h"
#include "vanto/tone_tables.h"

namespace nyxe::vanto {

namespace {

constexpr int kMostLight = 8191;
constexpr int kMostEncoded = 1023;

// The sum of a cell's greens, above black.
class CellLight {
public:
    CellLight(View<const std::uint16_t> frame, const RawLayout& layout)
        : frame_(frame), first_(layout.green), shift_(layout.shift),
          black_(layout.black[static_cast<std::size_t>(first_)] + layout.black[static_cast<std::size_t>(3 - first_)]) {}

    int at(int x, int y) const {
        const int sum = frame_.row(2 * y)[2 * x + first_] + frame_.row(2 * y + 1)[2 * x + 1 - first_];
        return std::clamp(((sum << shift_) - black_ + 2) >> 2, 0, kMostLight);
    }

private:
    View<const std::uint16_t> frame_;
    int first_;
    int shift_;
    int black_;
};

// The frame as it is and as a longer exposure would show it.
struct Exposures {
    cv::Mat dark;
    cv::Mat bright;
};

class Encoding {
public:
    Encoding(const ToneTable& curve, float isp_gain)
        : curve_(curve), opening_(isp_gain <= 1.2f   ? 0
                                  : isp_gain <= 1.8f ? 1
                                                     : 2) {}

    int dark(int light) const { return encode((light + 4) >> 3); }
    int bright(int light) const { return encode((light + (1 << opening_ >> 1)) >> opening_); }

private:
    int encode(int level) const { return curve_[static_cast<std::size_t>(std::min(level, kMostEncoded))] >> 2; }

    const ToneTable& curve_;
    int opening_;
};

Exposures expose(const CellLight& light, cv::Size size, const Encoding& encoding) {
    Exposures exposures = {cv::Mat(size, CV_16SC1), cv::Mat(size, CV_16SC1)};
    const cv::Mat lens = lens_gains(2 * size.width, 2 * size.height);
    parallel_rows(size.height, size.width, [&](int y) {
        const auto* gains = lens.ptr<std::uint16_t>(2 * y);
        auto* dark = exposures.dark.ptr<std::int16_t>(y);
        auto* bright = exposures.bright.ptr<std::int16_t>(y);
        for (int x = 0; x < size.width; ++x) {
            const int level = std::min((light.at(x, y) * gains[2 * x] + 512) >> 10, kMostLight);
            dark[x] = static_cast<std::int16_t>(encoding.dark(level));
            bright[x] = static_cast<std::int16_t>(encoding.bright(level));
        }
    });
    return exposures;
}

// The share of the dark exposure by its own brightness, in 8 bits of which the whole is 255.
float usual_share(int code) {
    const int share = code <= 64 ? code : code <= 128 ? 2 * code - 64 : 192 + (code - 128) / 2;
    return static_cast<float>(share) / 255;
}

// Once the bright exposure is white, a share that grows as usual would show lights darker than what has less light. It
// grows just so slowly that they still come out a little brighter.
std::array<std::int16_t, 256> make_shares(const Encoding& encoding) {
    constexpr float kRise = 0.125f; // of that in the dark exposure
    std::array<float, 256> shares;
    for (int code = 0; code < 256; ++code) shares[static_cast<std::size_t>(code)] = usual_share(code);
    float shown = 0;
    int before = 0;
    for (int light = 0; light <= kMostLight; ++light) {
        const int dark = encoding.dark(light);
        const auto gap = static_cast<float>(encoding.bright(light) - dark);
        float& share = shares[static_cast<std::size_t>(dark / 16)];
        const float least = shown + kRise * static_cast<float>(dark - before);
        if (gap > 0) share = std::clamp((static_cast<float>(dark) + gap - least) / gap, 0.0f, share);
        shown = std::max(shown, static_cast<float>(dark) + gap * (1 - share));
        before = dark;
    }
    std::array<std::int16_t, 256> whole;
    for (std::size_t code = 0; code < whole.size(); ++code)
        whole[code] = static_cast<std::int16_t>(shares[code] * kWholeShare);
    return whole;
}

cv::Mat share_of_dark(const cv::Mat& dark, const Encoding& encoding) {
    const std::array<std::int16_t, 256> shares = make_shares(encoding);
    cv::Mat share(dark.size(), CV_16SC1);
    fill<std::int16_t>(
        share, [&](int x, int y) { return shares[static_cast<std::size_t>(dark.at<std::int16_t>(y, x) / 16)]; });
    cv::blur(share, share, {11, 11}, {-1, -1}, cv::BORDER_REPLICATE);
    return share;
}

// Down to a single pixel, so that the exposures' own brightness is shared, too.
int levels_of(cv::Size size) { return static_cast<int>(std::ceil(std::log2(std::max({size.width, size.height, 2})))); }

// Towards white every gain goes back to 1, so that lamps keep their colour and shape.
float spare_lights(float gain, float light) {
    constexpr float kFrom = 1792, kTo = 3840;
    return gain + (1 - gain) * std::clamp((light - kFrom) / (kTo - kFrom), 0.0f, 1.0f);
}

cv::Mat make_gains(const CellLight& light, const cv::Mat& tone) {
    constexpr float kLeast = 0.5f, kMost = 8;
    cv::Mat gains(tone.size(), CV_32FC1);
    fill<float>(gains, [&](int x, int y) {
        const float before = static_cast<float>(light.at(x, y)) / 2;
        if (before < 0.5f) return 1.0f;
        return spare_lights(std::clamp(light_of_tone(tone.at<std::int16_t>(y, x)) / before, kLeast, kMost), before);
    });
    return gains;
}

void apply(View<std::uint16_t> frame, const RawLayout& layout, const cv::Mat& gains) {
    const auto white = static_cast<float>(16383 >> layout.shift);
    const EnlargedPlane<float> enlarged(gains, frame.width(), frame.height());
    parallel_ranges(frame.height(), 16, [&](int begin, int end) {
        std::vector<float> scratch, gain(static_cast<std::size_t>(frame.width()));
        for (int y = begin; y < end; ++y) {
            enlarged.row(y, scratch, gain.data());
            const std::size_t place = static_cast<std::size_t>(y) % 2 * 2;
            const float blacks[2] = {static_cast<float>(layout.black[place] >> layout.shift),
                                     static_cast<float>(layout.black[place + 1] >> layout.shift)};
            std::uint16_t* row = frame.row(y);
            for (int x = 0; x < frame.width(); ++x) {
                const float black = blacks[x % 2];
                const float value = black + (static_cast<float>(row[x]) - black) * gain[static_cast<std::size_t>(x)];
                row[x] = static_cast<std::uint16_t>(std::clamp(value, 0.0f, white) + 0.5f);
            }
        }
    });
}

} // namespace

void TonemappingBayerResultWithGuided(View<std::uint16_t> frame, const RawLayout& layout, float isp_gain,
                                      const BurstTone& tone) {
    const CellLight light(frame, layout);
    const Encoding encoding(SelectToneCurve(tone.toneMode), isp_gain);
    const Exposures exposures = expose(light, {frame.width() / 2, frame.height() / 2}, encoding);
    cv::Mat fused = fuse_pair(exposures.dark, exposures.bright, share_of_dark(exposures.dark, encoding),
                              levels_of(exposures.dark.size()), {PyramidReduceS16, PyramidExpandS16});
    if (!tone.faces.empty()) emphasise_faces(fused, exposures.bright, find_faces(frame, layout, tone.faces));
    ApplyBurstToneCurve(fused, tone);
    apply(frame, layout, make_gains(light, fused));
}

} // namespace nyxe::vanto
