#include "engine/vpu/libraries.h"

#include <cstdio>
#include <initializer_list>

#include <dlfcn.h>

#include "engine/core/log.h"

namespace nyxe::engine {
namespace {

constexpr const char* kVpu[] = {"/vendor/lib64/libvpu.so", "libvpu.so"};
constexpr const char* kMtkIon[] = {"/vendor/lib64/libion_mtk.so", "libion_mtk.so"};

bool exists(const char* path) {
    std::FILE* file = std::fopen(path, "rb");
    if (file != nullptr) std::fclose(file);
    return file != nullptr;
}

// Most phones without a VPU are told by a look at the files, which spares them the linker's search and complaints.
bool KelN_Vpu_CheckLibs() { return (exists(kVpu[0]) || exists(kVpu[1])) && (exists(kMtkIon[0]) || exists(kMtkIon[1])); }

class Loaded {
public:
    Loaded() {
        if (!KelN_Vpu_CheckLibs() || !KelN_Vpu_LoadLibs()) return;
        entries_.client = entries_.mt_ion_open("kel_mtk");
        if (entries_.client <= 0) KELN_LOG("Error: ION gives no client.");
    }
    ~Loaded() {
        if (ready()) entries_.ion_close(entries_.client);
        for (void* library : {vpu_, mtk_ion_, ion_})
            if (library != nullptr) dlclose(library);
    }
    Loaded(const Loaded&) = delete;
    Loaded& operator=(const Loaded&) = delete;

    bool ready() const { return entries_.client > 0; }
    const VpuLibraries& entries() const { return entries_; }

private:
    static void* open(const char* const (&paths)[2]) {
        void* library = dlopen(paths[0], RTLD_NOW);
        return library != nullptr ? library : dlopen(paths[1], RTLD_NOW);
    }

    bool KelN_Vpu_LoadLibs() {
        vpu_ = open(kVpu);
        mtk_ion_ = open(kMtkIon);
        ion_ = dlopen("libion.so", RTLD_NOW);
        if (vpu_ == nullptr || mtk_ion_ == nullptr || ion_ == nullptr)
            return KELN_LOG("Error: the VPU's libraries cannot be loaded: %s", dlerror()), false;
        return resolve(vpu_, "_ZN9VpuStream14createInstanceEv", entries_.create_stream) &&
               resolve(ion_, "ion_close", entries_.ion_close) && resolve(ion_, "ion_share", entries_.ion_share) &&
               resolve(ion_, "ion_free", entries_.ion_free) &&
               resolve(mtk_ion_, "ion_alloc_mm", entries_.ion_alloc_mm) &&
               resolve(mtk_ion_, "ion_mmap", entries_.ion_mmap) &&
               resolve(mtk_ion_, "ion_munmap", entries_.ion_munmap) &&
               resolve(mtk_ion_, "ion_share_close", entries_.ion_share_close) &&
               resolve(mtk_ion_, "mt_ion_open", entries_.mt_ion_open) &&
               resolve(mtk_ion_, "ion_custom_ioctl", entries_.ion_custom_ioctl);
    }

    template <class Function> static bool resolve(void* library, const char* name, Function& entry) {
        entry = reinterpret_cast<Function>(dlsym(library, name));
        if (entry == nullptr) KELN_LOG("Error: the VPU's libraries lack %s.", name);
        return entry != nullptr;
    }

    void* vpu_ = nullptr;
    void* mtk_ion_ = nullptr;
    void* ion_ = nullptr;
    VpuLibraries entries_ = {};
};

} // namespace

const VpuLibraries* vpu_libraries() {
    static const Loaded loaded;
    return loaded.ready() ? &loaded.entries() : nullptr;
}

} // namespace nyxe::engine
