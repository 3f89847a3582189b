// In the dark, noise hides much of where a frame lies on the reference. By way of another frame of the burst there is a
// second road from one to the other, on which other noise leads astray: the mean of several is more exact than any.
#pragma once

#include <optional>
#include <vector>

#include "registration/tile_registration.h"

namespace nyxe::registration {

class PlacedFrame {
public:
    PlacedFrame() = default; // the reference itself
    PlacedFrame(const NoisePyramid& frame, const TileRegistration::Found& found);

    bool sure() const { return !tiles_; }

    // The camera's motion since the reference. A frame that is not sure takes the roads by way of the others that are
    // not sure either. It may be among them itself.
    Homography camera(const std::vector<PlacedFrame>& others) const;

private:
    std::optional<Motion> by_way_of(const PlacedFrame& other) const;

    Homography camera_ = kIdentity;
    int times_ = 1;    // that the frame is larger than what is kept of it
    double error_ = 0; // that is typical of the direct road, in pixels of what is kept
    bool crowded_ = false;
    std::optional<TileRegistration> tiles_;
};

} // namespace nyxe::registration
