// Blur of a few samples takes away only the finest waves, and only those along its way: each band of waves tells as
// much as its noise allows, not as much as it is strong, and so does each patch of the scene. Frames are compared where
// they show the same: what the hand moves in would matter more than a little blur.
#include "raw/sharpness.h"

#include <algorithm>
#include <cmath>
#include <limits>

#include <opencv2/imgproc.hpp>

#include "base/bayer.h"
#include "base/median.h"
#include "base/parallel.h"
#include "raw/common_waves.h"

namespace nyxe {

namespace {

constexpr int kPatch = raw::kWaves; // cells

// Waves of about one length and direction.
constexpr std::size_t kBands = 16;
using Bands = std::array<double, kBands>;

struct BandTable {
    struct Wave {
        int down, across;
        std::size_t band;
    };
    std::vector<Wave> waves;
    Bands counts = {}, fineness = {}; // of a band's waves, and their mean number of periods

    BandTable() {
        raw::each_wave([&](int down, int across) {
            constexpr double kFinest = raw::kWaves / 2;
            const double periods = std::hypot(down, across);
            const int length = std::min(static_cast<int>(4 * periods / kFinest), 3);
            const int direction = static_cast<int>(4 * std::atan2(down, across) / CV_PI + 0.5) % 4;
            const auto band = static_cast<std::size_t>(4 * length + direction);
            waves.push_back({down, across, band});
            counts[band] += 1;
            fineness[band] += periods;
        });
        for (std::size_t band = 0; band < kBands; ++band) fineness[band] /= counts[band];
    }
};

const BandTable& band_table() {
    static const BandTable table;
    return table;
}

// What a frame shows of a patch of the scene.
struct Patch {
    // Begins at that cell.
    Patch(const GreenSamples& greens, const cv::Point& at) {
        constexpr double kClipped = 0.9; // of white
        raw::PatchStack patch(1);
        int brightest = 0;
        for (int colour = 0; colour < 4; ++colour)
            patch.load(0, static_cast<std::size_t>(colour), [&](int x, int y) {
                const int sample = greens.frame.row(2 * (at.y + y) + colour / 2)[2 * (at.x + x) + colour % 2];
                brightest = std::max(brightest, sample);
                return sample;
            });
        clipped = brightest - greens.black > kClipped * (greens.white - greens.black);
        const auto green = static_cast<std::size_t>(greens.first);
        light = (patch.mean(0, green) + patch.mean(0, 3 - green)) / 2 - static_cast<float>(greens.black);
        for (std::size_t colour = 0; colour < 4; ++colour)
            noise += raw::kWhiteNoise * raw::noise_in(patch.waves(0, colour)) / 4;
        constexpr float kOne = 1 / raw::kWhiteNoise; // strengths as they are
        const raw::CommonWaves waves(patch, 0, {kOne, kOne, kOne, kOne});
        raw::WaveTable products = {};
        waves.add_products(waves, 1, products);
        for (const auto& [down, across, band] : band_table().waves)
            structure[band] += raw::at(products, down, across) / band_table().counts[band];
    }

    Bands structure = {}; // mean strength of the scene's waves
    double noise = 0;     // and of one colour's noise
    double light = 0;
    bool clipped = false;
};

// So small that little noise is left, and the same at every brightness.
cv::Mat overview(const GreenSamples& greens) {
    constexpr int kAcross = 192;
    const cv::Size cells(greens.frame.width() / 2, greens.frame.height() / 2);
    const int pixel = std::max(cells.width / kAcross, 1);
    cv::Mat small(cells.height / pixel, cells.width / pixel, CV_32FC1);
    for (int y = 0; y < small.rows; ++y) {
        std::vector<int> sums(static_cast<std::size_t>(small.cols));
        for (int row = 0; row < pixel; ++row) {
            const std::int16_t* upper = greens.frame.row(2 * (y * pixel + row)) + greens.first;
            for (std::size_t x = 0; x < sums.size(); ++x)
                for (int i = 0; i < pixel; ++i, upper += 2) sums[x] += *upper - greens.black;
        }
        for (std::size_t x = 0; x < sums.size(); ++x)
            small.at<float>(y, static_cast<int>(x)) = std::sqrt(static_cast<float>(std::max(sums[x], 0)));
    }
    return small;
}

// Where a frame shows what the first one shows at 0, in cells.
cv::Point shift_between(const cv::Mat& first, const cv::Mat& other, int cells_across) {
    constexpr double kFarthest = 0.125; // of the width: more is a mistake
    cv::Mat window;
    cv::createHanningWindow(window, first.size(), CV_32F);
    // Pictures of some sizes it changes, and the first one serves several comparisons at once.
    cv::Point2d shift = cv::phaseCorrelate(first.clone(), other.clone(), window);
    // OpenCV is half a pixel off where it fills the picture up to an odd size.
    shift -= cv::Point2d(cv::getOptimalDFTSize(first.cols) % 2, cv::getOptimalDFTSize(first.rows) % 2) / 2;
    if (!(std::hypot(shift.x, shift.y) < kFarthest * first.cols)) return {};
    const double pixel = std::max(cells_across / first.cols, 1);
    return {cvRound(shift.x * pixel), cvRound(shift.y * pixel)};
}

// Places spread over the region, as many as are worth their time.
std::vector<cv::Point> places(const cv::Rect& region) {
    constexpr double kMost = 4000;
    const int step = std::max(kPatch / 2, static_cast<int>(std::sqrt(region.area() / kMost)));
    std::vector<cv::Point> result;
    for (int y = region.y; y + kPatch <= region.br().y; y += step)
        for (int x = region.x; x + kPatch <= region.br().x; x += step) result.emplace_back(x, y);
    return result;
}

// What the frames show of one patch of the scene; empty when one of them does not show it.
std::vector<Patch> look_at(const std::vector<GreenSamples>& frames, const std::vector<cv::Point>& shifts,
                           const cv::Point& place) {
    std::vector<Patch> patches;
    for (std::size_t i = 0; i < frames.size(); ++i) {
        const cv::Point at = place + shifts[i];
        const cv::Size room(frames[i].frame.width() / 2 - kPatch - 1, frames[i].frame.height() / 2 - kPatch);
        if (at.x < 0 || at.y < 0 || at.x > room.width || at.y > room.height) return {};
        patches.emplace_back(frames[i], at);
    }
    return patches;
}

// Adds up what the patches show.
class Comparison {
public:
    explicit Comparison(std::size_t frames) : structure_(frames), light_(frames) {}

    void add(const std::vector<Patch>& patches) {
        constexpr double kUnlike = 0.3; // share of the structure that differs because patches lie a little apart
        const auto count = static_cast<double>(patches.size());
        double brightest = 0;
        for (const Patch& patch : patches) brightest = std::max(brightest, patch.light);
        for (std::size_t i = 0; i < patches.size() && brightest > 0; ++i)
            light_[i].push_back(std::max(patches[i].light, 0.0) / brightest);
        for (std::size_t band = 0; band < kBands; ++band) {
            double mean = 0, noise = 0;
            for (const Patch& patch : patches) {
                mean += patch.structure[band] / count;
                noise += patch.noise / count;
            }
            if (mean <= 0) continue;
            const double variance = (mean / 2 + noise / 12) * noise / band_table().counts[band];
            const double weight = mean / (variance + kUnlike * kUnlike * mean * mean + 1e-9);
            for (std::size_t i = 0; i < patches.size(); ++i) structure_[i][band] += weight * patches[i].structure[band];
            variances_[band] += weight * weight * variance;
        }
    }

    std::vector<Sharpness> result() const {
        constexpr double kLeastError = 0.02; // scenes move and lights flicker
        const auto count = static_cast<double>(structure_.size());
        const std::vector<double> light = brightness();
        std::vector<double> squares(structure_.size()); // of the contrasts
        double total = 0, variance = 0;
        for (std::size_t band = 0; band < kBands; ++band) {
            std::vector<double> strengths;
            double mean = 0;
            for (std::size_t i = 0; i < squares.size(); ++i) {
                strengths.push_back(structure_[i][band] / (light[i] * light[i]));
                mean += strengths.back() / count;
            }
            if (mean <= 0) continue;
            const double error = variances_[band] / (mean * mean);
            const double weight = band_table().fineness[band] / (error + kLeastError * kLeastError);
            for (std::size_t i = 0; i < squares.size(); ++i) squares[i] += weight * strengths[i] / mean;
            total += weight;
            variance += weight * weight * error;
        }
        std::vector<Sharpness> all(squares.size());
        if (total <= 0) return all;
        const auto error = static_cast<float>(std::sqrt(variance) / total / 2);
        for (std::size_t i = 0; i < all.size(); ++i)
            all[i] = {static_cast<float>(std::sqrt(std::max(squares[i] / total, 0.0))), error};
        return all;
    }

private:
    // Of each frame against the others. Frames of one exposure differ as much as lamps flicker: one that is far darker
    // in most places has something before the lens. It counts as infinitely bright, so that noise is no structure.
    std::vector<double> brightness() const {
        constexpr double kCovered = 0.4;
        std::vector<double> light;
        for (std::vector<double> shares : light_) light.push_back(shares.empty() ? 1 : median(shares));
        std::vector<double> sorted = light;
        const double usual = median(sorted);
        if (usual <= 0) return std::vector<double>(light.size(), 1);
        for (double& own : light) own = own > kCovered * usual ? own / usual : std::numeric_limits<double>::infinity();
        return light;
    }

    std::vector<Bands> structure_;
    std::vector<std::vector<double>> light_; // of each patch, as a share of the brightest frame's
    Bands variances_{};
};

} // namespace

GreenSamples greens_of(const _tag_RAWImage& frame) {
    const std::array<int, 4> at = bayer_positions(frame.bayer);
    return {{reinterpret_cast<const std::int16_t*>(frame.data), frame.width, frame.height, frame.step},
            std::min(at[kGreenOnRed], at[kGreenOnBlue]),
            static_cast<int>(frame.black_level[at[kGreenOnRed]]),
            (1 << frame.depth) - 1};
}

std::vector<Sharpness> compare_sharpness(const std::vector<GreenSamples>& frames, const cv::Rect& region) {
    if (frames.empty()) return {};
    const int cells_across = frames[0].frame.width() / 2;
    std::vector<cv::Mat> overviews(frames.size());
    parallel_each(static_cast<int>(frames.size()), [&](int i) {
        overviews[static_cast<std::size_t>(i)] = overview(frames[static_cast<std::size_t>(i)]);
    });
    std::vector<cv::Point> shifts(frames.size());
    parallel_each(static_cast<int>(frames.size()) - 1, [&](int i) {
        const std::size_t other = static_cast<std::size_t>(i) + 1;
        shifts[other] = shift_between(overviews[0], overviews[other], cells_across);
    });

    const std::vector<cv::Point> all = places(region);
    std::vector<std::vector<Patch>> patches(all.size());
    parallel_each(static_cast<int>(all.size()), [&](int i) {
        patches[static_cast<std::size_t>(i)] = look_at(frames, shifts, all[static_cast<std::size_t>(i)]);
    });
    // A lamp that clips draws a trail with sharp edges when it is blurred.
    const auto clipped = [](const std::vector<Patch>& shown) {
        return std::any_of(shown.begin(), shown.end(), [](const Patch& patch) { return patch.clipped; });
    };
    const bool all_clipped = std::all_of(patches.begin(), patches.end(), [&](const std::vector<Patch>& shown) {
        return shown.empty() || clipped(shown);
    });
    Comparison comparison(frames.size());
    for (const std::vector<Patch>& shown : patches)
        if (!shown.empty() && (all_clipped || !clipped(shown))) comparison.add(shown);
    return comparison.result();
}

} // namespace nyxe
