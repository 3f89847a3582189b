// The neural engine's door. A net is made from a copy of its model image, its weights and a workspace; all three stay
// in place from create to destroy, and the image becomes the net. One thread uses a net at a time.
//
//   size the copies from the image's first bytes -> qubo_create_net -> set shapes, types and buffers of the inputs and
//   outputs -> qubo_net_run, again and again -> qubo_net_destroy
#pragma once

#include <cstdint>

#include "engine/core/records.h"
#include "engine/core/result.h"

namespace nyxe {

using engine::KelN_Net;
using engine::KelN_Tensor;

// Given to create; no runner reads it yet.
struct KelN_Options {
    std::uint32_t size;
    std::uint32_t mode;
    std::uint32_t reserved[4];
    std::uint32_t flag;
    std::uint32_t reserved2;
    std::uint8_t mask[32];
};
static_assert(sizeof(KelN_Options) == 64);

KelN_Options* qubo_init_options(KelN_Options* block, std::uint32_t size); // null below 64 bytes
std::uint32_t qubo_set_mode(KelN_Options* block, std::uint32_t mode);
std::uint32_t qubo_options_set_flag(KelN_Options* block);
std::uint32_t qubo_options_clear_flag(KelN_Options* block);
std::uint32_t qubo_options_set_mask_bit(KelN_Options* block, std::uint32_t bit);
std::uint32_t qubo_options_clear_mask_bit(KelN_Options* block, std::uint32_t bit);

enum KelN_Query : std::uint32_t {
    kImageSize = 1,
    kWeightsSize = 2,
    kWorkspaceSize = 3,
    kRunnerType = 4,
    kCapability1 = 0x80000001,
    kCapability2 = 0x80000002,
    kCapability4 = 0x80000004,
    kRunnerWorkspace = 0x40000001
};

// Leading bytes of an image that qubo_query_model reads.
std::uint32_t qubo_get_context_size();
std::uint32_t qubo_query_model(const void* header, std::uint32_t key);

// Whether image and weights belong together. `versions` gets the image's format version, weights tag and build number.
std::uint32_t qubo_check_model_weights(const void* image, const void* weights, std::uint8_t (&versions)[16]);

// On success *out is the net, else null. The workspace is best aligned to 16 bytes, else 15 bytes larger than asked
// for. Nets for the signal processor take none, and need neither image nor weights afterwards.
std::uint32_t qubo_create_net(KelN_Net** out, void* image, std::uint32_t image_size, void* weights,
                              std::uint32_t weights_size, void* workspace, std::uint32_t workspace_size,
                              const KelN_Options* options = nullptr);
// The net allocates its workspace.
std::uint32_t qubo_create_net_alloc(KelN_Net** out, void* image, std::uint32_t image_size, void* weights,
                                    std::uint32_t weights_size, void* workspace);
std::uint32_t qubo_net_run(KelN_Net* net, std::uint64_t argument);
std::uint32_t qubo_net_destroy(KelN_Net* net);

// An index past the net's inputs or outputs does nothing. Shapes are N, C, H, W, D; the "4d" ones are the alignments of
// the caller's buffer.
void qubo_set_input_data(KelN_Net* net, std::uint32_t index, const void* data);
void qubo_get_input_tensor(KelN_Net* net, std::uint32_t index, KelN_Tensor** out); // OpenCL only
void qubo_set_input_shape5d(KelN_Net* net, std::uint32_t index, const std::uint32_t* shape);
void qubo_set_input_shape4d(KelN_Net* net, std::uint32_t index, const std::uint32_t* alignment);
void qubo_set_input_data_type(KelN_Net* net, std::uint32_t index, std::uint32_t type);
void qubo_set_input_layout(KelN_Net* net, std::uint32_t index, std::uint32_t layout);
void qubo_set_output_data(KelN_Net* net, std::uint32_t index, void* data);
void qubo_get_output_tensor(KelN_Net* net, std::uint32_t index, KelN_Tensor** out); // OpenCL only
void qubo_set_output_shape5d(KelN_Net* net, std::uint32_t index, const std::uint32_t* shape);
void qubo_set_output_shape4d(KelN_Net* net, std::uint32_t index, const std::uint32_t* alignment);
void qubo_set_output_data_type(KelN_Net* net, std::uint32_t index, std::uint32_t type);
void qubo_set_output_layout(KelN_Net* net, std::uint32_t index, std::uint32_t layout);

} // namespace nyxe
