/*
 * Compares transferHighlights with a slow formula written out pixel by pixel. The formula averages
 * both planes, weighs each pixel by its brightness and by how well the mapped source agrees with
 * the target, and mixes the two. The fast form works in place and has to give the same bytes.
 */
#include "pipelines/align/highlight_transfer.h"

#include <gtest/gtest.h>

#include <numeric>

#include "imagelib/filters/box_filter.h"
#include "support/planes.h"
#include "support/test_memory.h"

namespace lowlux {
namespace {

TEST(HighlightTransfer, TheCubicComesCloseWithoutConverging) {
  BrightnessLut identity;
  std::iota(identity.begin(), identity.end(), 0);
  const BrightnessLut smooth = smoothedByCubic(identity);
  // The identity does not come back unchanged: the ends are drawn inwards, 0 to 2 and 255 to 253,
  // and 64 becomes 63.
  EXPECT_EQ(smooth[0], 2);
  EXPECT_EQ(smooth[64], 63);
  EXPECT_EQ(smooth[255], 253);
}

// A ramp up, a plateau and a ramp down to 0 at 255, where the source is clipped. A rises from 178
// and is full from 210 to 223, B rises from 208 and is full from 224 to 239. Level 194 thus weighs
// 0.5 in A and 0 in B.
float plainLevelWeight(bool isA, int v) {
  if (isA) return v <= 178 ? 0 : v <= 209 ? (v - 178) / 32.f : v <= 223 ? 1 : (255 - v) / 32.f;
  return v <= 208 ? 0 : v <= 224 ? (v - 208) / 16.f : v <= 239 ? 1 : (255 - v) / 16.f;
}

OwnedPlane<u8> plainTransfer(bool isA, Plane<u8> source, Plane<u8> target,
                             const BrightnessLut& table) {
  OwnedPlane<u8> sourceMean(nullptr, source.size()), targetMean(nullptr, source.size());
  wicken::boxFilterU8(nullptr, source, sourceMean, isA ? 2 : 1);
  wicken::boxFilterU8(nullptr, target, targetMean, isA ? 2 : 1);
  const auto formula = [&](u8 s, u8 c, u8 ms, u8 mt) {
    // Differences of up to 2 count as agreement. A difference of 12 leaves e = 10 and a factor of
    // exp(-0.5), about 0.61.
    const int e = std::max(std::abs(table[ms] - mt), 2) - 2;
    const float t = float(std::exp(double(-e * e / 200.f))) * plainLevelWeight(isA, ms);
    const float mix = t * table[s] + (1 - t) * c;
    // B goes half of the way, in whole levels: from c = 100 and a mix of 107.9 the step is 7 / 2 =
    // 3, giving 103.
    return isA ? int(mix) : c + int(mix - c) / 2;
  };
  return mappedPlane<u8>(nullptr, formula, source, target, sourceMean, targetMean);
}

TEST(HighlightTransfer, EqualsThePlainFormulaAcrossBandsAndRuns) {
  const Size size{613, 403};
  BrightnessLut table;
  // The largest entry is 255 * 255 / 400 = 162, so the noise of up to 24 added below still fits a
  // byte.
  for (int v = 0; v < 256; ++v) table[v] = v * v / 400;
  test::Random random;
  // From below both ramps into clipping, with a dark stripe so that runs are partly skipped.
  auto source = test::drawPlane<u8>(size, [&](int x, int y) {
    return x % 150 < 50 ? 40 : std::min(165 + (x + y) / 9 + random.between(-4, 4), 255);
  });
  const auto noisy = [&](int x, int y) { return table[source.at(x, y)] + random.between(0, 24); };
  for (const PipelineTraits* traits : {&kPipelineA, &kPipelineB}) {
    // Drawn anew for each pipeline, because the transfer overwrites it.
    auto target = test::drawPlane<u8>(size, noisy, 11);
    const auto expected = plainTransfer(traits == &kPipelineA, source, target, table);
    // Without a visible change a transfer that does nothing would pass.
    ASSERT_FALSE(test::samePlanes(target, expected));
    test::TestMemory memory;
    transferHighlights(&memory, source, target, table, traits->transfer);
    EXPECT_TRUE(test::samePlanes(target, expected));
  }
}

}  // namespace
}  // namespace lowlux
