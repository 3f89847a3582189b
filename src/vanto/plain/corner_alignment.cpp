/*
 * Finds camera motion by shrinking the frames to small 8-bit pictures, bringing each to the
 * reference's brightness through a lookup table and giving them to the corner finder in one batch.
 * The reference's small picture is made once, in the constructor, and align only reads it. The
 * members are set up in the order the header declares them: small_picture needs burst_, light_ and
 * scale_, and corners_ needs the finished reference_.
 */
#include "vanto/plain/corner_alignment.h"

#include <algorithm>
#include <vector>

#include "base/levels.h"
#include "registration/camera_motion.h"

namespace nyxe::vanto::plain {

namespace {

// The levels that 0, 10, 20 ... 100 percent of the pixels stay at or below, each at least one more than the last.
std::array<int, 11> tenths(const Histogram& histogram, int pixels) {
    std::array<int, 11> levels{};
    // levels[0] stays 0. The later ones step on before they look, so they grow even where the
    // count is already reached; at 255 they stop, and the rest repeat 255.
    int level = 0, below = histogram[0];
    for (std::size_t k = 1; k < levels.size(); ++k) {
        const auto wanted = static_cast<std::int64_t>(pixels) * static_cast<std::int64_t>(k) / 10;
        do {
            if (level == 255) break;
            below += histogram[static_cast<std::size_t>(++level)];
        } while (below < wanted);
        levels[k] = level;
    }
    return levels;
}

} // namespace

// A tenth of the picture maps in a straight line onto the same tenth of the reference: where 20 to
// 30 answers to 40 to 60, level 25 becomes 40 + 5 * 20 / 10 = 50. An empty piece at 255 sets
// nothing, so its zero width is not divided by. The two ends may then be drawn anew.
std::array<std::uint8_t, 256> BuildHistogramMatchLut(const Histogram& picture, const Histogram& reference, int pixels) {
    const std::array<int, 11> from = tenths(picture, pixels), to = tenths(reference, pixels);
    std::array<std::uint8_t, 256> lut;
    const auto set = [&](int begin, int end, const auto& value) {
        for (int v = begin; v < end; ++v)
            lut[static_cast<std::size_t>(v)] = static_cast<std::uint8_t>(std::clamp(value(v), 0, 255));
    };
    const auto wide = [&](std::size_t k) { return from[k + 1] - from[k]; };
    const auto high = [&](std::size_t k) { return to[k + 1] - to[k]; };
    for (std::size_t k = 0; k < 10; ++k)
        set(from[k], from[k + 1], [&](int v) { return to[k] + (v - from[k]) * high(k) / wide(k); });
    set(from[10], 256, [&](int) { return to[10]; });
    // The mean slope of the pieces that meet at a level leads on from there.
    const auto lead_on = [&](std::size_t k, int v) {
        // Slopes of 10 over 5 and 10 over 10 give 150 / 100 = 1.5, their mean, without leaving
        // integers.
        const int slope = high(k - 1) * wide(k) + high(k) * wide(k - 1);
        const int unit = 2 * wide(k - 1) * wide(k);
        return unit == 0     ? to[k]
               : v < from[k] ? to[k] - (from[k] - v) * slope / unit
                             : to[k] + (v - from[k]) * slope / unit;
    };
    constexpr int kDark = 4; // levels below are too few to tell a slope
    if (to[1] > from[1] && wide(1) > 0) {
        if (from[2] >= kDark) {
            set(0, from[1], [&](int v) { return to[1] - (from[1] - v) * high(1) / wide(1); });
        } else {
            // Levels grow by at least one, so from[4] is at least 4 and the search ends at 3 or 4.
            std::size_t k = 3;
            while (k < 9 && from[k] < kDark) ++k;
            if (from[k] < kDark) k = 4;
            set(0, from[k], [&](int v) { return lead_on(k, v); });
        }
    }
    if (to[9] < from[9] && wide(9) > 0) set(from[9], from[10], [&](int v) { return lead_on(9, v); });
    return lut;
}

CornerAlignment::CornerAlignment(const Burst& burst, const RawLight& light)
    : burst_(burst), light_(light), scale_(burst.frames[0].width() * burst.frames[0].height() < 20'000'000 ? 4 : 8),
      reference_(small_picture(static_cast<std::size_t>(burst.reference))), corners_(reference_, CornerUser::kVanto) {}

cv::Mat CornerAlignment::small_picture(std::size_t frame) const {
    return scale_ == 4 ? DownscaleRawBy4(burst_.frames[frame], light_) : DownscaleRawBy8(burst_.frames[frame], light_);
}

Motions CornerAlignment::align(std::size_t first, std::size_t count) const {
    std::vector<cv::Mat> pictures;
    // The reference is left out, so a picture's index can differ from that of its motion.
    std::vector<std::size_t> places;
    const int pixels = reference_.rows * reference_.cols;
    const Histogram wanted = count_levels(reference_);
    for (std::size_t i = 0; i < count; ++i) {
        if (static_cast<int>(first + i) == burst_.reference) continue;
        cv::Mat picture = small_picture(first + i);
        auto lut = BuildHistogramMatchLut(count_levels(picture), wanted, pixels);
        // The Mat only wraps lut, which has to live until this call returns.
        cv::LUT(picture, cv::Mat(1, 256, CV_8UC1, lut.data()), picture);
        pictures.push_back(picture);
        places.push_back(i);
    }
    Motions motions(count);
    if (pictures.empty()) return motions;
    const std::vector<std::optional<Homography>> found = corners_.find(pictures);
    // A small pixel spans scale_ samples, so scale_ / 2 Bayer cells: 2 or 4. Frames without a
    // homography keep the default motion.
    for (std::size_t i = 0; i < found.size(); ++i)
        if (found[i]) motions[places[i]].camera = registration::enlarged(*found[i], scale_ / 2);
    return motions;
}

} // namespace nyxe::vanto::plain
