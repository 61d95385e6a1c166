#pragma once

#include <cstddef>
#include <new>

#include "base/memory/buffer.h"
#include "base/memory/memory_manager.h"

namespace lowlux {

// A block taken from one manager, with a manager of its own on it.
class MemoryPool {
 public:
  // Throws std::bad_alloc.
  MemoryPool(MemoryManager* parent, std::size_t size)
      : block_(parent, size), manager_(MMemMgrCreate(block_.data(), size)) {
    if (!manager_) throw std::bad_alloc();
  }
  MemoryPool(const MemoryPool&) = delete;
  MemoryPool& operator=(const MemoryPool&) = delete;
  ~MemoryPool() { MMemMgrDestroy(manager_); }

  MemoryManager* manager() const { return manager_; }

 private:
  Buffer<std::byte> block_;
  MemoryManager* manager_;
};

}  // namespace lowlux
