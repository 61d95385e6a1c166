// Taking and returning ranges, for the arena and for free lists. Both keep their blocks in
// ascending order, but store them differently. A Table has size(), operator[], erase(index) and
// insert(index, block).
#pragma once

#include "vynet/runtime/image_format.h"

namespace lowlux::vynet {

// The low end of the first block that is large enough, or 0. A table can keep its last block from
// being used up.
template <typename Table>
Offset takeRange(Table table, u64 size, bool keepLast) {
  for (u32 i = 0; i < table.size(); ++i) {
    FreeBlock& block = table[i];
    if (block.size < size) continue;
    const Offset offset = block.offset;
    if (block.size > size) {
      block.offset += static_cast<u32>(size);
      block.size -= static_cast<u32>(size);
    } else if (keepLast && i + 1 == table.size()) {
      return 0;
    } else {
      table.erase(i);
    }
    return offset;
  }
  return 0;
}

// Merges the range with the blocks that it touches.
template <typename Table>
void returnRange(Table table, FreeBlock range) {
  u32 next = 0;
  while (next < table.size() && table[next].offset < range.offset) ++next;
  const bool joinsPrevious = next > 0 && table[next - 1].end() == range.offset;
  const bool joinsNext = next < table.size() && table[next].offset == range.end();
  if (joinsPrevious && joinsNext) {
    table[next - 1].size += range.size + table[next].size;
    table.erase(next);
  } else if (joinsPrevious) {
    table[next - 1].size += range.size;
  } else if (joinsNext) {
    table[next] = {range.offset, range.size + table[next].size};
  } else {
    table.insert(next, range);
  }
}

}  // namespace lowlux::vynet
