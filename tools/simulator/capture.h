// Simulates the burst that a camera takes of a scene, with everything that is true about it.
//
//     Scene scene = street_scene(1024, 768);
//     SimulatedCapture capture = simulate(scene);
//     std::vector<_tag_RAWImage> frames = capture.records();
#pragma once

#include <array>
#include <cmath>
#include <cstdint>
#include <vector>

#include <opencv2/core.hpp>

#include "capture/capture.h"
#include "simulator/scene.h"

namespace nyxe::sim {

struct Exposure {
    float ev = 0;       // in stops, 0 for the brightest
    float isp_gain = 1; // left to the image processor: the samples are darker by it
    float blur = 0;     // how far the hand moves while the shutter is open, in pixels: beside that of the settings
};

struct CaptureSettings {
    std::vector<Exposure> exposures = {{-4}, {-2}, {}, {}, {}, {}, {}};
    float sensor_gain = 16;
    float adrc_gain = 1; // asked of the image processor, as isp_gain is, but the same for all frames
    int depth = 10;
    int bayer = ZBP_RGGB;
    std::array<float, 4> black_levels = {64, 64, 64, 64}; // by position of the Bayer cell, in 10-bit units
    int padding = 0;                                      // samples after the end of every row
    float shake = 6;                                      // typical shift between two frames, in pixels
    float turn = 0.05f;                                   // typical roll between two frames, in degrees
    float blur = 0;                                       // most that the hand moves within a frame, in pixels
    float rolling = 0;                                    // how far it typically moves while the rows are read
    float step = 0;                                       // forward: by this share the last frame shows all larger
    float falloff = 0.6f;                                 // a corner needs 1 + this as gain
    float noise = 1;                                      // factor on the variance of the noise; 0 for none
    float row_noise = 0;                                  // offsets of whole rows, beside the noise of a black sample
    float black_drift = 0;                                // of the sensor's black between frames, in 10-bit units
    float flicker = 0;                                    // of lamps on the mains: most that a row is brighter
    std::array<float, 3> white_balance = {1.9f, 1, 1.6f}; // R, G, B
    int lux_index = 420;
    std::uint32_t seed = 1;
};

// `count` equal frames for the merge modules, at 14 bits and with black subtracted or not.
CaptureSettings burst(int count, bool black_subtracted = false);

// How the picture moves over the sensor while the shutter is open: from -way / 2 to way / 2, on a slightly bent path.
struct Movement {
    cv::Point2f way = {};  // in pixels
    cv::Point2f bend = {}; // likewise

    float length() const { return std::hypot(way.x, way.y); }
};

// Where the camera stood for one frame.
struct Pose {
    cv::Matx33d to_scene; // from pixels of the frame to pixels of the scene as a steady camera sees it
    float time = 0;       // in frames
    Movement movement;
    cv::Point2f rolling; // how much further the last row sees the scene than the first one

    // Where the scene shows a pixel of a frame with so many rows.
    cv::Point2f in_scene(float x, float y, int rows) const;
};

class SimulatedCapture : public tools::Capture {
public:
    SimulatedCapture(const Scene& scene, const CaptureSettings& settings);

    // What the frame would show without noise, clipping and lens falloff, at the brightest exposure: CV_32FC1, one
    // value a sample, black at 0 and white at 1.
    cv::Mat truth(int frame) const { return clean(pose(frame), {}); }

    // How far the hand moved within the frame, in pixels.
    float blur(int frame) const { return pose(frame).movement.length(); }

    // From pixels of one frame to pixels of another.
    cv::Matx33d homography(int from, int to) const { return pose(to).to_scene.inv() * pose(from).to_scene; }

    // 255 where something moving stands in the frame or stood at the time of the other one: CV_8UC1.
    cv::Mat moving(int frame, int other) const;

private:
    const Pose& pose(int frame) const { return poses_[static_cast<std::size_t>(frame)]; }
    cv::Mat clean(const Pose& pose, const Movement& movement) const;

    Scene scene_;
    std::array<float, 3> white_balance_;
    std::vector<Pose> poses_;
};

inline SimulatedCapture simulate(const Scene& scene, const CaptureSettings& settings = {}) { return {scene, settings}; }

} // namespace nyxe::sim
