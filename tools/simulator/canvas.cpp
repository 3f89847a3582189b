/*
 * Draws shapes in float colours on a canvas with a margin on every side and hands it over as a
 * Scene. Positions and sizes are given in picture heights on both axes, so a drawing keeps its
 * proportions at any resolution. A shape is first drawn with smooth edges into a small 8-bit mask,
 * cut to the canvas, and then blended in by that mask. finish comes last, as it gives the canvas
 * away. The noise functions at the end depend on their arguments alone, so a texture can be
 * repeated.
 */
#include "simulator/canvas.h"

#include <algorithm>
#include <cmath>

#include <opencv2/imgproc.hpp>

#include "simulator/random.h"

namespace nyxe::sim {
namespace {

constexpr int kShift = 4; // OpenCV's sub-pixel places: sixteenths

// Leaves room for the smoothed edge: a span from 10 to 20 becomes one from 8 to 23, whose end is
// exclusive.
cv::Rect with_soft_edge(cv::Rect area) { return {area.x - 2, area.y - 2, area.width + 5, area.height + 5}; }

// Each light falls to a half at the distance `reach` and to a fifth at twice that. `sum` comes in
// as the ambient light.
Colour light_at(float u, float v, Colour sum, const std::vector<Light>& lights) {
    for (const Light& light : lights) {
        const float dx = u - light.at.x, dy = v - light.at.y;
        sum += light.colour * (1 / (1 + (dx * dx + dy * dy) / (light.reach * light.reach)));
    }
    return sum;
}

} // namespace

Canvas::Canvas(int width, int height)
    : width_(width), height_(height),
      canvas_(height + 2 * Scene::kMargin, width + 2 * Scene::kMargin, CV_32FC3, cv::Scalar::all(0)) {}

// Scales x by the height too. With a height of 1000, the point (0.5, 0.25) lies 500 pixels right
// of and 250 below the picture's corner, which itself lies one margin inside the canvas. `shift`
// gives finer units: 4 multiplies the result by 16.
cv::Point Canvas::pixel(cv::Point2f at, int shift) const {
    const auto scale = static_cast<float>(1 << shift), height = static_cast<float>(height_);
    return {static_cast<int>(std::lround((at.x * height + Scene::kMargin) * scale)),
            static_cast<int>(std::lround((at.y * height + Scene::kMargin) * scale))};
}

// The part outside the canvas is cut off, so the result may be empty. The right and bottom ends
// are exclusive.
cv::Rect Canvas::pixels(float left, float top, float right, float bottom) const {
    return cv::Rect(pixel({left, top}, 0), pixel({right, bottom}, 0)) & cv::Rect(0, 0, canvas_.cols, canvas_.rows);
}

// Does not clip: the mask, placed at `origin`, must lie wholly on the canvas, which paint and
// cover_of see to.
void Canvas::blend(const cv::Mat& mask, cv::Point origin, Colour colour, float cover) {
    parallel_rows(mask.rows, mask.cols, [&](int y) {
        const std::uint8_t* share = mask.ptr(y);
        cv::Vec3f* pixel = canvas_.ptr<cv::Vec3f>(origin.y + y) + origin.x;
        // Moves the pixel towards the colour by both shares: a mask value of 51 with a cover of
        // 0.5 goes a tenth of the way.
        for (int x = 0; x < mask.cols; ++x)
            if (share[x]) pixel[x] += (colour - pixel[x]) * (cover * static_cast<float>(share[x]) / 255);
    });
}

// `draw` fills its shape with 255 in a mask; `origin` is the mask's corner on the canvas.
template <class Draw> void Canvas::paint(cv::Rect area, Colour colour, float cover, Draw&& draw) {
    // The mask covers only what is on the canvas, so `draw` must subtract its origin; OpenCV cuts
    // off what then falls outside the mask.
    area = with_soft_edge(area) & cv::Rect(0, 0, canvas_.cols, canvas_.rows);
    if (area.empty()) return;
    cv::Mat mask(area.size(), CV_8UC1, cv::Scalar(0));
    draw(mask, area.tl());
    blend(mask, area.tl(), colour, cover);
}

// How far the shape covers each pixel, 255 for all of it.
cv::Mat Canvas::cover_of(const std::vector<cv::Point2f>& corners, cv::Point& origin) const {
    std::vector<cv::Point> coarse, fine;
    // Whole pixels are enough to find the area; the shape itself is drawn from the finer corners
    // below.
    for (const cv::Point2f corner : corners) coarse.push_back(pixel(corner, 0));
    const cv::Rect area = with_soft_edge(cv::boundingRect(coarse)) & cv::Rect(0, 0, canvas_.cols, canvas_.rows);
    origin = area.tl();
    // The origin is in whole pixels and the corners in sixteenths, so an origin of 100 is taken
    // off as 1600.
    for (const cv::Point2f corner : corners) fine.push_back(pixel(corner, kShift) - origin * (1 << kShift));
    cv::Mat mask(area.size(), CV_8UC1, cv::Scalar(0));
    // A polygon wholly off the canvas skips the drawing and returns an empty mask.
    if (!area.empty()) cv::fillPoly(mask, fine, cv::Scalar(255), cv::LINE_AA, kShift);
    return mask;
}

void Canvas::polygon(const std::vector<cv::Point2f>& corners, Colour colour, float cover) {
    cv::Point origin;
    const cv::Mat mask = cover_of(corners, origin);
    blend(mask, origin, colour, cover);
}

void Canvas::box(float left, float top, float right, float bottom, Colour colour, float cover) {
    polygon({{left, top}, {right, top}, {right, bottom}, {left, bottom}}, colour, cover);
}

void Canvas::ellipse(cv::Point2f centre, cv::Size2f radius, float degrees, Colour colour, float cover) {
    // The larger radius on both axes makes the area fit the ellipse at any angle.
    const float reach = std::max(radius.width, radius.height);
    const cv::Rect area(pixel(centre - cv::Point2f(reach, reach), 0), pixel(centre + cv::Point2f(reach, reach), 0));
    paint(area, colour, cover, [&](cv::Mat& mask, cv::Point origin) {
        const float scale = static_cast<float>(height_) * (1 << kShift);
        // Centre and radii are both in sixteenths: at a height of 1000, a radius of 0.05 is 800,
        // or 50 pixels.
        cv::ellipse(mask, pixel(centre, kShift) - origin * (1 << kShift),
                    cv::Size(cvRound(radius.width * scale), cvRound(radius.height * scale)), degrees, 0, 360,
                    cv::Scalar(255), cv::FILLED, cv::LINE_AA, kShift);
    });
}

void Canvas::line(cv::Point2f from, cv::Point2f to, float thickness, Colour colour, float cover) {
    // A thin line keeps at least one pixel: at a height of 480, a thickness of 0.001 would round
    // to 0, which OpenCV does not accept.
    const int width = std::max(1, cvRound(thickness * static_cast<float>(height_)));
    const cv::Point a = pixel(from, 0), b = pixel(to, 0);
    // Widened by the full line width on each side, which also keeps the area of a level or upright
    // line from being empty.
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
    // The height returned counts from the baseline upwards, and `below` holds what hangs under it,
    // so the area needs both.
    const cv::Size extent = cv::getTextSize(text, font, scale, stroke, &below);
    const cv::Point at = pixel(baseline, 0);
    paint({at.x - stroke, at.y - extent.height - stroke, extent.width + 2 * stroke, extent.height + below + 2 * stroke},
          colour, 1, [&](cv::Mat& mask, cv::Point origin) {
              // putText takes whole pixels only, so the baseline is rounded, unlike the corners of
              // the other shapes.
              cv::putText(mask, text, at - origin, font, scale, cv::Scalar(255), stroke, cv::LINE_AA);
          });
}

void Canvas::illuminate(Colour ambient, const std::vector<Light>& lights) {
    // The bounds reach one picture height past each side of the picture, into the margin.
    shade(-1, -1, aspect() + 1, 2, [&](float u, float v, int, int) { return light_at(u, v, ambient, lights); });
}

// The reciprocal of what illuminate uses: for the same lights, a light of 0.25 gives 4, and the
// two multiply to 1. The light must be above 0 in each channel.
void Canvas::keep_from(Colour ambient, const std::vector<Light>& lights) {
    shade(-1, -1, aspect() + 1, 2, [&](float u, float v, int, int) {
        const Colour light = light_at(u, v, ambient, lights);
        return Colour(1 / light[0], 1 / light[1], 1 / light[2]);
    });
}

Scene Canvas::finish(float glow) {
    if (glow > 0) {
        // The wide halo is smooth, so an eighth of the size does for it.
        cv::Mat small, halo;
        cv::resize(canvas_, small, {}, 0.125, 0.125, cv::INTER_AREA);
        // Halo and wide blur both start from the sharp small copy, so this must run before the
        // next line overwrites it. At a height of 1000 the two spreads are 1.5 and 6.25 small
        // pixels, or 12 and 50 full ones.
        cv::GaussianBlur(small, halo, {}, height_ / 8 * 0.012);
        cv::GaussianBlur(small, small, {}, height_ / 8 * 0.05);
        halo = halo * 0.6 + small * 0.4;
        cv::resize(halo, halo, canvas_.size(), 0, 0, cv::INTER_LINEAR);
        // The halo's two parts weigh 0.6 and 0.4, so `glow` alone sets how much light is added.
        cv::scaleAdd(halo, glow, canvas_, canvas_);
    }
    // Applies without glow as well and takes the hardness off the drawn edges.
    cv::GaussianBlur(canvas_, canvas_, {5, 5}, 0.55);
    Scene scene;
    scene.width = width_;
    scene.height = height_;
    // The planes keep the margin, while width and height give the picture without it.
    cv::split(canvas_, scene.light.data());
    canvas_.release();
    return scene;
}

// Gives each corner of a grid of `cell` pixels a value that depends only on its place and the
// seed, and blends the four around the point. With a cell of 4, x = 5 lies a quarter into column
// 1. `cell` must not be 0.
float value_noise(float x, float y, float cell, std::uint32_t seed) {
    const float u = x / cell, v = y / cell, fu = std::floor(u), fv = std::floor(v);
    const auto corner = [&](int dx, int dy) {
        // The step through int keeps places left of 0 defined; a negative float must not be
        // converted straight to an unsigned type.
        const auto column = static_cast<std::uint32_t>(static_cast<int>(fu) + dx);
        const auto row = static_cast<std::uint32_t>(static_cast<int>(fv) + dy);
        // Row and column fill the 64 bits, and the seed is mixed into the top 16. Only its low 16
        // bits count, so 1 and 65537 give the same noise.
        return uniform((std::uint64_t{row} << 32 | column) ^ (std::uint64_t{seed} << 48));
    };
    // Flat at 0 and at 1, so no crease shows where two cells meet; a quarter of the way becomes
    // about 0.16.
    const auto ease = [](float t) { return t * t * (3 - 2 * t); };
    const float s = ease(u - fu), t = ease(v - fv);
    const float above = corner(0, 0) + s * (corner(1, 0) - corner(0, 0));
    const float below = corner(0, 1) + s * (corner(1, 1) - corner(0, 1));
    return above + t * (below - above);
}

float grain(int x, int y, float depth, std::uint32_t seed) {
    const auto u = static_cast<float>(x), v = static_cast<float>(y);
    // The weights add up to 1, so the sum keeps the range of the noise. Each layer has a seed of
    // its own, so that their grids do not repeat each other.
    const float octaves = 0.6f * value_noise(u, v, 1.6f, seed) + 0.25f * value_noise(u, v, 4.5f, seed + 1) +
                          0.15f * value_noise(u, v, 12, seed + 2);
    // Centres the factor on 1: with a depth of 0.1, a sum of 0.75 gives 1.05.
    return 1 + depth * (2 * octaves - 1);
}

} // namespace nyxe::sim
