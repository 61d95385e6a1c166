/*
 * Runs the whole face search with tiny networks that answer to coloured pixels, so a test can
 * place, weaken or shift a face by drawing a marker. A marker at x gives a face whose left edge is
 * x - 4 and whose side is 16. `start` builds a detector from the networks as they are at that
 * moment, and `search` or `track` then runs it on a drawn image. Tracks live in the detector from
 * call to call, so the order of calls matters until the next `start`. The last tests check the
 * holder that passes bytes to and from a quantised network.
 */
#include "facedetect/face_detector.h"

#include <gmock/gmock.h>

#include <climits>

#include "base/plane_ops.h"
#include "facedetect/tracking.h"
#include "marker_nets.h"
#include "support/test_memory.h"

namespace lowlux::facedetect {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;
using testing::Key;
using testing::UnorderedElementsAre;

// Red sets how likely the face is, and blue moves the found box to the right by that many pixels.
struct Marker {
  int x, y;
  u8 red = 255;
  u8 blue = 0;
};

Image markedImage(const std::vector<Marker>& markers, int scale = 1) {
  // Made as grey with three columns for each pixel and then relabelled: 768 grey columns become
  // 256 of three bytes.
  Image image = wicken::imageCreate(nullptr, {3 * 256 * scale, 192 * scale}, kGray8).value();
  image.record.u32Format = kBgr24;
  image.record.i32Width /= 3;
  const Plane<u8> bytes = planeOf(image.record, 0);
  fillPlane(bytes, 0);
  for (const auto [x, y, red, blue] : markers) {
    bytes.at(3 * x, y) = blue;
    bytes.at(3 * x + 2, y) = red;
  }
  return image;
}

// A face's left edge and its id.
using Seen = std::pair<int, int>;

class MarkerSearch : public testing::Test {
 protected:
  // Later changes to `nets` take effect only with another call, which also forgets the tracks and
  // starts the ids again.
  void start(int maxFaces) {
    ASSERT_EQ(FaceDetectorInit(&memory, detector, maxFaces, nets.models()), kOk);
  }

  std::vector<Seen> search(const std::vector<Marker>& markers, const FaceSearch& how = {}) {
    EXPECT_EQ(FaceDetectorProcess(*detector, markedImage(markers).record, faces, how), kOk);
    std::vector<Seen> seen;
    for (const DetectedFace& face : faces) seen.emplace_back(face.rcFace.left, face.lfaceID);
    return seen;
  }
  std::vector<Seen> track(const std::vector<Marker>& markers) {
    return search(markers, {.runMode = kRunTracking});
  }

  // The detector is declared after the networks and the memory, so it is destroyed before them.
  test::MarkerNets nets;
  test::TestMemory memory;
  FaceDetectorHandle detector;
  FaceDetectorResult faces;
};

TEST_F(MarkerSearch, ReportsInPixelsOfTheImage) {
  start(1);
  ASSERT_EQ(FaceDetectorProcess(*detector, markedImage({{160, 96}}, 2).record, faces), kOk);
  ASSERT_EQ(faces.size(), 1u);
  // At double scale the box doubles too: it starts 8 before the marker and is 32 wide.
  EXPECT_EQ(FaceBox::of(faces[0].rcFace), (FaceBox{152, 88, 184, 120}));
  EXPECT_EQ(faces[0].lfaceOrient, OrientationCode::k0);
  // The red is normalised before it is scored: 0.034 * (255 - 103.94) - 3 is about 2.14, which
  // gives 0.894.
  EXPECT_NEAR(faces[0].ffaceScore, 1 / (1 + std::exp(3 - 2 * 0.017 * (255 - 103.94))), 1e-5);
  EXPECT_EQ(faces[0].ptfaceLandmark[0], (Point{168, 104}));
  EXPECT_EQ(faces[0].ptfaceLandmark[4], (Point{168, 112}));
}

TEST_F(MarkerSearch, VerifiesTheFaceTurnedUpright) {
  // The marker lies in its box's upper left quarter, which only a clockwise turn keeps above.
  const struct {
    // The way from the eyes to the mouth. 16, 0 puts the chin on the right, so the face is turned
    // clockwise and the marker moves to the upper right; the other two turns bring it to the lower
    // half, where the verifier refuses it.
    float x, y;
    bool stays;
  } mouths[] = {{16, 0, true}, {0, -16, false}, {-16, 0, false}};
  for (const auto [x, y, stays] : mouths) {
    nets.landmarks = test::constantLandmarks(x, y);
    start(1);
    ASSERT_EQ(search({{80, 48}}).size(), stays);
    for (const DetectedFace& face : faces) EXPECT_EQ(face.lfaceOrient, OrientationCode::k90);
  }
}

TEST_F(MarkerSearch, RemovesAFaceOnATieButNotWithoutAVerdict) {
  const struct {
    float notAFace, face;
    // The face has to win outright, so 0.5 against 0.5 removes it. The pair 0 and -1 is no verdict
    // and leaves it in place.
    bool stays;
  } answers[] = {{0.4f, 0.6f, true}, {0.5f, 0.5f, false}, {0, -1, true}};
  for (const auto [notAFace, face, stays] : answers) {
    nets.verifier = test::constantVerifier(notAFace, face);
    start(1);
    EXPECT_EQ(search({{80, 48}}).size(), stays) << notAFace;
  }
}

TEST_F(MarkerSearch, TakesAVerifierWithMoreAnswers) {
  // The pooled input is one value, so there are 400 weights and then 400 biases, and only the last
  // answer is 1.
  std::vector<float> weights(2 * 400);
  weights.back() = 1;
  nets.verifier = test::modelOf(R"(input x channels=1 height=64 width=64
                                   avgpool x x
                                   dense x x outputs=400
                                   output x)",
                                weights);
  start(1);
  EXPECT_EQ(search({{80, 48}}).size(), 1u);
}

TEST_F(MarkerSearch, ReportsTheLargestFaceFirst) {
  // A region of half the size gives a face of half the size; here that one scores higher.
  const FaceRect regions[] = {{128, 0, 256, 128}, {-128, 0, 128, 256}};
  start(2);
  EXPECT_THAT(search({{40, 40, 200}, {200, 80}}, {.regionList = regions}),
              ElementsAre(Seen{36, 0}, Seen{198, 0}));

  // An old face that was not found again takes its place by size too.
  track({{40, 40}});
  const FaceSearch onlySmall{.runMode = kRunTracking, .regionList = FaceRectList{regions, 1}};
  // The small region does not hold the marker at 40. That face comes from its track, with its old
  // id, and still goes before the smaller new one.
  EXPECT_THAT(search({{40, 40}, {200, 80}}, onlySmall), ElementsAre(Seen{36, 0}, Seen{198, 1}));
}

TEST_F(MarkerSearch, TriesOnlyTheBestCandidates) {
  start(1);
  EXPECT_THAT(search({{40, 40, 166}}), IsEmpty());  // scores 0.29
  // A red of 168 scores 0.31, just over a limit that 166 misses.
  EXPECT_THAT(search({{40, 40, 168}}), ElementsAre(Seen{36, 0}));
  EXPECT_THAT(search({{40, 40, 200}, {80, 48}}), ElementsAre(Seen{76, 0}));
  // The marker at 40 scores 0.57 and could pass, but the stronger ones use up the tries. When none
  // of those gives a face, nothing is left to report.
  EXPECT_THAT(search({{40, 40, 200}, {80, 48}, {81, 57}, {82, 57}}), IsEmpty());
}

TEST_F(MarkerSearch, SearchesRegionsAndDropsFaces) {
  start(4);
  const std::vector<Marker> two = {{40, 40}, {200, 80}};
  // The middle region has no width and is skipped. The other two both hold the marker at 200, and
  // its face is reported once.
  const FaceRect regions[] = {{128, 0, 384, 256}, {9, 9, 9, 99}, {64, 8, 320, 264}};
  EXPECT_THAT(search(two), UnorderedElementsAre(Seen{36, 0}, Seen{196, 0}));
  EXPECT_THAT(search(two, {.regionList = regions}), ElementsAre(Seen{196, 0}));
  // An empty list searches nothing, whereas no list at all searches the whole image.
  EXPECT_THAT(search(two, {.regionList = FaceRectList{}}), IsEmpty());
  // The first covers 8 of the face's 16 columns, exactly half, and the face stays. The second lies
  // wholly inside the other face, which is enough to drop it although it is only 2 by 2.
  const FaceRect drops[] = {{0, 0, 44, 99}, {200, 80, 202, 82}};
  EXPECT_THAT(search(two, {.dropList = drops}), ElementsAre(Seen{36, 0}));
}

TEST_F(MarkerSearch, KeepsTheBestOfTooManyAnchorsAndNoEndlessBox) {
  std::vector<Marker> everywhere;
  // 384 weaker markers, 8 pixels apart, are more than the candidates can hold. The strong one
  // drawn after them must still get a place.
  for (int i = 0; i < 32 * 12; ++i) everywhere.push_back({i % 32 * 8, i / 32 * 8, 200});
  everywhere.push_back({240, 176});
  start(1);
  EXPECT_THAT(search(everywhere), ElementsAre(Seen{236, 0}));
  EXPECT_LE(detector->context.detector.candidates.size(), 200);

  // So large a size makes the exponential overflow, and such a box must not become a candidate.
  nets.detector = test::markerDetector(1e4f);
  start(1);
  search({{80, 48}});
  EXPECT_EQ(detector->context.detector.candidates.size(), 0);
}

TEST_F(MarkerSearch, SteadiesAFaceByHowFarItMoved) {
  // Found 2 pixels on, the face keeps its old place; at 4 it goes half way, from 76 to 78; at 8 it
  // takes the new place, 84.
  const std::pair<u8, Seen> moves[] = {{2, {76, 0}}, {4, {78, 0}}, {8, {84, 0}}};
  for (const auto& [distance, expected] : moves) {
    start(2);
    track({{80, 48}});
    // The faint marker scores too low to be found, but it lies inside the box that has moved by 8,
    // where the first one no longer does.
    EXPECT_THAT(track({{80, 48, 220, distance}, {88, 48, 50}}), ElementsAre(expected));
    // The score is that of the new image, about 0.72 for a red of 220, not the 0.89 from before.
    EXPECT_LT(faces.at(0).ffaceScore, 0.8f);
  }
}

TEST_F(MarkerSearch, GivesAnOldIdToOneFaceOnly) {
  start(2);
  track({{80, 48}});
  // Both faces lie 8 pixels from the old one, so either may take id 0, and the other needs a new
  // id.
  EXPECT_THAT(track({{72, 48}, {88, 48}}), UnorderedElementsAre(Key(68), Key(84)));
  EXPECT_THAT((std::array{faces.at(0).lfaceID, faces.at(1).lfaceID}), UnorderedElementsAre(0, 1));
}

TEST_F(MarkerSearch, KeepsAMissedFaceWhileItIsVerified) {
  start(2);
  // Just below the end of the range, so the next new face shows that ids go back to 0 and do not
  // overflow.
  detector->nextTrackId = INT_MAX - 1;
  const Marker faint{80, 48, 50};
  const Seen first{76, INT_MAX - 1};
  EXPECT_THAT(track({{80, 48}}), ElementsAre(first));
  // A search without tracking finds nothing here and leaves the tracks alone.
  EXPECT_THAT(search({}), IsEmpty());
  // Too faint to be found, the first face is kept because the verifier still accepts its old
  // place.
  EXPECT_THAT(track({faint, {160, 48}}), UnorderedElementsAre(first, Seen{156, 0}));
  EXPECT_THAT(track({{160, 48}}), ElementsAre(Seen{156, 0}));
  // The call before saw nothing at this place and dropped the track, so the face comes back with a
  // new id.
  EXPECT_THAT(track({{80, 48}}), ElementsAre(Seen{76, 1}));
  // One kept and two new faces compete for two places, and the tracks must keep to that limit as
  // well.
  EXPECT_EQ(track({faint, {16, 16}, {200, 160}}).size(), 2u);
  EXPECT_EQ(detector->tracks.size(), 2);
}

TEST_F(MarkerSearch, RefusesWhatItCannotServe) {
  start(1);
  const Image image = markedImage({});
  u8* const bytes = image.record.ppu8Plane[0];
  const std::vector<FaceRect> many(101);
  const struct {
    ImageRecord image;
    FaceSearch how;
    Result result;
  } cases[] = {
      {withSize(image.record, {48, 48}), {.selectMode = 4}, kOk},
      {withSize(image.record, {47, 100}), {}, kInvalidArgument},
      {{kNv21, 101, 100, {}, {}}, {}, kUnsupportedRequest},
      {{kI420, 48, 48, {bytes, bytes}, {48, 24, 24}}, {}, kInvalidArgument},
      {{kYuv24, 48, 48, {bytes}, {144}}, {}, kInvalidArgument},
      {image.record, {.selectMode = 9}, kInvalidArgument},
      {image.record, {.selectMode = 3}, kUnsupportedRequest},
      {image.record, {.modelIndex = 6}, kUnsupportedRequest},
      {image.record, {.regionList = many}, kInvalidArgument},
      {image.record, {.dropList = many}, kInvalidArgument},
  };
  for (const auto& [record, how, result] : cases) {
    // Three entries put there beforehand: a refused call leaves them, while a search that finds
    // nobody clears them.
    faces.resize(3);
    EXPECT_EQ(FaceDetectorProcess(*detector, record, faces, how), result);
    EXPECT_EQ(faces.size(), result == kOk ? 0u : 3u);
  }

  FaceDetectorHandle none;
  EXPECT_EQ(FaceDetectorInit(&memory, none, 0), kInvalidArgument);
  EXPECT_EQ(FaceDetectorInit(&memory, none, INT_MAX), kOutOfMemory);
  // One weight short. The error of the network library comes through unchanged.
  nets.verifier.weights.pop_back();
  EXPECT_EQ(FaceDetectorInit(&memory, none, 1, nets.models()), vynet::kErrMemory);
  nets.verifier = nets.landmarks;  // takes colours
  EXPECT_EQ(FaceDetectorInit(&memory, none, 1, nets.models()), kInvalidArgument);
  EXPECT_FALSE(none);
}

TEST_F(MarkerSearch, SurvivesEveryRefusedAllocation) {
  start(1);
  // The fixture's memory has counted the requests of one full start, and each of them is refused
  // once.
  for (int request = 0; request < memory.requests(); ++request) {
    test::TestMemory scarce(request);
    FaceDetectorHandle none;
    EXPECT_EQ(FaceDetectorInit(&scarce, none, 1, nets.models()), kOutOfMemory);
  }
}

TEST(VynetNetHolder, ExchangesBytesWithAQuantisedNetwork) {
  // The network hands its input on, so the output shows the bytes. Values become (v - mean) *
  // scale, cut to whole numbers and wrapped at 256: (100 - 2) * 3 = 294 becomes 38, and 0 - 1
  // becomes 255. Outputs are (byte - zero point) * 0.5, so 38 gives 14 with a zero point of 10 and
  // 20.5 with -3.
  const std::pair<i32, std::vector<float>> zeroPoints[] = {
      {10, {-5, 122.5f, 10, 14, 118, -5}}, {-3, {1.5f, 129, 16.5f, 20.5f, 124.5f, 1.5f}}};
  for (const auto& [zeroPoint, expected] : zeroPoints) {
    vynet::ModelBuilder builder;
    builder.output(builder.input({1, 3, 1, 2}, {vynet::VYN_DATATYPE_U8, 0.5f, zeroPoint}));
    const vynet::Model model = builder.finish();
    const FaceNetConfig config{{model.image, model.weights}, true, {}, {1, 2, 0}, {1, 3, 1}};
    VynetNetHolder holder;
    ASSERT_EQ(VynetNetHolderCreate(nullptr, config, holder), kOk);
    std::ranges::copy(std::array{1.9f, 0.0f, 12.0f, 100.0f, 246.0f, 0.0f},
                      holder.input.values.begin());
    ASSERT_EQ(VynetNetHolderRun(holder), kOk);
    EXPECT_THAT(std::span<float>(holder.outputs[0].values), testing::ElementsAreArray(expected));
  }
}

TEST(VynetNetHolder, RefusesANetworkOfTheOtherType) {
  // The flag in the settings has to agree with the network's input type, and both ways of getting
  // it wrong are tried.
  for (const bool quantised : {false, true}) {
    vynet::ModelBuilder builder;
    builder.output(builder.input(
        {1, 3, 1, 2}, {quantised ? vynet::VYN_DATATYPE_FLOAT32 : vynet::VYN_DATATYPE_U8}));
    const vynet::Model model = builder.finish();
    const FaceNetConfig config{{model.image, model.weights}, quantised, {}, {}, {}};
    VynetNetHolder holder;
    EXPECT_EQ(VynetNetHolderCreate(nullptr, config, holder), kInvalidArgument);
  }
}

}  // namespace
}  // namespace lowlux::facedetect
