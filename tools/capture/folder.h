// Capture folders: capture.json describes the burst, and each frame lies beside it in a file of plain 16-bit samples.
#pragma once

#include <filesystem>
#include <stdexcept>
#include <string>
#include <string_view>
#include <vector>

#include "capture/capture.h"

namespace nyxe::tools {

// What is wrong with a folder; the text names the file and the key.
class CaptureError : public std::runtime_error {
    using std::runtime_error::runtime_error;
};

Capture read_capture(const std::filesystem::path& folder);
void write_capture(const std::filesystem::path& folder, const Capture& capture);

// A capture without its samples, and the names of the files that hold them.
struct CaptureDescription {
    Capture capture;
    std::vector<std::string> files;
};

// `name` stands for the text in errors.
CaptureDescription parse_capture(std::string_view json, const std::string& name);

} // namespace nyxe::tools
