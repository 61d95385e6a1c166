/*
 * Checks the range filters against slow per-sample formulas. Obvious first fills its output with
 * single-sample results, and a test then lays filtered blocks over it in the layout it expects, so
 * whatever no block reaches keeps the single-sample value. The formulas read the source and not
 * the output, so a later write simply replaces an earlier one and filters that run in place can be
 * checked too. The tests go from the weight table through the block filter to the level filter,
 * whole, in bands and over two levels, and end with the 5x5 form.
 */
#include "gloaming/denoise/filters/range_filters.h"

#include "denoise_support.h"
#include "gloaming/denoise/filters/range_kernels.h"

namespace lowlux::gloaming {
namespace {

using namespace test;

constexpr float kStrength = 30;

// The filters' formulas, one sample at a time, on a plane whose edges repeat.
template <typename T>
struct Obvious {
  // Brings differences of u16 samples down to the 8-bit scale on which the table index is built.
  static constexpr int kShift = sizeof(T) == 1 ? 0 : 2;

  Plane<T> src;
  RangeTable table{kStrength};
  // At first each sample by itself, with the neighbours that the plane has.
  OwnedPlane<T> out =
      drawPlane<T>(src.size(), [this](int x, int y) { return single(x, y, Rect::of(src.size())); });

  int at(int x, int y) const { return src.clampedAt(x, y); }

  // Averages a star of eight arms, each `distance` samples long. The centre weighs 256, and a
  // table entry of 256 gives a neighbour 128.
  int mean(int x, int y, int distance, auto weightOf) const {
    u64 sum = 256 * at(x, y);
    u64 total = 256;
    for (int k = 1; k <= distance; ++k) {
      for (const int i : {0, 1, 2, 3, 5, 6, 7, 8}) {
        const int dx = k * (i % 3 - 1);
        const int dy = k * (i / 3 - 1);
        const int weight = weightOf(dx, dy);
        sum += weight * at(x + dx, y + dy);
        total += weight;
      }
    }
    // Divides through a truncated reciprocal: a total of 1280 gives 819, not 819.2. A plain
    // rounded division could differ from the filters by one.
    return static_cast<int>((sum * ((1 << 20) / total) + (1 << 19)) >> 20);
  }

  int single(int x, int y, Rect known) const {
    return mean(x, y, 1, [&](int dx, int dy) {
      if (Rect::at({x + dx, y + dy}, {1, 1}).intersected(known).empty()) return 0;
      // One 8-bit level of difference is 9 table steps, and the cap of 49 levels ends the index at
      // 441. For u16, a difference of 10 counts as 2 levels, so entry 18.
      return table[9 * std::min(std::abs(at(x + dx, y + dy) - at(x, y)) >> kShift, 49)] / 2;
    });
  }

  // All 16 samples of a block share one weight for each neighbour offset, taken from the
  // differences summed over the block.
  void block(int left, int top, int distance, int byte, bool spared) {
    // The factor is in 64ths. Byte 0 multiplies the sum by 16, bytes 1 to 64 leave it as it is,
    // 130 gives 42, and 255 gives 0, so that every neighbour then weighs the same.
    const int factor = byte == 0 ? 1024 : byte < 65 ? 64 : (256 - byte) / 3;
    const auto weightOf = [&](int dx, int dy) {
      int sum = 0;
      for (int i = 0; i < 16; ++i) {
        const int x = left + i % 4;
        const int y = top + i / 4;
        // Each sample is shifted before the subtraction, unlike in single(): u16 samples 3 and 4
        // differ by 1 here but by 0 there.
        sum += std::min(std::abs((at(x + dx, y + dy) >> kShift) - (at(x, y) >> kShift)), 49);
      }
      // Sixteen differences of 49 make 784, so only the factor for byte 0 can pass 799. The lower
      // bound means that even a flat block uses entry 1 and not entry 0.
      return table[std::clamp(sum * factor / 64, 1, 799)] / 2;
    };
    for (int i = 0; i < 16; ++i) {
      const int x = left + i % 4;
      const int y = top + i / 4;
      out.at(x, y) = spared ? at(x, y) : std::min(mean(x, y, distance, weightOf), 1020);
    }
  }

  // Filters two 4x4 blocks side by side, with one mask byte for each. A block of byte 0 is copied
  // if its partner is 0 too. With a partner that is not 0 it is copied only under
  // `sparesLoneZeros`, and otherwise filtered with the factor 1024.
  void pair(int x, int y, int distance, ConstPlane<u8> mask, bool sparesLoneZeros) {
    for (const int half : {0, 1}) {
      const auto byteOf = [&](int i) {
        return mask.empty() ? 64 : mask.clampedAt(x / 4 + i, y / 4);
      };
      block(x + 4 * half, y, distance, byteOf(half),
            byteOf(half) == 0 && (sparesLoneZeros || byteOf(1 - half) == 0));
    }
  }

  void insetRows(int y, int distance, ConstPlane<u8> mask = {}, bool sparesLoneZeros = false) {
    // Width 14 gets one pair, on columns 1 to 8, and width 13 gets none.
    for (int x = 1; x < src.width - 12; x += 8) pair(x, y, distance, mask, sparesLoneZeros);
  }

  // Must run before any blocks that cover row 1, since it overwrites the whole row. Row 0 gets no
  // weight.
  void secondRowLooksDownOnly() {
    for (int x = 0; x < src.width; ++x) out.at(x, 1) = single(x, 1, {0, 1, src.width, 3});
  }
};

// No row is all 0, and pairs of 0 occur.
OwnedPlane<u8> maskFor(Size size) {
  constexpr u8 kBytes[] = {30, 0, 200, 0, 0, 0, 255, 65, 130};
  return drawPlane<u8>({size.width / 4, size.height / 4},
                       [&](int x, int y) { return x == 0 ? 1 : kBytes[(x + 2 * y) % 9]; });
}

TEST(RangeTable, FallsOffByStrength) {
  const RangeTable table(1);
  // For single samples, entries 9 and 18 stand for one and two levels of difference, and 441 is
  // the last entry they can reach.
  for (const auto& [index, entry] :
       {std::pair{0, 256}, {1, 255}, {2, 253}, {9, 218}, {18, 135}, {441, 0}}) {
    EXPECT_EQ(table[index], entry);
  }
  EXPECT_EQ(RangeTable(0.001f)[1], 0);
}

template <typename T>
void expectObviousBlockFilter(Size size) {
  auto src = noisyFields<T>(size);
  const auto mask = maskFor(size);
  Obvious<T> obvious{src};
  for (int y = 1; y < size.height - 4; y += 4) obvious.insetRows(y, 1, mask, true);
  auto dst = flatPlane<T>(size, 0);
  BlockRangeFilterLevel<T>(src, dst, mask, kStrength);
  EXPECT_TRUE(samePlanes(dst, obvious.out));
}

// The widest size takes two runs of blocks.
TEST(BlockRangeFilterLevel, MatchesTheObviousForm) {
  // 14x5 is one row too short for a block, while 14x9 gets exactly one pair, on rows 1 to 4.
  for (const Size size : {Size{2, 2}, {13, 6}, {14, 5}, {14, 9}, {22, 70}, {290, 7}}) {
    expectObviousBlockFilter<u8>(size);
    expectObviousBlockFilter<u16>(size);
  }
}

TEST(BlockRangeFilterLevel, TenBitBlocksStopAt1020) {
  const auto white = flatPlane<u16>({14, 6}, 1023);
  auto dst = flatPlane<u16>(white.size(), 0);
  BlockRangeFilterLevel10(white, dst, {}, 1);
  // Column 0 lies outside the blocks, so the limit of 1020 does not touch it.
  EXPECT_EQ(dst.at(0, 1), 1023);
  EXPECT_EQ(dst.at(1, 1), 1020);
}

TEST(RangeWeightedLevelFilter, MatchesTheObviousForm) {
  for (const auto& [size, window] : {std::pair{Size{27, 68}, 1}, {{24, 67}, 2}, {{17, 65}, 3}}) {
    auto src = noisyFields(size);
    const auto mask = maskFor(size);
    Obvious<u8> obvious{src};
    // Here blocks start at the corner instead of one sample in. Width 27 gets blocks up to column
    // 23 and single samples from 24 on.
    for (int y = 0; y < roundDown(size.height, 4); y += 4) {
      for (int x = 0; x < size.width - 7; x += 8) obvious.pair(x, y, window, mask, false);
      for (int x = roundDown(size.width, 8); x < size.width; ++x) {
        // This rectangle reaches past every edge, so the repeated edge samples count as
        // neighbours.
        for (int row = y; row < y + 4; ++row)
          obvious.out.at(x, row) = obvious.single(x, row, {-1, -1, 99, 99});
      }
    }
    // Has to follow the blocks: at height 68 they cover the last row, which is expected to hold
    // single samples all the same.
    for (int x = 0; x < size.width; ++x) {
      obvious.out.at(x, size.height - 1) = obvious.single(x, size.height - 1, Rect::of(size));
    }
    RangeFilterWork work(nullptr);
    auto dst = flatPlane<u8>(size, 0);
    RangeWeightedLevelFilter(work, {nullptr, src}, dst, mask, window, kStrength);
    EXPECT_TRUE(samePlanes(dst, obvious.out)) << window;
  }
}

// Small planes, and all planes of callers who want no cut.
TEST(RangeWeightedLevelFilter, WholePlanesTakeTheInsetStarOfDistanceTwo) {
  using enum RangeFilterWork::Cut;
  for (const auto& [height, cut] : {std::pair{64, kBands}, {67, kWhole}}) {
    auto src = noisyFields({23, height});
    const auto mask = maskFor(src.size());
    Obvious<u8> obvious{src};
    obvious.secondRowLooksDownOnly();
    // No mask is given here although the filter gets one, so on this path the mask must have no
    // effect.
    for (int y = 2; y < src.height - 5; y += 4) obvious.insetRows(y, 2);
    RangeFilterWork work(nullptr, cut);
    const auto filtered = [&](float strength) {
      return madeBy(src.size(), [&](Plane<u8> dst) {
        RangeWeightedLevelFilter(work, {nullptr, src}, dst, mask, 1, strength);
      });
    };
    EXPECT_TRUE(samePlanes(filtered(kStrength), obvious.out));
    EXPECT_TRUE(samePlanes(filtered(0), src));
    const auto plain = madeBy(src.size(), [&](Plane<u8> dst) {
      RangeWeightedLevelFilter5x5Plain(work, src, dst, 0, kStrength);
    });
    EXPECT_TRUE(samePlanes(plain, obvious.out));
  }
}

TEST(RangeWeightedLevelFilter, RowsThatTheFirstMaskLeavesOutStayOutAtTheNextLevel) {
  RangeFilterWork work(nullptr);
  // Mask row 3 covers rows 12 to 15 of the coarse plane, which are rows 24 to 31 at twice the
  // size.
  const auto firstMask = drawPlane<u8>({2, 17}, [](int, int y) { return y == 3 ? 0 : 64; });
  const auto neutral = flatPlane<u8>({4, 34}, 64);
  const auto src = noisyFields({19, 136});
  auto dst = flatPlane<u8>(src.size(), 0);
  const Rect coarse{0, 0, 9, 68};
  RangeWeightedLevelFilter(work, {nullptr, src.crop(coarse)}, dst.crop(coarse), firstMask, 1,
                           kStrength);
  // The same `work` carries the left-out rows over from the first call. This mask alone would
  // leave out nothing.
  RangeWeightedLevelFilter(work, {nullptr, src}, dst, neutral, 1, kStrength);
  for (int y = 0; y < src.height; ++y) {
    EXPECT_EQ(bool(samePlanes(dst.rows({y, y + 1}), src.rows({y, y + 1}))), 24 <= y && y < 32) << y;
  }
}

// With 120 rows the bands have 8, and the last one is empty.
TEST(RangeWeightedLevelFilter5x5, MatchesTheObviousFormInPlace) {
  const Size size{23, 120};
  auto src = noisyFields(size);
  const auto mask = maskFor(size);
  Obvious<u8> masked{src};
  for (int y = 1; y < size.height - 4; y += 4) masked.insetRows(y, 2, mask);
  Obvious<u8> plain{src};
  plain.secondRowLooksDownOnly();
  // The step of 3 takes the rows from 6 to 9, where the second band's blocks begin. Row 9 is thus
  // written twice, and the later block counts.
  for (int y = 2; y < size.height - 5; y += y == 6 ? 3 : 4) plain.insetRows(y, 2);

  for (const bool hasMask : {true, false}) {
    RangeFilterWork work(nullptr);
    // Drawn anew for each pass, because the filter overwrites its own source.
    auto plane = noisyFields(size);
    RangeWeightedLevelFilter5x5(work, plane, plane, hasMask ? mask.view() : Plane<u8>(), kStrength);
    EXPECT_TRUE(samePlanes(plane, hasMask ? masked.out : plain.out));
  }
}

}  // namespace
}  // namespace lowlux::gloaming
