#include <algorithm>
#include <cmath>

#include <opencv2/imgproc.hpp>

#include "base/parallel.h"
#include "simulator/scene.h"

namespace nyxe::sim {
namespace {

// A photo's white was a lamp, a window or the sun: from here on its light rises steeply again, to kBrightest.
constexpr float kShoulder = 0.8f;
constexpr float kBrightest = 12;
constexpr float kExposure = 0.35f; // puts the photo's middle tones about 3 stops under the sensor's white

float linear_light(int code) {
    const float v = static_cast<float>(code) / 255;
    return v <= 0.04045f ? v / 12.92f : std::pow((v + 0.055f) / 1.055f, 2.4f);
}

// All colours of a pixel grow alike: a lamp that is nearly white in the photo has no strong colour.
cv::Vec3f bring_back_lamps(const cv::Vec3f& light) {
    const float gray = 0.2f * light[0] + 0.7f * light[1] + 0.1f * light[2];
    const float over = std::max(0.0f, (gray - kShoulder) / (1 - kShoulder));
    return light * (kExposure * (1 + (kBrightest - 1) * over * over * over));
}

// The largest part of the photo that has the frame's shape, at the size of the scene.
cv::Mat fill(const cv::Mat& photo, int width, int height) {
    const double scale = std::max(static_cast<double>(width) / photo.cols, static_cast<double>(height) / photo.rows);
    cv::Rect part(
        {0, 0}, cv::Size(std::min(photo.cols, cvRound(width / scale)), std::min(photo.rows, cvRound(height / scale))));
    part.x = (photo.cols - part.width) / 2;
    part.y = (photo.rows - part.height) / 2;
    cv::Mat filled;
    cv::resize(photo(part), filled, {width, height}, 0, 0, scale < 1 ? cv::INTER_AREA : cv::INTER_CUBIC);
    return filled;
}

} // namespace

Scene photo_scene(const cv::Mat& bgr, int width, int height) {
    CV_Assert(bgr.type() == CV_8UC3 && !bgr.empty());
    const cv::Mat photo = fill(bgr, width + 2 * Scene::kMargin, height + 2 * Scene::kMargin);
    float table[256];
    for (int code = 0; code < 256; ++code) table[code] = linear_light(code);
    Scene scene;
    scene.width = width;
    scene.height = height;
    for (cv::Mat& plane : scene.light) plane.create(photo.size(), CV_32FC1);
    parallel_rows(photo.rows, photo.cols, [&](int y) {
        const cv::Vec3b* from = photo.ptr<cv::Vec3b>(y);
        for (int x = 0; x < photo.cols; ++x) {
            const cv::Vec3f light = bring_back_lamps({table[from[x][2]], table[from[x][1]], table[from[x][0]]});
            for (int colour = 0; colour < 3; ++colour)
                scene.light[static_cast<std::size_t>(colour)].at<float>(y, x) = light[colour];
        }
    });
    return scene;
}

} // namespace nyxe::sim
