// GPU program binaries for one device and driver, made by the tool kernelpack from the sources in data/kernels. The
// pack lies beside the library; nothing is compiled during a capture.
#pragma once

#include <cstdint>
#include <memory>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "ocl/device.h"

namespace nyxe::ocl {

inline constexpr const char* kPackName = "nyxe_kernels.pack";

// Stands for the sources in data/kernels that this library was built beside.
extern const std::uint64_t kKernelSources;

// How the tensors of a network are kept. Kernels over them exist once for each form.
struct TensorForm {
    bool images = false; // arrays of images with four elements a texel, of 16 or 32 bits; else buffers
    bool half = false;   // buffers: elements of 16 bits, else 32
    int lanes = 0;       // elements that a work item handles side by side; 0: no tensors at all

    std::string suffix() const;  // of the program's name
    std::string options() const; // for clBuildProgram
};

// The forms that serve this device. Adreno reads images faster, all others buffers; PoCL gets both, for tests.
std::vector<TensorForm> tensor_forms(const Device& device);

struct PackedProgram {
    std::string name;    // "plexo/flow" for data/kernels/plexo/flow.cl
    std::string options; // for clBuildProgram
    std::string kernels; // the names of its kernels, separated by semicolons
    std::vector<std::uint8_t> binary;
};

class KernelPack {
public:
    // Reads and checks the programs of a pack whose names start with `names`: a driver that is given a damaged binary
    // may take the process down. Returns null, after logging why, when the file is missing, damaged or made for another
    // device, driver or version of the library.
    static std::shared_ptr<const KernelPack> load(const std::string& path, const Device& device,
                                                  std::string_view names = {});

    static bool write(const std::string& path, const Device& device, std::span<const PackedProgram> programs);

    const std::vector<PackedProgram>& programs() const { return programs_; }

private:
    std::vector<PackedProgram> programs_;
};

// The pack's place: the folder of the file that this code was loaded from.
std::string pack_path();

} // namespace nyxe::ocl
