/*
 * Routes allocations to a given manager, or to the process heap when it is null. A block must be
 * freed through the manager that supplied it.
 */
#include "base/memory/memory_manager.h"

#include <cstdint>
#include <memory>
#include <new>

#include "base/memory/arena.h"

namespace lowlux {

MemoryManager* MMemMgrCreate(void* block, std::size_t size) noexcept {
  // std::align moves `block` up to the alignment and takes the skipped bytes off `size`. The arena
  // object comes first, its storage right behind.
  if (!block || !std::align(alignof(Arena), sizeof(Arena), block, size)) return nullptr;
  const std::size_t rest = size - sizeof(Arena);
  if (rest < Arena::kMinimumSize) return nullptr;
  return new (block) Arena({static_cast<std::byte*>(block) + sizeof(Arena), rest});
}

void MMemMgrDestroy(MemoryManager* manager) noexcept {
  if (manager) std::destroy_at(manager);
}

void* MMemAlloc(MemoryManager* manager, std::size_t size) noexcept {
  if (size > PTRDIFF_MAX) return nullptr;
  if (manager) return manager->allocate(size);
  return ::operator new (size, std::align_val_t{kMemoryAlignment}, std::nothrow);
}

void MMemFree(MemoryManager* manager, void* block) noexcept {
  if (!block) return;
  if (manager) return manager->release(block);
  ::operator delete (block, std::align_val_t{kMemoryAlignment});
}

void* wicken::poolAlloc(MemoryManager* manager, std::size_t count, std::size_t itemSize) {
  // Dividing avoids overflow: 2^62 items of 4 bytes would wrap to 0 in 64 bits. itemSize must not
  // be 0.
  void* block = count <= SIZE_MAX / itemSize ? MMemAlloc(manager, count * itemSize) : nullptr;
  if (!block) throw std::bad_alloc();
  return block;
}

}  // namespace lowlux
