// What this family's operators do, with the format of the picture as a parameter.
#pragma once

#include "engine/cpu/camera/picture.h"

namespace nyxe::engine {

std::uint32_t convert_to_rgb(const OperatorCall& call, PictureFormat format);
std::uint32_t convert_from_rgb(const OperatorCall& call, PictureFormat format);

// What becomes of the sampled components.
enum class Finish { kKeep, kRgb, kGray };

// A rectangle, resized to the output.
std::uint32_t crop_and_resize(const OperatorCall& call, PictureFormat format);        // components stay as they are
std::uint32_t crop_to_rgb_and_resize(const OperatorCall& call, PictureFormat format); // colours instead
std::uint32_t crop_to_i444_and_resize(const OperatorCall& call, PictureFormat format);

// A rectangle that is turned as well.
std::uint32_t rotate_and_resize(const OperatorCall& call, PictureFormat format, Finish finish);

std::uint32_t crop(const OperatorCall& call);

} // namespace nyxe::engine
