#include "threadpool/row_bands.h"

#include <algorithm>
#include <array>
#include <utility>

#include "base/part_queue.h"

namespace lowlux {
namespace {

// A worker asks for no more: its fellows mostly have bands of their own, and what all of them post
// together has to fit the queue.
constexpr int kHelpersOfAWorker = 2;

thread_local ThreadPool* lentPool = nullptr;

// When the caller's own share ends there is no work left, so a helper that has not begun by then is
// not waited for. On a busy machine that is most of the wait, and it lets a worker use its own
// pool.
void runBesidePool(ThreadPool* pool, int helpers, FunctionRef<void()> work) {
  const auto run = [](void* function) noexcept {
    (*static_cast<FunctionRef<void()>*>(function))();
  };
  std::array<TaskId, kMaxProcessors> tasks;
  const std::span posted = std::span(tasks).first(std::clamp(helpers, 0, kMaxProcessors));
  for (TaskId& task : posted) task = ThreadPool_AddTask(pool, run, &work);
  work();
  for (const TaskId task : posted) ThreadPool_WithdrawTask(pool, task);
}

int helpersIn(const ThreadPool* pool) {
  if (!pool) return 0;
  return ThreadPool_IsWorkerThread(*pool) ? kHelpersOfAWorker : ThreadPool_GetThreadNum(*pool);
}

}  // namespace

// One task for each helper, not for each band, so that any number of bands fits the queue.
void runBands(ThreadPool* pool, int count, FunctionRef<void(int)> band) {
  const int helpers = std::min(count - 1, helpersIn(pool));
  PartQueue bands(count, 1 + helpers, band);
  // The pool is all the threads a band gets: it starts none of its own.
  runBesidePool(pool, helpers, [&] { bands.drain(1); });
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

LentPool::LentPool(ThreadPool* pool) : pool_(pool), previous_(std::exchange(lentPool, pool)) {}

LentPool::~LentPool() { lentPool = previous_; }

ThreadPool* LentPool::current() { return lentPool; }

void LentPool::runBeside(int helpers, FunctionRef<void()> work) const {
  runBesidePool(pool_, helpers, work);
}

}  // namespace lowlux
