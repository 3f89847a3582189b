/*
 * Paints a room from back to front on one canvas, in units of the frame's height, so that v runs
 * from 0 to 1 and u from 0 to the aspect. Walls, shelf, picture and chair are painted as surfaces
 * and then lit by one call to illuminate. The window and the plant follow with colours that
 * already stand for light. Fixed seeds for the dice give the same books, houses and leaves in each
 * run.
 */
#include <cmath>

#include "simulator/canvas.h"

namespace nyxe::sim {
namespace {

constexpr float kFloor = 0.78f;

// Both boxes run far past the frame, from -1 to the aspect + 1, so that the scene's margin is
// filled too.
void walls(Canvas& canvas) {
    canvas.box(-1, -1, canvas.aspect() + 1, kFloor, {0.55f, 0.5f, 0.42f});
    canvas.shade(-1, -1, canvas.aspect() + 1, kFloor, [](float u, float, int x, int y) {
        // A stripe 0.004 wide in every 0.06. fmod keeps the sign of its first argument, so without
        // the 8 a negative u in the left margin would count as stripe throughout.
        const bool stripe = std::fmod(u + 8, 0.06f) < 0.004f; // wallpaper
        return (stripe ? Colour(0.8f, 0.75f, 0.7f) : Colour(1, 1, 1)) * grain(x, y, 0.08f, 21);
    });
    canvas.box(-1, kFloor, canvas.aspect() + 1, 2, {0.34f, 0.2f, 0.11f});
    canvas.shade(-1, kFloor, canvas.aspect() + 1, 2, [](float u, float v, int x, int y) {
        // Numbers the boards, which widen towards the viewer: 0.03 at the wall and about 0.065 at
        // v = 1, spreading from u = 0.6. The 40 lifts the numbers above zero within the frame, as
        // the seed for the tone is unsigned: u = 0 at the wall gives -20 + 40 = 20.
        const float plank = std::floor((u - 0.6f) / (0.03f + 0.16f * (v - kFloor)) + 40);
        const float edge = (u - 0.6f) / (0.03f + 0.16f * (v - kFloor)) + 40 - plank;
        // y counts for far less than x, which stretches the noise along the boards.
        const float wood = value_noise(static_cast<float>(x) * 0.9f, static_cast<float>(y) * 0.12f, 2.5f, 31);
        const float tone = 0.7f + 0.5f * uniform(static_cast<std::uint64_t>(plank));
        return Colour(1, 1, 1) * (edge < 0.03f ? 0.3f : tone * (0.6f + 0.8f * wood));
    });
}

void bookshelf(Canvas& canvas) {
    constexpr float kLeft = 0.06f, kRight = 0.44f, kTop = 0.1f;
    const char* titles[] = {"ATLAS", "BIRDS", "NIGHT", "OPTICS", "RIVERS", "BREAD", "CHESS"};
    Dice dice(41);
    canvas.box(kLeft - 0.012f, kTop - 0.012f, kRight + 0.012f, kFloor + 0.02f, {0.2f, 0.12f, 0.07f});
    for (int shelf = 0; shelf < 4; ++shelf) {
        // Shelves repeat every 0.17 but are 0.155 high, so 0.015 of the case shows between them as
        // a board. The tallest book, 0.145, still fits, and the last shelf ends at 0.765, above
        // the floor.
        const float top = kTop + 0.17f * static_cast<float>(shelf), bottom = top + 0.155f;
        canvas.box(kLeft, top, kRight, bottom, {0.07f, 0.045f, 0.03f});
        // Stopping 0.03 before the right side leaves room for the thickest book, 0.026.
        for (float x = kLeft + 0.003f; x < kRight - 0.03f;) {
            const float thick = dice.roll(0.009f, 0.026f), high = dice.roll(0.09f, 0.145f);
            const Colour cover(dice.roll(0.08f, 0.6f), dice.roll(0.08f, 0.45f), dice.roll(0.08f, 0.5f));
            canvas.box(x, bottom - high, x + thick, bottom, cover);
            canvas.box(x, bottom - high * 0.85f, x + thick, bottom - high * 0.82f, cover * 2);
            // Only thick spines have room for letters. The cast cuts 0..6.99 down to 0..6, the
            // indices of the seven titles.
            if (thick > 0.021f)
                canvas.text(titles[static_cast<int>(dice.roll(0, 6.99f))], {x + 0.001f, bottom - high * 0.4f}, 0.0045f,
                            0.0005f, {0.75f, 0.7f, 0.5f});
            x += thick + 0.0012f;
        }
    }
}

void armchair(Canvas& canvas) {
    const Colour cloth(0.35f, 0.12f, 0.1f);
    const float parts[][5] = {// left, top, right, bottom and shade
                              {0.98f, 0.5f, 1.24f, 0.86f, 1},
                              {0.94f, 0.66f, 1.0f, 0.92f, 0.8f},
                              {1.22f, 0.66f, 1.28f, 0.92f, 0.8f},
                              {0.98f, 0.75f, 1.24f, 0.88f, 1.25f}};
    // Later parts cover earlier ones: the seat comes last and overlaps both arms by 0.02.
    for (const auto& [left, top, right, bottom, tone] : parts) {
        canvas.box(left, top, right, bottom, cloth * tone);
        canvas.shade(left, top, right, bottom, [](float u, float v, int x, int y) {
            // The product of the sines lies in -1..1, which keeps the knit between 0.5 and 1.
            const float knit = 0.75f + 0.25f * std::sin(u * 900) * std::sin(v * 700);
            return Colour(1, 1, 1) * (knit * grain(x, y, 0.5f, 51));
        });
    }
    canvas.ellipse({1.11f, 0.71f}, {0.055f, 0.045f}, 15, {0.7f, 0.62f, 0.3f});
}

void picture_on_the_wall(Canvas& canvas) {
    canvas.box(1.02f, 0.14f, 1.26f, 0.36f, {0.25f, 0.17f, 0.07f});
    canvas.box(1.035f, 0.155f, 1.245f, 0.345f, {0.3f, 0.42f, 0.55f});
    canvas.polygon({{1.035f, 0.345f}, {1.1f, 0.22f}, {1.15f, 0.3f}, {1.19f, 0.25f}, {1.245f, 0.345f}},
                   {0.1f, 0.2f, 0.14f});
    canvas.ellipse({1.2f, 0.19f}, {0.012f, 0.012f}, 0, {0.9f, 0.85f, 0.6f});
}

// Evening sky, houses and a tower clock outside: all far brighter than the room.
void window(Canvas& canvas) {
    constexpr float kLeft = 0.54f, kTop = 0.12f, kRight = 0.9f, kBottom = 0.58f;
    canvas.box(kLeft - 0.02f, kTop - 0.02f, kRight + 0.02f, kBottom + 0.02f, {0.14f, 0.13f, 0.12f});
    canvas.box(kLeft, kTop, kRight, kBottom, {3.2f, 3.9f, 5.5f});
    canvas.shade(kLeft, kTop, kRight, kBottom, [](float u, float v, int, int) {
        // The weights add up to 1. v is scaled almost three times as much as u, which makes the
        // clouds wide and flat.
        const float cloud =
            value_noise(u * 900, v * 2600, 110, 61) * 0.6f + value_noise(u * 900, v * 2600, 37, 62) * 0.4f;
        return Colour(1.5f, 1.1f, 0.8f) * (0.5f + (v - kTop) * 1.4f) * (0.6f + cloud);
    });
    Dice dice(63);
    for (int i = 0; i < 9; ++i) {
        // Houses are 0.042 wide but 0.04 apart, so no sky shows between neighbours. The ninth
        // would end at 0.902 and is cut at the window's edge.
        const float left = kLeft + 0.04f * static_cast<float>(i), top = dice.roll(0.4f, 0.5f);
        const Colour wall = Colour(1.1f, 0.8f, 0.6f) * dice.roll(0.5f, 1.2f);
        canvas.box(left, top, std::min(left + 0.042f, kRight), kBottom, wall);
        for (int pane = 0; pane < 8; ++pane) {
            const float x = left + 0.006f + 0.016f * static_cast<float>(pane % 2),
                        y = top + 0.012f + 0.022f * static_cast<float>(pane / 2);
            // Leaves out panes too near the sill: a house whose top is at 0.5 gets three of its
            // four rows.
            if (y < kBottom - 0.016f) canvas.box(x, y, x + 0.008f, y + 0.012f, wall * 0.3f);
        }
    }
    canvas.ellipse({0.78f, 0.36f}, {0.026f, 0.026f}, 0, {4.5f, 4.2f, 3.4f});
    canvas.line({0.78f, 0.36f}, {0.78f, 0.342f}, 0.003f, {0.3f, 0.3f, 0.3f});
    canvas.line({0.78f, 0.36f}, {0.791f, 0.366f}, 0.003f, {0.3f, 0.3f, 0.3f});
    // The bars come after sky, houses and clock because they stand in front of them.
    canvas.box(0.715f, kTop, 0.725f, kBottom, {0.14f, 0.13f, 0.12f});
    canvas.box(kLeft, 0.3f, kRight, 0.309f, {0.14f, 0.13f, 0.12f});
}

// Must follow the window: the tallest leaves reach v = 0.57, above its lower edge, and stand dark
// against it. They start close together and fan out, as the foot takes only a fifth of the lean.
void plant(Canvas& canvas) {
    Dice dice(71);
    canvas.polygon({{0.5f, 0.83f}, {0.58f, 0.83f}, {0.57f, 0.93f}, {0.51f, 0.93f}}, {0.04f, 0.016f, 0.01f});
    for (int i = 0; i < 160; ++i) {
        const float lean = dice.roll(-0.09f, 0.09f), tall = dice.roll(0.1f, 0.26f), green = dice.roll(0.008f, 0.03f);
        canvas.line({0.54f + lean * 0.2f, 0.83f}, {0.54f + lean, 0.83f - tall}, 0.0012f,
                    {green * 0.6f, green, green * 0.4f});
    }
}

} // namespace

Scene room_scene(int width, int height) {
    Canvas canvas(width, height);
    walls(canvas);
    bookshelf(canvas);
    picture_on_the_wall(canvas);
    armchair(canvas);
    // Lights what is painted so far, from a spot below the window. Moving the window above this
    // line would dim its sky with the room.
    canvas.illuminate({0.016f, 0.015f, 0.014f}, {{{0.72f, 0.75f}, 0.2f, {0.28f, 0.24f, 0.22f}}});
    window(canvas);
    plant(canvas);
    return canvas.finish(0.012f);
}

} // namespace nyxe::sim
