/*
 * Runs tasks on a fixed set of threads through a ring queue, with one lock and two condition
 * variables. Submit puts a task at the end and wakes a worker, which takes it from the head, runs
 * it with the lock open and then wakes the waiters. Destroy, or a Create that fails halfway, joins
 * the workers before the pool is freed.
 */
#include "kinetta/thread_pool.h"

#include <algorithm>
#include <limits>
#include <new>
#include <system_error>

#include <unistd.h>

#include "kinetta/thread_pool_state.h"
#include "ostrel/ostrel.h"

namespace nyxe {

namespace {

// sysconf may return -1, which the clamp turns into one worker. Asking for 12 with 8 processors
// configured gives 8.
std::uint32_t worker_count(std::uint32_t requested) {
    const long processors = sysconf(requested != 0 ? _SC_NPROCESSORS_CONF : _SC_NPROCESSORS_ONLN);
    const auto most = static_cast<std::uint32_t>(std::clamp<long>(processors, 1, kinetta_ThreadPool::kMaxWorkers));
    return requested != 0 ? std::min(requested, most) : most;
}

void release(kinetta_ThreadPool* pool) {
    // Read first, since the memory is freed after the destructor has ended the pool's members.
    void* manager = pool->memory_manager;
    pool->stop_workers();
    pool->~kinetta_ThreadPool();
    OstMemFree(manager, pool);
}

} // namespace

// A task is finished when no queue place and no worker holds it, so nothing has to remember the finished ones.
bool kinetta_ThreadPool::unfinished(std::int32_t id) const {
    for (std::uint32_t place = 0; place < count; ++place)
        if (queued(place).id == id) return true;
    return std::ranges::find(running, id) != running.end();
}

void kinetta_ThreadPool::work(std::uint32_t worker) {
    std::unique_lock guard(lock);
    for (;;) {
        work_available.wait(guard, [&] { return stopping || count > 0; });
        if (stopping) return;
        // A copy, because Submit may fill this place again once the lock is open.
        const Task task = queued(0);
        head = (head + 1) % kMaxTasks;
        --count;
        // Set under the same lock that took the task off the queue, so that unfinished() cannot
        // miss it in between.
        running[worker] = task.id;
        guard.unlock();
        task.function(task.argument);
        guard.lock();
        running[worker] = kIdle;
        task_finished.notify_all();
    }
}

void kinetta_ThreadPool::stop_workers() {
    {
        // Under the lock, so that no worker can check the flag, miss the wake-up and then sleep
        // for good.
        const std::lock_guard guard(lock);
        stopping = true;
    }
    work_available.notify_all();
    for (std::thread& thread : threads)
        if (thread.joinable()) thread.join();
}

kinetta_ThreadPool* kinetta_ThreadPool_Create(void* memory_manager, std::uint32_t workers) {
    void* memory = OstMemAlloc(memory_manager, sizeof(kinetta_ThreadPool));
    if (memory == nullptr) return nullptr;
    auto* pool = new (memory) kinetta_ThreadPool(memory_manager);
    try {
        for (std::uint32_t i = 0; i < worker_count(workers); ++i)
            pool->threads[i] = std::thread([pool, i] { pool->work(i); });
    } catch (const std::exception&) { // no thread or no memory for it
        release(pool);
        return nullptr;
    }
    return pool;
}

std::int32_t kinetta_ThreadPool_Submit(kinetta_ThreadPool* pool, kinetta_Task task, void* argument) {
    if (pool == nullptr) return kPoolMissing;
    const std::lock_guard guard(pool->lock);
    if (pool->count == kinetta_ThreadPool::kMaxTasks) return kPoolQueueFull;
    const std::int32_t id = pool->next_id;
    // Ids run from 0 to 2147483646 and then begin again, so that none is negative like the error
    // codes.
    pool->next_id = id == std::numeric_limits<std::int32_t>::max() - 1 ? 0 : id + 1;
    // With head 30 and count 5 the task goes to place 35 % 32 = 3.
    pool->tasks[(pool->head + pool->count) % kinetta_ThreadPool::kMaxTasks] = {task, argument, id};
    ++pool->count;
    pool->work_available.notify_one();
    return id;
}

std::int32_t kinetta_ThreadPool_Wait(kinetta_ThreadPool* pool, std::int32_t id) {
    if (pool == nullptr) return kPoolMissing;
    std::unique_lock guard(pool->lock);
    pool->task_finished.wait(guard, [&] { return !pool->unfinished(id); });
    return 0;
}

std::int32_t kinetta_ThreadPool_Destroy(kinetta_ThreadPool* pool) {
    if (pool == nullptr) return kPoolMissing;
    {
        // The lock must open before release(), because stop_workers() takes it again and the mutex
        // is not recursive.
        const std::lock_guard guard(pool->lock);
        if (pool->stopping) return kPoolStopping;
        pool->stopping = true;
    }
    release(pool);
    return 0;
}

} // namespace nyxe
