// The kernels' arguments. Launchers pass them by position, and the driver cannot tell an int from a float.
#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>
#include <iterator>
#include <map>
#include <sstream>
#include <string>

#include <dlfcn.h>

#include "ocl/api.h"
#include "ocl/device.h"

namespace {

using namespace nyxe;

// Types with how often each follows the other: "short* 3 int" is three pointers and an int.
const std::map<std::string, std::string> kArguments = {
    {"Knl_lenshade", "float* Shape float* Shape float"},
    {"Knl_Luminary", "short* Shape float* Shape short* Shape Levels"},
    {"Knl_Luminary0", "short* Shape short* Shape Levels"},
    {"Knl_CalGrayImg", "short* uchar* Shape GrayCurve"},
    {"Knl_Merge2", "short* Shape short* 6 Shape int"},
    {"Knl_InterGG2", "short* 4 Shape int"},
    {"Knl_AHD_InterB0", "short* 2 Shape"},
    {"Knl_AHD_InterB1", "short* 2 Shape"},
    {"Knl_AHD_InterB2", "short* 2 Shape"},
    {"Knl_AHD_InterB3", "short* 2 Shape"},
    {"Knl_AHD_InterR0", "short* 2 Shape"},
    {"Knl_AHD_InterR1", "short* 2 Shape"},
    {"Knl_AHD_InterR2", "short* 2 Shape"},
    {"Knl_AHD_InterR3", "short* 2 Shape"},
    {"Knl_CIELab2", "short* 3 Shape short* Shape"},
    {"Knl_CIEYuv", "short* 3 Shape short* Shape"},
    {"Knl_HomoMap", "image2d_t 2 uchar* 2 Shape"},
    {"Knl_Box", "uchar* 2 Shape"},
    {"Knl_HO2BGR", "uchar* 2 short* 6 Shape"},
    {"Knl_MedianFilter0_1", "short* 3 Shape"},
    {"Knl_MedianFilter1_1", "short* 4 Shape"},
    {"Knl_MedianFilter2_1", "short* 5 Shape"},
    {"Knl_BGR2YUV", "short* 3 Shape short* Shape"},
    {"Knl_PPG_Merge", "short* Shape short* Shape int"},
    {"Knl_PPG_InterG", "short* Shape short* Shape int"},
    {"Knl_PPG_InterBR0", "short* Shape short* Shape short* Shape"},
    {"Knl_PPG_InterBR1", "short* Shape short* Shape short* Shape"},
    {"Knl_PPG_InterBR2", "short* Shape short* Shape short* Shape"},
    {"Knl_PPG_InterBR3", "short* Shape short* Shape short* Shape"},
    {"Knl_ResizeAREA", "uchar* Shape uchar* Shape Ratio int* 2 float*"},
    {"Knl_CopyDataUchar", "uchar* Shape uchar* Shape"},
    {"Knl_CopyDataFloat", "float* Shape float* Shape"},
    {"Knl_SetZero", "float* Shape"},
    {"Knl_CopyMakeBorder", "uchar* Shape uchar* Shape int"},
    {"Knl_spatialGradient", "uchar* short* 2 Shape"},
    {"Knl_ResizeLN", "float* Shape float* Shape Points Ratio float"},
    {"Knl_BoxC2", "float* Shape float* Shape float"},
    {"Knl_precomputeStructureTensor_hor", "short* 2 Patches float* 5"},
    {"Knl_precomputeStructureTensor_ver", "float* 5 Patches float* 5"},
    {"Knl_patch_inverse_search_fwd_1", "uchar* 2 Patches float* Shape float2*"},
    {"Knl_patch_inverse_search_fwd_2", "uchar* 2 Patches short* 2 float* 5 int float2*"},
    {"Knl_patch_inverse_search_bwd_1", "uchar* 2 Patches float2*"},
    {"Knl_patch_inverse_search_bwd_2", "uchar* 2 Patches short* 2 float* 5 int float2*"},
    {"Knl_patch_inverse_search_fwd0_1", "uchar* 2 Patches float* Shape float2* float*"},
    {"Knl_patch_inverse_search_fwd_ver", "uchar* 2 Patches float2* float*"},
    {"Knl_patch_inverse_search_bwd_ver", "uchar* 2 Patches float2* float*"},
    {"Knl_patch_inverse_search_bwd0_1", "uchar* 2 Patches float2* float*"},
    {"Knl_look_around", "uchar* 2 Patches 2 int float2* Pull*"},
    {"Knl_agree", "Pull* float2* 2 Patches int"},
    {"Knl_judge_moves", "uchar* 2 Patches float2* float8 float*"},
    {"Knl_follow_camera", "float* Patches float8 float2*"},
    {"Knl_densification", "uchar* 2 Patches float2* float* Shape"},
    {"Knl_Box0_7x7_step1", "short* int* Shape"},
    {"Knl_Box0_7x7_step2", "int* float* Shape NoiseModel"},
    {"Knl_warp_diff", "short* 2 float* 2 int* MergeShapes"},
    {"Knl_warp_diff_colour", "short* 2 float* 2 int* MergeShapes"},
    {"Knl_pick_cells", "short* Shape short* Shape"},
    {"Knl_Box_7x7_step1", "int* float* int* Shape"},
    {"Knl_sum_areas", "short* 2 float* 2 MergeShapes float* Shape"},
    {"Knl_trust_areas", "float* 2 Shape"},
    {"Knl_Box_7x7_step2", "int* 2 float* short* 2 Shape float* Shape"},
    {"Knl_Fusion_1", "short* Shape short* Shape"},
    {"Knl_Fusion_25", "short* 2 Shape float* ushort* float* NoiseModel short* Shape MergeShapes CellColours int"},
    {"Knl_count", "ushort* 2 Shape int"},
    {"Knl_find_lost", "short* Shape ushort* Shape int WavePatches float* float4* short*"},
    {"Knl_compare_lost", "short* Shape short* Shape short* Shape float*"},
    {"Knl_add_lost", "short* float* Shape short* Shape"},
    {"Knl_Normalize", "short* Shape ushort* Shape int 2"},
    {"Knl_warp_diff_plain", "short* 2 Shape float* Shape int*"},
    {"Knl_Box_7x7_step1_plain", "int* 2 Shape"},
    {"Knl_Box_7x7_step2_plain", "int* float* short* Shape"},
    {"Knl_Fusion_1_plain", "short* int* Shape"},
    {"Knl_Fusion_25_plain", "short* 2 int* Shape float* Shape short* Shape"},
    {"Knl_Normalize_plain", "int* ushort* Shape int 3"},
};

// The loader has opened the library for everybody.
template <class Function> Function* entry(const char* name) {
    // Looks the function up among the libraries already loaded, so load_library() has to run
    // first. The type comes from the header's declaration through decltype, which needs no link to
    // the function itself. An unknown name gives a null pointer.
    return reinterpret_cast<Function*>(dlsym(RTLD_DEFAULT, name));
}

// Asks the driver for each argument's type and joins equal neighbours into runs, in the notation
// of the table above. Only type names are compared, so two arguments of the same type that swap
// places go unnoticed.
std::string arguments_of(cl_kernel kernel) {
    const auto get_info = entry<decltype(clGetKernelArgInfo)>("clGetKernelArgInfo");
    std::ostringstream list;
    std::string last;
    int repeats = 0;
    // Writes the run that has just ended, with a space in front. A single argument gets no number,
    // so three short* and an int become " short* 3 int". With no run yet it writes nothing, which
    // covers the first change of type.
    const auto write = [&] {
        if (repeats > 0) list << ' ' << last;
        if (repeats > 1) list << ' ' << repeats;
    };
    // The count of arguments is not asked for: the first index past the end makes the query fail,
    // and that ends the loop.
    for (cl_uint index = 0;; ++index) {
        char type[64] = {};
        // A type name has to fit into 64 bytes with its closing zero. A longer one would make the
        // query fail as well, and the list would stop there.
        if (get_info(kernel, index, CL_KERNEL_ARG_TYPE_NAME, sizeof(type), type, nullptr) != CL_SUCCESS) break;
        if (type != last) {
            write();
            last = type;
            repeats = 0;
        }
        ++repeats;
    }
    // The loop writes a run only when the next type differs, so the last run is still waiting
    // here.
    write();
    // Drops the leading space. At least one argument must have been reported, since substr(1)
    // throws on an empty string.
    return list.str().substr(1);
}

TEST(Kernels, HaveTheArgumentsThatLaunchersPass) {
    const auto api = ocl::load_library();
    ASSERT_NE(api, nullptr);
    const ocl::Device device = ocl::choose_device(*api);
    ASSERT_TRUE(device);
    cl_context context = api->clCreateContext(nullptr, 1, &device.id, nullptr, nullptr, nullptr);
    ASSERT_NE(context, nullptr);

    const std::string folder = NYXE_KERNELS;
    // Without -cl-kernel-arg-info the driver need not keep argument types for programs built from
    // source, and the query in arguments_of() would fail at index 0. The include path lets kernels
    // find the headers in their own folder.
    const std::string options = "-cl-kernel-arg-info -I " + folder;
    std::map<std::string, std::string> found;
    // The iterator's order is unspecified, which does not matter, as the results are gathered in a
    // map by kernel name.
    for (const std::filesystem::directory_entry& file : std::filesystem::directory_iterator(folder)) {
        if (file.path().extension() != ".cl") continue;
        std::ifstream source(file.path());
        const std::string text((std::istreambuf_iterator<char>(source)), {});
        const char* lines = text.c_str();
        // With no lengths given, the source is read up to its closing zero. OpenCL copies the
        // text, so the string need not outlive the loop's pass.
        cl_program program = api->clCreateProgramWithSource(context, 1, &lines, nullptr, nullptr);
        // Each program is built for the chosen device alone, and a file that does not compile ends
        // the test with its path.
        ASSERT_EQ(api->clBuildProgram(program, 1, &device.id, options.c_str(), nullptr, nullptr), CL_SUCCESS)
            << file.path();
        // Room for 32 kernels a file. With more, the call fails instead of filling part of the
        // array, count stays 0, and the comparison of sizes at the end shows it.
        cl_kernel kernels[32] = {};
        cl_uint count = 0;
        entry<decltype(clCreateKernelsInProgram)>("clCreateKernelsInProgram")(program, 32, kernels, &count);
        for (cl_uint i = 0; i < count; ++i) {
            char name[64] = {};
            entry<decltype(clGetKernelInfo)>("clGetKernelInfo")(kernels[i], CL_KERNEL_FUNCTION_NAME, sizeof(name), name,
                                                                nullptr);
            // Must happen before the kernel is released, because its arguments are read from the
            // live object. The same kernel name in two files would leave a single entry.
            found[name] = arguments_of(kernels[i]);
            api->clReleaseKernel(kernels[i]);
        }
        api->clReleaseProgram(program);
    }
    api->clReleaseContext(context);
    // Comes before the loop, because found[name] inserts an empty entry for a missing kernel and
    // would change the size. It is also the only check that notices a kernel absent from the
    // table, as the loop visits just the table's names.
    EXPECT_EQ(found.size(), kArguments.size());
    // A kernel that was not found compares as an empty string, so it fails under its own name.
    for (const auto& [name, arguments] : kArguments) EXPECT_EQ(found[name], arguments) << name;
}

} // namespace
