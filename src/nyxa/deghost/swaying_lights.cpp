#include "nyxa/deghost/swaying_lights.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <cstdint>
#include <optional>

#include <opencv2/imgproc.hpp>

#include "base/bayer.h"
#include "base/mat.h"
#include "base/parallel.h"
#include "raw/raw_scale.h"

namespace nyxe {

namespace {

constexpr int kReach = 8; // Bayer cells that a lamp may have gone

// What clips in the reference, with a rim, part by part. Windows, which are large, don't sway.
struct Lights {
    explicit Lights(const cv::Mat& brightest) {
        constexpr int kClipped = 246;
        constexpr int kRim = 2;
        constexpr int kLargest = 100; // parts of the picture
        cv::Mat mask;
        cv::dilate(brightest > kClipped, mask, cv::Mat::ones(2 * kRim + 1, 2 * kRim + 1, CV_8U));
        cv::Mat boxes, centres;
        const int count = cv::connectedComponentsWithStats(mask, numbers, boxes, centres);
        for (int i = 1; i < count; ++i) {
            const int* box = boxes.ptr<int>(i);
            if (box[cv::CC_STAT_AREA] > static_cast<int>(mask.total()) / kLargest) continue;
            found.push_back(
                {i, {box[cv::CC_STAT_LEFT], box[cv::CC_STAT_TOP], box[cv::CC_STAT_WIDTH], box[cv::CC_STAT_HEIGHT]}});
        }
    }

    struct Light {
        int number;
        cv::Rect box; // in thumbnail pixels
    };
    cv::Mat numbers; // CV_32SC1
    std::vector<Light> found;
};

// The greens of an area's cells as the reference would show them: 0 up to half of its white, 1 where it clips.
cv::Mat clip_greens(const cv::Mat& frame, const cv::Rect& cells, int bayer, float gain) {
    const std::array<int, 4> at = bayer_positions(bayer);
    cv::Mat shown(cells.size(), CV_32FC1);
    for (int y = 0; y < shown.rows; ++y) {
        const std::uint16_t* rows[2] = {frame.ptr<std::uint16_t>(2 * (cells.y + y)) + 2 * cells.x,
                                        frame.ptr<std::uint16_t>(2 * (cells.y + y) + 1) + 2 * cells.x};
        const std::uint16_t* first = rows[at[kGreenOnRed] / 2] + at[kGreenOnRed] % 2;
        const std::uint16_t* second = rows[at[kGreenOnBlue] / 2] + at[kGreenOnBlue] % 2;
        auto* out = shown.ptr<float>(y);
        for (int x = 0; x < shown.cols; ++x)
            out[x] = std::clamp(gain * static_cast<float>(first[2 * x] + second[2 * x]) - 1, 0.0f, 1.0f);
    }
    return shown;
}

// From the lamp in the reference to the one in a darker exposure: how far its centre has gone, and how much farther its
// right and its lower edge, since what swings also turns a little. In cells.
struct Way {
    std::array<float, 6> steps{}; // x and y of the three

    // `cells` is how many of them a pixel of the image stands for, in both directions.
    cv::Mat move(const cv::Mat& image, float cells = 1) const {
        const float x = static_cast<float>(image.cols - 1) / 2, y = static_cast<float>(image.rows - 1) / 2;
        const float xx = steps[2] / cells / x, yx = steps[3] / cells / x;
        const float xy = steps[4] / cells / y, yy = steps[5] / cells / y;
        const cv::Matx23f back(1 + xx, xy, steps[0] / cells - xx * x - xy * y, //
                               yx, 1 + yy, steps[1] / cells - yx * x - yy * y);
        cv::Mat moved;
        cv::warpAffine(image, moved, back, image.size(), cv::INTER_LINEAR | cv::WARP_INVERSE_MAP, cv::BORDER_REPLICATE);
        return moved;
    }
};

// A lamp as two exposures show it, and how far they differ when it goes back. Large ones are compared as small
// pictures: those tell as much, sooner.
class Comparison {
public:
    Comparison(const cv::Mat& reference, const cv::Mat& darker)
        : cells_(std::max(std::max(reference.cols, reference.rows) / kEnough, 1)), reference_(shrink(reference)),
          darker_(shrink(darker)) {}

    double operator()(const Way& way) const {
        return cv::norm(reference_, way.move(darker_, static_cast<float>(cells_)), cv::NORM_L1);
    }

private:
    static constexpr int kEnough = 32; // pixels across

    cv::Mat shrink(const cv::Mat& image) const {
        if (cells_ == 1) return image;
        cv::Mat small;
        cv::resize(image, small, {std::max(image.cols / cells_, 2), std::max(image.rows / cells_, 2)}, 0, 0,
                   cv::INTER_AREA);
        return small;
    }

    int cells_;
    cv::Mat reference_;
    cv::Mat darker_;
};

// Looks for the way that leaves the least difference; only the first `count` of its steps are tried.
double improve(Way& way, std::size_t count, double least, const Comparison& difference) {
    constexpr float kMostTurn = 3;
    for (float step = 2; step >= 0.25f;) {
        const double before = least;
        for (std::size_t i = 0; i < count; ++i)
            for (const float change : {-step, step}) {
                const float most = i < 2 ? kReach : kMostTurn;
                const float old = way.steps[i];
                way.steps[i] = std::clamp(old + change, -most, most);
                if (const double now = difference(way); now < least)
                    least = now;
                else
                    way.steps[i] = old;
            }
        if (least == before) step /= 2;
    }
    return least;
}

// None unless the lamp has gone somewhere and that explains most of the difference: else something else happened there,
// or the exposures merely disagree on how large it is.
std::optional<Way> find_way(const Comparison& difference) {
    constexpr double kHardlyBetter = 0.9, kUnexplained = 0.6;
    constexpr float kLeastWay = 0.5f;
    Way way;
    const double unmoved = difference(way);
    double left = improve(way, 2, unmoved, difference);
    if (left >= kHardlyBetter * unmoved) return {};
    left = improve(way, way.steps.size(), left, difference);
    if (left >= kUnexplained * unmoved || std::hypot(way.steps[0], way.steps[1]) < kLeastWay) return {};
    return way;
}

constexpr int kCells = kThumbnailScale / 2; // for one thumbnail pixel

// The cells of a frame that a lamp may cover there or in the reference.
cv::Rect cells_around(const cv::Rect& box, const cv::Mat& frame) {
    return cv::Rect(kCells * box.x - kReach, kCells * box.y - kReach, kCells * box.width + 2 * kReach,
                    kCells * box.height + 2 * kReach) &
           cv::Rect(0, 0, frame.cols / 2, frame.rows / 2);
}

// 255 for the cells of an area that belong to the light of this number: its neighbours may have gone another way.
cv::Mat own_cells(const cv::Mat& numbers, int light, const cv::Rect& cells) {
    cv::Mat own(cells.size(), CV_8UC1);
    for (int y = 0; y < own.rows; ++y)
        for (int x = 0; x < own.cols; ++x) {
            const int column = std::min((cells.x + x) / kCells, numbers.cols - 1);
            const int row = std::min((cells.y + y) / kCells, numbers.rows - 1);
            own.at<std::uint8_t>(y, x) = numbers.at<int>(row, column) == light ? 255 : 0;
        }
    return own;
}

// Rows of one kind, even or odd, as pixels of two colours, so that each colour stays with its own.
cv::Mat colour_pairs(cv::Mat& frame, int row) {
    return {frame.rows / 2, frame.cols / 2, CV_16UC2, frame.ptr(row), 2 * frame.step};
}

// `gain` brings the frame to the brightness of the reference.
void settle(cv::Mat& frame, const Lights& lights, const cv::Mat& reference, int bayer, float white, float gain) {
    struct Patch {
        cv::Mat rows[2]; // the even and the odd ones; empty when the light stays
    };
    std::vector<Patch> patches(lights.found.size()); // written when all neighbours have been read
    parallel_each(static_cast<int>(patches.size()), [&](int i) {
        const cv::Rect cells = cells_around(lights.found[static_cast<std::size_t>(i)].box, frame);
        const std::optional<Way> way =
            find_way({clip_greens(reference, cells, bayer, 1 / white), clip_greens(frame, cells, bayer, gain / white)});
        if (!way) return;
        for (const int row : {0, 1})
            patches[static_cast<std::size_t>(i)].rows[row] = way->move(colour_pairs(frame, row)(cells));
    });
    for (std::size_t i = 0; i < patches.size(); ++i) {
        if (patches[i].rows[0].empty()) continue;
        const cv::Rect cells = cells_around(lights.found[i].box, frame);
        const cv::Mat own = own_cells(lights.numbers, lights.found[i].number, cells);
        for (const int row : {0, 1}) patches[i].rows[row].copyTo(colour_pairs(frame, row)(cells), own);
    }
}

} // namespace

void settle_swaying_lights(std::vector<cv::Mat>& darker, const std::vector<AlignedExposure>& exposures,
                           const _tag_RAWImage& reference) {
    const Lights lights(exposures.back().brightest);
    if (lights.found.empty()) return;
    const cv::Mat samples = as_mat(reference);
    const auto white = static_cast<float>(white_level(reference.depth));
    for (std::size_t i = 0; i < darker.size(); ++i)
        settle(darker[i], lights, samples, reference.bayer, white, std::exp2(exposures.back().ev - exposures[i].ev));
}

} // namespace nyxe
