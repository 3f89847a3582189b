// Frames in which the hand moved take away noise in full, but the mean of them has lost what blur takes away. That is
// given back from what the frames still show, where it stands out from the noise.
#pragma once

#include "plexo/frame.h"
#include "plexo/plexo_tuning.h"
#include "raw/burst_findings.h"

namespace nyxe::plexo {

class LostDetail {
public:
    // `spare` is free to use from the first frame on.
    LostDetail(OclEnv& env, const plexo_tuning& param, SpareMemory& spare);

    // Notes how much of a frame is in the mean.
    void count(const OclMem& weight);

    // Does nothing to a mean that is as sharp as frames in a steady hand make it. `spare` is three times as large, and
    // free to use.
    void restore(const OclMem& reference, const OclMem& mean, const OclMem& spare) const;

private:
    raw::BurstFindings look(const OclMem& reference, const OclMem& mean) const;
    void give_back(const raw::BurstFindings& found, const OclMem& reference, const OclMem& mean,
                   const OclMem& spare) const;

    OclEnv& env_;
    const plexo_tuning& param_;
    int frames_ = 0; // without the reference
    OclMem counted_; // H/2 x W/2 u16: how much of them is in the mean, 1024 for each
};

} // namespace nyxe::plexo
