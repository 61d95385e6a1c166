/*
 * Pins the table-based maths down to its rounding, because masks that must match pixel for pixel
 * rest on it. One test sums up the tables, the other checks single results, including those that
 * differ from the exact value.
 */
#include "facemask/fast_math.h"

#include "facemask/scenes.h"

namespace lowlux::facemask {
namespace {

TEST(FastMath, TablesHaveTheirSums) {
  const auto sum = [](auto table, int count, double unit) {
    i64 total = 0;
    // Each entry is rounded to a whole number first, so the total is exact and the order of adding
    // does not matter.
    for (int i = 0; i < count; ++i) total += std::llround(table(i) * unit);
    return total;
  };
  EXPECT_EQ(sum(MaskSinTable, 361, 1), 235'004);
  EXPECT_EQ(sum(MaskCosTable, 360, 1), 235'005);
  // The mean entry is 7039.94 / 4097 = 1.7183, which is e - 1, the mean of exp over 0 to 1.
  EXPECT_EQ(sum(MaskExpFracTable, 4097, 1e6), 7'039'941'543);
  EXPECT_EQ(sum(MaskExpFineTable, 256, 1e6), 256'031'128);
  EXPECT_EQ(sum(MaskLnTable, 4097, 1e6), 1'582'608'253);
  EXPECT_EQ(sum(MaskLnFineTable, 1025, 1e6), 125'111);
}

TEST(FastMath, KeepsItsCoarseSteps) {
  constexpr float kDegree = 3.1415927f / 180;
  const struct {
    float actual;
    double expected;
    // Left at 0, the result must match exactly. Acos of 0 gives 89.75 degrees, a quarter step
    // short of 90.
    double tolerance = 0;
  } cases[] = {{MaskSqrtF(4), 2},
               {MaskSqrtF(2), 1.4142135f},
               {MaskSqrtF(0), 5e-21, 1e-22},
               {MaskSinF(radiansOf(30)), 511. / 1024},
               {MaskSinF(radiansOf(-90)), -1},
               {MaskSinF(radiansOf(360)), 0},
               {MaskCosF(radiansOf(135)), -0.70718, 1e-5},
               {MaskCosF(90.5f * kDegree), 0.0442, 1e-4},
               {MaskAcosF(-0.5f) / kDegree, 120, 1e-4},
               {MaskAcosF(0) / kDegree, 89.75, 1e-4},
               {MaskAcosF(1.2f), 0},
               {MaskAtanF(-1) / kDegree, -45, 1e-4},
               {MaskExpF(-1), 0.36787942f},
               {MaskExpF(-88), 6.0546e-39, 1e-42},
               {MaskExpF(-88.0001f), 0},
               {MaskLnInt(1), 0},
               {MaskLnInt(8193), 9.010911f},
               {MaskLnF(0.5f), -0.693147f},
               {MaskLnF(1234.5f), 7.118421, 5e-6}};
  for (const auto& c : cases) EXPECT_NEAR(c.actual, c.expected, c.tolerance) << &c - cases;
  EXPECT_EQ(MaskISqrt(15), 3u);
  // 65,536 squared would already be one more than this largest 32-bit value.
  EXPECT_EQ(MaskISqrt(4'294'967'295), 65'535u);
  EXPECT_TRUE(std::isinf(MaskExpF(89)));
  EXPECT_TRUE(std::isnan(MaskSinF(INFINITY)));
}

}  // namespace
}  // namespace lowlux::facemask
