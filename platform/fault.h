// Lets tests make one call of a stand-in fail, to prove that callers survive it.
#pragma once

#include <atomic>

namespace platform {

class Fault {
public:
    // The n-th call from now fails (1 is the next one), and so many in a row; 0 fails none.
    void arm(int n, int in_a_row = 1) {
        in_a_row_ = in_a_row;
        left_ = n > 0 ? n + in_a_row - 1 : 0;
    }

    bool strikes() {
        int left = left_.load();
        while (left > 0) {
            if (left_.compare_exchange_weak(left, left - 1)) return left <= in_a_row_;
        }
        return false;
    }

    // True while armed failures are still to come.
    bool pending() const { return left_ > 0; }

private:
    std::atomic<int> left_{0};
    std::atomic<int> in_a_row_{1};
};

} // namespace platform
