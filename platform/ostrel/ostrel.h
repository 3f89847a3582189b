// The phone maker's platform base library: plain memory, and managers that hand out blocks of one buffer.
#pragma once

#include <cstdint>

extern "C" {

// `manager` may be null, which means the heap. Blocks are aligned to 64 bytes and not cleared; 0 bytes give a valid
// block; null when memory runs out. Safe from several threads.
void* OstMemAlloc(void* manager, std::int64_t bytes);
void OstMemFree(void* manager, void* block);
void OstMemSet(void* block, std::int32_t value, std::int64_t bytes);
void OstMemCpy(void* to, const void* from, std::int64_t bytes);

// The buffer stays the caller's and must outlive the manager.
void* OstMemMgrCreate(void* buffer, std::int64_t bytes);
void OstMemMgrDestroy(void* manager);
}
