#pragma once

#include <span>

#include "base/function_ref.h"
#include "base/geometry.h"
#include "base/parallel.h"
#include "threadpool/thread_pool.h"

namespace lowlux {

// Calls band(0) .. band(count - 1) on the calling thread and the pool's workers, and returns when
// all have ended. The pool may be null, busy, or the one that the caller works for. The first
// exception that a band throws cancels the bands not yet begun and reaches the caller.
void runBands(ThreadPool* pool, int count, FunctionRef<void(int)> band);

// Cuts `height` rows into `count` bands of height / count rows, rounded up to `alignment`, the last
// taking what remains. Calls band(index, rows) as runBands does for those that are not empty.
void runRowBands(ThreadPool* pool, int height, int count, FunctionRef<void(int, Range)> band,
                 int alignment = 2);

// The same for the bands cuts[0] .. cuts[1], cuts[1] .. cuts[2] and so on.
void runRowBands(ThreadPool* pool, std::span<const int> cuts, FunctionRef<void(int, Range)> band);

// While it lives, runParts and the shared kernels, called from this thread, get their other threads
// from `pool`; from a null pool, none.
class LentPool final : LentThreads {
 public:
  explicit LentPool(ThreadPool* pool);
  ~LentPool();

  // What this thread has lent, for work that would otherwise start a pool; or null.
  static ThreadPool* current();

 private:
  void runBeside(int helpers, FunctionRef<void()> work) const override;

  ThreadPool* pool_;
  ThreadPool* previous_;
};

}  // namespace lowlux
