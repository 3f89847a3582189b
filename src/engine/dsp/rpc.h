// Calls to the signal processor's library of networks. All threads share one connection, which the first call opens and
// which stays until the process ends. A call returns kNetOk, kNetNoDsp when there is no such library, or FastRPC's own
// code; what it should have written is then untouched.
#pragma once

#include <cstdint>
#include <span>

#include "cdsprpc/cdsprpc.h"
#include "qubo/qubo.h"

namespace nyxe::engine {

inline constexpr std::size_t kMostDspBuffers = 8; // inputs of a net that can run there, and outputs

using DspTensors = std::span<KelN_RemoteTensorDesc>;
using DspBytes = std::span<std::uint8_t>;

inline constexpr std::uint32_t kNoDspHandle = 0xffffffff;
std::uint32_t KelN_DspRpc_Open();

std::uint32_t KelN_DspRpc_Init(std::uint32_t first, std::uint32_t second, std::uint32_t third);
std::uint32_t KelN_DspRpc_Create(DspBytes model, DspBytes weights, std::uint32_t workspace_size,
                                 std::uint64_t& context);
// kNetUnsupported for more buffers than kMostDspBuffers.
std::uint32_t KelN_DspRpc_Execute(std::uint64_t context, DspTensors tensors, std::span<const RemoteBuffer> inputs,
                                  std::span<const RemoteBuffer> outputs);
std::uint32_t KelN_DspRpc_Release(std::uint64_t context);
// The reply replaces the tensors.
std::uint32_t KelN_DspRpc_QueryTensors(std::uint64_t context, DspTensors tensors);
std::uint32_t KelN_DspRpc_SetBuffer(std::uint64_t context, DspBytes bytes);
// The reply replaces the bytes.
std::uint32_t KelN_DspRpc_ExchangeBuffer(std::uint64_t context, DspBytes bytes);
std::uint32_t KelN_DspRpc_SetU32(std::uint64_t context, std::uint32_t value);
std::uint32_t KelN_DspRpc_SetParam(std::uint64_t context, std::uint32_t key, std::uint64_t value, std::uint32_t type);

} // namespace nyxe::engine
