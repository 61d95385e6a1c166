/*
 * Tests the pool of worker threads and the helpers that split work over it. The first tests use
 * the task functions directly: worker counts, a full queue, late waits and rival destroys. The
 * later ones lend a pool to runParts or runRowBands through LentPool, where the caller must finish
 * the work even if the pool can't help. Latches force the overlaps that matter, and captured
 * output shows whether a task was reported lost.
 */
#include "threadpool/thread_pool.h"

#include <gmock/gmock.h>

#include <atomic>
#include <latch>
#include <stdexcept>
#include <thread>
#include <vector>

#include "support/no_threads.h"
#include "threadpool/row_bands.h"

namespace lowlux {
namespace {

// Given explicitly, so that the number of workers does not depend on the machine running the test.
const Processors kEightProcessors{8, 6, ""};

void increment(void* counter) noexcept { ++*static_cast<std::atomic<int>*>(counter); }

// A pool whose only worker is held up and whose queue is full of increments.
struct JammedPool {
  JammedPool() {
    const auto block = [](void* self) noexcept {
      static_cast<JammedPool*>(self)->blocked.count_down();
      static_cast<JammedPool*>(self)->released.wait();
    };
    ids.push_back(ThreadPool_AddTask(pool.get(), block, this));
    // Once the worker has begun the blocking task, that task no longer takes a place in the queue,
    // and the 32 increments fill it exactly.
    blocked.wait();
    for (int i = 0; i < 32; ++i) ids.push_back(ThreadPool_AddTask(pool.get(), increment, &ran));
  }

  std::latch blocked{1};
  std::latch released{1};
  std::atomic<int> ran = 0;
  std::vector<TaskId> ids;
  // Declared last, so it is destroyed first, while the latches and the counter its tasks use still
  // exist.
  OwnedThreadPool pool = ThreadPool_Create(1);
};

TEST(ThreadPool, StartsAsManyWorkersAsTheMachineAllows) {
  const struct {
    // Asking for 40 gives the 8 configured processors, asking for 0 the 6 online. 16 is the upper
    // limit and 1 the lower.
    int count, configured, online, workers;
  } cases[] = {{3, 8, 2, 3},     {40, 8, 6, 8},   {0, 8, 6, 6},
               {40, 64, 64, 16}, {0, 64, 64, 16}, {0, 0, 0, 1}};
  for (const auto& c : cases) {
    const OwnedThreadPool pool = ThreadPool_Create(c.count, {c.configured, c.online, ""});
    EXPECT_EQ(ThreadPool_GetThreadNum(*pool), c.workers);
  }
}

TEST(ThreadPool, IsNullWithoutThreadsAndANullPoolIsRefused) {
  const test::NoThreads noThreads;
  const OwnedThreadPool pool = ThreadPool_Create(2);
  EXPECT_EQ(pool, nullptr);
  EXPECT_EQ(ThreadPool_AddTask(nullptr, increment, nullptr), -1);
  EXPECT_EQ(ThreadPool_WaitTask(nullptr, 0), -1);
  EXPECT_EQ(ThreadPool_Destroy(nullptr), -1);
}

TEST(ThreadPool, RefusesAFullQueueAndNeverWaitsForALostTask) {
  JammedPool jam;
  // The blocking task got id 0, so the last increment has 32.
  EXPECT_EQ(jam.ids.back(), 32);
  EXPECT_EQ(ThreadPool_AddTask(jam.pool.get(), increment, &jam.ran), -4);

  testing::internal::CaptureStdout();
  jam.released.count_down();
  // A single worker runs the queue in order, so the last task's end means that all 32 have run.
  EXPECT_EQ(ThreadPool_WaitTask(jam.pool.get(), jam.ids.back()), 0);
  EXPECT_EQ(jam.ran, 32);
  // These tasks ended long ago, and the last was already waited for; each wait must still return 0
  // instead of hanging.
  for (const TaskId id : jam.ids) EXPECT_EQ(ThreadPool_WaitTask(jam.pool.get(), id), 0);
  EXPECT_EQ(
      ThreadPool_WaitTask(jam.pool.get(), ThreadPool_AddTask(jam.pool.get(), increment, &jam.ran)),
      0);
  EXPECT_EQ(testing::internal::GetCapturedStdout(), "Task lost\n");
  EXPECT_EQ(jam.ran, 33);
}

TEST(ThreadPool, ThreadsThatShareItMayLeaveManyTasksForLater) {
  const OwnedThreadPool pool = ThreadPool_Create(1);
  std::atomic<int> ran = 0;
  const auto runTwenty = [&] {
    std::vector<TaskId> ids;
    while (ids.size() < 20) ids.push_back(ThreadPool_AddTask(pool.get(), increment, &ran));
    // Waits for the last task alone, leaving 19 finished ones to be waited for later.
    ThreadPool_WaitTask(pool.get(), ids.back());
    return ids;
  };
  const auto waitForAll = [&](const std::vector<TaskId>& ids) {
    for (const TaskId id : ids) ThreadPool_WaitTask(pool.get(), id);
  };
  testing::internal::CaptureStdout();
  const std::vector<TaskId> ids = runTwenty();
  // The second thread's 20 tasks come while the first's are still unclaimed, 40 in all, and none
  // may be reported lost.
  std::thread([&] { waitForAll(runTwenty()); }).join();
  waitForAll(ids);
  EXPECT_EQ(testing::internal::GetCapturedStdout(), "");
  EXPECT_EQ(ran, 40);
}

TEST(ThreadPool, OneOfTwoDestroysWinsAndDropsTheQueue) {
  JammedPool jam;
  // Taken from its owner, which would otherwise destroy the pool once more.
  ThreadPool* pool = jam.pool.release();
  std::array<int, 2> results;
  const auto destroy = [&](int index) {
    results[index] = ThreadPool_Destroy(pool);
    // The worker is held until one call has been turned away, so the loser must return while the
    // winner still waits. Either thread may win.
    if (results[index] != 0) jam.released.count_down();
  };
  std::thread rival(destroy, 0);
  destroy(1);
  rival.join();
  EXPECT_THAT(results, testing::UnorderedElementsAre(0, -3));
  EXPECT_EQ(jam.ran, 0);
}

TEST(ThreadPool, WakesEachOfSeveralWaiters) {
  const OwnedThreadPool pool = ThreadPool_Create(3, kEightProcessors);
  std::vector<std::thread> users;
  while (users.size() < 4) {
    users.emplace_back([&] {
      // Each user has its own counter, so a wait that returned too early shows as a wrong number,
      // and a missed wake-up as a hang.
      std::atomic<int> ran = 0;
      for (int round = 1; round <= 200; ++round) {
        ThreadPool_WaitTask(pool.get(), ThreadPool_AddTask(pool.get(), increment, &ran));
        ASSERT_EQ(ran, round);
      }
    });
  }
  for (std::thread& user : users) user.join();
}

TEST(RowBands, CoverEveryRowOnceFromEvenRows) {
  const OwnedThreadPool pool = ThreadPool_Create(3, kEightProcessors);
  const LentPool lent(pool.get());
  for (const int height : {0, 1, 5, 10, 23, 375}) {
    for (const int count : {1, 8, 100}) {
      std::vector<std::atomic<int>> visits(height);
      runRowBands(height, count, [&](int, Range rows) {
        EXPECT_TRUE(rows.begin % 2 == 0 && rows.size() > 0);
        // at() throws for a row beyond the height, and the count below demands exactly one visit
        // to each row.
        for (int y = rows.begin; y < rows.end; ++y) ++visits.at(y);
      });
      EXPECT_EQ(std::count(visits.begin(), visits.end(), 1), height);
    }
  }
}

TEST(RowBands, KeepTheirAlignmentOrTheGivenCuts) {
  // With a budget of one the bands come in order on this thread, so a plain vector can collect
  // them.
  const WorkerBudget inOrder(1);
  std::vector<Range> bands;
  const auto note = [&](int, Range rows) { bands.push_back(rows); };
  // 23 rows aligned to 8 give three bands, though four were asked for.
  runRowBands(23, 4, note, 8);
  // The equal cuts 4, 4 enclose no rows, and no band is made for them.
  runRowBands(std::array{1, 4, 4, 9}, note);
  EXPECT_EQ(bands, (std::vector<Range>{{0, 8}, {8, 16}, {16, 23}, {1, 4}, {4, 9}}));
}

TEST(LentPool, ServesNestedPartsAndIsNotWaitedForWhenJammed) {
  const OwnedThreadPool pool = ThreadPool_Create(3, kEightProcessors);
  const WorkerBudget budget(kParts);
  const LentPool lent(pool.get());
  std::latch allRunning(3);
  std::atomic<int> onPool = 0;
  runParts(2, [&](int outer) {
    if (outer == 1) return;  // and so leaves its thread to the nested parts
    runParts(3, [&](int) {
      // Passes when three parts run at once, which takes three threads. At most one is the caller,
      // so at least two are workers.
      allRunning.arrive_and_wait();
      onPool += ThreadPool_IsWorkerThread(*pool);
    });
  });
  EXPECT_GE(onPool, 2);

  const OwnedThreadPool busy = ThreadPool_Create(1);
  std::latch released(1);
  const auto block = [](void* latch) noexcept { static_cast<std::latch*>(latch)->wait(); };
  const TaskId blocker = ThreadPool_AddTask(busy.get(), block, &released);
  const LentPool jammed(busy.get());
  // No atomic is needed: the one worker is held up, so all five parts run here.
  int ran = 0;
  runParts(5, [&](int) { ++ran; });
  EXPECT_EQ(ran, 5);
  released.count_down();
  // The latch is a local that the task uses, so the task must end before the scope does.
  ThreadPool_WaitTask(busy.get(), blocker);
}

TEST(LentPool, LeavesTheCallerWhatItCannotTake) {
  const WorkerBudget budget(4);
  const auto expectOnCaller = [](ThreadPool* pool) {
    std::vector<std::thread::id> ranOn(5);
    const LentPool lent(pool);
    // Each part writes its own element, so no lock is needed.
    runParts(5, [&](int part) { ranOn[part] = std::this_thread::get_id(); });
    EXPECT_THAT(ranOn, testing::Each(std::this_thread::get_id()));
  };
  expectOnCaller(nullptr);

  const OwnedThreadPool pool = ThreadPool_Create(1);
  const LentPool lent(pool.get());
  std::latch bothRunning(2), bothDone(2);
  runParts(2, [&](int) {
    // The caller and the single worker each hold one outer part. The second latch keeps both there
    // until both nested calls are over; otherwise the one that finished first could help the
    // other.
    bothRunning.arrive_and_wait();
    expectOnCaller(pool.get());
    bothDone.arrive_and_wait();
  });

  JammedPool jam;
  expectOnCaller(jam.pool.get());
  testing::internal::CaptureStdout();  // nobody waits for the jam's tasks
  jam.released.count_down();
  // Destroys the pool while output is still captured.
  jam.pool.reset();
  testing::internal::GetCapturedStdout();
}

TEST(LentPool, ServesDeepNestsWithoutLosingATask) {
  const WorkerBudget budget(8);
  const OwnedThreadPool pool = ThreadPool_Create(7, kEightProcessors);
  const LentPool lent(pool.get());
  std::atomic<int> ran = 0;
  testing::internal::CaptureStdout();
  for (int i = 0; i < 50; ++i) {
    // Every level splits again inside the parts of the one above, so workers themselves wait for
    // parts: 512 increments a round.
    runParts(8, [&](int) { runParts(8, [&](int) { runParts(8, [&](int) { ++ran; }); }); });
  }
  EXPECT_EQ(testing::internal::GetCapturedStdout(), "");
  EXPECT_EQ(ran, 50 * 8 * 8 * 8);
}

TEST(LentPool, AFailureReachesTheCallerAfterTheOthersHaveEnded) {
  const WorkerBudget budget(3);
  const OwnedThreadPool pool = ThreadPool_Create(3, kEightProcessors);
  const LentPool lent(pool.get());
  std::latch allRunning(3);
  std::atomic<int> ended = 0;
  const auto part = [&](int index) {
    // All three parts must have begun before one throws, or the others might not run at all.
    allRunning.arrive_and_wait();
    if (index == 0) throw std::runtime_error("");
    // Keeps the other parts busy after the throw, so a runParts that returned at once would find
    // fewer than two ended.
    std::this_thread::sleep_for(std::chrono::milliseconds(5));
    ++ended;
  };
  EXPECT_THROW(runParts(3, part), std::runtime_error);
  EXPECT_EQ(ended, 2);
}

}  // namespace
}  // namespace lowlux
