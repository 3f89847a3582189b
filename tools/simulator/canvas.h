// Draws scenes: first what surfaces reflect, then the light that falls on them, then what shines by itself.
#pragma once

#include <string>
#include <vector>

#include <opencv2/core.hpp>

#include "base/parallel.h"
#include "simulator/random.h"
#include "simulator/scene.h"

namespace nyxe::sim {

using Colour = cv::Vec3f; // R, G, B

struct Light {
    cv::Point2f at; // in frame heights, like all places on a canvas
    float reach;    // where its light has fallen to half
    Colour colour;
};

// Places and lengths are in frame heights, from the frame's top left corner.
class Canvas {
public:
    Canvas(int width, int height);

    float aspect() const { return static_cast<float>(width_) / static_cast<float>(height_); }

    void polygon(const std::vector<cv::Point2f>& corners, Colour colour, float cover = 1);
    void box(float left, float top, float right, float bottom, Colour colour, float cover = 1);
    void ellipse(cv::Point2f centre, cv::Size2f radius, float degrees, Colour colour, float cover = 1);
    void line(cv::Point2f from, cv::Point2f to, float thickness, Colour colour, float cover = 1);
    void text(const std::string& text, cv::Point2f baseline, float size, float thickness, Colour colour);

    // Multiplies what is there by colour(u, v, x, y), with the place in frame heights and in pixels.
    template <class Shade> void shade(float left, float top, float right, float bottom, Shade&& shade_at) {
        const cv::Rect area = pixels(left, top, right, bottom);
        parallel_rows(area.height, area.width, [&](int row) {
            const int y = area.y + row;
            for (int x = area.x; x < area.x + area.width; ++x) {
                const cv::Vec3f factor = shade_at(units(x), units(y), x, y);
                cv::Vec3f& pixel = canvas_.at<cv::Vec3f>(y, x);
                pixel = pixel.mul(factor);
            }
        });
    }

    // The same within a shape, for patterns of cloth.
    template <class Shade> void shade(const std::vector<cv::Point2f>& corners, Shade&& shade_at) {
        cv::Point origin;
        const cv::Mat cover = cover_of(corners, origin);
        parallel_rows(cover.rows, cover.cols, [&](int row) {
            const int y = origin.y + row;
            for (int x = origin.x; x < origin.x + cover.cols; ++x) {
                const float share = static_cast<float>(cover.at<std::uint8_t>(row, x - origin.x)) / 255;
                cv::Vec3f& pixel = canvas_.at<cv::Vec3f>(y, x);
                if (share > 0) pixel += (pixel.mul(shade_at(units(x), units(y), x, y)) - pixel) * share;
            }
        });
    }

    void illuminate(Colour ambient, const std::vector<Light>& lights);

    // What is drawn so far shines by itself: the same call of illuminate will leave it as it is.
    void keep_from(Colour ambient, const std::vector<Light>& lights);

    // Lets bright spots spread as in a real lens, softens everything to what optics resolve, and hands over the light.
    Scene finish(float glow);

private:
    float units(int pixel) const { return static_cast<float>(pixel - Scene::kMargin) / static_cast<float>(height_); }
    cv::Point pixel(cv::Point2f at, int shift) const;
    cv::Rect pixels(float left, float top, float right, float bottom) const;
    cv::Mat cover_of(const std::vector<cv::Point2f>& corners, cv::Point& origin) const;
    void blend(const cv::Mat& mask, cv::Point origin, Colour colour, float cover);
    template <class Draw> void paint(cv::Rect area, Colour colour, float cover, Draw&& draw);

    int width_;
    int height_;
    cv::Mat canvas_; // CV_32FC3
};

// Smooth random numbers in 0..1 whose finest detail is `cell` pixels wide.
float value_noise(float x, float y, float cell, std::uint32_t seed);

// Roughness of stone, bark and cloth, around 1: octaves down to the finest that the sensor resolves. `depth` up to 1.
float grain(int x, int y, float depth, std::uint32_t seed);

// A repeatable stream of numbers for placing things.
class Dice {
public:
    explicit Dice(std::uint64_t seed) : state_(seed << 32) {}
    float roll(float low, float high) { return low + (high - low) * uniform(state_++); }

private:
    std::uint64_t state_;
};

} // namespace nyxe::sim
