// Compiles the GPU kernels for the OpenCL device of this machine into the pack that the library loads.
//
//   kernelpack PACK SOURCES
//
// SOURCES has one folder for each user of the GPU: its *.cl files become one program each, its *.clh files can be
// included, and its file `options` holds the compiler options.
#include <algorithm>
#include <cstdio>
#include <filesystem>
#include <fstream>
#include <iterator>
#include <optional>
#include <string>
#include <vector>

#include "ocl/api.h"
#include "ocl/device.h"
#include "ocl/kernel_pack.h"

namespace {

namespace fs = std::filesystem;
using nyxe::ocl::PackedProgram;

std::string read_text(const fs::path& path) {
    std::ifstream file(path);
    return {std::istreambuf_iterator<char>(file), {}};
}

std::vector<fs::path> sources_below(const fs::path& root) {
    std::vector<fs::path> sources;
    for (const fs::directory_entry& entry : fs::recursive_directory_iterator(root))
        if (entry.path().extension() == ".cl") sources.push_back(entry.path());
    std::sort(sources.begin(), sources.end());
    return sources;
}

class Compiler {
public:
    Compiler(const nyxe::ocl::Api& api, const nyxe::ocl::Device& device) : api_(api), device_(device) {
        context_ = api.clCreateContext(nullptr, 1, &device.id, nullptr, nullptr, nullptr);
    }
    ~Compiler() { api_.clReleaseContext(context_); }
    Compiler(const Compiler&) = delete;
    Compiler& operator=(const Compiler&) = delete;

    std::optional<PackedProgram> compile(const fs::path& source) {
        PackedProgram packed;
        packed.name = source.parent_path().filename().string() + "/" + source.stem().string();
        packed.options = read_text(source.parent_path() / "options");
        while (!packed.options.empty() && packed.options.back() == '\n') packed.options.pop_back();
        if (device_.vendor == nyxe::ocl::Vendor::kArm) packed.options += " -cl-arm-non-uniform-work-group-size";

        const std::string text = read_text(source);
        const char* texts[] = {text.c_str()};
        cl_program program = api_.clCreateProgramWithSource(context_, 1, texts, nullptr, nullptr);
        if (program == nullptr) return std::nullopt;
        const std::string options = packed.options + " -I " + source.parent_path().string();
        const cl_int status = api_.clBuildProgram(program, 1, &device_.id, options.c_str(), nullptr, nullptr);
        const std::string log = build_log(program);
        if (status != CL_SUCCESS || !log.empty()) std::fprintf(stderr, "%s:\n%s\n", source.c_str(), log.c_str());
        const bool complete = status == CL_SUCCESS && read_result(program, packed);
        api_.clReleaseProgram(program);
        if (!complete) return std::nullopt;
        return packed;
    }

private:
    std::string build_log(cl_program program) {
        std::size_t size = 0;
        api_.clGetProgramBuildInfo(program, device_.id, CL_PROGRAM_BUILD_LOG, 0, nullptr, &size);
        std::string log(size, '\0');
        api_.clGetProgramBuildInfo(program, device_.id, CL_PROGRAM_BUILD_LOG, size, log.data(), nullptr);
        return log.c_str();
    }

    bool read_result(cl_program program, PackedProgram& packed) {
        std::size_t size = 0;
        if (api_.clGetProgramInfo(program, CL_PROGRAM_KERNEL_NAMES, 0, nullptr, &size) != CL_SUCCESS) return false;
        std::string names(size, '\0');
        if (api_.clGetProgramInfo(program, CL_PROGRAM_KERNEL_NAMES, size, names.data(), nullptr) != CL_SUCCESS)
            return false;
        packed.kernels = names.c_str();

        if (api_.clGetProgramInfo(program, CL_PROGRAM_BINARY_SIZES, sizeof(size), &size, nullptr) != CL_SUCCESS)
            return false;
        packed.binary.resize(size);
        unsigned char* binary = packed.binary.data();
        return size > 0 &&
               api_.clGetProgramInfo(program, CL_PROGRAM_BINARIES, sizeof(binary), &binary, nullptr) == CL_SUCCESS;
    }

    const nyxe::ocl::Api& api_;
    const nyxe::ocl::Device& device_;
    cl_context context_ = nullptr;
};

} // namespace

int main(int argc, char** argv) {
    if (argc != 3) {
        std::fprintf(stderr, "Usage: %s PACK SOURCES\n", argv[0]);
        return 2;
    }
    const auto api = nyxe::ocl::load_library();
    if (api == nullptr) return 1;
    const nyxe::ocl::Device device = nyxe::ocl::choose_device(*api);
    if (!device) return 1;

    Compiler compiler(*api, device);
    std::vector<PackedProgram> programs;
    for (const fs::path& source : sources_below(argv[2])) {
        std::optional<PackedProgram> program = compiler.compile(source);
        if (!program) {
            std::fprintf(stderr, "%s does not compile.\n", source.c_str());
            return 1;
        }
        programs.push_back(std::move(*program));
    }
    if (!nyxe::ocl::KernelPack::write(argv[1], device, programs)) {
        std::fprintf(stderr, "%s cannot be written.\n", argv[1]);
        return 1;
    }
    return 0;
}
