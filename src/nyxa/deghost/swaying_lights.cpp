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

// The part of both frames with a light in it.
struct Patch {
    cv::Rect cells;
    cv::Mat own, reference, colours;
};

Patch read_patch(const Scene& scene, const DarkerFrame& frame, const Lights::Light& light) {
    const cv::Rect cells = cells_of(light.box, scene.samples);
    return {cells, own_cells(scene.lights.numbers, light.number, cells),
            read_cells(scene.samples, cells, 1 / scene.white), read_cells(frame.samples, cells, frame.gain)};
}

// Calls mend(index, patch) for the lights that are not complete. It returns whether they are then.
template <class Mend> void mend_lights(const Scene& scene, DarkerFrame& frame, Mend&& mend) {
    struct Mended {
        cv::Rect cells;
        cv::Mat own, colours;
    };
    std::vector<Mended> patches(frame.complete.size()); // written when all neighbours have been read
    parallel_each(static_cast<int>(patches.size()), [&](int index) {
        const auto i = static_cast<std::size_t>(index);
        if (frame.complete[i]) return;
        Patch patch = read_patch(scene, frame, scene.lights.found[i]);
        frame.complete[i] = mend(i, patch);
        patches[i] = {patch.cells, patch.own, patch.colours};
    });
    for (const Mended& patch : patches)
        if (!patch.own.empty()) write_cells(patch.colours, patch.own, patch.cells, frame.gain, frame.samples);
}

void bring_to_place(const Scene& scene, DarkerFrame& frame) {
    const int reach = reach_in(scene.samples);
    mend_lights(scene, frame, [&](std::size_t i, Patch& patch) {
        const cv::Rect around = cells_of(scene.lights.found[i].box, scene.samples, reach);
        const std::optional<LampWay> way = find_lamp_way(clip_light(scene.samples, around, 1 / scene.white),
                                                         clip_light(frame.samples, around, frame.gain), reach);
        if (way)
            patch.colours = way->move(read_cells(frame.samples, around, frame.gain))(patch.cells - around.tl()).clone();
        return complete_light(patch.reference, patch.own, {}, patch.colours);
    });
}

// Whether the frame, unlike the reference, mostly does not clip the light.
bool knows_colour(const DarkerFrame& frame, float white, const Patch& patch) {
    constexpr float kMostClipped = 0.5f;
    int lit = 0, clipped = 0;
    for (int y = 0; y < patch.own.rows; ++y)
        for (int x = 0; x < patch.own.cols; ++x)
            for (int i = 0; i < 4 && patch.own.at<std::uint8_t>(y, x) != 0; ++i) {
                lit += patch.reference.at<cv::Vec4f>(y, x)[i] >= kClippedLight;
                clipped += patch.colours.at<cv::Vec4f>(y, x)[i] >= kClippedLight * white * frame.gain;
            }
    return static_cast<float>(clipped) <= kMostClipped * static_cast<float>(lit);
}

// What hardly shows in one darker exposure comes from another one.
void complete_by_exposure(const Scene& scene, const DarkerFrame& other, DarkerFrame& frame) {
    mend_lights(scene, frame, [&](std::size_t i, Patch& patch) {
        if (!other.complete[i]) return false;
        const Patch shown = read_patch(scene, other, scene.lights.found[i]);
        return knows_colour(other, scene.white, shown) &&
               complete_light(patch.reference, patch.own, shown.colours, patch.colours);
    });
}

// Or it looks like the lights of its kind.
void complete_by_kind(const Scene& scene, DarkerFrame& frame) {
    if (std::all_of(frame.complete.begin(), frame.complete.end(), [](char complete) { return complete; })) return;
    std::vector<SeenLight> seen(frame.complete.size());
    parallel_each(static_cast<int>(seen.size()), [&](int i) {
        const auto index = static_cast<std::size_t>(i);
        if (!frame.complete[index]) return;
        const Patch patch = read_patch(scene, frame, scene.lights.found[index]);
        seen[index] = look_at_light(patch.reference, patch.own, patch.colours);
    });
    std::erase_if(seen, [](const SeenLight& light) { return light.colour == cv::Vec4f::all(0); });
    mend_lights(scene, frame, [&](std::size_t, Patch& patch) {
        const cv::Vec4f colour = colour_of_alike(look_at_light(patch.reference, patch.own, patch.colours), seen);
        return colour != cv::Vec4f::all(0) &&
               complete_light(patch.reference, patch.own, cv::Mat(patch.own.size(), CV_32FC4, colour), patch.colours);
    });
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
        bring_to_place(scene, frames.back());
    }
    if (frames.size() == 2) {
        complete_by_exposure(scene, frames[0], frames[1]);
        complete_by_exposure(scene, frames[1], frames[0]);
    }
    for (DarkerFrame& frame : frames) complete_by_kind(scene, frame);
    forget_ghosts(scene.lights, frames, ghosts);
}

} // namespace nyxe
