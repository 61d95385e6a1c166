/*
 * Owns one array from a memory manager and gives it back on destruction. Ownership moves by
 * swapping all three fields, so the block always returns to its own manager, which must outlive
 * the buffer.
 */
#pragma once

#include <cstddef>
#include <type_traits>
#include <utility>

#include "base/memory/memory_manager.h"

namespace lowlux {

// An array that returns its memory to the manager it came from. Converts to std::span.
template <typename T>
class Buffer {
  // Items are never constructed or destroyed, and blocks are aligned to kMemoryAlignment and no
  // further.
  static_assert(std::is_trivially_copyable_v<T> && alignof(T) <= kMemoryAlignment);

 public:
  Buffer() = default;
  // The items are not cleared. Throws std::bad_alloc.
  Buffer(MemoryManager* memory, std::size_t size)
      : memory_(memory),
        data_(static_cast<T*>(wicken::poolAlloc(memory, size, sizeof(T)))),
        size_(size) {}

  // The fields start out null, so the source is left empty.
  Buffer(Buffer&& other) noexcept { swap(other); }
  // The old block ends up in `other` and is released with it.
  Buffer& operator=(Buffer other) noexcept {
    swap(other);
    return *this;
  }
  ~Buffer() { wicken::poolFree(memory_, data_); }

  std::size_t size() const { return size_; }
  T* data() { return data_; }
  const T* data() const { return data_; }
  T* begin() { return data_; }
  const T* begin() const { return data_; }
  T* end() { return data_ + size_; }
  const T* end() const { return data_ + size_; }
  T& operator[](std::size_t index) { return data_[index]; }
  const T& operator[](std::size_t index) const { return data_[index]; }

 private:
  void swap(Buffer& other) noexcept {
    std::swap(memory_, other.memory_);
    std::swap(data_, other.data_);
    std::swap(size_, other.size_);
  }

  MemoryManager* memory_ = nullptr;
  T* data_ = nullptr;
  std::size_t size_ = 0;
};

}  // namespace lowlux
