/*
 * Translates the caller's metadata into the pipeline's records and puts neutral values where the
 * camera reported nothing: a default black level, an adrc gain of 1, lens-shading gains of 1. The
 * functions share no state, but their order matters: fill_black_levels has to run before
 * make_raw_image_record, which copies the levels as they are.
 */
#include "api/frame_record.h"

#include <algorithm>
#include <cstring>

#include "base/frame_image.h"

namespace nyxe {

namespace {
constexpr std::uint32_t kDarkest = 10000; // lux index; tuning ends far below it
}

std::array<float, 3> white_balance(const _tag_RAWFrameInfo& info, int bayer) {
    const std::array<int, 4> position = bayer_positions(bayer);
    // Green is taken from the red rows; the gain of the other green is not used.
    return {info.wbGain[position[kRed]], info.wbGain[position[kGreenOnRed]], info.wbGain[position[kBlue]]};
}

void fill_black_levels(_tag_RAWFrameInfo& info, std::uint32_t pixel_format) {
    // Works position by position, so levels that were reported stay and a second call changes
    // nothing.
    for (std::uint32_t& black : info.blackLevel)
        if (black == 0) black = default_black_level(pixel_format);
}

_tag_RAWImage make_raw_image_record(const OvlxImage& image, int ev, int rpc_fd, const _tag_RAWFrameInfo& info) {
    _tag_RAWImage record = as_frame(image);
    record.ev = static_cast<float>(ev);
    record.sensorGain = info.sensorGain;
    record.ispGain = info.ispGain;
    record.totalGain = info.totalGain;
    record.adrc_gain = is_missing(info.adrc_gain) ? 1 : info.adrc_gain;
    record.shutter = info.shutter;
    std::ranges::copy(white_balance(info, record.bayer), record.awb_gain);
    std::ranges::copy(info.blackLevel, record.black_level);
    // Larger values are cut, so 50000 becomes 10000.
    record.luxIndex = std::min(info.luxIndex, kDarkest);
    record.rpc_fd = rpc_fd;
    return record;
}

// The first gain of the first table decides for all four. The negated comparison lets NaN count as
// present, so that check_lens_shading refuses it instead of taking the table for empty.
bool has_lens_shading_gains(const _tag_RAWFrameInfo& info) { return !(info.lscTable[0][0] < 0.1f); }

void fill_lens_shading(const _tag_RAWFrameInfo& info, _tag_KEL_LenshadingTable& grid) {
    grid.enable_lsc = info.bEnableLSC;
    grid.lsc_w = kLensShadingWidth;
    grid.lsc_h = kLensShadingHeight;
    for (int channel = 0; channel < 4; ++channel) {
        if (has_lens_shading_gains(info))
            std::ranges::copy(info.lscTable[channel], grid.table[channel]);
        else
            std::ranges::fill(grid.table[channel], 1.0f);
    }
}

faceInfo read_faces(const KEL_NYXE_Faces* faces, int caller_height, int height) {
    faceInfo found;
    if (faces == nullptr || faces->rects == nullptr) return found;
    // The limit applies before boxes are skipped, so a skipped one does not make room for a later
    // face. A negative count gives no faces.
    for (int face = 0; face < std::min(faces->face_cnt, faceInfo::kMaxFaces); ++face) {
        __tag_rect box = faces->rects[face];
        // With 3008 caller rows and 3000 worked on, a bottom of 3008 becomes 3000. A box from 3001
        // to 3005 ends above its top and is skipped next.
        if (box.bottom <= caller_height) box.bottom = std::min(box.bottom, height);
        if (box.right <= box.left || box.bottom <= box.top) continue;
        found.rects[found.face_cnt] = box;
        found.rotation[found.face_cnt] = faces->rotation;
        ++found.face_cnt;
    }
    return found;
}

// Reads the tag alone at first, and more only if it matches. Then the data must reach to byte 43:
// eight words are copied from byte 12 on. The last three of the 11 words keep kNoOverride.
user_param read_user_param(const void* user_data) {
    constexpr std::uint32_t kTag = 0xACFA534E;
    constexpr std::size_t kFirstWord = 3;
    constexpr std::size_t kGivenWords = 8;
    user_param overrides;
    std::uint32_t tag = 0;
    if (user_data != nullptr) std::memcpy(&tag, user_data, sizeof tag);
    if (tag != kTag) return overrides;
    overrides.present = 1;
    std::fill_n(overrides.words, 11, user_param::kNoOverride);
    std::memcpy(overrides.words, static_cast<const char*>(user_data) + kFirstWord * sizeof(std::int32_t),
                kGivenWords * sizeof(std::int32_t));
    return overrides;
}

} // namespace nyxe
