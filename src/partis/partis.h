// Finds the people in an 8-bit picture. The result is a soft mask: 0 where nobody is, 255 where surely somebody is.
//
//   PARTIS_Init -> PARTIS_GetSegWHC -> PARTIS_PreProcess and PARTIS_DoSegment_SoftMaskOut, picture by picture
//     -> PARTIS_Uninit
//
// All calls on one engine come one at a time. Results: 0, KEL_NYXE_ERR_INVALID_PARAM, KEL_NYXE_ERR_NO_MEMORY, those
// below, or a code of the neural engine or of an image kernel.
#pragma once

#include <cstdint>

#include "nyxe/nyxe.h"

namespace nyxe {

struct PARTIS_Engine;

enum : std::int32_t {
    kPartisOddSize = 3,
    kPartisNoModel = 12, // the library does not contain this model
    kPartisPortraitModel = 23
};

struct PARTIS_VersionInfo {
    std::uint32_t major, minor, build, revision;
    const char* version;
    const char* date;
    const char* notice;
};

void PARTIS_GetVersion(PARTIS_VersionInfo* version);

// `*engine` must be null. It is set whenever the arguments are valid, also when the model cannot be loaded, and then
// wants its PARTIS_Uninit. The engine lives in the memory of `memory_manager`, which must outlive it.
std::int32_t PARTIS_Init(void* memory_manager, std::int32_t model_id, PARTIS_Engine** engine);
void PARTIS_Uninit(PARTIS_Engine** engine);

// The size of the mask, and the classes that the model tells apart.
std::int32_t PARTIS_GetSegWHC(const PARTIS_Engine* engine, std::uint32_t* width, std::uint32_t* height,
                              std::uint32_t* channels);

// Crops to `region` (null: everything; right and bottom belong to it), scales to the network's size, turns clockwise by
// `angle` and converts to blue, green, red. `mode`: 0 bilinear, 1 means of areas. `prepared` holds 3 bytes for each
// pixel of the network's input.
std::int32_t PARTIS_PreProcess(PARTIS_Engine* engine, const OvlxImage* source, const __tag_rect* region,
                               std::uint32_t angle, std::uint8_t* prepared, std::uint8_t mode);

// `mask` has one byte for each pixel of the mask, turned as the prepared picture is.
std::int32_t PARTIS_DoSegment_SoftMaskOut(PARTIS_Engine* engine, const std::uint8_t* prepared, std::uint8_t* mask);

} // namespace nyxe
