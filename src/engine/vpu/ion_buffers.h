// Memory that the VPU sees. Its nets need their model image, weights and workspace in such buffers, and the data of
// their inputs and outputs. Any thread may call these functions; addresses are those of whole buffers.
#pragma once

#include <cstdint>

namespace nyxe::engine {

// Aligned to a page; null when none is left, or on a phone without a VPU.
void* KelN_Vpu_IonAlloc(std::uint32_t size);
void KelN_Vpu_IonFree(const void* address);

// Before the VPU reads a buffer, and after it has written it. Other memory is left alone. False when one side may not
// see what the other wrote.
bool KelN_Vpu_IonFlush(const void* address);
bool KelN_Vpu_IonInvalidate(const void* address);

// The descriptor by which the VPU knows a buffer, and the size that was asked for; 0 for other memory.
std::uint32_t KelN_Vpu_IonShareFd(const void* address);
std::uint32_t KelN_Vpu_IonSize(const void* address);

} // namespace nyxe::engine
