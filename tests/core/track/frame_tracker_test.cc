/*
 * Follows corner points between pictures of a synthetic scene whose motion is known exactly. Scene
 * draws a random field through a given model, a FrameTracker is built on the first picture, and
 * trackerTrackFrame returns a pair and a status for its points in the second; the first test feeds
 * the pairs to estimateMotionModel. Later tests cover size limits, lost points, the grid and
 * followPoint by itself.
 */
#include "core/track/frame_tracker.h"

#include "core/motion/motion_estimation.h"
#include "support/planes.h"
#include "support/test_memory.h"

namespace lowlux {
namespace {

using namespace test;

// Random blobs of three sizes, defined between the pixels too.
class Scene {
 public:
  OwnedPlane<u8> seenThrough(const MotionModel& model, Size size) const {
    return drawPlane<u8>(size, [&](int x, int y) {
      const Position v = model.map({double(x), double(y)});
      // Each term stays within 42 of zero, so the sum lies between 2.5 and 254.5 and fits u8.
      return 128.5 + blobs(v, 4.1) + blobs(v, 11.3) + blobs(v, 29);
    });
  }

 private:
  double blobs(Position v, double width) const {
    // The offset keeps positions just outside the picture positive, as int() rounds towards zero.
    // The widest picture, 1301 columns, reaches knot int(1400 / 4.1) + 1 = 342 of 360; a much
    // larger one would need more knots.
    const double x = (v.x + 100) / width;
    const double y = (v.y + 100) / width;
    const auto mix = [](double a, double b, double f) { return a + (b - a) * f * f * (3 - 2 * f); };
    const auto along = [&](int row) {
      return mix(knots_.at(int(x), row), knots_.at(int(x) + 1, row), x - int(x));
    };
    return mix(along(int(y)), along(int(y) + 1), y - int(y));
  }

  OwnedPlane<i8> knots_ = randomPlane<i8>({360, 210}, -42, 42);
};

TEST(FrameTracker, RegistersAMovedPictureToAnEighthOfAPixelThoughAThirdOfThePointsAreWrong) {
  constexpr Size kSize{500, 375};
  constexpr MotionModel kShake{{1.004, -0.012, 0.011, 0.997}, {9.3, -8.6}, {1e-5, -8e-6}};
  const Scene scene;
  TestMemory memory;
  // The tracker's picture shows at p what the unmoved one shows at kShake.map(p), so the pairs
  // follow kShake itself and not its inverse.
  const FrameTracker tracker(&memory, scene.seenThrough(kShake, kSize).view());
  ASSERT_GE(tracker.points().size(), 70u);

  std::vector<PointPair> pairs;
  for (const auto& point :
       tracker.trackerTrackFrame(&memory, scene.seenThrough({}, kSize).view())) {
    if (point.matchesWithin(44)) pairs.push_back(point.pair);
  }
  ASSERT_GE(pairs.size(), tracker.points().size() * 9 / 10);
  Random random;
  for (std::size_t i = 0; i < pairs.size(); i += 3) pairs[i].x1 += random.between(3, 20);

  const MotionModel model = estimateMotionModel(pairs, kSize).model;
  for (const Position corner : {Position{0, 0}, {500, 0}, {0, 375}, {500, 375}}) {
    EXPECT_NEAR(model.map(corner).x, kShake.map(corner).x, 0.125);
    EXPECT_NEAR(model.map(corner).y, kShake.map(corner).y, 0.125);
  }
}

// The widest blobs guide a point over 20 pixels only when they are seen from a fourth level.
TEST(FrameTracker, ReachesFurtherInPicturesAbove1280By720) {
  constexpr int kShift = 20;
  const auto picture = Scene().seenThrough({}, {1281 + kShift, 720});
  const auto shareFound = [&](int width) {
    // Cutting 20 columns off the left puts each point 20 columns further right in the frame.
    const FrameTracker tracker(nullptr, picture.crop({kShift, 0, kShift + width, 720}));
    const auto tracked = tracker.trackerTrackFrame(nullptr, picture.crop({0, 0, width, 720}));
    const auto found = std::ranges::count_if(tracked, [&](const TrackedPoint& point) {
      const auto [x0, y0, x1, y1] = point.pair;
      return std::abs(x1 - x0 - kShift) <= 0.125 && std::abs(y1 - y0) <= 0.125;
    });
    return static_cast<double>(found) / tracked.size();
  };
  EXPECT_LT(shareFound(1280), 0.5);
  EXPECT_GT(shareFound(1281), 0.9);
}

TEST(FrameTracker, FindsEveryPointInPlaceInTheSamePicture) {
  const auto picture = Scene().seenThrough({}, {91, 123});
  const auto tracked = FrameTracker(nullptr, picture).trackerTrackFrame(nullptr, picture);
  ASSERT_FALSE(tracked.empty());
  for (const auto& [pair, status] : tracked) {
    EXPECT_EQ(pair, (PointPair{pair.x0, pair.y0, pair.x0, pair.y0}));
    EXPECT_EQ(status, 0);
  }
}

TEST(FrameTracker, MatchesNothingInAnotherPictureAndLeavesLostPointsInPlace) {
  constexpr Size kSize{123, 91};
  const FrameTracker tracker(nullptr, Scene().seenThrough({}, kSize).view());
  int lost = 0;
  // A limit of 0 makes the other picture flat black, 255 makes it noise.
  for (const int brightest : {0, 255}) {
    const auto other = randomPlane<u8>(kSize, 0, brightest);
    for (const TrackedPoint& point : tracker.trackerTrackFrame(nullptr, other)) {
      EXPECT_FALSE(point.matchesWithin(44));
      if (point.status != TrackedPoint::kLost) continue;
      ++lost;
      EXPECT_TRUE(point.pair.x1 == point.pair.x0 && point.pair.y1 == point.pair.y0);
    }
  }
  // Without a lost point the check in the loop would never have run.
  EXPECT_GT(lost, 0);
}

TEST(FrameTracker, TurnsTheGridToThePicture) {
  const auto picture = Scene().seenThrough({}, {80, 200});
  const FrameTracker tracker(nullptr, picture, {.cols = 3, .rows = 1, .pointsPerCell = 1});
  ASSERT_EQ(tracker.points().size(), 3u);
  // The grid of three columns becomes three rows in this upright picture: rows 10 to 189 make
  // cells of 60.
  for (int i = 0; i < 3; ++i) EXPECT_EQ((tracker.points()[i].y - 10) / 60, i);
}

TEST(FrameTracker, FlatAndTinyPicturesHaveNoPoints) {
  // A border of 10 on each side leaves no row of the 20, so even noise gives no point there.
  for (const auto& picture : {flatPlane<u8>({64, 48}, 90), randomPlane<u8>({2, 1}, 0, 255),
                              randomPlane<u8>({90, 20}, 0, 255)}) {
    EXPECT_TRUE(FrameTracker(nullptr, picture).trackerTrackFrame(nullptr, picture).empty());
  }
}

TEST(PointFollower, LosesPointsAtTheBorderAndWithoutTexture) {
  const auto follows = [](const OwnedPlane<u8>& picture, int x, int y) {
    const AnchorLevel level{clonePlane(nullptr, picture), sobelGradients(nullptr, picture)};
    const Plane<const u8> frame = picture;
    return followPoint({&level, 1}, {&frame, 1}, x, y).has_value();
  };
  const auto noise = randomPlane<u8>({30, 30}, 0, 255);
  EXPECT_TRUE(follows(noise, 3, 3));
  EXPECT_TRUE(follows(noise, 26, 27));
  // The last column that works is one nearer the centre than the last row: 26 against 27 of 30.
  for (const auto& [x, y] : {std::pair{2, 9}, {9, 2}, {27, 9}, {9, 28}, {-40, 9}}) {
    EXPECT_FALSE(follows(noise, x, y)) << x << ", " << y;
  }
  // Vertical stripes change only along x, so nothing fixes a movement along y.
  EXPECT_FALSE(
      follows(drawPlane<u8>({30, 30}, [](int x, int) { return x / 3 % 2 * 200; }), 15, 15));
}

}  // namespace
}  // namespace lowlux
