// A few threads that take tasks from a ring. The engine only counts completions, so one thread at a
// time posts tasks and waits for them.
#pragma once

#include <array>
#include <condition_variable>
#include <memory>
#include <mutex>
#include <thread>
#include <vector>

#include "base/numbers.h"

namespace lowlux::drova {

inline constexpr int kMostTasks = 512;
inline constexpr int kMostWorkers = 32;

// The function does not throw, and its argument lives until the wait has returned.
struct PST_DROVATASK {
  void (*function)(void*) = nullptr;
  void* argument = nullptr;
};

struct PST_DROVAPARALLEL {
  // Running tasks end; pending ones are dropped.
  ~PST_DROVAPARALLEL();

  std::mutex taskLock;
  std::condition_variable taskAvailable;
  std::array<PST_DROVATASK, kMostTasks> ring;
  int head = 0;
  int pending = 0;
  i32 nextTaskId = 0;
  bool shuttingDown = false;

  std::mutex completionLock;
  std::condition_variable completion;
  int completed = 0;  // since the last wait

  std::vector<std::thread> workers;
};

using TaskEngine = std::unique_ptr<PST_DROVAPARALLEL>;

// More than kMostWorkers are cut to that. Null when there is no memory or not all threads start.
TaskEngine dvPthreadInitEngine(int threads);
// These return -1 for a null engine.
i32 dvPthreadUninitEngine(TaskEngine& engine);
// The task's number, or -1 when kMostTasks are pending.
i32 dvPthreadAddTask(PST_DROVAPARALLEL* engine, void (*function)(void*), void* argument);
// Returns 0 once exactly `count` tasks have ended since the last wait.
i32 dvPthreadWaitTask(PST_DROVAPARALLEL* engine, int count);

}  // namespace lowlux::drova
