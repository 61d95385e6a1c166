/*
 * Checks the steps that decide how much each frame may count in each cell: differences are clamped
 * and summed over windows, the sums index tables of levels, the lowest level among a cell's planes
 * sets its map value, and the maps of the frames join into one. The small cases compare planes
 * with values worked out by hand, and the last test runs a drawn burst through both the per-frame
 * and the pyramid entry. Several outputs start at 7, so that a sample left unwritten shows up.
 */
#include <gtest/gtest.h>

#include "gloaming/control/ghosts/ghost_kernels.h"
#include "gloaming/control/ghosts/ghost_maps.h"
#include "gloaming/control/ghosts/ghost_warps.h"
#include "gloaming/control/test_frames.h"

namespace lowlux::gloaming {
namespace {

using test::planeFromRows;
using test::samePlanes;

TEST(GhostKernels, SpreadAndSumOneClampedDifference) {
  auto zeros = test::flatPlane<u8>({6, 4}, 0), out = test::flatPlane<u8>({6, 4}, 7);
  const auto differenceAt = [&](int column) {
    auto plane = test::flatPlane<u8>(zeros.size(), 0);
    plane.at(column, 0) = 255;
    AbsDiffClampParallel8(zeros, plane, plane);
    return plane;
  };
  const auto block = [&](Size size) {
    return test::drawPlane<u8>(
        zeros.size(), [=](int x, int y) { return x < size.width && y < size.height ? 40 : 0; });
  };
  Max3x3PlaneParallel8(nullptr, differenceAt(2).view(), out);
  EXPECT_TRUE(samePlanes(out, block({4, 2})));
  Max5x5Parallel8(nullptr, differenceAt(2).view(), out);
  EXPECT_TRUE(samePlanes(out, block({5, 3})));

  // The clamp has turned 255 into 40, and edge samples repeat outwards. The 6x6 window of output
  // (0, 0) covers columns and rows -2 to 3, so the lone 40 counts 3 * 3 times: 360. One output to
  // the right the window starts at column 0 and counts it 3 times: 120. The 3x3 window at (0, 0)
  // counts it 2 * 2 times: 160.
  auto sums = test::flatPlane<u16>(zeros.size(), 7);
  const Plane<u16> corner = sums.crop({0, 0, 3, 2});
  BoxSum6x6Down2Parallel8(nullptr, differenceAt(0).view(), corner);
  EXPECT_TRUE(samePlanes(corner, planeFromRows<u16>({{360, 120, 0}, {120, 40, 0}})));
  BoxSum3x3Parallel8(nullptr, differenceAt(0).view(), sums);
  EXPECT_TRUE(samePlanes(corner, planeFromRows<u16>({{160, 80, 0}, {80, 40, 0}})));
}

int ramp(int plane, int x, int y) { return 8 * x + 4 * y + plane; }

TEST(GhostWarps, QuarterSizeIsBilinearAndMarksWhatIsOutside) {
  constexpr Size kSize{14, 13};
  const Image src = drawImage(kSize, kI444, ramp), dst = flatImage(kSize, kI444, 0);
  const struct {
    Point<int> shift;
    Rect inside;
    int gain;
  } cases[] = {{{0, 0}, {0, 0, 13, 12}, 0},
               {{256, 1024 + 512}, {0, 0, 13, 11}, 2 + 6},
               {{-2, -3}, {0, 1, 13, 13}, 0},
               {{1 << 22, 0}, {}, 0}};
  for (const auto& c : cases) {
    WarpQuarterByCells(src.record, shiftedGrid({56, 52}, c.shift), dst.record);
    const Image expected = drawImage(kSize, kI444, [&](int plane, int x, int y) {
      if (!c.inside.intersected({x, y, x + 1, y + 1}).empty()) return ramp(plane, x, y) + c.gain;
      return plane == 0 ? 255 : 10;
    });
    EXPECT_TRUE(sameImages(dst.record, expected.record)) << c.shift.x;
  }
}

TEST(GhostWarps, HalfSizeTakesTheNearestSampleInside) {
  constexpr Size kSize{20, 10};
  const Image src = drawImage(kSize, kI420, ramp), dst = flatImage(kSize, kI420, 0);
  // Three pixels are 1.5 luma samples at half size, which become 2; the extra -9 takes the other
  // axis past the tie, to -2. In chroma 0.75 becomes 1.
  WarpHalfByGrid(src.record, shiftedGrid({40, 20}, {3 * 256, -3 * 256 - 9}), dst.record);
  const Image expected = drawImage(kSize, kI420, [](int plane, int x, int y) {
    const int step = plane == 0 ? 2 : 1;
    return ramp(plane, std::min(x + step, 10 * step - 1), std::max(y - step, 0));
  });
  EXPECT_TRUE(sameImages(dst.record, expected.record));
}

TEST(GhostLevels, FallWithTheSquareOfTheMeanDifference) {
  const LevelTables tables(10, kHalfSizeWindowArea);
  // 256 exp(-d^2 / 30) is 190, 150, 111, 77, 50, 17, 5, 2 and 1 for these.
  const std::pair<int, int> levels[] = {{3, 8}, {4, 7},  {5, 7},  {6, 6}, {7, 5},
                                        {9, 4}, {11, 2}, {12, 1}, {13, 0}};
  for (const auto& [mean, level] : levels) {
    // The tables are indexed by window sums, not means: a mean of 3 is entry 108 over 36 luma
    // samples and entry 27 over 9 chroma samples.
    EXPECT_EQ(tables.luma[36 * mean], level) << mean;
    EXPECT_EQ(tables.chroma[9 * mean], level) << mean;
  }
}

TEST(GhostLevels, TheWorstPlaneDecidesAndLoneWeakMatchesGo) {
  // These sums are of the levels 8, 7, 6 and 5.
  constexpr u16 a = 0, b = 45, c = 54, d = 63;
  DifferenceSums sums = {planeFromRows<u16>({{d, a, a, c}, {a, c, c, a}, {a, a, a, b}}),
                         planeFromRows<u16>({{a, d, a, a}, {a, a, a, a}, {a, a, a, a}}),
                         planeFromRows<u16>({{a, a, a, a}, {c, a, a, a}, {b, a, a, a}})};
  std::vector<OwnedPlane<u8>> maps(3);
  for (const int i : {0, 2}) maps[i] = test::flatPlane<u8>({4, 3}, 0);
  // Cell (1, 0) has the levels 8, 5 and 8, so the 5 decides and gives 0. Cell (1, 1) has level 6
  // like the cells on both sides of it, but it is the one that goes to 0 instead of 63.
  GhostMapCombine(sums, LevelTables(10, kQuarterSizeWindowArea), maps[0]);
  EXPECT_TRUE(samePlanes(
      maps[0], planeFromRows<u8>({{0, 0, 255, 63}, {63, 0, 63, 255}, {127, 255, 255, 127}})));

  maps[2].at(3, 1) = 63;
  auto combined = test::flatPlane<u8>({4, 3}, 7);
  // The reference's own map, 1, stays empty. Each result is 255 minus the match, and the share
  // returned is that of the cells above 0, here 8 of 12.
  EXPECT_EQ(CombineGhostMaps(nullptr, maps, 1, combined), 8.0f / 12);
  EXPECT_TRUE(samePlanes(
      combined, planeFromRows<u8>({{255, 255, 0, 192}, {192, 255, 192, 0}, {128, 0, 0, 128}})));
}

TEST(GhostMaps, TrustAMovedFrameExceptWhereItsColourChanged) {
  constexpr Size kSize{262, 198};
  const auto scene = [](int x, int y) { return 60 + 100 * ((x / 24 + y / 24) % 2); };
  const struct {
    PixelFormat format;
    bool atHalfSize;
    Result expected;
    int step = kGridStep;
  } cases[] = {{kNv21, false, kOk}, {kNv21, false, kOk, 8}, {kP010Lsb, false, kOk},
               {kNv21, true, kOk},  {kNv21, true, kOk, 8},  {kP010Lsb, true, kUnsupported}};
  for (const auto& c : cases) {
    std::vector<Image> frames;
    MotionGridSet grids;
    grids.step = c.step;
    std::vector<OwnedPlane<u8>> maps;
    for (const int shift : {8, 0}) {
      // Frame 0 shows the scene 8 pixels further right and its grid says so, so luma agrees after
      // the warp. The 48 is two squares, which keeps the pattern and the coordinate positive. One
      // chroma channel differs by 32 and must clear the map alone.
      frames.push_back(drawImage(kSize, c.format, [&](int plane, int x, int y) {
        const bool isGhost = shift && x > 160 && x % 2 && y < 30;
        return (plane == 0 ? scene(x + 48 - shift, y)
                : isGhost  ? 160
                           : 128)
               << 2 * isP010(c.format);
      }));
      grids.frames.push_back(shiftedGrid(kSize, {256 * shift, 0}, c.step));
      maps.push_back(test::flatPlane<u8>(quarterOf(kSize), 7));
    }
    const std::vector<ImageRecord> records = recordsOf(frames);
    for (int index = 0; index <= 6; ++index) {
      SCOPED_TRACE(testing::Message() << "case " << &c - cases << ", " << index);
      const GhostCriteria criteria{LevelTables(45, c.atHalfSize ? 36 : 9),
                                   ghostPrefilterFor(index, 6 - index)};
      if (c.atHalfSize) {
        ASSERT_EQ(GhostMapsPyramid(nullptr, {records, 1}, grids, criteria, maps), c.expected);
        if (c.expected != kOk) continue;
      } else {
        GhostMapsPerFrame(nullptr, {records, 1}, grids, criteria, maps);
        EXPECT_EQ(maps[0].at(20, 48), 0);
      }
      EXPECT_TRUE(samePlanes(maps[0].crop({8, 0, 30, 45}), test::flatPlane<u8>({22, 45}, 255)));
      EXPECT_TRUE(samePlanes(maps[0].crop({44, 0, 60, 10}), test::flatPlane<u8>({16, 10}, 0)));
    }
  }
}

}  // namespace
}  // namespace lowlux::gloaming
