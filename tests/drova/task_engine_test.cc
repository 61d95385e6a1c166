/*
 * Drives the task engine through its dvPthread functions, then Execution::inBlocks, which cuts a
 * count of items into blocks and can run them on an engine's workers. Tasks are posted by address,
 * so each test that posts keeps them alive until it has waited for them or shut the engine down.
 * One worker makes the order and the filling of the ring predictable; with four, what the tasks
 * share is atomic.
 */
#include "drova/task_engine.h"

#include <gmock/gmock.h>

#include <atomic>
#include <latch>
#include <numeric>

#include "drova/execution.h"
#include "support/no_threads.h"

namespace lowlux::drova {
namespace {

// Gives the task's id, or -1 when the engine refuses it. One object posted several times may run
// on several workers at once.
template <typename Task>
i32 post(const TaskEngine& engine, Task& task) {
  return dvPthreadAddTask(
      engine.get(), [](void* self) { (*static_cast<Task*>(self))(); }, &task);
}

// Holds its worker until it is released.
struct Blocker {
  std::latch started{1};
  std::latch released{1};

  void operator()() {
    started.count_down();
    released.wait();
  }
};

TEST(TaskEngine, StartsAllItsWorkersOrNone) {
  EXPECT_EQ(dvPthreadInitEngine(4)->workers.size(), 4u);
  EXPECT_EQ(dvPthreadInitEngine(40)->workers.size(), 32u);
  const test::NoThreads noThreads;
  EXPECT_EQ(dvPthreadInitEngine(4), nullptr);
}

TEST(TaskEngine, EachWaitSeesTheTasksSinceTheLast) {
  TaskEngine engine = dvPthreadInitEngine(4);
  std::atomic<int> ended = 0;
  auto task = [&] {
    std::this_thread::yield();
    ++ended;
  };
  int posted = 0;
  // Ids run on across the rounds: after 0 + 3 + 2 tasks, the 512 get ids 5 to 516.
  for (const int count : {0, 3, 2, 512, 1}) {
    for (int i = 0; i < count; ++i) ASSERT_EQ(post(engine, task), posted++);
    EXPECT_EQ(dvPthreadWaitTask(engine.get(), count), 0);
    EXPECT_EQ(ended, posted);
  }
  // Ids wrap to 0 before they could turn negative, so none can be mistaken for the -1 of a
  // refusal.
  engine->nextTaskId = 2147483646;
  EXPECT_EQ(post(engine, task), 2147483646);
  EXPECT_EQ(post(engine, task), 0);

  EXPECT_EQ(dvPthreadUninitEngine(engine), 0);
  EXPECT_EQ(dvPthreadUninitEngine(engine), -1);
  EXPECT_EQ(post(engine, task), -1);
  EXPECT_EQ(dvPthreadWaitTask(nullptr, 0), -1);
}

TEST(TaskEngine, KeepsTheOrderWhereTheRingWraps) {
  const TaskEngine engine = dvPthreadInitEngine(1);
  std::vector<int> order, expected(600);
  struct Note {
    std::vector<int>* order;
    int number;
    void operator()() { order->push_back(number); }
  };
  std::vector<Note> notes;
  // All notes exist before the first is posted, because a growing vector moves its elements and
  // would leave posted addresses dangling.
  for (int i = 0; i < 600; ++i) notes.push_back({&order, i});
  // 300 + 300 tasks pass the end of a ring that holds 512, and the wait between the halves keeps
  // it from filling up.
  for (const int first : {0, 300}) {
    for (int i = 0; i < 300; ++i) post(engine, notes[first + i]);
    dvPthreadWaitTask(engine.get(), 300);
  }
  std::iota(expected.begin(), expected.end(), 0);
  EXPECT_EQ(order, expected);
}

TEST(TaskEngine, AFullRingRefusesAndAShutdownDropsIt) {
  TaskEngine engine = dvPthreadInitEngine(1);
  Blocker blocker;
  post(engine, blocker);
  // Until the worker has taken the blocker, it would occupy one of the 512 places.
  blocker.started.wait();
  int runs = 0;
  auto task = [&] { ++runs; };
  for (int i = 1; i <= 512; ++i) EXPECT_EQ(post(engine, task), i);
  EXPECT_EQ(post(engine, task), -1);

  // The shutdown waits for the blocker, so the engine lives until that is released.
  std::thread releaser([&blocker, &state = *engine] {
    const auto shutsDown = [&] {
      const std::lock_guard lock(state.taskLock);
      return state.shuttingDown;
    };
    while (!shutsDown()) std::this_thread::yield();
    // Released any earlier, the worker could start on the waiting tasks, and `runs` would not stay
    // 0.
    blocker.released.count_down();
  });
  EXPECT_EQ(dvPthreadUninitEngine(engine), 0);
  releaser.join();
  EXPECT_EQ(runs, 0);
}

TEST(Execution, CutsBlocksOfFourWithTheRemainderFirst) {
  const TaskEngine engine = dvPthreadInitEngine(1);
  const struct {
    Execution how;
    int count;
    // Begin and end of each block in turn: 10 items leave a remainder of 2, so the blocks are 0-2,
    // 2-6 and 6-10.
    std::vector<int> bounds;
  } kCases[] = {
      {{Variant::kNeon, 0, engine.get()}, 10, {0, 2, 2, 6, 6, 10}},
      {{Variant::kNeon, 2, engine.get()}, 5, {0, 1, 1, 5}},
      {{Variant::kNeon, 0, engine.get()}, 4, {0, 4}},
      {{Variant::kNeon, 0, nullptr}, 5, {0, 1, 1, 5}},
      {{Variant::kNeon, 1, engine.get()}, 2049, {0, 2049}},
      {{Variant::kNeon, -1, engine.get()}, 10, {0, 10}},
      {{Variant::kC, 0, engine.get()}, 10, {0, 10}},
  };
  for (const auto& [how, count, expected] : kCases) {
    std::vector<int> bounds;
    // Appends without a lock, so blocks must not overlap in time.
    const auto note = [&](Range items) {
      bounds.insert(bounds.end(), {items.begin, items.end});
      return kOk;
    };
    EXPECT_EQ(how.inBlocks(count, note), kOk);
    EXPECT_EQ(bounds, expected);
  }
}

TEST(Execution, RunsAtMost512BlocksOnTheWorkers) {
  const TaskEngine engine = dvPthreadInitEngine(4);
  const Execution how{Variant::kNeon, kInTasks, engine.get()};
  std::atomic<int> onWorkers = 0;
  const auto count = [&, caller = std::this_thread::get_id()](Range items) {
    if (std::this_thread::get_id() != caller) onWorkers += items.size();
    return kOk;
  };
  // 2049 items make 1 + 512 blocks, one too many, and none of them runs; 2048 make exactly 512.
  EXPECT_EQ(how.inBlocks(2049, count), 4117);
  EXPECT_EQ(how.inBlocks(2048, count), kOk);
  EXPECT_EQ(onWorkers, 2048);
}

TEST(Execution, PassesOnTheFirstFailure) {
  const TaskEngine engine = dvPthreadInitEngine(4);
  const Execution how{Variant::kNeon, kInTasks, engine.get()};
  // The blocks begin at 0, 4, 8 and 12. The first returns 0, which is success, and of the three
  // failures the earliest block's is passed on.
  EXPECT_EQ(how.inBlocks(16, [](Range items) { return Result{items.begin}; }), 4);
  EXPECT_THROW(how.inBlocks(16, [](Range) -> Result { throw std::bad_alloc(); }), std::bad_alloc);
}

}  // namespace
}  // namespace lowlux::drova
