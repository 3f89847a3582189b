/*
 * Multiplies each sample by the gain at its place, enlarging the map one row at a time so that it
 * never exists at full size.
 */
#include "nyxa/tone/gain_map.h"

#include <algorithm>
#include <cstdint>
#include <vector>

#include "base/enlarged_rows.h"
#include "base/parallel.h"

namespace nyxe {

void apply_gain_map(cv::Mat& frame, const cv::Mat& gains, float white) {
    const EnlargedPlane<float> plane(gains, frame.cols, frame.rows);
    parallel_ranges(frame.rows, 32, [&](int begin, int end) {
        // Each range has its own buffers, since ranges may run at once.
        std::vector<float> scratch;
        std::vector<float> gain(static_cast<std::size_t>(frame.cols));
        for (int y = begin; y < end; ++y) {
            plane.row(y, scratch, gain.data());
            auto* row = frame.ptr<std::uint16_t>(y);
            // Limited before the cast, as a large product would not fit 16 bits.
            for (int x = 0; x < frame.cols; ++x)
                row[x] = static_cast<std::uint16_t>(
                    static_cast<int>(std::min(static_cast<float>(row[x]) * gain[static_cast<std::size_t>(x)], white)));
        }
    });
}

} // namespace nyxe
