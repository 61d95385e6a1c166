/*
 * Implements arrays, growing lists and free lists whose elements lie in the arena and are reached
 * through offsets. Storage does the growing, shifting and moving for both list types, and
 * takeRange and returnRange work on a free list through it. When storage moves, the list's offset
 * changes, so element pointers taken before an insertion may no longer be valid.
 */
#include "vynet/runtime/memory/lists.h"

#include <algorithm>
#include <limits>

#include "vynet/runtime/memory/arena.h"
#include "vynet/runtime/memory/free_blocks.h"

namespace lowlux::vynet {
namespace {

constexpr u32 kRangeGrain = 4;
constexpr u32 kFirstFreeListCapacity = 2;

template <typename Element>
Offset allocateElements(VynNet* net, u64 count) {
  const u64 size = count * sizeof(Element);
  // A size of 0 gives 0 just as a full arena does, so callers look at their count to tell the two
  // apart.
  if (size == 0 || size > std::numeric_limits<u32>::max()) return 0;
  return mf_Vyn_Arena_Alloc(net, static_cast<u32>(size));
}

// The elements of a VynList or a VynFreeList.
template <typename Element, typename List>
struct Storage {
  VynNet* net;
  List& list;

  Element* data() const { return &objectAt<Element>(net, list.offset); }
  u32 size() const { return list.count; }
  Element& operator[](u32 index) const { return data()[index]; }

  // False, and nothing changed, if the arena is full.
  bool setCapacity(u64 capacity) const {
    // The old storage is still held here, so even shrinking needs room for a second block.
    const Offset moved = allocateElements<Element>(net, capacity);
    if (moved == 0 && capacity != 0) return false;
    // Copies as many elements as the list has, so the new capacity must not be below the count.
    std::copy_n(data(), size(), &objectAt<Element>(net, moved));
    mf_Vyn_Arena_Free(net, list.offset, list.capacity * sizeof(Element));
    list.offset = moved;
    list.capacity = static_cast<u32>(capacity);
    return true;
  }

  bool makeRoom() const {
    // Grows by half plus one, which also gets a list without storage started: 0, 1, 2, 4, 7.
    return size() < list.capacity || setCapacity(u64{list.capacity} + list.capacity / 2 + 1);
  }

  void insert(u32 index, Element element) const {
    if (!makeRoom()) return;
    // Calls data() only after makeRoom(), which may have moved the elements.
    std::copy_backward(data() + index, data() + size(), data() + size() + 1);
    data()[index] = element;
    ++list.count;
  }

  void erase(u32 index) const {
    std::copy(data() + index + 1, data() + size(), data() + index);
    --list.count;
  }

  void release() const {
    // The count goes to 0 first, so that setCapacity copies nothing to offset 0.
    list.count = 0;
    setCapacity(0);
  }
};

Storage<u32, VynList> valuesOf(VynNet* net, VynList* list) { return {net, *list}; }

Storage<FreeBlock, VynFreeList> blocksOf(VynNet* net, Offset list) {
  return {net, objectAt<VynFreeList>(net, list)};
}

}  // namespace

void mf_Vyn_Array_Init(VynNet* net, VynArray* array, u32 count) {
  *array = {0, count};
  // A single element needs no storage: elementsOf uses the offset field itself as the element.
  if (count < 2) return;
  array->offset = allocateElements<Offset>(net, count);
  if (array->offset == 0) array->count = 0;
  std::ranges::fill(elementsOf(net, *array), 0);
}

void mf_Vyn_Array_Free(VynNet* net, VynArray* array) {
  // With one element the offset field holds a value, not a place in the arena, and must not be
  // freed.
  if (array->count < 2) return;
  mf_Vyn_Arena_Free(net, array->offset, array->count * sizeof(Offset));
  *array = {};
}

void mf_Vyn_List_Init(VynNet* net, VynList* list, u32 capacity) {
  *list = {};
  valuesOf(net, list).setCapacity(capacity);
}

void mf_Vyn_List_Free(VynNet* net, VynList* list) { valuesOf(net, list).release(); }

void mf_Vyn_List_Insert(VynNet* net, VynList* list, u32 index, u32 value) {
  const auto values = valuesOf(net, list);
  // Room is made before the value is looked at, so even a 0 can enlarge the storage.
  if (index <= values.size() && values.makeRoom() && value != 0) values.insert(index, value);
}

void mf_Vyn_List_Remove(VynNet* net, VynList* list, u32 index) {
  if (index < list->count) valuesOf(net, list).erase(index);
}

void mf_Vyn_List_ShrinkToFit(VynNet* net, VynList* list) {
  valuesOf(net, list).setCapacity(list->count);
}

void mf_Vyn_FreeList_Init(VynNet* net, Offset list, Offset first, u32 size) {
  const auto blocks = blocksOf(net, list);
  blocks.list = {};
  // If the arena is full the list stays without blocks; the planner's constructor recognises the
  // failure by the count of 0.
  if (blocks.setCapacity(kFirstFreeListCapacity)) blocks.insert(0, {first, size});
}

Offset mf_Vyn_FreeList_Alloc(VynNet* net, Offset list, u32 size) {
  // An exact fit may use up the last block and leave the list empty. A size of 0 takes nothing but
  // still returns the offset of the first block.
  return takeRange(blocksOf(net, list), roundUp<u64>(size, kRangeGrain), /*keepLast=*/false);
}

void mf_Vyn_FreeList_Free(VynNet* net, Offset list, Offset offset, u32 size) {
  if (size != 0) returnRange(blocksOf(net, list), {offset, roundUp(size, kRangeGrain)});
}

void mf_Vyn_FreeList_Release(VynNet* net, Offset list) {
  if (list != 0) blocksOf(net, list).release();
}

u32 mf_Vyn_BinarySearchU32(const u32* values, i32 count, u32 key) {
  // A negative count is searched as an empty range.
  const u32* end = values + std::max(count, 0);
  const u32* found = std::lower_bound(values, end, key);
  return found != end && *found == key ? static_cast<u32>(found - values) : kNotFound;
}

}  // namespace lowlux::vynet
