#include "base/spare_memory.h"

#include <algorithm>
#include <cstddef>
#include <cstring>
#include <map>
#include <memory>
#include <mutex>
#include <new>

#include <sys/mman.h>

#include "base/parallel.h"

namespace nyxe {

namespace {

constexpr std::size_t kPage = std::size_t{1} << 16;    // no system's are larger
constexpr std::size_t kBytes = std::size_t{128} << 20; // more would raise the peak: later stages need other memory

// Hands out the lowest free part of one range of addresses, so that few pages serve many matrices.
class SpareMemory {
public:
    // Null when there is no room.
    std::uint8_t* take(std::size_t bytes) {
        const std::size_t wanted = (std::max<std::size_t>(bytes, 1) + kPage - 1) / kPage * kPage;
        const std::lock_guard guard(lock_);
        if (start_ == nullptr && !map()) return nullptr;
        std::size_t free = 0;
        for (const auto& [used, length] : blocks_) {
            if (used - free >= wanted) break;
            free = used + length;
        }
        if (wanted > kBytes - free) return nullptr;
        blocks_.emplace(free, wanted);
        return start_ + free;
    }

    void give(const std::uint8_t* block) {
        const std::lock_guard guard(lock_);
        blocks_.erase(static_cast<std::size_t>(block - start_));
    }

    void give_back(std::size_t kept) {
        const std::lock_guard guard(lock_);
        if (start_ == nullptr) return;
        std::size_t free = 0;
        const auto drop = [&](std::size_t end) {
            const std::size_t begin = std::max(free, kept / kPage * kPage);
            if (begin < end) madvise(start_ + begin, end - begin, MADV_DONTNEED);
        };
        for (const auto& [used, length] : blocks_) {
            drop(used);
            free = used + length;
        }
        drop(kBytes);
    }

private:
    bool map() {
        constexpr int kFlags = MAP_PRIVATE | MAP_ANONYMOUS | MAP_NORESERVE;
        void* range = mmap(nullptr, kBytes, PROT_READ | PROT_WRITE, kFlags, -1, 0);
        if (range == MAP_FAILED) return false;
        madvise(range, kBytes, MADV_HUGEPAGE); // where there are large pages, new ones cost next to nothing
        start_ = static_cast<std::uint8_t*>(range);
        return true;
    }

    std::mutex lock_;
    std::uint8_t* start_ = nullptr;
    std::map<std::size_t, std::size_t> blocks_; // offset to length
};

class SpareAllocator final : public cv::MatAllocator {
public:
    cv::UMatData* allocate(int dims, const int* sizes, int type, void* data, std::size_t* step, cv::AccessFlag flags,
                           cv::UMatUsageFlags usage) const override {
        std::size_t bytes = CV_ELEM_SIZE(type);
        for (int i = dims - 1; i >= 0; --i) {
            if (step != nullptr) step[i] = bytes;
            bytes *= static_cast<std::size_t>(sizes[i]);
        }
        auto matrix = std::make_unique<cv::UMatData>(this);
        matrix->data = matrix->origdata = data == nullptr && kShared ? memory_.take(bytes) : nullptr;
        matrix->size = bytes;
        if (matrix->data != nullptr) return matrix.release();
        return cv::Mat::getStdAllocator()->allocate(dims, sizes, type, data, step, flags, usage);
    }
    bool allocate(cv::UMatData*, cv::AccessFlag, cv::UMatUsageFlags) const override { return false; }
    void deallocate(cv::UMatData* matrix) const override {
        if (matrix == nullptr) return;
        memory_.give(matrix->origdata);
        delete matrix;
    }

    void give_back(std::size_t kept) const { memory_.give_back(kept); }

private:
#if defined(__SANITIZE_ADDRESS__)
    static constexpr bool kShared = false; // it watches over the heap's blocks alone
#else
    static constexpr bool kShared = true;
#endif
    mutable SpareMemory memory_;
};

// Never destroyed: a context that is left open at the end of the process may still hold matrices. It takes nothing from
// the heap, since who comes first may be giving memory back because there is none.
SpareAllocator& spare_allocator() {
    alignas(SpareAllocator) static std::byte place[sizeof(SpareAllocator)];
    static SpareAllocator& allocator = *new (place) SpareAllocator;
    return allocator;
}

} // namespace

cv::Mat spare_mat() {
    cv::Mat mat;
    mat.allocator = &spare_allocator();
    return mat;
}

cv::Mat spare_copy(const cv::Mat& mat) {
    cv::Mat copy = spare_mat(mat.rows, mat.cols, mat.type());
    const std::size_t bytes = mat.elemSize() * static_cast<std::size_t>(mat.cols);
    parallel_rows(mat.rows, mat.cols, [&](int y) { std::memcpy(copy.ptr(y), mat.ptr(y), bytes); });
    return copy;
}

void return_spare_memory(std::size_t kept) { spare_allocator().give_back(kept); }

} // namespace nyxe
