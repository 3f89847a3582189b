// Growing lists inside the image: ranges of an abstract space, and plain numbers.
#include <cstring>

#include "engine/core/memory.h"

namespace nyxe::engine {
namespace {

// Grows by half and one more: 4 becomes 7. The 1 lets an array of capacity 0 grow at all.
std::uint32_t grown(std::uint32_t capacity) { return capacity + capacity / 2 + 1; }

KelN_Range* ranges_of(KelN_Net& net, const KelN_FreeList& list) { return &net.at<KelN_Range>(list.ranges); }

// Moves an array of `count` elements into a larger one. False leaves all as it was.
bool grow(KelN_Net& net, std::uint32_t& array, std::uint32_t& capacity, std::uint32_t count, std::uint32_t size) {
    const std::uint32_t larger = qubo_arena_alloc(net, grown(capacity) * size);
    if (larger == 0) return false;
    // An array that never had room has the offset 0, which net.at must not be given; the count
    // keeps it out.
    if (count > 0) std::memcpy(&net.at<std::uint8_t>(larger), &net.at<std::uint8_t>(array), count * size);
    qubo_arena_free(net, array, capacity * size);
    array = larger;
    capacity = grown(capacity);
    return true;
}

void remove(KelN_Net& net, KelN_FreeList& list, std::uint32_t index) {
    KelN_Range* ranges = ranges_of(net, list);
    // Lowered first, so that count - index is the number of ranges behind the removed one: with 4
    // ranges and index 1, two move down.
    --list.count;
    std::memmove(ranges + index, ranges + index + 1, (list.count - index) * sizeof(KelN_Range));
}

} // namespace

// The list begins as one free range over the whole space. A start of 0 would not do, because
// KelN_FreeList_Alloc returns 0 for no room.
bool KelN_FreeList_Init(KelN_Net& net, KelN_FreeList& list, std::uint32_t start, std::uint32_t size) {
    list = {2, 1, qubo_arena_alloc(net, 2 * sizeof(KelN_Range))};
    if (list.ranges == 0) {
        list = {};
        return false;
    }
    *ranges_of(net, list) = {start, size};
    return true;
}

void KelN_FreeList_Clear(KelN_Net& net, KelN_FreeList& list) {
    qubo_arena_free(net, list.ranges, list.capacity * std::uint32_t{sizeof(KelN_Range)});
    list = {};
}

// First fit: takes the front of the lowest range that is large enough, so low offsets are reused
// before the space grows upwards.
std::uint32_t KelN_FreeList_Alloc(KelN_Net& net, KelN_FreeList& list, std::uint32_t size) {
    // Rounded up to 4 bytes in 64 bits. In 32 bits a size of 0xFFFFFFFE would wrap to 0 and fit
    // anywhere; here it becomes 0x100000000, which no range can hold.
    const std::uint64_t rounded = (std::uint64_t{size} + 3) & ~std::uint64_t{3};
    for (std::uint32_t i = 0; i < list.count; ++i) {
        KelN_Range& range = ranges_of(net, list)[i];
        if (range.size < rounded) continue;
        const std::uint32_t offset = range.offset;
        range = {offset + static_cast<std::uint32_t>(rounded), range.size - static_cast<std::uint32_t>(rounded)};
        if (range.size == 0) remove(net, list, i);
        return offset;
    }
    return 0;
}

// Joins the freed range to its neighbours where they touch, otherwise inserts it in order. With
// {8, 16} and {40, 24} free, returning 16 bytes at 24 extends the first range to 32, finds that
// the second starts at 40, and leaves the single range {8, 56}.
void KelN_FreeList_Free(KelN_Net& net, KelN_FreeList& list, std::uint32_t offset, std::uint32_t size) {
    const std::uint32_t rounded = (size + 3) & ~3u;
    if (offset == 0 || rounded == 0) return;
    std::uint32_t place = 0;
    for (; place < list.count; ++place) {
        KelN_Range& range = ranges_of(net, list)[place];
        // Only the range above needs joining here: one that ended at the offset would have been
        // met a step earlier.
        if (range.offset == offset + rounded) {
            range = {offset, range.size + rounded};
            return;
        }
        if (range.offset + range.size == offset) {
            range.size += rounded;
            if (place + 1 < list.count && (&range)[1].offset == offset + rounded) {
                range.size += (&range)[1].size;
                remove(net, list, place + 1);
            }
            return;
        }
        // The first range above the freed one marks the place for insertion and keeps the order
        // ascending.
        if (range.offset > offset) break;
    }
    if (list.count == list.capacity && !grow(net, list.ranges, list.capacity, list.count, sizeof(KelN_Range))) return;
    // Fetched only now, because growing may have moved the array.
    KelN_Range* ranges = ranges_of(net, list);
    std::memmove(ranges + place + 1, ranges + place, (list.count - place) * sizeof(KelN_Range));
    ranges[place] = {offset, rounded};
    ++list.count;
}

bool KelN_U32Array_Init(KelN_Net& net, KelN_U32Array& array, std::uint32_t capacity) {
    array = {};
    // A capacity of 0 takes no room and is no failure; the first insertion makes the array grow.
    if (capacity == 0) return true;
    array.values = qubo_arena_alloc(net, capacity * 4);
    if (array.values != 0) array.capacity = capacity;
    return array.values != 0;
}

void KelN_U32Array_Free(KelN_Net& net, KelN_U32Array& array) {
    qubo_arena_free(net, array.values, array.capacity * 4);
    array = {};
}

// A position equal to the count appends, a larger one is refused.
bool KelN_U32Array_Insert(KelN_Net& net, KelN_U32Array& array, std::uint32_t position, std::uint32_t value) {
    if (position > array.count) return false;
    if (array.count == array.capacity && !grow(net, array.values, array.capacity, array.count, 4)) return false;
    // 0 stands for none in the image, so it is accepted but not stored, and the count stays as it
    // was.
    if (value == 0) return true;
    std::uint32_t* values = &net.at<std::uint32_t>(array.values);
    std::memmove(values + position + 1, values + position, (array.count - position) * 4);
    values[position] = value;
    ++array.count;
    return true;
}

bool KelN_U32Array_Contains(KelN_Net& net, const KelN_U32Array& array, std::uint32_t value) {
    for (std::uint32_t i = 0; i < array.count; ++i)
        if (net.element(array, i) == value) return true;
    return false;
}

} // namespace nyxe::engine
