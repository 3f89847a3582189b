#include "nyxa/fusion/clipped_colours.h"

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

constexpr float kClipped = 0.97f;

// Samples of the frame for one pixel of the small pictures, in both directions. They grow with the frame, or the search
// around each of them would take four times as long for twice the width, and so would their number.
int block_side(const cv::Mat& frame) {
    constexpr int kSide = 8, kWidth = 2048;
    return kSide * ((frame.cols + kWidth - 1) / kWidth);
}

float brightest(const cv::Vec3f& colour) { return std::max({colour[0], colour[1], colour[2]}); }

// An exposure in colour (R, G, B), 1 = white of the brighter one.
class ColourView {
public:
    ColourView(const Exposure& exposure, float white, int bayer)
        : samples_(exposure.samples), scale_(exposure.gain / white), places_(bayer_positions(bayer)) {}

    // Of the cell whose first sample is (x, y).
    cv::Vec3f cell(int x, int y) const {
        const std::uint16_t* rows[2] = {samples_.ptr<std::uint16_t>(y) + x, samples_.ptr<std::uint16_t>(y + 1) + x};
        const auto sample = [&](BayerChannel channel) {
            return static_cast<float>(rows[places_[channel] / 2][places_[channel] % 2]);
        };
        const float green = (sample(kGreenOnRed) + sample(kGreenOnBlue)) / 2;
        return scale_ * cv::Vec3f(sample(kRed), green, sample(kBlue));
    }

    cv::Mat small(int block) const {
        const auto cells = static_cast<float>(block * block / 4);
        cv::Mat means(samples_.rows / block, samples_.cols / block, CV_32FC3);
        parallel_rows(means.rows, block * samples_.cols, [&](int row) {
            for (int column = 0; column < means.cols; ++column) {
                cv::Vec3f sum(0, 0, 0);
                for (int y = block * row; y < block * (row + 1); y += 2)
                    for (int x = block * column; x < block * (column + 1); x += 2) sum += cell(x, y);
                means.at<cv::Vec3f>(row, column) = sum / cells;
            }
        });
        return means;
    }

private:
    const cv::Mat& samples_;
    float scale_;
    std::array<int, 4> places_;
};

constexpr float kClear = 0.07f; // differences that tell colours apart, as shares
constexpr float kLarge = 0.3f;

// 1 where `light` would look like `seen`, were it clipped too, and 0 from such a difference of any colour on.
float alike(const cv::Vec3f& light, const cv::Vec3f& seen, float different = kClear) {
    float difference = 0;
    for (int i = 0; i < 3; ++i)
        difference = std::max(difference, std::abs(std::min(light[i], 1.0f) - seen[i]) / (seen[i] + 0.1f));
    return std::max(1 - difference / different, 0.0f);
}

// The mean of what looks like `seen` around (x, y); nearer places count more. Black when there is nothing.
cv::Vec3f find_alike(const cv::Mat& darker, const cv::Vec3f& seen, int x, int y) {
    const int reach = darker.cols / 12;
    const float near = static_cast<float>(reach * reach) / 16;
    cv::Vec3f sum(0, 0, 0);
    float total = 0;
    for (int j = std::max(y - reach, 0); j <= std::min(y + reach, darker.rows - 1); ++j) {
        const auto* row = darker.ptr<cv::Vec3f>(j);
        for (int i = std::max(x - reach, 0); i <= std::min(x + reach, darker.cols - 1); ++i) {
            const auto distance = static_cast<float>((i - x) * (i - x) + (j - y) * (j - y));
            const float weight = alike(row[i], seen) / (near + distance);
            sum += weight * row[i];
            total += weight;
        }
    }
    return total > 0 ? sum / total : sum;
}

// A light has one colour: where nothing was found for a part of it, its other parts tell. `clipped` (CV_8UC1) is set
// for the parts of lights.
void complete_lights(const cv::Mat& seen, const cv::Mat& clipped, cv::Mat& found) {
    cv::Mat numbers;
    std::vector<cv::Vec4f> sums(static_cast<std::size_t>(cv::connectedComponents(clipped, numbers)));
    const auto each = [&](auto&& take) {
        for (int y = 0; y < seen.rows; ++y)
            for (int x = 0; x < seen.cols; ++x)
                if (const int light = numbers.at<int>(y, x); light > 0)
                    take(sums[static_cast<std::size_t>(light)], found.at<cv::Vec3f>(y, x), seen.at<cv::Vec3f>(y, x));
    };
    each([](cv::Vec4f& sum, const cv::Vec3f& light, const cv::Vec3f&) {
        if (brightest(light) > 0) sum += cv::Vec4f(light[0], light[1], light[2], 1);
    });
    each([](const cv::Vec4f& sum, cv::Vec3f& light, const cv::Vec3f& colour) {
        if (brightest(light) > 0 || sum[3] == 0) return;
        const cv::Vec3f mean = cv::Vec3f(sum[0], sum[1], sum[2]) / sum[3];
        if (alike(mean, colour) > 0) light = mean;
    });
}

// Red or blue that clips alone, when nothing tells how much of it there is: lights and what they shine on mostly change
// as much from green to red as from blue to green.
cv::Vec3f likely_light(cv::Vec3f seen) {
    constexpr float kMost = 1.6f;
    const float green = seen[1];
    if (green >= kClipped) return seen;
    for (const int outer : {0, 2})
        if (seen[outer] >= kClipped)
            seen[outer] = std::clamp(green * green / std::max(seen[2 - outer], 0.1f), seen[outer], kMost);
    return seen;
}

struct InPlace {
    cv::Vec3f light;
    float certainty; // 0 when the darker exposure shows something else there
};

// What stood still is in its place in the darker exposure: the mean of the cells there that look like `seen`. A few
// together have less noise. But beside what has moved they show its blurred edge.
InPlace light_in_place(const ColourView& darker, const ColourView& brighter, const cv::Vec3f& seen, cv::Point cell,
                       cv::Size size) {
    constexpr float kEnough = 3; // cells
    for (const cv::Point& way : {cv::Point(-4, 0), cv::Point(4, 0), cv::Point(0, -4), cv::Point(0, 4), cv::Point()}) {
        const int x = std::clamp(cell.x + way.x, 0, size.width - 2), y = std::clamp(cell.y + way.y, 0, size.height - 2);
        if (alike(darker.cell(x, y), brighter.cell(x, y), kLarge) == 0) return {seen, 0};
    }
    cv::Vec3f sum(0, 0, 0);
    float total = 0;
    for (int y = std::max(cell.y - 2, 0); y <= std::min(cell.y + 2, size.height - 2); y += 2)
        for (int x = std::max(cell.x - 2, 0); x <= std::min(cell.x + 2, size.width - 2); x += 2) {
            const cv::Vec3f light = darker.cell(x, y);
            const float weight = alike(light, seen);
            sum += weight * light;
            total += weight;
        }
    return {total > 0 ? sum / total : sum, std::min(total / kEnough, 1.0f)};
}

// What was found for a block and those around it.
class Surroundings {
public:
    Surroundings(const cv::Mat& seen, const cv::Mat& found, int x, int y) {
        for (int j = std::max(y - 1, 0); j <= std::min(y + 1, seen.rows - 1); ++j)
            for (int i = std::max(x - 1, 0); i <= std::min(x + 1, seen.cols - 1); ++i)
                if (const auto& light = found.at<cv::Vec3f>(j, i); brightest(light) > 0)
                    known_[static_cast<std::size_t>(count_++)] = {seen.at<cv::Vec3f>(j, i), light,
                                                                  cv::Point(i - x, j - y)};
    }

    // Blocks can show a border: what looks most like the colour counts, and what is clearly something else does not.
    // `place` is that of the colour, in blocks from the middle one. The nearer a block the more it counts, or the
    // blocks would show.
    cv::Vec3f light_of(const cv::Vec3f& colour, cv::Point2f place) const {
        cv::Vec3f sum(0, 0, 0);
        float total = 0;
        for (int i = 0; i < count_; ++i) {
            const Known& known = known_[static_cast<std::size_t>(i)];
            const cv::Vec3f difference = known.seen - colour;
            const float distance = difference.dot(difference) + 1e-3f;
            const float weight = near(known.block, place) * alike(known.light, colour, kLarge) / (distance * distance);
            sum += weight * known.light;
            total += weight;
        }
        return total > 0 ? sum / total : likely_light(colour);
    }

private:
    struct Known {
        cv::Vec3f seen, light;
        cv::Point block;
    };

    // 0 where the next block no longer knows of this one.
    static float near(cv::Point block, cv::Point2f place) {
        const float x = 1.5f - std::abs(static_cast<float>(block.x) - place.x);
        const float y = 1.5f - std::abs(static_cast<float>(block.y) - place.y);
        return std::max(x, 0.0f) * std::max(y, 0.0f);
    }

    std::array<Known, 9> known_;
    int count_ = 0;
};

// How far a place counts as moved: all of the blocks within `moved`, while the outermost ones fade out. `place` is as
// above.
float share_moved(const cv::Mat& moved, cv::Point block, cv::Point2f place) {
    const int x = std::clamp(block.x + (place.x < 0 ? -1 : 1), 0, moved.cols - 1);
    const int y = std::clamp(block.y + (place.y < 0 ? -1 : 1), 0, moved.rows - 1);
    const auto at = [&](int column, int row) { return moved.at<std::uint8_t>(row, column) != 0 ? 1.0f : 0.0f; };
    const auto in_row = [&](int row) { return at(block.x, row) + std::abs(place.x) * (at(x, row) - at(block.x, row)); };
    const float own = in_row(block.y), next = in_row(y);
    return std::max(2 * (own + std::abs(place.y) * (next - own)) - 1, 0.0f);
}

} // namespace

void restore_clipped_colours(const Exposure& darker, const Exposure& brighter, const cv::Mat& ghosts, int bayer,
                             cv::Mat& mixed) {
    if (ghosts.empty() || cv::countNonZero(ghosts) == 0) return;
    const float white = brighter.gain * static_cast<float>(white_level(brighter.bits));
    const ColourView bright(brighter, white, bayer), dark(darker, white, bayer);
    const int block = block_side(mixed);
    const cv::Mat seen = bright.small(block), light = dark.small(block);
    cv::Mat moved;
    cv::resize(ghosts, moved, seen.size(), 0, 0, cv::INTER_NEAREST);
    cv::dilate(moved, moved, {}); // the blocks around fade out

    cv::Mat clipped = cv::Mat::zeros(seen.size(), CV_8UC1), found = cv::Mat::zeros(seen.size(), CV_32FC3);
    parallel_ranges(seen.rows, 1, [&](int begin, int end) {
        for (int y = begin; y < end; ++y)
            for (int x = 0; x < seen.cols; ++x) {
                const auto& colour = seen.at<cv::Vec3f>(y, x);
                if (moved.at<std::uint8_t>(y, x) == 0 || brightest(colour) < kClipped) continue;
                clipped.at<std::uint8_t>(y, x) = 255;
                found.at<cv::Vec3f>(y, x) = find_alike(light, colour, x, y);
            }
    });
    complete_lights(seen, clipped, found);

    const Clipping clipping(brighter);
    constexpr int kRgb[3] = {0, 1, 2};
    const std::array<int, 4> colours = bayer_spread(kRgb, bayer);
    const auto place_in_block = [&](int sample, int index) {
        return static_cast<float>(sample - block * index + 1) / static_cast<float>(block) - 0.5f;
    };
    const auto restore_cell = [&](int x, int y, cv::Point in, const Surroundings& around) {
        const cv::Vec3f own = bright.cell(x, y);
        if (brightest(own) < kClipped) return;
        const cv::Point2f place(place_in_block(x, in.x), place_in_block(y, in.y));
        const float share = share_moved(moved, in, place);
        if (share <= 0) return;
        const InPlace still = light_in_place(dark, bright, own, {x, y}, mixed.size());
        const cv::Vec3f wanted =
            white * (still.certainty * still.light + (1 - still.certainty) * around.light_of(own, place));
        for (int i = 0; i < 4; ++i) {
            auto& sample = mixed.at<std::int32_t>(y + i / 2, x + i % 2);
            const float unsure = clipping.unsure(brighter.samples.at<std::uint16_t>(y + i / 2, x + i % 2));
            const float missing = wanted[colours[static_cast<std::size_t>(i)]] - static_cast<float>(sample);
            sample += static_cast<std::int32_t>(share * unsure * std::max(missing, 0.0f));
        }
    };
    // The last blocks take what is left of the frame.
    const auto end = [&](int index, int count, int samples) {
        return index + 1 < count ? block * (index + 1) : samples;
    };
    parallel_rows(seen.rows, block * mixed.cols, [&](int row) {
        for (int column = 0; column < seen.cols; ++column) {
            if (moved.at<std::uint8_t>(row, column) == 0) continue;
            const Surroundings around(seen, found, column, row);
            for (int y = block * row; y < end(row, seen.rows, mixed.rows); y += 2)
                for (int x = block * column; x < end(column, seen.cols, mixed.cols); x += 2)
                    restore_cell(x, y, {column, row}, around);
        }
    });
}

} // namespace nyxe
