/*
 * Photographs a synthetic scene twice with a known motion in between, runs the two aligners on the
 * pair, and checks the grids, models and statuses they leave behind. Pair sets up the job and owns
 * the grids, which the aligners fill through views. A grid node should hold where its reference
 * position lies in the moved frame, so putting that position through the motion the frame was
 * taken with must lead back to the node. SubjectScene adds a second motion inside a masked
 * rectangle. Other tests compare whole runs with one another, across thread counts, failing memory
 * and single-frame calls.
 */
#include "base/parallel.h"
#include "gloaming/align/align_job.h"
#include "gloaming/align/moved_scene.h"
#include "gloaming/align/per_frame_aligner.h"
#include "gloaming/align/types/reductions.h"
#include "support/test_memory.h"

namespace lowlux::gloaming {
namespace {

using namespace test;
using Aligner = decltype(&RunBatchAligner);

constexpr Size kSmall{640, 480};
constexpr Size kLarge{1536, 1024};  // the least that is tracked at a quarter of its size
constexpr FittedModel kShake{{1.002, -0.004, 7.3, 0.004, 0.999, -5.6, 1e-6, -1e-6, 1}};

// A job of two frames, of which the second is the reference.
struct Pair {
  // Both images are views, so their planes must outlive the Pair. Members are initialised in the
  // order of their declaration: y takes its size from x, and frames takes views of both, so these
  // three must keep their order. For 640 x 480 pixels the grid has 42 x 32 nodes, the last of
  // which lie past the right and lower edges.
  Pair(ConstPlane<u8> reference, ConstPlane<u8> moved, MemoryManager* memory = nullptr)
      : job(AlignJobCreate(memory)),
        x(nullptr, {reference.width / 16 + 2, reference.height / 16 + 2}, 0),
        y(nullptr, x.size(), 0),
        frames{{moved, {x, y}}, {reference}} {
    AlignJobSetFrameCount(job, 2);
    AlignJobSetRefIndex(job, 1);
    AlignJobSetGridStep(job, 16);
    AlignJobSetGridSize(job, x.size());
    AlignJobSetMeshSize(job, 12);
  }

  // The first status is that of the moved frame. An aligner can return kOk although this says
  // otherwise, as for a frame that moved too far.
  Result status() const { return AlignJobGetStatus(job)[0]; }

  // Of the nodes in `area`: how far from a node lies what the frame shows at its position.
  template <typename SeenAt>
  double meanError(SeenAt seenAt, const Rect& area) const {
    double sum = 0, count = 0;
    // Nodes lie at multiples of 16, so rounding up gives the first one inside, while the right and
    // lower bounds are exclusive. For kInner these are columns 13 to 26 and rows 9 to 20, 168
    // nodes. An area without a node would divide 0 by 0.
    for (int r = ceilDiv(area.top, 16); r * 16 < area.bottom; ++r) {
      for (int c = ceilDiv(area.left, 16); c * 16 < area.right; ++c, ++count) {
        sum += lengthOf(seenAt(Position{x.at(c, r), y.at(c, r)}) - Position{c * 16.0, r * 16.0});
      }
    }
    return sum / count;
  }

  AlignJob job;
  OwnedPlane<float> x, y;
  std::vector<AlignedFrame> frames;
};

Position still(Position p) { return p; }
// Leads from a pixel of the moved frame to the reference, the opposite way to the grids and the
// frame's model.
Position shaken(Position p) { return mapped(kShake, p); }

// A subject that moves by itself, in front of the shaken scene.
struct SubjectScene {
  static constexpr Rect kSubject{176, 112, 464, 368};
  // Lies 32 pixels inside the subject, so that the nodes judged keep clear of the edge where two
  // motions meet.
  static constexpr Rect kInner{208, 144, 432, 336};

  static bool isOnSubject(Position p) {
    return p.x >= kSubject.left && p.x < kSubject.right && p.y >= kSubject.top &&
           p.y < kSubject.bottom;
  }

  // With a sway, no model describes the subject's motion.
  Position operator()(Position p) const {
    // The sway depends on the position in the moved frame, but the subject's outline is tested in
    // the reference, after the shake. With a sway of 0 the own motion is a plain shift by (2.5,
    // -2); with 1.5 its x part swings between 1 and 4 from row to row.
    const Position own{2.5 + sway * std::sin(p.y / 40), -2 + sway * std::cos(p.x / 40)};
    return isOnSubject(shaken(p)) ? shaken(p) + own : shaken(p);
  }

  // Must be declared before moved, whose initialiser already calls this object and reads the sway.
  double sway;
  OwnedPlane<u8> reference = photograph(kSmall, still, 4, 1);
  OwnedPlane<u8> moved = photograph(kSmall, std::cref(*this), 4, 2);
  OwnedPlane<u8> mask = drawPlane<u8>(kSmall, [](double x, double y) {
    return isOnSubject({x, y}) ? 255 : 0;
  });
};

TEST(Aligners, FindAKnownMotionToAQuarterOfAPixel) {
  for (const Size size : {kSmall, kLarge}) {
    const auto reference = photograph(size, still, 8, 1);
    const auto moved = photograph(size, shaken, 8, 2);
    for (const int meshSize : {0, 1, 3, 6, 12}) {
      SCOPED_TRACE(testing::Message() << "width " << size.width << ", mesh " << meshSize);
      Pair pair(reference, moved);
      pair.job.meshSize = meshSize;
      // Mesh size 0 goes to the batch aligner, the other sizes to the per-frame one.
      ASSERT_EQ((meshSize ? RunPerFrameAligner : RunBatchAligner)(pair.job, pair.frames), kOk);
      EXPECT_EQ(pair.status(), kOk);
      EXPECT_LT(pair.meanError(shaken, {16, 16, size.width - 16, size.height - 16}), 0.25);
      // The model takes a reference position to the moved frame, so the shake must bring the image
      // of the origin back to the origin.
      EXPECT_LT(lengthOf(shaken(mapped(pair.frames[0].model.as<double>(), {}))), 0.25);
    }
  }
}

TEST(Aligners, TrackInTheQuarterImagesTheyAreGiven) {
  const auto reference = photographShifted(kLarge);
  const auto flat = flatPlane<u8>(kLarge, 100);
  const auto moved = align::QuarterDown(nullptr, photographShifted(kLarge, {8, 4}).view());
  const auto quarter = align::QuarterDown(nullptr, reference);
  // The full images are flat, so the motion can come only from the quarter images, where the shift
  // is (2, 1). The model must still be given in full-size pixels, as (8, 4).
  Pair pair(flat, flat);
  pair.frames[0].quarter = moved.plane();
  pair.frames[1].quarter = quarter.plane();
  ASSERT_EQ(RunBatchAligner(pair.job, pair.frames), kOk);
  EXPECT_NEAR(pair.frames[0].model[2], 8, 0.1);
  EXPECT_NEAR(pair.frames[0].model[5], 4, 0.1);
}

TEST(BatchAligner, FollowsAMaskedSubjectThatNoModelDescribes) {
  const SubjectScene scene{1.5};
  Pair pair(scene.reference, scene.moved);
  AlignJobSetSceneMask(pair.job, scene.mask);
  ASSERT_EQ(RunBatchAligner(pair.job, pair.frames), kOk);
  ASSERT_EQ(pair.status(), kOk);
  EXPECT_LT(pair.meanError(std::cref(scene), SubjectScene::kInner), 0.25);
}

TEST(PerFrameAligner, GivesTheFaceAModelOfItsOwn) {
  const SubjectScene scene{0};
  Pair pair(scene.reference, scene.moved);
  AlignJobSetSceneMask(pair.job, scene.mask);
  AlignJobSetFaceBlock(pair.job, {1, {220, 160, 420, 340}, OrientationCode::k0});
  ASSERT_EQ(RunPerFrameAligner(pair.job, pair.frames), kOk);
  EXPECT_LT(pair.meanError(std::cref(scene), SubjectScene::kInner), 0.25);
  // This strip ends 48 pixels above the subject, so it must follow the shake alone and not the
  // face's model.
  EXPECT_LT(pair.meanError(std::cref(scene), {16, 16, 624, 64}), 0.5);
}

TEST(Aligners, GiveTheSameGridsOnAnyThreads) {
  const SubjectScene scene{1.5};
  for (const Aligner run : {RunPerFrameAligner, RunBatchAligner}) {
    Pair alone(scene.reference, scene.moved);
    alone.job.sceneMask = scene.mask;
    {
      // This budget is destroyed at the end of the block, before the one of four workers is made.
      const WorkerBudget budget(1);
      ASSERT_EQ(run(alone.job, alone.frames), kOk);
    }
    const WorkerBudget budget(4);
    Pair shared(scene.reference, scene.moved);
    shared.job.sceneMask = scene.mask;
    ASSERT_EQ(run(shared.job, shared.frames), kOk);
    EXPECT_TRUE(samePlanes(shared.x, alone.x));
    EXPECT_TRUE(samePlanes(shared.y, alone.y));
  }
}

TEST(Aligners, BearWithFramesThatShowNothing) {
  const struct {
    Size size;
    int low, high;
  } kCases[] = {{{202, 150}, 0, 0},
                {{202, 150}, 128, 128},
                {{202, 150}, 0, 255},
                {{330, 50}, 0, 255},
                {{44, 42}, 0, 255}};
  for (const auto& [size, low, high] : kCases) {
    const auto reference = randomPlane<u8>(size, low, high, 1);
    const auto moved = randomPlane<u8>(size, low, high, 2);
    const auto mask = drawPlane<u8>(size, [](int x, int) { return x > 20 ? 255 : 0; });
    for (const Aligner run : {RunPerFrameAligner, RunBatchAligner}) {
      Pair pair(reference, moved);
      pair.job.sceneMask = mask;
      // The rectangle reaches far beyond the picture and its bottom lies above its top, and the
      // run must still succeed. The two noise images have nothing in common, so no motion is
      // expected of them below.
      if (low < high) pair.job.faceBlock = {1, {-50, 100, 5000, 90}, {}};
      ASSERT_EQ(run(pair.job, pair.frames), kOk);
      if (low < high) continue;
      EXPECT_EQ(pair.status(), kOk);
      // Two flat images give no hint of a motion, so the grid must be that of a frame at rest.
      EXPECT_LT(pair.meanError(still, {64, 0, 192, 144}), 0.01);
    }
  }
}

TEST(BatchAligner, DropsAFrameThatMovedFarAndCanBeCancelled) {
  const auto reference = photographShifted(kSmall);
  const auto moved = photographShifted(kSmall, {31, 0});
  Pair pair(reference, moved);
  EXPECT_EQ(RunBatchAligner(pair.job, pair.frames), kOk);
  EXPECT_EQ(pair.status(), kMovedFar);

  for (const int patience : {0, 1}) {
    Pair cancelled(reference, reference);
    // The callback says yes once, at its first call for a patience of 0 and at its second for 1,
    // and no right after that. A single yes must therefore be enough to end the run.
    AlignJobSetCallback(cancelled.job, [left = patience]() mutable { return left-- == 0; });
    EXPECT_EQ(RunBatchAligner(cancelled.job, cancelled.frames), kAlignCancelled);
    // The node still has the 0 that Pair gave it; two equal images aligned to the end would put
    // about 48 here.
    EXPECT_EQ(cancelled.x.at(3, 3), 0);
  }
}

// A frame left out for want of memory would change the picture by chance.
TEST(BatchAligner, AlignsEveryFrameOrReportsThatMemoryRanOut) {
  const auto reference = photographShifted({96, 72}), moved = photographShifted({96, 72}, {2, 1});
  const auto mask = flatPlane<u8>(reference.size(), 255);
  Pair expected(reference, moved);
  expected.job.sceneMask = mask;
  ASSERT_EQ(RunBatchAligner(expected.job, expected.frames), kOk);
  // The rounds go on until one in which the memory refused nothing. A run that reports kOk in
  // spite of a refusal must have produced the same grids as the undisturbed one.
  for (int request = 0;; ++request) {
    TestMemory memory(request);
    Pair pair(reference, moved, &memory);
    pair.job.sceneMask = mask;
    const Result result =
        reportingOutOfMemory([&] { return RunBatchAligner(pair.job, pair.frames); });
    if (result == kOk) {
      EXPECT_EQ(pair.status(), kOk) << request;
      EXPECT_TRUE(samePlanes(pair.x, expected.x) && samePlanes(pair.y, expected.y)) << request;
    } else {
      EXPECT_EQ(result, kOutOfMemory);
    }
    if (!memory.hasRefused()) break;
  }
}

TEST(PerFrameAligner, AlignsFramesThatArriveOneByOne) {
  const SubjectScene scene{0};
  Pair together(scene.reference, scene.moved), single(scene.reference, scene.moved);
  for (Pair* pair : {&together, &single}) {
    pair->job.sceneMask = scene.mask;
    pair->job.faceBlock = {1, {220, 160, 420, 340}, OrientationCode::k0};
  }
  ASSERT_EQ(RunPerFrameAligner(together.job, together.frames), kOk);

  align::PerFrameAligner aligner(single.job);
  // The reference has to be prepared before a frame is aligned. The results below are compared for
  // equality, not closeness, so both ways of running must agree exactly.
  ASSERT_EQ(aligner.PrepareReference({scene.reference}), kOk);
  aligner.AlignFrame(single.frames[0]);
  EXPECT_TRUE(samePlanes(single.x, together.x) && samePlanes(single.y, together.y));
  EXPECT_EQ(single.frames[0].model, together.frames[0].model);
}

}  // namespace
}  // namespace lowlux::gloaming
