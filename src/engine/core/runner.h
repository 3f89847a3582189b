// A runner is one way to run a net; a device is what it runs on. The image's runner type chooses both.
#pragma once

#include <cstdint>

#include "engine/core/operator_types.h"
#include "engine/core/records.h"

namespace nyxe {
struct KelN_Options;
}

namespace nyxe::engine {

struct LayerCall;
struct KelN_LayerClass;

enum KelN_RunnerType : std::uint32_t { kRunnerCpu = 2, kRunnerOpenCl = 3, kRunnerDsp = 4, kRunnerVpu = 6 };

// What a caller handed to create, checked and in place.
struct CreateArguments {
    void* workspace;
    std::uint32_t workspace_size;
    const KelN_Options* options;
};

// A null operation is one that the runner does not have. `index` is a place among the net's inputs or outputs.
struct KelN_RunnerOps {
    // Leaves nothing behind when it fails. A runner may put a handle of its own into *out.
    std::uint32_t (*create)(KelN_Net** out, KelN_Net& net, const CreateArguments& arguments);
    std::uint32_t (*forward)(KelN_Net* net, std::uint64_t argument);
    std::uint32_t (*release)(KelN_Net& net);
    void (*set_input_data)(KelN_Net&, std::uint32_t index, void* data);
    void (*get_input_tensor)(KelN_Net&, std::uint32_t index, KelN_Tensor** out);
    void (*set_input_shape5d)(KelN_Net&, std::uint32_t index, const std::uint32_t* shape);
    void (*set_input_shape4d)(KelN_Net&, std::uint32_t index, const std::uint32_t* shape);
    void (*set_input_data_type)(KelN_Net&, std::uint32_t index, std::uint32_t type);
    void (*set_input_layout)(KelN_Net&, std::uint32_t index, std::uint32_t layout);
    float (*get_input_scale)(KelN_Net&, std::uint32_t index);
    std::uint32_t (*get_input_zero_point)(KelN_Net&, std::uint32_t index);
    void (*set_output_data)(KelN_Net&, std::uint32_t index, void* data);
    void (*get_output_tensor)(KelN_Net&, std::uint32_t index, KelN_Tensor** out);
    void (*set_output_shape5d)(KelN_Net&, std::uint32_t index, const std::uint32_t* shape);
    void (*set_output_shape4d)(KelN_Net&, std::uint32_t index, const std::uint32_t* shape);
    void (*set_output_data_type)(KelN_Net&, std::uint32_t index, std::uint32_t type);
    void (*set_output_layout)(KelN_Net&, std::uint32_t index, std::uint32_t layout);
    float (*get_output_scale)(KelN_Net&, std::uint32_t index);
    std::uint32_t (*get_output_zero_point)(KelN_Net&, std::uint32_t index);
    std::uint32_t (*create_alloc_workspace)(KelN_Net** out, KelN_Net& net);
    std::uint32_t (*get_input_shape)(KelN_Net&, std::uint32_t index, std::uint32_t* shape, std::uint32_t capacity);
    std::uint32_t (*get_output_shape)(KelN_Net&, std::uint32_t index, std::uint32_t* shape, std::uint32_t capacity);
    std::uint32_t (*query_capability)(const KelN_Net& header, std::uint32_t key);
    std::uint32_t (*set_layer_param)(KelN_Net&, std::uint32_t key, const void* value, std::uint32_t type);
    // OpenCL: a record of its callers. Signal processor: a buffer of `argument` bytes.
    std::uint32_t (*bind_shared_record)(KelN_Net&, void* record, std::uint64_t argument) = nullptr;
    std::uint32_t (*sync_shared_record)(KelN_Net&) = nullptr;
    std::uint32_t (*set_ext_flag)(KelN_Net&, std::uint32_t value) = nullptr;
    std::uint32_t (*select_io)(KelN_Net&, const std::uint32_t* inputs, std::uint32_t input_count,
                               const std::uint32_t* outputs, std::uint32_t output_count) = nullptr;
    // Signal processor only: fetches the buffer and takes the statistics in it into an image for the GPU.
    std::uint32_t (*import_shared_buffer)(KelN_Net&, void* image, std::uint32_t image_size) = nullptr;
};

// Null when there is none of this type.
const KelN_RunnerOps* qubo_find_runner(std::uint32_t type);

struct KelN_DeviceOps {
    std::uint32_t (*init)(KelN_Device& device);
    std::uint32_t (*release)(KelN_Device& device);
    std::uint32_t (*bind_memory)(KelN_Device&, KelN_Net&, std::uint32_t constant);
    void (*unbind_memory)(KelN_Device&, KelN_Net&, std::uint32_t constant);
    std::uint32_t (*create_planner)(KelN_Device&, KelN_Net&, std::uint32_t* planner);
    std::uint32_t (*create_environment)(KelN_Device&, KelN_Net&, std::uint32_t layer);
    std::uint32_t (*sync)(KelN_Device&, KelN_Net&);
};

struct KelN_Device {
    const KelN_DeviceOps* operations;
    std::uint32_t type;
};

// Null when there is none of this type.
KelN_Device* qubo_find_device(std::uint32_t type);

const KelN_RunnerOps& cpu_runner();
const KelN_RunnerOps& opencl_runner();
const KelN_RunnerOps& dsp_runner();
const KelN_RunnerOps& vpu_runner();
extern KelN_Device kCpuDevice, kOpenClDevice;

// Runs one layer of a net that is set up.
std::uint32_t run_on_cpu(const LayerCall& call);

inline constexpr std::uint32_t kCachedConvolutionId = 879; // works in the net's scratch tensor

// Whether an environment of this processor, or of the GPU, belongs to layers of this operator.
bool is_cpu_environment(const KelN_LayerClass& layer, std::uint32_t id);
bool is_gpu_environment(const KelN_LayerClass& layer, std::uint32_t id);

} // namespace nyxe::engine
