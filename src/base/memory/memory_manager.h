// Where working memory comes from. Everybody but this folder takes it as a Buffer or OwnedPlane.
#pragma once

#include <cstddef>
#include <cstring>

namespace lowlux {

// Every block starts on a cache line.
inline constexpr std::size_t kMemoryAlignment = 64;

// Safe to use from several threads at once. Wherever a manager is asked for, null stands for the
// process heap.
class MemoryManager {
 public:
  virtual ~MemoryManager() = default;

  // Uncleared memory, or null when there is not enough.
  virtual void* allocate(std::size_t size) noexcept = 0;
  virtual void release(void* block) noexcept = 0;
};

// A manager that lives in `block` and serves from it alone; null when the block is null or too
// small. Destroying it takes back all it gave out and leaves the block to its owner.
MemoryManager* MMemMgrCreate(void* block, std::size_t size) noexcept;
void MMemMgrDestroy(MemoryManager* manager) noexcept;

// Null when the manager is full.
void* MMemAlloc(MemoryManager* manager, std::size_t size) noexcept;
// Does nothing for a null block.
void MMemFree(MemoryManager* manager, void* block) noexcept;

inline void MMemCpy(void* dst, const void* src, std::size_t size) { std::memcpy(dst, src, size); }
inline void MMemSet(void* dst, int value, std::size_t size) { std::memset(dst, value, size); }

namespace wicken {

// Room for `count` items; throws std::bad_alloc instead of returning null.
// Also: poolAllocLocked, poolFreeLocked.
void* poolAlloc(MemoryManager* manager, std::size_t count, std::size_t itemSize);
inline void poolFree(MemoryManager* manager, void* block) noexcept { MMemFree(manager, block); }

}  // namespace wicken
}  // namespace lowlux
