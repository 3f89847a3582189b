// Layer parameters that a net lists by key, so that a caller can change them between runs.
#include <cstring>

#include "engine/core/net.h"
#include "engine/core/shared_record.h"

namespace nyxe::engine {
namespace {

// Size in bytes of one element of the four types accepted here, 0 for others. kF16 is among the
// others, although element_size would give 2 for it.
std::size_t parameter_size(std::uint32_t type) {
    const bool known = type == kF32 || type == kU8 || type == kI32 || type == kU16;
    return known ? element_size(type) : 0;
}

} // namespace

// Keys and values are parallel arrays, so the place found among the keys picks the entry of the
// values. That entry is the parameter's byte offset in the image; 0 means that the net lists no
// such key.
std::uint32_t KelN_Net_FindLayerParam(KelN_Net& net, std::uint32_t key) {
    const KelN_NetExtension* more = extension(net);
    if (more == nullptr || more->key_count == 0) return 0;
    const std::int32_t place = qubo_bsearch_u32({&net.at<std::uint32_t>(more->keys), more->key_count}, key);
    return place < 0 ? 0 : (&net.at<std::uint32_t>(more->values))[place];
}

std::uint32_t KelN_Net_SetLayerParam(KelN_Net& net, std::uint32_t key, const void* value, std::uint32_t type) {
    const std::uint32_t offset = KelN_Net_FindLayerParam(net, key);
    const std::size_t size = parameter_size(type);
    if (offset == 0 || size == 0) return kNetUnsupported;
    void* stored = &net.at<std::uint8_t>(offset);
    // The comparison must come before the copy below, which overwrites the old value.
    bool same = std::memcmp(stored, value, size) == 0;
    if (type == kF32) { // 0 and -0 are equal, and no NaN equals itself
        float before;
        float after;
        std::memcpy(&before, stored, size);
        std::memcpy(&after, value, size);
        same = before == after;
    }
    std::memcpy(stored, value, size);
    // An equal value asks for no new setup. Writing -0 over 0 changes the stored bits but leaves
    // the flag alone, while writing a NaN sets it each time.
    if (!same) net.flags |= kSetupNeeded;
    return kNetOk;
}

std::uint32_t KelN_Net_SetExtFlag(KelN_Net& net, std::uint32_t value) {
    KelN_SharedRecord* record = shared_record(net);
    if (record == nullptr) return kNetUnsupported;
    constexpr std::uint32_t kMeasures = KelN_SharedRecord::kMeasures;
    // The bit is the reverse of the argument: 0 sets kMeasures, anything else clears it, and
    // KelN_Net_KeepsStatistics answers true while it is clear.
    record->state = value == 0 ? record->state | kMeasures : record->state & ~kMeasures;
    return kNetOk;
}

bool KelN_Net_KeepsStatistics(KelN_Net& net) {
    const KelN_SharedRecord* record = shared_record(net);
    return record != nullptr && (record->state & KelN_SharedRecord::kMeasures) == 0;
}

} // namespace nyxe::engine
