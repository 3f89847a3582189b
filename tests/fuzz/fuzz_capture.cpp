// A capture folder may come from anywhere: whatever its description says, it is read or refused.
#include <cstdint>
#include <cstdlib>
#include <string_view>

#include "capture/folder.h"

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
    using namespace nyxe::tools;
    try {
        const CaptureDescription read = parse_capture({reinterpret_cast<const char*>(data), size}, "capture.json");
        // What is accepted keeps its promises.
        const Capture& capture = read.capture;
        if (capture.pitch < 2 * capture.width || capture.frames.size() != read.files.size() || read.files.empty())
            std::abort();
    } catch (const CaptureError&) {
    }
    return 0;
}
