// Allocators of a net: room in its image for further objects, ranges of its workspace, and blocks of the heap.
#pragma once

#include <cstddef>
#include <cstdint>

#include "engine/core/operators.h"

namespace nyxe::engine {

// Space in the image, in steps of 8 bytes; 0 when none is left. The bytes are not cleared.
std::uint32_t qubo_arena_alloc(KelN_Net& net, std::uint32_t size);
void qubo_arena_free(KelN_Net& net, std::uint32_t offset, std::uint32_t size);

// A list of `count` zeros. False when no room is left; the list is then empty.
bool qubo_arena_alloc_array(KelN_Net& net, KelN_OffsetList& list, std::uint32_t count);
void qubo_arena_free_array(KelN_Net& net, KelN_OffsetList& list);

// Objects with their class's defaults; 0 when the class is unknown or no room is left.
std::uint32_t qubo_tensor_new(KelN_Net& net);
void qubo_tensor_free(KelN_Net& net, std::uint32_t tensor);
std::uint32_t qubo_object_new(KelN_Net& net, std::uint32_t class_word);
void qubo_object_delete(KelN_Net& net, std::uint32_t object);

// Ranges of an abstract space, in steps of 4; 0 when none is large enough.
bool KelN_FreeList_Init(KelN_Net& net, KelN_FreeList& list, std::uint32_t start, std::uint32_t size);
void KelN_FreeList_Clear(KelN_Net& net, KelN_FreeList& list);
std::uint32_t KelN_FreeList_Alloc(KelN_Net& net, KelN_FreeList& list, std::uint32_t size);
void KelN_FreeList_Free(KelN_Net& net, KelN_FreeList& list, std::uint32_t offset, std::uint32_t size);

// False when no room is left; the array is then unchanged. A value of 0 is never stored.
bool KelN_U32Array_Init(KelN_Net& net, KelN_U32Array& array, std::uint32_t capacity);
void KelN_U32Array_Free(KelN_Net& net, KelN_U32Array& array);
bool KelN_U32Array_Insert(KelN_Net& net, KelN_U32Array& array, std::uint32_t position, std::uint32_t value);
bool KelN_U32Array_Contains(KelN_Net& net, const KelN_U32Array& array, std::uint32_t value);

} // namespace nyxe::engine
