/*
 * Runs posted functions on a fixed set of threads. A task goes into the ring under taskLock, a
 * worker takes the oldest, runs it with no lock held and counts it under completionLock. The wait
 * sleeps until that count equals the caller's and sets it back to 0, so a batch is posted, waited
 * for in full, and only then followed by the next.
 */
#include "drova/task_engine.h"

#include <optional>
#include <system_error>
#include <utility>

#include "drova/codes.h"

namespace lowlux::drova {
namespace {

i32 nullEngine() { return fail(-1, "[Error]: Parallel Handle is NULL.\n"); }

// Nothing once the engine shuts down.
std::optional<PST_DROVATASK> nextTask(PST_DROVAPARALLEL& engine) {
  std::unique_lock lock(engine.taskLock);
  engine.taskAvailable.wait(lock, [&] { return engine.pending > 0 || engine.shuttingDown; });
  if (engine.shuttingDown) return std::nullopt;
  --engine.pending;
  // The exchange yields the old head, and 511 is followed by 0. The lock is held until the task is
  // copied out, so its slot can't be overwritten before.
  return engine.ring[std::exchange(engine.head, (engine.head + 1) % kMostTasks)];
}

void dvPthreadWorker(PST_DROVAPARALLEL* engine) {
  while (const std::optional<PST_DROVATASK> task = nextTask(*engine)) {
    task->function(task->argument);
    const std::lock_guard lock(engine->completionLock);
    if (engine->completed == kMostTasks) return logInfo("[Error]: Can't Find Task.\n");
    ++engine->completed;
    engine->completion.notify_one();
  }
}

}  // namespace

PST_DROVAPARALLEL::~PST_DROVAPARALLEL() {
  {
    // Without the lock, a worker between its test and its sleep could miss the notice, and the
    // join would hang.
    const std::lock_guard lock(taskLock);
    shuttingDown = true;
  }
  taskAvailable.notify_all();
  for (std::thread& worker : workers) worker.join();
}

TaskEngine dvPthreadInitEngine(int threads) {
  if (threads > kMostWorkers) {
    logInfo("[WRONG]: The number of thread is greater than the maxmum.\n");
  }
  try {
    TaskEngine engine = std::make_unique<PST_DROVAPARALLEL>();
    for (int i = 0; i < std::clamp(threads, 1, kMostWorkers); ++i) {
      // If a thread can't start, the engine's destructor stops and joins those already running.
      engine->workers.emplace_back(dvPthreadWorker, engine.get());
    }
    return engine;
  } catch (const std::bad_alloc&) {
    logInfo("[Error]: Malloc Thread Pool.\n");
  } catch (const std::system_error&) {
    logInfo("[Error]: PThread Create.\n");
  }
  return nullptr;
}

i32 dvPthreadUninitEngine(TaskEngine& engine) {
  if (!engine) return nullEngine();
  engine.reset();
  return 0;
}

i32 dvPthreadAddTask(PST_DROVAPARALLEL* engine, void (*function)(void*), void* argument) {
  if (!engine) return nullEngine();
  const std::lock_guard lock(engine->taskLock);
  if (engine->pending == kMostTasks) return fail(-1, "[Error]: The Number of Tasks is Overflow.\n");
  // With head 510 and 3 pending, the next slot is 513 % 512 = 1.
  engine->ring[(engine->head + engine->pending++) % kMostTasks] = {function, argument};
  engine->taskAvailable.notify_all();
  if (engine->nextTaskId == std::numeric_limits<i32>::max()) engine->nextTaskId = 0;
  return engine->nextTaskId++;
}

i32 dvPthreadWaitTask(PST_DROVAPARALLEL* engine, int count) {
  if (!engine) return nullEngine();
  std::unique_lock lock(engine->completionLock);
  engine->completion.wait(lock, [&] { return engine->completed == count; });
  engine->completed = 0;
  return 0;
}

}  // namespace lowlux::drova
