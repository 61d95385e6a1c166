/*
 * Compares the ghost detector's maps with a direct census, which recomputes box means for each
 * neighbour of a pixel. The codes of two frames are compared position by position, and the number
 * that differ is scaled to the map value. One detector is kept while its reference changes, so
 * state left over from an earlier reference would show.
 */
#include "core/fusion/ghost_detector.h"

#include "support/planes.h"
#include "support/test_memory.h"

namespace lowlux {
namespace {

using namespace test;

// The mean around (x, y), with black outside the frame.
int meanAt(ConstPlane<u8> frame, int x, int y, int radius) {
  const Rect window = Rect{x - radius, y - radius, x + radius + 1, y + radius + 1}.intersected(
      Rect::of(frame.size()));
  int sum = 0;
  if (!window.empty()) forEachSample([&](u8 value) { sum += value; }, frame.crop(window));
  // Dividing by the full window even at the border is what makes the outside count as black: a
  // white 1 x 1 frame with radius 2 gives (255 + 12) / 25 = 10.
  const int area = (2 * radius + 1) * (2 * radius + 1);
  return (sum + area / 2) / area;
}

std::vector<std::pair<int, int>> census(ConstPlane<u8> frame, int x, int y) {
  const auto code = [](int difference, int limit) {
    return difference <= -limit ? 0 : difference >= limit ? 2 : 1;
  };
  const int large = meanAt(frame, x, y, 7), small = meanAt(frame, x, y, 2);
  std::vector<std::pair<int, int>> codes;
  for (int k = 0; k < 121; ++k) {
    const int neighbour = meanAt(frame, x + k % 11 - 5, y + k / 11 - 5, 2);
    // At k = 60 the neighbour is the pixel itself, so the second code is 1 in both frames and at
    // most 120 of the 121 positions can differ.
    codes.emplace_back(code(neighbour - large, 2), code(neighbour - small, 21));
  }
  return codes;
}

OwnedPlane<u8> obviousMap(ConstPlane<u8> a, ConstPlane<u8> b, ConstPlane<u8> mask) {
  return drawPlane<u8>(mask.size(), [&](int x, int y) {
    if (mask.at(x, y) != 255) return 0;
    const auto inA = census(a, x, y), inB = census(b, x, y);
    int changed = 0;
    for (int k = 0; k < 121; ++k) {
      // A position counts only when both codes differ; 10 of them give 21, and the largest
      // possible 120 give 252.
      changed += inA[k].first != inB[k].first && inA[k].second != inB[k].second;
    }
    return static_cast<int>(changed * 2.107438f);
  });
}

// Noisy blocks, some of them large enough for the means to reach black and white.
OwnedPlane<u8> blockyFrame(Size size, int block) {
  const auto levels = randomPlane<i16>(size, -200, 450, block);
  Random noise(block);
  return drawPlane<u8>(size, [&](int x, int y) {
    return clampTo<u8>(levels.at(x / block, y / block) + noise.between(-20, 20));
  });
}

TEST(GhostDetector, MatchesTheObviousCensusAsTheReferenceChanges) {
  for (const Size size : {Size{70, 20}, Size{32, 3}, Size{1, 1}}) {
    const OwnedPlane<u8> lumas[] = {blockyFrame(size, 3), blockyFrame(size, 6),
                                    blockyFrame(size, 17)};
    const ConstPlane<u8> frames[] = {lumas[0], lumas[1], lumas[2]};
    const auto mask = drawPlane<u8>(size, [](int x, int y) {
      // 254 is a near miss that must give 0 in the map just as 0 does.
      return y % 4 == 1 && x < 63 ? 0 : (x + y) % 3 ? 254 : 255;
    });
    TestMemory memory;
    GhostDetector detector(&memory, frames, mask);
    // The repeated 1 covers setting a reference that is already set.
    for (const int reference : {2, 1, 1, 0}) {
      ASSERT_EQ(detector.ghostDetectSetReference(reference), kOk);
      for (int k = 0; k < 3; ++k) {
        EXPECT_TRUE(samePlanes(detector.ghostDetectGetMap(k),
                               obviousMap(frames[reference], frames[k], mask)))
            << k << " against " << reference;
      }
    }
  }
}

TEST(GhostDetector, RefusesAReferenceThatIsNoFrame) {
  const auto plane = flatPlane<u8>({8, 8}, 255);
  const ConstPlane<u8> frames[] = {plane, plane};
  GhostDetector detector(nullptr, frames, plane);
  EXPECT_EQ(detector.ghostDetectSetReference(-1), kInvalidArgument);
  EXPECT_EQ(detector.ghostDetectSetReference(2), kInvalidArgument);
}

}  // namespace
}  // namespace lowlux
