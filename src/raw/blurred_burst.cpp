/*
 * Merges a burst patch by patch, in two stages. The constructor measures noise and blur on a
 * selection of patches from all parts; merge() then applies these findings, without changing them,
 * to every patch of one part. Patches overlap by half, so merge() adds them up and finally evens
 * out the border, where fewer of them meet. Positions count cells of 2 x 2 samples, hence the many
 * factors of 2.
 */
#include "raw/blurred_burst.h"

#include <algorithm>
#include <cmath>

#include "base/parallel.h"
#include "raw/burst_findings.h"

namespace nyxe::raw {

namespace {

constexpr int kStep = kWaves / 2;

// Of the patches, which overlap by half.
cv::Size count_patches(const BurstPart& part) {
    // A patch takes two steps, so 10 steps hold 9 patches. A remainder of less than a step at the
    // right or bottom is not merged.
    return {part.frames[0].width() / 2 / kStep - 1, part.frames[0].height() / 2 / kStep - 1};
}

void load(const BurstPart& part, const cv::Point& corner, PatchStack& patch) {
    for (std::size_t i = 0; i < patch.size(); ++i) {
        const BurstPart::Motion motion = i > 0 && part.motion ? part.motion(i, corner) : BurstPart::Motion();
        // Whole cells move the place that is read, so each sample keeps its colour. The rest is a
        // shift within the patch, made once all four colours are in.
        const cv::Point at = 2 * (corner + motion.cells);
        for (int colour = 0; colour < 4; ++colour)
            patch.load(i, static_cast<std::size_t>(colour), [&](int x, int y) {
                return part.frames[i].row(at.y + 2 * y + colour / 2)[at.x + 2 * x + colour % 2];
            });
        if (motion.rest != cv::Point2f()) patch.shift(i, motion.rest.x, motion.rest.y);
    }
}

// How much the patches of one direction count together, by cell: at the border no other one helps.
float counted(int cell, int cells) {
    // Within half a patch of either border a single patch covers the cell in this direction, so
    // the sum there is just that patch's share.
    const int inside = std::min(cell, cells - 1 - cell);
    return inside < kStep ? patch_shares()[static_cast<std::size_t>(inside)] : 1;
}

} // namespace

BlurredBurst::BlurredBurst(const std::vector<BurstPart>& parts, cv::Size cells, const MergeCare& care)
    : care_(care), noise_(cells.width, cells.height) {
    constexpr double kEnough = 1024; // patches
    int patches = 0;
    for (const BurstPart& part : parts) patches += count_patches(part).area();
    // 4096 patches give sqrt(4) = 2, so every second one in each direction is looked at, about
    // 1024 in all.
    const int step = kStep * std::max(static_cast<int>(std::ceil(std::sqrt(patches / kEnough))), 1);
    if (parts.empty()) return;
    std::vector<cv::Point> places;
    std::vector<const BurstPart*> part_of;
    for (const BurstPart& part : parts) {
        const cv::Size size = count_patches(part) * kStep;
        for (int y = 0; y < size.height; y += step)
            for (int x = 0; x < size.width; x += step) {
                // Places are cells of the whole picture, as the noise is learnt by them; load()
                // counts from the part's corner and gets the difference.
                places.push_back(part.corner + cv::Point(x, y));
                part_of.push_back(&part);
            }
    }
    const BurstFindings found =
        look_at_patches(places, cells, parts[0].frames.size(), [&](std::size_t i, PatchStack& patch) {
            load(*part_of[i], places[i] - part_of[i]->corner, patch);
            return true;
        });
    noise_ = found.noise;
    blur_ = BurstBlur(found.blur, care.detail);
}

BlurredBurst::Merged BlurredBurst::merge(const BurstPart& part) const {
    const cv::Size count = count_patches(part);
    const int width = 2 * kStep * (count.width + 1), height = 2 * kStep * (count.height + 1);
    Merged merged = {cv::Mat::zeros(height, width, CV_32FC1),
                     cv::Mat::zeros(count.height + 1, count.width + 1, CV_32FC1)};
    const auto merge_row = [&](int row) {
        PatchStack patch(part.frames.size());
        std::array<Waves, 4> samples;
        for (int col = 0; col < count.width; ++col) {
            const cv::Point corner = kStep * cv::Point(col, row);
            load(part, corner, patch);
            const ColourValues variances = noise_.at(part.corner.x + corner.x, part.corner.y + corner.y, patch);
            // A patch covers 2 x 2 quarters and an inner quarter lies in four patches, so a fourth
            // of each adds up to their mean.
            merged.noise({col, row, 2, 2}) += merge_patch(patch, blur_, variances, care_, samples) / 4;
            for (int y = 0; y < 2 * kWaves; ++y) {
                float* to = merged.samples.ptr<float>(2 * corner.y + y) + 2 * corner.x;
                // Puts the four colours back into the Bayer pattern: y = 5 takes row 2 of colours
                // 2 and 3.
                const auto &even = samples[y % 2 * 2].values[y / 2], &odd = samples[y % 2 * 2 + 1].values[y / 2];
                for (int x = 0; x < kWaves; ++x) {
                    to[2 * x] += even[x];
                    to[2 * x + 1] += odd[x];
                }
            }
        }
    };
    // Patches of every other row never overlap, so that the sums do not depend on which thread comes first.
    constexpr int kForThread = 64; // patches
    // Of 5 rows of patches, the first round merges 0, 2 and 4, the second one 1 and 3.
    for (int parity = 0; parity < 2; ++parity)
        parallel_ranges((count.height + 1 - parity) / 2, kForThread / count.width + 1, [&](int begin, int end) {
            for (int i = begin; i < end; ++i) merge_row(2 * i + parity);
        });
    // Has to wait for both rounds, since it divides the finished sums.
    parallel_rows(height, width, [&](int y) {
        float* row = merged.samples.ptr<float>(y);
        const float down = counted(y / 2, height / 2);
        for (int x = 0; x < width; ++x) row[x] /= down * counted(x / 2, width / 2);
    });
    return merged;
}

} // namespace nyxe::raw
