#pragma once

#include <cstddef>
#include <mutex>
#include <span>

#include "base/memory/memory_manager.h"

namespace lowlux {

// A memory manager on a given stretch of memory: best fit, with neighbours merged on release.
// A block costs a 16-byte header and is rounded up to whole cache lines. Under the address
// sanitizer, everything but the bytes handed out is poisoned.
class Arena final : public MemoryManager {
 public:
  static constexpr std::size_t kMinimumSize = 3 * kMemoryAlignment;

  // `storage` holds at least kMinimumSize bytes and outlives the arena.
  explicit Arena(std::span<std::byte> storage);
  ~Arena() override;

  void* allocate(std::size_t size) noexcept override;
  void release(void* payload) noexcept override;

  // Bytes in use, headers included: now, and at most so far.
  std::size_t usedBytes() const;
  std::size_t peakBytes() const;

 private:
  struct Block;

  Block* bestFit(std::size_t size) const;
  void addFree(Block* block, std::size_t size);
  void removeFree(Block* block);

  const std::span<std::byte> storage_;
  mutable std::mutex mutex_;
  Block* freeList_ = nullptr;
  std::size_t used_ = 0;
  std::size_t peak_ = 0;
};

}  // namespace lowlux
