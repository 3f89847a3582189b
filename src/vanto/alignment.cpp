#include "vanto/alignment.h"

#include <algorithm>
#include <cmath>

#include <opencv2/imgproc.hpp>

#include "base/parallel.h"
#include "base/spare_memory.h"
#include "registration/shift_search.h"

namespace nyxe::vanto {

using namespace registration;

namespace {

constexpr int kDifferenceLevel = 2;
static_assert(1 << kDifferenceLevel == kDifferenceCells);

// Brings a level of the 14-bit scale to units of a sample's noise, which is the same in the dark and in the light then.
class NoiseCurve {
public:
    explicit NoiseCurve(const Burst& burst) : values_(std::size_t{1} << 14) {
        const std::array<int, 4>& blacks = burst.layout.black;
        const double black = 0.25 * (blacks[0] + blacks[1] + blacks[2] + blacks[3]);
        const double dark = std::sqrt(burst.noise.offset);
        for (std::size_t i = 0; i < values_.size(); ++i) {
            const double signal = static_cast<double>(i) - black;
            const double variance = burst.noise.slope * signal + burst.noise.offset;
            values_[i] = static_cast<float>(2 * signal / (std::sqrt(std::max(variance, 0.25 * dark * dark)) + dark));
        }
    }
    float operator()(int level) const { return values_[static_cast<std::size_t>(std::min(level, 16383))]; }

private:
    std::vector<float> values_;
};

// The mean of each cell, with noise of variance 1.
cv::Mat brightness(const Burst& burst, const NoiseCurve& curve, View<const std::uint16_t> frame) {
    cv::Mat cells = spare_mat(frame.height() / 2, frame.width() / 2, CV_32FC1);
    const int shift = burst.layout.shift;
    parallel_rows(cells.rows, 4 * cells.cols, [&](int y) {
        const std::uint16_t* upper = frame.row(2 * y);
        const std::uint16_t* lower = frame.row(2 * y + 1);
        float* out = cells.ptr<float>(y);
        for (int x = 0; x < cells.cols; ++x) {
            const int sum = upper[2 * x] + upper[2 * x + 1] + lower[2 * x] + lower[2 * x + 1];
            out[x] = 2 * curve((sum << shift) >> 2); // the mean of four has half their noise
        }
    });
    return cells;
}

// The means of each colour over small areas, in units of their noise: CV_32FC4.
cv::Mat colours(const Burst& burst, const NoiseCurve& curve, View<const std::uint16_t> frame) {
    constexpr int kSide = 2 * kDifferenceCells;
    cv::Mat means(frame.height() / kSide, frame.width() / kSide, CV_32FC4);
    parallel_rows(means.rows, kSide * kSide * means.cols, [&](int y) {
        auto* out = means.ptr<cv::Vec4f>(y);
        std::vector<int> sums(static_cast<std::size_t>(2 * kSide * means.cols));
        for (int row = 0; row < kSide; ++row) {
            const std::uint16_t* samples = frame.row(kSide * y + row);
            int* sum = &sums[static_cast<std::size_t>(row % 2 * kSide * means.cols)];
            for (int x = 0; x < kSide * means.cols; ++x) sum[x] += samples[x];
        }
        for (int x = 0; x < means.cols; ++x)
            for (int position = 0; position < 4; ++position) {
                const int* sum =
                    &sums[static_cast<std::size_t>((position / 2 * means.cols + x) * kSide + position % 2)];
                int all = 0;
                for (int i = 0; i < kSide; i += 2) all += sum[i];
                constexpr int kSamples = kDifferenceCells * kDifferenceCells;
                const int level = (all << burst.layout.shift) / kSamples;
                out[x][position] = kDifferenceCells * curve(level);
            }
    });
    return means;
}

// How far two images of colours differ, over 3 x 3 pixels. Each of them stands for so many samples that little is left
// of their noise.
cv::Mat wide_difference(const cv::Mat& reference, const cv::Mat& frame, const PictureMotion& motion) {
    constexpr float kSamples = kDifferenceCells * kDifferenceCells;
    constexpr float kFlicker = 0.005f; // of the value: twice that of the light, which lamps vary by
    constexpr float kNoise = 1.6f / 9; // variance of the mean difference of 3 x 3 pixels
    constexpr float kSure = 4 * kNoise + 3 * 2.83f * kNoise; // what noise adds up to in four colours, hardly ever more
    cv::Mat more = cv::Mat::zeros(reference.size(), CV_32FC4);
    for (int y = 0; y < more.rows; ++y) {
        const auto* here = reference.ptr<cv::Vec4f>(y);
        auto* out = more.ptr<cv::Vec4f>(y);
        for (int x = 0; x < more.cols; ++x) {
            const cv::Point2d p = to_level(motion(from_level(cv::Point2d(x, y), kDifferenceLevel)), kDifferenceLevel);
            if (!(p.x >= 0 && p.y >= 0 && p.x < frame.cols - 1 && p.y < frame.rows - 1)) continue;
            const int fx = static_cast<int>(p.x);
            const int fy = static_cast<int>(p.y);
            const auto u = static_cast<float>(p.x - fx);
            const auto v = static_cast<float>(p.y - fy);
            const auto* upper = frame.ptr<cv::Vec4f>(fy) + fx;
            const auto* lower = frame.ptr<cv::Vec4f>(fy + 1) + fx;
            const cv::Vec4f top = upper[0] + (upper[1] - upper[0]) * u;
            const cv::Vec4f bottom = lower[0] + (lower[1] - lower[0]) * u;
            out[x] = here[x] - (top + (bottom - top) * v);
        }
    }
    cv::blur(more, more, {3, 3});
    cv::Mat difference(reference.size(), CV_32FC1);
    for (int y = 0; y < difference.rows; ++y) {
        const auto* here = reference.ptr<cv::Vec4f>(y);
        const auto* mean = more.ptr<cv::Vec4f>(y);
        float* out = difference.ptr<float>(y);
        for (int x = 0; x < difference.cols; ++x) {
            float sum = 0;
            for (int i = 0; i < 4; ++i) {
                const float sure = std::max(std::abs(mean[x][i]) - kFlicker * std::abs(here[x][i]), 0.0f);
                sum += sure * sure;
            }
            out[x] = std::max(sum - kSure, 0.0f) / kSamples;
        }
    }
    return difference;
}

} // namespace

struct BurstAlignment::Reference {
    Reference(const Burst& burst, View<const std::uint16_t> frame)
        : curve(burst), registration(noise_pyramid(brightness(burst, curve, frame))), shifts(registration.pictures()),
          means(colours(burst, curve, frame)) {}

    NoiseCurve curve;
    TileRegistration registration;
    ShiftSearch shifts;
    cv::Mat means;
};

BurstAlignment::BurstAlignment(const Burst& burst)
    : burst_(burst),
      reference_(std::make_unique<Reference>(burst, burst.frames[static_cast<std::size_t>(burst.reference)])) {}

BurstAlignment::~BurstAlignment() = default;

PlacedFrame BurstAlignment::place(const NoisePyramid& frame) const {
    // Where nothing stands out from the noise, most hands do not move far.
    const Start start = reference_->shifts.find(frame).value_or(Start());
    return {frame, reference_->registration.refine(frame, start).value_or(TileRegistration::Found{start.camera, 0})};
}

std::vector<AlignedFrame> BurstAlignment::align(std::size_t first, std::size_t count) {
    std::vector<NoisePyramid> pyramids(count);
    std::vector<AlignedFrame> aligned(count);
    found_.resize(first + count);
    const auto each_frame = [&](auto&& body) {
        parallel_each(static_cast<int>(count), [&](int i) {
            const std::size_t frame = first + static_cast<std::size_t>(i);
            if (static_cast<int>(frame) != burst_.reference) body(frame, pyramids[frame - first]);
        });
    };
    each_frame([&](std::size_t frame, NoisePyramid& pyramid) {
        pyramid = noise_pyramid(brightness(burst_, reference_->curve, burst_.frames[frame]));
        found_[frame] = place(pyramid);
    });
    each_frame([&](std::size_t frame, const NoisePyramid& pyramid) {
        AlignedFrame& result = aligned[frame - first];
        result.motion.camera = found_[frame].camera(found_);
        result.motion.shifts = reference_->registration.follow(pyramid, result.motion.camera);
        result.difference =
            wide_difference(reference_->means, colours(burst_, reference_->curve, burst_.frames[frame]), result.motion);
    });
    return aligned;
}

} // namespace nyxe::vanto
