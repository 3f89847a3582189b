#include "vanto/alignment.h"

#include <algorithm>
#include <cmath>

#include <opencv2/core.hpp>

#include "base/parallel.h"
#include "base/spare_memory.h"
#include "registration/shift_search.h"

namespace nyxe::vanto {

using namespace registration;

namespace {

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

// The finest level that is worth looking at for the camera's motion. What the ones before it add is far below noise.
int finest_of(const NoisePyramid& pictures) {
    constexpr int kEnough = 1280; // pixels across
    int level = 0;
    while (std::max(pictures[static_cast<std::size_t>(level)].cols, pictures[static_cast<std::size_t>(level)].rows) >
           kEnough)
        ++level;
    return level;
}

} // namespace

struct BurstAlignment::Reference {
    Reference(const Burst& burst, View<const std::uint16_t> frame)
        : curve(burst), registration(noise_pyramid(brightness(burst, curve, frame))), shifts(registration.pictures()) {}

    NoiseCurve curve;
    TileRegistration registration;
    ShiftSearch shifts;
};

BurstAlignment::BurstAlignment(const Burst& burst)
    : burst_(burst),
      reference_(std::make_unique<Reference>(burst, burst.frames[static_cast<std::size_t>(burst.reference)])) {}

BurstAlignment::~BurstAlignment() = default;

Motions BurstAlignment::align(std::size_t first, std::size_t count) {
    std::vector<NoisePyramid> pyramids(count);
    std::vector<Ways> ways(count);
    Motions motions(count);
    const auto each_frame = [&](auto&& body) {
        parallel_each(static_cast<int>(count), [&](int i) {
            const std::size_t frame = first + static_cast<std::size_t>(i);
            if (static_cast<int>(frame) != burst_.reference) body(frame, pyramids[frame - first]);
        });
    };
    each_frame([&](std::size_t frame, NoisePyramid& pyramid) {
        pyramid = noise_pyramid(brightness(burst_, reference_->curve, burst_.frames[frame]));
        ways[frame - first] = reference_->shifts.find(pyramid);
    });
    const std::vector<std::optional<Start>> starts = ways_.choose(ways);
    each_frame([&](std::size_t frame, const NoisePyramid& pyramid) {
        // Where nothing stands out from the noise, most hands do not move far.
        const Start start = starts[frame - first].value_or(Start());
        PictureMotion& motion = motions[frame - first];
        motion.camera = reference_->registration.refine(pyramid, start, finest_of(pyramid)).value_or(start.camera);
        motion.shifts = reference_->registration.follow(pyramid, motion.camera);
    });
    return motions;
}

} // namespace nyxe::vanto
