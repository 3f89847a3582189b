/*
 * Makes the people and the lamp that move through a scene. Each mover gets a start, a speed in
 * proportion to the frame and a function that draws it for a given time, as three channels of
 * light and a fourth of coverage. The shapes are described once and drawn twice, so light and
 * coverage share their outlines. The drawing functions hold copies of the sizes they need and
 * don't refer to the scene.
 */
#include <cmath>

#include "simulator/canvas.h"

namespace nyxe::sim {
namespace {

const Colour kCovered = {1, 1, 1};

// Draws the picture twice, in its colours and in plain white, which is its coverage. `draw` gets a function that
// picks between them.
template <class Draw> cv::Mat picture(int width, int height, Draw&& draw) {
    Canvas colours(width, height), cover(width, height);
    // Both passes have to draw the same shapes, so `draw` must depend on nothing that changes
    // between the calls.
    draw(colours, [](Colour colour) { return colour; });
    draw(cover, [](Colour) { return kCovered; });
    const Scene light = colours.finish(0);
    // White is 1 in all three colours, so any plane of the cover would serve as the fourth
    // channel.
    const cv::Mat planes[] = {light.light[0], light.light[1], light.light[2], cover.finish(0).light[0]};
    cv::Mat merged;
    cv::merge(planes, 4, merged);
    return merged;
}

// Limbs swing like pendulums; a stride takes eight frames.
template <class Pick> void draw_figure(Canvas& canvas, float time, Pick&& pick) {
    constexpr float kStride = 6.2832f / 8;
    // Largest at time 2, zero at 4 and reversed at 6.
    const float swing = 0.11f * std::sin(time * kStride);
    const float middle = canvas.aspect() / 2;
    const Colour coat = {0.13f, 0.05f, 0.04f}, stripe = {0.2f, 0.14f, 0.1f}, trousers = {0.03f, 0.035f, 0.06f};
    const Colour skin = {0.2f, 0.14f, 0.1f}, hair = {0.015f, 0.01f, 0.01f};
    for (const float leg : {-swing, swing}) {
        canvas.line({middle, 0.55f}, {middle + leg, 0.96f}, 0.075f, pick(trousers));
        canvas.ellipse({middle + leg + 0.025f, 0.975f}, {0.05f, 0.02f}, 0, pick(hair));
    }
    // The far arm is darker and comes before the coat, which hides its shoulder; the near arm
    // follows after the stripes.
    canvas.line({middle - 0.02f, 0.25f}, {middle - swing * 0.9f, 0.52f}, 0.05f, pick(coat * 0.7f));
    canvas.polygon({{middle - 0.075f, 0.19f}, {middle + 0.075f, 0.19f}, {middle + 0.1f, 0.62f}, {middle - 0.1f, 0.62f}},
                   pick(coat));
    for (int i = 0; i < 7; ++i) {
        const float y = 0.24f + 0.055f * static_cast<float>(i);
        canvas.line({middle - 0.07f, y}, {middle + 0.07f, y}, 0.012f, pick(stripe));
    }
    canvas.line({middle + 0.02f, 0.25f}, {middle + swing * 0.9f, 0.52f}, 0.05f, pick(coat * 1.2f));
    canvas.ellipse({middle, 0.1f}, {0.052f, 0.07f}, 0, pick(skin));
    canvas.ellipse({middle - 0.012f, 0.055f}, {0.055f, 0.034f}, 0, pick(hair));
    canvas.ellipse({middle + 0.03f, 0.1f}, {0.006f, 0.008f}, 0, pick(hair));
}

// `tall` pixels, the top left corner at `position`.
Mover figure(const Scene& scene, int tall, cv::Point2f position) {
    Mover mover;
    // Captures `tall` by value, since the function is called after this one has returned.
    mover.draw = [=](float time) {
        return picture(tall / 2, tall, [&](Canvas& canvas, auto&& pick) { draw_figure(canvas, time, pick); });
    };
    mover.position = position;
    mover.speed = cv::Point2f(0.012f * static_cast<float>(scene.width), 0);
    return mover;
}

} // namespace

Mover walking_figure(const Scene& scene) {
    return figure(scene, scene.height * 2 / 5,
                  {0.42f * static_cast<float>(scene.width), 0.52f * static_cast<float>(scene.height)});
}

// `share` is a fraction above 0. With 0.2 in 4096 x 3072, ceil(0.2 / 0.07) gives 3 people of about
// 2700 pixels. The limit for each keeps them below about 0.9 of the height of a 4:3 frame; larger
// shares add people instead.
std::vector<Mover> passers_by(const Scene& scene, float share) {
    constexpr float kCover = 0.115f; // of the square of a figure's height
    constexpr float kMostEach = 0.07f;
    const int count = std::max(1, static_cast<int>(std::ceil(share / kMostEach)));
    const auto width = static_cast<float>(scene.width), height = static_cast<float>(scene.height);
    const float tall = std::sqrt(share / static_cast<float>(count) * width * height / kCover);
    std::vector<Mover> group;
    for (int i = 0; i < count; ++i) {
        const float middle = width * (static_cast<float>(i) + 0.45f) / static_cast<float>(count);
        // A figure is half as wide as tall, so a quarter of its height centres it. Its feet stand
        // at the lower edge.
        group.push_back(figure(scene, static_cast<int>(tall), {middle - tall / 4, height - tall}));
    }
    return group;
}

Mover moving_lamp(const Scene& scene) {
    const int size = scene.height / 16;
    Mover mover;
    mover.draw = [=](float) {
        return picture(size, size, [](Canvas& canvas, auto&& pick) {
            // Far brighter than 1, yet its coverage stays 1, because `pick` swaps the colour in
            // the second pass.
            canvas.ellipse({0.5f, 0.5f}, {0.3f, 0.3f}, 0, pick({6, 5, 3}));
        });
    };
    mover.position = cv::Point2f(0.25f * static_cast<float>(scene.width), 0.62f * static_cast<float>(scene.height));
    // Up is negative: in 4096 x 3072 it moves about 82 pixels right and 12 up per unit of time.
    mover.speed = cv::Point2f(0.02f * static_cast<float>(scene.width), -0.004f * static_cast<float>(scene.height));
    return mover;
}

} // namespace nyxe::sim
