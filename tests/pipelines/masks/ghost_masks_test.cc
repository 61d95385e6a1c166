/*
 * Follows moving things from detection to the final frame masks. ghostFrameMask marks where one
 * frame contradicts another, selectGhostRegions gives each marked pixel an owner and a cost,
 * markGhostRegions stores the owners in the capture, and buildFrameMasks turns them into a weight
 * per frame. The Wall fixture supplies a scene without structure, so a difference comes from what
 * a test paints. The tests cover the whole chain first and the single steps after it.
 */
#include "pipelines/masks/ghost_masks.h"

#include <array>

#include "pipelines/masks/colour_mask.h"
#include "pipelines/masks/frame_masks.h"
#include "pipelines/masks/ghost_frame_mask.h"
#include "pipelines/masks/select_ghost_regions.h"
#include "pipelines/test_capture.h"

namespace lowlux::test {
namespace {

constexpr Size kWork{160, 90};
// Right and bottom are exclusive: the last column is 89.
constexpr Rect kThing{60, 30, 90, 60};

// A grey wall, shot with these lumas and matched to 100. Anything may have moved.
struct Wall : TestCapture {
  Wall(const PipelineTraits& traits, const std::vector<u8>& lumas, ListType type = ListType::kBurst)
      : TestCapture(traits, {lumas.begin(), lumas.end()}, {}, kSmallestFrame, kNv21, type) {
    for (int k = 0; k < capture.activeCount(); ++k) {
      capture.frames[k].work = {{}, flat(lumas[k]), flat(128), flat(128)};
      capture.frames[k].mappedLuma = flat(100);
    }
    // Other lists of frames get no motion buffer, and the person score is set where the pipeline
    // looks for faces.
    if (capture.isBurst()) capture.motionBuffer = flat(255);
    if (traits.road.findsFaces) capture.personScore = flat(0);
  }

  static OwnedPlane<u8> flat(u8 value) { return flatPlane<u8>(kWork, value); }

  void paint(int frame, const Rect& rect, u8 luma, u8 mappedLuma) {
    fillPlane(capture.frames[frame].work.luma.crop(rect), luma);
    fillPlane(capture.frames[frame].mappedLuma.crop(rect), mappedLuma);
  }

  // The order matters: the ghost search reads the colour planes that the first step derives, and
  // the frame masks depend on the region owners that the second step stores.
  void run() {
    buildColourMask(capture);
    markGhostRegions(capture);
    buildFrameMasks(capture);
  }

  std::vector<int> masksAt(int x, int y) const {
    std::vector<int> masks;
    for (const Frame& frame : capture.frames) masks.push_back(frame.frameMask.at(x, y));
    return masks;
  }
};

class GhostMasks : public testing::TestWithParam<const PipelineTraits*> {};
INSTANTIATE_TEST_SUITE_P(, GhostMasks, testing::Values(&kPipelineA, &kPipelineB),
                         [](const auto& test) { return test.param == &kPipelineA ? "A" : "B"; });

TEST_P(GhostMasks, AMovingThingComesFromOneFrame) {
  Wall wall(*GetParam(), {20, 50, 100, 150});
  // The thing is twice as bright as the wall after matching, 200 against 100, and in the last
  // frame only. Frame 2 therefore owns the whole region, and elsewhere all four frames keep their
  // full weight.
  wall.paint(3, kThing, 210, 200);
  wall.run();

  EXPECT_TRUE(samePlanes(wall.capture.regionOwner.crop(kThing), flatPlane<u8>(kThing.size(), 2)));
  EXPECT_EQ(wall.masksAt(75, 45), (std::vector{0, 0, 128, 0}));
  EXPECT_EQ(wall.capture.regionOwner.at(120, 45), kNoOwner);
  EXPECT_EQ(wall.masksAt(120, 45), (std::vector{128, 128, 128, 128}));
}

TEST_P(GhostMasks, TheMergedFrameIsTheBaselineOnlyIfClearlyCheaper) {
  // The darker frames are too dark to have ghosts, so with the merged frame as the baseline there
  // is no region at all. With the other there is one, which costs where all frames are dark.
  const struct {
    const char* what;
    // Each dark pixel costs 5, so two make a lead of 10, which is too small, and three make 15.
    // Fifteen bright rows are 2400 of 14400 pixels, a sixth, and are still accepted; a sixteenth
    // row rules the merged frame out.
    int darkPixels, brightRows;
    bool hasRegion;
  } cases[] = {{"cheaper by 10", 2, 0, true},
               {"cheaper by 15", 3, 15, false},
               {"cheaper, but overexposed", 3, 16, true}};
  for (const auto& c : cases) {
    Wall wall(*GetParam(), {5, 10, 100});
    wall.paint(2, kThing, 100, 220);
    wall.paint(2, {70, 40, 70 + c.darkPixels, 41}, 20, 220);
    wall.paint(2, {0, 0, kWork.width, c.brightRows}, 225, 100);
    wall.run();
    EXPECT_EQ(wall.capture.regionOwner.at(75, 45) != kNoOwner, c.hasRegion) << c.what;
  }
}

TEST_P(GhostMasks, NoGhostsWithoutMotionOrASecondFrame) {
  Wall still(*GetParam(), {50, 100, 150}), single(*GetParam(), {150});
  // Frames that are not a burst have no motion buffer at all, so this case runs with pipeline B
  // under both parameters.
  Wall list(kPipelineB, {50, 100, 150}, ListType::kStillFrames);
  fillPlane(still.capture.motionBuffer, 0);
  for (Wall* wall : {&still, &single, &list}) {
    wall->paint(wall->capture.refIndex, kThing, 210, 200);
    wall->run();
    EXPECT_TRUE(samePlanes(wall->capture.regionOwner, Wall::flat(kNoOwner)));
    EXPECT_EQ(wall->masksAt(75, 45).back(), 128);
  }
}

TEST_P(GhostMasks, TheSearchAreaHoldsAllThatMotionCanMark) {
  // Besides the middle, two opposite corners, where the area around the motion is cut off by the
  // borders.
  for (const Rect moved : {kThing, Rect{0, 0, 2, 2}, Rect{120, 70, 160, 90}}) {
    Wall wall(*GetParam(), {50, 100, 150, 200});
    Capture& capture = wall.capture;
    capture.frames[3].mappedLuma = randomPlane<u8>(kWork, 150, 220);
    fillPlane(capture.motionBuffer, 0);
    fillPlane(capture.motionBuffer.crop(moved), 255);
    wall.run();

    OwnedPlane<u8> expected = Wall::flat(kNoOwner);
    // Computed over the whole picture, so a search area that is too small in the stage would show
    // up as missing owners.
    const OwnedPlane<u8> mask =
        ghostFrameMask(GhostScene(capture, Rect::of(kWork)), 3, 2, Wall::flat(0).view());
    // Makes sure there is something to find; two empty masks would also be equal.
    ASSERT_EQ(mask.at(moved.left, moved.top), 255);
    mapSamples(
        expected, [](u8 ghost) { return ghost ? 2 : kNoOwner; }, mask);
    EXPECT_TRUE(samePlanes(capture.regionOwner, expected));
  }
}

TEST_P(GhostMasks, AFrameFadesOutTowardsItsHighlights) {
  // Near a highlight the weight is (224 - luma) * 2, at most 128: 161 gives 126 and 223 gives 2,
  // while 160 and below keep 128.
  for (const auto& [luma, onRim] : {std::pair{159, 128}, {160, 128}, {161, 126}, {223, 2}}) {
    Wall wall(*GetParam(), {50, static_cast<u8>(luma)});
    wall.paint(0, kThing, 250, 100);
    wall.paint(1, kThing, 224, 100);
    wall.run();
    // The darkest frame keeps its full weight even at luma 250, so the place is never left without
    // a source.
    EXPECT_EQ(wall.masksAt(75, 45), (std::vector{128, 0}));
    // The fade reaches 16 samples beyond the patch, whose last column is 89, and ends sharply
    // after column 105.
    EXPECT_EQ(wall.masksAt(kThing.right + 15, 45), (std::vector{128, onRim}));
    EXPECT_EQ(wall.masksAt(kThing.right + 16, 45), (std::vector{128, 128}));
    // Pipeline A applies the same fade along the picture's left border, far from the patch; B does
    // not.
    EXPECT_EQ(wall.masksAt(0, 45)[1], GetParam() == &kPipelineA ? onRim : 128);
  }
}

TEST(FrameMasks, PipelineAGivesThePersonToTheReference) {
  // A reference luma of 240 is past the point where the fade ends at 0, so its weight of 128 comes
  // from the person.
  Wall wall(kPipelineA, {50, 240});
  fillPlane(wall.capture.personScore, 128);
  wall.run();
  EXPECT_EQ(wall.masksAt(75, 45), (std::vector{0, 128}));

  // With a person weight present, the protection decides how much the reference gets: 40, and the
  // other frame the remaining 88.
  wall.capture.personWeight = Wall::flat(128);
  wall.capture.personProtection = Wall::flat(40);
  wall.run();
  EXPECT_EQ(wall.masksAt(75, 45), (std::vector{88, 40}));
}

TEST(GhostFrameMask, WeighsTheEvidenceByFrame) {
  const struct {
    const char* what;
    int frame;
    u8 luma, difference, census, v;
    bool isGhost;
  } cases[] = {
      {"structure", 0, 17, 0, 47, 128, true}, {"too little structure", 0, 17, 120, 46, 128, false},
      {"noise", 0, 16, 120, 255, 128, false}, {"a third of the luma", 1, 50, 33, 30, 128, true},
      {"less", 1, 50, 32, 30, 128, false},    {"half of the luma", 2, 50, 22, 30, 128, true},
      {"less", 2, 50, 21, 30, 128, false},    {"a quarter when dark", 2, 15, 43, 30, 128, false},
      {"colour", 2, 60, 0, 0, 220, true},     {"a tint", 2, 60, 0, 0, 150, false},
  };
  Wall wall(kPipelineA, {20, 50, 100, 150});
  // Cases come in pairs on either side of a limit, such as census 47 and 46 or a difference of 33
  // and 32. In frame 0 a difference of 120 does not help, since structure decides there. Each case
  // repaints the frame it examines, while frame 3 stays plain at 100.
  for (const auto& c : cases) {
    wall.paint(c.frame, kThing, c.luma, 100 + c.difference);
    fillPlane(wall.capture.frames[c.frame].work.v.crop(kThing), c.v);
    // Needed again for each case, because the red, green and blue planes follow from the luma and
    // v just painted.
    buildColourMask(wall.capture);
    const GhostScene scene(wall.capture, Rect::of(kWork));
    EXPECT_EQ(ghostFrameMask(scene, c.frame, 3, Wall::flat(c.census).view()).at(75, 45),
              c.isGhost ? 255 : 0)
        << c.what << " in frame " << c.frame;
  }
}

TEST(GhostFrameMask, GrowsSolidMarksFarthestAndDropsLoneOnes) {
  const struct {
    const PipelineTraits& traits;
    Size marks;
    int reach;  // to the right; -1 for no mask
  } cases[] = {{kPipelineA, {20, 20}, 10},
               {kPipelineA, {4, 20}, 7},
               {kPipelineA, {1, 3}, 7},
               {kPipelineA, {1, 2}, -1},
               {kPipelineB, {20, 20}, 9}};
  for (const auto& c : cases) {
    Wall wall(c.traits, {20, 50, 100, 150});
    buildColourMask(wall.capture);
    OwnedPlane<u8> census = Wall::flat(0);
    // All marks end at column 79, whatever their width, so the reach can be counted from there.
    fillPlane(census.crop({80 - c.marks.width, 30, 80, 30 + c.marks.height}), 255);
    const OwnedPlane<u8> mask =
        ghostFrameMask(GhostScene(wall.capture, Rect::of(kWork)), 2, 3, census);
    const u8* row = mask.row(30 + c.marks.height / 2);
    // Counts column 79 itself and takes it off again, which yields -1 when the mark was dropped.
    EXPECT_EQ(std::count(row + 79, row + kWork.width, 255) - 1, c.reach) << &c - cases;
  }
}

TEST(SelectGhostRegions, FillsPixelByPixelUnlessOneFrameIsCheaper) {
  // One region of two pixels; frame 0 has a ghost on the left and frame 1 on the right.
  const struct {
    // Frame 2 has no ghost and takes both pixels until it gets too bright, at 214 and 215. Then
    // each pixel goes to the frame without a ghost there: 1 on the left, 0 on the right. Dark
    // pixels cost more the brighter they should be: 1 each at a mapped luma of 71, 2 at 72 and 5
    // at 200.
    std::array<u8, 3> left, right;
    u8 mappedLuma;
    std::array<int, 2> owners;
    int cost;
  } cases[] = {
      {{50, 100, 212}, {50, 100, 213}, 100, {2, 2}, 0},
      {{50, 100, 214}, {39, 100, 215}, 100, {1, 0}, 0},
      {{50, 10, 250}, {50, 100, 250}, 100, {0, 0}, 0},
      {{5, 10, 20}, {5, 10, 20}, 71, {2, 2}, 2},
      {{5, 10, 20}, {5, 10, 20}, 72, {2, 2}, 4},
      {{5, 10, 20}, {5, 10, 241}, 200, {2, 2}, 10},
  };
  Wall wall(kPipelineA, {20, 50, 100});
  std::array masks{Wall::flat(0), Wall::flat(0), Wall::flat(0)};
  masks[0].at(0, 0) = masks[1].at(1, 0) = 255;
  for (const auto& c : cases) {
    SCOPED_TRACE(&c - cases);
    for (int k = 0; k < 3; ++k) {
      wall.paint(k, {0, 0, 1, 1}, c.left[k], c.mappedLuma);
      wall.paint(k, {1, 0, 2, 1}, c.right[k], c.mappedLuma);
    }
    buildColourMask(wall.capture);
    const GhostRegions regions =
        selectGhostRegions(GhostScene(wall.capture, Rect::of(kWork)), masks);
    const OwnedPlane<u8> expected = Wall::flat(kNoOwner);
    // The plane starts with row 0, so the two owners land on the left and the right pixel.
    std::ranges::copy(c.owners, expected.data);
    EXPECT_TRUE(samePlanes(regions.owner, expected));
    EXPECT_EQ(regions.cost, c.cost);
  }
}

}  // namespace
}  // namespace lowlux::test
