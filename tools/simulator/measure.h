// How good a picture is, against the truth, in a way that tone mapping does not fool.
#pragma once

#include <array>
#include <cstdint>

#include <opencv2/core.hpp>

#include "base/records.h"
#include "base/view.h"
#include "simulator/capture.h"

namespace nyxe::sim {

// By position of the Bayer cell, or one for all.
struct Black {
    Black(float all) : levels{all, all, all, all} {}
    Black(const std::uint32_t (&each)[4]) {
        for (std::size_t i = 0; i < 4; ++i) levels[i] = static_cast<float>(each[i]);
    }
    float at(int x, int y) const { return levels[static_cast<std::size_t>((y & 1) * 2 + (x & 1))]; }

    std::array<float, 4> levels = {};
};

// One Bayer frame as it is: black not subtracted unless `black` is 0.
struct Picture {
    // How far a sample stands above black.
    float at(int x, int y) const { return static_cast<float>(samples.at(x, y)) - black.at(x, y); }

    View<const std::uint16_t> samples;
    Black black = 0;
    // The white balance that it already had when it was clipped, by position of the Bayer cell. Merged bursts end at
    // white in every colour: red that is brighter than the white of the scene is as white in any developed photo.
    std::array<float, 4> balance = {1, 1, 1, 1};
};

inline Picture picture(const _tag_RAWImage& frame) { return {frame.view(), frame.black_level}; }

struct PictureScore {
    double gain = 0;      // dB over the single frame: mean over the blocks
    double dark_gain = 0; // and over the darkest third of them
    double worse = 0;     // share of the blocks that lost more than 3 dB
    double detail = 0;    // fine detail kept, 1 for all of it. No gain counts without it: blur has gains too
    int blocks = 0;       // how many were neither clipped, by the sensor or in the picture, nor black
};

// Every 16 x 16 block of every Bayer plane is compared with the truth after fitting one gain to it. `truth` is that
// of the frame which the picture stands on, `single` that frame alone. `area` leaves out what lies outside it.
PictureScore score(const Picture& picture, const Picture& single, const cv::Mat& truth,
                   const __tag_rect* area = nullptr);

} // namespace nyxe::sim
