// Simulates the burst that a camera takes of a scene, with everything that is true about it.
//
//     Scene scene = street_scene(1024, 768);
//     Capture capture = simulate(scene, {});
//     std::vector<_tag_RAWImage> frames = capture.records();
#pragma once

#include <array>
#include <cstdint>
#include <vector>

#include <opencv2/core.hpp>

#include "base/records.h"
#include "simulator/scene.h"

namespace nyxe::sim {

struct Exposure {
    float ev = 0;       // in stops, 0 for the brightest
    float isp_gain = 1; // left to the image processor: the samples are darker by it
    float blur = 0;     // how far the hand moves while the shutter is open, in pixels
};

struct CaptureSettings {
    std::vector<Exposure> exposures = {{-4}, {-2}, {}, {}, {}, {}, {}};
    float sensor_gain = 16;
    int depth = 10;
    int bayer = ZBP_RGGB;
    int black_level = 64;                                 // in 10-bit units
    int padding = 0;                                      // samples after the end of every row
    float shake = 6;                                      // typical shift between two frames, in pixels
    float turn = 0.05f;                                   // typical roll between two frames, in degrees
    float falloff = 0.6f;                                 // a corner needs 1 + this as gain
    float noise = 1;                                      // factor on the variance of the noise; 0 for none
    std::array<float, 3> white_balance = {1.9f, 1, 1.6f}; // R, G, B
    int lux_index = 420;
    std::uint32_t seed = 1;
};

// `count` equal frames for the merge modules, at 14 bits and with black subtracted or not.
CaptureSettings burst(int count, bool black_subtracted = false);

struct CapturedFrame {
    std::vector<std::uint16_t> samples;
    int pitch = 0; // in bytes
    _tag_RAWFrameInfo info = {};
    float ev = 0;
    cv::Matx33d to_scene; // from pixels of this frame to pixels of the scene as the steady camera sees it
    float time = 0;
};

class Capture {
public:
    int width = 0;
    int height = 0;
    int depth = 0;
    int bayer = 0;
    std::vector<CapturedFrame> frames;
    std::vector<__tag_rect> faces;

    // Records over the samples of the frames, which the pipeline changes: keep a copy of the capture to start again.
    std::vector<_tag_RAWImage> records();
    OvlxImage descriptor(int frame);
    _tag_KEL_LenshadingTable lens_shading() const;

    // What the frame would show without noise, clipping and lens falloff, at the brightest exposure: CV_32FC1, one
    // value a sample, black at 0 and white at 1.
    cv::Mat truth(int frame) const;

    // From pixels of one frame to pixels of another.
    cv::Matx33d homography(int from, int to) const { return frames[to].to_scene.inv() * frames[from].to_scene; }

    // 255 where something moving stands in the frame or stood at the time of the other one: CV_8UC1.
    cv::Mat moving(int frame, int other) const;

private:
    friend Capture simulate(const Scene& scene, const CaptureSettings& settings);

    cv::Mat clean(const CapturedFrame& frame, float blur) const;

    Scene scene_;
    std::array<float, 3> white_balance_ = {1, 1, 1};
};

Capture simulate(const Scene& scene, const CaptureSettings& settings = {});

} // namespace nyxe::sim
