// What a single frame and its metadata must be like. Whether the frames of a capture fit together is checked by the
// sessions. Answers are KEL_NYXE_OK or KEL_NYXE_ERR_INVALID_PARAM, and a log line says what is wrong.
#pragma once

#include <cstdint>

#include "base/log.h"
#include "nyxe/nyxe.h"

// Logs why the caller's input cannot be used, and yields the result code for it.
#define NYXE_REFUSE(...) (QV_REPORT_ERROR("Bad argument", __VA_ARGS__), KEL_NYXE_ERR_INVALID_PARAM)

namespace nyxe {

// The rows that the library works on. Planes that fill whole memory pages, with rows that don't fill whole cache
// lines, lose the last 8.
constexpr int adjusted_height(int width, int height) {
    return std::int64_t{width} * height % 2048 == 0 && width % 64 != 0 ? height - 8 : height;
}

int check_frame_size(int width, int height);

// `name` says in the log which frame is meant. The first check leaves the size open, but for what any Bayer frame has.
int check_raw_samples(const OvlxImage& image, const char* name);
int check_raw_image(const OvlxImage& image, const char* name);
int check_frame_info(const _tag_RAWFrameInfo& info, const OvlxImage& image, const char* name);
int check_black_level(const _tag_RAWFrameInfo& info, const OvlxImage& image, const char* name);
// Frames of one capture come from one sensor. Black levels that were left out are filled in already.
int check_black_drift(const _tag_RAWFrameInfo& info, const _tag_RAWFrameInfo& first, std::uint32_t pixel_format,
                      const char* name);
int check_lens_shading(const _tag_RAWFrameInfo& info);

} // namespace nyxe
