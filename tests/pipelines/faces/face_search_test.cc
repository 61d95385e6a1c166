/*
 * Checks the two conversions that produce small semi-planar images: thumbnailOf picks samples from
 * a full frame and keeps its format, while workImageToSemiPlanar joins separate work planes into
 * NV12. The planes hold values that reveal which source samples were taken or averaged.
 */
#include "pipelines/faces/face_search.h"

#include <gtest/gtest.h>

#include "support/planes.h"

namespace lowlux {
namespace {

using test::planeFromRows;
using test::samePlanes;

TEST(FaceSearch, ThumbnailKeepsChromaPairsWhole) {
  Image frame = *wicken::imageCreate(nullptr, {32, 40}, kNv21);
  // Each value tells its source: luma (8, 8) holds 40. The largest, 4 * 39 + 31 = 187, still fits
  // a byte.
  const auto position = [](int x, int y) { return 4 * y + x; };
  copyPlane(test::drawPlane<u8>({32, 40}, position).view(), lumaOf(frame.record));
  copyPlane(test::drawPlane<u8>({32, 20}, position).view(), chromaOf(frame.record));

  const Image thumbnail = thumbnailOf(nullptr, frame.record);
  EXPECT_EQ(thumbnail.record.u32Format, kNv21);
  EXPECT_TRUE(samePlanes(lumaOf(thumbnail.record),
                         test::drawPlane<u8>({4, 4}, [](int x, int y) { return 32 * y + 8 * x; })));
  // Chroma steps by eight pairs, which is 16 bytes, and takes both bytes of a pair: 0 and 1, then
  // 16 and 17. Stepping by single bytes would mix the two channels.
  EXPECT_TRUE(samePlanes(chromaOf(thumbnail.record),
                         planeFromRows<u8>({{0, 1, 16, 17}, {32, 33, 48, 49}})));
}

TEST(FaceSearch, WorkImageLosesItsOddRowAndHasUFirst) {
  const ReducedFrame work{.lumaQ4{},
                          .luma = planeFromRows<u8>({{1, 2}, {3, 4}, {5, 6}}),
                          .u = planeFromRows<u8>({{10, 11}, {10, 11}, {99, 99}}),
                          .v = planeFromRows<u8>({{200, 200}, {200, 201}, {99, 99}})};
  const Image image = workImageToSemiPlanar(nullptr, work);
  EXPECT_EQ(image.record.u32Format, kNv12);
  EXPECT_TRUE(samePlanes(lumaOf(image.record), planeFromRows<u8>({{1, 2}, {3, 4}})));
  // The four upper samples are averaged and rounded: 10.5 becomes 11 and 200.25 becomes 200. The
  // 99s belong to the dropped row and must not count.
  EXPECT_TRUE(samePlanes(chromaOf(image.record), planeFromRows<u8>({{11, 200}})));
}

}  // namespace
}  // namespace lowlux
