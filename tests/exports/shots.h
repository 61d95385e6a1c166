// From the simulated camera to a burst, and from a picture to a number.
#pragma once

#include <numeric>

#include "exports/camera.h"
#include "simulation/camera.h"
#include "support/refusals.h"
#include "support/refusing_heap.h"

namespace lowlux::test {

using simulation::kUsualEvs;
using Samples = std::vector<uint8_t>;

inline constexpr int kIso = 1600;  // turns on pipeline A's block denoiser

// With the usual EVs, in the given layout. Square shots may be turned clockwise by a quarter.
inline Burst burstOf(std::vector<simulation::Frame>& shots, ImageShape shape, bool turned = false) {
  const int swap = shape.format == CRV_LX_FORMAT_NV12;
  Burst burst(kUsualEvs, shape);
  burst.frames.resize(shots.size(), CameraImage(shape));
  for (size_t i = 0; i < shots.size(); ++i) {
    burst.frames[i].paint([&](int plane, int x, int row) {
      const int y = row << plane;
      const auto [shotX, shotY] = turned ? std::pair(y, shape.width - 1 - x) : std::pair(x, y);
      return plane == 0 ? shots[i].luma(shotX, shotY) : shots[i].chroma(shotX, shotY)[x % 2 ^ swap];
    });
  }
  return burst;
}

inline CameraImage pictureOf(const Handle& handle, Burst burst, ImageShape shape = {}) {
  CameraImage output(shape);
  EXPECT_EQ(handle.process(burst, output, kIso), CRV_LX_OK);
  return output;
}

inline uint64_t checksum(const Samples& samples) {
  return std::accumulate(samples.begin(), samples.end(), uint64_t{0},
                         [](uint64_t sum, uint8_t byte) { return sum * 1'000'003 + byte; });
}

inline uint64_t checksumOf(const Handle& handle, Burst burst, ImageShape shape = {}) {
  return checksum(pictureOf(handle, std::move(burst), shape).samples());
}

// Each capture leaks nothing, and gives a picture that `isGood` or else none at all. Its result is
// the `usual` one, or the lack of memory.
template <typename IsGood>
void refuseRequestsInTurn(const Handle& handle, const Burst& original, ImageShape shape,
                          IsGood isGood, int usual = CRV_LX_OK) {
  const auto attempt = [&](long refusedRequest) {
    Burst burst = original;
    CameraImage output(shape);
    const auto [result, leaked, requests] = [&] {
      const RefusingHeap heap(refusedRequest);
      const int code = handle.process(burst, output, kIso);
      return std::tuple(code, heap.liveBlocks(), heap.requests());
    }();
    EXPECT_EQ(leaked, 0) << "request " << refusedRequest;
    EXPECT_TRUE((result == usual || result == CRV_LX_OUT_OF_MEMORY) &&
                (result == CRV_LX_OK ? isGood(output) : output.untouched()))
        << "request " << refusedRequest << " gave " << result;
    return requests;
  };
  const long requests = attempt(RefusingHeap::kNever);
  for (long k = 0; k < requests; k += refusalStride(requests)) attempt(k);
}

}  // namespace lowlux::test
