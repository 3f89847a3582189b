#include "nyxa/blend/laplacian_blending.h"

#include <algorithm>
#include <functional>

#include <opencv2/imgproc.hpp>

#include "base/log.h"
#include "base/parallel.h"
#include "nyxa/blend/level_correction.h"
#include "nyxa/blend/pyramid_blend.h"

namespace nyxe {

namespace {

constexpr int kBaseSide = 16;                // pixels of the coarsest scale when it is given an offset
constexpr std::size_t kLeastCorrected = 101; // pixels; smaller levels stay as they are

// Brings a darkened face back. Called with the level's number, the fused level and the face mask of its size.
using KeepFaces = std::function<void(int level, cv::Mat& fused, const cv::Mat& faces)>;

// A mask of its own for each level from `first` on; the levels before stay empty.
std::vector<cv::Mat> mask_pyramid(const cv::Mat& finest, int first, int levels) {
    std::vector<cv::Mat> masks;
    cv::buildPyramid(finest, masks, levels - 1 - first, cv::BORDER_REFLECT_101);
    masks.insert(masks.begin(), static_cast<std::size_t>(first), cv::Mat());
    return masks;
}

std::vector<cv::Mat> face_masks(const PyramidBlend& pyramids, const cv::Mat& face_mask, int first) {
    const int levels = pyramids.levels();
    if (face_mask.empty() || first >= levels) return std::vector<cv::Mat>(static_cast<std::size_t>(levels));
    cv::Mat finest;
    cv::resize(face_mask, finest, pyramids.image(0, first).size(), 0, 0, cv::INTER_LINEAR);
    return mask_pyramid(finest, first, levels);
}

// Where the weight of the exposure before the last changes sharply along one of its edges.
std::vector<cv::Mat> transition_regions(const PyramidBlend& pyramids, int count, int first, int bits) {
    const int levels = pyramids.levels();
    if (first >= levels) return std::vector<cv::Mat>(static_cast<std::size_t>(levels));
    cv::Mat finest = calc_transition_region(pyramids.weight(count - 2, first), pyramids.image(count - 2, first), bits);
    cv::boxFilter(finest, finest, CV_8U, {5, 5}, {-1, -1}, true, cv::BORDER_REFLECT_101);
    return mask_pyramid(finest, first, levels);
}

// The detail of a transition is limited wholly or not at all.
cv::Mat marked(const cv::Mat& transition) {
    return transition.empty() ? cv::Mat() : cv::Mat(transition >= DetailLimit::kFull / 2);
}

void clamp_level(cv::Mat& level, int white) {
    parallel_rows(level.rows, level.cols, [&](int y) {
        auto* row = level.ptr<std::int16_t>(y);
        for (int x = 0; x < level.cols; ++x) row[x] = static_cast<std::int16_t>(std::clamp<int>(row[x], 0, white));
    });
}

cv::Mat rebuild(const PyramidBlend& pyramids, int count, const cv::Mat& face_mask, int bits, int first_corrected,
                const CompressionRules& rules, const KeepFaces& keep_faces, bool at_once,
                const cv::Mat& coarse_offset = {}) {
    const int white = (1 << bits) - 1;
    const std::vector<cv::Mat> faces = face_masks(pyramids, face_mask, first_corrected);
    std::vector<cv::Mat> transitions = transition_regions(pyramids, count, first_corrected - 1, bits);
    if (at_once) std::ranges::transform(transitions, transitions.begin(), marked);

    int gain = white; // of all levels compressed so far
    bool limit_detail = false;
    cv::Mat fused = pyramids.coarsest();
    if (!coarse_offset.empty()) fused += coarse_offset;
    for (int level = pyramids.levels() - 2; level >= 0; --level) {
        const auto index = static_cast<std::size_t>(level);
        fused = pyramids.refine(fused, level, {limit_detail ? transitions[index] : cv::Mat(), gain});
        limit_detail = level >= first_corrected && fused.total() >= kLeastCorrected;
        if (limit_detail) {
            const float fa = axb_adjustFusion(fused, faces[index], bits, level, rules);
            if (!faces[index].empty() && count == 4) keep_faces(level, fused, faces[index]);
            gain = static_cast<int>(fa * static_cast<float>(gain));
        }
        clamp_level(fused, white);
    }
    return fused;
}

// The coarsest scale spreads an offset over what lies around a light: the light misses it, and its surroundings glow.
// A part of that is put right; more of it would take the light from the shadows beside them.
void gather_offset(const std::vector<cv::Mat>& offsets, cv::Mat& fused, int white) {
    constexpr double kShare = 0.3;
    cv::Mat spread = offsets.back();
    for (std::size_t level = offsets.size() - 1; level-- > 0;) cv::pyrUp(spread, spread, offsets[level].size());
    fused += kShare * (offsets[0] - spread);
    clamp_level(fused, white);
}

// The darker the exposure, the more of it replaces the blend, which is noisier there and never brighter.
void keep_dark_areas(const cv::Mat& exposure, cv::Mat& fused, int bits) {
    constexpr int kDark = 32; // of 256
    parallel_rows(fused.rows, fused.cols, [&](int y) {
        const auto* source = exposure.ptr<std::int16_t>(y);
        auto* row = fused.ptr<std::int16_t>(y);
        for (int x = 0; x < fused.cols; ++x) {
            const int k = source[x] >> (bits - 8);
            if (k < kDark && source[x] > row[x])
                row[x] = static_cast<std::int16_t>(((kDark - k) * source[x] + k * row[x]) >> 5);
        }
    });
}

} // namespace

cv::Mat Laplacianblending(const std::vector<cv::Mat>& images, const std::vector<cv::Mat>& weights,
                          const cv::Mat& face_mask, int gray_bit, float face_strength, Method method) {
    PRAX_qv::logPrint(PRAX_qv::kInfo, "function %s in", __func__);
    constexpr int kFirstCorrected = 3;
    const CompressionRules rules = {face_mask.empty() ? 108 : 128, 3200, 1, 0.03f};
    const PyramidBlend pyramids(images, weights, gray_bit);
    const auto keep_faces = [&](int level, cv::Mat& fused, const cv::Mat& faces) {
        PRAX_qv::logPrint(PRAX_qv::kDebug, "level=%d", level);
        face_Keepnormal(pyramids.image(2, level), fused, pyramids.weight(2, level), faces, 1.1, 33,
                        [&](int weight, int mask) {
                            const auto k = static_cast<float>((weight * mask) >> (gray_bit + 1)) +
                                           std::min(face_strength * 100, 32.0f);
                            return std::min(static_cast<int>(k), 256);
                        });
    };
    const cv::Mat fused = rebuild(pyramids, static_cast<int>(images.size()), face_mask, gray_bit, kFirstCorrected,
                                  rules, keep_faces, method == Method::kPlain);
    PRAX_qv::logPrint(PRAX_qv::kInfo, "function %s out", __func__);
    return fused;
}

cv::Mat Laplacianblending_1(const std::vector<cv::Mat>& images, const std::vector<cv::Mat>& weights,
                            const cv::Mat& face_mask, int gray_bit, int centre, const cv::Mat& base_offset) {
    constexpr std::size_t kLargeFrame = 18000000;
    const int first_corrected = images.front().total() >= kLargeFrame && !face_mask.empty() ? 4 : 3;
    const CompressionRules rules = {centre, 20000, 0.05f, 0.04f};
    const PyramidBlend pyramids(images, weights, gray_bit, base_offset.empty() ? 1 : kBaseSide);
    const auto keep_faces = [&](int level, cv::Mat& fused, const cv::Mat& faces) {
        if (level < first_corrected + 4) return;
        face_Keepnormal(pyramids.image(2, level), fused, pyramids.weight(2, level), faces, 0.95, 2,
                        [&](int weight, int mask) { return (3 * (weight >> (gray_bit - 8)) + mask) >> 4; });
    };
    // Reduced as the images are: anything else would lie half a coarse pixel beside them.
    std::vector<cv::Mat> offsets(1);
    if (!base_offset.empty()) cv::buildPyramid(base_offset, offsets, pyramids.levels() - 1, cv::BORDER_REFLECT_101);
    cv::Mat fused = rebuild(pyramids, static_cast<int>(images.size()), face_mask, gray_bit, first_corrected, rules,
                            keep_faces, base_offset.empty(), offsets.back());
    if (!base_offset.empty()) gather_offset(offsets, fused, (1 << gray_bit) - 1);
    if (images.size() > 3) keep_dark_areas(images[3], fused, gray_bit);
    return fused;
}

} // namespace nyxe
