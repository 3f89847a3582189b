#include "raw/black_model.h"

#include <algorithm>
#include <cmath>
#include <cstdint>
#include <vector>

#include <opencv2/imgproc.hpp>

#include "base/between.h"
#include "base/median.h"
#include "base/parallel.h"
#include "raw/column_offsets.h"
#include "raw/exposures.h"
#include "raw/raw_scale.h"

namespace nyxe {

namespace {

constexpr float kFarAbove =
    4096; // black: no sensor drifts as far, but a sample that is clipped in all frames lies there

// The means themselves, by position of the Bayer cell.
cv::Mat as_mat(BlockMeans& blocks) { return {blocks.rows, blocks.cols, CV_32FC4, blocks.means.data()}; }

// Of all positions together.
cv::Mat light_of(const cv::Mat& blocks) {
    cv::Mat light;
    cv::transform(blocks, light, cv::Matx14f::all(0.25f));
    return light;
}

cv::Mat mean_of(std::span<BlockMeans> burst) {
    cv::Mat mean = as_mat(burst[0]).clone();
    for (BlockMeans& blocks : burst.subspan(1)) mean += as_mat(blocks);
    return mean / static_cast<double>(burst.size());
}

std::vector<float> values_of(const cv::Mat& values, const cv::Mat& where) {
    std::vector<float> found;
    for (int i = 0; i < static_cast<int>(values.total()); ++i)
        if (where.at<std::uint8_t>(i) != 0) found.push_back(values.at<float>(i));
    return found;
}

// A sensor glows while every frame is taken, so none can be darker there. Where one is, a light has moved.
bool glows_in(BlockMeans& frame, const cv::Mat& glow, float even, float least) {
    const cv::Mat light = light_of(as_mat(frame));
    double darkest = 0, without = 0;
    cv::minMaxLoc(light, &darkest, nullptr, nullptr, nullptr, glow < least / 2);
    cv::minMaxLoc(light - glow, &without);
    return without > std::min<double>(darkest, even) - least / 2; // black may lie lower in this frame
}

// How much higher black lies in each block than where nothing glows.
cv::Mat find_glow(const ShownBlack& darkest, std::span<BlockMeans> blocks) {
    constexpr float kMostLight = 40, kLeast = 32, kNoise = 4.5f;
    constexpr int kRounds = 3; // each finds some of the peak that the one before has levelled
    const cv::Mat black = light_of(darkest.black), dark = (light_of(darkest.light) < kMostLight) & (black < kFarAbove);
    std::vector<float> levels = values_of(black, dark);
    const float even = quantile(levels, 0.25), least = std::max(kLeast, kNoise * (median(levels) - even));
    cv::Mat higher = black - even, known, glow(black.size(), CV_32FC1, 0.0f);
    higher.setTo(0, ~dark);
    dark.convertTo(known, CV_32F, 1 / 255.0, 1e-3);
    const auto smooth = [](const cv::Mat& values) {
        cv::Mat smoothed;
        cv::GaussianBlur(values, smoothed, {5, 5}, 0, 0, cv::BORDER_REPLICATE);
        return smoothed;
    };
    for (int round = 0; round < kRounds; ++round) {
        cv::Mat rest = higher - glow;
        cv::medianBlur(rest, rest, 5); // a light that the hand has moved is small beside a glow
        glow += smooth(rest.mul(known)) / smooth(known);
    }
    glow = cv::max(glow, 0);
    double most = 0;
    cv::Point peak;
    cv::minMaxLoc(glow, nullptr, &most, nullptr, &peak);
    const cv::Rect inside(glow.cols / 8, glow.rows / 8, glow.cols * 3 / 4,
                          glow.rows * 3 / 4); // where no electronics lie
    const bool sure = most > least && !inside.contains(peak) && std::ranges::all_of(blocks, [&](BlockMeans& frame) {
                          return glows_in(frame, glow, even, least);
                      });
    return sure ? glow : cv::Mat();
}

// By how much black typically differs between the frames of the burst, as their dark blocks tell.
float drift_of(std::span<BlockMeans> burst, const cv::Mat& mean) {
    std::vector<float> lights = values_of(mean, mean == mean);
    const cv::Mat dark = mean <= quantile(lights, 0.25);
    float squares = 0;
    for (BlockMeans& frame : burst) {
        std::vector<float> differences = values_of(light_of(as_mat(frame)) - mean, dark);
        squares += std::pow(median(differences), 2.0f);
    }
    return std::sqrt(squares / static_cast<float>(std::max<std::size_t>(burst.size() - 1, 1)));
}

// Returns by how much the level changes.
int move_level(_tag_RAWImage& frame, BlockMeans& blocks, int position, float by) {
    std::uint32_t& level = frame.black_level[position];
    const int step = std::max(static_cast<int>(std::lround(by)), -static_cast<int>(level));
    level += static_cast<std::uint32_t>(step);
    for (auto& means : blocks.means) means[static_cast<std::size_t>(position)] -= static_cast<float>(step);
    return std::abs(step);
}

// As blocks above each other tell, which mostly have the same light.
float noise_of(const cv::Mat& light) {
    const cv::Mat steps = cv::abs(light.rowRange(1, light.rows) - light.rowRange(0, light.rows - 1));
    std::vector<float> values = values_of(steps, steps == steps);
    return 1.05f * median(values); // the standard deviation of each
}

// Each of the first frames, which tell, has levels of its own; the burst has what they show together.
void move_levels(std::span<_tag_RAWImage> frames, std::span<BlockMeans> blocks, std::size_t telling, std::size_t burst,
                 BlackModel& found) {
    constexpr float kSure = 4;        // standard deviations
    constexpr float kMostLight = 80;  // in a darker frame
    constexpr float kDoubt = 0.1f;    // of it: shutters are a little off, and lamps flicker
    constexpr int kFewest = 20;       // blocks
    constexpr float kRounded = 0.01f; // variance that even samples without noise leave
    const cv::Mat brightest = mean_of(blocks.subspan(burst));
    const float drift = found.drift = drift_of(blocks.subspan(burst), light_of(brightest));
    cv::Vec4f sums, weights = cv::Vec4f::all(1e-9f); // by certainty: 1 / variance
    for (std::size_t i = 0; i < telling; ++i) {
        const ShownBlack shown(as_mat(blocks[i]), brightest, share_of_light(frames[i], frames.back()));
        const cv::Mat dark = (light_of(shown.light) < kMostLight) & (light_of(brightest) < kFarAbove);
        if (cv::countNonZero(dark) < kFewest) continue;
        // Nothing is darker than black. Else someone in white stands there, and in the burst elsewhere.
        const cv::Mat all = light_of(as_mat(blocks[i]));
        std::vector<float> seen = values_of(all, all == all), blacks = values_of(light_of(shown.black), dark);
        const float darkest = quantile(seen, 0.05), noise = std::min(quantile(seen, 0.25) - darkest, noise_of(all));
        if (median(blacks) > darkest + 2.5f * noise + 1) continue;
        for (int position = 0; position < 4; ++position) {
            cv::Mat light, black;
            cv::extractChannel(shown.light, light, position);
            cv::extractChannel(shown.black, black, position);
            std::vector<float> levels = values_of(black, dark), lights = values_of(cv::abs(light), dark);
            const float level = median(levels), doubt = kDoubt * median(lights);
            for (float& other : levels) other = std::abs(other - level);
            const float error =
                std::hypot(1.86f * median(levels) / std::sqrt(static_cast<float>(levels.size())), doubt);
            const float weight = 1 / (error * error + drift * drift + kRounded);
            sums[position] += weight * level;
            weights[position] += weight;
            if (std::abs(level) > kSure * error) move_level(frames[i], blocks[i], position, level);
        }
    }
    // Darker frames may drift alike by chance. In the burst, too, nothing is darker than black.
    const cv::Mat light = light_of(brightest);
    std::vector<float> lights = values_of(light, light == light);
    const cv::Vec4f levels(sums[0] / weights[0], sums[1] / weights[1], sums[2] / weights[2], sums[3] / weights[3]);
    const float excess = levels.dot(cv::Vec4f::all(0.25f)) - std::max(quantile(lights, 0.05), 0.0f);
    for (int position = 0; position < 4; ++position) {
        const float unsure = kSure / std::sqrt(weights[position]);
        const float level = levels[position] - std::clamp(excess, 0.0f, unsure);
        if (std::abs(level) > unsure)
            for (std::size_t i = burst; i < frames.size(); ++i)
                found.moved = std::max(found.moved, move_level(frames[i], blocks[i], position, level));
    }
}

// The glow of each column of the frame, for each row of blocks. These may end before the frame does.
cv::Mat spread(const cv::Mat& glow, const _tag_RAWImage& frame, double row_height) {
    const double size = row_height * frame.height, tall = 1 / (row_height * glow.rows);
    const cv::Matx23d place(1 / size, 0, 0.5 / size - 0.5, 0, tall, 0.5 * tall - 0.5);
    cv::Mat columns;
    cv::warpAffine(glow, columns, place, {frame.width, glow.rows}, cv::INTER_LINEAR | cv::WARP_INVERSE_MAP,
                   cv::BORDER_REPLICATE);
    return columns;
}

// `higher` has a value for each column, in rows that share the height of the frames.
void subtract(std::span<const _tag_RAWImage> frames, const cv::Mat& higher) {
    const int clipped = static_cast<int>(clipped_level(frames[0].depth)), height = frames[0].height;
    parallel_rows(height, higher.cols * static_cast<int>(frames.size()), [&](int y) {
        const Between at(y, height, higher.rows);
        const float *first = higher.ptr<float>(at.first), *second = higher.ptr<float>(at.second);
        std::vector<int> less(static_cast<std::size_t>(higher.cols));
        for (std::size_t x = 0; x < less.size(); ++x) less[x] = cvRound(first[x] + at.share * (second[x] - first[x]));
        for (const _tag_RAWImage& frame : frames) {
            std::uint16_t* row = frame.view().row(y);
            for (std::size_t x = 0; x < less.size(); ++x)
                if (row[x] < clipped) row[x] = static_cast<std::uint16_t>(std::clamp(row[x] - less[x], 0, clipped));
        }
    });
}

} // namespace

BlackModel mend_black(std::span<_tag_RAWImage> frames, std::span<BlockMeans> blocks, int burst, bool cut) {
    constexpr float kLargestShare = 0.5f; // of the light, in frames that tell what black is
    const std::size_t longest = frames.size() - static_cast<std::size_t>(burst);
    std::size_t telling = 0;
    while (telling < longest && share_of_light(frames[telling], frames.back()) < kLargestShare) ++telling;
    BlackModel black;
    if (telling == 0) return black;

    if (!cut)
        black.glow =
            find_glow({as_mat(blocks[0]), as_mat(blocks.back()), share_of_light(frames[0], frames.back())}, blocks);
    cv::Mat higher(1, frames[0].width, CV_32FC1, 0.0f);
    if (!black.glow.empty()) {
        higher = spread(black.glow, frames[0], blocks[0].row_height);
        for (BlockMeans& frame : blocks)
            for (int i = 0; i < static_cast<int>(frame.means.size()); ++i)
                for (float& mean : frame.means[static_cast<std::size_t>(i)]) mean -= black.glow.at<float>(i);
    }
    if (!cut) move_levels(frames, blocks, telling, longest, black);
    black.columns = find_column_offsets(frames.first(telling), frames[longest], higher);
    if (!black.columns.empty()) higher += cv::repeat(black.columns, higher.rows, 1);
    if (!black.glow.empty() || !black.columns.empty()) subtract(frames, higher);
    return black;
}

} // namespace nyxe
