#pragma once

#include <gtest/gtest.h>

#include <atomic>

#include "base/memory/memory_manager.h"

namespace lowlux::test {

// Heap memory that arrives full of garbage, can refuse one request, and fails the test when a
// block outlives it.
class TestMemory final : public MemoryManager {
 public:
  static constexpr int kNever = -1;

  // Requests are counted from 0.
  explicit TestMemory(int refusedRequest = kNever, int garbage = 0xA5)
      : refusedRequest_(refusedRequest), garbage_(garbage) {}
  ~TestMemory() override { EXPECT_EQ(liveBlocks_, 0) << "blocks were leaked"; }

  void* allocate(std::size_t size) noexcept override {
    void* block = requests_++ == refusedRequest_ ? nullptr : MMemAlloc(nullptr, size);
    if (!block) return nullptr;
    MMemSet(block, garbage_, size);
    ++liveBlocks_;
    return block;
  }

  void release(void* block) noexcept override {
    MMemFree(nullptr, block);
    --liveBlocks_;
  }

  int requests() const { return requests_; }
  bool hasRefused() const { return refusedRequest_ != kNever && requests_ > refusedRequest_; }

 private:
  const int refusedRequest_;
  const int garbage_;
  std::atomic<int> requests_ = 0;
  std::atomic<int> liveBlocks_ = 0;
};

}  // namespace lowlux::test
