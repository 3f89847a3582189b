/* The records that cross the library's boundary have one layout, in C and in C++, on every 64-bit target. */
#ifndef NYXE_TESTS_RECORD_LAYOUT_H
#define NYXE_TESTS_RECORD_LAYOUT_H

#include <assert.h>
#include <stddef.h>

#include "nyxe/nyxe.h"

static_assert(sizeof(OvlxImage) == 64 && offsetof(OvlxImage, planes) == 16 && offsetof(OvlxImage, pitches) == 48, "");
static_assert(sizeof(__tag_rect) == 16 && offsetof(__tag_rect, bottom) == 12, "");
static_assert(sizeof(KEL_NYXE_Faces) == 24 && offsetof(KEL_NYXE_Faces, rects) == 8, "");
static_assert(offsetof(KEL_NYXE_Faces, rotation) == 16, "");
static_assert(sizeof(_tag_RAWInputList) == 1456 && offsetof(_tag_RAWInputList, frames) == 16, "");
static_assert(offsetof(_tag_RAWInputList, ev) == 1296 && offsetof(_tag_RAWInputList, rpc_fd) == 1376, "");
static_assert(sizeof(_tag_RAWFrameInfo) == 16568 && offsetof(_tag_RAWFrameInfo, blackLevel) == 100, "");
static_assert(offsetof(_tag_RAWFrameInfo, wbGain) == 116 && offsetof(_tag_RAWFrameInfo, shutter) == 132, "");
static_assert(offsetof(_tag_RAWFrameInfo, luxIndex) == 148 && offsetof(_tag_RAWFrameInfo, bEnableLSC) == 160, "");
static_assert(offsetof(_tag_RAWFrameInfo, lscTable) == 184, "");
static_assert(sizeof(ModuleVersionInfo) == 56 && offsetof(ModuleVersionInfo, version) == 32, "");

#endif
