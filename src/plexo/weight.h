// How much of a frame counts in each place of the mean: all of it where it shows what the reference shows.
#pragma once

#include "plexo/frame.h"
#include "plexo/plexo_tuning.h"

namespace nyxe::plexo {

class FrameWeight {
public:
    // `spare` is free from the first weight on.
    FrameWeight(OclEnv& env, const plexo_tuning& param, SpareMemory& spare);

    // From 0 to 1024. It takes the place of the frame's luminance.
    OclMem warp_diff_kernel_ocl(const Frame& frame, const Reference& reference, const OclMem& flow);

    // H x W i16: memory that nothing needs between the weights of two frames.
    const OclMem& idle() const { return idle_; }

    // Of this burst, once a frame has been compared.
    ExpectedNoise expected_noise() const { return {noiseRef_, noise_model(noise_scale_)}; }

private:
    gpu::NoiseModel noise_model(float scale) const { return {param_.noiseA * scale, param_.noiseB * scale}; }
    void sum_reference(const OclMem& lum) const; // in boxSum_
    void expect_noise(float scale) const;        // from these sums
    OclMem weigh_plainly(const Frame& frame, const Reference& reference, const OclMem& flow);
    void compare(const Frame& frame, const Reference& reference, const OclMem& flow) const;
    float measured_noise(const OclMem& reference) const;

    OclEnv& env_;
    const plexo_tuning& param_;
    float noise_scale_ = 0; // this burst's noise, in terms of the sensor's model; 0: not known yet

    // H/2 x W/2.
    OclMem noiseRef_; // f32: how much noise alone makes a frame differ from the reference
    OclMem boxSum_;   // i32, in idle_
    OclMem diff_;     // i32, likewise: the squares of what a frame differs in
    OclMem idle_;

    OclMem trust_; // f32, for each area: how far it shows the light and the colours of the reference, 0 to 1
};

} // namespace nyxe::plexo
