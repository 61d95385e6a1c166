/*
 * Checks how corners are found, thinned out and followed into a second picture. The corner and
 * window tests compare the fast code with plain versions written out here, on random images, and
 * demand equal results. The selection, Harris and threshold tests use inputs small enough to
 * calculate by hand. The tracker gets two photographs with a known shift: the reference is
 * prepared first, and its levels are then used to follow the points into the frame.
 */
#include "gloaming/align/moved_scene.h"
#include "gloaming/align/points/detector.h"
#include "gloaming/align/points/fast_corners.h"
#include "gloaming/align/points/selection.h"
#include "gloaming/align/tracking/lucas_kanade.h"

namespace lowlux::gloaming::align {
namespace {

using namespace test;

std::vector<Keypoint> listOf(const Keypoints& points) { return {points.begin(), points.end()}; }

// Finds the arc of nine neighbouring circle points whose weakest difference from the centre is
// largest, trying brighter and darker arcs in turn. One less than that is the highest threshold
// the pixel still exceeds: with 100 in the centre and 120 all around, the score is 19. Pixels
// without a corner, or less than 3 from the border, get -1.
int plainScore(ConstPlane<u8> image, int x, int y) {
  if (!Rect::at({x - 3, y - 3}, {7, 7}).liesIn(image.size())) return -1;
  // Sixteen steps around a circle of radius 3. Reading four entries further on gives the cosine,
  // and the remainder lets an arc run past the end.
  constexpr int kSine[] = {0, 1, 2, 3, 3, 3, 2, 1, 0, -1, -2, -3, -3, -3, -2, -1};
  int best = 0;
  for (const int sign : {1, -1}) {
    for (int start = 0; start < 16; ++start) {
      int least = 255;
      for (int k = start; k < start + 9; ++k) {
        const int around = image.at(x + kSine[k % 16], y + kSine[(k + 4) % 16]);
        least = std::min(least, sign * (around - image.at(x, y)));
      }
      best = std::max(best, least);
    }
  }
  return best - 1;
}

TEST(FastCorners, MatchThePlainTest) {
  const auto image = randomPlane<u8>({83, 29}, 0, 255);
  std::vector<Keypoint> all, peaks;
  for (int y = 0; y < image.height; ++y) {
    for (int x = 0; x < image.width; ++x) {
      const int score = plainScore(image, x, y);
      if (score < 20) continue;
      EXPECT_EQ(FastScore(image, x, y), score);
      all.push_back({x, y, 0});
      // The pixel counts itself, so 1 means that no neighbour reaches its score. Two equal
      // neighbours rule each other out.
      int rivals = 0;
      for (int k = 0; k < 9; ++k)
        rivals += plainScore(image, x + k % 3 - 1, y + k / 3 - 1) >= score;
      if (rivals == 1) peaks.push_back({x, y, float(score)});
    }
  }
  EXPECT_EQ(listOf(DetectFast(20, false, image)), all);
  EXPECT_EQ(listOf(DetectFast(20, true, image)), peaks);
  // No difference between 8-bit values exceeds 300, and six rows cannot hold the circle, which
  // needs seven.
  EXPECT_TRUE(DetectFast(300, true, image).empty());
  EXPECT_TRUE(DetectFast(0, true, image.rows({0, 6})).empty());
}

TEST(Selection, ThinsAListOut) {
  const Keypoints given{{10, 5, 9}, {20, 5, 5}, {40, 6, 7}, {50, 6, 7}, {56, 13, 8}};
  // The points at 40 and 50 tie with a response of 7. Keeping the best three takes the earlier of
  // them, while the variant with true keeps both and the order of the list. A window of 15 reaches
  // 7 pixels to each side, just enough for (56, 13) to remove (50, 6). One of 31 reaches 15, so
  // (20, 5) falls to (10, 5), but 40 is 16 away from 56 and stays.
  const struct {
    std::function<void(Keypoints&)> thin;
    std::vector<int> columns;
  } kCases[] = {
      {[](auto& k) { RetainBest(k, 3); }, {10, 56, 40}},
      {[](auto& k) { RetainBest(k, 3, true); }, {10, 40, 50, 56}},
      {[](auto& k) { SuppressNonMaxima(k, 15); }, {10, 20, 40, 56}},
      {[](auto& k) { SuppressNonMaxima(k, 31); }, {10, 40, 56}},
      {[](auto& k) {
         // Both limits belong to the part kept: x = 50 is 56 - 6, and y = 6 is the border itself.
         FilterByBorder(k, {56, 40}, 6);
       },
       {40, 50}},
      {[](auto& k) {
         // A height of 12 is used up by the two borders, so nothing stays, not even the points at
         // y = 6.
         FilterByBorder(k, {60, 12}, 6);
       },
       {}},
  };
  for (const auto& row : kCases) {
    Keypoints points = given;
    row.thin(points);
    std::vector<int> columns;
    for (const Keypoint& point : points) columns.push_back(point.x);
    EXPECT_EQ(columns, row.columns) << &row - kCases;
  }
}

TEST(Selection, HarrisTellsACornerFromAnEdge) {
  const auto image =
      drawPlane<u8>({40, 40}, [](int x, int y) { return x > 10 && y > 10 ? 255 : 0; });
  Keypoints points{{11, 11}, {11, 30}};
  HarrisResponses(image, points);
  EXPECT_GT(points[0].response, 0);
  // On the upright edge two of seven columns have a gradient, and it points along x. The mean
  // squares are 2/7 and 0, so the determinant vanishes and -0.04 * (2/7)^2 is left.
  EXPECT_FLOAT_EQ(points[1].response, -0.04f * 4 / 49);
}

TEST(Detector, LowersItsThresholdInTheDark) {
  // The dark columns have the value 29 and the others 30. Their shares of 45, 64 and 73 % of the
  // width lead to the three thresholds.
  for (const auto& [darkColumns, threshold] : {std::pair(40, 20), {56, 10}, {64, 5}}) {
    const auto image =
        drawPlane<u8>({88, 20}, [n = darkColumns](int x, int) { return 29 + (x >= n); });
    EXPECT_EQ(ChooseFastThreshold(image), threshold);
  }
}

TEST(Detector, CoversTheWeakHalfOfAPictureToo) {
  Random random;
  const auto image = drawPlane<u8>(
      {320, 240}, [&](int x, int) { return 40 + random.between(0, x < 160 ? 200 : 120); });
  const Keypoints points = DetectReferenceCorners({}, image, Selection::kSpread).keypoints;
  EXPECT_GT(std::ranges::count_if(points, [](Keypoint point) { return point.x > 170; }), 30);

  const Detection filled =
      DetectReferenceCorners({}, flatPlane<u8>({320, 240}, 90).view(), Selection::kCounted);
  // A flat picture has no corners, so the count is made up with filled-in points, and the flag
  // tells the caller so.
  EXPECT_TRUE(filled.tooFew);
  EXPECT_EQ(filled.keypoints.size(), 9 * 27);
}

TEST(TrackingWindow, InterpolatesExactly) {
  auto image = randomPlane<u8>({30, 30}, 0, 1);
  mapSamples(
      image, [](u8 bit) { return 255 * bit; }, image.view());
  const WindowLayout layout{{21, 21}};
  WindowSampler sampler(image, layout);
  std::vector<i16> samples(layout.length());
  Random random;
  for (int trial = 0; trial < 50; ++trial) {
    // Even trials keep y below 0.001, almost on a whole row, and odd ones let it reach 1.001, so
    // that very uneven weights are met as well.
    const Point<float> corner{float(random.real(0, 3)), float(random.real(0, 1e-3 + trial % 2))};
    const WindowPlace place = placeWindow(corner, layout.size, image.size()).value();
    sampler.sample(place, samples.data());
    // Adding 256, half of 512, before the shift by 9 rounds to the nearest value. Samples of 0 and
    // 255 alone drive the sums to their extremes.
    const auto expected = drawPlane<i16>(layout.size, [&](int x, int y) {
      const u8* const p = &image.at(place.origin.x + x, place.origin.y + y);
      return (p[0] * place.topLeft + p[1] * place.topRight + p[image.pitch] * place.bottomLeft +
              p[image.pitch + 1] * place.bottomRight + 256) >>
             9;
    });
    ASSERT_TRUE(samePlanes(Plane<i16>(samples.data(), 21, 21, layout.pitch()), expected));
  }
}

TEST(LucasKanade, FollowsTextureAndLosesTheRest) {
  for (const Size size : {Size{200, 180}, Size{42, 100}}) {  // four levels, and one
    const auto reference = photographShifted(size);
    const auto frame = photographShifted(size, {1.25, -2.5});
    // The first point lies on texture and must move with the frame, to (21.25, 47.5). The others
    // lie to the left of the picture or below it and must come back as not found, without harm to
    // the first.
    const Point<float> points[] = {{20, 50}, {-11, 50}, {-12, 50}, {20, 500}};
    const LkSettings settings{.reportsEigenvalues = true};
    const auto imagesOf = [](ConstPlane<u8> image) { return LkImages{AlignMatrixWrap(image)}; };
    const auto prepared = LkPrepareReference(nullptr, imagesOf(reference), points, settings);
    EXPECT_EQ(prepared.levels.size(), size.width > 42 ? 4u : 1u);
    CowArray<TrackedPoint> tracked;
    ASSERT_EQ(LkTrackPyramid(nullptr, imagesOf(frame), prepared, settings, tracked), kOk);
    EXPECT_NEAR(tracked[0].position.x, 21.25, 0.05);
    EXPECT_NEAR(tracked[0].position.y, 47.5, 0.05);
    // With reportsEigenvalues set, the error field is compared with the least eigenvalue, so here
    // a larger value is the better one.
    EXPECT_GT(tracked[0].error, settings.minEigenvalue);
    for (int i = 0; i < 4; ++i) EXPECT_EQ(tracked[i].found, i == 0);
    EXPECT_EQ(LkTrackPyramid(nullptr, imagesOf(frame), {}, settings, tracked), kInvalidArgument);
  }
}

}  // namespace
}  // namespace lowlux::gloaming::align
