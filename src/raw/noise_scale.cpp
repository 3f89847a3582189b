#include "raw/noise_scale.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <cstdlib>

#include "base/mat.h"

namespace nyxe::raw {

namespace {

constexpr int kTop = 32767;
constexpr int kBins = 64;

// How much a sample differs from the smooth picture around it, by how bright that is.
class Differences {
public:
    explicit Differences(int white) : white_(white), counts_(kBins) {}

    void add(int mean, int difference) {
        const int bin = std::min(mean * kBins / (white_ + 1), kBins - 1);
        auto& counts = counts_[static_cast<std::size_t>(bin)];
        ++counts[static_cast<std::size_t>(std::min(std::abs(difference), static_cast<int>(counts.size()) - 1))];
    }

    // The straight line through the variances of all bins with enough samples, by least squares of relative errors.
    // Light has at least the noise of the dark: what has hardly any is clipped, at whatever level.
    SampleNoise fit() const {
        constexpr int kEnough = 100;
        constexpr double kClipped = 0.25;              // of the deviation in the dark
        constexpr double kDeviation = 1.4826 / 0.8002; // from the median difference
        double darkest = 0;                            // deviation
        double w = 0, wx = 0, wxx = 0, wy = 0, wxy = 0;
        for (int bin = 0; bin < kBins; ++bin) {
            const auto& counts = counts_[static_cast<std::size_t>(bin)];
            int total = 0;
            for (const int count : counts) total += count;
            if (total < kEnough) continue;
            const double deviation = kDeviation * median(counts, total);
            if (w == 0) darkest = deviation;
            if (deviation < kClipped * darkest) continue;
            const double y = deviation * deviation + 1;
            const double x = (bin + 0.5) * (white_ + 1) / kBins;
            const double weight = std::sqrt(total) / (y * y);
            w += weight, wx += weight * x, wxx += weight * x * x, wy += weight * y, wxy += weight * x * y;
        }
        if (w <= 0) return {0, 1};
        const double spread = w * wxx - wx * wx;
        const double slope = spread > 1e-6 * w * wxx ? std::max((w * wxy - wx * wy) / spread, 0.0) : 0;
        return {static_cast<float>(slope), static_cast<float>(std::max((wy - slope * wx) / w, 1.0))};
    }

private:
    using Counts = std::array<int, 4096>;

    // With a fraction, since the noise may be a sample's last bit or two.
    static double median(const Counts& counts, int total) {
        int below = 0;
        std::size_t value = 0;
        while (2 * (below + counts[value]) < total) below += counts[value++];
        return static_cast<double>(value) + (total / 2.0 - below) / std::max(counts[value], 1) - 0.5;
    }

    int white_;
    std::vector<Counts> counts_;
};

} // namespace

SampleNoise measure_noise(const cv::Mat& frame, int position, int white) {
    constexpr int kRows = 256; // are enough
    Differences differences(white);
    const auto samples = view_of<const std::uint16_t>(frame);
    const int step = std::max(frame.rows / 2 / kRows, 1) * 2;
    for (int y = 2 + position / 2; y < frame.rows - 2; y += step) {
        const std::uint16_t* above = samples.row(y - 2) + position % 2;
        const std::uint16_t* row = samples.row(y) + position % 2;
        const std::uint16_t* below = samples.row(y + 2) + position % 2;
        for (int x = 2; x < frame.cols - 2 - position % 2; x += 2) {
            const auto column = [&](int i) { return above[i] + 2 * row[i] + below[i]; };
            const int mean = (column(x - 2) + 2 * column(x) + column(x + 2)) >> 4;
            if (row[x] < white && row[x] > 0) differences.add(mean, row[x] - mean);
        }
    }
    return differences.fit();
}

namespace {

// How many standard deviations lie between black and each sample.
std::vector<double> deviations_below(const SampleNoise& sample, int white) {
    std::vector<double> sum(static_cast<std::size_t>(white) + 1);
    for (std::size_t i = 1; i < sum.size(); ++i)
        sum[i] = sum[i - 1] + 1 / std::sqrt(sample.slope * static_cast<double>(i) + sample.offset);
    return sum;
}

} // namespace

float NoiseScale::largest_unit(const SampleNoise& noise, int white) {
    return static_cast<float>(kTop / deviations_below(noise, white).back());
}

NoiseScale::NoiseScale(const SampleNoise& sample, int white, float unit)
    : to(static_cast<std::size_t>(white) + 1), back(kTop + 1) {
    const std::vector<double> sum = deviations_below(sample, white);
    for (std::size_t i = 0; i < to.size(); ++i)
        to[i] = static_cast<std::uint16_t>(std::min(std::lround(unit * sum[i]), static_cast<long>(kTop)));
    // The mean of noisy samples lies lower on a curve like this one.
    const int bias = static_cast<int>(std::lround(sample.slope / 4));
    std::size_t i = 0;
    for (std::size_t value = 0; value < back.size(); ++value) {
        while (i + 1 < sum.size() && unit * (sum[i] + sum[i + 1]) / 2 < static_cast<double>(value)) ++i;
        back[value] = static_cast<std::uint16_t>(std::min(static_cast<int>(i) + bias, white));
    }
}

} // namespace nyxe::raw
