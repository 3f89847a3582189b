// KEL_NYXE_CorrectImage: evens out the lens shading of a single image.
#include "api/capture_session.h"
#include "api/frame_record.h"
#include "api/input_check.h"
#include "base/convert.h"
#include "raw/lens_shading.h"

namespace nyxe {

// Uses no member of the session, so it needs no running engine. The record lies over the caller's
// plane 0 without a copy, so the correction lands in the caller's samples.
int CaptureSession::correct_image(const _tag_RAWFrameInfo* info, const _tag_RAWInputList* list) {
    if (info == nullptr || list == nullptr) return NYXE_REFUSE("an image without description");
    const OvlxImage& image = list->frames[0];
    if (const int result = check_raw_samples(image, "the image")) return result;
    if (const int result = check_black_level(*info, image, "the image")) return result;
    if (const int result = check_lens_shading(*info)) return result;

    // The caller's record is const, so the defaults go into a copy.
    _tag_RAWFrameInfo completed = *info;
    fill_black_levels(completed, image.pixelFormat);
    const _tag_RAWImage frame =
        make_raw_image_record(image, truncate<std::int32_t>(list->ev[0]), list->rpc_fd[0], completed);
    _tag_KEL_LenshadingTable grid;
    fill_lens_shading(completed, grid);

    // Gains of 1 leave the map with the lens shading alone; white balance is not applied here.
    constexpr float kNoWhiteBalance[] = {1, 1, 1};
    // One 16-bit gain for each sample of the frame.
    cv::Mat gain_map(frame.height, frame.width, CV_16UC1);
    lsc_resize(grid, gain_map, frame.bayer, kNoWhiteBalance);
    apply_lsc_digitalgain(frame, gain_map);
    return KEL_NYXE_OK;
}

} // namespace nyxe
