#pragma once

#include "base/function_ref.h"
#include "base/geometry.h"
#include "threadpool/thread_pool.h"

namespace lowlux {

// Calls band(0) .. band(count - 1) on the pool's workers and returns when all have ended. The
// calling thread runs them when the pool is null, refuses work, or is the one it works for. The
// first exception that a band throws cancels the bands not yet begun and reaches the caller.
void runBands(ThreadPool* pool, int count, FunctionRef<void(int)> band);

// Cuts `height` rows into `count` bands that start on even rows, the last taking what remains, and
// calls band(index, rows) as runBands does for those that are not empty.
void runRowBands(ThreadPool* pool, int height, int count, FunctionRef<void(int, Range)> band);

}  // namespace lowlux
