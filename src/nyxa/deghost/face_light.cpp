/*
 * Compares the first face with its surroundings on the gray thumbnail and derives a gain from it.
 * The face is scaled and clipped to the thumbnail first; without a face, or with one outside the
 * picture, the defaults of FaceLight are returned. Otherwise the ratio of the two means sets the
 * gain, which a dark face can raise further.
 */
#include "nyxa/deghost/face_light.h"

#include <algorithm>
#include <cmath>

#include "base/log.h"
#include "nyxa/align/align_exposures.h"

namespace nyxe {

namespace {

// The face in thumbnail pixels, inside the thumbnail.
cv::Rect face_box(const __tag_rect& face, cv::Size size) {
    const cv::Point corner(face.left / kThumbnailScale, face.top / kThumbnailScale);
    const cv::Point end(face.right / kThumbnailScale, face.bottom / kThumbnailScale);
    return cv::Rect(corner, end) & cv::Rect({0, 0}, size);
}

// As much again on every side, but not where the body is.
cv::Rect surroundings(const cv::Rect& face, int rotation, cv::Size size) {
    // The box still contains the face. One of 40 x 40 at (100, 100) with rotation 0 gives x from
    // 60 to 180 and y from 60 to 140, as the side below is cut off.
    int left = std::max(face.x - face.width, 0);
    int top = std::max(face.y - face.height, 0);
    int right = std::min(face.br().x + face.width, size.width - 1);
    int bottom = std::min(face.br().y + face.height, size.height - 1);
    switch (rotation) {
    case 0: bottom = face.br().y; break;
    case 90: right = face.br().x; break;
    case 180: top = face.y; break;
    case 270: left = face.x; break;
    default: break;
    }
    return {cv::Point(left, top), cv::Point(right, bottom)};
}

float mean_light(const cv::Mat& image, const cv::Rect& box) {
    // The added 1 keeps an empty box from dividing by zero.
    return static_cast<float>(cv::sum(image(box))[0] / (box.area() + 1));
}

float bright_portrait_share(const cv::Mat& reference, const cv::Mat& portrait) {
    if (portrait.empty()) return 0;
    const cv::Mat person = portrait >= 251;
    const int pixels = cv::countNonZero(person);
    return pixels > 0 ? static_cast<float>(cv::countNonZero(person & (reference >= 193))) / static_cast<float>(pixels)
                      : 0.0f;
}

} // namespace

FaceLight calc_face_adrcgain(const cv::Mat& reference, const faceInfo& faces, const cv::Mat& portrait) {
    FaceLight light;
    if (faces.face_cnt <= 0) return light;
    const cv::Rect face = face_box(faces.rects[0], reference.size());
    if (face.empty()) return light;

    const float around = mean_light(reference, surroundings(face, faces.rotation[0], reference.size()));
    const cv::Mat skin = (reference(face) >= 9) & (reference(face) <= 234);
    // If no pixel lies within 9..234, the mean is 0 and is lifted to 1, since it divides 148
    // below.
    const float middle = std::max(static_cast<float>(cv::mean(reference(face), skin)[0]), 1.0f);
    const float ratio = around / std::max(mean_light(reference, face), 1.0f);
    light.gain = std::clamp(ratio, 1.0f, 1.5f);
    // A middle of 100 and a ratio of 1.1 give (1.1 + 1.48) / 2 = 1.29.
    if (middle < 138.0f && light.gain < 1.25f) light.gain = std::clamp((ratio + 148.0f / middle) * 0.5f, 1.0f, 1.35f);
    light.luminance = static_cast<int>(middle);
    light.bright_share = bright_portrait_share(reference, portrait);
    // A face of 128 x 96 in 512 x 384 covers a sixteenth, so its size is 0.25.
    light.size = std::sqrt(static_cast<float>(face.area()) / static_cast<float>(reference.total()));
    PRAX_qv::logPrint(PRAX_qv::kDebug, "face_drcgain=%f", static_cast<double>(light.gain));
    return light;
}

} // namespace nyxe
