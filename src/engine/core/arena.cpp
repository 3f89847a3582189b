// Space inside the image. Its free ranges stand at the image's very end, the one at the highest offset first: it ends
// where they begin, so a further range takes its room from there.
#include <algorithm>
#include <cstring>

#include "engine/core/catalogue.h"
#include "engine/core/memory.h"

namespace nyxe::engine {
namespace {

constexpr std::uint32_t kStep = 8;

// Computed in 64 bits, as sizes close to 2^32 would wrap to 0. 13 becomes 16, and 16 stays.
std::uint64_t round_up(std::uint32_t size) { return (std::uint64_t{size} + kStep - 1) / kStep * kStep; }

// The table's start moves with free_count, so a pointer from here is out of date once an entry is
// added or removed.
KelN_Range* free_ranges(KelN_Net& net) {
    return &net.at<KelN_Range>(net.image_size - net.free_count * std::uint32_t{sizeof(KelN_Range)});
}

// Entries before `index` move up by one over the removed one, and the room this leaves goes to
// range 0, which ends at the table. Range 0 itself may only be removed once its neighbour has
// taken it in, or the room would go to a range that ends elsewhere.
void remove_range(KelN_Net& net, std::uint32_t index) {
    KelN_Range* ranges = free_ranges(net);
    std::memmove(ranges + 1, ranges, index * sizeof(KelN_Range));
    --net.free_count;
    free_ranges(net)->size += sizeof(KelN_Range);
}

// Behind `index`, that is at a lower offset. Without room for it the range is lost until the image is loaded again.
void insert_range(KelN_Net& net, std::uint32_t index, KelN_Range range) {
    // Range 0 must keep at least a byte, because later entries are paid for from it too.
    if (free_ranges(net)->size <= sizeof(KelN_Range)) return;
    // Range 0 shrinks before the table grows down into it; afterwards free_ranges would point at
    // an entry not yet filled.
    free_ranges(net)->size -= sizeof(KelN_Range);
    ++net.free_count;
    KelN_Range* ranges = free_ranges(net);
    // Entries 0 to `index` move down by one, which opens the slot behind them. For index 0 one
    // entry moves and the new one goes to slot 1.
    std::memmove(ranges, ranges + 1, (index + 1) * sizeof(KelN_Range));
    ranges[index + 1] = range;
}

} // namespace

// Takes the lowest range that is large enough and cuts the space from its front. The space isn't
// cleared, and 0 means failure. The size must be above 0, or nothing is reserved and the next call
// can return the same offset.
std::uint32_t qubo_arena_alloc(KelN_Net& net, std::uint32_t size) {
    const std::uint64_t rounded = round_up(size);
    KelN_Range* ranges = free_ranges(net);
    for (std::uint32_t i = net.free_count; i-- > 0;) {
        // An exact fit would use up range 0, which has to stay to border on the table.
        if (ranges[i].size < rounded || (ranges[i].size == rounded && i == 0)) continue;
        const std::uint32_t offset = ranges[i].offset;
        ranges[i].offset += static_cast<std::uint32_t>(rounded);
        ranges[i].size -= static_cast<std::uint32_t>(rounded);
        if (ranges[i].size == 0) remove_range(net, i);
        return offset;
    }
    return 0;
}

// Walks up from the lowest range and joins the space to those it touches. The size must be the one
// that was asked for, as it is rounded again here.
void qubo_arena_free(KelN_Net& net, std::uint32_t offset, std::uint32_t size) {
    if (offset == 0 || size == 0) return;
    const auto rounded = static_cast<std::uint32_t>(round_up(size));
    KelN_Range* ranges = free_ranges(net);
    for (std::uint32_t i = net.free_count; i-- > 0;) {
        KelN_Range& range = ranges[i];
        // A lower range that also touches the space would have been met earlier in the walk, so
        // there is only this one to join.
        if (range.offset == offset + rounded) {
            range = {offset, range.size + rounded};
            return;
        }
        if (range.offset + range.size == offset) {
            range.size += rounded;
            // The space may have closed a gap. With ranges 96 to 112 and 160 to 200, freeing 48
            // bytes at 112 first gives 96 to 160 and then one range up to 200.
            if (i > 0 && ranges[i - 1].offset == offset + rounded) {
                range.size += ranges[i - 1].size;
                remove_range(net, i - 1);
            }
            return;
        }
        // The first range beyond the space touches it on neither side, so the space becomes an
        // entry of its own just below.
        if (range.offset > offset) return insert_range(net, i, {offset, rounded});
    }
}

bool qubo_arena_alloc_array(KelN_Net& net, KelN_OffsetList& list, std::uint32_t count) {
    list = {0, count};
    // Lists of none or one take no space in the arena; qubo_arena_free_array leaves them out by
    // the same limit.
    if (count < 2) return true;
    // In 32 bits a count of 2^30 would come to 0 bytes. The comparison with the image's size makes
    // the cast below lossless.
    const std::uint64_t bytes = std::uint64_t{count} * 4;
    list.first = bytes < net.image_size ? qubo_arena_alloc(net, static_cast<std::uint32_t>(bytes)) : 0;
    if (list.first == 0) {
        list.count = 0;
        return false;
    }
    std::memset(&net.at<std::uint32_t>(list.first), 0, bytes);
    return true;
}

void qubo_arena_free_array(KelN_Net& net, KelN_OffsetList& list) {
    if (list.count > 1) qubo_arena_free(net, list.first, list.count * 4);
    // Emptied, so that freeing the list again does nothing.
    list = {0, 0};
}

std::uint32_t qubo_tensor_new(KelN_Net& net) {
    const std::uint32_t offset = qubo_arena_alloc(net, sizeof(KelN_Tensor));
    if (offset == 0) return 0;
    // The arena's space may hold old bytes, so the whole record is written, with ones where zero
    // would make an empty shape or scale.
    KelN_Tensor tensor{};
    tensor.type = kF32;
    std::fill(std::begin(tensor.alignment), std::end(tensor.alignment), 1);
    std::fill(std::begin(tensor.shape), std::end(tensor.shape), 1);
    tensor.scale = 1;
    net.at<KelN_Tensor>(offset) = tensor;
    return offset;
}

void qubo_tensor_free(KelN_Net& net, std::uint32_t tensor) { qubo_arena_free(net, tensor, sizeof(KelN_Tensor)); }

namespace {

// 0 for a class that isn't known, which qubo_object_new takes as failure.
std::uint32_t object_size(const ClassRecord& record) {
    if (record.layer != nullptr) return record.layer->object_size;
    if (record.environment != nullptr) return record.environment->object_size;
    return record.planner != nullptr ? record.planner->object_size : 0;
}

} // namespace

std::uint32_t qubo_object_new(KelN_Net& net, std::uint32_t class_word) {
    // qubo_find_class rewrites the word it gets. It works on a copy here, so the object receives
    // the word as the caller gave it.
    std::uint32_t index = class_word;
    const ClassRecord record = qubo_find_class(index);
    const std::uint32_t size = object_size(record);
    const std::uint32_t offset = size != 0 ? qubo_arena_alloc(net, size) : 0;
    if (offset == 0) return 0;
    std::memset(&net.at<std::uint8_t>(offset), 0, round_up(size));
    net.at<std::uint32_t>(offset) = class_word;
    // The defaults run last, on a cleared object that already has its class word.
    if (record.layer != nullptr && record.layer->rules != nullptr && record.layer->rules->defaults != nullptr)
        record.layer->rules->defaults(net.at<KelN_Layer>(offset));
    return offset;
}

// Frees the object with the lists it owns. A layer's constants go with it, but of inputs and
// outputs only the lists, and its environment is left to the caller.
void qubo_object_delete(KelN_Net& net, std::uint32_t object) {
    if (object == 0) return;
    const ClassRecord record = qubo_find_class(net.at<std::uint32_t>(object));
    if (record.layer != nullptr) {
        KelN_Layer& layer = net.at<KelN_Layer>(object);
        // The tensors go before the lists, which hold their offsets.
        for (std::uint32_t i = 0; i < layer.constants.count; ++i)
            qubo_tensor_free(net, net.element(layer.constants, i));
        for (KelN_OffsetList* list : {&layer.outputs, &layer.inputs, &layer.constants})
            qubo_arena_free_array(net, *list);
    }
    if (record.planner == &kCpuPlanner) qubo_arena_free_array(net, net.at<KelN_MemPlanner>(object).starts);
    // The object's own space goes last, since its lists are read from it until then.
    qubo_arena_free(net, object, object_size(record));
}

} // namespace nyxe::engine
