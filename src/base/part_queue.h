#pragma once

#include <atomic>
#include <exception>
#include <mutex>
#include <new>
#include <shared_mutex>

#include "base/function_ref.h"
#include "base/parallel.h"

namespace lowlux {

// Hands the parts out in order, to whichever thread asks next.
class PartQueue {
 public:
  PartQueue(int count, FunctionRef<void(int)> part) : count_(count), part_(part) {}

  // Runs parts until none is left or one has thrown. Each may use `nestedWorkers` threads.
  void drain(int nestedWorkers) noexcept {
    const WorkerBudget budget(nestedWorkers);
    try {
      for (int index = next_++; index < count_ && !failed_; index = next_++) run(index);
    } catch (...) {
      if (!failed_.exchange(true)) failure_ = std::current_exception();
    }
  }

  // Call when every drain has returned.
  void rethrowFailure() const {
    if (failure_) std::rethrow_exception(failure_);
  }

 private:
  // Whether there is memory enough must not depend on how many parts happen to run at once.
  void run(int index) {
    try {
      const std::shared_lock besideOthers(running_);
      return part_(index);
    } catch (const std::bad_alloc&) {
    }
    const std::scoped_lock alone(running_);
    part_(index);
  }

  const int count_;
  const FunctionRef<void(int)> part_;
  std::shared_mutex running_;
  std::atomic<int> next_ = 0;
  std::atomic<bool> failed_ = false;
  std::exception_ptr failure_;
};

}  // namespace lowlux
