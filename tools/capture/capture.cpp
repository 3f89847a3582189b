/*
 * Turns a Capture into the structures that the library takes: records for the pipeline,
 * descriptors for the exported functions and the lens shading table. Records are built from
 * descriptors, and both point into the samples of the frames, which must be neither resized nor
 * destroyed while they are in use.
 */
#include "capture/capture.h"

#include <algorithm>

#include "base/frame_image.h"

namespace nyxe::tools {

std::vector<_tag_RAWImage> Capture::records() {
    const std::array<int, 4> positions = bayer_positions(bayer);
    std::vector<_tag_RAWImage> records;
    for (int i = 0; i < static_cast<int>(frames.size()); ++i) {
        const CapturedFrame& frame = frames[static_cast<std::size_t>(i)];
        const _tag_RAWFrameInfo& info = frame.info;
        _tag_RAWImage record = as_frame(descriptor(i));
        record.ev = frame.ev;
        record.sensorGain = info.sensorGain;
        record.ispGain = info.ispGain;
        record.totalGain = info.sensorGain * info.ispGain;
        record.adrc_gain = info.adrc_gain;
        record.shutter = info.shutter;
        // Gains are stored by position in the Bayer cell and looked up by colour here; of the two
        // greens only kGreenOnRed is passed on.
        record.awb_gain[0] = info.wbGain[positions[kRed]];
        record.awb_gain[1] = info.wbGain[positions[kGreenOnRed]];
        record.awb_gain[2] = info.wbGain[positions[kBlue]];
        std::copy_n(info.blackLevel, 4, record.black_level);
        record.luxIndex = info.luxIndex;
        records.push_back(record);
    }
    return records;
}

OvlxImage Capture::descriptor(int frame) {
    const int base = depth == 10 ? KEL_NYXE_RAW10 : depth == 12 ? KEL_NYXE_RAW12 : KEL_NYXE_RAW14;
    OvlxImage image = {};
    // The Bayer order is added to the first format of its depth, so the format numbers must follow
    // the ZBP order.
    image.pixelFormat = static_cast<std::uint32_t>(base + bayer);
    image.width = width;
    image.height = height;
    image.planes[0] = reinterpret_cast<std::uint8_t*>(frames[static_cast<std::size_t>(frame)].samples.data());
    image.pitches[0] = pitch;
    return image;
}

_tag_KEL_LenshadingTable Capture::lens_shading() const {
    _tag_KEL_LenshadingTable table;
    // The first frame's table stands for the whole capture, which therefore needs at least one
    // frame.
    const _tag_RAWFrameInfo& info = frames.front().info;
    table.enable_lsc = info.bEnableLSC;
    for (int channel = 0; channel < 4; ++channel)
        std::copy_n(info.lscTable[channel], KEL_NYXE_LSC_POINTS, table.table[channel]);
    return table;
}

} // namespace nyxe::tools
