// The arithmetic between the networks: anchors, suppression, roll, reports.
#include <gmock/gmock.h>

#include "facedetect/detection.h"
#include "facedetect/suppression.h"
#include "facedetect/tracking.h"
#include "marker_nets.h"

namespace lowlux::facedetect {
namespace {

TEST(Anchors, RunThroughLevelsCellsAndSizes) {
  const Buffer<Anchor> anchors = makeAnchors(nullptr, FaceDetectorNetConfig({}).levels);
  ASSERT_EQ(anchors.size(), 3344u);
  // Two sizes share each cell of this level. The first cell is centred on 4, 4 and its size of 16
  // reaches from -4 to 12; the second cell, 8 further right, has its size of 24 at index 3.
  EXPECT_EQ(anchors[0].box, (FaceBox{-4, -4, 12, 12}));
  EXPECT_EQ(anchors[3].box, (FaceBox{0, -8, 24, 16}));
  EXPECT_EQ(anchors[3343].box, (FaceBox{96, 96, 352, 352}));
  // Offsets are scaled by 0.1 for the centre and 0.2 for the size. The centre moves by 10 * 0.1 *
  // 16 = 16 to 20 and by -5 * 0.1 * 16 = -8 to -4; the width becomes 16 * exp(ln 2) = 32 and the
  // height stays 16.
  EXPECT_EQ(decodedBox(anchors[0], {10, -5, std::log(2.0f) / 0.2f, 0}), (FaceBox{4, -12, 36, 4}));
}

TEST(Anchors, AddMaximumSizesAndAspectRatios) {
  const float least[] = {4}, most[] = {16}, ratios[] = {1, 4}, variance[] = {0.5f};
  // A single cell of 20 by 40, so every anchor is centred on 10, 20.
  const AnchorLevel level[] = {{{1, 1}, {20, 40}, least, variance, most, ratios}};
  const Buffer<Anchor> anchors = makeAnchors(nullptr, level);
  // The least size, the mean with the greatest size, and the ratio of 4. A ratio of 1 would repeat
  // the first and adds nothing.
  ASSERT_EQ(anchors.size(), 3u);
  // The side is the geometric mean, sqrt(4 * 16) = 8.
  EXPECT_EQ(anchors[1].box, (FaceBox{6, 16, 14, 24}));
  // The ratio keeps the area of the least size: 4 * sqrt(4) = 8 wide and 4 / sqrt(4) = 2 high.
  EXPECT_EQ(anchors[2].box, (FaceBox{6, 19, 14, 21}));
  EXPECT_THAT(anchors[2].variances, testing::Each(0.5f));
}

TEST(FaceDetectorNet, ProposesEveryConfiguredClassThatIsLikelyEnough) {
  // The weights are zero, so the biases alone decide and the input need not be filled. Scores of
  // 0, 0 and ln 6 become 1/8, 1/8 and 6/8.
  const vynet::Model model = test::modelOf(R"(input x channels=1 height=1 width=1
                                              conv scores x outputs=3
                                              conv offsets x outputs=4
                                              output scores
                                              output offsets)",
                                           {0, 0, 0, 0, 0, std::log(6.0f), 0, 0, 0, 0, 0, 0, 0, 0});
  const float size[] = {4}, variance[] = {1};
  const AnchorLevel level[] = {{{1, 1}, {4, 4}, size, variance}};
  DetectorConfig config = FaceDetectorNetConfig({model.image, model.weights});
  config.net.crop.colourMode = ColourMode::kGrey;
  config.levels = level;
  config.classes = 3;
  config.scoreThreshold = 0.1f;  // both fire, and the likelier hides the other
  FaceDetectorNet net;
  ASSERT_EQ(FaceDetectorNetCreate(nullptr, config, net), kOk);
  ASSERT_EQ(FaceDetectorNetRun(net), kOk);
  ASSERT_EQ(net.candidates.size(), 1);
  // The first class stands for no face. The other two propose the same box, and the third, with
  // 0.75 against 0.125, is left.
  EXPECT_EQ(net.candidates.begin()->chin, Chin::kRight);
  EXPECT_FLOAT_EQ(net.candidates.begin()->score, 0.75f);

  config.classes = 2;  // one score too many for the anchor
  FaceDetectorNet other;
  EXPECT_EQ(FaceDetectorNetCreate(nullptr, config, other), kInvalidArgument);
}

TEST(FaceLandmarkNet, GivesAsManyPointsAsTheModelHas) {
  // Four zero weights, then the biases 1 to 4: the net gives two points, whatever its input.
  const vynet::Model model = test::modelOf(R"(input x channels=1 height=1 width=1
                                              dense x x outputs=4
                                              output x)",
                                           {0, 0, 0, 0, 1, 2, 3, 4});
  FaceNetConfig config = FaceLandmarkNetConfig({model.image, model.weights});
  config.crop.colourMode = ColourMode::kGrey;
  FaceLandmarkNet net;
  ASSERT_EQ(FaceLandmarkNetCreate(nullptr, config, net), kOk);
  ASSERT_EQ(FaceLandmarkNetRun(net), kOk);
  ASSERT_EQ(net.points.size(), 2u);
  EXPECT_EQ(net.points[1], (Point<float>{3, 4}));
}

// The overlap is the shared area over the smaller box, and a face goes only when it is above the
// limit. The small box inside the large one shares 4 of its own 4 and counts as 1; the two that
// share 50 of 100 both stay. Of equal keys the later face is taken first. In the chain the middle
// face is removed by the first, so it can no longer remove the third.
TEST(FaceNms, KeepsTheFirstOfWhatOverlaps) {
  const FaceBox a{0, 0, 10, 10}, within{1, 1, 3, 3}, half{5, 0, 15, 10}, far{50, 0, 60, 10};
  // The same box as in the case of exactly a half, but from the other source, and there a half is
  // enough to remove it.
  const FaceRecord second{.box = half, .firstSource = false, .secondSource = true};
  const struct {
    const char* name;
    std::vector<FaceRecord> faces;
    SortKey key;
    std::vector<int> kept;
  } cases[] = {
      {"by score", {{a, 0.5f}, {within, 0.9f}, {far, 0.7f}}, SortKey::kScore, {1, 2}},
      {"by area", {{within, 0.9f}, {a, 0.5f}}, SortKey::kArea, {1}},
      {"equal keys", {{a, 1}, {far, 1}, {a, 1}}, SortKey::kScore, {2, 1}},
      {"exactly a half", {{a}, {half}}, SortKey::kNone, {0, 1}},
      {"no chain", {{a}, {{4, 0, 14, 10}}, {{8, 0, 18, 10}}}, SortKey::kNone, {0, 2}},
      {"no area", {{{2, 2, 2, 8}}, {a}, {{8, 8, 2, 2}}}, SortKey::kNone, {0, 1, 2}},
      {"removed", {{a, 1, std::nullopt}, {a}}, SortKey::kNone, {1}},
      {"two sources", {{a}, second}, SortKey::kNone, {0}},
      {"no source", {{a}, {.box = a, .firstSource = false}}, SortKey::kNone, {0, 1}},
  };
  for (const auto& [name, faces, key, kept] : cases) {
    FaceList list(nullptr, faces.size());
    for (FaceRecord face : faces) {
      // The place in the input serves as the id, so `kept` shows both which faces stay and in what
      // order.
      face.trackId = list.size();
      list.append(face);
    }
    FaceNms(list, key, 0.5f);
    std::vector<int> ids;
    for (const FaceRecord& face : list) ids.push_back(face.trackId);
    EXPECT_EQ(ids, kept) << name;
  }
}

TEST(FaceRoll, FollowsTheLineFromEyesToMouth) {
  using enum Chin;
  const struct {
    Point<float> down;
    float roll;
    Chin chin;
  } cases[] = {{{0, 24}, 0, kDown},        {{9, 9}, 45, kDown},       {{24, 0}, 90, kRight},
               {{9, -9}, 135, kUp},        {{0, -24}, 180, kUp},      {{-9, -9}, 225, kUp},
               {{-24, 0}, 270, kLeft},     {{-9, 9}, 315, kDown},     {{0, 0}, 0, kDown},
               {{4, -3}, 126.87f, kRight}, {{-4, -3}, 233.13f, kLeft}};
  for (const auto& [down, roll, chin] : cases) {
    const Point<float> aside{3, 1};
    FaceRecord face;
    // The eyes lie evenly about the origin and the mouth corners evenly about `down`, so the line
    // between their middles is `down` itself. The far nose must not matter.
    FaceRollFromLandmarks({aside, aside * -1, {99, 99}, down + aside, down - aside}, 32, face);
    EXPECT_NEAR(face.roll, roll, 0.01);
    // On the diagonals, 45, 135, 225 and 315 degrees, the chin counts as down or up, not as left
    // or right.
    EXPECT_EQ(face.chin, chin) << roll;
  }
}

TEST(FaceBoxesUnrotate, UndoesQuarterTurns) {
  // Mirrored edges count from the last pixel, not from the size. Code 1 turns left 1 and right 4
  // into bottom 99 - 1 = 98 and top 99 - 4 = 95; code 3 turns bottom 8 into left 49 - 8 = 41.
  const FaceBox byCode[] = {{1, 2, 4, 8}, {2, 95, 8, 98}, {95, 41, 98, 47}, {41, 1, 47, 4}};
  for (int code = 0; code < 4; ++code) {
    FaceRecord face{byCode[0]};
    FaceBoxesUnrotate({&face, 1}, {100, 50}, CropRotation{code});
    EXPECT_EQ(face.box, byCode[code]);
    EXPECT_EQ(face.chin, Chin{code});
  }
}

TEST(FaceTrackBestMatch, ComparesSquaresAndPrefersTheEarlierTrack) {
  const FaceRecord face{{0, 0, 10, 10}}, narrow{{4, 0, 6, 10}}, far{{50, 0, 60, 10}};
  // Offered as ever longer prefixes. A track without a chin is passed over, and the first live one
  // is taken even at no overlap. The narrow one, squared about its centre, covers the face fully,
  // so the equal track after it does not replace it.
  const FaceRecord tracks[] = {{face.box, 1, std::nullopt}, far, narrow, face};
  const TrackMatch byCount[] = {{-1, 0}, {-1, 0}, {1, 0}, {2, 1}, {2, 1}};
  for (std::size_t count = 0; count < std::size(byCount); ++count) {
    const TrackMatch match = FaceTrackBestMatch(face, {tracks, count});
    EXPECT_EQ(match.index, byCount[count].index) << count;
    EXPECT_EQ(match.overlap, byCount[count].overlap) << count;
  }
}

TEST(FaceResultFill, ReportsSquaresOfTheWantedOrientation) {
  const FaceRecord faces[] = {{{}, 0, std::nullopt},
                              {{0, 0, 10, 30}, 0.5f, Chin::kLeft, 271.9f},
                              {{0, 0, 10, 20}, 0.6f, Chin::kUp},
                              {{0, 0, 10, 10}, 0.7f, Chin::kLeft}};
  const FaceDetectorResult firstTwo = FaceResultFill(faces, kSelectAll, 2);
  ASSERT_EQ(firstTwo.size(), 2u);
  // The shorter side grows about the centre: 10 by 30 becomes 30 by 30, from 5 - 15 = -10 to 5 +
  // 15 = 20.
  EXPECT_EQ(FaceBox::of(firstTwo[0].rcFace), (FaceBox{-10, 0, 20, 30}));
  EXPECT_EQ(firstTwo[0].lfaceOrient, OrientationCode::k270);
  // The fraction is cut off, not rounded.
  EXPECT_EQ(firstTwo[0].lfaceRoll, 271);
  EXPECT_TRUE(firstTwo[0].lfaceAspect);
  EXPECT_EQ(firstTwo[1].lfaceOrient, OrientationCode::k180);
  // Twice as high as wide is not marked yet, three times is.
  EXPECT_FALSE(firstTwo[1].lfaceAspect);

  const FaceDetectorResult alike = FaceResultFill(faces, kSelectAlike, 9);
  // Both faces with the chin to the left, without the one between them that points up.
  ASSERT_EQ(alike.size(), 2u);
  EXPECT_EQ(alike[1].ffaceScore, 0.7f);
}

}  // namespace
}  // namespace lowlux::facedetect
