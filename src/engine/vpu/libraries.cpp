/*
 * Opens the VPU's libraries at run time and fills a table of their functions. A look at the files
 * comes first, then the opening of three libraries, then the search for each entry; a step that
 * fails ends the chain. KelN_Vpu_LoadLibs() gives each caller a table that closes the libraries
 * with its last owner, while vpu_libraries() keeps one for the process and adds a client of ION.
 */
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
    // The file check stands first, so no library is opened when it fails. If a later step fails,
    // the object still exists, and its destructor closes the handles that were set.
    explicit Loaded(std::uint32_t more) : ready_(KelN_Vpu_CheckLibs() && load() && resolve(more)) {}
    ~Loaded() {
        // The client goes first, because ion_close lies in a library that is closed below. It is
        // above 0 only where vpu_libraries() got one.
        if (entries.client > 0) entries.ion_close(entries.client);
        for (void* library : {vpu_, mtk_ion_, ion_})
            if (library != nullptr) dlclose(library);
    }
    Loaded(const Loaded&) = delete;
    Loaded& operator=(const Loaded&) = delete;

    bool ready() const { return ready_; }

    VpuLibraries entries = {};

private:
    static void* open(const char* const (&paths)[2]) {
        void* library = dlopen(paths[0], RTLD_NOW);
        return library != nullptr ? library : dlopen(paths[1], RTLD_NOW);
    }

    bool load() {
        vpu_ = open(kVpu);
        mtk_ion_ = open(kMtkIon);
        ion_ = dlopen("libion.so", RTLD_NOW);
        if (vpu_ != nullptr && mtk_ion_ != nullptr && ion_ != nullptr) return true;
        return KELN_LOG("Error: the VPU's libraries cannot be loaded: %s", dlerror()), false;
    }

    // The search stops at the first missing entry. The C++ functions are looked up by their
    // mangled names.
    bool resolve(std::uint32_t more) {
        return entry(vpu_, "_ZN9VpuStream14createInstanceEv", entries.create_stream) &&
               ((more & kVpuWithVersion) == 0 || entry(vpu_, "_Z13getVPUVersionv", entries.version)) &&
               entry(ion_, "ion_close", entries.ion_close) && entry(ion_, "ion_share", entries.ion_share) &&
               entry(ion_, "ion_free", entries.ion_free) && entry(mtk_ion_, "ion_alloc_mm", entries.ion_alloc_mm) &&
               entry(mtk_ion_, "ion_mmap", entries.ion_mmap) && entry(mtk_ion_, "ion_munmap", entries.ion_munmap) &&
               entry(mtk_ion_, "ion_share_close", entries.ion_share_close) &&
               entry(mtk_ion_, "mt_ion_open", entries.mt_ion_open) &&
               entry(mtk_ion_, "ion_custom_ioctl", entries.ion_custom_ioctl);
    }

    template <class Function> static bool entry(void* library, const char* name, Function& function) {
        function = reinterpret_cast<Function>(dlsym(library, name));
        if (function == nullptr) KELN_LOG("Error: the VPU's libraries lack %s.", name);
        return function != nullptr;
    }

    void* vpu_ = nullptr;
    void* mtk_ion_ = nullptr;
    void* ion_ = nullptr;
    // Must stay the last member. Members are initialised in the order of their declaration, and
    // this one's initialiser fills the entries and handles, which their own defaults would
    // otherwise wipe afterwards.
    const bool ready_;
};

} // namespace

std::shared_ptr<const VpuLibraries> KelN_Vpu_LoadLibs(std::uint32_t more) {
    const auto loaded = std::make_shared<Loaded>(more);
    // Shares ownership of the whole Loaded but points at its entries, so the libraries stay open
    // while a caller holds the pointer.
    return loaded->ready() ? std::shared_ptr<const VpuLibraries>(loaded, &loaded->entries) : nullptr;
}

const VpuLibraries* vpu_libraries() {
    static Loaded loaded(0);
    static const bool open = [] {
        if (!loaded.ready()) return false;
        loaded.entries.client = loaded.entries.mt_ion_open("kel_mtk");
        if (loaded.entries.client <= 0) KELN_LOG("Error: ION gives no client.");
        return loaded.entries.client > 0;
    }();
    return open ? &loaded.entries : nullptr;
}

} // namespace nyxe::engine
