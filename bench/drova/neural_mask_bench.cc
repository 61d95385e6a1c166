/*
 * Times the computing of a person mask by a neural net for one full-size NV21 frame, beside
 * copying a burst of eight such frames.
 */
#include <cstdlib>
#include <vector>

#include "drova/mask/nn_mask.h"
#include "harness.h"

namespace lowlux::bench {
namespace {

// From the frame to a mask of its size, with the building of the net.
BENCHMARK(neuralMask) {
  constexpr int kFrames = 8;
  // NV21 has half as many chroma rows as luma rows, so 3000 rows of luma need 4500 in all.
  constexpr Size kNv21Bytes{kFullSize.width, kFullSize.height * 3 / 2};
  OwnedPlane<u8> bytes = photoPlane(kNv21Bytes);
  std::vector<OwnedPlane<u8>> burst;
  std::vector<OwnedPlane<u8>> copies;
  for (int i = 0; i < kFrames; ++i) {
    burst.push_back(clonePlane(nullptr, bytes.view()));
    copies.emplace_back(nullptr, kNv21Bytes);
  }
  const Timing yardstick = measure("copy of an 8-frame burst", [&] {
    for (int i = 0; i < kFrames; ++i) copyPlane(burst[i], copies[i]);
  });

  // Both planes lie in one block with one pitch; the chroma starts right after the last luma row.
  const ImageRecord frame{kNv21,
                          kFullSize.width,
                          kFullSize.height,
                          {bytes.data, bytes.row(kFullSize.height)},
                          {bytes.pitch, bytes.pitch}};
  OwnedPlane<u8> mask(memory(), kFullSize);
  const auto compute = [&] {
    if (drova::ComputeNnMask(memory(), frame, mask, OrientationCode::k90) != kOk) std::abort();
  };
  report(measure("neural mask", compute), yardstick, 4);
}

}  // namespace
}  // namespace lowlux::bench
