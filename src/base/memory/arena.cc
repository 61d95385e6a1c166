#include "base/memory/arena.h"

#include <algorithm>
#include <cstdint>

#include "base/numbers.h"

#ifndef __has_feature  // Clang answers this one; GCC 12 knows only the macro below
#define __has_feature(name) 0
#endif

// The arena's own bookkeeping lies in poisoned memory, so only its code may go there unchecked.
#if __has_feature(address_sanitizer) || defined(__SANITIZE_ADDRESS__)
#include <sanitizer/asan_interface.h>
#define BOOKKEEPING __attribute__((no_sanitize_address))
#else
#define ASAN_POISON_MEMORY_REGION(address, size)
#define ASAN_UNPOISON_MEMORY_REGION(address, size)
#define BOOKKEEPING
#endif

namespace lowlux {
namespace {

constexpr std::size_t kHeaderSize = 16;

template <typename T>
T* offsetBy(void* address, std::ptrdiff_t bytes) {
  return reinterpret_cast<T*>(static_cast<std::byte*>(address) + bytes);
}

}  // namespace

// Blocks tile the storage, each starting a header's length before a cache line. An empty block
// that is always in use ends the row.
struct Arena::Block {
  std::size_t sizeBelow;  // of the neighbour at the lower address; 0 in the first block
  std::size_t size : 63;  // header included
  std::size_t isFree : 1;
  // Where the payload of a block in use begins:
  Block* nextFree;
  Block* previousFree;
};

BOOKKEEPING Arena::Arena(std::span<std::byte> storage) : storage_(storage) {
  static_assert(offsetof(Block, nextFree) == kHeaderSize);
  const auto address = reinterpret_cast<std::uintptr_t>(storage.data());
  const std::size_t lead = roundUp(address + kHeaderSize, kMemoryAlignment) - kHeaderSize - address;
  const std::size_t size = roundDown(storage.size() - lead - sizeof(Block), kMemoryAlignment);

  auto* first = offsetBy<Block>(storage.data(), lead);
  auto* end = offsetBy<Block>(first, size);
  first->sizeBelow = 0;
  end->size = 0;
  end->isFree = false;
  addFree(first, size);
  ASAN_POISON_MEMORY_REGION(storage_.data(), storage_.size());
}

Arena::~Arena() { ASAN_UNPOISON_MEMORY_REGION(storage_.data(), storage_.size()); }

BOOKKEEPING void* Arena::allocate(std::size_t size) noexcept {
  if (size > storage_.size()) return nullptr;
  const std::size_t needed = roundUp(size + kHeaderSize, kMemoryAlignment);

  const std::scoped_lock lock(mutex_);
  Block* block = bestFit(needed);
  if (!block) return nullptr;
  removeFree(block);
  if (block->size > needed) {
    auto* rest = offsetBy<Block>(block, needed);
    rest->sizeBelow = needed;
    addFree(rest, block->size - needed);
    block->size = needed;
  }
  used_ += needed;
  peak_ = std::max(peak_, used_);

  auto* payload = offsetBy<std::byte>(block, kHeaderSize);
  ASAN_UNPOISON_MEMORY_REGION(payload, size);
  return payload;
}

BOOKKEEPING void Arena::release(void* payload) noexcept {
  const std::scoped_lock lock(mutex_);
  auto* block = offsetBy<Block>(payload, -kHeaderSize);
  std::size_t size = block->size;
  ASAN_POISON_MEMORY_REGION(block, size);
  used_ -= size;

  if (auto* above = offsetBy<Block>(block, size); above->isFree) {
    removeFree(above);
    size += above->size;
  }
  if (auto* below = offsetBy<Block>(block, -block->sizeBelow); below != block && below->isFree) {
    removeFree(below);
    size += below->size;
    block = below;
  }
  addFree(block, size);
}

std::size_t Arena::usedBytes() const {
  const std::scoped_lock lock(mutex_);
  return used_;
}

std::size_t Arena::peakBytes() const {
  const std::scoped_lock lock(mutex_);
  return peak_;
}

// Of equal blocks the lowest, so that the order in which threads released them leaves no trace.
BOOKKEEPING Arena::Block* Arena::bestFit(std::size_t size) const {
  Block* best = nullptr;
  for (Block* block = freeList_; block; block = block->nextFree) {
    if (block->size < size) continue;
    if (!best || block->size < best->size || (block->size == best->size && block < best)) {
      best = block;
    }
  }
  return best;
}

BOOKKEEPING void Arena::addFree(Block* block, std::size_t size) {
  block->size = size;
  block->isFree = true;
  offsetBy<Block>(block, size)->sizeBelow = size;
  block->previousFree = nullptr;
  block->nextFree = freeList_;
  if (freeList_) freeList_->previousFree = block;
  freeList_ = block;
}

BOOKKEEPING void Arena::removeFree(Block* block) {
  block->isFree = false;
  (block->previousFree ? block->previousFree->nextFree : freeList_) = block->nextFree;
  if (block->nextFree) block->nextFree->previousFree = block->previousFree;
}

}  // namespace lowlux
