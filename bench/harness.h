// Machines are noisy, so every time is reported as a ratio to a yardstick from the same run.
#pragma once

#include <cstdio>
#include <functional>
#include <opencv2/core.hpp>
#include <string>
#include <vector>

#include "base/owned_plane.h"

namespace lowlux::bench {

inline constexpr Size kFullSize{4000, 3000};

// What the benchmarks run on, OpenCV's side too: the first four processors that the process may
// use.
const std::vector<int>& processors();
// Lets the calling thread, and those that it starts, run on all of them and no others.
void keepToProcessors();

// A pool like a handle's.
MemoryManager* memory();

// A plane with gradients, edges and noise, like a photograph's luma.
OwnedPlane<u8> photoPlane(Size size, u32 seed = 1);

// The same samples, for OpenCV.
template <typename T>
cv::Mat asMat(Plane<T> plane) {
  return cv::Mat(plane.height, plane.width, cv::DataType<T>::type, plane.data,
                 plane.pitch * sizeof(T));
}

struct Timing {
  std::string name;
  double milliseconds;
};

// The best of three runs, or of as many as fit into half a second. `prepare` runs before each, off
// the clock.
Timing measure(std::string name, const std::function<void()>& run,
               const std::function<void()>& prepare = {});

// The most bytes that `run` holds of the heap, as far as sampling shows.
std::size_t heapPeakOf(const std::function<void()>& run);

// Where results are printed. Standard output, with the library's diagnostic lines, goes nowhere.
std::FILE* table();

// Prints a line of the table. `goal` is the highest ratio aimed for; 0 for none.
void report(const Timing& ours, const Timing& yardstick, double goal = 0);

bool addBenchmark(const char* name, void (*run)());

}  // namespace lowlux::bench

// BENCHMARK(boxFilter) { ... } defines what `./run bench boxFilter` runs.
#define BENCHMARK(name)                                                           \
  void name##Benchmark();                                                         \
  const bool name##Added = ::lowlux::bench::addBenchmark(#name, name##Benchmark); \
  void name##Benchmark()
