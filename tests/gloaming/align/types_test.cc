/*
 * Checks the containers and pixel kernels that alignment builds on: a shared array, matrices with
 * views, image allocation, downscaling, slopes and row sums. The array and matrix tests change one
 * holder and then look through another, so the order of their steps is what tells sharing from
 * copying. The kernel tests feed linear ramps or a few chosen numbers, so that the expected values
 * can be worked out by hand.
 */
#include <gmock/gmock.h>

#include "gloaming/align/types/align_image.h"
#include "gloaming/align/types/random_table.h"
#include "gloaming/align/types/reductions.h"
#include "gloaming/align/types/slopes.h"
#include "support/planes.h"
#include "support/test_memory.h"

namespace lowlux::gloaming::align {
namespace {

using namespace test;
using testing::ElementsAre;

std::vector<int> itemsOf(const CowArray<int>& array) { return {array.begin(), array.end()}; }

TEST(CowArray, SharesABlockUntilOneHolderChanges) {
  // Reserve(1) asks for less than the block already holds, and still has to give the copy a block
  // of its own.
  const std::function<void(CowArray<int>&)> kChanges[] = {
      [](auto& a) { a.edit()[0] = 9; },
      [](auto& a) { a.Reserve(1); },
      [](auto& a) { a.InsertRange(1, std::array{9}); },
      [](auto& a) { a.Clear(), a.Append(9); },
      [](auto& a) { a.Resize(1), a.Resize(2); },
      [](auto& a) { a.Release(); },
  };
  const CowArray<int> original{1, 2, 3};
  for (const auto& change : kChanges) {
    CowArray<int> copy;
    // Equal addresses prove the sharing; equal contents would not tell it from a copy.
    EXPECT_EQ(copy.Assign(original).begin(), original.begin());
    change(copy);
    EXPECT_NE(copy.begin(), original.begin());
    EXPECT_THAT(itemsOf(original), ElementsAre(1, 2, 3));
  }
}

TEST(CowArray, GrowsByDoublingAndCopiesViews) {
  auto array = CowArray<int>::CreateWithSize(3);
  EXPECT_EQ(array.capacity(), 4);
  for (const int item : {4, 5, 6}) array.Append(item);
  EXPECT_EQ(array.capacity(), 8);
  int others[] = {7, 8, 9};
  // The range is given back to front: it yields the items after the lower pointer up to and
  // including the higher one, 8 and 9, in ascending order. Eight items would just fit the capacity
  // of 8, yet it doubles to 16.
  EXPECT_EQ(array.InsertRange(1, &others[2], &others[0]), 1);
  EXPECT_THAT(itemsOf(array), ElementsAre(0, 8, 9, 0, 0, 4, 5, 6));
  EXPECT_EQ(array.capacity(), 16);

  const auto view = CowArray<int>::viewOf(others);
  array = view;
  // Written after the assignment, so the view shows the 1 while the array, which took a copy,
  // keeps the 7.
  others[0] = 1;
  EXPECT_THAT(itemsOf(view), ElementsAre(1, 8, 9));
  EXPECT_THAT(itemsOf(array), ElementsAre(7, 8, 9));
}

TEST(AlignMatrix, ViewsKnowTheirBufferAndKeepItAlive) {
  TestMemory memory;
  auto owner = AlignMatrixCreate<i16>(&memory, {10, 10}, 12);
  // The right edge 11 lies outside the 10 columns, which gives an empty view and not a clipped
  // one.
  EXPECT_TRUE(AlignMatrixSubView(owner, {5, 5, 11, 10}).empty());
  AlignMatrix<i16> view;
  AlignMatrixAssign(AlignMatrixSubView(owner, {3, 2, 7, 8}), view);
  owner.plane().at(3, 2) = 42;
  AlignMatrixRelease(owner);
  EXPECT_EQ(view.plane().at(0, 0), 42);
  EXPECT_EQ(AlignMatrixLocateRoi(view).offset, (Point<int>{3, 2}));
  // Positive amounts move an edge outwards: left 3 + 1 = 4, top 2 - 1 = 1, right 7 + 2 = 9, and
  // bottom 8 + 50 is held at the buffer's 10.
  AlignMatrixAdjustRoi(view, {.top = 1, .bottom = 50, .left = -1, .right = 2});
  EXPECT_EQ(view.roi, (Rect{4, 1, 9, 10}));
}

TEST(AlignMatrix, MakesBordersOfAnyWidthAndTransposes) {
  auto source = planeFromRows<u8>({{1, 2, 3}});
  const auto wrapped = AlignMatrixWrapImage(grayImageOf(source));
  const auto padded = AlignMatrixCreate<u8>(nullptr, {12, 2});
  AlignMatrixCopyMakeBorder(wrapped, padded, {1, 1}, Border::kMirror);
  // The mirror does not repeat the edge sample, so 1 2 3 2 recurs. The eight columns to the right
  // exceed the source width, which takes several reflections.
  const std::vector<u8> row = {2, 1, 2, 3, 2, 1, 2, 3, 2, 1, 2, 3};
  EXPECT_TRUE(samePlanes(padded.plane(), planeFromRows<u8>({row, row})));

  const auto column = AlignMatrixCreate<u8>(nullptr, {1, 3});
  AlignMatrixTranspose(wrapped, column);
  EXPECT_TRUE(samePlanes(copyWithMargin(nullptr, column.plane(), {1, 0}, Border::kConstant).whole,
                         planeFromRows<u8>({{0, 1, 0}, {0, 2, 0}, {0, 3, 0}})));
}

TEST(AlignImage, LaysEveryFamilyOut) {
  const struct {
    PixelFormat format;
    Size size;
    // The bytes cover all planes: kI420 needs 8 * 4 for luma and twice 4 * 2 for chroma, 48 in
    // all.
    int pitch, chromaPitch, bytes;
  } kCases[] = {{kGray8, {5, 3}, 8, 0, 24}, {kNv21, {6, 4}, 8, 8, 48},  {kNv16, {6, 4}, 8, 8, 64},
                {kI420, {6, 4}, 8, 4, 48},  {kI422H, {6, 4}, 8, 4, 64}, {kI444, {6, 4}, 8, 8, 96},
                {kYuyv, {6, 4}, 12, 0, 48}};
  Image image;
  for (const auto& [format, size, pitch, chromaPitch, bytes] : kCases) {
    ASSERT_EQ(AlignImageAlloc(nullptr, {5, 3}, format, image), kOk);
    EXPECT_EQ(sizeOf(image.record), size);
    EXPECT_EQ(image.record.i32Pitch[0], pitch);
    EXPECT_EQ(image.record.i32Pitch[1], chromaPitch);
    EXPECT_EQ(std::ssize(image.pixels), bytes);
    AlignImageFree(image);
  }
  TestMemory full(0);
  EXPECT_EQ(AlignImageAlloc(&full, {5, 3}, kNv12, image), kOutOfMemory);
  EXPECT_EQ(AlignImageAlloc(nullptr, {5, 3}, kRgb24, image), kUnsupported);
  EXPECT_EQ(AlignImageAlloc(nullptr, {5, 0}, kNv12, image), kInvalidArgument);
  EXPECT_EQ(AlignImageAlloc(nullptr, {5, 3}, kNv12, image, 4), kInvalidArgument);
}

TEST(AlignKernels, TreatTheEdgeEachInItsWay) {
  const auto ramp = drawPlane<u8>({5, 3}, [](int x, int y) { return 16 * x + 64 * y; });
  OwnedPlane<u8> half(nullptr, {3, 2});
  ASSERT_EQ(HalfDownChecked(ramp, half), kOk);
  // On a linear ramp a mean equals the value at its centre: 40 is (0 + 16 + 64 + 80) / 4, and 88
  // comes from columns 3 and 4.
  EXPECT_TRUE(samePlanes(half, planeFromRows<u8>({{40, 64, 88}, {104, 128, 152}})));
  HalfDownReplicate(ramp, half);
  // These values fit weights 1 2 1 around every second pixel with the edge repeated: the corner
  // gets 16 / 4 + 64 / 4 = 20.
  EXPECT_TRUE(samePlanes(half, planeFromRows<u8>({{20, 48, 76}, {116, 144, 172}})));
  EXPECT_EQ(HalfDownChecked(ramp, half.rows({0, 1})), kInvalidArgument);
  EXPECT_TRUE(samePlanes(QuarterDown(nullptr, ramp).plane(), planeFromRows<u8>({{60, 100}})));

  OwnedPlane<i16> dx(nullptr, ramp.size()), dy(nullptr, ramp.size());
  ScharrImage(ramp, dx, dy);
  // Inside, a difference of 32 times the weight sum 16 gives 512. At the last column both
  // neighbours mirror to the same pixel, hence 0.
  EXPECT_TRUE(samePlanes(dx.crop({3, 0, 5, 2}), planeFromRows<i16>({{512, 0}, {512, 0}})));
  EXPECT_TRUE(samePlanes(dy.crop({3, 0, 5, 2}), planeFromRows<i16>({{0, 0}, {2048, 2048}})));
}

TEST(AlignKernels, WriteSlopesOnlyAroundPointsAndClearTheirBorder) {
  const auto ramp = drawPlane<u8>({7, 4}, [](int x, int) { return x; });
  OwnedPlane<i16> dx(nullptr, ramp.size(), 9), dy(nullptr, ramp.size(), 9);
  const Point<float> points[] = {{1, 0}, {-50, 0}};
  ScharrAroundPoints(ramp, points, {3, 3}, 0.5f, dx, dy);
  // The 9 is the initial fill, so it marks what was not written. The slope is 2 * 16 = 32.
  EXPECT_TRUE(samePlanes(dx.rows({2, 4}),
                         planeFromRows<i16>({{9, 32, 32, 32, 9, 9, 9}, {9, 9, 9, 9, 9, 9, 9}})));
  ClearDerivativeBorder(dx, {2, 1});
  EXPECT_TRUE(samePlanes(dx.rows({2, 4}),
                         planeFromRows<i16>({{0, 0, 32, 32, 9, 0, 0}, {0, 0, 0, 0, 0, 0, 0}})));
}

TEST(AlignKernels, SumRows) {
  const u8 column[] = {1, 2, 255, 3, 5};
  u16 sum = 0;
  FiveRowSum({column, column + 1, column + 2, column + 3, column + 4}, &sum, 1);
  // Weights 1 4 6 4 1: 1 + 8 + 1530 + 12 + 5.
  EXPECT_EQ(sum, 1556);

  const SlopeSums first{1, 2, 3, 65535, 5}, second{10, 20, 30, 40, 50};
  SlopeSums sums = second;
  RowSumsAdd(&first, &sums, 1);
  // The fourth sum wraps at 65536: 65535 + 40 gives 39. Sliding adds 40 and takes off 65535, which
  // wraps back to 80, so the overflow does no harm.
  EXPECT_EQ(sums, (SlopeSums{11, 22, 33, 39, 55}));
  RowSumsSlide(&second, &first, &sums, 1);
  EXPECT_EQ(sums, (SlopeSums{20, 40, 60, 80, 100}));
}

static_assert(kSampleIndices[0] == 26847 && kSampleIndices[4999] == 15411);
static_assert(kRandomPositions[0] == 3350 && kRandomPositions[11] == 22169);

}  // namespace
}  // namespace lowlux::gloaming::align
