// A detector's tensors, anchors and lists of faces come from its caller's memory, through this.
#pragma once

#include <climits>
#include <memory>
#include <new>

#include "base/memory/buffer.h"
#include "base/numbers.h"

namespace lowlux::facedetect {

// Cleared items, aligned to 16 bytes. Throws std::bad_alloc, also for a block of 2 GB or more.
template <typename T>
Buffer<T> FaceAlloc(MemoryManager* memory, i64 count) {
  static_assert(kMemoryAlignment % 16 == 0);
  if (count < 0 || count > i64{INT_MAX / sizeof(T)}) throw std::bad_alloc();
  Buffer<T> items(memory, count);
  std::uninitialized_value_construct(items.begin(), items.end());
  return items;
}

}  // namespace lowlux::facedetect
