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
    {"Knl_lenshade", "float* int float* int 3 float"},
    {"Knl_Luminary", "short* int float* int short* int float 5 float4 int 2 float"},
    {"Knl_Luminary0", "short* int short* int 3 float 5 float4"},
    {"Knl_Luminary1", "short* int float* int short* int float 5 float4 float"},
    {"Knl_CalGrayImg", "ushort* int 3 uchar* int 3 float 6"},
    {"Knl_Merge2", "short* 7 int 4"},
    {"Knl_InterGG2", "short* 4 int 5"},
    {"Knl_AHD_InterB0", "short* 3 int 9"},
    {"Knl_AHD_InterB1", "short* 3 int 9"},
    {"Knl_AHD_InterB2", "short* 3 int 9"},
    {"Knl_AHD_InterB3", "short* 3 int 9"},
    {"Knl_AHD_InterR0", "short* 3 int 9"},
    {"Knl_AHD_InterR1", "short* 3 int 9"},
    {"Knl_AHD_InterR2", "short* 3 int 9"},
    {"Knl_AHD_InterR3", "short* 3 int 9"},
    {"Knl_CIELab2", "short* 3 int 2 short* int 3 float4 3"},
    {"Knl_CIEYuv", "short* 3 int 2 short* int 2 int8 int4"},
    {"Knl_HomoMap", "image2d_t 2 uchar* 2 int 6"},
    {"Knl_Box", "uchar* int 3 uchar* int 4"},
    {"Knl_HO2BGR", "uchar* 2 short* 6 int 6"},
    {"Knl_MedianFilter0_1", "short* 3 int"},
    {"Knl_MedianFilter1_1", "short* 4 int 5"},
    {"Knl_MedianFilter2_1", "short* 5 int 3"},
    {"Knl_BGR2YUV", "short* 3 int short* int"},
    {"Knl_BGR2YUV2", "short* 3 int short* int"},
    {"Knl_PPG_Merge", "short* 2 int 5"},
    {"Knl_PPG_InterG", "short* 3 int 5"},
    {"Knl_PPG_InterB0", "short* 3 int 5"},
    {"Knl_PPG_InterB1", "short* 3 int 5"},
    {"Knl_PPG_InterB2", "short* 3 int 5"},
    {"Knl_PPG_InterB3", "short* 3 int 5"},
    {"Knl_PPG_InterR0", "short* 3 int 5"},
    {"Knl_PPG_InterR1", "short* 3 int 5"},
    {"Knl_PPG_InterR2", "short* 3 int 5"},
    {"Knl_PPG_InterR3", "short* 3 int 5"},
    {"Knl_CopyDataUchar", "uchar* int 3 uchar* int 3"},
    {"Knl_CopyDataFloat", "float* int 3 float* int 3"},
    {"Knl_ResizeAREA", "uchar* int 4 uchar* int 4 float 2 int* 2 float*"},
    {"Knl_SetZero", "float* int 2"},
    {"Knl_CopyMakeBorder", "uchar* int 3 uchar* int 4"},
    {"Knl_spatialGradient", "uchar* int 3 short* int short* int"},
    {"Knl_ResizeLN", "uchar* int 3 uchar* int 5 float 3"},
    {"Knl_BoxC2", "float* int 3 float* int 3 float"},
    {"Knl_precomputeStructureTensor_hor", "short* 2 int 4 float* 5 int 4"},
    {"Knl_precomputeStructureTensor_ver", "float* 5 int 4 float* 5 int 4"},
    {"Knl_patch_inverse_search_fwd_1", "float2* uchar* 2 int 7 float2* int 4"},
    {"Knl_patch_inverse_search_fwd_2", "float2* uchar* 2 short* 2 float* 5 int 8 float2* int 4"},
    {"Knl_patch_inverse_search_bwd_1", "uchar* 2 int 5 float2* int 6"},
    {"Knl_patch_inverse_search_bwd_2", "uchar* 2 short* 2 float* 5 int 6 float2* int 6"},
    {"Knl_patch_inverse_search_fwd0_1", "float2* uchar* 2 int 7 float2* float* int 4"},
    {"Knl_patch_inverse_search_fwd_ver", "float2* uchar* 2 int 7 float2* float* int 4"},
    {"Knl_patch_inverse_search_bwd_ver", "uchar* 2 int 5 float2* float* int 6"},
    {"Knl_patch_inverse_search_bwd0_1", "uchar* 2 int 5 float2* float* int 6"},
    {"Knl_follow_camera", "uchar* 2 int 5 float2* int 4 float8"},
    {"Knl_patch_trust", "uchar* 2 int 5 float2* float* int 4"},
    {"Knl_densification", "float2* uchar* 2 int 4 float2* int 6"},
    {"Knl_Box0_7x7_step1", "short* int* Shape"},
    {"Knl_Box0_7x7_step2", "int* float* Shape NoiseModel"},
    {"Knl_warp_diff", "short* 2 float* 2 int* MergeShapes"},
    {"Knl_warp_diff_colour", "short* 2 float* 2 int* MergeShapes"},
    {"Knl_cut_pieces", "short* float* MergeShapes int* Pieces float* int"},
    {"Knl_blur", "short* 2 Shape HandWay"},
    {"Knl_lost_7x7_step1", "short* 2 int* Shape"},
    {"Knl_lost_7x7_step2", "int* float* ushort* Shape float"},
    {"Knl_Box_7x7_step1", "int* 2 Shape"},
    {"Knl_Box_7x7_step2", "int* float* short* 2 Shape float* Grid"},
    {"Knl_Fusion_1", "short* ushort* Shape"},
    {"Knl_Fusion_25", "short* 2 float* ushort* 2 MergeShapes int"},
    {"Knl_Fusion_blurred", "short* 2 float* ushort* 2 MergeShapes int HandWay"},
    {"Knl_Normalize", "ushort* Shape ushort* Shape int 2"},
};

// The loader has opened the library for everybody.
template <class Function> Function* entry(const char* name) {
    return reinterpret_cast<Function*>(dlsym(RTLD_DEFAULT, name));
}

std::string arguments_of(cl_kernel kernel) {
    const auto get_info = entry<decltype(clGetKernelArgInfo)>("clGetKernelArgInfo");
    std::ostringstream list;
    std::string last;
    int repeats = 0;
    const auto write = [&] {
        if (repeats > 0) list << ' ' << last;
        if (repeats > 1) list << ' ' << repeats;
    };
    for (cl_uint index = 0;; ++index) {
        char type[64] = {};
        if (get_info(kernel, index, CL_KERNEL_ARG_TYPE_NAME, sizeof(type), type, nullptr) != CL_SUCCESS) break;
        if (type != last) {
            write();
            last = type;
            repeats = 0;
        }
        ++repeats;
    }
    write();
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
    const std::string options = "-cl-kernel-arg-info -I " + folder;
    std::map<std::string, std::string> found;
    for (const std::filesystem::directory_entry& file : std::filesystem::directory_iterator(folder)) {
        if (file.path().extension() != ".cl") continue;
        std::ifstream source(file.path());
        const std::string text((std::istreambuf_iterator<char>(source)), {});
        const char* lines = text.c_str();
        cl_program program = api->clCreateProgramWithSource(context, 1, &lines, nullptr, nullptr);
        ASSERT_EQ(api->clBuildProgram(program, 1, &device.id, options.c_str(), nullptr, nullptr), CL_SUCCESS)
            << file.path();
        cl_kernel kernels[32] = {};
        cl_uint count = 0;
        entry<decltype(clCreateKernelsInProgram)>("clCreateKernelsInProgram")(program, 32, kernels, &count);
        for (cl_uint i = 0; i < count; ++i) {
            char name[64] = {};
            entry<decltype(clGetKernelInfo)>("clGetKernelInfo")(kernels[i], CL_KERNEL_FUNCTION_NAME, sizeof(name), name,
                                                                nullptr);
            found[name] = arguments_of(kernels[i]);
            api->clReleaseKernel(kernels[i]);
        }
        api->clReleaseProgram(program);
    }
    api->clReleaseContext(context);
    EXPECT_EQ(found.size(), kArguments.size());
    for (const auto& [name, arguments] : kArguments) EXPECT_EQ(found[name], arguments) << name;
}

} // namespace
