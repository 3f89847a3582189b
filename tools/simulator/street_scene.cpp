/*
 * Paints a street at night from back to front, in units of the frame's height with v growing
 * downwards. Sky, walls, ground, tree and clutter are surfaces, which two lights and a faint
 * ambient glow then illuminate. Lit windows, signs and lamps come after that, since their colours
 * are light of their own. Random details use dice with fixed seeds, so the scene is the same in
 * each run.
 */
#include <cmath>

#include "simulator/canvas.h"
#include "simulator/random.h"

namespace nyxe::sim {
namespace {

constexpr float kHorizon = 0.76f; // the street begins here
// Bricks end at u = 0.46 and plaster begins at 0.86; sky, tree and cables fill the gap.
constexpr float kBrickWall = 0.46f;
constexpr float kPlasterWall = 0.86f;

void sky(Canvas& canvas) {
    canvas.box(-1, -1, canvas.aspect() + 1, kHorizon, {0.055f, 0.07f, 0.12f});
    Dice dice(11);
    // Houses may reach past the gap on both sides, and the walls painted later cover what sticks
    // out.
    for (int i = 0; i < 14; ++i) { // a far skyline
        const float left = dice.roll(kBrickWall - 0.02f, kPlasterWall), width = dice.roll(0.03f, 0.09f);
        canvas.box(left, kHorizon - dice.roll(0.08f, 0.3f), left + width, kHorizon,
                   Colour(0.05f, 0.05f, 0.06f) * dice.roll(0.5f, 1.2f));
    }
}

void brick_wall(Canvas& canvas) {
    canvas.box(-1, 0.05f, kBrickWall, kHorizon, {0.5f, 0.27f, 0.2f});
    constexpr float kHigh = 0.0125f, kLong = 0.034f, kJoint = 0.0016f;
    canvas.shade(-1, 0.05f, kBrickWall, kHorizon, [](float u, float v, int x, int y) {
        // Courses are 0.0125 high, and every other one is shifted by half a brick.
        const float course = std::floor(v / kHigh);
        const float along = u / kLong + (static_cast<int>(course) & 1 ? 0.5f : 0);
        // Joints lie along the top and the left of each brick. The fraction is multiplied by kLong
        // so that both are compared in the same unit and come out equally wide.
        const bool joint = v - course * kHigh < kJoint || (along - std::floor(along)) * kLong < kJoint;
        if (joint) return Colour(1.1f, 1.7f, 2.0f) * grain(x, y, 0.6f, 1);
        // Gives each brick its own number as a seed for its tone: course 20, column 13 is 81933.
        // Columns stay far below 4096, so courses cannot collide. Left of u = 0 the column is
        // negative.
        const auto brick = static_cast<std::uint64_t>(static_cast<std::int64_t>(course * 4096 + std::floor(along)));
        return Colour(1, 1, 1) * ((0.6f + 0.8f * uniform(brick)) * grain(x, y, 0.9f, 2));
    });
}

void plaster_wall(Canvas& canvas) {
    canvas.box(kPlasterWall, 0.0f, canvas.aspect() + 1, kHorizon, {0.62f, 0.56f, 0.46f});
    canvas.box(kPlasterWall + 0.3f, 0.38f, kPlasterWall + 0.44f, kHorizon, {0.1f, 0.17f, 0.16f}); // a door
    for (int i = 0; i < 2; ++i) {
        const float top = 0.41f + 0.17f * static_cast<float>(i);
        canvas.box(kPlasterWall + 0.32f, top, kPlasterWall + 0.42f, top + 0.14f, {0.15f, 0.24f, 0.22f});
    }
    canvas.box(kPlasterWall + 0.06f, 0.36f, kPlasterWall + 0.24f, 0.62f, {0.8f, 0.78f, 0.7f}); // a poster
    const char* lines[] = {
        "CONCERT", "Friday 21:30", "strings and", "slow piano", "at the old mill by the river", "doors open at nine"};
    const float sizes[] = {0.021f, 0.0125f, 0.01f, 0.01f, 0.0055f, 0.0055f};
    float baseline = 0.4f;
    for (int i = 0; i < 6; ++i) {
        canvas.text(lines[i], {kPlasterWall + 0.07f, baseline}, sizes[i], sizes[i] / 9, {0.12f, 0.07f, 0.1f});
        // The step follows the size of the line just written: after the title, 0.021 * 1.9 + 0.006
        // puts the next baseline at 0.4459.
        baseline += sizes[i] * 1.9f + 0.006f;
    }
    // Five patches fade from blue to red, as one weight grows by 0.2 while the other shrinks: the
    // first is 0.1, 0.2, 0.6 and the last 0.58, 0.2, 0.16.
    for (int i = 0; i < 5; ++i)
        canvas.box(kPlasterWall + 0.07f + 0.032f * static_cast<float>(i), 0.57f,
                   kPlasterWall + 0.095f + 0.032f * static_cast<float>(i), 0.605f,
                   Colour(0.1f, 0.1f, 0.1f) + Colour(0.6f, 0.1f, 0) * (0.2f * static_cast<float>(i)) +
                       Colour(0, 0.1f, 0.5f) * (1 - 0.2f * static_cast<float>(i)));
}

void street(Canvas& canvas) {
    canvas.box(-1, kHorizon, canvas.aspect() + 1, 2, {0.3f, 0.29f, 0.28f});
    canvas.shade(-1, kHorizon, canvas.aspect() + 1, 2, [](float u, float v, int x, int y) {
        // Falls from about 2.19 at the horizon to 0.875 at v = 1, so cobbles grow from 0.027 to
        // 0.067 in width. The 0.16 keeps the divisor above zero at the horizon.
        const float depth = 0.35f / (v - kHorizon + 0.16f); // cobbles shrink with distance
        const float row = std::floor(v * 34 * depth), along = u * 17 * depth + (static_cast<int>(row) & 1 ? 0.5f : 0);
        // Distances from the middle of the cobble, 0 to 0.5 each way; beyond 0.43 in either lies
        // the joint.
        const float s = std::abs(along - std::floor(along) - 0.5f), t = std::abs(v * 34 * depth - row - 0.5f);
        const float joint = std::max(s, t) > 0.43f ? 0.35f : 1;
        return Colour(1, 1, 1) * (joint * grain(x, y, 0.6f, 3));
    });
}

// A tree in front of the skyline: leaves small enough to be fine texture, brighter on top, and bare twigs.
void tree(Canvas& canvas) {
    const cv::Point2f kCrown[] = {{0.69f, 0.3f},  {0.61f, 0.35f}, {0.77f, 0.34f}, {0.65f, 0.24f},
                                  {0.74f, 0.25f}, {0.58f, 0.42f}, {0.8f, 0.43f},  {0.68f, 0.4f}};
    Dice dice(5);
    // Trunk and branches go first, so that the leaves cover them.
    canvas.line({0.7f, kHorizon + 0.02f}, {0.69f, 0.4f}, 0.016f, {0.16f, 0.12f, 0.09f});
    for (const cv::Point2f cluster : kCrown) canvas.line({0.692f, 0.5f}, cluster, 0.005f, {0.16f, 0.12f, 0.09f});
    for (const cv::Point2f cluster : kCrown) {
        for (int i = 0; i < 700; ++i) {
            // An exponent of 0.5 would spread the leaves evenly over the disc; 0.6 gathers them
            // slightly towards the middle.
            const float angle = dice.roll(0, 6.2832f), reach = 0.062f * std::pow(dice.roll(0, 1), 0.6f);
            // Runs from 1 at the top of a cluster to -1 at the bottom, with the sign turned
            // because v grows downwards. The factor for green thus goes from 2.2 down to 0.2.
            const float rise = -std::sin(angle) * reach / 0.062f;
            const cv::Point2f at(cluster.x + 1.2f * reach * std::cos(angle),
                                 cluster.y + 0.9f * reach * std::sin(angle));
            const float green = dice.roll(0.08f, 0.3f) * (1.2f + rise);
            canvas.ellipse(at, {dice.roll(0.0018f, 0.0042f), dice.roll(0.0008f, 0.0018f)}, dice.roll(0, 180),
                           {green * 0.62f, green, green * 0.28f});
        }
    }
}

// Grass along the wall and cables across the sky: single hairs.
void hairs(Canvas& canvas) {
    Dice dice(7);
    for (int i = 0; i < 900; ++i) {
        const float x = dice.roll(-0.02f, kBrickWall + 0.02f), green = dice.roll(0.2f, 0.6f);
        // Blades start just below the horizon, on the street, so that no gap shows at the foot of
        // the wall.
        canvas.line({x, kHorizon + 0.012f}, {x + dice.roll(-0.02f, 0.02f), kHorizon - dice.roll(0.01f, 0.05f)}, 0.0007f,
                    {green * 0.7f, green, green * 0.3f});
    }
    for (int cable = 0; cable < 4; ++cable)
        for (int i = 0; i < 24; ++i) {
            // Point k of 24 along a parabola that hangs 0.03 lower in the middle than at the
            // walls: the first cable goes from 0.06 to 0.09 and back. Neighbouring pieces share a
            // point, which leaves no breaks.
            const auto at = [&](int k) {
                const float s = static_cast<float>(k) / 24;
                return cv::Point2f(kBrickWall + s * (kPlasterWall - kBrickWall),
                                   0.06f + 0.03f * static_cast<float>(cable) + 0.12f * s * (1 - s));
            };
            canvas.line(at(i), at(i + 1), 0.001f, {0.01f, 0.01f, 0.01f});
        }
}

// Things that one only sees when the picture lifts the shadows.
void dark_corner(Canvas& canvas) {
    // Stands far from both lights and is painted before they are cast, so that little but the
    // ambient glow reaches it.
    canvas.box(0.02f, 0.64f, 0.17f, 0.84f, {0.4f, 0.3f, 0.18f});
    for (int i = 0; i < 6; ++i) {
        const float y = 0.65f + 0.032f * static_cast<float>(i);
        canvas.line({0.025f, y}, {0.165f, y}, 0.003f, {0.16f, 0.11f, 0.06f});
    }
    canvas.text("FRAGILE", {0.035f, 0.75f}, 0.02f, 0.0028f, {0.04f, 0.03f, 0.03f});
    canvas.ellipse({0.23f, 0.8f}, {0.04f, 0.045f}, 0, {0.2f, 0.3f, 0.5f});
    canvas.ellipse({0.23f, 0.765f}, {0.036f, 0.01f}, 0, {0.05f, 0.07f, 0.1f});
}

void windows(Canvas& canvas) {
    const Colour warm(0.95f, 0.6f, 0.28f), cool(0.35f, 0.5f, 0.75f), dark(0.006f, 0.008f, 0.012f);
    const Colour glass[] = {warm * 1.5f, dark, cool, dark, warm * 0.7f, warm * 2.6f};
    for (int i = 0; i < 6; ++i) {
        // Three columns and two rows: window 4 is the middle one below.
        const float left = 0.05f + 0.135f * static_cast<float>(i % 3), top = 0.1f + 0.2f * static_cast<float>(i / 3);
        canvas.box(left - 0.006f, top - 0.006f, left + 0.091f, top + 0.146f, {0.05f, 0.045f, 0.04f});
        canvas.box(left, top, left + 0.085f, top + 0.14f, glass[i]);
        // Tells lit panes from dark ones by their red, which is 0.006 in the dark glass and at
        // least 0.35 in the others.
        if (glass[i][0] > 0.1f) { // a curtain and a plant on the sill
            for (int fold = 0; fold < 5; ++fold)
                canvas.box(left + 0.004f * static_cast<float>(fold), top,
                           left + 0.002f + 0.004f * static_cast<float>(fold), top + 0.14f, glass[i] * 0.45f);
            canvas.ellipse({left + 0.06f, top + 0.12f}, {0.012f, 0.02f}, 0, {0.03f, 0.06f, 0.02f});
        }
        // The bars come last to cross in front of curtain and plant.
        canvas.box(left + 0.041f, top, left + 0.044f, top + 0.14f, {0.04f, 0.035f, 0.03f});
        canvas.box(left, top + 0.05f, left + 0.085f, top + 0.053f, {0.04f, 0.035f, 0.03f});
    }
    Dice dice(13);
    for (int i = 0; i < 60; ++i) { // and far ones
        const float x = dice.roll(kBrickWall + 0.01f, kPlasterWall - 0.01f),
                    y = dice.roll(kHorizon - 0.14f, kHorizon - 0.01f);
        canvas.box(x, y, x + 0.004f, y + 0.005f, warm * dice.roll(0.1f, 0.6f));
    }
}

void signs(Canvas& canvas) {
    canvas.box(0.09f, 0.5f, 0.41f, 0.575f, {0.012f, 0.014f, 0.02f});
    canvas.text("NIGHT OWL", {0.115f, 0.553f}, 0.033f, 0.0045f, {2.8f, 0.5f, 0.9f});
    canvas.text("open late", {0.31f, 0.6f}, 0.012f, 0.0015f, {0.3f, 0.9f, 1.2f});
}

void lamps(Canvas& canvas, const std::vector<Light>& lights) {
    canvas.line({0.82f, kHorizon + 0.05f}, {0.82f, 0.2f}, 0.01f, {0.01f, 0.012f, 0.012f});
    // Scales each light's colour until its red is 22 and keeps the hue: 1.3, 0.95, 0.5 becomes
    // about 22, 16.1, 8.5. A light without red would divide by zero.
    for (const Light& light : lights)
        canvas.ellipse(light.at, {0.018f, 0.021f}, 0, light.colour * (22 / light.colour[0]));
}

} // namespace

Scene street_scene(int width, int height) {
    Canvas canvas(width, height);
    sky(canvas);
    brick_wall(canvas);
    plaster_wall(canvas);
    street(canvas);
    tree(canvas);
    hairs(canvas);
    dark_corner(canvas);

    // One list both casts the light and places the visible lamps, so the two cannot drift apart.
    const std::vector<Light> lights = {{{0.82f, 0.19f}, 0.16f, {1.3f, 0.95f, 0.5f}},
                                       {{0.44f, 0.47f}, 0.07f, {0.7f, 0.35f, 0.3f}}};
    // Windows, signs and lamps must stay below this call, or their own light would be dimmed like
    // a surface.
    canvas.illuminate({0.022f, 0.026f, 0.036f}, lights);
    windows(canvas);
    signs(canvas);
    lamps(canvas, lights);
    return canvas.finish(0.03f);
}

} // namespace nyxe::sim
