#include "threadpool/thread_pool.h"

#include <algorithm>
#include <atomic>
#include <chrono>
#include <condition_variable>
#include <mutex>
#include <system_error>
#include <thread>
#include <utility>
#include <vector>

#include "base/log.h"

namespace lowlux {
namespace {

// Waking a thread takes longer than many a step of a capture, so one that waits spins for this long
// before it sleeps.
constexpr std::chrono::microseconds kLookout{50};

// Spins for kLookout, or until `count` changes, which it does under the lock.
void lookOut(std::unique_lock<std::mutex>& lock, const std::atomic<int>& count) {
  const int before = count;
  lock.unlock();
  const auto end = std::chrono::steady_clock::now() + kLookout;
  while (count == before && std::chrono::steady_clock::now() < end) continue;
  lock.lock();
}

}  // namespace

class ThreadPool {
 public:
  ThreadPool() {
    queued_.reserve(kMaxQueuedTasks);
    running_.reserve(kMaxProcessors);
    unclaimed_.reserve(kMaxUnclaimedTasks * kMaxProcessors);
  }

  // Throws std::system_error.
  void start(int workerCount) {
    while (std::ssize(workers_) < workerCount) workers_.emplace_back([this] { work(); });
  }

  // False when somebody else is stopping the pool.
  bool stop() {
    {
      const std::scoped_lock lock(mutex_);
      if (std::exchange(stopping_, true)) return false;
    }
    taskQueued_.notify_all();
    for (std::thread& worker : workers_) worker.join();
    return true;
  }

  TaskId post(ThreadPoolTaskFunc function, void* argument) {
    std::unique_lock lock(mutex_);
    if (queued_.size() == kMaxQueuedTasks) return kQueueIsFull;
    const TaskId id = std::exchange(nextId_, (nextId_ + 1) % kIdCount);
    queued_.push_back({function, argument, id, std::this_thread::get_id()});
    ++posted_;
    lock.unlock();  // or the worker wakes only to wait for it
    taskQueued_.notify_one();
    return id;
  }

  void drop(TaskId id) {
    const std::scoped_lock lock(mutex_);
    std::erase_if(queued_, [id](const Task& task) { return task.id == id; });
  }

  void wait(TaskId id) {
    const auto isOver = [&] {
      return std::ranges::count(queued_, id, &Task::id) + std::ranges::count(running_, id) == 0;
    };
    std::unique_lock lock(mutex_);
    if (!isOver()) lookOut(lock, ended_);
    taskEnded_.wait(lock, isOver);
    std::erase_if(unclaimed_, [id](const Task& task) { return task.id == id; });
  }

  const std::vector<std::thread>& workers() const { return workers_; }
  ProcessorSwitch& processorSwitch() { return processorSwitch_; }

 private:
  static constexpr TaskId kIdCount = 0x7FFFFFFF;
  static constexpr int kMaxUnclaimedTasks = 32;  // of one thread

  struct Task {
    ThreadPoolTaskFunc function;
    void* argument;
    TaskId id;
    std::thread::id poster;
  };

  void work() {
    std::unique_lock lock(mutex_);
    while (true) {
      if (queued_.empty() && !stopping_) lookOut(lock, posted_);
      taskQueued_.wait(lock, [this] { return stopping_ || !queued_.empty(); });
      if (stopping_) return;
      const Task task = queued_.front();
      queued_.erase(queued_.begin());
      running_.push_back(task.id);

      lock.unlock();
      task.function(task.argument);
      lock.lock();
      noteEnded(task);
    }
  }

  // Threads that share the pool may together have many tasks that they are yet to wait for; only
  // one that leaves too many of its own has forgotten them.
  void noteEnded(const Task& task) {
    std::erase(running_, task.id);
    ++ended_;
    if (std::ranges::count(unclaimed_, task.poster, &Task::poster) < kMaxUnclaimedTasks &&
        unclaimed_.size() < unclaimed_.capacity()) {
      unclaimed_.push_back(task);
    } else {
      printLine("Task lost");
    }
    taskEnded_.notify_all();
  }

  std::vector<std::thread> workers_;
  ProcessorSwitch processorSwitch_;

  std::mutex mutex_;  // guards all that follows
  std::condition_variable taskQueued_;
  std::condition_variable taskEnded_;
  std::vector<Task> queued_;  // oldest first
  std::vector<TaskId> running_;
  std::vector<Task> unclaimed_;  // ended, and not yet waited for
  TaskId nextId_ = 0;
  bool stopping_ = false;
  std::atomic<int> posted_ = 0;  // tasks so far, for lookouts
  std::atomic<int> ended_ = 0;
};

OwnedThreadPool ThreadPool_Create(int count, const Processors& processors) {
  const int wanted = count > 0 ? std::min(count, processors.configured) : processors.online;
  OwnedThreadPool pool(new ThreadPool);
  try {
    pool->start(std::clamp(wanted, 1, kMaxProcessors));
  } catch (const std::system_error&) {
    return nullptr;
  }
  return pool;
}

int ThreadPool_Destroy(ThreadPool* pool) {
  if (!pool) return kNoPool;
  if (!pool->stop()) return kPoolIsStopping;
  delete pool;
  return 0;
}

int ThreadPool_GetThreadNum(const ThreadPool& pool) {
  return static_cast<int>(pool.workers().size());
}

bool ThreadPool_IsWorkerThread(const ThreadPool& pool) {
  return std::ranges::count(pool.workers(), std::this_thread::get_id(), &std::thread::get_id) > 0;
}

TaskId ThreadPool_AddTask(ThreadPool* pool, ThreadPoolTaskFunc function, void* argument) {
  return pool ? pool->post(function, argument) : kNoPool;
}

int ThreadPool_WaitTask(ThreadPool* pool, TaskId id) {
  if (!pool) return kNoPool;
  pool->wait(id);
  return 0;
}

int ThreadPool_WithdrawTask(ThreadPool* pool, TaskId id) {
  if (pool) pool->drop(id);
  return ThreadPool_WaitTask(pool, id);
}

void ThreadPool_BringCpusOnline(ThreadPool& pool, const Processors& processors) {
  pool.processorSwitch().bringOnline(processors);
}

void ThreadPool_RestoreCpus(ThreadPool& pool) { pool.processorSwitch().restore(); }

}  // namespace lowlux
