/*
 * Records the arena's free ranges in a table inside the image and leaves searching and merging to
 * takeRange and returnRange. The table and its top block share the same bytes, so each entry
 * gained or lost changes the size of the top block.
 */
#include "vynet/runtime/memory/arena.h"

#include "vynet/runtime/memory/free_blocks.h"

namespace lowlux::vynet {
namespace {

constexpr u32 kGrain = 8;
constexpr u32 kEntrySize = sizeof(FreeBlock);

// The table grows and shrinks at the expense of the top block.
struct ArenaTable {
  VynNet* net;

  u32 size() const { return net->freeSlotCount; }
  FreeBlock& operator[](u32 index) const { return arenaEntry(net, index); }
  FreeBlock& top() const { return (*this)[size() - 1]; }

  void erase(u32 index) const {
    for (u32 i = index; i + 1 < size(); ++i) (*this)[i] = (*this)[i + 1];
    --net->freeSlotCount;
    // With the count already lowered, top() finds the last block at its new index, even if the
    // erased entry was the old top block.
    top().size += kEntrySize;
  }

  void insert(u32 index, FreeBlock block) const {
    if (top().size <= kEntrySize) return;
    // Shrinks the top block before the loop copies it to the next index, which lies in the bytes
    // given up here.
    top().size -= kEntrySize;
    for (u32 i = size(); i > index; --i) (*this)[i] = (*this)[i - 1];
    (*this)[index] = block;
    ++net->freeSlotCount;
  }
};

}  // namespace

FreeBlock& arenaEntry(VynNet* net, u32 index) {
  return objectAt<FreeBlock>(net, net->imageSize - kEntrySize * (index + 1));
}

void resetArena(VynNet* net) {
  net->freeSlotCount = 1;
  arenaEntry(net, 0) = {net->arenaStart, net->imageSize - kEntrySize - net->arenaStart};
}

Offset mf_Vyn_Arena_Alloc(VynNet* net, u32 size) {
  // Rounding in 64 bits keeps a size just below 2^32 from wrapping to 0.
  return takeRange(ArenaTable{net}, roundUp<u64>(size, kGrain), /*keepLast=*/true);
}

void mf_Vyn_Arena_Free(VynNet* net, Offset offset, u32 size) {
  if (offset != 0 && size != 0) returnRange(ArenaTable{net}, {offset, roundUp(size, kGrain)});
}

}  // namespace lowlux::vynet
