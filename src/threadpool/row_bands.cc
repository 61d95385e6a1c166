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

// One task for each helper, not for each part, so that any number of parts fits the queue. When the
// caller's own share ends there is no work left, so a helper that has not begun by then is not
// waited for. On a busy machine that is most of the wait, and it lets a worker use its own pool.
void LentPool::runBeside(int helpers, FunctionRef<void()> work) const {
  const auto run = [](void* function) noexcept {
    (*static_cast<FunctionRef<void()>*>(function))();
  };
  std::array<TaskId, kMaxProcessors> tasks;
  helpers = pool_ ? std::min(helpers, ThreadPool_GetThreadNum(*pool_)) : 0;
  int count = 0;
  // Of nested calls, more could end before they are withdrawn than the pool remembers.
  for (; count < helpers && posted_ < kMaxQueuedTasks; ++count, ++posted_) {
    tasks[count] = ThreadPool_AddTask(pool_, run, &work);
  }
  work();
  for (const TaskId task : std::span(tasks).first(count)) ThreadPool_WithdrawTask(pool_, task);
  posted_ -= count;
}

}  // namespace lowlux
