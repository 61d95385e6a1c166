#include "base/part_queue.h"

#include <algorithm>
#include <chrono>
#include <mutex>
#include <new>

#include "base/parallel.h"

namespace lowlux {
namespace {

// How many times as long as the others this thread has lately taken for a part.
thread_local double slowness = 1;

}  // namespace

void PartQueue::drain(int nestedWorkers) noexcept {
  using Clock = std::chrono::steady_clock;
  const WorkerBudget budget(nestedWorkers);
  int ended = 0;
  double spent = 0;
  try {
    while (!failed_ && !leavesTheRest()) {
      const int index = next_++;
      if (index >= count_) break;
      const auto start = Clock::now();
      run(index);
      const std::chrono::duration<double> took = Clock::now() - start;
      spent += took.count();
      spent_ += took.count();
      ++ended;
      ++ended_;
    }
  } catch (...) {
    if (!failed_.exchange(true)) failure_ = std::current_exception();
  }

  const int endedByOthers = ended_ - ended;
  const double spentByOthers = spent_ - spent;
  if (ended == 0 || endedByOthers == 0 || !(spentByOthers > 0)) return;
  constexpr double kMostAtOnce = 8;  // it may have been an accident
  const double now = spent / ended * endedByOthers / spentByOthers;
  slowness += (std::min(now, kMostAtOnce) - slowness) / 8;
}

// Whether the others will have done all that is left before this thread has done one part of it.
bool PartQueue::leavesTheRest() const {
  if (others_ == 0 || std::this_thread::get_id() == owner_) return false;
  const double roundsLeft = 1 + double(count_ - next_) / others_;
  if (slowness <= roundsLeft) return false;
  slowness += (1 - slowness) / 64;  // so that it is tried again one day
  return true;
}

// Whether there is memory enough must not depend on how many parts happen to run at once.
void PartQueue::run(int index) {
  try {
    const std::shared_lock besideOthers(running_);
    return part_(index);
  } catch (const std::bad_alloc&) {
  }
  const std::scoped_lock alone(running_);
  part_(index);
}

}  // namespace lowlux
