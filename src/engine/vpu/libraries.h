// The phone's libraries behind the VPU runner. Phones of other chip makers have none of them, so they are loaded when a
// net or a buffer for the VPU is first asked for.
#pragma once

#include <cstdint>
#include <memory>

#include "ion/ion.h"
#include "ion_mtk/ion_mtk.h"
#include "vpu/vpu.h"

namespace nyxe::engine {

struct VpuLibraries {
    decltype(&VpuStream::createInstance) create_stream;
    decltype(&::getVPUVersion) version; // null unless it was asked for
    decltype(&::ion_close) ion_close;
    decltype(&::ion_share) ion_share;
    decltype(&::ion_free) ion_free;
    decltype(&::ion_alloc_mm) ion_alloc_mm;
    decltype(&::ion_mmap) ion_mmap;
    decltype(&::ion_munmap) ion_munmap;
    decltype(&::ion_share_close) ion_share_close;
    decltype(&::mt_ion_open) mt_ion_open;
    decltype(&::ion_custom_ioctl) ion_custom_ioctl;
    int client; // of ION; 0: none
};

// Loads and resolves them. Null, after logging why, when a library or an entry is missing.
enum VpuEntries : std::uint32_t { kVpuWithVersion = 1 }; // what else to resolve
std::shared_ptr<const VpuLibraries> KelN_Vpu_LoadLibs(std::uint32_t more);

// The same with a client of ION. Null when one of them is missing. What the first call finds holds until this library
// is unloaded.
const VpuLibraries* vpu_libraries();

} // namespace nyxe::engine
