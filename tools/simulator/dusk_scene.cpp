/*
 * Paints a dim landscape without lamps: two flat boxes lay down sky and ground, then shading
 * multiplies slow clouds and fine texture into them, so the boxes must come first.
 */
#include <cmath>

#include "simulator/canvas.h"

namespace nyxe::sim {
namespace {

constexpr float kHorizon = 0.45f;

float clouds(float u, float v) {
    const float x = u * 1000, y = v * 2200;
    return 0.5f * value_noise(x, y, 300, 81) + 0.3f * value_noise(x, y, 110, 82) + 0.2f * value_noise(x, y, 40, 83);
}

// Stays within 1 - depth and 1 + depth, as the noise weights sum to 2: 0.75 to 1.25 at a depth of
// 0.25.
float texture(int x, int y, float depth) {
    const auto u = static_cast<float>(x), v = static_cast<float>(y);
    return 1 + depth * (1.2f * value_noise(u, v, 3, 84) + 0.8f * value_noise(u, v, 9, 85) - 1);
}

} // namespace

Scene dusk_scene(int width, int height) {
    Canvas canvas(width, height);
    canvas.box(-1, -1, canvas.aspect() + 1, kHorizon, {0.05f, 0.06f, 0.08f});
    canvas.box(-1, kHorizon, canvas.aspect() + 1, 2, {0.05f, 0.055f, 0.035f});
    canvas.shade(-1, -1, canvas.aspect() + 1, kHorizon, [](float u, float v, int x, int y) {
        return Colour(1, 1, 1) * ((0.6f + 0.8f * clouds(u, v)) * texture(x, y, 0.1f));
    });
    // Furrows that fade into grass: no clear edge anywhere.
    canvas.shade(-1, kHorizon, canvas.aspect() + 1, 2, [](float u, float v, int x, int y) {
        // The divisor grows from 0.4 at the horizon to 0.95 at the frame's bottom, so furrows
        // widen from about 0.04 to 0.1 frame heights.
        const float furrow = 1 + 0.08f * std::sin(60 * u / (v - kHorizon + 0.4f));
        return Colour(1, 1, 1) * ((0.7f + 0.6f * clouds(u, v)) * furrow * texture(x, y, 0.25f));
    });
    return canvas.finish(0);
}

} // namespace nyxe::sim
