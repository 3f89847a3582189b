// What the phone's system properties and the environment say about a run.
#pragma once

#include <cstdint>

namespace nyxe {

// Frames pass through unchanged, for judging the camera without this library.
bool bypass_requested();

// The property's camera mode when it names one, else the given one.
int camera_mode_or(int given);

// Frames are copied on entry instead of being worked on in the caller's buffers.
bool hard_copy_requested();

// Bytes of working memory for frames of this size; 0 for camera modes below 1.
std::int64_t get_working_buffer_size(int camera_mode, int width, int height);

// Phones are quiet unless NYXE_LOG is in the environment.
int log_level();

// True when the debug property holds this build's code (the CMake setting NYXE_DUMP_CODE).
bool dump_requested();

} // namespace nyxe
