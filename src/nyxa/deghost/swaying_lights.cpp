#include "nyxa/deghost/swaying_lights.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <cstdint>
#include <optional>

#include <opencv2/imgproc.hpp>

#include "base/mat.h"
#include "base/parallel.h"
#include "nyxa/deghost/hidden_lights.h"
#include "raw/raw_scale.h"

namespace nyxe {

namespace {

// How far a lamp may have gone, in Bayer cells.
int reach_in(const cv::Mat& frame) { return frame.cols / 128; }

// What clips in the reference, with a rim, part by part.
struct Lights {
    explicit Lights(const cv::Mat& brightest) {
        constexpr int kClipped = 246;
        constexpr int kRim = 2;
        constexpr int kLargest = 40; // parts of the picture: windows stand still
        constexpr int kWidest = 10;  // likewise: a chain of lamps across it is no single light, and takes much memory
        cv::Mat mask;
        cv::dilate(brightest > kClipped, mask, cv::Mat::ones(2 * kRim + 1, 2 * kRim + 1, CV_8U));
        cv::Mat boxes, centres;
        const int count = cv::connectedComponentsWithStats(mask, numbers, boxes, centres);
        for (int i = 1; i < count; ++i) {
            const int* box = boxes.ptr<int>(i);
            const cv::Rect around(box[cv::CC_STAT_LEFT], box[cv::CC_STAT_TOP], box[cv::CC_STAT_WIDTH],
                                  box[cv::CC_STAT_HEIGHT]);
            const int all = static_cast<int>(mask.total());
            if (box[cv::CC_STAT_AREA] <= all / kLargest && around.area() <= all / kWidest) found.push_back({i, around});
        }
    }

    struct Light {
        int number;
        cv::Rect box; // in thumbnail pixels
    };
    cv::Mat numbers; // CV_32SC1
    std::vector<Light> found;
};

// The brightest colour of an area's cells as the reference would show it: 0 up to half of its white, 1 where it clips.
// So neon tubes, which clip in one colour alone, show as well as lamps.
cv::Mat clip_light(const cv::Mat& frame, const cv::Rect& cells, float gain) {
    cv::Mat shown(cells.size(), CV_32FC1);
    for (int y = 0; y < shown.rows; ++y) {
        const auto* even = frame.ptr<std::uint16_t>(2 * (cells.y + y)) + 2 * cells.x;
        const auto* odd = frame.ptr<std::uint16_t>(2 * (cells.y + y) + 1) + 2 * cells.x;
        auto* out = shown.ptr<float>(y);
        for (int x = 0; x < shown.cols; ++x) {
            const int most = std::max(std::max(even[2 * x], even[2 * x + 1]), std::max(odd[2 * x], odd[2 * x + 1]));
            out[x] = std::clamp(2 * gain * static_cast<float>(most) - 1, 0.0f, 1.0f);
        }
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

// A lamp as two exposures show it, and how far they differ when it goes back. Large ones, and all in large frames, are
// compared as small pictures: those tell as much, sooner. A city at night has thousands.
class Comparison {
public:
    Comparison(const cv::Mat& reference, const cv::Mat& darker, int reach)
        : most(static_cast<float>(reach)),
          cells_(std::max({reference.cols / kEnough, reference.rows / kEnough, reach / kEnoughWay, 1})),
          reference_(shrink(reference)), darker_(shrink(darker)) {}

    const float most; // cells that the lamp may have gone

    double operator()(const Way& way) const {
        return cv::norm(reference_, way.move(darker_, static_cast<float>(cells_)), cv::NORM_L1);
    }

    // The best way without a turn, in whole pixels. All are tried, since one letter of a sign looks like the next.
    Way shift() const {
        const int reach =
            std::min(static_cast<int>(most) / cells_, (std::min(reference_.cols, reference_.rows) - 1) / 4);
        const cv::Rect inner(reach, reach, reference_.cols - 2 * reach, reference_.rows - 2 * reach);
        cv::Mat differences;
        cv::matchTemplate(darker_, reference_(inner), differences, cv::TM_SQDIFF);
        cv::Point least;
        cv::minMaxLoc(differences, nullptr, nullptr, &least);
        return {{static_cast<float>((least.x - reach) * cells_), static_cast<float>((least.y - reach) * cells_)}};
    }

private:
    static constexpr int kEnough = 64, kEnoughWay = 16; // pixels across, and that a lamp may have gone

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

// Tries small steps as long as they leave less of a difference.
double improve(Way& way, double least, const Comparison& difference) {
    constexpr float kMostTurn = 3;
    for (float step = 1; step >= 0.25f;) {
        const double before = least;
        for (std::size_t i = 0; i < way.steps.size(); ++i)
            for (const float change : {-step, step}) {
                const float most = i < 2 ? difference.most : kMostTurn;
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
    constexpr double kUnexplained = 0.6;
    constexpr float kLeastWay = 0.5f;
    Way way = difference.shift();
    if (way.steps == Way().steps) return {};
    const double left = improve(way, difference(way), difference);
    if (left >= kUnexplained * difference({}) || std::hypot(way.steps[0], way.steps[1]) < kLeastWay) return {};
    return way;
}

constexpr int kCells = kThumbnailScale / 2; // for one thumbnail pixel

// The cells of a frame that a lamp covers, with `reach` more on every side.
cv::Rect cells_of(const cv::Rect& box, const cv::Mat& frame, int reach = 0) {
    return cv::Rect(kCells * box.x - reach, kCells * box.y - reach, kCells * box.width + 2 * reach,
                    kCells * box.height + 2 * reach) &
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

// `gain` brings the frame to the brightness of the reference. Forgets the `settled` lights that don't come to their
// place.
void settle(cv::Mat& frame, const Lights& lights, const cv::Mat& reference, float white, float gain,
            std::vector<char>& settled) {
    struct Patch {
        cv::Rect cells;
        cv::Mat own, colours;
    };
    std::vector<Patch> patches(lights.found.size()); // written when all neighbours have been read
    parallel_each(static_cast<int>(patches.size()), [&](int index) {
        const auto i = static_cast<std::size_t>(index);
        const auto& [number, box] = lights.found[i];
        const cv::Rect cells = cells_of(box, frame), around = cells_of(box, frame, reach_in(frame));
        const std::optional<Way> way = find_way(
            {clip_light(reference, around, 1 / white), clip_light(frame, around, gain / white), reach_in(frame)});
        cv::Mat colours = way ? way->move(read_cells(frame, around, gain / white))(cells - around.tl()).clone()
                              : read_cells(frame, cells, gain / white);
        const cv::Mat own = own_cells(lights.numbers, number, cells);
        settled[i] &= complete_light(read_cells(reference, cells, 1 / white), own, colours);
        patches[i] = {cells, own, colours};
    });
    for (const Patch& patch : patches) write_cells(patch.colours, patch.own, patch.cells, gain / white, frame);
}

// Lights that have come to their place are no ghosts any more.
void forget_ghosts(const Lights& lights, const std::vector<char>& settled, cv::Mat& ghosts) {
    constexpr int kRim = 6; // thumbnail pixels by which ghosts are drawn larger
    for (std::size_t i = 0; i < settled.size(); ++i) {
        if (!settled[i]) continue;
        const cv::Rect& box = lights.found[i].box;
        const cv::Rect around = cv::Rect(box.x - kRim, box.y - kRim, box.width + 2 * kRim, box.height + 2 * kRim) &
                                cv::Rect({0, 0}, ghosts.size());
        cv::Mat own;
        cv::dilate(lights.numbers(around) == lights.found[i].number, own,
                   cv::Mat::ones(2 * kRim + 1, 2 * kRim + 1, CV_8U));
        ghosts(around).setTo(0, own);
    }
}

} // namespace

void settle_swaying_lights(std::vector<cv::Mat>& darker, const std::vector<AlignedExposure>& exposures,
                           const _tag_RAWImage& reference, cv::Mat& ghosts) {
    const Lights lights(exposures.back().brightest);
    if (lights.found.empty()) return;
    const cv::Mat samples = as_mat(reference);
    const auto white = static_cast<float>(white_level(reference.depth));
    std::vector<char> settled(lights.found.size(), true);
    for (std::size_t i = 0; i < darker.size(); ++i)
        settle(darker[i], lights, samples, white, std::exp2(exposures.back().ev - exposures[i].ev), settled);
    forget_ghosts(lights, settled, ghosts);
}

} // namespace nyxe
