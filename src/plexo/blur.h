// The hand moves while the shutter is open, so each frame is blurred in a way of its own. Beside a reference that is
// blurred alike it still shows what else has moved.
#pragma once

#include <optional>
#include <vector>

#include <opencv2/core.hpp>

#include "plexo/frame.h"
#include "plexo/plexo_tuning.h"
#include "registration/hand_path.h"

namespace nyxe::plexo {

// How much two frames differ by noise, in variances of one.
constexpr float kNoiseOfTwo = 2.6f;

class HandBlur {
public:
    HandBlur(OclEnv& env, const plexo_tuning& param) : env_(env), param_(param) {}

    // Finds where the reference shows enough to measure the blur of the others. `small_gray` is a picture of it, a
    // quarter of its size.
    void OclChoosePieces(const cv::Mat& small_gray);

    // Finds how the hand moved within a frame, from its luminance and the reference's. The noise between two frames is
    // `noise_scale` times the sensor's noise model.
    void OclFindBlur(const OclMem& lum, const OclMem& reference, const OclMem& flow, float noise_scale);

    // Whether it did, beyond what errors of the flow look like.
    bool blurred() const { return blurred_; }

    // From one end of its way to the other, such errors included, in pixels of the luminance.
    cv::Point2f way() const { return way_; }

    // The reference's luminance as if the hand had moved alike.
    const OclMem& blurred_reference() const { return lumBlurred_; }

private:
    void take_reference(const OclMem& lum, const OclMem& flow, float noise_scale);
    std::vector<cv::Mat> cut_pieces(const OclMem& lum, const OclMem& flow, int margin, bool moved) const;

    OclEnv& env_;
    const plexo_tuning& param_;
    std::vector<cv::Point> pieces_; // their corners in the reference's luminance, without a margin
    OclMem pieceCorners_;           // i32: x and y of each
    std::optional<HandPath> hand_;
    cv::Point2f way_;
    bool blurred_ = false;
    OclMem lumBlurred_;
};

} // namespace nyxe::plexo
