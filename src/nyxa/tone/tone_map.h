// Brings a frame of wide range to the brightness of a small picture that shows how it should look.
#pragma once

#include <opencv2/core.hpp>

namespace nyxe {

// The gain in stops is a function of a place's own brightness, and that function changes slowly from one side of the
// picture to the other. So no halo surrounds bright things, and fine detail keeps its contrast. Shadows all get about
// the same gain; above the knee it falls by the same share with every stop. With a straight line instead, what lies in
// between, such as faces before a window, would come out darker than both sides ask for.
struct ToneMap {
    cv::Mat slope;  // in stops of gain for each stop of brightness + knee; CV_32FC1, of any size
    cv::Mat offset; // the gain in stops at white
    float most_gain;
    float knee = 0; // a brightness
    float least_gain = 1;
};

// `luminance` (CV_32FC1, 1 = white) is the frame's own and `picture` (CV_16SC1, 10-bit encoded) what should become of
// it, both of one small size. The gain is between 1 and `most_gain`. Where it can't suit everything it suits `people`
// (CV_8UC1 of any size, or empty), and shadows rather than lights.
ToneMap fit_tone_map(const cv::Mat& luminance, const cv::Mat& picture, float most_gain, const cv::Mat& people = {});

// `frame` is a linear Bayer frame of wide range (wide_frame.h), `output` a 16-bit matrix of its size.
void apply_tone_map(const cv::Mat& frame, int bayer, const ToneMap& map, cv::Mat& output, int output_bits);

} // namespace nyxe
