// The engine's alignment beside OpenCV, with how far each answer lies from the truth.

#include <cmath>
#include <opencv2/features2d.hpp>
#include <opencv2/imgproc.hpp>
#include <opencv2/video/tracking.hpp>

#include "gloaming/align/align_job.h"
#include "gloaming/align/dense/dense_flow.h"
#include "gloaming/align/points/fast_corners.h"
#include "gloaming/align/tracking/feature_tracker.h"
#include "harness.h"
#include "threadpool/row_bands.h"

namespace lowlux::bench {
namespace {

using namespace gloaming;
using namespace gloaming::align;

constexpr Size kQuarterSize{1000, 750};
constexpr double kNoise = 6;

// Blobs of the given size in pixels and of a quarter of that.
cv::Mat texturedScene(Size size, int blob) {
  // A base of 20 and two layers of up to 105 reach about 230, which leaves the noise some room
  // below 255.
  cv::Mat scene(size.height, size.width, CV_32F, 20.f);
  for (const int side : {blob, blob / 4}) {
    cv::Mat knots(size.height / side, size.width / side, CV_32F), layer;
    cv::RNG(side).fill(knots, cv::RNG::UNIFORM, 0, 105);
    cv::resize(knots, layer, scene.size(), 0, 0, cv::INTER_CUBIC);
    scene += layer;
  }
  return scene;
}

// Where a point of the reference lies in a frame.
cv::Matx33d shake(double amount) {
  // An amount of 0 is the identity. An amount of 1 turns by about 0.001 radians, moves by (3.3,
  // -2.7) pixels and adds a slight perspective.
  const double turn = 0.001 * amount;
  return {1, -turn, 3.3 * amount, turn, 1, -2.7 * amount, 1e-7 * amount, 0, 1};
}

double errorOf(double amount, cv::Point2f from, cv::Point2f found) {
  // The mapping is projective, so the truth must be divided by its third component. For amount 1
  // the point (500, 100) gives (503.2, 97.8, 1.00005); an answer of (503.2, 97.8) is thus about
  // 0.026 pixels off.
  const cv::Vec3d truth = shake(amount) * cv::Vec3d(from.x, from.y, 1);
  return std::hypot(truth[0] / truth[2] - found.x, truth[1] / truth[2] - found.y);
}

OwnedPlane<u8> shot(const cv::Mat& scene, int amount) {
  cv::Mat moved, noise(scene.size(), CV_32F);
  cv::warpPerspective(scene, moved, shake(amount), scene.size(), cv::INTER_CUBIC,
                      cv::BORDER_REFLECT);
  // The noise is added after the warp and seeded by the amount, so it differs between frames and
  // gives an aligner nothing to follow. The conversion then rounds and saturates to 0..255.
  cv::RNG(amount + 1).fill(noise, cv::RNG::NORMAL, 0, kNoise);
  OwnedPlane<u8> frame(nullptr, {scene.cols, scene.rows});
  cv::Mat(moved + noise).convertTo(asMat(frame), CV_8U);
  return frame;
}

// Over every `step`-th pixel that stays well inside. foundFor(x, y) is a position in the frame.
template <typename FoundFor>
double meanError(Size size, int step, double amount, FoundFor foundFor) {
  // The margin keeps the points away from the borders, where the shots hold reflected pixels. Both
  // sides of the size must exceed 64, or no point is counted and the mean is 0 / 0.
  constexpr int kMargin = 32;
  double sum = 0, count = 0;
  for (int y = kMargin; y < size.height - kMargin; y += step) {
    for (int x = kMargin; x < size.width - kMargin; x += step, ++count) {
      sum += errorOf(amount, cv::Point2f(x, y), foundFor(x, y));
    }
  }
  return sum / count;
}

void reportErrors(double ours, double theirs) {
  std::fprintf(table(), "    mean error: %.3f pixels, OpenCV %.3f\n", ours, theirs);
}

// The members are built in this order: both shots need the picture, and `lent` needs the pool. The
// frame has an amount of 1, which the error measures below must pass too. The pool gets as many
// threads as OpenCV uses, so that both sides work with equal means.
struct Scene {
  cv::Mat picture = texturedScene(kQuarterSize, 24);
  OwnedPlane<u8> reference = shot(picture, 0);
  OwnedPlane<u8> frame = shot(picture, 1);
  OwnedThreadPool pool = ThreadPool_Create(cv::getNumThreads());
  LentPool lent{pool.get()};
};

BENCHMARK(alignCorners) {
  Scene scene;
  Keypoints ours;
  std::vector<cv::KeyPoint> theirs;
  report(measure("DetectFast", [&] { ours = DetectFast(20, true, scene.reference); }),
         measure("cv::FAST", [&] { cv::FAST(asMat(scene.reference), theirs, 20); }), 1);
  // The order counts too: the lists are the same only if they have equal length and agree place by
  // place.
  const bool same = std::ranges::equal(ours, theirs, [](Keypoint a, const cv::KeyPoint& b) {
    return a.x == b.pt.x && a.y == b.pt.y && a.response == b.response;
  });
  std::fprintf(table(), "    %d corners, OpenCV %zu: %s\n", ours.size(), theirs.size(),
               same ? "the same" : "they differ");
}

// Both sides prepare the reference anew for the one frame.
BENCHMARK(alignTracking) {
  Scene scene;
  const LkSettings settings;
  const Detection corners = DetectReferenceCorners({}, scene.reference, Selection::kCounted);
  std::vector<Point<float>> points;
  std::vector<cv::Point2f> from, to;
  for (const Keypoint& corner : corners.keypoints) {
    // Only corners with a 32 x 32 square inside the picture are tracked; one at x = 10 would start
    // at -6 and is skipped. `points` and `from` grow together, so an index means the same corner
    // in both.
    if (!Rect::at({corner.x - 16, corner.y - 16}, {32, 32}).liesIn(kQuarterSize)) continue;
    points.push_back(corner.position());
    from.emplace_back(corner.x, corner.y);
  }

  CowArray<TrackedPoint> tracked;
  const auto track = [&] {
    const auto imagesOf = [](ConstPlane<u8> luma) { return LkImages{AlignMatrixWrap(luma)}; };
    const LkReference reference =
        LkPrepareReference(memory(), imagesOf(scene.reference), points, settings);
    // Unlike assert, CV_Assert stays in release builds, so the call inside it is still made there.
    CV_Assert(LkTrackPyramid(memory(), imagesOf(scene.frame), reference, settings, tracked) == kOk);
  };
  std::vector<u8> found;
  report(measure("prepare and LkTrackPyramid", track),
         measure("cv::calcOpticalFlowPyrLK",
                 [&] {
                   cv::calcOpticalFlowPyrLK(asMat(scene.reference), asMat(scene.frame), from, to,
                                            found, cv::noArray());
                 }),
         1);
  // The errors are those of the last runs. Each tracked entry counts, also where OpenCV's `found`
  // marks the point as lost.
  double ours = 0, theirs = 0;
  for (int i = 0; i < tracked.size(); ++i) {
    ours += errorOf(1, from[i], {tracked[i].position.x, tracked[i].position.y});
    theirs += errorOf(1, from[i], to[i]);
  }
  reportErrors(ours / tracked.size(), theirs / tracked.size());
}

// Every pixel, from a flow of zero, with the same patches and steps and no variational refinement.
BENCHMARK(alignDenseFlow) {
  Scene scene;
  const OwnedPlane<Point<float>> start(nullptr, kQuarterSize, {});
  const OwnedPlane<u8> everywhere(nullptr, patchGridOf(kQuarterSize), 255);
  OwnedPlane<Point<float>> ours;
  const auto findFlow = [&] {
    // A new context in each run puts the setup of the reference into the time, as OpenCV's calc
    // also starts from both images.
    DenseFlowContext context;
    DenseFlowSetPreset(context, DensePreset::kFullSize);
    CV_Assert(DenseFlowSetup(context, memory(), scene.reference) == kOk);
    ours = DenseFlowFrame(context, memory(), scene.frame, start, everywhere);
  };
  const auto search = cv::DISOpticalFlow::create(cv::DISOpticalFlow::PRESET_ULTRAFAST);
  // Scale 0 is the full resolution; the preset itself stops at a coarser one.
  search->setFinestScale(0);
  cv::Mat theirs;
  // `theirs` is released before each run because calc takes a flow of fitting size as its starting
  // point. Later runs would otherwise begin from the finished answer.
  report(measure("dense flow", findFlow),
         measure(
             "cv::DISOpticalFlow",
             [&] { search->calc(asMat(scene.reference), asMat(scene.frame), theirs); },
             [&] { theirs.release(); }),
         1.5);
  // A flow holds displacements, while meanError wants positions, so the pixel itself is added.
  const auto oursAt = [&](int x, int y) {
    return cv::Point2f(x + ours.at(x, y).x, y + ours.at(x, y).y);
  };
  const auto theirsAt = [&](int x, int y) {
    return cv::Point2f(x, y) + theirs.at<cv::Point2f>(y, x);
  };
  reportErrors(meanError(kQuarterSize, 1, 1, oursAt), meanError(kQuarterSize, 1, 1, theirsAt));
}

BENCHMARK(aligners) {
  constexpr int kFrames = 4;
  // One node for every 16 pixels and two more: a width of 4000 gives 252.
  constexpr Size kNodes{kFullSize.width / 16 + 2, kFullSize.height / 16 + 2};
  const cv::Mat picture = texturedScene(kFullSize, 48);
  std::vector<OwnedPlane<u8>> shots;
  std::vector<AlignedFrame> frames;
  OwnedPlane<float> nodes(nullptr, {kNodes.width, 2 * kFrames * kNodes.height});
  // The grids are stacked in one plane, two to a frame: x in block 2 * i and y in the next. Frame
  // 3 has blocks 6 and 7.
  const auto gridAt = [&](int i) { return nodes.crop(Rect::at({0, i * kNodes.height}, kNodes)); };
  for (int i = 0; i < kFrames; ++i) {
    frames.push_back({shots.emplace_back(shot(picture, i)), {gridAt(2 * i), gridAt(2 * i + 1)}});
  }
  const OwnedThreadPool pool = ThreadPool_Create(4);
  const LentPool lent(pool.get());
  OwnedPlane<u8> copy(nullptr, kFullSize), mask(nullptr, kFullSize, 255);
  // Clears a box 1200 wide and 2100 high; the rest of the mask stays 255.
  fillPlane(mask.crop({1400, 900, 2600, 3000}), 0);
  const Timing copying = measure("copying their luma", [&] {
    for (const auto& luma : shots) copyPlane(luma, copy);
  });

  const auto judge = [&](const char* name, decltype(&RunBatchAligner) run, ConstPlane<u8> region) {
    AlignJob job = AlignJobCreate(memory());
    job.frameCount = kFrames;
    job.gridSize = kNodes;
    job.meshSize = 12;
    job.sceneMask = region;
    report(measure(name, [&] { CV_Assert(run(job, frames) == kOk); }), copying);
    double error = 0;
    for (int i = 1; i < kFrames; ++i) {
      // The step equals the node spacing and the margin of 32 is a multiple of it, so each point
      // falls exactly on a node and needs no interpolation: x = 48 reads node 3.
      error += meanError(kFullSize, 16, i, [&grid = frames[i].grid](int x, int y) {
        return cv::Point2f(grid.x.at(x / 16, y / 16), grid.y.at(x / 16, y / 16));
      });
    }
    // Frame 0 is not shaken and is left out of the sum, hence the divisor.
    std::fprintf(table(), "    mean error: %.3f pixels\n", error / (kFrames - 1));
  };
  judge("per-frame aligner, 4 frames", RunPerFrameAligner, {});
  judge("batch aligner, 4 frames", RunBatchAligner, {});
  judge("batch aligner, 4 frames, masked", RunBatchAligner, mask);
}

}  // namespace
}  // namespace lowlux::bench
