// What a camera looks at, in linear light.
#pragma once

#include <array>
#include <functional>
#include <optional>
#include <string>
#include <vector>

#include <opencv2/core.hpp>

#include "nyxe/nyxe.h"

namespace nyxe::sim {

// Something that moves while the frames are taken.
struct Mover {
    // Its picture at a time: CV_32FC4 with R, G, B already multiplied by the coverage in the fourth channel.
    std::function<cv::Mat(float time)> draw;
    cv::Point2f position; // top left corner at time 0, in frame pixels
    cv::Point2f speed;    // pixels from one frame to the next
};

struct Scene {
    // The frame shows the middle of the scene: at least this many pixels around it are there for the hand to wander to.
    static constexpr int kMargin = 64;

    int width = 0; // of the frame
    int height = 0;
    // R, G, B as CV_32FC1 planes with the margin on every side. Green reaches the sensor's white at 1.0 in the
    // brightest exposure.
    std::array<cv::Mat, 3> light;
    std::vector<Mover> movers;
    float sway = 0; // how far everything else swings in the wind, in pixels
    std::vector<__tag_rect> faces;

    int margin() const { return (light[0].cols - width) / 2; }

    // The same scene with all its light multiplied.
    Scene dimmed(float factor) const;

    // A smaller frame in the middle of this one, which leaves a hand that shakes more the room it needs.
    Scene middle(int frame_width, int frame_height) const;
};

// A street at night: lamps, lit windows, signs, smooth and rough walls, foliage, cables and dark corners. Everything
// scales with the frame but the finest texture, which is as fine in a small frame as in a large one.
Scene street_scene(int width, int height);

// A dark room with a bright window: a wide range of light, and much to find in the shadows.
Scene room_scene(int width, int height);

// Someone lit by a lamp before a dark street, with the face marked.
Scene portrait_scene(int width, int height);

// A field under clouds at dusk, with faint texture and no clear edge.
Scene dusk_scene(int width, int height);

// One of these by its name: street, room, portrait or dusk.
std::optional<Scene> drawn_scene(const std::string& name, int width, int height);

// A photo taken to linear light and filled into the frame, with its brightest spots made lamps again. `bgr` is 8-bit
// sRGB.
Scene photo_scene(const cv::Mat& bgr, int width, int height);

// A figure that walks by and a lamp that is carried past, for any scene.
Mover walking_figure(const Scene& scene);
Mover moving_lamp(const Scene& scene);

// People who walk by together and cover that share of the picture.
std::vector<Mover> passers_by(const Scene& scene, float share);

} // namespace nyxe::sim
