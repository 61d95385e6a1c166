/*
 * Checks filled shapes pixel by pixel, then the shapes derived from facial landmarks and from a
 * coverage mask. Table cases draw on an empty mask seven pixels wide and compare it as text. The
 * landmark test works on one set of points and changes it between calls, so the order of its steps
 * matters.
 */
#include <functional>

#include "facemask/scenes.h"
#include "facemask/shapes/landmarks.h"
#include "facemask/shapes/outline.h"

namespace lowlux::facemask {
namespace {

TEST(MaskShapes, CoverThesePixels) {
  using M = MaskPlaneView;
  // The outer points give the width and the middle one the depth: here three pixels to each side
  // but only two down. `kRound` has two both ways.
  constexpr ThreePoints kFlat{{{0, 1}, {3, 3}, {6, 1}}};
  constexpr ThreePoints kRound{{{1, 1}, {3, 3}, {5, 1}}};
  const struct {
    const char* name;
    std::function<void(M)> draw;
    Art art;
  } cases[] = {
      {"disc",
       [](M m) {
         // The centre lies on the left edge, so half the disc is clipped. Two rows below it only
         // the centre column is within radius 2.
         MaskFillDisc(m, {{0, 1}, 2}, 9);
       },
       {"99.....", "999....", "99.....", "9......"}},
      {"ellipse",
       [&](M m) { MaskFillEllipse(m, kFlat, 9); },
       {".99999.", "9999999", ".99999.", ".99999."}},
      {"half ellipse",
       [&](M m) { MaskFillHalfEllipse(m, kFlat, 9); },
       {".......", ".......", ".99999.", "......."}},
      {"half disc",
       [&](M m) { MaskFillHalfDisc(m, kRound, 9); },
       {".......", ".......", "..999..", "......."}},
      {"graded half",
       [&](M m) { MaskFillHalfDiscGraded(m, kRound, 9); },
       {".......", ".......", "..565..", "......."}},
      {"graded disc",
       [](M m) {
         // The value falls from 8 at the peak to 0 over the radius of 3, so one column away it is
         // 5.33, cut to 5. The disc limits the area, but distance counts from the peak.
         MaskFillDiscGraded(m, {{3, 0}, 3}, {4, 0}, 8);
       },
       {"..25852"}},
      {"two peaks",
       [](M m) {
         // The lower of the two grades holds. Column 2 is on one peak but two away from the other
         // and gets 2, while column 3 is one away from both and gets 5.
         MaskFillDiscGraded2(m, {{3, 0}, 3}, {2, 0}, {4, 0}, 8);
       },
       {"..252.."}},
      {"polygon",
       [](M m) {
         // The box cuts the triangle off at column 5. Its lower edge is far below the mask, which
         // must be clipped as well.
         MaskFillPolygon(nullptr, m, {0, 0, 5, 9}, std::vector<MaskPoint>{{3, 0}, {6, 3}, {0, 3}},
                         9);
       },
       {".......", "..99...", ".9999..", "99999.."}},
      {"parabola",
       [](M m) {
         MaskOutlineParabola({0, -1, 6, 4}, m);
       },
       {".#####.", ".#####.", "..###..", "..###.."}},
  };
  for (const auto& [name, draw, art] : cases) {
    auto mask = maskOf(Art(art.size(), "......."));
    draw(mask);
    EXPECT_EQ(artOf(mask), art) << name;
  }
}

TEST(MaskShapes, FollowLandmarksAndCoverage) {
  const std::vector<MaskPoint> full = Portrait().landmarks(kFullSet);
  Landmarks16 points = FaceMaskLandmarks16(std::span(full).first<kFullSet>(), Portrait::kSize);
  // The mouth corners lie in row 94. The rest is 2560 / 21 = 121 in whole numbers, so the centre
  // is at 215, below the image.
  EXPECT_EQ(FaceMaskChinDisc(points).centre, (MaskPoint{80, 94 + 128 * 20 / 21}));
  ThreePoints oval;
  ASSERT_EQ(FaceMaskEllipsePoints(points, 0.2f, 0.2f, oval), FaceMaskOk);
  EXPECT_EQ(oval, (ThreePoints{{{106, 78}, {80, 116}, {53, 78}}}));
  // With both side points in one place the ellipse has no width, which must be reported as an
  // error.
  points[12] = points[13];
  EXPECT_EQ(FaceMaskEllipsePoints(points, 0, 0, oval), FaceMaskErrBadValue);

  auto mask = maskOf({50, 50}, {});
  // The returned box may reach past the mask: 55 is below its 50 rows.
  EXPECT_EQ(MaskOutlineFromCoverage(maskOf({60, 60}, {{0, 20, 60, 60}}).view(), {5, 1}, mask),
            (Rect{19, 22, 50, 55}));
}

}  // namespace
}  // namespace lowlux::facemask
