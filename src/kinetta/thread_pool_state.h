/*
 * Holds the pool's queue, workers and flags in one object, which the pool's functions and its
 * threads share under one lock.
 */
#pragma once

#include <array>
#include <condition_variable>
#include <mutex>
#include <thread>

#include "kinetta/thread_pool.h"

namespace nyxe {

struct kinetta_ThreadPool {
    static constexpr std::uint32_t kMaxTasks = 32;
    static constexpr std::uint32_t kMaxWorkers = 16;
    static constexpr std::int32_t kIdle = -1;

    struct Task {
        kinetta_Task function;
        void* argument;
        std::int32_t id;
    };

    // Idle has to be marked, since a zeroed entry would look like a worker busy with task 0.
    explicit kinetta_ThreadPool(void* manager) : memory_manager(manager) { running.fill(kIdle); }

    const Task& queued(std::uint32_t place) const { return tasks[(head + place) % kMaxTasks]; }
    bool unfinished(std::int32_t id) const;
    void work(std::uint32_t worker);
    void stop_workers();

    void* const memory_manager;
    std::mutex lock; // guards all that follows but the threads
    std::condition_variable work_available;
    std::condition_variable task_finished;
    // Only the `count` places from `head` on hold waiting tasks.
    std::array<Task, kMaxTasks> tasks; // a ring
    std::uint32_t head = 0;
    std::uint32_t count = 0;
    std::array<std::int32_t, kMaxWorkers> running; // the id that each worker is busy with
    std::int32_t next_id = 0;
    bool stopping = false;
    // Create fills them and stop_workers() joins them; the workers do not touch them.
    std::array<std::thread, kMaxWorkers> threads;
};

} // namespace nyxe
