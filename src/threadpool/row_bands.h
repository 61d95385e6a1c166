#pragma once

#include <atomic>
#include <span>

#include "base/function_ref.h"
#include "base/geometry.h"
#include "base/parallel.h"
#include "threadpool/thread_pool.h"

namespace lowlux {

// Cuts `height` rows into `count` bands of height / count rows, rounded up to `alignment`, the last
// taking what remains. Calls band(index, rows) as runParts does for those that are not empty.
void runRowBands(int height, int count, FunctionRef<void(int, Range)> band, int alignment = 2);

// The same for the bands cuts[0] .. cuts[1], cuts[1] .. cuts[2] and so on.
void runRowBands(std::span<const int> cuts, FunctionRef<void(int, Range)> band);

// While it lives, work in parts that this thread starts runs on it and on the workers of `pool`, if
// any. They may be busy, and this thread may be one of them.
class LentPool final : LentThreads {
 public:
  explicit LentPool(ThreadPool* pool) : pool_(pool) {}

 private:
  void runBeside(int helpers, FunctionRef<void()> work) const override;

  ThreadPool* pool_;
  mutable std::atomic<int> posted_ = 0;
};

}  // namespace lowlux
