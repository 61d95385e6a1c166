/*
 * Replaces the global operator new and delete so that a test can count requests, make one fail and
 * find leaks. Each form of new ends in take and each form of delete in giveBack, which keep shared
 * atomic counters. A RefusingHeap object sets these counters up and reads them, but holds nothing
 * except the block count from its start.
 */
#include "support/refusing_heap.h"

#include <algorithm>
#include <atomic>
#include <cstddef>
#include <cstdlib>
#include <new>

namespace {

using lowlux::test::RefusingHeap;
using std::align_val_t;
using std::nothrow_t;
using std::size_t;

constexpr align_val_t kPlain{__STDCPP_DEFAULT_NEW_ALIGNMENT__};

// Constant initialisation makes the counters ready before constructors of other globals can
// allocate.
std::atomic<long> requestCount = 0;
std::atomic<long> requestToRefuse = RefusingHeap::kNever;
std::atomic<long> blockCount = 0;

// On the C heap, where the address sanitizer still watches every block.
void* take(size_t size, align_val_t alignment) noexcept {
  // The old count is compared, so a value of 2 refuses the third request. Each thread gets its own
  // number, so one request fails, and kNever (-1) is not reached from 0.
  if (requestCount++ == requestToRefuse) return nullptr;
  void* block = nullptr;
  // posix_memalign rejects alignments below the size of a pointer, hence the raise to at least
  // kPlain.
  if (posix_memalign(&block, size_t(std::max(alignment, kPlain)), size) != 0) return nullptr;
  ++blockCount;
  return block;
}

// The throwing forms of new must not return null; the nothrow forms call take directly.
void* takeOrThrow(size_t size, align_val_t alignment) {
  if (void* block = take(size, alignment)) return block;
  throw std::bad_alloc();
}

void giveBack(void* block) noexcept {
  // Deleting null is legal and was not counted as a block.
  if (block) --blockCount;
  std::free(block);
}

}  // namespace

namespace lowlux::test {

// The block count is remembered, not reset, because older blocks may still be returned later.
RefusingHeap::RefusingHeap(long refusedRequest) : blocksBefore_(blockCount) {
  requestCount = 0;
  requestToRefuse = refusedRequest;
}

RefusingHeap::~RefusingHeap() { requestToRefuse = kNever; }

long RefusingHeap::requests() const { return requestCount; }

bool RefusingHeap::hasRefused() const {
  // Request 2 has been refused once the count is 3. Without the first test, kNever would pass as
  // refused, since any count is above -1.
  return requestToRefuse != kNever && requestCount > requestToRefuse;
}

// Goes below zero if blocks from before the scope are returned within it.
long RefusingHeap::liveBlocks() const { return blockCount - blocksBefore_; }

}  // namespace lowlux::test

// Every form: the sanitizer brings its own, which would not forward to these.
void* operator new(size_t size) { return takeOrThrow(size, kPlain); }
void* operator new(size_t size, align_val_t to) { return takeOrThrow(size, to); }
void* operator new(size_t size, const nothrow_t&) noexcept { return take(size, kPlain); }
void* operator new(size_t size, align_val_t to, const nothrow_t&) noexcept {
  return take(size, to);
}
void* operator new[](size_t size) { return takeOrThrow(size, kPlain); }
void* operator new[](size_t size, align_val_t to) { return takeOrThrow(size, to); }
void* operator new[](size_t size, const nothrow_t&) noexcept { return take(size, kPlain); }
void* operator new[](size_t size, align_val_t to, const nothrow_t&) noexcept {
  return take(size, to);
}

void operator delete(void* block) noexcept { giveBack(block); }
void operator delete(void* block, size_t) noexcept { giveBack(block); }
void operator delete(void* block, align_val_t) noexcept { giveBack(block); }
void operator delete(void* block, size_t, align_val_t) noexcept { giveBack(block); }
void operator delete(void* block, const nothrow_t&) noexcept { giveBack(block); }
void operator delete(void* block, align_val_t, const nothrow_t&) noexcept { giveBack(block); }
void operator delete[](void* block) noexcept { giveBack(block); }
void operator delete[](void* block, size_t) noexcept { giveBack(block); }
void operator delete[](void* block, align_val_t) noexcept { giveBack(block); }
void operator delete[](void* block, size_t, align_val_t) noexcept { giveBack(block); }
void operator delete[](void* block, const nothrow_t&) noexcept { giveBack(block); }
void operator delete[](void* block, align_val_t, const nothrow_t&) noexcept { giveBack(block); }
