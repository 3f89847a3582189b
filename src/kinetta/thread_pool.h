// Worker threads fed with small batches of tasks, for modules that keep their threads from call to call.
#pragma once

#include <cstdint>

namespace nyxe {

struct kinetta_ThreadPool;

// Must not throw. It reports through the memory that its argument points to.
using kinetta_Task = void (*)(void* argument);

enum : std::int32_t { kPoolMissing = -1, kPoolStopping = -3, kPoolQueueFull = -4 };

// At most 16 workers and never more than processors; 0 asks for one on each processor that is online. The pool's memory
// comes from `memory_manager`, or from the heap when that is null. Null when memory or threads run out.
kinetta_ThreadPool* kinetta_ThreadPool_Create(void* memory_manager, std::uint32_t workers);

// Returns the task's id, 0 or above, or a negative code. Up to 32 tasks can wait for a worker; they start in order.
std::int32_t kinetta_ThreadPool_Submit(kinetta_ThreadPool* pool, kinetta_Task task, void* argument);

// Returns 0 once the task has finished.
std::int32_t kinetta_ThreadPool_Wait(kinetta_ThreadPool* pool, std::int32_t id);

// Lets running tasks finish and drops those that no worker has taken yet. Nobody else may use the pool any more.
std::int32_t kinetta_ThreadPool_Destroy(kinetta_ThreadPool* pool);

} // namespace nyxe
