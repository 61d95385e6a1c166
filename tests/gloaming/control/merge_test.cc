/*
 * Checks how warped frames are merged into the reference and how the result is then refined. The
 * position helpers are tested first, because the merge takes its sample positions from them. The
 * merge itself is compared sample by sample with a slow form written out here, which must follow
 * its rounding, cut-offs and shortcuts exactly. The refinement tests compare noise before and
 * after, inside and outside the places that the map and the region select, and check what is left
 * when memory runs out.
 */
#include <gtest/gtest.h>

#include "gloaming/control/merge/refine.h"
#include "gloaming/control/merge/refine_chroma.h"
#include "gloaming/control/merge/warp_merge.h"
#include "gloaming/control/merge/warp_sampling.h"
#include "gloaming/control/test_frames.h"
#include "support/refusing_heap.h"
#include "support/test_memory.h"
#include "threadpool/row_bands.h"

namespace lowlux::gloaming {
namespace {

using test::planeFromRows;
using test::samePlanes;

// The corners run top left, top right, bottom left, bottom right, so 4096 on the right gives 4096
// * 5 / 16 = 1280. A fraction of 248/256 still goes down and 249/256 goes up; with a side of 4 the
// change lies between 12/16 and 13/16. Negative results are cut towards zero after that small
// bias, hence -63 from four corners of -64. The last case needs products wider than 32 bits.
TEST(WarpSampling, InterpolatesPositionsAndRoundsAlmostDown) {
  const struct {
    CellCorners corners;
    int side, x, y, expected;
  } cases[] = {{{0, 4096, 0, 4096}, 16, 5, 9, 1280}, {{0, 2048, 0, 2048}, 8, 7, 3, 1792},
               {{0, 0, 0, 248}, 16, 1, 1, 0},        {{0, 0, 0, 249}, 16, 1, 1, 1},
               {{0, 0, 0, 12}, 4, 1, 1, 0},          {{0, 0, 0, 13}, 4, 1, 1, 1},
               {{-64, -64, -64, -64}, 8, 2, 2, -63}, {{0, 0, 1 << 30, 1 << 30}, 16, 3, 8, 1 << 29}};
  for (const auto& c : cases) EXPECT_EQ(positionInCell(c.corners, c.x, c.y, c.side), c.expected);
}

TEST(WarpSampling, CheckPointsAreNineOfTheBlocksPositions) {
  // The planes for the nine start at 0 and no position in this cell is 0, so counting zeros counts
  // the samples left unwritten. The count walks 256 samples in one run, which needs rows without
  // padding.
  OwnedPlane<i32> all(nullptr, {16, 16}), nine(nullptr, {16, 16}, 0);
  OwnedPlane<i32> halfOfAll(nullptr, {8, 8}), halfOfNine(nullptr, {8, 8}, 0);
  const CellCorners corners{1000, 5001, 1100, 5300};
  FillPositionBlock(corners, 16, all);
  FillPositionCheckPoints(corners, 16, nine);
  HalvePositionBlock({all, all}, {halfOfAll, halfOfAll});
  HalvePositionCheckPoints({all, all}, {halfOfNine, halfOfNine});
  EXPECT_EQ(std::count(nine.data, nine.data + 256, 0), 256 - 9);
  EXPECT_EQ(std::count(halfOfNine.data, halfOfNine.data + 64, 0), 64 - 9);
  EXPECT_EQ(nine.at(15, 8), all.at(15, 8));
  EXPECT_EQ(halfOfNine.at(7, 4), halfOfAll.at(7, 4));
}

// The merge, one sample at a time.
int plainMerge(const Burst& burst, const std::vector<OwnedPlane<int>>& planes,
               const std::vector<OwnedPlane<u8>>& maps, const MotionGridSet& grids, int plane,
               int x, int y) {
  const Size size = burst.size();
  const int step = grids.step;
  // Luma of 8 bits carries two extra fraction bits through the sum; chroma and 10-bit samples
  // carry none.
  const int fractionBits = plane == 0 && !isP010(burst.reference().u32Format) ? 2 : 0;
  // The pixel that a sample belongs to: chroma comes in interleaved pairs at half size, so chroma
  // sample (5, 3) maps to pixel (4, 6).
  const Point<int> pixel{x >> plane << plane, y << plane};
  u32 sum = 255 * planes[burst.refIndex].at(x, y) << fractionBits, weights = 255;
  for (int i = 0; i < burst.count(); ++i) {
    if (i == burst.refIndex) continue;
    const auto positionAt = [&](int u, int v) {
      const MotionGrid& grid = grids.frames[i];
      return Point<int>{positionInCell(cornersOf(grid.x, x / step, pixel.y / step), u, v, step),
                        positionInCell(cornersOf(grid.y, x / step, pixel.y / step), u, v, step)};
    };
    // Whole 16x16 blocks whose four corners land at least 11 pixels (2816 in Q8) from the left and
    // top, and about as far from the other edges, take a shortcut: the position is interpolated
    // once per 8x8 quadrant and stepped by whole pixels inside it. Column 13 of a block is then
    // the position of column 8 plus 5 * 256. Other blocks interpolate every pixel, and on a bent
    // grid the two ways differ.
    bool byQuadrants = step == 16 && (x | 15) < size.width && (pixel.y | 15) < size.height;
    for (const auto p :
         {positionAt(0, 0), positionAt(15, 0), positionAt(0, 15), positionAt(15, 15)}) {
      byQuadrants &=
          p.x >= 2816 && p.y >= 2816 && p.x >> 8 < size.width - 10 && p.y >> 8 < size.height - 10;
    }
    const Point<int> rest = byQuadrants ? Point{pixel.x % 8, pixel.y % 8} : Point{0, 0};
    Point<int> at = positionAt(pixel.x % step - rest.x, pixel.y % step - rest.y) + rest * 256;
    // Chroma halves the position, rounding up. The upper limit lies exactly on the last sample, so
    // its fraction is 0.
    at = {std::clamp((at.x + plane) >> plane, 0, 256 * ((size.width >> plane) - 1)),
          std::clamp((at.y + plane) >> plane, 0, 256 * ((size.height >> plane) - 1))};
    int mix = 0;
    for (const int dy : {0, 1}) {
      for (const int dx : {0, 1}) {
        const int share =
            std::abs(256 * (1 - dx) - at.x % 256) * std::abs(256 * (1 - dy) - at.y % 256);
        // A neighbour without a share must not be read, as it may lie beyond the last column or
        // row.
        if (share == 0) continue;
        mix += share * planes[i].at(((at.x / 256 + dx) << plane) + (x & plane), at.y / 256 + dy);
      }
    }
    // The map cell is counted from the start of the grid cell, which matters when the step is no
    // multiple of 4: with step 6, pixel 8 falls in cell 6 / 4 + 2 / 4 = 1, where 8 / 4 would give
    // 2.
    const auto blockOf = [step](int p) { return p / step * step / 4 + p % step / 4; };
    const u32 weight =
        maps[i].clampedRow(blockOf(pixel.y))[std::min(blockOf(x), maps[i].width - 1)];
    // Weights below 63 drop the frame for this sample, as if it were not in the burst.
    if (weight < 63) continue;
    sum += weight * ((mix + (32768 >> fractionBits)) >> (16 - fractionBits));
    weights += weight;
  }
  // Divides by a reciprocal in Q20 that is itself cut down, so results can come out slightly low.
  // Because the sum is at most the largest sample times the weights, the product stays near 2^30
  // however many frames there are and fits u32.
  return (sum * (1048576 / weights) + (524288 << fractionBits)) >> (20 + fractionBits);
}

TEST(WarpMerge, MatchesThePlainFormOnShakenAndFoldedGrids) {
  for (const PixelFormat format : {kNv21, kP010Lsb}) {
    for (const auto& [size, step] :
         {std::pair{Size{96, 64}, 16}, {{114, 92}, 16}, {{50, 46}, 12}, {{50, 46}, 6}}) {
      std::vector<Image> frames;
      std::vector<OwnedPlane<u8>> maps;
      MotionGridSet grids;
      grids.step = step;
      test::Random random;
      // In Q8, 300 is just over a pixel, while 6000 is about 23 pixels, more than a cell, so
      // neighbouring nodes can change order and the grid folds. The reference gets 0 and keeps an
      // even grid.
      for (const int shake : {300, 0, 6000}) {
        frames.push_back(noisyImage(size, format, 127, shake));
        maps.push_back(test::randomPlane<u8>(quarterOf(size), 30, 255, shake));
        MotionGrid& grid = grids.frames.emplace_back(shiftedGrid(size, {}, step));
        for (const Plane<i32> nodes : {grid.x.view(), grid.y.view()}) {
          forEachSample([&](i32& node) { node += random.between(-shake, shake); }, nodes);
        }
      }
      // NAN becomes the largest position, far outside the frame, so the cells around this node
      // have to clamp.
      grids.frames[2].x.at(1, 1) = toQ8(NAN);
      const std::vector<ImageRecord> records = recordsOf(frames);
      const Burst burst{records, 1};
      const Image output = flatImage(size, format, 0);
      (isP010(format) ? WarpMerge16 : WarpMerge8)(burst, maps, grids, output.record);

      std::vector<OwnedPlane<int>> planes[2];
      for (int i = 0; i < 6; ++i) planes[i / 3].push_back(samplesOf(records[i % 3], i / 3));
      const Image expected = drawImage(size, format, [&](int plane, int x, int y) {
        return plainMerge(burst, planes[plane], maps, grids, plane, x, y);
      });
      EXPECT_TRUE(sameImages(output.record, expected.record)) << format << ", " << size.width;
    }
  }
}

// The loss comes from the cut reciprocal. For 11 frames of 227 the weights are 2805 and 1048576 /
// 2805 is cut to 373; 2805 * 908 * 373 plus the rounding half is 952105772, just below 227 * 2^22
// = 952107008, so 226 comes out. With 12 frames of 100 the rounding still covers the error.
TEST(WarpMerge, ManyEqualFramesLoseAtMostOneLevel) {
  const struct {
    PixelFormat format;
    int count, value, expected;
  } cases[] = {{kNv12, 2, 255, 255},
               {kNv12, 11, 227, 226},
               {kNv12, 12, 100, 100},
               {kP010Lsb, 3, 997, 996},
               {kP010Lsb, 3, 1023, 1022}};
  constexpr Size kSize{48, 48};
  for (const auto& c : cases) {
    const Image frame = flatImage(kSize, c.format, c.value), output = flatImage(kSize, c.format, 0);
    const std::vector<ImageRecord> frames(c.count, frame.record);
    std::vector<OwnedPlane<u8>> maps;
    MotionGridSet grids;
    for (int i = 0; i < c.count; ++i) {
      maps.emplace_back(nullptr, quarterOf(kSize), 255);
      grids.frames.push_back(shiftedGrid(kSize));
    }
    (isP010(c.format) ? WarpMerge16 : WarpMerge8)({frames}, maps, grids, output.record);
    EXPECT_TRUE(samePlanes(samplesOf(output.record, 0), test::flatPlane(kSize, c.expected)));
  }
}

// A refusal half way down would leave both the caller's frame and the picture half merged.
TEST(WarpMerge, AsksForNoMemoryOnceItWritesOverTheReference) {
  constexpr Size kSize{96, 64};
  std::vector<Image> frames;
  std::vector<OwnedPlane<u8>> maps;
  MotionGridSet grids;
  for (const u32 seed : {1, 2, 3}) {
    frames.push_back(noisyImage(kSize, kNv21, 9, seed));
    maps.emplace_back(nullptr, quarterOf(kSize), 255);
    grids.frames.push_back(shiftedGrid(kSize));
  }
  const std::vector<ImageRecord> records = recordsOf(frames);
  const LentPool noThreads(nullptr);
  // The heap refuses only inside this lambda, because the checks below allocate memory themselves.
  // Even noise of 9 levels has a root mean square of about 5.5, and the mean of three such frames
  // about 3.2, so the limit of 4 fails if nothing was merged.
  const long requests = [&] {
    const test::RefusingHeap heap;
    WarpMerge8({records}, maps, grids, records[0]);
    return heap.requests();
  }();
  EXPECT_EQ(requests, 0);
  EXPECT_LT(noiseOf(records[0], 0, Rect::of(kSize)), 4);
}

// The region has one value per pair. The first channel spreads its step of 10 to the neighbours:
// two pairs away 100 + 10 * 12 / 136 rounds to 101. The second keeps its step of 180 unchanged,
// and the pair with region 0 is not written and stays 7. A region of three values for five pairs
// is refused.
TEST(RefineChroma, SmoothsSmallStepsOfEachChannelAndKeepsLargeOnes) {
  const auto pairs = planeFromRows<u8>({{100, 20, 100, 20, 110, 200, 100, 200, 100, 200}});
  const auto region = planeFromRows<u8>({{1, 1, 64, 1, 0}});
  auto refined = test::flatPlane<u8>(pairs.size(), 7);
  ASSERT_EQ(RefineChroma8(nullptr, pairs, region, refined, 2, 12), kOk);
  // The middle weighs 64, its neighbours 16, 12 and 8 on either side: 100 + 10 * 64 / 136.
  EXPECT_TRUE(
      samePlanes(refined, planeFromRows<u8>({{101, 20, 101, 20, 105, 200, 101, 200, 7, 7}})));
  EXPECT_EQ(RefineChroma8(nullptr, pairs, region.crop({0, 0, 3, 1}), refined, 2, 12),
            kInvalidArgument);
}

TEST(RefineMerged, CleansWhereTheMapAndTheRegionSaySo) {
  constexpr Size kSize{242, 160};
  constexpr Rect kInRegion{130, 50, 190, 110}, kBesideRegion{80, 0, 240, 8};
  constexpr Rect kAroundSpeck{0, 0, 60, 160};
  constexpr RefineAmount kAmount{.strength = 95, .chromaSigma = 36};
  for (const PixelFormat format : {kNv12, kP010Lsb}) {
    // All, a part, a region whose margin covers ten columns, and one that misses.
    for (const Rect& region :
         {Rect{}, Rect{110, 40, 300, 130}, Rect{264, 0, 300, 130}, Rect{400, 0, 500, 50}}) {
      SCOPED_TRACE(testing::Message() << format << ", region from " << region.left);
      const Image merged = noisyImage(kSize, format, 8), output = noisyImage(kSize, format, 8);
      // The map selects pixels from column 80 on, and a strip only two cells wide, columns 24 to
      // 31, which must be ignored as a speck.
      auto map = test::drawPlane<u8>(quarterOf(kSize), [](int x, int y) {
        return x >= 20 || (x / 2 == 3 && y > 9) ? 255 : 0;
      });
      ASSERT_EQ(
          region.empty()
              ? RefineMerged(nullptr, merged.record, output.record, map, true, kAmount)
              : RefineMergedRegion(nullptr, merged.record, output.record, map, region, kAmount),
          kOk);
      for (const int plane : {0, 1}) {
        // Both images start from the same seed and are equal, so a ratio of exactly 1 means that
        // the noise there is the merged image's own.
        const auto left = [&](const Rect& rect) {
          return noiseOf(output.record, plane, rect) / noiseOf(merged.record, plane, rect);
        };
        EXPECT_EQ(left(kAroundSpeck), 1);
        EXPECT_TRUE(region.left < kSize.width ? left(kInRegion) < 0.7 : left(kInRegion) == 1);
        EXPECT_EQ(left(kBesideRegion) < 1, region.empty());
      }
    }
  }
}

TEST(RefineMerged, KeepsTheMergedChromaWhenThereIsNoMemoryForIt) {
  constexpr Size kSize{64, 48};
  const Image merged = noisyImage(kSize, kNv21, 8);
  const auto refined = [&](test::TestMemory& memory) {
    Image output = noisyImage(kSize, kNv21, 8);
    auto map = test::flatPlane<u8>(quarterOf(kSize), 255);
    EXPECT_EQ(RefineMerged(&memory, merged.record, output.record, map, true, {95, 36}), kOk);
    return output;
  };
  test::TestMemory plenty;
  const Image whole = refined(plenty);
  // One request fewer than the full run made, so the last one fails. By then luma is done, and the
  // call still returns kOk.
  test::TestMemory scarce(plenty.requests() - 1);
  const Image lumaOnly = refined(scarce);
  EXPECT_TRUE(samePlanes(lumaOf(lumaOnly.record), lumaOf(whole.record)));
  EXPECT_TRUE(samePlanes(chromaOf(lumaOnly.record), chromaOf(merged.record)));
}

}  // namespace
}  // namespace lowlux::gloaming
