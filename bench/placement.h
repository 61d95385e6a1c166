// Puts threads on chosen ones of the processors that the benchmarks keep to.
#pragma once

#include <thread>

namespace lowlux::bench {

// While it lives, the calling thread has the first processor to itself, and those that start have
// the others, in turn, up to `count` in all.
class OneThreadPerProcessor {
 public:
  explicit OneThreadPerProcessor(int count);
  ~OneThreadPerProcessor();

 private:
  std::jthread watcher_;
};

// While it lives, that processor, counted from 0, runs at a quarter of its speed: 0.3 of each
// 0.4 ms go to a thread that comes before all others. Only root may start such a thread.
class SlowProcessor {
 public:
  explicit SlowProcessor(int processor);

 private:
  std::jthread occupant_;
};

}  // namespace lowlux::bench
