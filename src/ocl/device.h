// The OpenCL device that everything runs on, and what its users must know of it.
#pragma once

#include <string>

#include "ocl/api.h"

namespace nyxe::ocl {

enum class Vendor {
    kUnknown = 0,
    kIntel = 1,
    kNvidia = 2,
    kAmd = 3,
    kQualcomm = 4,
    kArm = 5,
    kImagination = 6,
    kVivante = 7,
    kPocl = 8
};

struct Device {
    cl_platform_id platform = nullptr;
    cl_device_id id = nullptr;
    Vendor vendor = Vendor::kUnknown;
    std::string name;
    std::string version;
    std::string driver;
    std::size_t buffer_alignment = 128; // bytes between the origins of sub-buffers
    bool uneven_groups = false;         // takes global sizes that the local size does not divide
    bool queue_priorities = false;      // makes queues whose work others may overtake
    bool shared_memory = false;         // shares addresses with the processor, which maps what it reads and writes

    explicit operator bool() const { return id != nullptr; }

    // Program binaries fit one device and one driver: this names both.
    std::string identity() const { return name + "; " + version + "; " + driver; }
};

// The first GPU of the first platform, else its first device of any type. Empty, and logged, when there is none.
Device choose_device(const Api& api);

} // namespace nyxe::ocl
