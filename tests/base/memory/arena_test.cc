/*
 * Checks the memory manager from the bare arena up to pools and buffers. Blocks are filled with
 * marks that are verified on release, and the state of the free memory is probed from outside by
 * asking for a block of a certain size. A large request that succeeds after everything was
 * released shows that the free pieces were merged again.
 */
#include "base/memory/arena.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cstdint>
#include <vector>

#include "base/memory/memory_pool.h"
#include "base/parallel.h"
#include "support/planes.h"

// Null without the sanitizer.
extern "C" int __asan_address_is_poisoned(const volatile void* address) __attribute__((weak));

namespace lowlux {
namespace {

constexpr std::size_t kMegabyte = 1 << 20;
// More than a manager keeps for itself.
constexpr std::size_t kBookkeeping = 512;

bool isAligned(const void* block) {
  return reinterpret_cast<std::uintptr_t>(block) % kMemoryAlignment == 0;
}

// Gives the block back at once, so probing leaves the manager as it was. A refused request passes
// null to MMemFree, which must accept it.
bool canServe(MemoryManager* manager, std::size_t size) {
  void* block = MMemAlloc(manager, size);
  MMemFree(manager, block);
  return block != nullptr;
}

// A block filled with a mark, which any overlap with another block or a header would spoil.
struct MarkedBlock {
  u8* data = nullptr;
  std::size_t size = 0;
  u8 mark = 0;
};

// Replaces random blocks by new ones of random size, and returns how many were refused.
int churn(MemoryManager* manager, int steps, u32 seed) {
  test::Random random(seed);
  std::vector<MarkedBlock> blocks(200);
  const auto release = [&](const MarkedBlock& block) {
    if (!block.data) return;
    const std::vector<u8> expected(block.size, block.mark);
    EXPECT_TRUE(std::equal(block.data, block.data + block.size, expected.data()));
    MMemFree(manager, block.data);
  };

  int refused = 0;
  // Stops at the first failure, as a spoiled heap would fail at nearly every later step.
  for (int step = 0; step < steps && !testing::Test::HasFailure(); ++step) {
    MarkedBlock& block = blocks[random.between(0, 199)];
    release(block);
    // Drawing the exponent first makes small blocks as frequent as large ones: the limit runs from
    // 16 to 32768 bytes, and a size of 0 occurs too.
    block.size = random.between(0, 1 << random.between(4, 15));
    block.mark = static_cast<u8>(random.between(1, 255));
    block.data = static_cast<u8*>(MMemAlloc(manager, block.size));
    // Null passes this check, so a refused request isn't a failure here.
    EXPECT_TRUE(isAligned(block.data));
    if (block.data) {
      MMemSet(block.data, block.mark, block.size);
    } else {
      ++refused;
    }
  }
  std::ranges::for_each(blocks, release);
  return refused;
}

TEST(Arena, KeepsBlocksApartOnSeveralThreadsAndEndsInOnePiece) {
  // Blocks average about 2.7 KB, so the 800 slots of four threads ask for some 2 MB.
  constexpr std::size_t kSize = kMegabyte / 2;  // so tight that it is often full
  const MemoryPool pool(nullptr, kSize);
  const WorkerBudget budget(4);
  // Each part writes its own element, so no lock is needed.
  std::vector<int> refused(4);
  runParts(4, [&](int part) { refused[part] = churn(pool.manager(), 75'000, part + 1); });
  EXPECT_GT(std::ranges::max(refused), 0);
  EXPECT_TRUE(canServe(pool.manager(), kSize - kBookkeeping));
}

TEST(Arena, MergesNeighboursInEveryOrderOfRelease) {
  constexpr std::size_t kBlock = 10'000;
  std::array order{0, 1, 2};
  do {
    // Room for four blocks and their headers, but not for a fifth.
    const MemoryPool pool(nullptr, 4 * kBlock + 2 * kBookkeeping);
    std::array<void*, 4> blocks;
    for (void*& block : blocks) ASSERT_TRUE(block = MMemAlloc(pool.manager(), kBlock));
    EXPECT_FALSE(canServe(pool.manager(), kBlock));
    for (const int index : order) {
      // Two freed blocks are not enough, so this must still fail before the last release.
      EXPECT_FALSE(canServe(pool.manager(), 3 * kBlock));
      MMemFree(pool.manager(), blocks[index]);
    }
    EXPECT_TRUE(canServe(pool.manager(), 3 * kBlock));
  } while (std::ranges::next_permutation(order).found);
}

// A block counts with 16 bytes of its own, rounded up to 64: 48 + 16 is 64, but 49 + 16 is 65 and
// becomes 128.
TEST(Arena, CountsWholeCacheLinesAndRemembersItsPeak) {
  Buffer<std::byte> storage(nullptr, 4096);
  Arena arena(storage);
  void* small = arena.allocate(48);
  // The small block is still held, so the peak is the sum of both.
  arena.release(arena.allocate(49));
  EXPECT_EQ(arena.usedBytes(), 64);
  EXPECT_EQ(arena.peakBytes(), 64 + 128);
  arena.release(small);
  EXPECT_EQ(arena.usedBytes(), 0);
}

TEST(MemoryManager, StaysInsideABlockOfAnyAlignmentAndSize) {
  EXPECT_EQ(MMemMgrCreate(nullptr, kMegabyte), nullptr);
  for (int offset = 0; offset < 64; offset += 7) {
    for (int size = 0; size < 640; size += 9) {
      // The storage ends exactly where the manager's block ends, at odd addresses too.
      Buffer<u8> storage(nullptr, offset + size);
      MemoryManager* manager = MMemMgrCreate(storage.data() + offset, size);
      // Below 512 bytes the manager may refuse the block, but from there on it must accept it.
      EXPECT_TRUE(manager || size < int{kBookkeeping});
      if (!manager) continue;
      int served = 0;
      // Takes blocks until one is refused. None is freed, as they go with the manager.
      for (; u8* block = static_cast<u8*>(MMemAlloc(manager, 48)); ++served) {
        EXPECT_TRUE(isAligned(block) && block >= storage.data() + offset &&
                    block + 48 <= storage.end());
      }
      EXPECT_GT(served, 0);
      MMemMgrDestroy(manager);
    }
  }
}

TEST(MemoryPool, NestsAndGivesEverythingBack) {
  const MemoryPool outer(nullptr, 300 * kMegabyte);
  {
    const MemoryPool inner(outer.manager(), 30 * kMegabyte);
    // At most 200 blocks of 32 KB are held, about 6.5 MB, so none of the requests may be refused.
    EXPECT_EQ(churn(inner.manager(), 5'000, 1), 0);
    EXPECT_FALSE(canServe(inner.manager(), 30 * kMegabyte));
    EXPECT_TRUE(MMemAlloc(inner.manager(), 30 * kMegabyte - kBookkeeping));
    // The inner pool holds 30 of the 300 MB, and with the headers the remaining 270 don't fit.
    EXPECT_THROW(MemoryPool(outer.manager(), 270 * kMegabyte), std::bad_alloc);
  }
  EXPECT_TRUE(canServe(outer.manager(), 300 * kMegabyte - kBookkeeping));
}

TEST(Buffer, RefusesSizesThatOverflow) {
  const MemoryPool pool(nullptr, kMegabyte);
  for (MemoryManager* manager : {pool.manager(), static_cast<MemoryManager*>(nullptr)}) {
    // Adding a header to this size would wrap around to a small one.
    EXPECT_THROW(Buffer<u8>(manager, SIZE_MAX - 8), std::bad_alloc);
    // Multiplied by 4 this wraps around to 4 bytes, so the count must be checked before the
    // product is used.
    EXPECT_THROW(Buffer<u32>(manager, SIZE_MAX / 4 + 2), std::bad_alloc);
  }
}

TEST(Buffer, HasPoisonBehindItUnderTheAddressSanitizer) {
  if (!__asan_address_is_poisoned) GTEST_SKIP();
  const MemoryPool pool(nullptr, kMegabyte);
  // 42 is not a multiple of 8, so the poison must begin in the middle of one of the sanitizer's
  // 8-byte units.
  const Buffer<u8> buffer(pool.manager(), 42);
  EXPECT_FALSE(__asan_address_is_poisoned(buffer.end() - 1));
  EXPECT_TRUE(__asan_address_is_poisoned(buffer.end()));
}

TEST(Buffer, ReturnsToTheManagerItCameFromAfterAMove) {
  Buffer<std::byte> storage(nullptr, 4096);
  Arena arena(storage);
  Buffer<int> first(&arena, 100);
  Buffer<int> second(nullptr, 7);
  second = std::move(first);
  // Clearing the moved-from buffer must not release the block, which now belongs to second.
  first = {};
  EXPECT_EQ(second.size(), 100);
  EXPECT_GT(arena.usedBytes(), 0);
  second = {};
  EXPECT_EQ(arena.usedBytes(), 0);
}

}  // namespace
}  // namespace lowlux
