// A fixed set of workers that start tasks oldest first. Any thread may post and wait, and neither
// allocates. Work in parts gets there through LentPool, in row_bands.h.
#pragma once

#include <memory>

#include "base/numbers.h"
#include "threadpool/processors.h"

namespace lowlux {

class ThreadPool;

using ThreadPoolTaskFunc = void (*)(void* argument) noexcept;
// Counts from 0 and wraps after 0x7FFFFFFE, so that it never meets the negative codes below.
using TaskId = i32;

inline constexpr int kMaxQueuedTasks = 32;

inline constexpr int kNoPool = -1;
inline constexpr int kPoolIsStopping = -3;
inline constexpr int kQueueIsFull = -4;

// Lets running tasks end, drops the queued ones and frees the pool: 0, kNoPool, or kPoolIsStopping
// when that is already under way. An OwnedThreadPool calls it by itself.
int ThreadPool_Destroy(ThreadPool* pool);

struct ThreadPoolDeleter {
  void operator()(ThreadPool* pool) const { ThreadPool_Destroy(pool); }
};
using OwnedThreadPool = std::unique_ptr<ThreadPool, ThreadPoolDeleter>;

// Starts `count` workers but no more than there are processors, or for 0 one per online processor;
// always 1 to kMaxProcessors. Null when a thread cannot be started. Throws std::bad_alloc.
OwnedThreadPool ThreadPool_Create(int count,
                                  const Processors& processors = Processors::ofThisMachine());

int ThreadPool_GetThreadNum(const ThreadPool& pool);
bool ThreadPool_IsWorkerThread(const ThreadPool& pool);

// The task's id; or kNoPool or kQueueIsFull, and the task will not run.
[[nodiscard]] TaskId ThreadPool_AddTask(ThreadPool* pool, ThreadPoolTaskFunc function,
                                        void* argument);

// Returns 0 as soon as the task is neither queued nor running, with all it wrote visible; or
// kNoPool. Wait once for every task: past 32 that one thread forgot, each prints "Task lost".
int ThreadPool_WaitTask(ThreadPool* pool, TaskId id);

// The same, but a task that has not begun is dropped.
int ThreadPool_WithdrawTask(ThreadPool* pool, TaskId id);

// Bracket a run that wants every processor; see ProcessorSwitch. For the pool's owner only.
void ThreadPool_BringCpusOnline(ThreadPool& pool,
                                const Processors& processors = Processors::ofThisMachine());
void ThreadPool_RestoreCpus(ThreadPool& pool);

}  // namespace lowlux
