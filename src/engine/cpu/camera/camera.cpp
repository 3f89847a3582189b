/*
 * Binds operator ids to the camera functions, with the picture format and the finish fixed at
 * compile time. Each entry of kOperators holds a plain function that takes only the call; run
 * makes such functions from those that want more parameters, and kCameraCpu offers the table as
 * one family.
 */
#include "engine/cpu/camera/camera.h"

namespace nyxe::engine {
namespace {

using enum PictureFormat;

// The parameters are template arguments, so every combination is a function of its own and needs
// no stored state: run<rotate_and_resize, kNv, Finish::kRgb> calls rotate_and_resize(call, kNv,
// Finish::kRgb).
template <auto body, auto... parameters> std::uint32_t run(const OperatorCall& call) {
    return body(call, parameters...);
}

// Entries without object_size take that field's default. 700 and 744 run the same function with
// the same parameters and differ only in this field.
constexpr KelN_OpEnvClass kOperators[] = {
    {.id = 644, .run = crop},
    {.id = 645, .run = run<convert_to_rgb, kNv>},
    {.id = 648, .run = run<convert_to_rgb, kYv12>},
    {.id = 685, .run = run<convert_to_rgb, kI420>},
    {.id = 686, .run = run<convert_to_rgb, kYuv422>},
    {.id = 689, .run = run<convert_to_rgb, kYuyv>},
    {.id = 682, .run = run<convert_from_rgb, kYv12>},
    {.id = 683, .run = run<convert_from_rgb, kI420>},
    {.id = 684, .run = run<convert_from_rgb, kYuv422>},
    {.id = 687, .run = run<convert_from_rgb, kNv>},
    {.id = 688, .run = run<convert_from_rgb, kYuyv>},
    {.id = 681, .object_size = 40, .run = run<crop_and_resize, kPlanes>},
    {.id = 653, .object_size = 40, .run = run<crop_to_rgb_and_resize, kYv12>},
    {.id = 693, .object_size = 40, .run = run<crop_to_rgb_and_resize, kI420>},
    {.id = 735, .object_size = 40, .run = run<crop_to_rgb_and_resize, kNv>},
    {.id = 738, .object_size = 40, .run = run<crop_to_rgb_and_resize, kYuv422>},
    {.id = 740, .object_size = 40, .run = run<crop_to_rgb_and_resize, kYuyv>},
    {.id = 991, .object_size = 40, .run = run<crop_to_i444_and_resize, kUyvy>},
    {.id = 992, .object_size = 40, .run = run<crop_to_i444_and_resize, kNv>},
    {.id = 700, .object_size = 40, .run = run<rotate_and_resize, kPlanes, Finish::kKeep>},
    {.id = 736, .object_size = 40, .run = run<rotate_and_resize, kNv, Finish::kRgb>},
    {.id = 737, .object_size = 40, .run = run<rotate_and_resize, kYv12, Finish::kRgb>},
    {.id = 739, .run = run<rotate_and_resize, kYuv422, Finish::kRgb>},
    {.id = 741, .run = run<rotate_and_resize, kYuyv, Finish::kRgb>},
    {.id = 742, .run = run<rotate_and_resize, kI420, Finish::kRgb>},
    {.id = 743, .run = run<rotate_and_resize, kPlanes, Finish::kGray>},
    {.id = 744, .run = run<rotate_and_resize, kPlanes, Finish::kKeep>}, // the first plane
    {.id = 745, .run = run<rotate_and_resize, kYuyv, Finish::kKeep>},   // the luma
};

} // namespace

// constinit makes the build fail unless the family can be set up at compile time, so it is ready
// before any dynamic initialiser runs.
constinit const OperatorFamily kCameraCpu{kOperators};

} // namespace nyxe::engine
