#pragma once

#include <atomic>

#include "nyxe/nyxe.h"

namespace nyxe::quietnet {

// Asked before each tile whether to go on. Without a callback only Quietnet_Release ends the work.
struct Progress {
    const std::atomic<bool>& stop;
    KEL_NYXE_ProgressCallback callback;
    void* parameter;

    bool cancelled() const {
        return stop || (callback != nullptr && callback(0, 0, parameter) == KEL_NYXE_ERR_CANCELLED);
    }
};

} // namespace nyxe::quietnet
