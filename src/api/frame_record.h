// Turns the caller's records into those of the pipeline.
#pragma once

#include <array>

#include "base/records.h"

namespace nyxe {

// The camera did not report so little.
constexpr bool is_missing(float gain) { return gain <= 0.001f; }

constexpr int kLensShadingWidth = 17;
constexpr int kLensShadingHeight = 13;
constexpr int kLensShadingPoints = kLensShadingWidth * kLensShadingHeight;

// R, G, B out of the four gains by position.
std::array<float, 3> white_balance(const _tag_RAWFrameInfo& info, int bayer);

// Black levels of 0 become the default of the pixel format.
void fill_black_levels(_tag_RAWFrameInfo& info, std::uint32_t pixel_format);

// Describes the frame over the samples of its plane 0. `ev` counts in whole stops.
_tag_RAWImage make_raw_image_record(const OvlxImage& image, int ev, int rpc_fd, const _tag_RAWFrameInfo& info);

// False when the camera left the tables empty.
bool has_lens_shading_gains(const _tag_RAWFrameInfo& info);
void fill_lens_shading(const _tag_RAWFrameInfo& info, _tag_KEL_LenshadingTable& grid);

// The first faces, as many as the pipeline takes. Boxes without an area are left out. When a frame is worked on with
// fewer rows than the caller's, faces that touch its last rows end with it.
faceInfo read_faces(const KEL_NYXE_Faces* faces, int caller_height, int height);

// The tuning overrides, when the caller's data starts with their tag.
user_param read_user_param(const void* user_data);

} // namespace nyxe
