// Masks by class.
#include <algorithm>

#include <opencv2/imgproc.hpp>

#include "partis/scores.h"
#include "partis/state.h"

namespace nyxe::partis {

namespace {

constexpr int kPresent = 48; // from this value on a pixel belongs to a region

void write_plane(const PARTIS_Engine& engine, const float* scores, std::uint32_t plane, std::uint8_t* mask) {
    const float* from = scores + plane * engine.output_pixels();
    std::transform(from, from + engine.output_pixels(), mask, probability_to_byte);
}

// Each output has classes of its own.
void keep_winners(const PARTIS_Engine& engine, float* scores) {
    // The outputs lie one behind the other in scores, in the order of the first network's list.
    // The pointer moves past an output even if it already holds probabilities and is left as it
    // is.
    for (const PARTIS_TensorDesc& output : engine.nets[0]->outputs()) {
        if (!output.isProbability) PARTIS_SoftmaxWinner(scores, engine.output_pixels(), output.channels);
        scores += output.size();
    }
}

struct Regions {
    // These must stay above count: its initializer fills them, so they have to be constructed by
    // then.
    cv::Mat labels, stats, centres;
    // Includes label 0, the background, so real regions run from 1 to count - 1.
    int count;

    explicit Regions(const cv::Mat& plane)
        : count(cv::connectedComponentsWithStats(plane >= kPresent, labels, stats, centres)) {}
};

} // namespace

// Works in place, so the scores are changed afterwards. The planes are packed without a gap for
// the skipped class: four classes with class 1 skipped give planes 0, 2 and 3.
void PARTIS_ClassPlanes(const PARTIS_Engine& engine, float* scores, std::uint8_t* mask, std::uint32_t skipClass) {
    if (!engine.nets[0]->outputs()[0].isProbability)
        PARTIS_SoftmaxClasses(scores, engine.output_pixels(), engine.outputChannels);
    for (std::uint32_t c = 0; c < engine.outputChannels; ++c) {
        if (c == skipClass) continue;
        write_plane(engine, scores, c, mask);
        mask += engine.output_pixels();
    }
}

void PARTIS_WinnerClassPlanes(const PARTIS_Engine& engine, float* scores, std::uint8_t* mask, std::uint32_t skipClass,
                              bool rotate) {
    keep_winners(engine, scores);
    // Rotating puts the classes of the later outputs before those of the first. With 2 classes in
    // the first output and 5 in all, skipping 0 writes planes 3, 4, 0 and 1: the skip counts in
    // the rotated order and so drops plane 2.
    const std::uint32_t first = rotate ? engine.nets[0]->outputs()[0].channels : 0;
    for (std::uint32_t c = 0; c < engine.outputChannels; ++c) {
        if (c == skipClass) continue;
        write_plane(engine, scores, (c + first) % engine.outputChannels, mask);
        mask += engine.output_pixels();
    }
}

// Keeps a region of people only if the middle of a large enough marker region falls on it, and
// blanks the rest of the plane. Without any marker the whole plane becomes zero.
void PARTIS_PersonRegionPlane(const PARTIS_Engine& engine, float* scores, std::uint8_t* mask) {
    constexpr std::uint32_t kPerson = 1;
    constexpr std::uint32_t kMarker = 3;
    constexpr double kLarge = 0.5; // of the largest region's area
    keep_winners(engine, scores);
    write_plane(engine, scores, kPerson, mask);
    const auto marker = take<std::uint8_t>(engine.output_pixels(), engine.memMgr);
    write_plane(engine, scores, kMarker, marker.data());
    const auto height = static_cast<int>(engine.outputHeight);
    const auto width = static_cast<int>(engine.outputWidth);
    // Wraps the caller's mask without a copy, so the zeros set at the end land there directly.
    cv::Mat people(height, width, CV_8UC1, mask);
    const Regions found(people);
    const Regions markers(cv::Mat(height, width, CV_8UC1, marker.data()));

    int largest = 0;
    for (int i = 1; i < markers.count; ++i) largest = std::max(largest, markers.stats.at<int>(i, cv::CC_STAT_AREA));
    std::vector<bool> kept(static_cast<std::size_t>(found.count));
    for (int i = 1; i < markers.count; ++i) {
        const int* box = markers.stats.ptr<int>(i);
        // With a largest area of 100, a marker of 51 pixels counts and one of 50 does not.
        if (box[cv::CC_STAT_AREA] <= kLarge * largest) continue;
        // The middle of the bounding box, rounded toward its start: left 10 and width 5 give 12.
        // It need not lie on the marker itself, and may hit the background, whose entry is
        // therefore reset after the loop.
        const int x = box[cv::CC_STAT_LEFT] + (box[cv::CC_STAT_WIDTH] - 1) / 2;
        const int y = box[cv::CC_STAT_TOP] + (box[cv::CC_STAT_HEIGHT] - 1) / 2;
        kept[static_cast<std::size_t>(found.labels.at<int>(y, x))] = true;
    }
    kept[0] = false; // no region
    // Pixels below kPresent carry label 0, so faint values around a kept region are cleared too.
    for (int y = 0; y < height; ++y)
        for (int x = 0; x < width; ++x)
            if (!kept[static_cast<std::size_t>(found.labels.at<int>(y, x))]) people.at<std::uint8_t>(y, x) = 0;
}

} // namespace nyxe::partis
