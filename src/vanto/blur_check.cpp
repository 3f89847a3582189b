// The colours of a cell see the same scene, each with noise of its own. So the products of their slopes tell on average
// of the scene alone, however dark it is.
#include "vanto/blur_check.h"

#include <algorithm>
#include <cmath>

#include "base/median.h"
#include "base/parallel.h"

namespace nyxe::vanto {

namespace {

constexpr int kPatch = 32; // cells across
constexpr int kReach = 2;  // cells that a slope spans: blur weakens such waves early, and they stand out from noise
constexpr int kWhole = kPatch + kReach;

// How much fine structure a patch shows that begins at this cell: a sum over its cells of the products of each two
// colours' slopes.
float structure_of(View<const std::uint16_t> frame, int left, int top) {
    constexpr int kSamples = 2 * kPatch, kStep = 2 * kReach;
    float all = 0, own = 0; // squares of the slopes of all colours together, and of each by itself
    for (int y = 0; y < kSamples; y += 2) {
        const std::uint16_t* upper = frame.row(2 * top + y) + 2 * left;
        const std::uint16_t* lower = frame.row(2 * top + y + 1) + 2 * left;
        const std::uint16_t* upper_below = frame.row(2 * top + y + kStep) + 2 * left;
        const std::uint16_t* lower_below = frame.row(2 * top + y + 1 + kStep) + 2 * left;
        float across[kSamples], down[kSamples], squares[kSamples];
        for (int x = 0; x < kSamples; ++x) {
            const auto a = static_cast<float>(upper[x + kStep] - upper[x]);
            const auto b = static_cast<float>(lower[x + kStep] - lower[x]);
            const auto c = static_cast<float>(upper_below[x] - upper[x]);
            const auto d = static_cast<float>(lower_below[x] - lower[x]);
            across[x] = a + b;
            down[x] = c + d;
            squares[x] = (a * a + b * b) + (c * c + d * d);
        }
        for (int x = 0; x < kSamples; x += 2) {
            const float a = across[x] + across[x + 1], b = down[x] + down[x + 1];
            all += a * a + b * b;
            own += squares[x] + squares[x + 1];
        }
    }
    return (all - own) / 2;
}

// What noise makes of it: the standard deviation.
float doubt_of(const Burst& burst, int left, int top) {
    constexpr float kProducts = 2 * 6 * kPatch * kPatch; // in both directions, of each two colours
    constexpr float kNeighbours = 1.5f;                  // slopes share samples
    const View<const std::uint16_t>& frame = burst.frames[static_cast<std::size_t>(burst.reference)];
    const int middle = frame.row(2 * top + kPatch)[2 * left + kPatch];
    const auto unit = static_cast<float>(1 << burst.layout.shift);
    const float signal = std::max(static_cast<float>(middle) * unit - static_cast<float>(burst.layout.black[0]), 0.0f);
    const float slope = 2 * (burst.noise.slope * signal + burst.noise.offset) / (unit * unit); // its variance
    return std::sqrt(kNeighbours * kProducts) * slope;
}

// By frame, as shares of what they show on average. Nothing where a frame does not show the patch, and where noise may
// have made it up.
std::vector<float> compare_patch(const Burst& burst, const Motions& motions, const cv::Point& corner) {
    constexpr float kSure = 3;
    const cv::Size room(burst.frames[0].width() / 2 - kWhole, burst.frames[0].height() / 2 - kWhole);
    const cv::Point2d middle = cv::Point2d(corner) + cv::Point2d(0.5, 0.5) * kPatch;
    const auto count = static_cast<float>(burst.frames.size());
    std::vector<float> structure;
    float mean = 0;
    for (std::size_t i = 0; i < burst.frames.size(); ++i) {
        const bool moved = static_cast<int>(i) != burst.reference;
        const cv::Point2d at = cv::Point2d(corner) + (moved ? motions[i](middle) - middle : cv::Point2d());
        if (!(at.x >= 0 && at.y >= 0 && at.x <= room.width && at.y <= room.height)) return {};
        structure.push_back(structure_of(burst.frames[i], cvRound(at.x), cvRound(at.y)));
        mean += structure.back() / count;
    }
    if (!(mean > kSure * doubt_of(burst, corner.x, corner.y) / std::sqrt(count))) return {};
    for (float& value : structure) value /= mean;
    return structure;
}

} // namespace

float structure_kept(const Burst& burst, const Motions& motions) {
    constexpr double kEnough = 500; // patches
    const cv::Size cells(burst.frames[0].width() / 2, burst.frames[0].height() / 2);
    const int step = std::max(kPatch, static_cast<int>(std::sqrt(cells.area() / kEnough)));
    std::vector<cv::Point> corners;
    for (int y = 0; y + kWhole <= cells.height; y += step)
        for (int x = 0; x + kWhole <= cells.width; x += step) corners.emplace_back(x, y);
    std::vector<std::vector<float>> patches(corners.size());
    parallel_ranges(static_cast<int>(corners.size()), 16, [&](int begin, int end) {
        for (auto i = static_cast<std::size_t>(begin); i < static_cast<std::size_t>(end); ++i)
            patches[i] = compare_patch(burst, motions, corners[i]);
    });
    std::erase_if(patches, [](const std::vector<float>& patch) { return patch.empty(); });
    if (patches.empty() || burst.frames.size() < 2) return 1;
    const auto shares_of = [&](std::size_t frame) {
        std::vector<float> shares;
        for (const std::vector<float>& patch : patches) shares.push_back(patch[frame]);
        return shares;
    };
    const auto reference = static_cast<std::size_t>(burst.reference);
    std::vector<float> own = shares_of(reference);
    const float sharpest = std::max(median(own), 0.1f);
    float kept = 0;
    for (std::size_t i = 0; i < burst.frames.size(); ++i) {
        if (i == reference) continue;
        std::vector<float> shares = shares_of(i);
        kept += std::sqrt(std::max(median(shares), 0.0f) / sharpest);
    }
    // Few patches in the dark know little. The error of the median follows from the middle half of the values.
    constexpr float kSurely = 2, kError = 0.93f;
    const float spread = (quantile(own, 0.75) - quantile(own, 0.25)) / sharpest;
    const float error = 0.5f * kError * spread / std::sqrt(static_cast<float>(patches.size())); // of a root
    return kept / static_cast<float>(burst.frames.size() - 1) + kSurely * error;
}

} // namespace nyxe::vanto
