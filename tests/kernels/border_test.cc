/*
 * Checks how planes and rows are extended past their edges under each border rule.
 */
#include "kernels/border.h"

#include "support/planes.h"

namespace lowlux {
namespace {

TEST(PadPlane, FillsTheMarginByEachRule) {
  const struct {
    Border border;
    std::vector<std::vector<u8>> padded;
  } cases[] = {
      {Border::kRepeat, {{1, 1, 1, 2, 3, 3}, {1, 1, 1, 2, 3, 3}, {4, 4, 4, 5, 6, 6}}},
      {Border::kMirror, {{6, 5, 4, 5, 6, 5}, {3, 2, 1, 2, 3, 2}, {6, 5, 4, 5, 6, 5}}},
      {Border::kConstant, {{9, 9, 9, 9, 9, 9}, {9, 9, 1, 2, 3, 9}, {9, 9, 4, 5, 6, 9}}},
  };
  const auto src = test::planeFromRows<u8>({{1, 2, 3}, {4, 5, 6}});
  for (const auto& c : cases) {
    auto padded = test::flatPlane<u8>({6, 3}, 0);
    // The source lands at column 2, row 1, which leaves a margin of one column on the right and
    // none below. Mirroring does not repeat the edge sample, so 1 2 3 is preceded by 3 2.
    padPlane<u8>(src, padded, {2, 1}, c.border, 9);
    EXPECT_TRUE(test::samePlanes(padded, test::planeFromRows(c.padded)));
  }
}

TEST(ExtendRow, KeepsPairsTogetherAndStaysInsideARowTooShortToMirror) {
  std::vector<u8> row{0, 0, 0, 0, 1, 2, 3, 4, 0, 0};
  // Pixel -1 mirrors to pixel 1; pixel -2 would mirror to pixel 2, past the end, and takes the
  // last pixel {3, 4} instead.
  extendRow<2>(row.data() + 4, 2, 2, 1, Border::kMirror);
  EXPECT_EQ(row, (std::vector<u8>{3, 4, 3, 4, 1, 2, 3, 4, 1, 2}));
}

}  // namespace
}  // namespace lowlux
