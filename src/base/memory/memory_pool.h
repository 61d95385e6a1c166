#pragma once

#include <cstddef>

#include "base/memory/buffer.h"
#include "base/memory/memory_manager.h"

namespace lowlux {

// A block taken from one manager, with a manager of its own on it.
class MemoryPool {
 public:
  // Throws std::bad_alloc.
  MemoryPool(MemoryManager* parent, std::size_t size);
  MemoryPool(const MemoryPool&) = delete;
  MemoryPool& operator=(const MemoryPool&) = delete;
  ~MemoryPool() { MMemMgrDestroy(manager_); }

  MemoryManager* manager() const { return manager_; }

 private:
  Buffer<std::byte> block_;
  MemoryManager* manager_ = nullptr;
};

}  // namespace lowlux
