#include "registration/placed_frame.h"

#include <algorithm>
#include <numeric>

namespace nyxe::registration {

namespace {

constexpr double kSure = 0.1;    // pixels: a smaller error does no harm
constexpr int kMostPixels = 640; // across what is kept: in the dark, finer levels show nothing but noise
constexpr int kMostRoads = 10;
constexpr double kAstray = 20; // errors: noise leads no further
constexpr double kCrowd = 0.2; // of the picture

// Most roads lead to about the same place.
const Motion& middle_road(const std::vector<Motion>& roads, const UnitPlane& plane) {
    const auto detour = [&](const Motion& road) {
        return std::accumulate(roads.begin(), roads.end(), 0.0,
                               [&](double sum, const Motion& other) { return sum + plane.distance(road, other); });
    };
    std::vector<double> detours;
    for (const Motion& road : roads) detours.push_back(detour(road));
    return roads[static_cast<std::size_t>(std::min_element(detours.begin(), detours.end()) - detours.begin())];
}

Motion mean_road(const std::vector<Motion>& roads, const UnitPlane& plane, const Motion& middle, double furthest) {
    Motion sum = Motion::all(0);
    int count = 0;
    for (const Motion& road : roads) {
        if (plane.distance(road, middle) > furthest) continue;
        sum += road;
        ++count;
    }
    return sum * (1.0 / count);
}

} // namespace

PlacedFrame::PlacedFrame(const NoisePyramid& frame, const TileRegistration::Found& found)
    : camera_(found.camera), error_(found.error), crowded_(found.passing > kCrowd) {
    if (found.error < kSure) return;
    auto finest = frame.begin();
    for (; std::max(finest->cols, finest->rows) > kMostPixels && finest + 1 != frame.end(); ++finest) times_ *= 2;
    camera_ = enlarged(camera_, 1.0 / times_);
    error_ /= times_;
    tiles_.emplace(NoisePyramid(finest, frame.end()));
}

Homography PlacedFrame::camera(const std::vector<PlacedFrame>& others) const {
    if (sure()) return camera_;
    const UnitPlane& plane = tiles_->plane();
    // It counts as two, since it does not share its noise with any other road.
    std::vector<Motion> roads(2, plane.from_pixels(camera_));
    for (const PlacedFrame& other : others) {
        if (&other == this || other.sure() || roads.size() >= kMostRoads) continue;
        if (const std::optional<Motion> road = by_way_of(other)) roads.push_back(*road);
    }
    // Roads that lead far from where the others do are wrong. But when many people pass, all roads between other frames
    // may go along with them.
    const Motion& middle = crowded_ ? roads[0] : middle_road(roads, plane);
    return enlarged(plane.to_pixels(mean_road(roads, plane, middle, kAstray * error_)), times_);
}

std::optional<Motion> PlacedFrame::by_way_of(const PlacedFrame& other) const {
    const cv::Matx33d there = matrix_of(other.camera_);
    const auto on = other.tiles_->refine(tiles_->pictures(), {map_of(matrix_of(camera_) * there.inv()), {}});
    if (!on) return std::nullopt;
    return tiles_->plane().from_pixels(map_of(matrix_of(on->camera) * there));
}

} // namespace nyxe::registration
