/*
 * Turns a 2 x 3 plane and compares it with written-out tables, then checks NV21 turns against a
 * mirror followed by a flip, which together make a half turn.
 */
#include "toolkit/rotate/rotate.h"

#include "toolkit/test_image.h"

namespace lowlux::toolkit {
namespace {

using namespace test;

TEST(ImgRotatePlane, TurnsByQuartersAndOtherwiseWritesNothing) {
  // The zeros are what dst starts with. At 180 degrees the picture lies at the right of a plane 4
  // wide, so column 0 keeps them.
  const struct {
    int angle;
    std::vector<std::vector<u8>> expected;
  } cases[] = {
      {90, {{4, 1}, {5, 2}, {6, 3}}},      {270, {{3, 6}, {2, 5}, {1, 4}}},
      {180, {{0, 6, 5, 4}, {0, 3, 2, 1}}}, {0, {{0, 0, 0}, {0, 0, 0}}},
      {90, {{0, 0, 0}, {0, 0, 0}}},  // too low
  };
  const auto src = planeFromRows<u8>({{1, 2, 3}, {4, 5, 6}});
  for (const auto& c : cases) {
    auto expected = planeFromRows(c.expected), dst = flatPlane<u8>(expected.size(), 0);
    ImgRotatePlane(c.angle, src, dst);
    EXPECT_TRUE(samePlanes(dst, expected)) << c.angle;
  }
}

TEST(ImgRotateNv21, TwoQuarterTurnsAreAMirrorAndAFlip) {
  const TestImage src(kNv21, {16, 8});
  TestImage turned(kNv21, {8, 16}), mirrored(kNv21, {16, 8}, 2), expected(kNv21, {16, 8}, 3);
  ASSERT_EQ(ImgMirrorNv21(&src.record, &mirrored.record), ImgOk);
  ASSERT_EQ(ImgFlipNv21(&mirrored.record, &expected.record), ImgOk);
  // A chroma row is 8 pairs of bytes, so the first pair moves to byte 14 and keeps its order.
  EXPECT_EQ(mirrored.planes[1].at(14, 0), src.planes[1].at(0, 0));
  for (const int mode : {1, 3, 0}) {
    TestImage dst(kNv21, {16, 8}, 4);
    if (mode != 0) ImgRotateNv21(&src.record, &turned.record, mode);
    ImgRotateNv21(mode != 0 ? &turned.record : &src.record, &dst.record, mode);
    EXPECT_EQ(dst.bytes(), expected.bytes());
  }
  // Mode 0 leaves turned alone, so it still holds the result of mode 3: the top left pixel is now
  // at the bottom left, a quarter turn anticlockwise.
  EXPECT_EQ(turned.planes[0].at(0, 15), src.planes[0].at(0, 0));
  const TestImage nv12(kNv12, {16, 8});
  EXPECT_EQ(ImgMirrorNv21(&nv12.record, &mirrored.record), ImgErrUnsupported);
}

}  // namespace
}  // namespace lowlux::toolkit
