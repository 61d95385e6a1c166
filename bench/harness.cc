/*
 * Holds what the benchmarks share, and the main function that runs them. Functions registered with
 * addBenchmark run in the order of their names, after the process is tied to at most four
 * processors. They time their work with measure and print rows with report, through a stream that
 * stays apart from stdout.
 */
#include "harness.h"

#include <malloc.h>
#include <sched.h>
#include <unistd.h>

#include <algorithm>
#include <chrono>
#include <cmath>
#include <cstdio>
#include <map>
#include <random>
#include <thread>

#include "base/memory/memory_pool.h"
#include "base/parallel.h"

namespace lowlux::bench {
namespace {

std::map<std::string, void (*)()>& benchmarks() {
  // Built on first use, so static initializers in other files can register in whatever order they
  // run.
  static std::map<std::string, void (*)()> byName;
  return byName;
}

}  // namespace

const std::vector<int>& processors() {
  // Asked only once, so the answer stays the same after the process has narrowed its own set.
  static const std::vector<int> kept = [] {
    std::vector<int> usable;
    cpu_set_t all;
    if (sched_getaffinity(0, sizeof all, &all) != 0) return usable;
    for (int cpu = 0; cpu < CPU_SETSIZE; ++cpu) {
      if (CPU_ISSET(cpu, &all)) usable.push_back(cpu);
    }
    if (usable.size() > 4) usable.resize(4);
    return usable;
  }();
  return kept;
}

void keepToProcessors() {
  cpu_set_t kept;
  CPU_ZERO(&kept);
  for (const int cpu : processors()) CPU_SET(cpu, &kept);
  // Threads inherit this set from the one that starts them, so it must be set before any are
  // started.
  sched_setaffinity(0, sizeof kept, &kept);
}

MemoryManager* memory() {
  static MemoryPool pool(nullptr, 300 << 20);
  return pool.manager();
}

OwnedPlane<u8> photoPlane(Size size, u32 seed) {
  std::minstd_rand noise(seed);
  OwnedPlane<u8> plane(nullptr, size);
  for (int y = 0; y < size.height; ++y) {
    const double wave = 50 * std::sin(y / 170.0 + seed);
    for (int x = 0; x < size.width; ++x) {
      const int tile = (x / 97 + y / 61) % 3 * 30;
      // The sum stays between 0 and 252 (50 + 50 + 80 + 60 + 12), so it fits a byte without
      // clamping.
      plane.at(x, y) = truncateTo<u8>(50 + wave + 80.0 * x / size.width + tile + noise() % 13);
    }
  }
  return plane;
}

Timing measure(std::string name, const std::function<void()>& run,
               const std::function<void()>& prepare) {
  using Clock = std::chrono::steady_clock;
  constexpr int kFewestRuns = 3;
  const auto end = Clock::now() + std::chrono::milliseconds(500);
  std::chrono::duration<double, std::milli> best(INFINITY);
  // At least three runs, and more until half a second has passed. Preparing uses up that half
  // second but isn't timed. The best run counts, as the one least disturbed by other work.
  for (int runs = 0; runs < kFewestRuns || Clock::now() < end; ++runs) {
    if (prepare) prepare();
    const auto start = Clock::now();
    run();
    best = std::min<decltype(best)>(best, Clock::now() - start);
  }
  return {std::move(name), best.count()};
}

std::size_t heapPeakOf(const std::function<void()>& run) {
  // Blocks from the heap and those mapped on their own are counted separately by malloc.
  const auto inUse = [] { return mallinfo2().uordblks + mallinfo2().hblkhd; };
  const std::size_t before = inUse();
  std::size_t peak = before;
  {
    // Leaving this scope stops and joins the watcher, so `peak` is read only after the last write
    // to it.
    const std::jthread watcher([&](std::stop_token stop) {
      while (!stop.stop_requested()) peak = std::max(peak, inUse());
    });
    run();
  }
  return peak - before;
}

std::FILE* table() {
  static std::FILE* const file = [] {
    // The descriptor is duplicated first, because freopen then sends stdout itself to /dev/null.
    // If either step fails, the table goes to stderr.
    std::FILE* copy = fdopen(dup(STDOUT_FILENO), "w");
    return copy && std::freopen("/dev/null", "w", stdout) ? copy : stderr;
  }();
  return file;
}

void report(const Timing& ours, const Timing& yardstick, double goal) {
  const double ratio = ours.milliseconds / yardstick.milliseconds;
  std::fprintf(table(), "%-40s %9.2f  %-26s %9.2f %8.3f", ours.name.c_str(), ours.milliseconds,
               yardstick.name.c_str(), yardstick.milliseconds, ratio);
  // A goal of zero or less prints no verdict; a ratio equal to the goal meets it.
  if (goal > 0) std::fprintf(table(), " %6g %s", goal, ratio <= goal ? "met" : "MISSED");
  std::fprintf(table(), "\n");
  std::fflush(table());
}

bool addBenchmark(const char* name, void (*run)()) {
  // A name already taken keeps its first function, and the result is false.
  return benchmarks().emplace(name, run).second;
}

}  // namespace lowlux::bench

// Runs the benchmarks whose names contain the argument; all without one.
int main(int argc, char** argv) {
  using namespace lowlux::bench;
  keepToProcessors();
  cv::setNumThreads(static_cast<int>(processors().size()));
  std::fprintf(table(), "%-40s %9s  %-26s %9s %8s %6s\n", "operation", "ms", "beside", "ms",
               "ratio", "goal");
  for (const auto& [name, run] : benchmarks()) {
    if (argc < 2 || name.find(argv[1]) != std::string::npos) run();
  }
}
