// A few numbered places, each for one user at a time.
#pragma once

#include <bit>
#include <condition_variable>
#include <cstdint>
#include <mutex>

namespace nyxe::quietnet {

class Seats {
public:
    explicit Seats(int count) : free_((1u << count) - 1) {}

private:
    friend class Seat;

    int take() {
        std::unique_lock guard(lock_);
        freed_.wait(guard, [&] { return free_ != 0; });
        const int number = std::countr_zero(free_);
        free_ &= free_ - 1;
        return number;
    }

    void give_back(int number) {
        {
            const std::lock_guard guard(lock_);
            free_ |= 1u << number;
        }
        freed_.notify_one();
    }

    std::mutex lock_;
    std::condition_variable freed_;
    std::uint32_t free_;
};

// Whoever has one waits for it first and gives it back in the end.
class Seat {
public:
    explicit Seat(Seats& seats) : seats_(seats), number_(seats.take()) {}
    Seat(const Seat&) = delete;
    Seat& operator=(const Seat&) = delete;
    ~Seat() { seats_.give_back(number_); }
    int number() const { return number_; }

private:
    Seats& seats_;
    int number_;
};

} // namespace nyxe::quietnet
