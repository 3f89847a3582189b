#include "nyxa/fusion/light_rims.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <cstdint>
#include <vector>

#include <opencv2/imgproc.hpp>

#include "base/bayer.h"
#include "base/parallel.h"
#include "nyxa/fusion/exposure_rows.h"
#include "raw/raw_scale.h"

namespace nyxe {

namespace {

// Bayer cells with something clipped (CV_8UC1).
cv::Mat clipped_cells(const cv::Mat& samples, const Clipping& clipping) {
    cv::Mat clipped(samples.rows / 2, samples.cols / 2, CV_8UC1);
    parallel_rows(clipped.rows, 2 * samples.cols, [&](int y) {
        const auto* even = samples.ptr<std::uint16_t>(2 * y);
        const auto* odd = samples.ptr<std::uint16_t>(2 * y + 1);
        auto* out = clipped.ptr<std::uint8_t>(y);
        for (int x = 0; x < clipped.cols; ++x) {
            const int most = std::max(std::max(even[2 * x], even[2 * x + 1]), std::max(odd[2 * x], odd[2 * x + 1]));
            out[x] = clipping.unsure(static_cast<float>(most)) > 0 ? 255 : 0;
        }
    });
    return clipped;
}

std::vector<cv::Point> find_rims(const cv::Mat& clipped) {
    constexpr int kWidth = 3; // cells
    std::vector<cv::Point> rims;
    cv::Mat inner;
    cv::erode(clipped, inner, cv::Mat::ones(2 * kWidth + 1, 2 * kWidth + 1, CV_8U));
    cv::findNonZero(clipped & ~inner, rims);
    return rims;
}

class RimSmoother {
public:
    using Cell = std::array<float, 4>; // a value for each position

    RimSmoother(const Exposure& brighter, const Clipping& clipping, const cv::Mat& clipped, int bayer,
                const cv::Mat& mixed)
        : samples_(brighter.samples), white_(brighter.gain * static_cast<float>(white_level(brighter.bits))),
          clipping_(clipping), clipped_(clipped), mixed_(mixed), places_(bayer_positions(bayer)) {}

    Cell smooth(const cv::Point& cell) const {
        Cell out;
        for (int i = 0; i < 4; ++i)
            out[static_cast<std::size_t>(i)] =
                static_cast<float>(mixed_.at<std::int32_t>(2 * cell.y + i / 2, 2 * cell.x + i % 2));
        const float lamp = lamp_near(cell);
        if (lamp <= 0) return out;
        const Cell colour = colour_around(cell);
        for (int i = 0; i < 4; ++i) {
            const int x = 2 * cell.x + i % 2, y = 2 * cell.y + i / 2;
            float& light = out[static_cast<std::size_t>(i)];
            light += lamp * unsure(x, y) * (colour[static_cast<std::size_t>(i)] * light_at(x, y, colour) - light);
        }
        return out;
    }

private:
    static constexpr int kReach = 3; // cells

    float unsure(int x, int y) const { return clipping_.unsure(samples_.at<std::uint16_t>(y, x)); }

    // 1 near lamps that are much brighter than the white of the brighter exposure, in all colours. The rims of others
    // are not steep, and even enough.
    float lamp_near(const cv::Point& cell) const {
        constexpr float kSteep = 4;
        std::int32_t brightest = 0;
        for (int y = std::max(cell.y - kReach, 0); y <= std::min(cell.y + kReach, clipped_.rows - 1); ++y) {
            const auto *even = mixed_.ptr<std::int32_t>(2 * y), *odd = mixed_.ptr<std::int32_t>(2 * y + 1);
            for (int x = std::max(cell.x - kReach, 0); x <= std::min(cell.x + kReach, clipped_.cols - 1); ++x)
                brightest = std::max(
                    brightest, std::min(std::min(even[2 * x], even[2 * x + 1]), std::min(odd[2 * x], odd[2 * x + 1])));
        }
        return std::clamp(static_cast<float>(brightest) / (kSteep * white_) - 1, 0.0f, 1.0f);
    }

    // A sum over whole cells that fades out to all sides: only so it does not depend on which colour's place is nearer
    // to the light.
    Cell colour_around(const cv::Point& cell) const {
        const auto near = [](int steps) { return kReach + 1 - std::abs(static_cast<float>(steps) - 0.5f) / 2; };
        Cell sum = {1, 1, 1, 1};
        for (int y = std::max(cell.y - kReach, 0); y <= std::min(cell.y + kReach, clipped_.rows - 1); ++y)
            for (int x = std::max(cell.x - kReach, 0); x <= std::min(cell.x + kReach, clipped_.cols - 1); ++x) {
                if (clipped_.at<std::uint8_t>(y, x) == 0) continue;
                for (int i = 0; i < 4; ++i)
                    sum[static_cast<std::size_t>(i)] +=
                        near(2 * (x - cell.x) + i % 2) * near(2 * (y - cell.y) + i / 2) *
                        static_cast<float>(mixed_.at<std::int32_t>(2 * y + i / 2, 2 * x + i % 2));
            }
        float& green = sum[static_cast<std::size_t>(places_[kGreenOnRed])];
        float& other = sum[static_cast<std::size_t>(places_[kGreenOnBlue])];
        green = other = (green + other) / 2; // or every second one would stand out
        return sum;
    }

    // How bright a place is, in shares of `colour`: its neighbours tell too, whatever colour they see. By these weights
    // each colour looks equally far around from every place, or those of one colour would stand out as dots.
    float light_at(int x, int y, const Cell& colour) const {
        constexpr float kWeights[] = {1, 4, 6, 4, 1};
        float sum = 0, total = 1e-6f;
        for (int row = std::max(y - 2, 0); row <= std::min(y + 2, mixed_.rows - 1); ++row)
            for (int column = std::max(x - 2, 0); column <= std::min(x + 2, mixed_.cols - 1); ++column) {
                const float weight = unsure(column, row) * kWeights[column - x + 2] * kWeights[row - y + 2];
                sum += weight * static_cast<float>(mixed_.at<std::int32_t>(row, column)) /
                       colour[static_cast<std::size_t>(row % 2 * 2 + column % 2)];
                total += weight;
            }
        return sum / total;
    }

    const cv::Mat& samples_; // of the brighter exposure
    float white_;
    const Clipping& clipping_;
    const cv::Mat& clipped_;
    const cv::Mat& mixed_;
    std::array<int, 4> places_;
};

} // namespace

void smooth_light_rims(const Exposure& brighter, int bayer, int bits, cv::Mat& mixed) {
    const auto white = static_cast<float>(white_level(bits));
    const Clipping clipping(brighter);
    const cv::Mat clipped = clipped_cells(brighter.samples, clipping);
    const std::vector<cv::Point> rims = find_rims(clipped);
    std::vector<RimSmoother::Cell> smooth(rims.size()); // written when all neighbours have been read
    const RimSmoother smoother(brighter, clipping, clipped, bayer, mixed);
    parallel_ranges(static_cast<int>(rims.size()), 256, [&](int begin, int end) {
        for (auto i = static_cast<std::size_t>(begin); i < static_cast<std::size_t>(end); ++i)
            smooth[i] = smoother.smooth(rims[i]);
    });
    for (std::size_t i = 0; i < rims.size(); ++i)
        for (int j = 0; j < 4; ++j)
            mixed.at<std::int32_t>(2 * rims[i].y + j / 2, 2 * rims[i].x + j % 2) =
                static_cast<std::int32_t>(std::min(smooth[i][static_cast<std::size_t>(j)], white) + 0.5f);
}

} // namespace nyxe
