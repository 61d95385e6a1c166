/*
 * Times ghost detection on frames an eighth of full size, with the whole mask set and then with a
 * part of it, beside one copy of a full-size plane.
 */
#include <vector>

#include "base/parallel.h"
#include "core/fusion/ghost_detector.h"
#include "harness.h"

namespace lowlux::bench {
namespace {

// Five frames of work size against two references, on one core.
BENCHMARK(ghost) {
  constexpr Size kWorkSize{kFullSize.width / 8, kFullSize.height / 8};
  const WorkerBudget oneCore(1);
  std::vector<OwnedPlane<u8>> lumas;
  for (u32 seed = 1; seed <= 5; ++seed) lumas.push_back(photoPlane(kWorkSize, seed));
  const std::vector<ConstPlane<u8>> frames(lumas.begin(), lumas.end());
  OwnedPlane<u8> mask(memory(), kWorkSize, 255);
  const auto detect = [&] {
    // The detector is made anew in each run, so its construction counts as well as the two
    // references.
    GhostDetector detector(memory(), frames, mask);
    detector.ghostDetectSetReference(4);
    detector.ghostDetectSetReference(3);
  };

  const OwnedPlane<u8> full = photoPlane(kFullSize);
  OwnedPlane<u8> copy(memory(), kFullSize);
  const Timing yardstick = measure("full-size plane copy", [&] { copyPlane(full, copy); });
  report(measure("ghost maps, motion everywhere", detect), yardstick);
  fillPlane(mask, 0);
  // The box runs from x 150 to 300 and y 100 to 225: 150 x 125 pixels.
  fillPlane(mask.crop({150, 100, 300, 225}), 255);
  report(measure("ghost maps, motion in a tenth", detect), yardstick);
}

}  // namespace
}  // namespace lowlux::bench
