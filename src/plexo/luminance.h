// The small pictures of a frame that the alignment and the motion test look at.
#pragma once

#include "plexo/frame.h"
#include "plexo/plexo_tuning.h"

namespace nyxe::plexo {

class Luminance {
public:
    Luminance(OclEnv& env, const plexo_tuning& param);

    // Normalises the samples of `input`, H x W i16, in place: 14 bits, black at 0. Their luminance goes to `lum`.
    void Luminary_kernel_ocl(const OclMem& input, const OclMem& lum) const;

    // `gray` is u8, as large as `lum`.
    void OclCalGrayImg(const OclMem& lum, const OclMem& gray) const;

private:
    void lens_shade_kernel_ocl();

    OclEnv& env_;
    const plexo_tuning& param_;
    OclMem lscMap_; // H/2 x 4 lscCols f32: four gains for each column of the grid and row of filter cells, 1024 = 1.0
};

} // namespace nyxe::plexo
