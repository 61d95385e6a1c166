#include <cstdlib>

#include "gloaming/align/dense/dense_level.h"

namespace lowlux::gloaming::align {
namespace {

// A descent that leads further than this has lost its way.
constexpr i64 kMaxDescent = 2 * kOnePixel;

// Frame minus reference over a patch.
struct Residual {
  std::array<i16, kPatchArea> differences;
  i32 sum;
  i32 cost;  // the sum of squares, less what a change of brightness explains
};

// One patch of the reference, to be tried at several places in the frame.
class PatchMatcher {
 public:
  PatchMatcher(const FlowLevel& level, Point<int> patch)
      : frame_(level.frame),
        corner_(patch * level.reference.stride),
        statistics_(level.reference.patches.at(patch.x, patch.y)),
        pixels_(patchAt(level.reference.image.view(), corner_)),
        dx_(patchAt(level.reference.dx.view(), corner_)),
        dy_(patchAt(level.reference.dy.view(), corner_)) {}

  Residual residualAt(FixedFlow flow) const {
    const FixedFlow at = corner_ * kOnePixel + clamped(flow);
    const Point<int> whole{at.x >> kFlowBits, at.y >> kFlowBits};
    const auto [fx, fy] = at - whole * kOnePixel;
    const u16 w11 = (fx * fy) >> 20;
    const u16 w10 = (fx * (kOnePixel - fy)) >> 20;
    const u16 w01 = ((kOnePixel - fx) * fy) >> 20;
    const u16 w00 = 256 - w11 - w10 - w01;
    const auto left = patchAt<kPatchSize + 1>(frame_, whole);
    const auto right = patchAt<kPatchSize + 1>(frame_, whole + Point<int>{1, 0});

    Residual residual;
    i16 sum = 0;
    i32 squares = 0;
    for (int i = 0; i < kPatchArea; ++i) {
      const u16 mix = w00 * left[i] + w10 * right[i] + w01 * left[i + kPatchSize] +
                      w11 * right[i + kPatchSize] + 128;
      const i16 difference = (mix >> 8) - pixels_[i];
      residual.differences[i] = difference;
      sum += difference;
      squares += difference * difference;
    }
    residual.sum = sum;
    residual.cost = squares - sum * sum / kPatchArea;
    return residual;
  }

  // Steps downhill from `start`, whose residual is given, for as long as the cost falls.
  FixedFlow descend(FixedFlow start, Residual residual, int iterations) const {
    FixedFlow flow = start;
    i32 best = std::numeric_limits<i32>::max();
    for (int i = 0; i < iterations; ++i) {
      if (i > 0) residual = residualAt(flow);
      flow = stepped(clamped(flow), residual);
      if (residual.cost >= best) break;
      best = residual.cost;
    }
    const bool isNear = std::abs(i64{flow.x} - start.x) < kMaxDescent &&
                        std::abs(i64{flow.y} - start.y) < kMaxDescent;
    return isNear ? flow : start;
  }

 private:
  // So that the patch still touches the frame.
  FixedFlow clamped(FixedFlow flow) const {
    const auto limit = [](i32 shift, int corner, int length) {
      return std::clamp(shift, (1 - kPatchSize - corner) * kOnePixel,
                        (length - 1 - corner) * kOnePixel);
    };
    return {limit(flow.x, corner_.x, frame_.width), limit(flow.y, corner_.y, frame_.height)};
  }

  FixedFlow stepped(FixedFlow flow, const Residual& residual) const {
    i32 alongX = 0, alongY = 0;
    for (int i = 0; i < kPatchArea; ++i) {
      alongX += residual.differences[i] * dx_[i];
      alongY += residual.differences[i] * dy_[i];
    }
    const i64 gx = alongX - ((residual.sum * statistics_.sumIx) >> 6);
    const i64 gy = alongY - ((residual.sum * statistics_.sumIy) >> 6);
    const auto moved = [&](i32 from, i32 byX, i32 byY) {
      return clampTo<i32>(from - ((gx * byX + gy * byY + (1 << 15)) >> 16));
    };
    return {moved(flow.x, statistics_.invH11, statistics_.invH12),
            moved(flow.y, statistics_.invH12, statistics_.invH22)};
  }

  Plane<const u8> frame_;
  Point<int> corner_;
  PatchStatistics statistics_;
  std::array<u8, kPatchArea> pixels_;
  std::array<i16, kPatchArea> dx_;
  std::array<i16, kPatchArea> dy_;
};

// `direction` is 1 forward and -1 backward; `done` counts the entries of the band before this one.
// A neighbour is only asked when it cannot belong to another band, which may be changing it.
void searchPatch(const FlowLevel& level, Point<int> patch, FixedFlow flow, int direction, int done,
                 int iterations) {
  const Plane<FixedFlow> flows = level.patchFlow;
  const PatchMatcher matcher(level, patch);
  Residual residual = matcher.residualAt(flow);
  const auto tryNeighbour = [&](int j, int i) {
    if (j < 0 || j >= flows.width || i < 0 || i >= flows.height || flows.at(j, i) == flow) return;
    const Residual other = matcher.residualAt(flows.at(j, i));
    if (other.cost >= residual.cost) return;
    flow = flows.at(j, i);
    residual = other;
  };
  if (done > 0) tryNeighbour(patch.x - direction, patch.y);
  if (done > flows.width) tryNeighbour(patch.x, patch.y - direction);
  flows.at(patch.x, patch.y) = matcher.descend(flow, residual, iterations);
}

void SearchPatchesForward(const FlowLevel& level, const ActivePatches& active, Range band,
                          int iterations) {
  for (int entry = band.begin; entry < band.end; ++entry) {
    const Point<int> patch = active[entry];
    const Point<int> centre =
        patch * level.reference.stride + Point<int>{kPatchSize / 2, kPatchSize / 2};
    searchPatch(level, patch, level.pixelFlow.at(centre.x, centre.y), 1, entry - band.begin,
                iterations);
  }
}

// The band counts from the end of the list.
void SearchPatchesBackward(const FlowLevel& level, const ActivePatches& active, Range band,
                           int iterations) {
  for (int entry = band.begin; entry < band.end; ++entry) {
    const Point<int> patch = active[active.size() - 1 - entry];
    searchPatch(level, patch, level.patchFlow.at(patch.x, patch.y), -1, entry - band.begin,
                iterations);
  }
}

}  // namespace

void PatchInverseSearch(const FlowLevel& level, const ActivePatches& active, int iterations) {
  for (const auto pass : {SearchPatchesForward, SearchPatchesBackward}) {
    forPatchBands(active.size(), [&](Range band) { pass(level, active, band, iterations); });
  }
}

}  // namespace lowlux::gloaming::align
