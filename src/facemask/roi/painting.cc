#include "facemask/roi/painting.h"

#include <cstdlib>
#include <optional>

#include "facemask/raster/runs.h"
#include "facemask/roi/flood.h"

namespace lowlux::facemask {
namespace {

// The inclusive box of the matching pixels in a rectangle.
std::optional<Rect> matchesIn(ConstMask plane, const Rect& rect, PixelMatch match) {
  std::optional<Rect> box;
  forEachPixel(rect, [&](MaskPoint pixel) {
    if (match(at(plane, pixel))) box = widened(box.value_or(boxAt(pixel)), pixel);
  });
  return box;
}

// From the end of the top or bottom edge to `lastRow`, through each row's outermost match that is
// no further in than the last one. `outward` is -1 on the left and 1 on the right.
void drawChain(const MaskRoiPlane& plane, const Rect& box, MaskPoint anchor, int lastRow,
               int outward, PixelMatch match, PixelMap map) {
  for (int y = anchor.y; y != lastRow;) {
    y += y < lastRow ? 1 : -1;
    const std::optional<Rect> row = matchesIn(plane, {box.left, y, box.right + 1, y + 1}, match);
    if (!row) continue;
    const MaskPoint end{outward < 0 ? row->left : row->right, y};
    if ((end.x - anchor.x) * outward >= 0)
      MaskRoiDrawLine(plane, std::exchange(anchor, end), end, map);
  }
}

// Inclusive columns in the row |code|; code + 1 is the next row onward and 1 - code the one back.
struct MaskFillSpan {
  int left;
  int right;
  int code;
};

class SpanFill {
 public:
  SpanFill(MaskPlaneView area, MaskPoint seed, u8 value, std::span<i64> stack)
      : area_(area), target_(at(area, seed)), value_(value), stack_(stack), box_(boxAt(seed)) {
    const int left = fillOutward(seed.x, seed.y, -1);
    const int right = fillOutward(seed.x + 1, seed.y, 1);
    push({left, right, seed.y + 1});
    if (seed.y > 0) push({left, right, 1 - seed.y});
  }

  void finish() {
    while (used_ > 0) {
      used_ -= kWords;
      visit({int(stack_[used_]), int(stack_[used_ + 1]), int(stack_[used_ + 2])});
    }
  }

  i64 count() const { return count_; }
  Rect box() const { return exclusive(box_); }

 private:
  static constexpr std::size_t kWords = 3;

  void paint(int x, int y) {
    area_.at(x, y) = value_;
    box_ = widened(box_, {x, y});
    ++count_;
  }

  // Returns the last column filled, or the one before `x`.
  int fillOutward(int x, int y, int step) {
    for (; within(x, 0, area_.width - 1) && area_.at(x, y) == target_; x += step) paint(x, y);
    return x - step;
  }

  void push(MaskFillSpan span) {
    if (std::abs(span.code) >= area_.height || used_ + kWords >= stack_.size()) return;
    for (const int word : {span.left, span.right, span.code}) stack_[used_++] = word;
  }

  void pushOverhang(MaskFillSpan span) {
    if (span.left <= span.right) push({span.left, span.right, span.code + 1});
    if (span.left < span.right) push({span.left, span.right, 1 - span.code});
  }

  void visit(MaskFillSpan span) {
    const int y = std::abs(span.code);
    pushOverhang({fillOutward(span.left - 1, y, -1), span.left - 1, span.code});
    pushOverhang({span.right + 1, fillOutward(span.right + 1, y, 1), span.code});
    const auto isTarget = [&](int i) { return area_.at(span.left + i, y) == target_; };
    forEachRun(span.right - span.left + 1, isTarget, [&](Range run) {
      for (int i = run.begin; i < run.end; ++i) paint(span.left + i, y);
      push({span.left + run.begin, span.left + run.end - 1, span.code + 1});
    });
  }

  MaskPlaneView area_;
  u8 target_;
  u8 value_;
  std::span<i64> stack_;
  std::size_t used_ = 0;
  i64 count_ = 0;
  Rect box_;
};

MaskPoint originOf(const Rect& rect) { return {rect.left, rect.top}; }

}  // namespace

void MaskRoiDrawLine(MaskPlaneView plane, MaskPoint from, MaskPoint to, PixelMap map) {
  const MaskPoint line = to - from;
  const i64 steps = std::max(std::abs(line.x), std::abs(line.y));
  for (i64 k = 0; steps > 0 && k <= steps; ++k) {
    u8& pixel = plane.at(static_cast<int>((from.x * steps + k * line.x) / steps),
                         static_cast<int>((from.y * steps + k * line.y) / steps));
    pixel = map(pixel);
  }
}

void MaskRoiPlaneHullOutline(const MaskRoiPlane& plane, PixelMatch match, PixelMap map) {
  const std::optional<Rect> box = matchesIn(plane, plane.roi, match);
  if (!box) return;
  const auto edgeIn = [&](const Rect& line) { return *matchesIn(plane, exclusive(line), match); };
  const Rect top = edgeIn({box->left, box->top, box->right, box->top});
  const Rect bottom = edgeIn({box->left, box->bottom, box->right, box->bottom});
  const Rect left = edgeIn({box->left, box->top, box->left, box->bottom});
  const Rect right = edgeIn({box->right, box->top, box->right, box->bottom});
  for (const Rect& edge : {top, bottom, left, right}) {
    forEachPixel(exclusive(edge),
                 [&](MaskPoint pixel) { at(plane, pixel) = map(at(plane, pixel)); });
  }
  drawChain(plane, *box, {top.left, top.top}, left.top, -1, match, map);
  drawChain(plane, *box, {bottom.left, bottom.top}, left.bottom, -1, match, map);
  drawChain(plane, *box, {top.right, top.top}, right.top, 1, match, map);
  drawChain(plane, *box, {bottom.right, bottom.top}, right.bottom, 1, match, map);
}

i64 MaskRoiPlaneFloodFill(MemoryManager* memory, MaskRoiPlane& plane, MaskPoint seed,
                          PixelMatch match, PixelMap map) {
  if (!contains(plane.roi, seed)) return 0;
  const MaskPoint origin = originOf(plane.roi);
  Rect box = boxAt(seed);
  i64 count = 0;
  const auto fill = [&](MaskPoint inRegion) {
    u8& pixel = at(plane, origin + inRegion);
    const u8 value = match(pixel) ? map(pixel) : pixel;
    if (std::exchange(pixel, value) == value) return false;
    box = widened(box, origin + inRegion);
    ++count;
    return true;
  };
  try {
    Flood(memory, plane.roi.size()).spread(seed - origin, fill);
  } catch (const std::bad_alloc&) {
    return 0;
  }
  plane.roi = exclusive(box);
  return count;
}

i64 MaskRoiPlaneSpanFill(MaskRoiPlane& plane, MaskPoint seed, u8 target, u8 value,
                         std::span<i64> stack) {
  if (!contains(plane.roi, seed) || at(plane, seed) != target || value == target) return 0;
  const MaskPoint origin = originOf(plane.roi);
  SpanFill fill(plane.crop(plane.roi), seed - origin, value, stack);
  fill.finish();
  plane.roi = Rect::at(origin + originOf(fill.box()), fill.box().size());
  return fill.count();
}

}  // namespace lowlux::facemask
