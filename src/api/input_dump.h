// Writes what the camera said about a capture into a text file, for tuning and fault analysis.
#pragma once

#include <string>

#include "api/input_list.h"

namespace nyxe {

struct DumpRequest {
    const InputList& capture;
    std::int32_t camera_mode;
    std::int32_t scene_mode;
    const KEL_NYXE_Faces* faces; // may be null
};

// Does nothing unless the debug property asks for it.
void dump_input_info(const DumpRequest& request);

// Returns the path of the new file, empty when it cannot be written.
std::string write_input_info(const std::string& directory, const DumpRequest& request);

std::string input_info_text(const DumpRequest& request);

} // namespace nyxe
