// The curve on which the network sees a frame, as tables from samples to tensor values and back.
#pragma once

#include <cstdint>
#include <span>

#include "base/buffer.h"
#include "quietnet/quietnet.h"

namespace nyxe::quietnet {

// Bits of the samples in a frame: what the tables can hold.
constexpr std::uint32_t kMostBits = 16;

class TransferTable {
public:
    TransferTable() = default;
    TransferTable(float gain, const QuietnetParam& param);

    explicit operator bool() const { return forward_ && inverse_; }

    // Samples above the input's range count as its white.
    std::uint16_t to_curve(std::uint16_t sample) const { return forward_[sample < white_ ? sample : white_]; }
    std::uint16_t from_curve(std::uint16_t value) const { return inverse_[value]; }

    std::span<const std::uint16_t> forward() const { return {forward_.data(), forward_.size()}; }
    std::span<const std::uint16_t> inverse() const { return {inverse_.data(), inverse_.size()}; }

private:
    std::uint32_t white_ = 0; // of the noisy samples
    Buffer<std::uint16_t> forward_;
    Buffer<std::uint16_t> inverse_;
};

// The tables of the four planes; planes of equal gain share one.
class TransferTables {
public:
    explicit TransferTables(const QuietnetParam& param);

    // False when memory ran out.
    explicit operator bool() const;
    const TransferTable& operator[](int plane) const { return *planes_[plane]; }

private:
    TransferTable tables_[3];
    const TransferTable* planes_[4];
};

} // namespace nyxe::quietnet
