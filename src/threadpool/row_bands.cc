#include "threadpool/row_bands.h"

#include <algorithm>
#include <array>

#include "base/part_queue.h"

namespace lowlux {
namespace {

// The pool is all the threads a band gets: it starts none of its own.
void drain(void* bands) noexcept { static_cast<PartQueue*>(bands)->drain(1); }

}  // namespace

// One task for each worker, not for each band, so that any number of bands fits the queue.
void runBands(ThreadPool* pool, int count, FunctionRef<void(int)> band) {
  // A worker that waited for its own pool could wait for ever.
  const bool usable = pool && !ThreadPool_IsWorkerThread(*pool);
  const int wanted = usable ? std::min(count, ThreadPool_GetThreadNum(*pool)) : 0;

  PartQueue bands(count, band);
  std::array<TaskId, kMaxProcessors> tasks;
  int posted = 0;
  for (; posted < wanted; ++posted) {
    tasks[posted] = ThreadPool_AddTask(pool, drain, &bands);
    if (tasks[posted] < 0) break;
  }
  if (wanted == 0 || posted < wanted) drain(&bands);
  for (int i = 0; i < posted; ++i) ThreadPool_WaitTask(pool, tasks[i]);
  bands.rethrowFailure();
}

void runRowBands(ThreadPool* pool, int height, int count, FunctionRef<void(int, Range)> band,
                 int alignment) {
  runBands(pool, count, [&](int index) {
    const int step = roundUp(height / count, alignment);
    const int end = index == count - 1 ? height : std::min((index + 1) * step, height);
    if (index * step < end) band(index, {index * step, end});
  });
}

void runRowBands(ThreadPool* pool, std::span<const int> cuts, FunctionRef<void(int, Range)> band) {
  runBands(pool, static_cast<int>(cuts.size()) - 1, [&](int index) {
    if (cuts[index] < cuts[index + 1]) band(index, {cuts[index], cuts[index + 1]});
  });
}

// When the caller's own share ends there is no work left, so a helper that has not begun by then is
// not waited for. On a busy machine that is most of the wait, and it lets a worker lend its pool.
void LentPool::runBeside(int helpers, FunctionRef<void()> work) const {
  const auto run = [](void* function) noexcept {
    (*static_cast<FunctionRef<void()>*>(function))();
  };
  std::array<TaskId, kMaxProcessors> tasks;
  const std::span posted = std::span(tasks).first(std::min(helpers, kMaxProcessors));
  for (TaskId& task : posted) task = ThreadPool_AddTask(pool_, run, &work);
  work();
  for (const TaskId task : posted) ThreadPool_WithdrawTask(pool_, task);
}

}  // namespace lowlux
