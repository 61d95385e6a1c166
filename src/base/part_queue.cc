#include "base/part_queue.h"

#include <algorithm>
#include <chrono>
#include <mutex>
#include <new>
#include <tuple>

#include "base/parallel.h"

namespace lowlux {
namespace {

// The time that this thread has lately taken for a part, divided by that of the other threads.
thread_local double slowness = 1;

// The stretch that this thread takes where it can, of `count` in all.
struct Home {
  int stretch;
  int count;
};
thread_local Home home{};

}  // namespace

PartQueue::PartQueue(int count, int threads, FunctionRef<void(int)> part)
    : count_(count),
      others_(threads - 1),
      stretchCount_(std::clamp(threads, 1, kMostStretches)),
      part_(part) {
  const auto startOf = [&](int stretch) {
    return static_cast<int>(i64{count} * stretch / stretchCount_);
  };
  for (int i = 0; i < stretchCount_; ++i) left_[i] = Range{startOf(i), startOf(i + 1)};
}

void PartQueue::drain(int nestedWorkers) noexcept {
  using Clock = std::chrono::steady_clock;
  const WorkerBudget budget(nestedWorkers);
  const int stretch = claimStretch();
  int ended = 0;
  double spent = 0;
  try {
    while (!failed_ && !leavesTheRest()) {
      const int index = take(stretch);
      if (index < 0) break;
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
  constexpr double kMostAtOnce = 8;  // one slow part may be an accident
  const double now = spent / ended * endedByOthers / spentByOthers;
  slowness += (std::min(now, kMostAtOnce) - slowness) / 8;
}

// This thread's own, or the next that is free.
int PartQueue::claimStretch() {
  int stretch = home.stretch % stretchCount_;
  for (int i = 1; i < stretchCount_ && isClaimed_[stretch].exchange(true); ++i) {
    stretch = (stretch + 1) % stretchCount_;
  }
  // A queue with fewer stretches than usual cannot give every thread its own, and changes none.
  if (stretchCount_ >= home.count) home = {stretch, stretchCount_};
  return stretch;
}

// The next part for a thread, or -1 when none is left.
int PartQueue::take(int ownStretch) {
  while (true) {
    int stretch = ownStretch;
    Range left = left_[stretch];
    if (left.size() < 1) {
      for (int i = 0; i < stretchCount_; ++i) {
        const Range other = left_[i];
        if (other.size() > left.size()) std::tie(stretch, left) = std::tuple(i, other);
      }
      if (left.size() < 1) return -1;
    }
    const bool isOwn = stretch == ownStretch;
    const Range rest = isOwn ? Range{left.begin + 1, left.end} : Range{left.begin, left.end - 1};
    if (left_[stretch].compare_exchange_weak(left, rest)) {
      ++begun_;
      return isOwn ? left.begin : rest.end;
    }
  }
}

// Whether the others will have done all that is left before this thread has done one part of it.
bool PartQueue::leavesTheRest() const {
  if (others_ == 0 || std::this_thread::get_id() == owner_) return false;
  const double roundsLeft = 1 + double(count_ - begun_) / others_;
  if (slowness <= roundsLeft) return false;
  slowness += (1 - slowness) / 64;  // so that this thread is tried again one day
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
