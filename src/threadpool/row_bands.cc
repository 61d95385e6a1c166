#include "threadpool/row_bands.h"

#include <algorithm>
#include <array>

namespace lowlux {

void runRowBands(int height, int count, FunctionRef<void(int, Range)> band, int alignment) {
  runParts(count, [&](int index) {
    const int step = roundUp(height / count, alignment);
    const int end = index == count - 1 ? height : std::min((index + 1) * step, height);
    if (index * step < end) band(index, {index * step, end});
  });
}

void runRowBands(std::span<const int> cuts, FunctionRef<void(int, Range)> band) {
  runParts(static_cast<int>(cuts.size()) - 1, [&](int index) {
    if (cuts[index] < cuts[index + 1]) band(index, {cuts[index], cuts[index + 1]});
  });
}

// Each helper is one task that runs many parts, so any number of parts fits the queue. When work()
// returns on this thread, no part is left to begin, and helpers that are still queued are dropped.
// Waiting for them would take long on a busy machine, and for ever on the pool's only worker.
void LentPool::runBeside(int helpers, FunctionRef<void()> work) const {
  const auto run = [](void* function) noexcept {
    (*static_cast<FunctionRef<void()>*>(function))();
  };
  std::array<TaskId, kMaxProcessors> tasks;
  helpers = pool_ ? std::min(helpers, ThreadPool_GetThreadNum(*pool_)) : 0;
  int count = 0;
  // Without this limit, nested calls could leave more ended tasks than the pool remembers.
  for (; count < helpers && posted_ < kMaxQueuedTasks; ++count, ++posted_) {
    tasks[count] = ThreadPool_AddTask(pool_, run, &work);
  }
  work();
  for (const TaskId task : std::span(tasks).first(count)) ThreadPool_WithdrawTask(pool_, task);
  posted_ -= count;
}

}  // namespace lowlux
