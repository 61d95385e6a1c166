/*
 * Wraps the aligned forms of global new and delete around one shared alignment, so a failed
 * request gives null, not an exception.
 */
#include "vynet/runtime/memory/aligned_heap.h"

#include <new>

namespace lowlux::vynet {
namespace {

constexpr std::align_val_t kAlignment{16};

}  // namespace

void* mf_Vyn_FastMalloc_Align16Byte(std::size_t size) {
  return ::operator new(size, kAlignment, std::nothrow);
}

void mf_Vyn_FastFree_Align16Byte(void* block) { ::operator delete(block, kAlignment); }

}  // namespace lowlux::vynet
