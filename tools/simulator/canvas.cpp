#include "simulator/canvas.h"

#include <algorithm>
#include <cmath>

#include <opencv2/imgproc.hpp>

#include "simulator/random.h"

namespace nyxe::sim {
namespace {

constexpr int kShift = 4; // OpenCV's sub-pixel places: sixteenths

} // namespace

Canvas::Canvas(int width, int height)
    : width_(width), height_(height),
      canvas_(height + 2 * Scene::kMargin, width + 2 * Scene::kMargin, CV_32FC3, cv::Scalar::all(0)) {}

cv::Point Canvas::pixel(cv::Point2f at, int shift) const {
    const auto scale = static_cast<float>(1 << shift), height = static_cast<float>(height_);
    return {static_cast<int>(std::lround((at.x * height + Scene::kMargin) * scale)),
            static_cast<int>(std::lround((at.y * height + Scene::kMargin) * scale))};
}

cv::Rect Canvas::pixels(float left, float top, float right, float bottom) const {
    return cv::Rect(pixel({left, top}, 0), pixel({right, bottom}, 0)) & cv::Rect(0, 0, canvas_.cols, canvas_.rows);
}

// `draw` fills its shape with 255 in a mask; `origin` is the mask's corner on the canvas.
template <class Draw> void Canvas::paint(cv::Rect area, Colour colour, float cover, Draw&& draw) {
    area =
        cv::Rect(area.x - 2, area.y - 2, area.width + 5, area.height + 5) & cv::Rect(0, 0, canvas_.cols, canvas_.rows);
    if (area.empty()) return;
    cv::Mat mask(area.size(), CV_8UC1, cv::Scalar(0));
    draw(mask, area.tl());
    parallel_rows(area.height, area.width, [&](int y) {
        const std::uint8_t* share = mask.ptr(y);
        cv::Vec3f* pixel = canvas_.ptr<cv::Vec3f>(area.y + y) + area.x;
        for (int x = 0; x < area.width; ++x)
            if (share[x]) pixel[x] += (colour - pixel[x]) * (cover * static_cast<float>(share[x]) / 255);
    });
}

void Canvas::polygon(const std::vector<cv::Point2f>& corners, Colour colour, float cover) {
    std::vector<cv::Point> coarse, fine;
    for (const cv::Point2f corner : corners) {
        coarse.push_back(pixel(corner, 0));
        fine.push_back(pixel(corner, kShift));
    }
    paint(cv::boundingRect(coarse), colour, cover, [&](cv::Mat& mask, cv::Point origin) {
        for (cv::Point& corner : fine) corner -= origin * (1 << kShift);
        cv::fillPoly(mask, fine, cv::Scalar(255), cv::LINE_AA, kShift);
    });
}

void Canvas::box(float left, float top, float right, float bottom, Colour colour, float cover) {
    polygon({{left, top}, {right, top}, {right, bottom}, {left, bottom}}, colour, cover);
}

void Canvas::ellipse(cv::Point2f centre, cv::Size2f radius, float degrees, Colour colour, float cover) {
    const float reach = std::max(radius.width, radius.height);
    const cv::Rect area(pixel(centre - cv::Point2f(reach, reach), 0), pixel(centre + cv::Point2f(reach, reach), 0));
    paint(area, colour, cover, [&](cv::Mat& mask, cv::Point origin) {
        const float scale = static_cast<float>(height_) * (1 << kShift);
        cv::ellipse(mask, pixel(centre, kShift) - origin * (1 << kShift),
                    cv::Size(cvRound(radius.width * scale), cvRound(radius.height * scale)), degrees, 0, 360,
                    cv::Scalar(255), cv::FILLED, cv::LINE_AA, kShift);
    });
}

void Canvas::line(cv::Point2f from, cv::Point2f to, float thickness, Colour colour, float cover) {
    const int width = std::max(1, cvRound(thickness * static_cast<float>(height_)));
    const cv::Point a = pixel(from, 0), b = pixel(to, 0);
    const cv::Rect area(std::min(a.x, b.x) - width, std::min(a.y, b.y) - width, std::abs(a.x - b.x) + 2 * width + 1,
                        std::abs(a.y - b.y) + 2 * width + 1);
    paint(area, colour, cover, [&](cv::Mat& mask, cv::Point origin) {
        const cv::Point corner = origin * (1 << kShift);
        cv::line(mask, pixel(from, kShift) - corner, pixel(to, kShift) - corner, cv::Scalar(255), width, cv::LINE_AA,
                 kShift);
    });
}

void Canvas::text(const std::string& text, cv::Point2f baseline, float size, float thickness, Colour colour) {
    const int font = cv::FONT_HERSHEY_DUPLEX;
    const int stroke = std::max(1, cvRound(thickness * static_cast<float>(height_)));
    const double scale = size * static_cast<float>(height_) / 22; // its capitals are 22 pixels high at scale 1
    int below = 0;
    const cv::Size extent = cv::getTextSize(text, font, scale, stroke, &below);
    const cv::Point at = pixel(baseline, 0);
    paint({at.x - stroke, at.y - extent.height - stroke, extent.width + 2 * stroke, extent.height + below + 2 * stroke},
          colour, 1, [&](cv::Mat& mask, cv::Point origin) {
              cv::putText(mask, text, at - origin, font, scale, cv::Scalar(255), stroke, cv::LINE_AA);
          });
}

void Canvas::illuminate(Colour ambient, const std::vector<Light>& lights) {
    shade(-1, -1, aspect() + 1, 2, [&](float u, float v, int, int) {
        Colour sum = ambient;
        for (const Light& light : lights) {
            const float dx = u - light.at.x, dy = v - light.at.y;
            sum += light.colour * (1 / (1 + (dx * dx + dy * dy) / (light.reach * light.reach)));
        }
        return sum;
    });
}

Scene Canvas::finish(float glow) {
    if (glow > 0) {
        // The wide halo is smooth, so an eighth of the size does for it.
        cv::Mat small, halo;
        cv::resize(canvas_, small, {}, 0.125, 0.125, cv::INTER_AREA);
        cv::GaussianBlur(small, halo, {}, height_ / 8 * 0.012);
        cv::GaussianBlur(small, small, {}, height_ / 8 * 0.05);
        halo = halo * 0.6 + small * 0.4;
        cv::resize(halo, halo, canvas_.size(), 0, 0, cv::INTER_LINEAR);
        cv::scaleAdd(halo, glow, canvas_, canvas_);
    }
    cv::GaussianBlur(canvas_, canvas_, {5, 5}, 0.55);
    Scene scene;
    scene.width = width_;
    scene.height = height_;
    cv::split(canvas_, scene.light.data());
    canvas_.release();
    return scene;
}

float value_noise(float x, float y, float cell, std::uint32_t seed) {
    const float u = x / cell, v = y / cell, fu = std::floor(u), fv = std::floor(v);
    const auto corner = [&](int dx, int dy) {
        const auto column = static_cast<std::uint32_t>(static_cast<int>(fu) + dx);
        const auto row = static_cast<std::uint32_t>(static_cast<int>(fv) + dy);
        return uniform((std::uint64_t{row} << 32 | column) ^ (std::uint64_t{seed} << 48));
    };
    const auto ease = [](float t) { return t * t * (3 - 2 * t); };
    const float s = ease(u - fu), t = ease(v - fv);
    const float above = corner(0, 0) + s * (corner(1, 0) - corner(0, 0));
    const float below = corner(0, 1) + s * (corner(1, 1) - corner(0, 1));
    return above + t * (below - above);
}

} // namespace nyxe::sim
