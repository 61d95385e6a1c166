// The arrays and lists that connect the objects of an image. Their storage comes from its arena.
#pragma once

#include <span>

#include "vynet/runtime/image_format.h"

namespace lowlux::vynet {

inline std::span<Offset> elementsOf(VynNet* net, VynArray& array) {
  return {array.count > 1 ? &objectAt<Offset>(net, array.offset) : &array.offset, array.count};
}
inline std::span<u32> elementsOf(VynNet* net, const VynList& list) {
  return {&objectAt<u32>(net, list.offset), list.count};
}

// Two or more elements start as 0. With a full arena the array stays empty.
void mf_Vyn_Array_Init(VynNet* net, VynArray* array, u32 count);
// Leaves an array without storage as it is.
void mf_Vyn_Array_Free(VynNet* net, VynArray* array);

void mf_Vyn_List_Init(VynNet* net, VynList* list, u32 capacity);
void mf_Vyn_List_Free(VynNet* net, VynList* list);
// Before element `index`. Inserts nothing if the value is 0 or the list cannot grow.
void mf_Vyn_List_Insert(VynNet* net, VynList* list, u32 index, u32 value);
void mf_Vyn_List_Remove(VynNet* net, VynList* list, u32 index);
void mf_Vyn_List_ShrinkToFit(VynNet* net, VynList* list);

// A free list hands out ranges of some other space, first fit, in multiples of 4 bytes. `list` is
// the offset of its VynFreeList.
void mf_Vyn_FreeList_Init(VynNet* net, Offset list, Offset first, u32 size);
// 0 if no block is large enough.
Offset mf_Vyn_FreeList_Alloc(VynNet* net, Offset list, u32 size);
// A range that the list has no room to record is lost.
void mf_Vyn_FreeList_Free(VynNet* net, Offset list, Offset offset, u32 size);
// Frees the storage, not the VynFreeList.
void mf_Vyn_FreeList_Release(VynNet* net, Offset list);

inline constexpr u32 kNotFound = 0xFFFFFFFF;
// The index of `key` among ascending values.
u32 mf_Vyn_BinarySearchU32(const u32* values, i32 count, u32 key);

}  // namespace lowlux::vynet
