#include "core/track/point_follower.h"

#include <algorithm>
#include <array>
#include <cmath>

namespace lowlux {
namespace {

constexpr int kRadius = 10;
constexpr int kMaxIterations = 10;
constexpr i32 kMinCornerness = 20;
constexpr double kMinDeterminant = 256;
constexpr double kCoarseTolerance = 0.4;  // pixels
constexpr double kFineTolerance = 0.04;

constexpr int kFractionBits = Displacement::kFractionBits;
constexpr int kOne = 1 << kFractionBits;

// A window is copied into rows of kPitch samples without a gap. Gradients are 0 wherever a sample
// does not count, so that every sum is one loop of a fixed length that vectors divide.
constexpr int kPitch = 24;
constexpr int kSummed = roundUp((2 * kRadius + 1) * kPitch, 32);
template <typename T>
using Patch = std::array<T, kSummed + kPitch + 1>;

// Areas are given as offsets from the window's centre.
constexpr Rect kWholeWindow{-kRadius, -kRadius, kRadius + 1, kRadius + 1};

Rect offsetsInside(Size size, int x, int y) { return {-x, -y, size.width - x, size.height - y}; }

// The samples of `area` around (x, y), and 0 elsewhere.
template <typename T>
Patch<T> patchAt(ConstPlane<T> plane, int x, int y, const Rect& area) {
  Patch<T> patch{};
  for (int row = area.top; row < area.bottom; ++row) {
    std::copy_n(&plane.at(x + area.left, y + row), area.width(),
                &patch[(row + kRadius) * kPitch + area.left + kRadius]);
  }
  return patch;
}

// A correction in pixels.
struct Step {
  double x;
  double y;

  bool isBelow(double tolerance) const {
    return std::abs(x) < tolerance && std::abs(y) < tolerance;
  }
};

// The window around a point on one level of the anchor, cut off at the level's edges.
class Window {
 public:
  Window(const AnchorLevel& level, int x, int y)
      : level_(level),
        x_(x),
        y_(y),
        area_(kWholeWindow.intersected(offsetsInside(level.samples.size(), x, y))),
        samples_(patchAt<u8>(level.samples, x, y, area_)) {
    countOnly(area_);
    StructureTensor sums;
    for (int i = 0; i < kSummed; ++i) {
      sums.xx += gx_[i] * gx_[i];
      sums.xy += gx_[i] * gy_[i];
      sums.yy += gy_[i] * gy_[i];
    }
    const double count = area_.size().area();
    xx_ = sums.xx / count;
    xy_ = sums.xy / count;
    yy_ = sums.yy / count;
  }

  int x() const { return x_; }
  int y() const { return y_; }

  bool isCorner() const {
    const StructureTensor means{truncateTo<i32>(xx_), truncateTo<i32>(xy_), truncateTo<i32>(yy_)};
    return means.cornerness() >= kMinCornerness;
  }
  bool isSolvable() const { return std::abs(determinant()) >= kMinDeterminant; }

  // The step towards a better match than the frame's window `move` 1/16 pixels away. Samples count
  // when they lie in the frame, with `margin` more to the right and below.
  Step stepFrom(ConstPlane<u8> frame, Displacement move, int margin) {
    const int x = x_ + (move.x >> kFractionBits);
    const int y = y_ + (move.y >> kFractionBits);
    const Size usable{frame.width - margin, frame.height - margin};
    const Rect area = area_.intersected(offsetsInside(usable, x, y));
    if (area != counted_) countOnly(area);
    const Rect read{area.left, area.top, area.right + margin, area.bottom + margin};
    const auto [sumX, sumY] =
        mismatch(patchAt<u8>(frame, x, y, read), move.x & (kOne - 1), move.y & (kOne - 1));
    const double ex = static_cast<double>(sumX) / kOne / area.size().area();
    const double ey = static_cast<double>(sumY) / kOne / area.size().area();
    return {(yy_ * ex - xy_ * ey) / determinant(), (xx_ * ey - xy_ * ex) / determinant()};
  }

 private:
  double determinant() const { return xx_ * yy_ - xy_ * xy_; }

  void countOnly(const Rect& area) {
    counted_ = area;
    gx_ = patchAt<i8>(level_.gradients.x, x_, y_, area);
    gy_ = patchAt<i8>(level_.gradients.y, x_, y_, area);
  }

  // The sums of (anchor - frame) times each gradient, in 1/16; the frame is interpolated.
  std::array<i32, 2> mismatch(const Patch<u8>& frame, int fx, int fy) const {
    const u16 w00 = (kOne - fx) * (kOne - fy);
    const u16 w01 = fx * (kOne - fy);
    const u16 w10 = (kOne - fx) * fy;
    const u16 w11 = fx * fy;
    i32 sumX = 0;
    i32 sumY = 0;
    for (int i = 0; i < kSummed; ++i) {
      const u16 blend = w00 * frame[i] + w01 * frame[i + 1] + w10 * frame[i + kPitch] +
                        w11 * frame[i + kPitch + 1] + kOne / 2;
      const i16 difference = kOne * samples_[i] - (blend >> kFractionBits);
      sumX += difference * i16{gx_[i]};
      sumY += difference * i16{gy_[i]};
    }
    return {sumX, sumY};
  }

  const AnchorLevel& level_;
  int x_;
  int y_;
  Rect area_;
  Rect counted_;
  Patch<u8> samples_;
  Patch<i8> gx_;
  Patch<i8> gy_;
  double xx_;
  double xy_;
  double yy_;
};

// A point that moves by a window's radius on one level is lost, unless that brings it back near its
// place in the anchor.
bool ranAway(Point<int> start, Point<int> end) {
  const auto isFar = [](Point<int> move) {
    return std::abs(move.x) >= kRadius || std::abs(move.y) >= kRadius;
  };
  return isFar(end - start) && isFar(end);
}

// Both searches start from a move by whole pixels of their level.
std::optional<Point<int>> searchWholePixels(Window& window, ConstPlane<u8> frame,
                                            Point<int> start) {
  if (!window.isSolvable()) return std::nullopt;
  Point<int> move = start;
  for (int i = 0; i < kMaxIterations; ++i) {
    const Step step = window.stepFrom(frame, {move.x * kOne, move.y * kOne}, 0);
    move = {roundTo<int>(move.x + step.x), roundTo<int>(move.y + step.y)};
    const int x = window.x() + move.x;
    const int y = window.y() + move.y;
    if (x < 1 || x >= frame.width - 1 || y < 1 || y >= frame.height) return std::nullopt;
    if (step.isBelow(kCoarseTolerance)) break;
  }
  if (ranAway(start, move)) return std::nullopt;
  return move;
}

std::optional<Displacement> searchFractions(Window& window, ConstPlane<u8> frame,
                                            Point<int> start) {
  if (!window.isSolvable()) return std::nullopt;
  Displacement move{start.x * kOne, start.y * kOne};
  for (int i = 0; i < kMaxIterations; ++i) {
    const Step step = window.stepFrom(frame, move, 1);
    // The half is added whatever the sign: a point may settle 1/16 pixel high.
    move.x += truncateTo<int>(kOne * step.x + 0.5);
    move.y += truncateTo<int>(kOne * step.y + 0.5);
    const int x = window.x() + (move.x >> kFractionBits);
    const int y = window.y() + (move.y >> kFractionBits);
    if (x < 3 || x >= frame.width - 3 || y < 3 || y > frame.height - 3) return std::nullopt;
    if (step.isBelow(kFineTolerance)) break;
  }
  if (ranAway(start, {move.x >> kFractionBits, move.y >> kFractionBits})) return std::nullopt;
  return move;
}

}  // namespace

std::optional<Displacement> followPoint(std::span<const AnchorLevel> anchor,
                                        std::span<const Plane<const u8>> frame, int x, int y) {
  if (x < 2 || x >= frame[0].width - 2 || y < 2 || y > frame[0].height - 2) return std::nullopt;
  Window finest(anchor[0], x, y);
  if (!finest.isCorner()) return std::nullopt;

  Point<int> guess;
  for (std::size_t level = anchor.size() - 1; level > 0; --level) {
    Window window(anchor[level], x >> level, y >> level);
    const auto move = searchWholePixels(window, frame[level], guess);
    if (!move) return std::nullopt;
    guess = *move * 2;
  }
  return searchFractions(finest, frame[0], guess);
}

}  // namespace lowlux
