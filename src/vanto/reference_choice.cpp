#include <algorithm>

#include "base/frame_image.h"
#include "raw/sharpness.h"
#include "vanto/vanto.h"

namespace nyxe {

int SelectReferenceFrame(const std::vector<OvlxImage>& frames, int candidates, const VANTOrawInfo& info) {
    const int count = std::min(candidates, static_cast<int>(frames.size()));
    if (count < 2) return 0;
    std::vector<GreenSamples> greens;
    for (int i = 0; i < count; ++i) {
        _tag_RAWImage frame = as_frame(frames[static_cast<std::size_t>(i)]);
        std::copy(info.u32BlackLevel.begin(), info.u32BlackLevel.end(), std::begin(frame.black_level));
        greens.push_back(greens_of(frame));
    }
    const std::vector<Sharpness> sharpness =
        compare_sharpness(greens, {0, 0, frames[0].width / 2, frames[0].height / 2});
    const auto sharpest = std::max_element(sharpness.begin(), sharpness.end(),
                                           [](const auto& a, const auto& b) { return a.contrast < b.contrast; });
    return static_cast<int>(sharpest - sharpness.begin());
}

} // namespace nyxe
