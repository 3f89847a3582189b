/*
 * Chooses the work group size for a layer's kernels and keeps it in the layer's environment,
 * inside the net's image. For tuning, the net runs once, then each selected layer runs with one
 * size after another. A size reaches the kernels only through the environment: tune stores it, the
 * layer runs, and local_size reads it back. The record there has a short or a long layout, which
 * only stored_size and store_size need to tell apart. The net must already have its GPU.
 */
#include "engine/opencl/work_size.h"

#include <algorithm>
#include <bit>

#include "engine/core/net.h"
#include "engine/opencl/gpu_net.h"
#include "engine/opencl/long_form.h"
#include "ocl/fastest_group.h"

namespace nyxe::engine {
namespace {

using ocl::WorkSize;

// How an environment keeps the size. Ours is as short as the record can be: sides are powers of two, from 1 on; 0 is
// none.
struct ShortRecord {
    std::uint32_t class_word;
    // Each byte holds the bit width of its side: 1, 2, 4 and 8 are kept as 1, 2, 3 and 4.
    std::uint8_t sides[3];
    // Tells a 0 that tuning chose from a 0 that was never set; local_size treats them differently.
    std::uint8_t measured;
};
static_assert(sizeof(ShortRecord) == 8);

// The start of a longer one: what its first kernel was measured with.
struct LongRecord {
    std::uint32_t class_word;
    std::uint32_t kernel[2];
    std::uint32_t width, height, channels;
    std::uint32_t local[3];
    std::uint32_t configuration, next_argument;
    std::uint32_t depth, batch;
    std::uint32_t measured;
};
// The record is laid over bytes of the image, so a changed size would move its fields away from
// what stored nets hold.
static_assert(sizeof(LongRecord) == 56);

// Null when the environment is too short for the record. Reading then yields kAnyLocalSize, and a
// size to be stored is dropped rather than written past the end.
LongRecord* long_record(const LayerCall& call) {
    const LongEnvironment* form = find_long_environment(call);
    return form != nullptr && form->size >= sizeof(LongRecord) ? &call.net.at<LongRecord>(call.layer().environment)
                                                               : nullptr;
}

WorkSize stored_size(const LayerCall& call) {
    if (has_long_form(call.net)) {
        const LongRecord* record = long_record(call);
        if (record == nullptr) return ocl::kAnyLocalSize;
        // Capped, because a larger value would turn negative as an int.
        const auto side = [&](int i) { return static_cast<int>(std::min<std::uint32_t>(record->local[i], INT32_MAX)); };
        return {side(0), side(1), side(2), record->measured != 0};
    }
    const auto& record = call.net.at<ShortRecord>(call.layer().environment);
    // Undoes the bit width: 4 gives 1 << 3, which is 8. The shift stops at 30, the last one that
    // fits an int.
    const auto side = [&](int i) { return record.sides[i] == 0 ? 0 : 1 << std::min(record.sides[i] - 1, 30); };
    return {side(0), side(1), side(2), record.measured != 0};
}

void store_size(const LayerCall& call, WorkSize size) {
    const std::uint32_t sides[] = {static_cast<std::uint32_t>(size.x), static_cast<std::uint32_t>(size.y),
                                   static_cast<std::uint32_t>(size.z)};
    if (has_long_form(call.net)) {
        if (LongRecord* record = long_record(call)) {
            std::copy_n(sides, 3, record->local);
            record->measured = size.measured;
        }
        return;
    }
    auto& record = call.net.at<ShortRecord>(call.layer().environment);
    // 8 has a bit width of 4 and reads back as 8. A side that is no power of two loses its lower
    // bits: 6 is kept as 3 and reads back as 4.
    for (int i = 0; i < 3; ++i) record.sides[i] = static_cast<std::uint8_t>(std::bit_width(sides[i]));
    record.measured = size.measured;
}

std::uint32_t tune(const LayerCall& call) {
    const WorkSize before = stored_size(call);
    ocl::OclEnv& env = gpu_of(call.net).env();
    std::uint32_t result = kNetOk;
    const std::optional<WorkSize> best = ocl::fastest_group([&](WorkSize size) -> std::optional<ocl::KernelTiming> {
        // Has to come before the run, as the layer looks its group up while it launches.
        store_size(call, size);
        env.start_timing();
        result = call_environment(call, &KelN_OpEnvClass::run);
        const ocl::KernelTiming taken = env.stop_timing();
        // The layer may report success although the environment noted a failure; such a timing
        // must not count.
        if (result == kNetOk && env.failed()) result = kNetNotLoaded;
        return result == kNetOk ? std::optional(taken) : std::nullopt;
    });
    // The record still holds the last size tried, so it is overwritten with the best one, or with
    // the old one if none was found.
    store_size(call, best.value_or(before));
    return result;
}

} // namespace

WorkSize local_size(const LayerCall& call, WorkSize global) {
    constexpr int kAdrenoSide = 4; // whose driver chooses badly
    // A group must not be larger than the range: 4 x 4 x 4 on a range of 2 x 100 x 1 becomes 2 x 4
    // x 1. A side of 0 stays 0.
    const auto within = [&](WorkSize size) {
        return WorkSize{std::min(size.x, global.x), std::min(size.y, global.y), std::min(size.z, global.z),
                        size.measured};
    };
    const WorkSize stored = stored_size(call);
    // A measured size counts even with sides of 0. One that is neither complete nor measured gives
    // way to the default for the device.
    if ((stored.x != 0 && stored.y != 0 && stored.z != 0) || stored.measured) return within(stored);
    if (gpu_of(call.net).env().device().vendor != ocl::Vendor::kQualcomm) return ocl::kAnyLocalSize;
    return within({kAdrenoSide, kAdrenoSide, kAdrenoSide});
}

std::uint32_t qubo_ocl_tune(KelN_Net& net) {
    gpu_of(net).env().clear_status();
    // If the net cannot run at all, tuning ends here, before any stored size has been touched.
    if (const std::uint32_t result = KelN_Net_RunLayers(net, 0); result != kNetOk) return result;
    return for_selected_layers(net, tune);
}

} // namespace nyxe::engine
