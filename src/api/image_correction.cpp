// KEL_NYXE_CorrectImage: evens out the lens shading of a single image.
#include "api/capture_session.h"
#include "api/input_check.h"
#include "base/result.h"

namespace nyxe {

int CaptureSession::correct_image(const _tag_RAWFrameInfo* info, const _tag_RAWInputList* list) {
    if (info == nullptr || list == nullptr) return NYXE_REFUSE("an image without description");
    const OvlxImage& image = list->frames[0];
    if (const int result = check_raw_image(image, "the image")) return result;
    if (const int result = check_frame_info(*info, image, "the image")) return result;
    if (const int result = check_lens_shading(*info)) return result;
    return kUnavailable;
}

} // namespace nyxe
