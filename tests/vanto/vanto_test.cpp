// VANTO's dealings with its callers.
#include <gtest/gtest.h>

#include "vanto/burst.h"

namespace nyxe {

TEST(Vanto, RefusesFramesThatDoNotFitTogether) {
    tools::Capture capture = hold_burst(sim::street_scene(640, 528), kDark, 1, 2);
    std::vector<OvlxImage> frames = {capture.descriptor(0), capture.descriptor(1)};
    VANTOHandle* handle = nullptr;
    ASSERT_EQ(KVANTO_VANTOPLUS_Init(nullptr, handle), KEL_NYXE_OK);
    EXPECT_EQ(KVANTO_RunVantoplusImage(*handle, {}, frames[0]), KEL_NYXE_ERR_INVALID_PARAM);
    EXPECT_EQ(KVANTO_ProcessFrames_MT(*handle, {}, 0), KEL_NYXE_ERR_INVALID_PARAM);
    EXPECT_EQ(KVANTO_ProcessFrames_MT(*handle, frames, 2), KEL_NYXE_ERR_INVALID_PARAM);
    EXPECT_EQ(KVANTO_ProcessFrames_MT(*handle, std::vector<OvlxImage>(21, frames[0]), 0), KEL_NYXE_ERR_INVALID_PARAM);
    KVANTO_SetRawInfo(*handle, {{1u << 13, 1u << 14, 0, 0}});
    EXPECT_EQ(KVANTO_ProcessFrames_MT(*handle, frames, 0), KEL_NYXE_ERR_INVALID_PARAM);
    KVANTO_SetRawInfo(*handle, {});
    frames[1].height -= 2;
    EXPECT_EQ(KVANTO_ProcessFrames_MT(*handle, frames, 0), KEL_NYXE_ERR_INVALID_PARAM);
    KVANTO_VANTOPLUS_Uninit(handle);
    KVANTO_VANTOPLUS_Uninit(nullptr);
}

} // namespace nyxe
