// Lets tests make one call of a stand-in fail, to prove that callers survive it.
#pragma once

#include <atomic>

namespace platform {

class Fault {
public:
    // The n-th call from now fails, once (1 is the next one); 0 fails none.
    void arm(int n) { left_ = n; }

    bool strikes() {
        int left = left_.load();
        while (left > 0) {
            if (left_.compare_exchange_weak(left, left - 1)) return left == 1;
        }
        return false;
    }

    // True when the armed failure has not happened yet.
    bool pending() const { return left_ > 0; }

private:
    std::atomic<int> left_{0};
};

} // namespace platform
