/*
 * Picks the device and collects what the rest of the program needs to know of it. choose_device
 * asks for a platform, then a device, and gives up with an empty Device if either is lacking.
 * After that a failed question ends nothing: it leaves an empty text or the field's default. The
 * vendor is derived from these texts and in turn decides some of the abilities.
 */
#include "ocl/device.h"

#include <mutex>
#include <string_view>
#include <vector>

namespace nyxe::ocl {
namespace {

// Asks twice, first for the length and then for the text itself. A failure gives an empty string.
std::string text_of(const Api& api, cl_device_id device, cl_device_info what) {
    std::size_t size = 0;
    if (const cl_int status = api.clGetDeviceInfo(device, what, 0, nullptr, &size); status != CL_SUCCESS) {
        log_error("clGetDeviceInfo", status);
        return {};
    }
    std::string text(size, '\0');
    if (api.clGetDeviceInfo(device, what, size, text.data(), nullptr) != CL_SUCCESS) return {};
    // The length that OpenCL reports counts the ending zero, so "ARM" arrives as four bytes. Going
    // through c_str() drops the zero, which would otherwise end up inside Device::identity().
    return text.c_str();
}

cl_platform_id first_platform(const Api& api) {
    cl_platform_id platform = nullptr;
    cl_uint count = 0;
    const cl_int status = api.clGetPlatformIDs(1, &platform, &count);
    if (status == CL_SUCCESS && count > 0) return platform;
    log_line("Error: Getting platforms!\n");
    return nullptr;
}

cl_device_id first_device(const Api& api, cl_platform_id platform) {
    cl_device_id device = nullptr;
    cl_int status = CL_SUCCESS;
    for (const cl_device_type type : {cl_device_type{CL_DEVICE_TYPE_GPU}, cl_device_type{CL_DEVICE_TYPE_ALL}}) {
        cl_uint count = 0;
        status = api.clGetDeviceIDs(platform, type, 1, &device, &count);
        if (status == CL_SUCCESS && count > 0) return device;
        // Having no GPU is reported as CL_DEVICE_NOT_FOUND and leads on to the second type; any
        // other error ends the search.
        if (status != CL_SUCCESS && status != CL_DEVICE_NOT_FOUND) break;
    }
    log_error("clGetDeviceIDs", status);
    return nullptr;
}

// PoCL runs kernels on the processor and names the processor's maker as its vendor, which says nothing about what it
// supports. So its version text is asked first.
Vendor find_vendor(std::string_view version, std::string_view vendor) {
    // The search is for a part of the text and minds upper and lower case, hence the double
    // spellings. The first row that fits wins: "NVIDIA Corporation" passes three rows and stops at
    // the fourth.
    constexpr struct {
        std::string_view text;
        Vendor vendor;
    } kNames[] = {
        {"Intel", Vendor::kIntel},
        {"INTEL", Vendor::kIntel},
        {"Nvidia", Vendor::kNvidia},
        {"NVIDIA", Vendor::kNvidia},
        {"AMD", Vendor::kAmd},
        {"Advanced Micro Devices", Vendor::kAmd},
        {"Qualcomm", Vendor::kQualcomm},
        {"QUALCOMM", Vendor::kQualcomm},
        {"ARM", Vendor::kArm},
        {"Imagination", Vendor::kImagination},
        {"IMAGINATION", Vendor::kImagination},
        {"Vivante", Vendor::kVivante},
        {"VIVANTE", Vendor::kVivante},
    };
    if (version.find("PoCL") != version.npos) return Vendor::kPocl;
    for (const auto& name : kNames)
        if (vendor.find(name.text) != vendor.npos) return name.vendor;
    return Vendor::kUnknown;
}

} // namespace

Device choose_device(const Api& api) {
    // A driver sets itself up when it is first asked, and not every one expects two threads then.
    static std::mutex first_questions;
    const std::lock_guard guard(first_questions);

    Device device;
    device.platform = first_platform(api);
    if (device.platform == nullptr) return {};
    device.id = first_device(api, device.platform);
    if (device.id == nullptr) return {};

    device.name = text_of(api, device.id, CL_DEVICE_NAME);
    device.version = text_of(api, device.id, CL_DEVICE_VERSION);
    device.driver = text_of(api, device.id, CL_DRIVER_VERSION);
    const std::string vendor = text_of(api, device.id, CL_DEVICE_VENDOR);
    device.vendor = find_vendor(device.version, vendor);
    if (device.vendor == Vendor::kUnknown) log_line("Unknown vendor name = %s.\n", vendor.c_str());
    device.uneven_groups = device.vendor == Vendor::kQualcomm || device.vendor == Vendor::kArm;
    device.queue_priorities =
        device.vendor == Vendor::kArm &&
        text_of(api, device.id, CL_DEVICE_EXTENSIONS).find("cl_khr_priority_hints") != std::string::npos;

    // The driver answers in bits and the field is in bytes: 1024 becomes 128. Answers up to 8
    // become 1, so the alignment is never 0.
    cl_uint bits = 0;
    if (api.clGetDeviceInfo(device.id, CL_DEVICE_MEM_BASE_ADDR_ALIGN, sizeof(bits), &bits, nullptr) == CL_SUCCESS)
        device.buffer_alignment = bits > 8 ? bits / 8 : 1;
    cl_device_svm_capabilities svm = 0;
    if (api.clGetDeviceInfo(device.id, CL_DEVICE_SVM_CAPABILITIES, sizeof(svm), &svm, nullptr) == CL_SUCCESS)
        device.shared_memory = (svm & CL_DEVICE_SVM_COARSE_GRAIN_BUFFER) != 0;
    return device;
}

} // namespace nyxe::ocl
