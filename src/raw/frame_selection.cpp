#include "raw/frame_selection.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>

#include "base/convert.h"
#include "base/log.h"
#include "base/parallel.h"
#include "base/spare_memory.h"
#include "raw/gradients.h"
#include "raw/sharpness.h"
#include "raw/thumbnail.h"

namespace nyxe {

namespace {

using PRAX_qv::logPrint;

constexpr int kSmallestFace = 90;       // pixels of the half-size image, on both sides
constexpr int kFaceLightTolerance = 11; // of 255, between the leader and the median
constexpr float kFaceLightShare = 0.1f; // of the average face's brightness
constexpr float kBlurThreshold = 0.1f;  // of the sharpest frame's contrast
constexpr float kCertain = 2;           // errors: less may be noise

bool by_gradients(FrameChoice choice) { return choice == FrameChoice::kByGradients; }

// Right and bottom are exclusive.
cv::Rect between(int left, int top, int right, int bottom) {
    return {left, top, std::max(right - left, 0), std::max(bottom - top, 0)};
}

cv::Size half_size(const _tag_RAWImage& frame) { return {frame.width / 2, frame.height / 2}; }

// The first face on an image of half the size.
cv::Rect face_region(cv::Size half, const faceInfo& faces) {
    const __tag_rect& face = faces.rects[0];
    return between(std::max(face.left / 2, 1), std::max(face.top / 2, 1), std::min(face.right / 2, half.width - 1),
                   std::min(face.bottom / 2, half.height - 1));
}

// The face, or the picture: a small face says too little about sharpness.
cv::Rect region_to_judge(cv::Size half, const faceInfo& faces, const cv::Rect& picture) {
    const cv::Rect face = faces.face_cnt > 0 ? face_region(half, faces) : cv::Rect();
    return std::min(face.width, face.height) > kSmallestFace ? face : picture;
}

// Of the first `count` frames.
std::vector<Sharpness> compare(const std::vector<_tag_RAWImage>& frames, std::size_t count, const faceInfo& faces) {
    const cv::Size half = half_size(frames[0]);
    std::vector<GreenSamples> greens;
    for (std::size_t i = 0; i < count; ++i) greens.push_back(greens_of(frames[i]));
    return compare_sharpness(greens, region_to_judge(half, faces, cv::Rect({}, half)));
}

// The same by gradients. `region` is their part of the half-size images.
std::vector<Sharpness> compare_gradients(const std::vector<cv::Mat>& grays, std::size_t count, const cv::Rect& region) {
    std::vector<Sharpness> found(count);
    parallel_each(static_cast<int>(count), [&](int i) {
        const auto frame = static_cast<std::size_t>(i);
        found[frame].contrast = static_cast<float>(roi_sharpness(grays[frame], region));
    });
    return found;
}

float mean_light(const cv::Mat& gray, const cv::Rect& region) {
    return region.empty() ? 0.0f : static_cast<float>(cv::mean(gray(region))[0]);
}

std::vector<cv::Mat> half_size_images(const std::vector<_tag_RAWImage>& frames) {
    std::vector<cv::Mat> grays(frames.size(), spare_mat());
    for (std::size_t i = 0; i < frames.size(); ++i) RAWImage_G_downsample(frames[i], grays[i]);
    return grays;
}

// The sharpest candidate; the first one has a small advantage.
int sharpest_candidate(const std::vector<Sharpness>& candidates, float unit) {
    constexpr float kAdvantage = 1.02f;
    std::vector<int> scores;
    for (const Sharpness& own : candidates)
        scores.push_back(truncate<int>(unit * (scores.empty() ? kAdvantage : 1.0f) * own.contrast));
    for (std::size_t i = 0; i < scores.size(); ++i)
        logPrint(PRAX_qv::kInfo, "select_range frames=%d,topVar=%d", static_cast<int>(i), scores[i]);
    const auto best = std::max_element(scores.begin(), scores.end());
    if (best == scores.end() || *best < 1) {
        QV_REPORT_ERROR("Bad data pointer", "input array may be empty!");
        return 0;
    }
    return static_cast<int>(best - scores.begin());
}

// The choice, or the candidate whose face has the median brightness when the choice departs from that.
int check_face_light(int choice, const std::vector<cv::Mat>& grays, int candidates, const faceInfo& faces) {
    std::vector<int> light;
    for (int i = 0; i < candidates; ++i) {
        const cv::Mat& gray = grays[static_cast<std::size_t>(i)];
        light.push_back(static_cast<int>(mean_light(gray, face_region(gray.size(), faces))));
    }
    std::vector<int> sorted = light;
    std::sort(sorted.begin(), sorted.end());
    const int median = sorted[static_cast<std::size_t>((candidates + 1) / 2 - 1)];
    if (std::abs(light[static_cast<std::size_t>(choice)] - median) < kFaceLightTolerance) return choice;
    return static_cast<int>(std::find(light.begin(), light.end(), median) - light.begin());
}

// Moves frames that are not as bright as the first one behind the others and returns how many are.
int keep_equally_bright(std::vector<_tag_RAWImage>& frames, std::vector<cv::Mat>& grays, int tolerance) {
    std::vector<int> light;
    for (const cv::Mat& gray : grays) light.push_back(calcImg_Lum(gray));
    std::size_t count = frames.size();
    for (std::size_t i = 1; i < count;) {
        if (std::abs(light[i] - light[0]) < tolerance) {
            ++i;
            continue;
        }
        --count;
        std::swap(frames[i], frames[count]);
        std::swap(light[i], light[count]);
    }
    return static_cast<int>(std::max<std::size_t>(count, 1));
}

// What select_frames_1 knows of a frame.
struct Quality {
    Sharpness sharpness;
    float face_light = 0;
    float face_departs = 0; // from the others' light, as a share of it

    bool odd_face() const { return face_departs > kFaceLightShare; }
};

std::vector<Quality> measure(const std::vector<_tag_RAWImage>& frames, const faceInfo& faces, FrameChoice choice) {
    const cv::Size half = half_size(frames[0]);
    const bool has_face = faces.face_cnt > 0;
    std::vector<cv::Mat> grays;
    if (has_face || by_gradients(choice)) grays = half_size_images(frames);
    const std::vector<Sharpness> all =
        by_gradients(choice)
            ? compare_gradients(grays, grays.size(), has_face ? face_region(half, faces) : central_region(half))
            : compare(frames, frames.size(), faces);
    std::vector<Quality> qualities(frames.size());
    for (std::size_t i = 0; i < frames.size(); ++i) qualities[i].sharpness = all[i];
    if (!has_face) return qualities;
    float mean = 0;
    for (std::size_t i = 0; i < frames.size(); ++i)
        qualities[i].face_light = mean_light(grays[i], face_region(half, faces));
    for (const Quality& quality : qualities) mean += quality.face_light / static_cast<float>(qualities.size());
    if (mean > 0)
        for (Quality& quality : qualities) quality.face_departs = std::fabs(quality.face_light - mean) / mean;
    return qualities;
}

// The sharpest frame from `begin` to `end` whose face is lit like the others, or `fallback`.
std::size_t sharpest(const std::vector<Quality>& qualities, std::size_t begin, std::size_t end, std::size_t fallback) {
    float best = 0;
    for (std::size_t i = begin; i < end; ++i) {
        if (qualities[i].odd_face() || qualities[i].sharpness.contrast <= best) continue;
        best = qualities[i].sharpness.contrast;
        fallback = i;
    }
    return fallback;
}

// Reports blurred frames. The merges know how to use them: a copy of another frame in their place, which they get when
// told so, brings its noise a second time. A face lit differently would spoil the merged one in any case.
void check_others(std::vector<_tag_RAWImage>& frames, const std::vector<Quality>& qualities, int budget,
                  bool replace_blurred) {
    const std::size_t source = sharpest(qualities, 1, frames.size(), 0);
    const Sharpness best = qualities[source].sharpness;
    const int count = static_cast<int>(frames.size());
    for (int i = 1; i < count; ++i) {
        const Quality& quality = qualities[static_cast<std::size_t>(i)];
        const Sharpness& own = quality.sharpness;
        const float lost = std::max(best.contrast - own.contrast - kCertain * std::hypot(best.error, own.error), 0.0f);
        const float blur = lost > 0 ? lost / best.contrast : 0.0f;
        logPrint(PRAX_qv::kDebug, "input[%d/%d] blurvalue:%f", i, count, blur);
        logPrint(PRAX_qv::kDebug, "input[%d/%d] facelum:%f facelumException:%d", i, count, quality.face_departs,
                 quality.odd_face());
        if (blur <= kBlurThreshold && !quality.odd_face()) continue;
        logPrint(PRAX_qv::kWarning, "input[%d/%d] frame has been checked blurred,blurvalue:%f > blurthreshold:%f", i,
                 count, blur, kBlurThreshold);
        if (budget <= 0 || !(quality.odd_face() || replace_blurred)) continue;
        if (quality.odd_face())
            logPrint(PRAX_qv::kWarning, "input[%d/%d] frame has been checked facelumException", i, count);
        copy_plane(frames[source].view(), frames[static_cast<std::size_t>(i)].view());
        --budget;
    }
}

} // namespace

int select_frames_in(std::vector<_tag_RAWImage>& frames, int candidates, const DSKMG_Param& param, FrameChoice method) {
    logPrint(PRAX_qv::kInfo, "function %s in", __func__);
    for (std::size_t i = 0; i < frames.size(); ++i)
        logPrint(PRAX_qv::kInfo, "select_range frames=%d,gain=%d", static_cast<int>(i),
                 round_half_away<int>(frames[i].ispGain));
    std::vector<cv::Mat> grays = half_size_images(frames);
    const faceInfo& faces = param.faceInfo;
    const cv::Size half = half_size(frames[0]);
    const auto judged = static_cast<std::size_t>(candidates);
    int choice = by_gradients(method)
                     ? sharpest_candidate(
                           compare_gradients(grays, judged, region_to_judge(half, faces, central_region(half))), 1)
                     : sharpest_candidate(compare(frames, judged, faces), 10000);
    if (faces.face_cnt > 0 && candidates > 0) choice = check_face_light(choice, grays, candidates, faces);
    constexpr int kChosenByCaller = 6; // the camera state in which the caller names the frame
    const int wanted = param.ref_idx - 2;
    if (param.camerastate == kChosenByCaller && wanted >= 0 && wanted < static_cast<int>(frames.size()))
        choice = wanted;
    std::swap(frames[0], frames[static_cast<std::size_t>(choice)]);
    std::swap(grays[0], grays[static_cast<std::size_t>(choice)]);
    const int count = keep_equally_bright(frames, grays, faces.face_cnt > 0 ? 2 : 5);
    logPrint(PRAX_qv::kInfo, "function %s out", __func__);
    return count;
}

int select_frames_1(std::vector<_tag_RAWImage>& frames, int candidates, int keep, const faceInfo& faces,
                    FrameChoice method) {
    std::vector<Quality> qualities = measure(frames, faces, method);
    const std::size_t reference = sharpest(qualities, 0, static_cast<std::size_t>(candidates), 0);
    std::swap(frames[0], frames[reference]);
    std::swap(qualities[0], qualities[reference]);
    check_others(frames, qualities, static_cast<int>(frames.size()) - keep, by_gradients(method));
    return static_cast<int>(reference);
}

} // namespace nyxe
