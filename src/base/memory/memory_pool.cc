#include "base/memory/memory_pool.h"

#include <sys/mman.h>

#include <memory>
#include <new>

namespace lowlux {
namespace {

// The system gives a page when it is first touched, and that takes longer than most of what a
// capture does with it. Pages of 2 MB make it rare. A system without them ignores the request.
void preferLargePages(void* block, std::size_t size) {
  constexpr std::size_t kLargePage = 2 << 20;
  if (!std::align(kLargePage, kLargePage, block, size)) return;
  madvise(block, size / kLargePage * kLargePage, MADV_HUGEPAGE);
}

}  // namespace

MemoryPool::MemoryPool(MemoryManager* parent, std::size_t size) : block_(parent, size) {
  if (!parent) preferLargePages(block_.data(), size);
  manager_ = MMemMgrCreate(block_.data(), size);
  if (!manager_) throw std::bad_alloc();
}

}  // namespace lowlux
