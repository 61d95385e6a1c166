/*
 * Runs numbered parts on several threads. `runParts` puts them in a queue on its stack, has the
 * caller and its helpers drain it, then rethrows the first failure. Two thread-local values, a
 * budget and a lender of threads, carry the outer call's choices into nested ones.
 */
#include "base/parallel.h"

#include <sched.h>

#include <algorithm>
#include <exception>
#include <thread>
#include <utility>
#include <vector>

#include "base/part_queue.h"

namespace lowlux {
namespace {

// 0 outside any WorkerBudget.
thread_local int threadBudget = 0;
thread_local const LentThreads* lentThreads = nullptr;

void runBesideNewThreads(int helpers, FunctionRef<void()> work) {
  std::vector<std::thread> threads;
  try {
    threads.reserve(helpers);
    while (std::ssize(threads) < helpers) threads.emplace_back(work);
  } catch (const std::exception&) {
    // Fewer threads only take longer.
  }
  work();
  // The threads use the caller's stack, and destroying one unjoined would terminate the program.
  for (std::thread& thread : threads) thread.join();
}

}  // namespace

int usableThreads() {
  constexpr int kMostThreads = 6;
  if (threadBudget > 0) return threadBudget;
  cpu_set_t processors;
  if (sched_getaffinity(0, sizeof processors, &processors) != 0) return kMostThreads;
  return std::clamp(CPU_COUNT(&processors), 1, kMostThreads);
}

void runParts(int count, FunctionRef<void(int)> part) {
  if (count < 1) return;
  if (count == 1) return part(0);

  const int budget = usableThreads();
  const int workers = std::min(budget, count);
  const LentThreads* const lender = lentThreads;
  PartQueue queue(count, workers, part);
  const auto work = [&] {
    // The pointer is thread-local, so a helper must take over the caller's for nested calls.
    // Without a lender the budget is divided: 6 threads over 2 parts leave 3 for each.
    const LentThreads* const own = std::exchange(lentThreads, lender);
    // Lent threads that are busy are not waited for, so each nested call may ask for all of them.
    queue.drain(lender ? budget : budget / workers);
    lentThreads = own;
  };
  lender ? lender->runBeside(workers - 1, work) : runBesideNewThreads(workers - 1, work);
  queue.rethrowFailure();
}

void wicken::parallelFor(Range range, int parts, FunctionRef<void(Range)> body) {
  if (range.size() < 1) return;
  const int step = ceilDiv(range.size(), std::max(parts, 1));
  // Rounding the step up can give fewer runs than `parts`: 9 indices in 4 parts make three runs of
  // 3.
  runParts(ceilDiv(range.size(), step), [&](int index) {
    const int begin = range.begin + index * step;
    body({begin, begin + std::min(step, range.end - begin)});
  });
}

// Lenders on one thread must end in reverse order, or a dead one is put back.
LentThreads::LentThreads() : previous_(std::exchange(lentThreads, this)) {}

LentThreads::~LentThreads() { lentThreads = previous_; }

WorkerBudget::WorkerBudget(int workers) : previous_(std::exchange(threadBudget, workers)) {}

WorkerBudget::~WorkerBudget() { threadBudget = previous_; }

}  // namespace lowlux
