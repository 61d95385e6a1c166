// Work in parts. How work is cut is the caller's choice and never depends on the machine; how many
// threads then run the parts is decided here and never shows in a result.
#pragma once

#include "base/function_ref.h"
#include "base/geometry.h"

namespace lowlux {

// How many threads the calling thread may keep busy, itself among them: one for each processor that
// it may run on, but no more than six. More would shorten a capture by little, and cost as much
// again in processor time, for waking them at each small step.
int usableThreads();

// Into how many parts to cut work whose last bits depend on the cut, such as running sums.
inline constexpr int kParts = 4;

// Into how many parts to cut the rows of a plane when the cut never shows: more than there are
// threads, so that nobody waits long for the slowest processor. A small plane is one part, since
// waking threads for it costs more than they save.
constexpr int partsFor(Size size) {
  return size.area() >= 240'000 ? 16 : size.area() >= 100'000 ? 8 : 1;
}

// Calls part(0) .. part(count - 1), side by side, and returns when all have ended. The calling
// thread takes its share, and all of it when no thread can be started. The first exception that a
// part throws cancels the parts not yet begun and reaches the caller. Calls may be nested: they
// share the threads of the outermost one.
//
// A part that runs out of memory is run once more from its start, while no other part of the call
// runs, and fails only if that throws too. So a part must not change what it reads before it has
// all its memory.
void runParts(int count, FunctionRef<void(int)> part);

// Runs pieces of work of different kinds side by side, as runParts does.
template <typename... Pieces>
void runTogether(const Pieces&... pieces) {
  const FunctionRef<void()> all[] = {pieces...};
  runParts(sizeof...(pieces), [&all](int index) { all[index](); });
}

namespace wicken {

// Cuts `range` into runs of ceil(size / parts) indices and calls `body` on each, as runParts does.
void parallelFor(Range range, int parts, FunctionRef<void(Range)> body);

}  // namespace wicken

using wicken::parallelFor;

// Threads that exist already. While such an object lives, calls of runParts from the thread that
// made it, and those nested in them, use its threads and start none of their own.
class LentThreads {
 public:
  LentThreads(const LentThreads&) = delete;
  LentThreads& operator=(const LentThreads&) = delete;

  // Runs `work`, which does not throw, on the calling thread and on up to `helpers` others.
  virtual void runBeside(int helpers, FunctionRef<void()> work) const = 0;

 protected:
  LentThreads();
  ~LentThreads();

 private:
  const LentThreads* previous_;
};

// While it lives, calls from this thread use up to `workers` threads, whatever the machine has.
class WorkerBudget {
 public:
  explicit WorkerBudget(int workers);
  WorkerBudget(const WorkerBudget&) = delete;
  WorkerBudget& operator=(const WorkerBudget&) = delete;
  ~WorkerBudget();

 private:
  int previous_;
};

}  // namespace lowlux
