#include "nyxa/deghost/swaying_lights.h"

#include <algorithm>
#include <cmath>
#include <cstdint>
#include <optional>

#include <opencv2/imgproc.hpp>

#include "base/mat.h"
#include "base/parallel.h"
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

// The reference, and the lights that it clips.
struct Scene {
    const cv::Mat& samples;
    float white;
    Lights lights;
};

struct DarkerFrame {
    cv::Mat& samples;
    float gain;                 // to the white of the reference
    std::vector<char> complete; // the lights that it shows in place and whole
};

// Brings every light to its place and completes it from what shows of it.
void settle_lights(const Scene& scene, DarkerFrame& frame) {
    struct Patch {
        cv::Rect cells;
        cv::Mat own, colours;
    };
    const int reach = reach_in(scene.samples);
    std::vector<Patch> patches(scene.lights.found.size()); // written when all neighbours have been read
    parallel_each(static_cast<int>(patches.size()), [&](int index) {
        const auto i = static_cast<std::size_t>(index);
        const Lights::Light& light = scene.lights.found[i];
        const cv::Rect cells = cells_of(light.box, scene.samples), around = cells_of(light.box, scene.samples, reach);
        cv::Mat surroundings = read_cells(frame.samples, around, frame.gain);
        const std::optional<LampWay> way = find_lamp_way(clip_light(scene.samples, around, 1 / scene.white),
                                                         clip_light(frame.samples, around, frame.gain), reach);
        if (way) surroundings = way->move(surroundings);
        Patch patch = {cells, own_cells(scene.lights.numbers, light.number, cells),
                       surroundings(cells - around.tl()).clone()};
        frame.complete[i] = complete_light(read_cells(scene.samples, cells, 1 / scene.white), patch.own, patch.colours);
        patches[i] = std::move(patch);
    });
    for (const Patch& patch : patches) write_cells(patch.colours, patch.own, patch.cells, frame.gain, frame.samples);
}

// Lights that have come to their place are no ghosts any more.
void forget_ghosts(const Lights& lights, const std::vector<DarkerFrame>& frames, cv::Mat& ghosts) {
    constexpr int kRim = 6; // thumbnail pixels by which ghosts are drawn larger
    for (std::size_t i = 0; i < lights.found.size(); ++i) {
        if (std::any_of(frames.begin(), frames.end(), [=](const DarkerFrame& frame) { return !frame.complete[i]; }))
            continue;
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
    const cv::Mat samples = as_mat(reference);
    const Scene scene = {samples, static_cast<float>(white_level(reference.depth)), Lights(exposures.back().brightest)};
    if (scene.lights.found.empty()) return;
    std::vector<DarkerFrame> frames;
    for (std::size_t i = 0; i < darker.size(); ++i) {
        const float gain = std::exp2(exposures.back().ev - exposures[i].ev) / scene.white;
        frames.push_back({darker[i], gain, std::vector<char>(scene.lights.found.size(), false)});
        settle_lights(scene, frames.back());
    }
    forget_ghosts(scene.lights, frames, ghosts);
}

} // namespace nyxe
