/*
 * Checks how work is cut into runs and spread over threads, and what happens when a part fails or
 * no thread can be started. Latches and barriers force the parts to overlap, so a test here can
 * hang, and not just fail, if parts that should run side by side run one after another. Short
 * sleeps hold one thread back where the order of events matters.
 */
#include "base/parallel.h"

#include <gmock/gmock.h>

#include <array>
#include <atomic>
#include <barrier>
#include <latch>
#include <mutex>
#include <new>
#include <optional>
#include <stdexcept>
#include <thread>
#include <vector>

#include "base/part_queue.h"
#include "support/no_threads.h"

namespace lowlux {
namespace {

// A run has the length divided by the parts, rounded up: 375 / 4 gives 94, and the last run gets
// the remaining 93. Rounding up can give fewer runs than asked for: five items in four parts make
// runs of 2, 2 and 1. An empty or reversed range gives none.
TEST(ParallelFor, CutsTheSameWhateverTheWorkers) {
  const struct {
    Range range;
    int parts;
    std::vector<Range> runs;
  } cases[] = {
      {{0, 375}, 4, {{0, 94}, {94, 188}, {188, 282}, {282, 375}}},
      {{-2, 3}, 4, {{-2, 0}, {0, 2}, {2, 3}}},
      {{0, 2}, 4, {{0, 1}, {1, 2}}},
      {{5, 9}, 1, {{5, 9}}},
      {{7, 7}, 4, {}},
      {{7, 3}, 4, {}},
  };
  for (const int workers : {1, 2, 8}) {
    const WorkerBudget budget(workers);
    for (const auto& c : cases) {
      std::mutex mutex;
      std::vector<Range> runs;
      parallelFor(c.range, c.parts, [&](Range run) {
        // Runs arrive from several threads and in no fixed order, hence the lock and the unordered
        // comparison.
        const std::scoped_lock lock(mutex);
        runs.push_back(run);
      });
      EXPECT_THAT(runs, testing::UnorderedElementsAreArray(c.runs));
    }
  }
}

TEST(RunParts, RunsSideBySideAndNestedCallsAddNoThreads) {
  const WorkerBudget budget(4);
  std::latch allRunning(4);
  runParts(4, [&](int) {
    // Opens only when four parts are inside at once.
    allRunning.arrive_and_wait();
    const auto outer = std::this_thread::get_id();
    runParts(8, [&](int) { EXPECT_EQ(std::this_thread::get_id(), outer); });
  });
}

TEST(RunParts, AFailureReachesTheCallerAfterTheOthersHaveEnded) {
  const WorkerBudget budget(4);
  std::latch allRunning(4);
  std::atomic<int> ended = 0;
  const auto part = [&](int index) {
    allRunning.arrive_and_wait();
    if (index % 2 == 1) throw std::runtime_error("");
    // The parts that succeed end after the others have thrown. Both must be counted by the time
    // the exception arrives, as they use this function's locals.
    std::this_thread::sleep_for(std::chrono::milliseconds(5));
    ++ended;
  };
  EXPECT_THROW(runParts(4, part), std::runtime_error);
  EXPECT_EQ(ended, 2);
}

TEST(RunParts, APartThatRunsOutOfMemoryIsRunAgainAloneBeforeItFails) {
  for (const bool isEnoughForOne : {true, false}) {
    const WorkerBudget budget(4);
    std::latch allRunning(4);
    std::atomic<int> running = 0;
    std::array<int, 4> runs{};
    const auto part = [&](int index) {
      ++running;
      if (++runs[index] == 1) {
        allRunning.arrive_and_wait();
        // Part 0 outlasts the failures, so a second run that didn't wait for it would find two
        // running.
        if (index == 0) std::this_thread::sleep_for(std::chrono::milliseconds(5));
      } else {
        EXPECT_EQ(running, 1);
      }
      // Counts the part out before it may throw, or the count would stay too high for the second
      // runs.
      --running;
      if (index > 0 && (runs[index] == 1 || !isEnoughForOne)) throw std::bad_alloc();
    };
    if (isEnoughForOne) {
      runParts(4, part);
      // Part 0 never fails and runs once, while the others succeed at their second attempt.
      EXPECT_THAT(runs, testing::ElementsAre(1, 2, 2, 2));
    } else {
      EXPECT_THROW(runParts(4, part), std::bad_alloc);
    }
  }
}

// So that it finds in its processor's cache the rows that it wrote.
TEST(PartQueue, AThreadBeginsWhereItBeganTheLastTime) {
  constexpr int kParts = 8;
  std::latch bothRunning(2);
  std::atomic<int> begun = 0;
  const auto meet = [&](int) {
    // Holds the first two takers until both have a part, so neither thread can empty the queue
    // alone.
    if (++begun <= 2) bothRunning.arrive_and_wait();
  };
  PartQueue shared(kParts, kParts, meet);
  // Drains a fresh queue on the calling thread alone, so the first index depends on nothing but
  // where that thread begins.
  const auto firstPartTaken = [] {
    std::optional<int> first;
    const auto note = [&](int index) { first = first.value_or(index); };
    PartQueue(kParts, kParts, note).drain(1);
    return first;
  };
  std::optional<int> firstOfOther;
  std::thread other([&] {
    shared.drain(1);
    // Asked on the same thread that drained the shared queue, since each thread has its own
    // starting point.
    firstOfOther = firstPartTaken();
  });
  shared.drain(1);
  other.join();
  EXPECT_NE(firstPartTaken(), firstOfOther);
}

// As on a phone's slow processors.
TEST(PartQueue, ASlowThreadLeavesTheLastPartsToTheOthers) {
  constexpr int kRounds = 40;
  // Meets twice a round: once when the new queue is in place, and again when both threads are done
  // with it, before it is destroyed.
  std::barrier round(2);
  std::atomic<PartQueue*> queue = nullptr;
  std::atomic<int> taken = 0;  // by the slow thread, in the second half
  std::thread slow([&] {
    for (int i = 0; i < kRounds; ++i) {
      round.arrive_and_wait();
      queue.load()->drain(1);
      round.arrive_and_wait();
    }
  });
  for (int i = 0; i < kRounds; ++i) {
    const auto part = [&](int) {
      const bool isSlow = std::this_thread::get_id() == slow.get_id();
      // The first 20 rounds are not counted, so the queue has time to learn which thread is slow.
      taken += isSlow && i >= kRounds / 2;
      std::this_thread::sleep_for(std::chrono::milliseconds(isSlow ? 15 : 1));
    };
    PartQueue parts(2, 2, part);
    queue = &parts;
    round.arrive_and_wait();
    parts.drain(1);
    round.arrive_and_wait();
  }
  slow.join();
  // One part for each thread would make 20 in the counted rounds. Fewer than 10 shows that the
  // fast thread mostly takes both.
  EXPECT_LT(taken, kRounds / 4);
}

TEST(RunParts, TheCallerRunsEveryPartWhenNoThreadCanBeStarted) {
  const WorkerBudget budget(4);
  const test::NoThreads noThreads;
  std::vector<std::thread::id> ranOn(6);
  runParts(6, [&](int index) {
    std::this_thread::sleep_for(std::chrono::milliseconds(1));
    // Each index has its own element, so this would be free of races even with several threads.
    ranOn[index] = std::this_thread::get_id();
  });
  EXPECT_THAT(ranOn, testing::Each(std::this_thread::get_id()));
}

}  // namespace
}  // namespace lowlux
