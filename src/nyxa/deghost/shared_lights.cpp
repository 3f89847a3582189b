#include "nyxa/deghost/shared_lights.h"

#include <algorithm>
#include <cmath>
#include <cstdint>

#include <opencv2/imgproc.hpp>

#include "base/enlarged_rows.h"
#include "base/mat.h"
#include "base/parallel.h"
#include "base/tone_tables.h"
#include "nyxa/deghost/hidden_lights.h"
#include "nyxa/deghost/masks.h"
#include "raw/raw_scale.h"

namespace nyxe {

namespace {

// Where the darker exposures count, but for lamps: those may sway, and are brought to their place one by one.
cv::Mat large_lights(const AlignedExposure& reference) {
    constexpr int kNearlyClipped = 181;
    constexpr int kLeastShare = 40; // of the picture
    cv::Mat lights = reference.brightest >= kNearlyClipped;
    remove_small_regions(lights, static_cast<int>(lights.total()) / kLeastShare);
    return lights;
}

// A frame, and what brings it to the white of the reference.
struct ScaledFrame {
    cv::Mat samples;
    float gain;

    // By position of the Bayer cell: the mean of a thumbnail's pixel.
    cv::Vec4f at(int x, int y) const {
        cv::Vec4f sum = cv::Vec4f::all(0);
        for (int row = 0; row < kThumbnailScale; ++row) {
            const auto* in = samples.ptr<std::uint16_t>(kThumbnailScale * y + row) + kThumbnailScale * x;
            for (int column = 0; column < kThumbnailScale; ++column) sum[row % 2 * 2 + column % 2] += in[column];
        }
        return gain * 4 / (kThumbnailScale * kThumbnailScale) * sum;
    }
};

// Whether the darker exposure may show what the reference does: at least white where that clips, and else the same.
bool explains(const cv::Vec4f& darker, const cv::Vec4f& reference) {
    constexpr float kShows = 0.7f, kDifferent = 0.35f, kNoise = 0.1f;
    for (int i = 0; i < 4; ++i) {
        const bool clips = reference[i] >= kClippedLight;
        const float difference = std::abs(darker[i] - reference[i]);
        if (clips ? darker[i] < kShows : difference > kDifferent * std::max(darker[i], reference[i]) + kNoise)
            return false;
    }
    return true;
}

// Where something else stands before these lights in the frame, with its soft edge.
cv::Mat hidden_lights(const ScaledFrame& frame, const ScaledFrame& reference, const cv::Mat& lights) {
    cv::Mat hidden(lights.size(), CV_8UC1);
    parallel_rows(hidden.rows, 2 * frame.samples.cols, [&](int y) {
        for (int x = 0; x < hidden.cols; ++x)
            hidden.at<std::uint8_t>(y, x) =
                lights.at<std::uint8_t>(y, x) != 0 && !explains(frame.at(x, y), reference.at(x, y)) ? 255 : 0;
    });
    open_mask_cross(hidden, 1); // edges differ a little
    dilate_mask_cross(hidden, 2);
    return hidden;
}

// 255 where the frame clips, so that a darker one learns nothing from it.
cv::Mat clipped_places(const AlignedExposure& exposure) { return exposure.brightest > 240; }

// Moves `to` toward `from` times `gain`, by the share of each place (CV_8UC1, of any size). What clips in `from` is at
// least as bright as that: `to` may know better.
void lend(const cv::Mat& from, float gain, float white, const cv::Mat& shares, cv::Mat& to) {
    const float right_up_to = 0.85f * white; // edges mix with what clips
    const EnlargedPlane<std::uint8_t> enlarged(shares, to.cols, to.rows);
    parallel_ranges(to.rows, 32, [&](int begin, int end) {
        std::vector<float> scratch, share(static_cast<std::size_t>(to.cols));
        for (int y = begin; y < end; ++y) {
            enlarged.row(y, scratch, share.data());
            const auto* in = from.ptr<std::uint16_t>(y);
            auto* out = to.ptr<std::uint16_t>(y);
            for (std::size_t x = 0; x < share.size(); ++x) {
                const float lent = static_cast<float>(in[x]), own = static_cast<float>(out[x]);
                const float light = std::min(lent < right_up_to ? lent * gain : std::max(lent * gain, own), white);
                out[x] = static_cast<std::uint16_t>(own + share[x] / 255 * (light - own) + 0.5f);
            }
        }
    });
}

// The codes of a thumbnail whose light is multiplied.
cv::Mat brightened_codes(float gain) {
    cv::Mat codes(1, 256, CV_8UC1);
    int code = 0;
    for (int i = 0; i < codes.cols; ++i) {
        const float light = std::min(light_of(static_cast<std::uint8_t>(i)) * gain, 1.0f);
        while (code < 255 && light_of(static_cast<std::uint8_t>(code)) < light) ++code;
        codes.at<std::uint8_t>(i) = static_cast<std::uint8_t>(code);
    }
    return codes;
}

void lend_thumbnails(const AlignedExposure& from, const cv::Mat& where, AlignedExposure& to) {
    const cv::Mat codes = brightened_codes(std::exp2(to.ev - from.ev));
    cv::Mat* const own[] = {&to.gray, &to.brightest, &to.dimmest};
    const cv::Mat* const others[] = {&from.gray, &from.brightest, &from.dimmest};
    for (std::size_t i = 0; i < std::size(own); ++i) {
        cv::Mat light;
        cv::LUT(*others[i], codes, light);
        light.copyTo(*own[i], where);
    }
}

} // namespace

void share_lights(std::vector<cv::Mat>& darker, std::vector<AlignedExposure>& exposures, const _tag_RAWImage& reference,
                  cv::Mat& ghosts) {
    const auto in_place = [](const AlignedExposure& exposure) { return exposure.homography.has_value(); };
    const cv::Mat lights = large_lights(exposures.back());
    if (cv::countNonZero(lights) == 0 || !std::all_of(exposures.begin(), exposures.end(), in_place)) return;
    const auto white = static_cast<float>(white_level(reference.depth));
    const ScaledFrame bright = {as_mat(reference), 1 / white};
    std::vector<cv::Mat> hidden;
    for (std::size_t i = 0; i < darker.size(); ++i)
        hidden.push_back(
            hidden_lights({darker[i], std::exp2(exposures.back().ev - exposures[i].ev) / white}, bright, lights));
    if (darker.size() == 2) {
        const cv::Mat places[2] = {hidden[0] & ~hidden[1] & ~clipped_places(exposures[1]), hidden[1] & ~hidden[0]};
        for (std::size_t i = 0; i < 2; ++i) {
            if (cv::countNonZero(places[i]) == 0) continue;
            hidden[i] &= ~places[i];
            lend_thumbnails(exposures[1 - i], places[i], exposures[i]);
            cv::Mat shares; // all of it there, or the edge of what hides the light stays
            cv::dilate(places[i], shares, cv::Mat::ones(5, 5, CV_8U));
            cv::blur(shares, shares, {3, 3});
            lend(darker[1 - i], std::exp2(exposures[i].ev - exposures[1 - i].ev), white, shares, darker[i]);
        }
    }
    ghosts.setTo(0, lights);
    for (const cv::Mat& places : hidden) ghosts |= places;
}

} // namespace nyxe
