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

enum KelN_Query : std::uint32_t { kImageSize = 1, kWeightsSize = 2, kWorkspaceSize = 3, kRunnerType = 4 };

// Leading bytes of an image that qubo_query_model reads.
std::uint32_t qubo_get_context_size();
std::uint32_t qubo_query_model(const void* header, std::uint32_t key);

// On success *out is the net, else null. The workspace is best aligned to 16 bytes, else 15 bytes larger than asked
// for. Nets for the signal processor take none, and need neither image nor weights afterwards.
std::uint32_t qubo_create_net(KelN_Net** out, void* image, std::uint32_t image_size, void* weights,
                              std::uint32_t weights_size, void* workspace, std::uint32_t workspace_size);
std::uint32_t qubo_net_run(KelN_Net* net, std::uint64_t argument);
std::uint32_t qubo_net_destroy(KelN_Net* net);

// An index past the net's inputs or outputs does nothing. Shapes are N, C, H, W, D; the "4d" ones are the alignments of
// the caller's buffer.
void qubo_set_input_data(KelN_Net* net, std::uint32_t index, const void* data);
void qubo_set_input_shape5d(KelN_Net* net, std::uint32_t index, const std::uint32_t* shape);
void qubo_set_input_shape4d(KelN_Net* net, std::uint32_t index, const std::uint32_t* alignment);
void qubo_set_input_data_type(KelN_Net* net, std::uint32_t index, std::uint32_t type);
void qubo_set_input_layout(KelN_Net* net, std::uint32_t index, std::uint32_t layout);
void qubo_set_output_data(KelN_Net* net, std::uint32_t index, void* data);
void qubo_set_output_shape5d(KelN_Net* net, std::uint32_t index, const std::uint32_t* shape);
void qubo_set_output_shape4d(KelN_Net* net, std::uint32_t index, const std::uint32_t* alignment);
void qubo_set_output_data_type(KelN_Net* net, std::uint32_t index, std::uint32_t type);
void qubo_set_output_layout(KelN_Net* net, std::uint32_t index, std::uint32_t layout);

} // namespace nyxe
