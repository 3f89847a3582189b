#include "nyxa/deghost/swaying_lights.h"

#include <algorithm>
#include <cmath>
#include <cstdint>
#include <optional>

#include <opencv2/imgproc.hpp>

#include "base/mat.h"
#include "base/parallel.h"
#include "nyxa/deghost/alike_lights.h"
#include "nyxa/deghost/hidden_lights.h"
#include "nyxa/deghost/lamp_way.h"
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

// A darker exposure's frame, and what brings it to the white of the reference.
struct DarkerFrame {
    cv::Mat& samples;
    float gain;
};

// The part of a frame with a light in it.
struct Patch {
    cv::Rect cells;
    cv::Mat own, colours;
    SeenLight seen;
    bool complete;
};

// The light as a brighter one of the darker exposures shows it, unless it mostly clips there, too.
cv::Mat light_in(const DarkerFrame& frame, float white, const cv::Mat& reference, const Patch& patch) {
    constexpr float kMostClipped = 0.5f;
    const cv::Mat colours = read_cells(frame.samples, patch.cells, frame.gain);
    int lit = 0, clipped = 0;
    for (int y = 0; y < colours.rows; ++y)
        for (int x = 0; x < colours.cols; ++x)
            for (int i = 0; i < 4 && patch.own.at<std::uint8_t>(y, x) != 0; ++i) {
                lit += reference.at<cv::Vec4f>(y, x)[i] >= kClippedLight;
                clipped += colours.at<cv::Vec4f>(y, x)[i] >= kClippedLight * white * frame.gain;
            }
    return static_cast<float>(clipped) > kMostClipped * static_cast<float>(lit) ? cv::Mat() : colours;
}

// What hardly shows looks like the lights of its kind.
void complete_by_others(const cv::Mat& reference, float white, std::vector<Patch>& patches) {
    std::vector<SeenLight> shown;
    for (const Patch& patch : patches)
        if (patch.complete) shown.push_back(patch.seen);
    parallel_each(static_cast<int>(patches.size()), [&](int index) {
        Patch& patch = patches[static_cast<std::size_t>(index)];
        if (patch.complete) return;
        const cv::Vec4f colour = colour_of_alike(patch.seen, shown);
        if (colour == cv::Vec4f::all(0)) return;
        patch.complete = complete_light(read_cells(reference, patch.cells, 1 / white), patch.own,
                                        cv::Mat(patch.own.size(), CV_32FC4, colour), patch.colours);
    });
}

// Forgets the `settled` lights that don't come to their place. `next` is the next brighter of the darker exposures,
// where the settled ones are in place already, or null.
void settle(const DarkerFrame& frame, const DarkerFrame* next, const Lights& lights, const cv::Mat& reference,
            float white, std::vector<char>& settled) {
    std::vector<Patch> patches(lights.found.size()); // written when all neighbours have been read
    const int reach = reach_in(reference);
    parallel_each(static_cast<int>(patches.size()), [&](int index) {
        const auto i = static_cast<std::size_t>(index);
        const auto& [number, box] = lights.found[i];
        const cv::Rect cells = cells_of(box, reference), around = cells_of(box, reference, reach);
        const std::optional<LampWay> way = find_lamp_way(clip_light(reference, around, 1 / white),
                                                         clip_light(frame.samples, around, frame.gain), reach);
        Patch& patch = patches[i];
        patch.cells = cells;
        patch.own = own_cells(lights.numbers, number, cells);
        patch.colours = way ? way->move(read_cells(frame.samples, around, frame.gain))(cells - around.tl()).clone()
                            : read_cells(frame.samples, cells, frame.gain);
        const cv::Mat bright = read_cells(reference, cells, 1 / white);
        const cv::Mat other = next != nullptr && settled[i] ? light_in(*next, white, bright, patch) : cv::Mat();
        patch.complete = complete_light(bright, patch.own, other, patch.colours);
        patch.seen = look_at_light(bright, patch.own, patch.colours);
    });
    complete_by_others(reference, white, patches);
    for (std::size_t i = 0; i < patches.size(); ++i) {
        settled[i] &= patches[i].complete;
        write_cells(patches[i].colours, patches[i].own, patches[i].cells, frame.gain, frame.samples);
    }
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
    std::vector<DarkerFrame> frames;
    for (std::size_t i = 0; i < darker.size(); ++i)
        frames.push_back({darker[i], std::exp2(exposures.back().ev - exposures[i].ev) / white});
    for (std::size_t i = frames.size(); i-- > 0;)
        settle(frames[i], i + 1 < frames.size() ? &frames[i + 1] : nullptr, lights, samples, white, settled);
    forget_ghosts(lights, settled, ghosts);
}

} // namespace nyxe
