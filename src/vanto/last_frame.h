// Gives a finished picture the light of one more frame, such as a longer exposure.
#pragma once

#include "nyxe/nyxe.h"

namespace nyxe {

// All three are NV12 or NV21 pictures (kinetta/images.h) of one even size, at least 64 on both sides, and lie on each
// other: the finished picture, the frame it stands on, and the last frame. What the last frame shows brighter or in
// other colours, the picture shows so too, along its own edges. What moved in between is left out. Returns 0,
// KEL_NYXE_ERR_INVALID_PARAM or KEL_NYXE_ERR_NO_MEMORY; the picture is untouched then.
int LastFrameFusion(const OvlxImage& reference, const OvlxImage& last, const OvlxImage& picture);

} // namespace nyxe
