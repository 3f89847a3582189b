// Compiles the GPU kernels for the OpenCL device of this machine into the pack that the library loads.
//
//   kernelpack PACK SOURCES [--optional]
//
// With --optional a machine without such a device gets an empty pack instead of an error.
//
// SOURCES has one folder for each user of the GPU: its *.cl files become one program each, its *.clh files can be
// included, and its file `options` holds the compiler options. Kernels over tensors, in folders with a tensor.clh,
// become one program for each form in which tensors are kept.
#include <algorithm>
#include <cstdio>
#include <filesystem>
#include <fstream>
#include <iterator>
#include <optional>
#include <string>
#include <string_view>
#include <thread>
#include <vector>

#include <sys/wait.h>
#include <unistd.h>

#include "ocl/api.h"
#include "ocl/device.h"
#include "ocl/kernel_pack.h"

namespace {

namespace fs = std::filesystem;
using nyxe::ocl::PackedProgram;

// A file that cannot be opened gives an empty text, so a folder without `options` adds none of its
// own.
std::string read_text(const fs::path& path) {
    std::ifstream file(path);
    return {std::istreambuf_iterator<char>(file), {}};
}

struct Job {
    fs::path source;
    nyxe::ocl::TensorForm form;
};

// Empty when the folder is missing.
std::vector<fs::path> sources_below(const fs::path& root) {
    std::vector<fs::path> sources;
    std::error_code missing;
    for (const fs::directory_entry& entry : fs::recursive_directory_iterator(root, missing))
        if (entry.path().extension() == ".cl") sources.push_back(entry.path());
    // Directories are listed in no particular order. Sorted, the jobs fall into the same shares on
    // every run.
    std::sort(sources.begin(), sources.end());
    return sources;
}

// Every worker builds this list for itself and picks from it by index, so it must come out alike
// in all of them. Three tensor sources on a device with two forms give six jobs, the forms of one
// source side by side.
std::vector<Job> jobs_for(const std::vector<fs::path>& sources, const nyxe::ocl::Device& device) {
    std::vector<Job> jobs;
    for (const fs::path& source : sources) {
        if (!fs::exists(source.parent_path() / "tensor.clh")) {
            jobs.push_back({source, {}});
            continue;
        }
        for (const nyxe::ocl::TensorForm& form : nyxe::ocl::tensor_forms(device)) jobs.push_back({source, form});
    }
    return jobs;
}

bool write(const std::string& pack, const nyxe::ocl::Device& device, const std::vector<PackedProgram>& programs) {
    if (nyxe::ocl::KernelPack::write(pack, device, programs)) return true;
    std::fprintf(stderr, "%s cannot be written.\n", pack.c_str());
    return false;
}

// Builds programs one at a time in a single context for one device. It refers to the caller's Api
// and Device, which must outlive it, and it can't be copied because the destructor releases the
// context.
class Compiler {
public:
    Compiler(const nyxe::ocl::Api& api, const nyxe::ocl::Device& device) : api_(api), device_(device) {
        context_ = api.clCreateContext(nullptr, 1, &device.id, nullptr, nullptr, nullptr);
    }
    ~Compiler() { api_.clReleaseContext(context_); }
    Compiler(const Compiler&) = delete;
    Compiler& operator=(const Compiler&) = delete;

    std::optional<PackedProgram> compile(const Job& job) {
        const fs::path& source = job.source;
        PackedProgram packed;
        // Folder `blur` with `down.cl` gives "blur/down" plus the suffix of the form.
        packed.name = source.parent_path().filename().string() + "/" + source.stem().string() + job.form.suffix();
        // The newlines at the end have to go, since further options are appended to the same line.
        packed.options = read_text(source.parent_path() / "options");
        while (!packed.options.empty() && packed.options.back() == '\n') packed.options.pop_back();
        packed.options += job.form.options();
        if (device_.vendor == nyxe::ocl::Vendor::kArm) packed.options += " -cl-arm-non-uniform-work-group-size";

        const std::string text = read_text(source);
        const char* texts[] = {text.c_str()};
        cl_program program = api_.clCreateProgramWithSource(context_, 1, texts, nullptr, nullptr);
        if (program == nullptr) return std::nullopt;
        // The include folder is passed to this build only: packed.options stays free of a path on
        // the building machine.
        const std::string options = packed.options + " -I " + source.parent_path().string();
        const cl_int status = api_.clBuildProgram(program, 1, &device_.id, options.c_str(), nullptr, nullptr);
        const std::string log = build_log(program);
        // A log is printed after a successful build too, so that warnings show.
        if (status != CL_SUCCESS || !log.empty()) std::fprintf(stderr, "%s:\n%s\n", source.c_str(), log.c_str());
        // The program is asked for its results only after a successful build, and before it is
        // released.
        const bool complete = status == CL_SUCCESS && read_result(program, packed);
        api_.clReleaseProgram(program);
        if (!complete) return std::nullopt;
        return packed;
    }

private:
    // The reported size counts the closing zero. Returning through c_str() cuts the text there; a
    // log of nothing but that zero would otherwise count as not empty and be printed.
    std::string build_log(cl_program program) {
        std::size_t size = 0;
        api_.clGetProgramBuildInfo(program, device_.id, CL_PROGRAM_BUILD_LOG, 0, nullptr, &size);
        std::string log(size, '\0');
        api_.clGetProgramBuildInfo(program, device_.id, CL_PROGRAM_BUILD_LOG, size, log.data(), nullptr);
        return log.c_str();
    }

    // Fills in the kernel names, which OpenCL gives as one text with semicolons between them, and
    // the binary. False means that the driver withheld one of them.
    bool read_result(cl_program program, PackedProgram& packed) {
        std::size_t size = 0;
        if (api_.clGetProgramInfo(program, CL_PROGRAM_KERNEL_NAMES, 0, nullptr, &size) != CL_SUCCESS) return false;
        std::string names(size, '\0');
        if (api_.clGetProgramInfo(program, CL_PROGRAM_KERNEL_NAMES, size, names.data(), nullptr) != CL_SUCCESS)
            return false;
        packed.kernels = names.c_str();

        // OpenCL answers with one size for each device of the program. There is one device here,
        // so a single number is enough room.
        if (api_.clGetProgramInfo(program, CL_PROGRAM_BINARY_SIZES, sizeof(size), &size, nullptr) != CL_SUCCESS)
            return false;
        packed.binary.resize(size);
        // The query for binaries takes an array of pointers, one for each device, and writes
        // through them. Hence the address of a pointer and the size of a pointer, not of the
        // binary.
        unsigned char* binary = packed.binary.data();
        return size > 0 &&
               api_.clGetProgramInfo(program, CL_PROGRAM_BINARIES, sizeof(binary), &binary, nullptr) == CL_SUCCESS;
    }

    const nyxe::ocl::Api& api_;
    const nyxe::ocl::Device& device_;
    cl_context context_ = nullptr;
};

// Every `step`th job from `first` on. Drivers compile one program after the other, so each share has a process.
bool compile_share(const std::string& pack, const std::vector<fs::path>& sources, std::size_t first, std::size_t step) {
    const auto api = nyxe::ocl::load_library();
    if (api == nullptr) return false;
    const nyxe::ocl::Device device = nyxe::ocl::choose_device(*api);
    if (!device) return false;

    // Declared after the library and the device, so it is destroyed first; its destructor still
    // calls into the library.
    Compiler compiler(*api, device);
    std::vector<PackedProgram> programs;
    const std::vector<Job> jobs = jobs_for(sources, device);
    // With three shares, share 1 takes jobs 1, 4, 7 and so on. A share beyond the last job takes
    // none but still writes its pack, because join() opens all of them.
    for (std::size_t i = first; i < jobs.size(); i += step) {
        std::optional<PackedProgram> program = compiler.compile(jobs[i]);
        if (!program) {
            std::fprintf(stderr, "%s does not compile.\n", jobs[i].source.c_str());
            return false;
        }
        programs.push_back(std::move(*program));
    }
    return write(pack, device, programs);
}

// Does the work in a process of its own.
template <class Work> pid_t start(Work&& work) {
    // A failed fork gives -1, which succeeds() counts as a failure.
    const pid_t worker = fork();
    // _exit skips the exit handlers and the output buffers that the child has copied from its
    // parent.
    if (worker == 0) _exit(work() ? 0 : 1);
    return worker;
}

// Waits for the worker to end. The status is 0 only after a normal exit with code 0, so a driver
// that crashes its process counts as a failure too.
bool succeeds(pid_t worker) {
    int status = 1;
    return worker > 0 && waitpid(worker, &status, 0) == worker && status == 0;
}

// Asked in another process: drivers don't survive a fork.
bool has_device() {
    return succeeds(start([] {
        const auto api = nyxe::ocl::load_library();
        return api != nullptr && static_cast<bool>(nyxe::ocl::choose_device(*api));
    }));
}

// Starts all workers before it waits for the first, so that they run side by side.
bool compile_shares(const std::vector<std::string>& packs, const std::vector<fs::path>& sources) {
    std::vector<pid_t> workers;
    for (std::size_t i = 0; i < packs.size(); ++i)
        workers.push_back(start([&] { return compile_share(packs[i], sources, i, packs.size()); }));
    bool complete = true;
    // succeeds() stands on the left so that each worker is waited for even after one has failed;
    // main() removes their files right afterwards.
    for (const pid_t worker : workers) complete = succeeds(worker) && complete;
    return complete;
}

// The first use of the OpenCL library in this process, which is possible because the last fork is
// over.
bool join(const std::vector<std::string>& packs, const std::string& all) {
    const auto api = nyxe::ocl::load_library();
    if (api == nullptr) return false;
    const nyxe::ocl::Device device = nyxe::ocl::choose_device(*api);
    std::vector<PackedProgram> programs;
    for (const std::string& pack : packs) {
        const auto part = nyxe::ocl::KernelPack::load(pack, device);
        if (part == nullptr) return false;
        programs.insert(programs.end(), part->programs().begin(), part->programs().end());
    }
    // The shares hold every nth job, so their order depends on the number of processors. Sorting
    // by name removes that from the pack.
    std::sort(programs.begin(), programs.end(), [](const auto& a, const auto& b) { return a.name < b.name; });
    return write(all, device, programs);
}

} // namespace

int main(int argc, char** argv) {
    const bool optional = argc == 4 && std::string_view(argv[3]) == "--optional";
    if (argc != 3 && !optional) {
        std::fprintf(stderr, "Usage: %s PACK SOURCES [--optional]\n", argv[0]);
        return 2;
    }
    const std::vector<fs::path> sources = sources_below(argv[2]);
    if (sources.empty()) {
        std::fprintf(stderr, "%s has no kernels.\n", argv[2]);
        return 1;
    }
    if (!has_device()) {
        std::fprintf(stderr, "There is no OpenCL device.\n");
        return optional && write(argv[1], {}, {}) ? 0 : 1;
    }
    // hardware_concurrency() may return 0. Without the lower limit there would be no shares, and a
    // pack without programs would pass for a complete one.
    std::vector<std::string> shares(std::max(1u, std::thread::hardware_concurrency()));
    for (std::size_t i = 0; i < shares.size(); ++i) shares[i] = std::string(argv[1]) + "." + std::to_string(i);
    const bool complete = compile_shares(shares, sources) && join(shares, argv[1]);
    // Runs after failures as well; removing a share that was not written is no error.
    for (const std::string& share : shares) fs::remove(share);
    return complete ? 0 : 1;
}
