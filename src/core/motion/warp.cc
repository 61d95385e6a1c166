#include "core/motion/warp.h"

#include <array>
#include <functional>
#include <numeric>
#include <vector>

#include "base/parallel.h"
#include "base/plane_ops.h"
#include "core/motion/warp_blocks.h"
#include "imagelib/resample/shifted_copy.h"

namespace lowlux {
namespace {

// A motion model in single precision.
class Mapping {
 public:
  explicit Mapping(const MotionModel& model) {
    std::ranges::copy(model.A, A_.begin());
    std::ranges::copy(model.t, t_.begin());
    std::ranges::copy(model.p, p_.begin());
  }

  // In both, a point at or beyond the horizon stays where it is.
  Point<i64> nearestPixel(int x, int y) const {
    const float den = 1 - p_[0] * x - p_[1] * y;
    if (!(den > 0)) return {x, y};
    return {roundTo<i32>(numerator(0, x, y) / den), roundTo<i32>(numerator(1, x, y) / den)};
  }
  Point<i64> subpixelDisplacement(int x, int y) const {
    const float den = static_cast<float>(1.0 - p_[0] * x - p_[1] * y);
    if (!(den > 0)) return {0, 0};
    return {truncateTo<i32>(kWarpSubpixels * (numerator(0, x, y) / den)) - i64{kWarpSubpixels} * x,
            truncateTo<i32>(kWarpSubpixels * (numerator(1, x, y) / den)) - i64{kWarpSubpixels} * y};
  }

 private:
  float numerator(int axis, int x, int y) const {
    return A_[2 * axis] * x + A_[2 * axis + 1] * y + t_[axis];
  }

  std::array<float, 4> A_;
  std::array<float, 2> t_;
  std::array<float, 2> p_;
};

// The shift by whole pixels to which the mapping rounds at all four corners, if there is one.
std::optional<Point<i64>> wholeShiftOf(const Mapping& mapping, Size size) {
  const Point<i64> shift = mapping.nearestPixel(0, 0);
  const auto follows = [&](int x, int y) {
    return mapping.nearestPixel(x, y) == Point<i64>{shift.x + x, shift.y + y};
  };
  if (follows(size.width, 0) && follows(0, size.height) && follows(size.width, size.height)) {
    return shift;
  }
  return std::nullopt;
}

Rect moved(const Rect& rect, int dx, int dy) {
  return {rect.left + dx, rect.top + dy, rect.right + dx, rect.bottom + dy};
}

// Returns the rectangle that was written; nothing for a format that cannot be copied so.
std::optional<Rect> copyShifted(const ImageRecord& src, ImageRecord dst, Point<i64> shift,
                                const Rect& area) {
  const Rect whole = Rect::of(sizeOf(dst));
  const int dx = static_cast<int>(std::clamp<i64>(shift.x, -whole.right, whole.right));
  const int dy = static_cast<int>(std::clamp<i64>(shift.y, -whole.bottom, whole.bottom));
  const Rect to = area.intersected(moved(whole, -dx, -dy));
  if (to.empty()) return Rect{};
  if (to == whole && wicken::imageCopyRegion(src, whole, dst, whole) == kOk) return to;
  if (wicken::imageCopyShifted(src, moved(to, dx, dy), dst, to) == kOk) return to;
  return std::nullopt;
}

// Where one coordinate of a block's edge lies in the source, in subpixels.
struct Edge {
  i64 from;
  i64 to;

  bool ascends() const { return from < to; }
};

// Of `count` pixels along two opposite, ascending edges, those that lie in [0, limit) on both.
Range pixelsInside(const std::array<Edge, 2>& edges, int count, i64 limit) {
  Range inside{0, count};
  for (const Edge& edge : edges) {
    const auto firstReaching = [&](i64 position) {
      const i64 distance = std::max<i64>(position - edge.from, 0);
      return static_cast<int>(
          std::min<i64>(ceilDiv(distance * kWarpBlockSize, edge.to - edge.from), count));
    };
    if (edge.from < 0) inside.begin = std::max(inside.begin, firstReaching(0));
    if (edge.to >= limit) inside.end = std::min(inside.end, firstReaching(limit));
  }
  return inside;
}

// The pixels of a block whose four source samples lie in a frame of `size`, counted from the
// block's origin. Nothing for a block that the mapping mirrors or collapses.
std::optional<Rect> partWithSource(const WarpBlock& block, Size extent, Size size) {
  const auto edge = [](int origin, i64 fromDisplacement, i64 toDisplacement) {
    return Edge{i64{kWarpSubpixels} * origin + fromDisplacement,
                i64{kWarpSubpixels} * (origin + kWarpBlockSize) + toDisplacement};
  };
  const std::array across{edge(block.left, block.dx.topLeft, block.dx.topRight),
                          edge(block.left, block.dx.bottomLeft, block.dx.bottomRight)};
  const std::array down{edge(block.top, block.dy.topLeft, block.dy.bottomLeft),
                        edge(block.top, block.dy.topRight, block.dy.bottomRight)};
  if (!std::ranges::all_of(across, &Edge::ascends) || !std::ranges::all_of(down, &Edge::ascends)) {
    return std::nullopt;
  }
  const i64 lastColumn = i64{kWarpSubpixels} * (size.width - 1);
  const i64 lastRow = i64{kWarpSubpixels} * (size.height - 1);
  const Range rows = pixelsInside(down, extent.height, lastRow);
  Range columns = pixelsInside(across, extent.width, lastColumn);
  // The last pixel of a group is led by its neighbour, possibly to just beyond the edge.
  const bool reachesEdge = std::max(across[0].to, across[1].to) >= lastColumn;
  if (reachesEdge && columns.end > 0 && columns.end % kWarpGroupSize == 0) --columns.end;
  return Rect{columns.begin, rows.begin, columns.end, rows.end};
}

// Moves the sides of `valid` to those sides of `part` that lie within `block`. A block of which
// nothing is left moves only the sides behind which it has vanished entirely.
void narrow(Rect& valid, const Rect& block, const Rect& part) {
  const auto moves = [&](int side, int near, int far) {
    return part.empty() ? side == far : side != near;
  };
  const Rect cut = valid.intersected(part);
  if (moves(part.left, block.left, block.right)) valid.left = cut.left;
  if (moves(part.top, block.top, block.bottom)) valid.top = cut.top;
  if (moves(part.right, block.right, block.left)) valid.right = cut.right;
  if (moves(part.bottom, block.bottom, block.top)) valid.bottom = cut.bottom;
}

WarpBlock blockAt(const Mapping& mapping, int left, int top) {
  const Point<i64> a = mapping.subpixelDisplacement(left, top);
  const Point<i64> b = mapping.subpixelDisplacement(left + kWarpBlockSize, top);
  const Point<i64> c = mapping.subpixelDisplacement(left, top + kWarpBlockSize);
  const Point<i64> d = mapping.subpixelDisplacement(left + kWarpBlockSize, top + kWarpBlockSize);
  return {left, top, {a.x, b.x, c.x, d.x}, {a.y, b.y, c.y, d.y}, {}};
}

// The blocks at row `top` that have something to write, the bounds of those that leave something
// unwritten, and the rectangle that all of them leave valid.
struct Strip {
  std::vector<WarpBlock> blocks;
  std::vector<Rect> incomplete;
  Rect valid;
};

Strip stripAt(const Mapping& mapping, int top, const Rect& area, Size size) {
  const Rect whole = Rect::of(size);
  Strip strip{{}, {}, whole};
  for (int left = roundDown(area.left, kWarpBlockSize); left < area.right; left += kWarpBlockSize) {
    const Rect bounds = whole.intersected({left, top, left + kWarpBlockSize, top + kWarpBlockSize});
    WarpBlock block = blockAt(mapping, left, top);
    const std::optional<Rect> part = partWithSource(block, bounds.size(), size);
    if (part != Rect::of(bounds.size())) strip.incomplete.push_back(bounds);
    if (!part) continue;
    narrow(strip.valid, bounds, moved(*part, left, top));
    block.part = part->intersected(moved(area, -left, -top));
    if (!block.part.empty()) strip.blocks.push_back(block);
  }
  return strip;
}

// How many planes have a byte for each pixel, among the formats that are warped.
int fullPlanesOf(PixelFormat format) {
  if (format == kI444) return 3;
  return format == kGray8 || isSemiPlanar420(format) ? 1 : 0;
}

bool isMosaic(PixelFormat format) { return kBayer10 <= format && format < kBayer10 + 4; }

// The image library's "grey" raw images have three samples a pixel.
Plane<i16> triplesOf(ImageRecord image) {
  image.u32Format = kGray16;
  image.i32Width *= 3;
  return planeOf<i16>(image, 0);
}

void warpBlocks(const ImageRecord& src, ImageRecord dst, std::span<const WarpBlock> blocks) {
  const PixelFormat format = src.u32Format;
  for (int plane = 0; plane < fullPlanesOf(format); ++plane) {
    warpSamples(planeOf(src, plane), planeOf(dst, plane), blocks);
  }
  if (isSemiPlanar420(format)) warpChromaPairs(chromaOf(src), chromaOf(dst), blocks);
  if (isMosaic(format)) warpMosaic(planeOf<i16>(src, 0), planeOf<i16>(dst, 0), blocks);
  if (format == kGray10Packed) warpTriples(triplesOf(src), triplesOf(dst), blocks);
}

void copyRegion(const ImageRecord& src, ImageRecord dst, const Rect& region) {
  copyPlane(lumaOf(src).crop(region), lumaOf(dst).crop(region));
  const Rect pairs{region.left, region.top / 2, region.right, region.bottom / 2};
  copyPlane(chromaOf(src).crop(pairs), chromaOf(dst).crop(pairs));
}

// What a pixel without a source gets: nothing, or that of `src` at the same place.
enum class Uncovered { kLeft, kCopied };

Rect warpInBlocks(const ImageRecord& src, ImageRecord dst, const Mapping& mapping, const Rect& area,
                  Uncovered uncovered) {
  const Rect whole = Rect::of(sizeOf(dst));
  if (area.empty()) return whole;
  const int firstStrip = area.top / kWarpBlockSize;
  std::vector<Rect> valid(ceilDiv(area.bottom, kWarpBlockSize) - firstStrip);
  const Range strips{0, static_cast<int>(valid.size())};
  parallelFor(strips, partsFor(area.size()), [&](Range share) {
    for (int i = share.begin; i < share.end; ++i) {
      const Strip strip = stripAt(mapping, (firstStrip + i) * kWarpBlockSize, area, sizeOf(dst));
      if (uncovered == Uncovered::kCopied) {
        for (const Rect& region : strip.incomplete) copyRegion(src, dst, region);
      }
      warpBlocks(src, dst, strip.blocks);
      valid[i] = strip.valid;
    }
  });
  return std::accumulate(valid.begin(), valid.end(), whole, std::mem_fn(&Rect::intersected));
}

}  // namespace

Rect warpImage(const ImageRecord& src, ImageRecord dst, const MotionModel& model,
               std::optional<Rect> area) {
  const Mapping mapping(model);
  const Rect whole = Rect::of(sizeOf(dst));
  const Rect wanted = area.value_or(whole).intersected(whole);
  if (const std::optional<Point<i64>> shift = wholeShiftOf(mapping, sizeOf(dst))) {
    if (const std::optional<Rect> written = copyShifted(src, dst, *shift, wanted)) {
      return area ? *written : whole;
    }
  }
  return warpInBlocks(src, dst, mapping, wanted, Uncovered::kLeft);
}

Rect warpFrame(ImageRecord& frame, ImageRecord& spare, const MotionModel& model) {
  const Mapping mapping(model);
  const Rect whole = Rect::of(sizeOf(frame));
  const std::optional<Point<i64>> shift = wholeShiftOf(mapping, sizeOf(frame));
  if (shift == Point<i64>{}) return whole;
  std::optional<Rect> valid;
  if (shift) {
    copyRegion(frame, spare, whole);
    valid = copyShifted(frame, spare, *shift, whole);
  }
  if (!valid) valid = warpInBlocks(frame, spare, mapping, whole, Uncovered::kCopied);
  std::swap(frame, spare);
  return *valid;
}

void copyImageOutsideRect(ConstPlane<u8> src, Plane<u8> dst, const Rect& rect) {
  const Rect kept = clippedTo(rect, dst.size());
  if (kept.empty()) return copyPlane(src, dst);
  for (const Rect& side : {Rect{0, 0, dst.width, kept.top},  //
                           Rect{0, kept.top, kept.left, kept.bottom},
                           Rect{kept.right, kept.top, dst.width, kept.bottom},
                           Rect{0, kept.bottom, dst.width, dst.height}}) {
    if (!side.empty()) copyPlane(src.crop(side), dst.crop(side));
  }
}

void copyImageOutsideRect(const ImageRecord& src, ImageRecord dst, const Rect& rect) {
  const PixelFormat format = src.u32Format;
  if (format != dst.u32Format || sizeOf(src) != sizeOf(dst) || isSemiPlanar420(format)) return;
  for (int plane = 0; plane < fullPlanesOf(format); ++plane) {
    copyImageOutsideRect(planeOf(src, plane), planeOf(dst, plane), rect);
  }
}

}  // namespace lowlux
