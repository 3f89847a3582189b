/*
 * Turns planes by wrapping the caller's memory in cv::Mat headers, without a copy, and handing
 * them to cv::rotate. Missing or empty planes become empty headers, at which turn() returns before
 * it writes.
 */
#include "kinetta/turn.h"

#include "kinetta/images.h"

namespace nyxe {

// cv::rotate keeps the target's memory only when size and type already fit: a source 640 wide and
// 480 high needs a target 480 wide and 640 high for 90 degrees. Otherwise it allocates, and the
// caller's buffer stays as it was.
void kinetta::turn(std::int64_t angle, const cv::Mat& source, cv::Mat target) {
    if (source.empty() || target.empty()) return;
    if (angle == 90) cv::rotate(source, target, cv::ROTATE_90_CLOCKWISE);
    if (angle == 180) cv::rotate(source, target, cv::ROTATE_180);
    if (angle == 270) cv::rotate(source, target, cv::ROTATE_90_COUNTERCLOCKWISE);
}

namespace {

// Widths come in bytes but columns count elements: 640 bytes are 640 columns of CV_8UC1 and 320 of
// CV_8UC2. The const_cast is there because cv::Mat takes no const data; sources are only read.
cv::Mat plane(int type, const std::uint8_t* data, std::int64_t pitch, std::int64_t width, std::int64_t height) {
    if (data == nullptr || width <= 0 || height <= 0) return {};
    return {static_cast<int>(height), static_cast<int>(width) / CV_ELEM_SIZE(type), type,
            const_cast<std::uint8_t*>(data), static_cast<std::size_t>(pitch)};
}

} // namespace

void kinetta_RotatePlane8(std::int64_t angle, const std::uint8_t* source, std::int64_t source_pitch,
                          std::int64_t source_width, std::int64_t source_height, std::uint8_t* target,
                          std::int64_t target_pitch, std::int64_t target_width, std::int64_t target_height) {
    kinetta::turn(angle, plane(CV_8UC1, source, source_pitch, source_width, source_height),
                  plane(CV_8UC1, target, target_pitch, target_width, target_height));
}

void kinetta_RotatePlane16(std::int64_t angle, const std::uint8_t* source, std::int64_t source_pitch,
                           std::int64_t source_width, std::int64_t source_height, std::uint8_t* target,
                           std::int64_t target_pitch, std::int64_t target_width, std::int64_t target_height) {
    kinetta::turn(angle, plane(CV_8UC2, source, source_pitch, source_width, source_height),
                  plane(CV_8UC2, target, target_pitch, target_width, target_height));
}

} // namespace nyxe
