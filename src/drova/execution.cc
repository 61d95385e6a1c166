/*
 * Splits a layer's items into blocks, posts them to the task engine and gathers their results. A
 * block that cannot be posted runs on the calling thread. Exceptions are carried back inside the
 * block and thrown again by the caller.
 */
#include "drova/execution.h"

#include <exception>

#include "drova/task_engine.h"

namespace lowlux::drova {
namespace {

constexpr int kBlockSize = 4;

struct Block {
  const FunctionRef<Result(Range)>* work;
  Range items;
  Result result = kOk;
  std::exception_ptr thrown = nullptr;
};

void runBlock(void* argument) {
  Block& block = *static_cast<Block*>(argument);
  try {
    block.result = (*block.work)(block.items);
  } catch (...) {
    block.thrown = std::current_exception();
  }
}

}  // namespace

Result Execution::inBlocks(int count, FunctionRef<Result(Range)> work) const {
  if (!splits()) return work({0, count});
  const int tasks = ceilDiv(std::max(count, 0), kBlockSize);
  if (tasks > kMostTasks) {
    return fail(DROVA_ERR_TOO_MANY_TASKS,
                "[ERROR]: The number of pthread tasks is greater than the maxmum.\n");
  }
  std::vector<Block> blocks;
  // For 10 items the blocks are 0..1, 2..5 and 6..9. The list is completed before any task is
  // posted, because tasks hold pointers to its elements.
  for (int later = tasks - 1; later >= 0; --later) {
    const int end = count - later * kBlockSize;
    blocks.push_back({&work, {std::max(end - kBlockSize, 0), end}});
  }

  int posted = 0;
  for (Block& block : blocks) {
    if (pstParallel && dvPthreadAddTask(pstParallel, runBlock, &block) >= 0) {
      ++posted;
    } else {
      runBlock(&block);
    }
  }
  if (posted > 0 && dvPthreadWaitTask(pstParallel, posted) != 0) {
    return fail(DROVA_ERR_WAIT, "[Error]: dvPthreadWaitTask.\n");
  }
  // Read in item order, so the failure reported does not depend on which task finished first.
  for (const Block& block : blocks) {
    if (block.thrown) std::rethrow_exception(block.thrown);
    if (block.result != kOk) return block.result;
  }
  return kOk;
}

Result Execution::refuse(Result code, const char* format, ...) const {
  std::va_list arguments;
  va_start(arguments, format);
  if (!portable()) logList(format, arguments);
  va_end(arguments);
  return code;
}

}  // namespace lowlux::drova
