#include "core/fusion/ghost_detector.h"

#include <algorithm>
#include <array>
#include <utility>

#include "base/log.h"
#include "base/parallel.h"
#include "imagelib/filters/box_filter.h"
#include "kernels/border.h"

namespace lowlux {
namespace {

constexpr int kCensusRadius = 5;
constexpr int kNeighbours = (2 * kCensusRadius + 1) * (2 * kCensusRadius + 1);
constexpr int kSmallRadius = 2;
constexpr int kLargeRadius = 7;
// How far a neighbour may lie from the centre's small or large mean and still be like it.
constexpr int kSmallTolerance = 20;
constexpr int kLargeTolerance = 1;
constexpr float kMapScale = 2.107438f;  // 255 / kNeighbours

// Black around the frame: room for the census, and for the large window on the smallest frame.
constexpr int kBorder = kLargeRadius + 1;
// Pixels are compared, or skipped, in runs that fill a vector register or two.
constexpr int kRun = 32;
// More bands than threads, since motion is seldom spread evenly over the picture.
constexpr int kBands = 4 * kParts;

template <typename T>
using Run = std::array<T, kRun>;

// The frame with a border, widened to whole runs.
OwnedPlane<u8> paddedFrame(MemoryManager* memory, ConstPlane<u8> frame) {
  const Size size{roundUp(frame.width, kRun) + 2 * kBorder, frame.height + 2 * kBorder};
  OwnedPlane<u8> padded(memory, size);
  padPlane(frame, padded, {kBorder, kBorder}, Border::kConstant);
  return padded;
}

// Less 128, since not every processor compares unsigned bytes in one step.
OwnedPlane<i8> signedMean(MemoryManager* memory, ConstPlane<u8> plane, int radius) {
  OwnedPlane<u8> mean(memory, plane.size());
  wicken::boxFilterU8(memory, plane, mean, radius);
  return mappedPlane<i8>(
      memory, [](u8 value) { return value - 128; }, mean);
}

// The values that are like the centres of a run.
struct Likeness {
  Run<i8> lowest, highest;

  Likeness(const i8* centres, int tolerance) {
    for (int i = 0; i < kRun; ++i) {
      lowest[i] = std::max<i8>(centres[i], -128 + tolerance) - tolerance;
      highest[i] = std::min<i8>(centres[i], 127 - tolerance) + tolerance;
    }
  }

  // -1 for darker, 0 for alike, 1 for brighter.
  i8 verdict(int i, i8 value) const { return (value > highest[i]) - (value < lowest[i]); }
};

// One frame's census of the run that begins at (x, y).
struct Census {
  const i8* centres;
  std::ptrdiff_t pitch;
  Likeness small, large;

  Census(ConstPlane<i8> smallMean, ConstPlane<i8> largeMean, int x, int y)
      : centres(&smallMean.at(x + kBorder, y + kBorder)),
        pitch(smallMean.pitch),
        small(centres, kSmallTolerance),
        large(&largeMean.at(x + kBorder, y + kBorder), kLargeTolerance) {}
};

// Judging the neighbours anew takes a few byte comparisons for a whole run, which is quicker than
// reading stored verdicts would be.
Run<u8> countChanges(const Census& a, const Census& b) {
  Run<u8> changes;
  changes.fill(kNeighbours);
  for (int dy = -kCensusRadius; dy <= kCensusRadius; ++dy) {
    for (int dx = -kCensusRadius; dx <= kCensusRadius; ++dx) {
      const i8* inA = a.centres + dy * a.pitch + dx;
      const i8* inB = b.centres + dy * b.pitch + dx;
      for (int i = 0; i < kRun; ++i) {
        changes[i] -= (a.small.verdict(i, inA[i]) == b.small.verdict(i, inB[i])) |
                      (a.large.verdict(i, inA[i]) == b.large.verdict(i, inB[i]));
      }
    }
  }
  return changes;
}

bool anyMarked(const u8* mask, int count) {
  u8 highest = 0;
  for (int i = 0; i < count; ++i) highest = std::max(highest, mask[i]);
  return highest == 255;
}

}  // namespace

GhostDetector::GhostDetector(MemoryManager* memory, std::span<const ConstPlane<u8>> frames,
                             ConstPlane<u8> motionMask)
    : motionMask_(motionMask),
      smallMeans_(frames.size()),
      largeMeans_(frames.size()),
      maps_(frames.size()) {
  runParts(static_cast<int>(frames.size()), [&](int k) {
    const OwnedPlane<u8> padded = paddedFrame(memory, frames[k]);
    smallMeans_[k] = signedMean(memory, padded, kSmallRadius);
    largeMeans_[k] = signedMean(memory, padded, kLargeRadius);
    maps_[k] = OwnedPlane<u8>(memory, motionMask.size(), 0);
  });
}

Result GhostDetector::ghostDetectSetReference(int idxRef) {
  const int nInput = static_cast<int>(maps_.size());
  if (!WK_Assert((0 <= idxRef) && (idxRef < nInput))) return kInvalidArgument;
  if (idxRef == baseline_) return kOk;

  // The difference is symmetric, so the old baseline and the new one only exchange their maps.
  const int previous = std::exchange(baseline_, idxRef);
  if (previous != kNoBaseline) std::swap(maps_[previous], maps_[baseline_]);
  parallelFor({0, motionMask_.height}, kBands, [&](Range rows) {
    for (int frame = 0; frame < nInput; ++frame) {
      if (frame != baseline_ && frame != previous) match(frame, rows);
    }
  });
  return kOk;
}

void GhostDetector::match(int frame, Range rows) {
  for (int y = rows.begin; y < rows.end; ++y) {
    for (int x = 0; x < motionMask_.width; x += kRun) {
      const u8* mask = &motionMask_.at(x, y);
      const int count = std::min(kRun, motionMask_.width - x);
      if (!anyMarked(mask, count)) continue;
      const Run<u8> changes = countChanges({smallMeans_[baseline_], largeMeans_[baseline_], x, y},
                                           {smallMeans_[frame], largeMeans_[frame], x, y});
      mapRow(
          &maps_[frame].at(x, y), count,
          [](u8 mark, u8 changed) {
            return mark == 255 ? static_cast<int>(changed * kMapScale) : 0;
          },
          mask, changes.data());
    }
  }
}

}  // namespace lowlux
