/*
 * Checks that later frames are blended into the first one through their weight masks, for luma and
 * interleaved chroma. The expected planes are computed before the call, because it overwrites
 * frame 0.
 */
#include "core/fusion/frame_blend.h"

#include "support/planes.h"

namespace lowlux::test {
namespace {

TEST(FrameBlend, TruncatesAndReplacesFrom127) {
  EXPECT_EQ(blendValue(10, 255, 0), 10);
  // 10 + 245 * 64 / 128 is 132.5, cut to 132; from weight 127 on the new value replaces the old.
  EXPECT_EQ(blendValue(10, 255, 64), 132);
  EXPECT_EQ(blendValue(10, 255, 126), 251);
  EXPECT_EQ(blendValue(10, 255, 127), 255);
  EXPECT_EQ(blendValue(255, 10, 255), 10);
}

TEST(FrameBlend, LaysFramesInOrderEachByItsOwnPitches) {
  for (const Size size : {Size{2, 2}, Size{70, 6}, Size{602, 402}}) {
    std::vector<OwnedPlane<u8>> lumas, chromas, weights;
    std::vector<ImageRecord> frames;
    for (int k = 0; k < 3; ++k) {
      lumas.push_back(randomPlane<u8>(size, 0, 255, k + 1, k));
      chromas.push_back(randomPlane<u8>({size.width, size.height / 2}, 0, 255, k + 11, k + 4));
      weights.push_back(randomPlane<u8>(size, 0, 140, k + 21, k + 8));
      frames.push_back({kNv21,
                        size.width,
                        size.height,
                        {lumas[k].data, chromas[k].data},
                        {lumas[k].pitch, chromas[k].pitch}});
    }
    const auto blended = [&](const std::vector<OwnedPlane<u8>>& planes, int step) {
      return drawPlane<u8>(planes[0].size(), [&](int x, int y) {
        u8 value = planes[0].at(x, y);
        for (const int k : {1, 2}) {
          // Both bytes of a chroma pair take the weight of the even luma column and of row 2y.
          value = blendValue(value, planes[k].at(x, y), weights[k].at(x - x % step, y * step));
        }
        return value;
      });
    };
    const auto luma = blended(lumas, 1);
    const auto chroma = blended(chromas, 2);

    // The first mask is empty, since frame 0 is the base.
    blendFramesByMasks(frames, std::vector<ConstPlane<u8>>{{}, weights[1], weights[2]});
    EXPECT_TRUE(samePlanes(lumas[0], luma));
    EXPECT_TRUE(samePlanes(chromas[0], chroma));
  }
}

}  // namespace
}  // namespace lowlux::test
