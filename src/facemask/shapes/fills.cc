/*
 * Draws discs, ellipses, their halves and polygons into a mask, flat or fading. The round shapes
 * walk the pixels of a disc; halves add a side test against the chord between the first and last
 * point, and ellipses a test against their foci. Polygons go row by row instead: the crossings of
 * a row are sorted, and the columns between each pair are filled. For graded shapes a radius of 0
 * is turned away before the fading divides by it.
 */
#include "facemask/shapes/fills.h"

#include "base/memory/buffer.h"

namespace lowlux::facemask {
namespace {

constexpr float kHalfShapeFade = 0.6f;

// Rests on the rule that the distances to both foci add up to the long axis. For the points
// (0,50), (50,80) and (100,50) the centre is (50,50), the half axes are 50 and 30, and the foci
// lie 40 to either side, the root of 2500 - 900. The tip (50,80) then measures 50 + 50 = 100 and
// is just inside.
class Ellipse {
 public:
  explicit Ellipse(const ThreePoints& points) : centre_(midpoint(points[0], points[2])) {
    const int first = lengthOf(points[0] - centre_);
    const int second = lengthOf(points[1] - centre_);
    major_ = std::max(first, second);
    minor_ = std::min(first, second);
    // The minor half axis is the smaller one, so this also catches a major one of 0, by which the
    // offset of the foci would be divided.
    if (isFlat()) return;
    const u32 focus = MaskISqrt(static_cast<u32>(square(major_) - square(minor_)));
    toFocus_ = scaled(points[second > first ? 1 : 0] - centre_, focus, major_);
  }

  bool isFlat() const { return minor_ == 0; }
  Disc outerDisc() const { return {centre_, major_}; }

  // These two take a pixel of the outer disc. The half shapes leave the rim of the inner disc to
  // the foci.
  bool holds(MaskPoint pixel) const {
    return squaredLength(pixel - centre_) <= square(minor_) || isNearFoci(pixel - centre_);
  }
  bool halfHolds(MaskPoint pixel) const {
    return squaredLength(pixel - centre_) < square(minor_) || isNearFoci(pixel - centre_);
  }

 private:
  bool isNearFoci(MaskPoint offset) const {
    return lengthOf(offset - toFocus_) + lengthOf(offset + toFocus_) <= 2 * major_;
  }

  MaskPoint centre_;
  MaskPoint toFocus_;
  int major_;
  int minor_;
};

template <typename Visit>
void forEachInHalf(Size size, const Disc& disc, const ThreePoints& points, Visit visit) {
  const MaskPoint chord = points[2] - points[0];
  const auto sideOf = [&](MaskPoint point) {
    const MaskPoint offset = point - points[0];
    return i64{offset.x} * chord.y - i64{offset.y} * chord.x;
  };
  const i64 wanted = sideOf(points[1]);
  forEachInDisc(size, disc, [&](MaskPoint pixel) {
    // Equal signs leave the xor's sign bit clear, and equal values give 0, which drops the
    // parallel line. With the chord from (0,0) to (10,0) and the middle point (5,5), the wanted
    // side is -50: (3,2) gives -20 and is visited, while (3,5) gives -50 and (3,-2) gives 20, and
    // both are skipped.
    if ((sideOf(pixel) ^ wanted) > 0) visit(pixel);
  });
}

Disc discOver(const ThreePoints& points) {
  const MaskPoint centre = midpoint(points[0], points[2]);
  return {centre, lengthOf(points[0] - centre)};
}

u8 faded(u8 value, float distance, int radius) {
  return truncateTo<u8>(value * (1 - distance / static_cast<float>(radius)));
}

template <typename Holds>
Rect fillGradedHalf(MaskPlaneView mask, const Disc& disc, const ThreePoints& points, u8 value,
                    Holds holds) {
  Rect box = boxAt(disc.centre);
  forEachInHalf(mask.size(), disc, points, [&](MaskPoint pixel) {
    // The box takes in the whole half disc, even pixels that an ellipse leaves out, so it can be
    // larger than what is drawn.
    box = widened(box, pixel);
    if (!holds(pixel)) return;
    at(mask, pixel) = faded(value, kHalfShapeFade * fineLengthOf(pixel - disc.centre), disc.radius);
  });
  return {box.left, box.top, std::min(box.right + 1, mask.width),
          std::min(box.bottom + 1, mask.height)};
}

// The columns at which the polygon's edges cross a row, in ascending order.
std::span<i64> crossingsOf(std::span<const MaskPoint> points, int y, std::span<i64> room) {
  std::size_t count = 0;
  MaskPoint previous = points.back();
  for (const MaskPoint point : points) {
    // A point on the row counts as below it, so an outline that passes through the row at a vertex
    // crosses it once, and the edge divided by is never level. For a rectangle from (2,1) to
    // (8,5), row 3 crosses at 2 and 8, and columns 2 to 7 are filled.
    if ((point.y < y) != (previous.y < y)) {
      const MaskPoint edge = previous - point;
      room[count++] = point.x + i64{y - point.y} * edge.x / edge.y;
    } else if (y == 0 && point.y == 0 && previous.y == 0) {
      room[count++] = point.x;
    }
    previous = point;
  }
  std::ranges::sort(room.first(count));
  return room.first(count);
}

}  // namespace

void MaskFillDisc(MaskPlaneView mask, const Disc& disc, u8 value) {
  forEachInDisc(mask.size(), disc, [&](MaskPoint pixel) { at(mask, pixel) = value; });
}

void MaskFillEllipse(MaskPlaneView mask, const ThreePoints& points, u8 value) {
  const Ellipse ellipse(points);
  if (ellipse.isFlat()) return;
  forEachInDisc(mask.size(), ellipse.outerDisc(), [&](MaskPoint pixel) {
    if (ellipse.holds(pixel)) at(mask, pixel) = value;
  });
}

void MaskFillHalfDisc(MaskPlaneView mask, const ThreePoints& points, u8 value) {
  forEachInHalf(mask.size(), discOver(points), points,
                [&](MaskPoint pixel) { at(mask, pixel) = value; });
}

void MaskFillHalfEllipse(MaskPlaneView mask, const ThreePoints& points, u8 value) {
  const Ellipse ellipse(points);
  if (ellipse.isFlat()) return;
  forEachInHalf(mask.size(), ellipse.outerDisc(), points, [&](MaskPoint pixel) {
    if (ellipse.halfHolds(pixel)) at(mask, pixel) = value;
  });
}

void MaskFillDiscGraded(MaskPlaneView mask, const Disc& disc, MaskPoint peak, u8 value) {
  MaskFillDiscGraded2(mask, disc, peak, peak, value);
}

void MaskFillDiscGraded2(MaskPlaneView mask, const Disc& disc, MaskPoint peak, MaskPoint otherPeak,
                         u8 value) {
  if (disc.radius == 0) return;
  forEachInDisc(mask.size(), disc, [&](MaskPoint pixel) {
    // The farther peak counts, so with two peaks the brightest spot lies midway. For peaks 20
    // apart and a radius of 50, a value of 200 gives about 160 there and about 120 at either peak.
    const float distance = std::max(fineLengthOf(pixel - peak), fineLengthOf(pixel - otherPeak));
    at(mask, pixel) = faded(value, distance, disc.radius);
  });
}

Rect MaskFillHalfDiscGraded(MaskPlaneView mask, const ThreePoints& points, u8 value) {
  const Disc disc = discOver(points);
  if (disc.radius == 0) return boxAt(disc.centre);
  return fillGradedHalf(mask, disc, points, value, [](MaskPoint) { return true; });
}

Rect MaskFillHalfEllipseGraded(MaskPlaneView mask, const ThreePoints& points, u8 value) {
  const Ellipse ellipse(points);
  if (ellipse.isFlat()) return boxAt(ellipse.outerDisc().centre);
  return fillGradedHalf(mask, ellipse.outerDisc(), points, value,
                        [&](MaskPoint pixel) { return ellipse.halfHolds(pixel); });
}

void MaskFillPolygon(MemoryManager* memory, MaskPlaneView mask, const Rect& clip,
                     std::span<const MaskPoint> points, u8 value) {
  if (points.empty()) return;
  Buffer<i64> room(memory, points.size());
  const Rect area = clippedTo(clip, mask.size());
  for (int y = area.top; y < area.bottom; ++y) {
    const std::span<const i64> crossings = crossingsOf(points, y, room);
    for (std::size_t i = 0; i + 1 < crossings.size(); i += 2) {
      const i64 end = std::min<i64>(crossings[i + 1], area.right);
      for (i64 x = std::max<i64>(crossings[i], area.left); x < end; ++x) mask.row(y)[x] = value;
    }
  }
}

}  // namespace lowlux::facemask
