// The operators of the GPU, by family. Each runs a layer from its parameters and the shapes of its tensors; `prepare`
// has built their programs when the net was created.
#pragma once

#include <algorithm>
#include <bit>
#include <cstring>
#include <limits>

#include "engine/core/log.h"
#include "engine/layers/convolution.h"
#include "engine/opencl/launch.h"

namespace nyxe::engine::gpu {

using Run = std::uint32_t(const OperatorCall&);

Run run_input, run_output;
Run run_convolution, run_convolution_by_input, run_convolution_3d, run_winograd, run_deconvolution;
Run run_pooling, run_pooling_3d, run_reduction, run_arg_maximum, run_arg_minimum, run_top;
Run run_inner_product, run_matrix_product, run_lstm;
Run run_eltwise, run_hard_swish, run_elu, run_relu, run_clamp, run_scale, run_scale_of_channels, run_equal_select,
    run_math_function;
Run run_permute, run_transpose, run_reshape, run_nothing, run_strided_slice, run_crop, run_slice, run_concat,
    run_shuffle_concat, run_shuffle, run_tile, run_gather, run_expand, run_padding, run_padding_5d;
Run run_depth_to_space, run_space_to_depth, run_batch_to_space, run_space_to_batch;
Run run_softmax, run_normalize, run_instance_norm, run_group_norm, run_layer_norm, run_modulated_norm, run_max_select,
    run_max_select_norm;
Run share_statistics, take_statistics; // of the caller's record: agree on them, and take them to the GPU
Run run_resize_nearest, run_resize_bilinear, run_upsample, run_upsample_3d, run_grid_sample;
Run run_nv21_to_rgb, run_rgb_to_nv21, run_prior_box, run_cost_volume, run_gman;

// Constants that the kernels read like tensors. Made once, when the net is created.
Run keep_constants_as_tensors;
KelN_Tensor constant_tensor(const OperatorCall& call, std::uint32_t index);

// Elements of a constant; 0 when there is none.
std::uint64_t constant_elements(const LayerCall& call, std::uint32_t index);
// An absent bias fits always.
inline bool bias_fits(const LayerCall& call, Constant bias, std::uint64_t outputs) {
    return bias.index == UINT32_MAX || constant_elements(call, bias.index) >= outputs;
}

// The activation at a layer's end, by its code. Slopes are the last constant.
inline Activation activation_of(std::uint32_t code) {
    constexpr float kNone = std::numeric_limits<float>::infinity();
    return {static_cast<int>(code), code == kRelu6Activation ? 6 : kNone};
}
// The same for a layer whose environment may have the last word.
Activation activation_of(const OperatorCall& call, std::uint32_t code);
inline Constant slopes(const OperatorCall& call) { return {call.constants() - 1}; }
inline Constant bias(bool there) { return {there ? 1 : UINT32_MAX}; }
// That of a layer with weights. `word` is what the layer says of it.
Constant bias_of(const OperatorCall& call, std::uint32_t word, std::uint32_t index = 1);

// Parameters of layers that have no record of their own, by their place in the layer.
inline std::uint32_t word(const LayerCall& call, std::uint32_t index) {
    return call.net.at<std::uint32_t>(call.offset + 4 * index);
}
inline int number(std::uint64_t value) { return static_cast<int>(value); } // kernels count in it
inline int number(const LayerCall& call, std::uint32_t index) { return number(word(call, index)); }
inline float real(const LayerCall& call, std::uint32_t index) { return std::bit_cast<float>(word(call, index)); }

// Memory that an operator keeps from one run to the next, by a number of its own; from kSharedPlaces on all layers have
// the same, for the time of a run. It grows when it must. Null, or false, when memory ran out.
constexpr std::uint32_t kSharedPlaces = 100;
const ocl::OclMem* keep_floats(const OperatorCall& call, std::uint32_t place, std::uint64_t elements,
                               bool* fresh = nullptr);
bool keep_tensor(const OperatorCall& call, KelN_Tensor& tensor, std::uint32_t place = 0);
// Gives a layer's memory up, so that it is fresh again. For results that later runs would take, and that failed.
void forget(const OperatorCall& call, std::uint32_t place);

// As many work items for a group as there is work, a power of two.
int group_size(const OperatorCall& call, const char* kernel, std::uint64_t work);

} // namespace nyxe::engine::gpu
