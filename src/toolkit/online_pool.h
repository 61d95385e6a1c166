#pragma once

#include <memory>
#include <new>

#include "threadpool/thread_pool.h"

namespace lowlux::toolkit {

// A task pool for which all processors are kept online as long as this lives.
class OnlinePool {
 public:
  // Uses `lent`, which must outlive it, or else `own`.
  OnlinePool(ThreadPool* lent, OwnedThreadPool own)
      : own_(std::move(own)), pool_(lent ? *lent : *own_) {
    ThreadPool_BringCpusOnline(pool_);
  }
  OnlinePool(const OnlinePool&) = delete;
  OnlinePool& operator=(const OnlinePool&) = delete;
  ~OnlinePool() { ThreadPool_RestoreCpus(pool_); }

  ThreadPool* pool() const { return &pool_; }
  int threads() const { return ThreadPool_GetThreadNum(pool_); }

 private:
  OwnedThreadPool own_;
  ThreadPool& pool_;
};

// An engine, derived from OnlinePool, on `lent` or else on a new pool of that many threads. Null
// when threads or memory cannot be had.
template <typename Engine>
std::unique_ptr<Engine> createEngine(ThreadPool* lent, int threads) {
  try {
    OwnedThreadPool own = lent ? nullptr : ThreadPool_Create(threads);
    return lent || own ? std::make_unique<Engine>(lent, std::move(own)) : nullptr;
  } catch (const std::bad_alloc&) {
    return nullptr;
  }
}

}  // namespace lowlux::toolkit
