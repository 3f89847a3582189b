/*
 * Paints a person before distant lights, from back to front: background, body, face, then hair,
 * each covering part of what came before. Lengths are shares of the picture's height, also across,
 * and the person is placed relative to one point. The light is set up once and handed both to
 * keep_from, between background and body, and to illuminate, after the last stroke. The scene also
 * reports where the face is, in pixels.
 */
#include <cmath>

#include "simulator/canvas.h"

namespace nyxe::sim {
namespace {

// The middle of the face. In a 4:3 picture, 1.33 heights wide, 0.62 lies a little left of the
// centre. The lamp and the jumper's lower edge don't move with it.
const cv::Point2f kFace = {0.62f, 0.42f};

// Lights far out of focus, each a soft disc.
void background(Canvas& canvas) {
    // Reaches a full height beyond the picture on each side, so that no gap shows around its
    // edges.
    canvas.box(-1, -1, canvas.aspect() + 1, 2, {0.012f, 0.014f, 0.022f});
    const Colour lights[] = {
        {1.1f, 0.6f, 0.2f}, {0.9f, 0.2f, 0.12f}, {0.25f, 0.5f, 0.8f}, {0.9f, 0.8f, 0.6f}, {0.2f, 0.7f, 0.4f}};
    Dice dice(81);
    for (int i = 0; i < 70; ++i) {
        const float radius = dice.roll(0.012f, 0.035f);
        canvas.ellipse({dice.roll(0, canvas.aspect()), dice.roll(0.15f, 0.75f)}, {radius, radius}, 0,
                       lights[i % 5] * dice.roll(0.1f, 0.9f), 0.5f);
    }
}

void body(Canvas& canvas) {
    const Colour wool(0.09f, 0.12f, 0.2f);
    const auto [x, y] = kFace;
    canvas.polygon({{x - 0.055f, y + 0.13f}, {x + 0.055f, y + 0.13f}, {x + 0.08f, y + 0.28f}, {x - 0.08f, y + 0.28f}},
                   {0.17f, 0.1f, 0.07f});
    // Overlaps the lower end of the neck and runs past the bottom of the picture.
    const std::vector<cv::Point2f> jumper = {{x - 0.09f, y + 0.22f}, {x + 0.09f, y + 0.22f}, {x + 0.28f, y + 0.31f},
                                             {x + 0.35f, 1.2f},      {x - 0.35f, 1.2f},      {x - 0.28f, y + 0.31f}};
    canvas.polygon(jumper, wool);
    canvas.shade(jumper, [](float u, float v, int px, int py) {
        // Ribs between 0.4 and 1 of the wool's brightness; the inner sine bends them sideways as v
        // changes.
        const float knit = 0.7f + 0.3f * std::sin(u * 620 + 2.2f * std::sin(v * 300));
        return Colour(1, 1, 1) * (knit * grain(px, py, 0.6f, 91));
    });
}

void face(Canvas& canvas) {
    const auto [x, y] = kFace;
    const Colour skin(0.3f, 0.19f, 0.135f), brown(0.05f, 0.03f, 0.02f), lips(0.25f, 0.08f, 0.07f);
    // Larger than the skin drawn over it, so a rim of hair remains around the face.
    canvas.ellipse({x, y - 0.03f}, {0.152f, 0.175f}, 0, brown);
    canvas.ellipse(kFace, {0.122f, 0.165f}, 0, skin);
    for (const float side : {-1.0f, 1.0f}) {
        const float eye = x + side * 0.05f;
        canvas.ellipse({eye, y - 0.015f}, {0.022f, 0.011f}, 0, {0.42f, 0.38f, 0.35f});
        canvas.ellipse({eye, y - 0.015f}, {0.0095f, 0.0105f}, 0, {0.06f, 0.08f, 0.06f});
        canvas.ellipse({eye, y - 0.015f}, {0.0045f, 0.005f}, 0, {0.005f, 0.005f, 0.005f});
        // Shifted the same way in both eyes, not mirrored, as a reflection of one lamp would be.
        canvas.ellipse({eye + 0.003f, y - 0.019f}, {0.002f, 0.002f}, 0, {0.9f, 0.85f, 0.7f});
        for (int hair = -8; hair <= 8; ++hair) { // brow and lashes
            const float at = eye + 0.0034f * static_cast<float>(hair);
            canvas.line({at, y - 0.044f}, {at + 0.004f * side, y - 0.052f}, 0.0011f, brown);
            // The root lies a quarter closer to the middle of the eye than the tip, so the lashes
            // fan out.
            canvas.line({at * 0.75f + eye * 0.25f, y - 0.025f}, {at, y - 0.031f}, 0.0006f, brown);
        }
    }
    canvas.polygon({{x - 0.004f, y - 0.01f}, {x + 0.02f, y + 0.045f}, {x - 0.016f, y + 0.048f}}, skin * 0.75f, 0.7f);
    canvas.ellipse({x, y + 0.09f}, {0.04f, 0.011f}, 0, lips);
    canvas.line({x - 0.038f, y + 0.09f}, {x + 0.038f, y + 0.09f}, 0.0016f, lips * 0.4f);
    // Comes last so that the grain also covers eyes, nose and lips.
    canvas.shade(x - 0.13f, y - 0.17f, x + 0.13f, y + 0.17f,
                 [](float, float, int px, int py) { return Colour(1, 1, 1) * grain(px, py, 0.12f, 95); });
}

void hair(Canvas& canvas) {
    const auto [x, y] = kFace;
    Dice dice(97);
    for (int i = 0; i < 1500; ++i) {
        const float side = dice.roll(-1, 1), shade = dice.roll(0.5f, 2.2f);
        const cv::Point2f root(x + 0.02f * side, y - 0.2f + 0.03f * std::abs(side));
        const cv::Point2f bend(x + side * 0.135f + dice.roll(-0.015f, 0.015f), y - 0.1f - 0.06f * (1 - std::abs(side)));
        // Rolled even for strands that end at the bend, so changing the limit below leaves all
        // other strands where they are.
        const cv::Point2f tip(x + (side < 0 ? -1.0f : 1.0f) * dice.roll(0.12f, 0.175f), y + dice.roll(0.02f, 0.24f));
        const Colour colour = Colour(0.05f, 0.028f, 0.015f) * shade;
        canvas.line(root, bend, 0.0008f, colour);
        // Only the outer strands, about 4 in 10, hang down; the inner ones would cross the face.
        if (std::abs(side) > 0.6f) canvas.line(bend, tip, 0.0008f, colour);
    }
}

} // namespace

Scene portrait_scene(int width, int height) {
    const Colour ambient(0.1f, 0.11f, 0.14f);
    const std::vector<Light> lamp = {{{0.3f, 0.35f}, 0.28f, {1.5f, 1.1f, 0.7f}}};
    Canvas canvas(width, height);
    background(canvas);
    canvas.keep_from(ambient, lamp);
    body(canvas);
    face(canvas);
    hair(canvas);
    canvas.illuminate(ambient, lamp);
    Scene scene = canvas.finish(0.02f);
    // Multiplies x by the height as well, and cuts off fractions: at 3072 the face's left edge,
    // 0.495, becomes 1520.
    const auto pixel = [&](float length) { return static_cast<std::int32_t>(length * static_cast<float>(height)); };
    scene.faces = {{pixel(kFace.x - 0.125f), pixel(kFace.y - 0.17f), pixel(kFace.x + 0.125f), pixel(kFace.y + 0.17f)}};
    return scene;
}

} // namespace nyxe::sim
