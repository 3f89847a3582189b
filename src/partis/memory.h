#pragma once

#include <algorithm>
#include <new>

#include <opencv2/core.hpp>

#include "base/buffer.h"
#include "nyxe/nyxe.h"

namespace nyxe::partis {

// Inside the module, memory that runs out is an exception; the module's functions turn it into their code.
template <class T> Buffer<T> take(std::size_t count, void* memory_manager) {
    Buffer<T> buffer(count, memory_manager);
    if (!buffer) throw std::bad_alloc();
    return buffer;
}

template <class T> Buffer<T> take_zeroed(std::size_t count, void* memory_manager) {
    Buffer<T> buffer = take<T>(count, memory_manager);
    std::fill(buffer.begin(), buffer.end(), T{});
    return buffer;
}

template <class Work> std::int32_t within_memory(Work&& work) {
    try {
        return work();
    } catch (const std::bad_alloc&) {
        return KEL_NYXE_ERR_NO_MEMORY;
    } catch (const cv::Exception& error) {
        if (error.code == cv::Error::StsNoMem) return KEL_NYXE_ERR_NO_MEMORY;
        throw;
    }
}

} // namespace nyxe::partis
