// Memory that the VPU sees. Its nets need their model image, weights and workspace in such buffers, and the data of
// their inputs and outputs. Any thread may call these functions; addresses are those of whole buffers, unless it says
// otherwise.
#pragma once

#include <cstdint>

namespace nyxe::engine {

// Aligned to a page; null when none is left, or on a phone without a VPU.
// `tag` is the caller's own mark.
void* KelN_Vpu_IonAlloc(std::uint32_t size, std::uint32_t tag = 0);
void KelN_Vpu_IonFree(const void* address);

// Before the VPU reads a buffer, and after it has written it. Other memory is left alone. False when one side may not
// see what the other wrote.
bool KelN_Vpu_IonFlush(const void* address);
bool KelN_Vpu_IonInvalidate(const void* address);

// The descriptor by which the VPU knows a buffer, and the size that was asked for; 0 for other memory.
std::uint32_t KelN_Vpu_IonShareFd(const void* address);
std::uint32_t KelN_Vpu_IonSize(const void* address);

// The same for any address in a buffer: its mark, and the number by which the VPU knows the place. The last one leads
// back.
std::uint32_t KelN_Vpu_IonTag(const void* address);
std::uint64_t KelN_Vpu_IonToDeviceAddress(const void* address);
void* KelN_Vpu_IonToHostAddress(std::uint64_t device_address);

// Waits until no buffer is being made, freed or synchronised.
void KelN_Vpu_IonBarrier();

// A client of ION for work of the caller's own; 0 or less: there is none. The second gives ION's result.
int KelN_Vpu_OpenIonClient();
int KelN_Vpu_CloseIonClient(int client);

} // namespace nyxe::engine
