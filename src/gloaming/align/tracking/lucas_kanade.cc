/*
 * Finds where the points of a reference image lie in a frame, coarse to fine. LkPrepareReference
 * stores each point's window, slopes and tensor per pyramid level; LkTrackPyramid builds the
 * frame's pyramid and, band by band, has trackThroughLevels call LkSolvePoint on one level after
 * another. The state they share is TrackedPoint::position, held in the pixels of the image being
 * searched and converted at each change of image. The reference must be prepared first, with the
 * same settings and image sizes.
 */
#include "gloaming/align/tracking/lucas_kanade.h"

#include <cfloat>
#include <cmath>

#include "base/parallel.h"
#include "gloaming/align/types/reductions.h"

namespace lowlux::gloaming::align {
namespace {

constexpr int kPointBands = 8;
constexpr float kOscillation = 0.01f;

// The crop of the quarter image starts four windows into the frame, that of the full size one.
Point<float> toFullSize(Point<float> point, Size window) {
  // Four windows of offset less the one already cropped leave three: with a window 21 wide, x = 10
  // becomes 40 + 63 = 103.
  return {4 * point.x + 3 * window.width, 4 * point.y + 3 * window.height};
}

// Follows the windows of one level into an image.
class WindowFollower {
 public:
  WindowFollower(ConstPlane<u8> image, const LevelPatches& patches, const LkSettings& settings)
      : size_(image.size()),
        patches_(patches),
        settings_(settings),
        sampler_(image, patches.layout),
        samples_(patches.layout.length()) {}

  // False when the window has too little texture or leaves the image.
  bool follow(int point, Point<float>& position) {
    const PatchTensor& tensor = patches_.tensors[point];
    // A point whose reference window had no place keeps an all-zero tensor and stops here, so the
    // division below does not meet a zero determinant.
    if (tensor.determinant < FLT_EPSILON || tensor.minEigenvalue < settings_.minEigenvalue) {
      return false;
    }
    const float inverse = 1 / tensor.determinant;
    const Point<float> centre = patches_.layout.centre();
    Point<float> corner = position - centre;
    Point<float> previous;
    for (int count = 0; count < settings_.maxCount; ++count) {
      // If the window leaves the image midway, the position keeps the last step taken, though the
      // result is false.
      const auto place = placeWindow(corner, patches_.layout.size, size_);
      if (!place) return false;
      const Point<float> b = mismatch(point, *place);
      // Solves tensor x step = -b by Cramer's rule. Both sides carry kSumScale, which cancels in
      // the quotient.
      const Point<float> step{(tensor.xy * b.y - tensor.yy * b.x) * inverse,
                              (tensor.xy * b.x - tensor.xx * b.y) * inverse};
      corner = corner + step;
      position = corner + centre;
      if (isShort(step)) break;
      const Point<float> both = step + previous;
      // Two steps that nearly cancel mean the search hops across the minimum, so it settles
      // halfway: after -0.305 and then 0.3 it goes back by 0.15. Without the count test, a first
      // step of (0.008, 0.008), longer than the default epsilon, would pass for such a hop.
      if (count > 0 && std::abs(both.x) < kOscillation && std::abs(both.y) < kOscillation) {
        position = position - step * 0.5f;
        break;
      }
      previous = step;
    }
    return true;
  }

 private:
  bool isShort(Point<float> step) const {
    const double x = step.x, y = step.y;
    return x * x + y * y <= settings_.epsilon * settings_.epsilon;
  }

  // The sums of (image - reference) x the reference's slopes.
  Point<float> mismatch(int point, const WindowPlace& place) {
    sampler_.sample(place, samples_.data());
    Point<i64> total;
    // A 32-bit sum holds for one chunk only: a difference reaches 255 x 32 = 8160, and with slopes
    // up to 16 x 255 = 4080, 64 products come to 2130739200, just under 2^31.
    for (int chunk = 0; chunk < patches_.layout.length(); chunk += WindowLayout::kChunk) {
      const i16* const samples = samples_.data() + chunk;
      const i16* const reference = patches_.intensities.row(point) + chunk;
      const i16* const dx = patches_.dx.row(point) + chunk;
      const i16* const dy = patches_.dy.row(point) + chunk;
      i32 x = 0, y = 0;
      for (int i = 0; i < WindowLayout::kChunk; ++i) {
        const i16 difference = static_cast<i16>(samples[i] - reference[i]);
        x += difference * dx[i];
        y += difference * dy[i];
      }
      total = total + Point<i64>{x, y};
    }
    return Point<float>{static_cast<float>(total.x), static_cast<float>(total.y)} * kSumScale;
  }

  Size size_;
  const LevelPatches& patches_;
  const LkSettings& settings_;
  WindowSampler sampler_;
  std::vector<i16> samples_;
};

// Where the search on a level starts, from where that on the coarser one ended.
Point<float> carriedDown(Point<float> coarse, Point<float> reference) {
  const Point<float> coarseReference{std::floor(reference.x * 0.5f),
                                     std::floor(reference.y * 0.5f)};
  return reference + (coarse - coarseReference) * 2;
}

void trackThroughLevels(const AlignMatrixArray& pyramid, const LkReference& reference,
                        const LkSettings& settings, Range points, std::span<TrackedPoint> tracked) {
  const int top = pyramid.size() - 1;
  for (int level = top; level >= 0; --level) {
    const LevelPatches& patches = reference.levels[level];
    for (int i = points.begin; i < points.end; ++i) {
      Point<float>& position = tracked[i].position;
      // The coarsest level starts at the reference point and replaces whatever position was there;
      // each finer one takes over the estimate even of a point that could not be followed.
      position = level == top ? patches.points[i] : carriedDown(position, patches.points[i]);
    }
    LkSolvePoint(pyramid[level].plane(), patches, settings, level == 0, points, tracked);
  }
}

GrayMatrix withMarginOf(MemoryManager* memory, const GrayMatrix& image, Size margin,
                        Border border = Border::kMirror) {
  // An existing margin is used as it is, so the pixels around a cropped view stay the frame's own,
  // and `border` matters only for a copy.
  if (image.empty() || Margins::around(margin).addedTo(image.roi).liesIn(image.whole.size())) {
    return image;
  }
  return copyWithMargin(memory, image.plane(), margin, border);
}

}  // namespace

AlignMatrixArray LkBuildPyramid(MemoryManager* memory, const GrayMatrix& image, Size window,
                                int maxLevel, Border border, bool reuse) {
  AlignMatrixArray pyramid;
  pyramid.Append(reuse ? withMarginOf(memory, image, window, border)
                       : copyWithMargin(memory, image.plane(), window, border));
  for (int level = 1; level <= maxLevel; ++level) {
    const Plane<const u8> finer = pyramid[level - 1].plane();
    const Size size = finer.size().halved();
    // The first level is kept whatever its size. For 160 x 120 and a window of 21 x 21, 80 x 60
    // and 40 x 30 follow, and 20 x 15 ends the pyramid.
    if (size.width <= window.width || size.height <= window.height) break;
    const AlignMatrix<u8> coarser = createWithMargin(memory, size, window);
    HalfDown(finer, coarser.plane());
    fillMargin(coarser, border);
    pyramid.Append(coarser.readOnly());
  }
  return pyramid;
}

LkReference LkPrepareReference(MemoryManager* memory, const LkImages& images,
                               std::span<const Point<float>> points, const LkSettings& settings) {
  const Size window = settings.window;
  const auto patchesOf = [&](const GrayMatrix& image, auto convert) {
    std::vector<Point<float>> converted(points.size());
    std::ranges::transform(points, converted.begin(), convert);
    return PrecomputeReferencePatches(memory, image.plane(), std::move(converted), window);
  };
  LkReference reference;
  // No points leave `levels` empty, which LkTrackPyramid refuses with kInvalidArgument.
  if (points.empty()) return reference;
  float scale = 1;
  for (const auto& level : LkBuildPyramid(memory, images.image, window, settings.maxLevel)) {
    reference.levels.push_back(patchesOf(level, [&](Point<float> point) { return point * scale; }));
    scale /= 2;
  }
  if (!images.fullSize.empty()) {
    reference.fullSize = patchesOf(withMarginOf(memory, images.fullSize, window),
                                   [&](Point<float> point) { return toFullSize(point, window); });
  }
  return reference;
}

void LkSolvePoint(ConstPlane<u8> image, const LevelPatches& patches, const LkSettings& settings,
                  bool isDecisive, Range points, std::span<TrackedPoint> tracked) {
  WindowFollower follower(image, patches, settings);
  for (int i = points.begin; i < points.end; ++i) {
    // Each level overwrites this, so the value from the last one solved remains.
    if (settings.reportsEigenvalues) tracked[i].error = patches.tensors[i].minEigenvalue;
    // follow() stands first because it moves the position; placed after `isDecisive`, it would be
    // skipped wherever that is false.
    if (!follower.follow(i, tracked[i].position) && isDecisive) tracked[i].found = false;
  }
}

Result LkTrackPyramid(MemoryManager* memory, const LkImages& frame, const LkReference& reference,
                      const LkSettings& settings, CowArray<TrackedPoint>& tracked) {
  const Size window = settings.window;
  if (window.width < 2 || window.height < 2 || reference.levels.empty()) return kInvalidArgument;
  const AlignMatrixArray pyramid = LkBuildPyramid(memory, frame.image, window, settings.maxLevel);
  assert(pyramid.size() == std::ssize(reference.levels));
  const GrayMatrix fullSize = withMarginOf(memory, frame.fullSize, window);

  const LevelPatches& finest = reference.levels.front();
  tracked = CowArray<TrackedPoint>::CreateWithSize(static_cast<int>(finest.points.size()));
  // Taken once, before the bands start, because edit() may replace the block; each band then
  // writes only its own points in this span.
  const std::span<TrackedPoint> all = tracked.edit();
  parallelFor({0, tracked.size()}, kPointBands, [&](Range points) {
    trackThroughLevels(pyramid, reference, settings, points, all);
    if (!fullSize.empty()) {
      for (TrackedPoint& point : all.subspan(points.begin, points.size())) {
        point.position = toFullSize(point.position, window);
      }
      if (!settings.refinesAtFullSize) return;
      // Not decisive, so a point that fails here keeps the `found` that level 0 gave it.
      LkSolvePoint(fullSize.plane(), reference.fullSize, settings, false, points, all);
    } else if (pyramid.size() == 1) {  // No coarser level gave a start, so the search runs twice.
      LkSolvePoint(pyramid[0].plane(), finest, settings, false, points, all);
    }
  });
  return kOk;
}

}  // namespace lowlux::gloaming::align
