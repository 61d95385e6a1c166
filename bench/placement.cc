/*
 * Controls where threads run while a benchmark is timed. A background thread scans the process for
 * new threads and deals them out to processors, while another kind of helper occupies one
 * processor for most of the time. Both helpers stop and are joined when their object is destroyed.
 */
#include "placement.h"

#include <pthread.h>
#include <sched.h>
#include <unistd.h>

#include <chrono>
#include <cstdlib>
#include <filesystem>
#include <set>
#include <string>

#include "harness.h"

namespace lowlux::bench {
namespace {

// 0 stands for the calling thread.
void place(int thread, int processor) {
  cpu_set_t only;
  CPU_ZERO(&only);
  CPU_SET(processors()[processor], &only);
  sched_setaffinity(thread, sizeof only, &only);
}

// Linux keeps one directory per thread here, named by the thread's id.
std::set<int> threadsOfThisProcess() {
  std::set<int> threads;
  for (const auto& task : std::filesystem::directory_iterator("/proc/self/task")) {
    threads.insert(std::stoi(task.path().filename()));
  }
  return threads;
}

}  // namespace

OneThreadPerProcessor::OneThreadPerProcessor(int count) {
  watcher_ = std::jthread([count](std::stop_token stop) {
    // Threads found by the first scan, the watcher among them, count as placed and are not moved.
    std::set<int> placed = threadsOfThisProcess();
    for (int next = 1; !stop.stop_requested();) {
      for (const int thread : threadsOfThisProcess()) {
        if (!placed.insert(thread).second) continue;
        place(thread, next);
        // Cycles through 1 to count - 1 and leaves out 0. With a count of 4 the order is 1, 2, 3,
        // 1. The count must be at least 2.
        next = next % (count - 1) + 1;
      }
      std::this_thread::sleep_for(std::chrono::microseconds(200));
    }
  });
  // New threads inherit this mask, so they share processor 0 until the watcher finds them.
  place(0, 0);
}

OneThreadPerProcessor::~OneThreadPerProcessor() { keepToProcessors(); }

SlowProcessor::SlowProcessor(int processor)
    : occupant_([processor](std::stop_token stop) {
        using Clock = std::chrono::steady_clock;
        place(0, processor);
        const sched_param first{.sched_priority = 1};
        // Real-time priority lets the loop below displace ordinary threads. Without it the
        // processor would not be slowed as promised, so a refusal ends the program.
        if (pthread_setschedparam(pthread_self(), SCHED_FIFO, &first) != 0) std::abort();
        while (!stop.stop_requested()) {
          const auto end = Clock::now() + std::chrono::microseconds(300);
          while (Clock::now() < end) {
          }
          std::this_thread::sleep_for(std::chrono::microseconds(100));
        }
      }) {}

}  // namespace lowlux::bench
