// Memory shared with the signal processor.
#pragma once

#include <cstddef>
#include <cstdint>
#include <limits>
#include <utility>

#include "cdsprpc/cdsprpc.h"

namespace nyxe {

// The descriptor of a buffer: the one given, or what the system knows when that is 0. Not above 0 when it isn't shared.
inline int shared_fd(int given, void* buffer) { return given != 0 ? given : rpcmem_to_fd(buffer); }

// A shared block that frees itself; empty when memory ran out: test it before use.
class RpcBuffer {
public:
    RpcBuffer() = default;
    explicit RpcBuffer(std::size_t bytes) {
        if (bytes <= static_cast<std::size_t>(std::numeric_limits<int>::max()))
            data_ = rpcmem_alloc(kRpcSystemHeap, kRpcDefaultFlags, static_cast<int>(bytes));
    }
    RpcBuffer(RpcBuffer&& other) noexcept : data_(std::exchange(other.data_, nullptr)) {}
    RpcBuffer& operator=(RpcBuffer&& other) noexcept {
        std::swap(data_, other.data_);
        return *this;
    }
    ~RpcBuffer() {
        if (data_ != nullptr) rpcmem_free(data_);
    }

    explicit operator bool() const { return data_ != nullptr; }
    std::uint8_t* data() const { return static_cast<std::uint8_t*>(data_); }
    int fd() const { return rpcmem_to_fd(data_); }

private:
    void* data_ = nullptr;
};

// Makes a buffer known to the signal processor for as long as this object lives. Memory that cannot be shared (a
// descriptor of 0 or below) is left alone.
class RpcRegistration {
public:
    RpcRegistration(void* buffer, std::int64_t bytes, int fd) : buffer_(buffer), bytes_(static_cast<int>(bytes)) {
        if (fd <= 0 || bytes > std::numeric_limits<int>::max())
            buffer_ = nullptr;
        else
            remote_register_buf(buffer_, bytes_, fd);
    }
    RpcRegistration(RpcRegistration&& other) noexcept
        : buffer_(std::exchange(other.buffer_, nullptr)), bytes_(other.bytes_) {}
    RpcRegistration& operator=(RpcRegistration&&) = delete;
    ~RpcRegistration() {
        if (buffer_ != nullptr) remote_register_buf(buffer_, bytes_, -1);
    }

private:
    void* buffer_;
    int bytes_;
};

} // namespace nyxe
