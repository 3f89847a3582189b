// Tells which frames of a burst are there when the camera still takes it.
#pragma once

#include <chrono>
#include <condition_variable>
#include <cstddef>
#include <cstdint>
#include <functional>
#include <mutex>

namespace nyxe::vanto {

class Arrivals {
public:
    void arrive(int frame) {
        const std::lock_guard lock(mutex_);
        arrived_ |= 1u << frame;
        changed_.notify_all();
    }

    // False when `cancelled` said yes first. A camera that stops in the middle of a burst sends no frame more.
    bool wait_for(std::size_t frame, const std::function<bool()>& cancelled) {
        constexpr std::chrono::milliseconds kBetweenQuestions(10);
        std::unique_lock lock(mutex_);
        const auto is_there = [&] { return (arrived_ >> frame & 1) != 0; };
        while (!changed_.wait_for(lock, kBetweenQuestions, is_there)) {
            lock.unlock(); // whoever is asked may hand over a frame
            if (cancelled()) return false;
            lock.lock();
        }
        return true;
    }

private:
    std::mutex mutex_;
    std::condition_variable changed_;
    std::uint32_t arrived_ = 0;
};

} // namespace nyxe::vanto
