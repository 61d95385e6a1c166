#pragma once

#include <array>
#include <atomic>
#include <exception>
#include <shared_mutex>
#include <thread>

#include "base/function_ref.h"
#include "base/geometry.h"

namespace lowlux {

// Gives each thread a stretch of the parts, where possible the same one every time: parts are
// mostly rows of a plane, and what another processor has just written is slow to read. Who has
// finished helps with the longest stretch left, from its end. Phones have slow processors beside
// fast ones: a thread that was slow of late leaves the last parts to the others, so that nobody
// waits for it. The one that made the queue always takes its share.
class PartQueue {
 public:
  // For at most `threads` threads.
  PartQueue(int count, int threads, FunctionRef<void(int)> part);
  // The queue refers to the part, and a temporary would be gone before the first drain.
  template <typename Part>
  PartQueue(int count, int threads, const Part&& part) = delete;

  // Runs parts until none is left or one has thrown. Each may use `nestedWorkers` threads.
  void drain(int nestedWorkers) noexcept;

  // Call when every drain has returned.
  void rethrowFailure() const {
    if (failure_) std::rethrow_exception(failure_);
  }

 private:
  static constexpr int kMostStretches = 8;

  int claimStretch();
  int take(int ownStretch);
  bool leavesTheRest() const;
  void run(int index);

  const int count_;
  const int others_;
  const int stretchCount_;
  const FunctionRef<void(int)> part_;
  const std::thread::id owner_ = std::this_thread::get_id();
  std::shared_mutex running_;
  std::array<std::atomic<Range>, kMostStretches> left_;  // of each stretch
  std::array<std::atomic<bool>, kMostStretches> isClaimed_{};
  std::atomic<int> begun_ = 0;
  std::atomic<int> ended_ = 0;
  std::atomic<double> spent_ = 0;  // seconds, on the parts that have ended
  std::atomic<bool> failed_ = false;
  std::exception_ptr failure_;
};

}  // namespace lowlux
