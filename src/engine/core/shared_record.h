// What a net on the GPU shares with its caller: the statistics of normalisations. The signal processor's runner writes
// them there, so that a picture's tiles are treated alike on both.
#pragma once

#include <cstddef>
#include <cstdint>

#include "engine/core/records.h"

namespace nyxe::engine {

struct KelN_SharedRecord {
    enum State : std::uint32_t { kMeasures = 1 }; // runs compute their statistics anew

    std::uint8_t reserved[40];
    std::uint32_t size; // of the whole record, in bytes
    std::uint8_t reserved2[8];
    std::uint32_t holds_statistics; // its first bit
    std::uint32_t state;
    std::uint8_t reserved3[16];
};
static_assert(offsetof(KelN_SharedRecord, holds_statistics) == 52 && offsetof(KelN_SharedRecord, state) == 56);

// Null when the caller has given none, or the image has no place for it.
inline KelN_SharedRecord* shared_record(KelN_Net& net) {
    const KelN_NetExtension* more = extension(net);
    return more != nullptr && more->level != 0 ? static_cast<KelN_SharedRecord*>(more->shared_record) : nullptr;
}

} // namespace nyxe::engine
