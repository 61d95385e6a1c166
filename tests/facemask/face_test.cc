/*
 * Checks the steps that turn one face into a mask, each on its own: placing the region, reading
 * the angle from landmarks, drawing a first shape, cleaning up loose pieces, trimming, and editing
 * with landmarks or another mask. The inputs are mostly plain rectangles, so the expected boxes
 * and counts follow from simple sums. Angles run counter-clockwise in a picture whose y grows
 * downwards, and many checks are about the chin or neck changing sides with them. Rectangles that
 * fill a mask leave out their right and bottom edge, whereas the boxes reported back include it.
 */
#include "facemask/face/builder.h"
#include "facemask/face/clean_up.h"
#include "facemask/face/editing.h"
#include "facemask/face/face_list.h"
#include "facemask/face/face_region.h"
#include "facemask/face/synthesis.h"
#include "facemask/face/trimming.h"
#include "facemask/scenes.h"

namespace lowlux::facemask {
namespace {

TEST(FaceGeometry, RegionsLeaveRoomForHairAndNeck) {
  // The face is 100 x 120. Upright, it gains a quarter of its width on both sides, 25, then 0.6 of
  // its height above, 72, and its whole height below, which the picture cuts off at 329. At 90
  // degrees the same shares go to the other axis: 60 on the left for the hair, 100 on the right
  // for the neck. 10 degrees still counts as upright, while 45 has margins of its own.
  const std::pair<int, Rect> cases[] = {{10, {75, 28, 225, 329}},
                                        {90, {40, 70, 300, 250}},
                                        {180, {75, 0, 225, 292}},
                                        {270, {0, 70, 260, 250}},
                                        {45, {67, 67, 300, 320}}};
  for (const auto& [angle, region] : cases) {
    EXPECT_EQ(FaceMaskRegionFromRect({100, 100, 200, 220}, angle, {1000, 330}, 15), region)
        << angle;
  }
  EXPECT_EQ(FaceMaskScaleForFace({0, 0, 200, 200}, 130, 0, 0, 1), 2);
  EXPECT_EQ(FaceMaskScaleForFace({0, 0, 200, 200}, 30, 0, 0, 1), 1);
  EXPECT_EQ(FaceMaskScaleForFace({0, 0, 1000, 1000}, 90, 0, 0, 1), 2);
  Rect inCrop;
  // The corner of the crop is taken off, then the scale divides: 15 becomes (15 - 10) / 2 = 2 and
  // 29 becomes 9, both rounded down. The left and right sides fall outside the crop and are held
  // to 0 and 20.
  EXPECT_EQ(FaceMaskRectToCrop({0, 15, 99, 29}, {20, 20}, {10, 10}, 2, inCrop), FaceMaskOk);
  EXPECT_EQ(inCrop, (Rect{0, 2, 20, 9}));
}

TEST(FaceGeometry, LandmarksTellTheAngle) {
  // The angle is that of the line from the first point to the second. For {10, 20} it leans by
  // 36.87 degrees, which counts as 36: 180 - 36 = 144, and likewise 360 - 36 = 324 for {90, 80}.
  const std::pair<MaskPoint, int> cases[] = {
      {{90, 50}, 0}, {{50, 10}, 90}, {{10, 50}, 180}, {{10, 20}, 144}, {{90, 80}, 324}};
  for (const auto& [eye, angle] : cases) {
    // The two points left out are zero; the angle does not depend on them here.
    const std::array<MaskPoint, 4> points{{{50, 50}, eye}};
    FaceListCopy list;
    ASSERT_EQ(
        FaceMaskFaceListCopy(
            nullptr,
            {std::array{FaceRect{-5, 5, 200, 60}}, {}, std::array{FaceMaskLandmarkSet(points)}},
            list),
        FaceMaskOk);
    FaceMaskFaceListNormalise(list, {100, 100});
    EXPECT_EQ(list.faces[0].rect, (Rect{0, 5, 99, 60}));
    EXPECT_EQ(list.faces[0].angle, angle);
  }
}

TEST(FaceSynthesis, DrawsAShieldTowardsTheChinAndKeepsFlatSkin) {
  const auto flat = drawImage(MaskFormat::kPacked422, {60, 60}, [](MaskPoint) { return kSkin; });
  const OwnedMaskImage planar(nullptr, MaskFormat::kVu420, flat.size);
  auto mask = maskOf(flat.size, {});
  // The angles sit at the turns between quarters: 134 still puts the chin on the right, 135
  // already at the top. The shape reaches 17 pixels from the centre at 30 towards the chin and
  // about 10 to the other sides.
  const std::pair<int, Rect> cases[] = {{316, {20, 20, 39, 47}},
                                        {134, {20, 20, 47, 39}},
                                        {135, {20, 13, 39, 39}},
                                        {225, {13, 20, 39, 39}}};
  for (const auto& [angle, box] : cases) {
    FaceMaskSynthesize(planar, {{10, 10, 50, 50}, angle}, mask);
    EXPECT_EQ(MaskRasterBoundingBox(mask), box) << angle;
    FaceMaskSynthesize(flat, {{10, 10, 50, 50}, angle}, mask);
    EXPECT_EQ(mask.at(30, 30), kFace);
  }
}

TEST(FaceBuilder, TakesBgrToo) {
  const Portrait portrait;
  const OwnedMaskImage bgr(nullptr, MaskFormat::kBgr, Portrait::kSize);
  MaskImageConvert(portrait.image(MaskFormat::kYuv444), bgr);
  auto mask = maskOf(bgr.size, {});
  // Goes straight to the builder with a box and no handle. The mask must already have the size of
  // the picture.
  ASSERT_EQ(FaceMaskBuildForFace(nullptr, bgr, {portrait.box()}, mask, false), FaceMaskOk);
  EXPECT_GT(portrait.overlap(mask), 0.8);
}

TEST(FaceCleanUp, KeepsWhatHangsOnTheNeckSide) {
  const Rect face{20, 20, 60, 60};
  // No piece touches another, or they would count as one. In order: far above the face, one row
  // above it, the face, one row below it, and 6 columns to its right.
  const std::vector<Rect> pieces{
      {36, 5, 44, 9}, {36, 14, 44, 19}, face, {36, 61, 44, 66}, {66, 30, 72, 40}};
  const struct {
    KeepMode mode;
    int angle;
    std::string kept;
  } cases[] = {{KeepMode::kMainPiece, 0, "..#.."},
               {KeepMode::kWithNeck, 0, "..##."},
               {KeepMode::kWithNeck, 180, ".##.."},
               {KeepMode::kWithNeighbours, 0, ".###."}};
  for (const auto& [mode, angle, kept] : cases) {
    auto mask = maskOf({80, 80}, pieces);
    MaskKeepFaceComponents(nullptr, mask, mode, FaceKind::kRectangle, {face, angle});
    std::string found;
    // One character for each piece, in the order of the list. The centre is enough, since a piece
    // stays or goes as a whole.
    for (const Rect& piece : pieces) found += at(mask, centreOf(piece)) ? '#' : '.';
    EXPECT_EQ(found, kept);
  }
}

TEST(FaceTrimming, DropsPiecesAboveAndBeside) {
  const Rect face{20, 20, 60, 60};
  // The pieces have 24, 180 and 100 pixels: one above the face, one inside it and one reaching out
  // at the side.
  auto mask = maskOf({80, 80}, {{36, 1, 44, 4}, {35, 32, 45, 50}, {66, 30, 76, 40}});
  auto out = maskOf(mask.size(), {});
  EXPECT_EQ(MaskTrimTopStrips(mask, face, out), FaceMaskOk);
  // Of the 3 rows of 8 above the face one is left.
  EXPECT_EQ(countOf(out), 180 + 100 + 8);
  EXPECT_EQ(MaskPruneComponents(nullptr, mask, mask, face, {0, 80}, out), FaceMaskOk);
  EXPECT_EQ(countOf(out), 180);
  Range columns;
  EXPECT_EQ(MaskKeepFaceColumns(nullptr, mask, face, out, columns), FaceMaskOk);
  EXPECT_EQ(countOf(out), 180);
  // The piece fills columns 35 to 44; the end of this range is included.
  EXPECT_EQ(columns, (Range{35, 44}));
}

TEST(FaceEditing, DrawsFromLandmarksInsideTheMask) {
  const auto colours = drawColours({90, 100}, [](MaskPoint) { return kSkin; });
  auto mask = maskOf(colours.size(), {});
  std::vector<MaskPoint> points = Portrait().landmarks(kFullSet);
  const Landmarks16 few = FaceMaskLandmarks16(std::span(points).first<kFullSet>(), Portrait::kSize);
  Rect box;
  EXPECT_EQ(MaskAddLandmarkBandAndCap(colours, mask, {0, 0, 90, 50}, few, box),
            FaceMaskErrBadValue);
  // The right edge is included, so 89 is the last column a picture 90 wide allows, and 90 was
  // refused above.
  EXPECT_EQ(MaskAddLandmarkBandAndCap(colours, mask, {0, 0, 89, 50}, few, box), FaceMaskOk);
  // The reported box is not cut to the picture, whereas the pixels in the mask end at 89 and 99.
  EXPECT_EQ(box, (Rect{59, 76, 102, 110}));
  EXPECT_EQ(MaskRasterBoundingBox(mask), (Rect{59, 76, 89, 99}));
  MaskAddContourRegion(nullptr, colours, mask, std::span(points).first<kContourPoints>(), box);
  EXPECT_EQ(box, (Rect{58, 79, 102, 110}));
  // Column 58 lies outside the box of the band drawn before, so this pixel can only come from the
  // contour.
  EXPECT_EQ(mask.at(58, 79), kFace);
  EXPECT_EQ(mask.at(58, 99), 0);
}

TEST(FaceEditing, BorrowsFromAnotherMask) {
  const auto whole = maskOf({40, 40}, {{5, 5, 35, 35}});
  auto holed = clonePlane(nullptr, whole);
  fillPlane(holed.crop({16, 16, 24, 24}), 0);
  // The hole has 8 x 8 pixels in rows 16 to 23, and row 20 cuts it into halves of 32. What is
  // borrowed comes back in a mask of its own, marked as undecided.
  const MaskRaster<> added = MaskTransferTemplate(nullptr, {0, 0, 0, 20}, whole, holed);
  EXPECT_EQ(countOf(added), 32);
  EXPECT_EQ(countOf(added, kUndecided), 32);
  MaskFillFromReference(nullptr, whole, holed);
  EXPECT_EQ(countOf(holed), 900);
  const auto image =
      drawImage(MaskFormat::kBgr, {40, 40}, [](MaskPoint p) { return p.x < 30 ? kSkin : kWall; });
  EXPECT_EQ(MaskPruneByColorStats(nullptr, image, whole, holed), FaceMaskOk);
  // The square covered 5 to 34 both ways. It loses 2 pixels at the left, top and bottom; on the
  // right it ends at 29, the last column of skin.
  EXPECT_EQ(MaskRasterBoundingBox(holed), (Rect{7, 7, 29, 32}));
}

}  // namespace
}  // namespace lowlux::facemask
