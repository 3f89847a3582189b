// Where the frames of a burst lie on each other.
#pragma once

#include <memory>
#include <vector>

#include "base/view.h"
#include "registration/tile_registration.h"
#include "vanto/frame_noise.h"

namespace nyxe::vanto {

struct Burst {
    std::vector<View<const std::uint16_t>> frames; // RAW frames of one exposure and one size
    int reference = 0;
    RawLayout layout;
    FrameNoise noise;
};

// From the cells of the reference to those of each frame.
using Motions = std::vector<registration::PictureMotion>;

// Aligns the frames of a burst to its reference, one after another or several at once. They tell together what
// stands still.
class BurstAlignment {
public:
    // Looks at the reference alone.
    explicit BurstAlignment(const Burst& burst);
    ~BurstAlignment();

    Motions align(std::size_t first, std::size_t count);

private:
    struct Reference;

    const Burst& burst_;
    std::unique_ptr<const Reference> reference_;
    registration::CameraWays ways_;
};

} // namespace nyxe::vanto
