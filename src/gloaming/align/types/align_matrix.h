// The images of the alignment: rectangles that know the larger buffer they lie in, so that a
// window may reach into the margin around them.
#pragma once

#include <memory>

#include "base/image.h"
#include "base/plane_ops.h"
#include "gloaming/align/types/cow_array.h"
#include "kernels/border.h"
#include "kernels/turn.h"

namespace lowlux::gloaming::align {

// Copies and sub-views share the elements, and keep them alive unless they were only wrapped.
template <typename T>
struct AlignMatrix {
  Plane<T> whole;
  Rect roi;
  std::shared_ptr<const void> owner;

  Plane<T> plane() const { return whole.crop(roi); }
  Size size() const { return roi.size(); }
  bool empty() const { return roi.empty(); }
  AlignMatrix<const T> readOnly() const { return {whole, roi, owner}; }
};

using GrayMatrix = AlignMatrix<const u8>;
// A copy views the same pixels.
// Also: AlignMatrixArrayAssignViews.
using AlignMatrixArray = CowArray<GrayMatrix>;

struct Margins {
  int top = 0;
  int bottom = 0;
  int left = 0;
  int right = 0;

  static constexpr Margins around(Size by) { return {by.height, by.height, by.width, by.width}; }
  constexpr Margins operator-() const { return {-top, -bottom, -left, -right}; }
  constexpr Rect addedTo(const Rect& rect) const {
    return {rect.left - left, rect.top - top, rect.right + right, rect.bottom + bottom};
  }
};

template <typename T>
AlignMatrix<T> AlignMatrixWrap(Plane<T> plane) {
  if (plane.empty() || !plane.data) return {};
  return {plane, Rect::of(plane.size()), nullptr};
}

inline AlignMatrix<u8> AlignMatrixWrapImage(ImageRecord image) {
  return AlignMatrixWrap(lumaOf(image));
}

// Uncleared; a pitch of 0 packs the rows. Empty for an empty size. Throws std::bad_alloc.
template <typename T>
AlignMatrix<T> AlignMatrixCreate(MemoryManager* memory, Size size, int pitch = 0) {
  if (Rect::of(size).empty()) return {};
  pitch = std::max(pitch, size.width);
  const auto buffer = std::make_shared<Buffer<T>>(memory, i64{pitch} * size.height);
  return {{buffer->data(), size.width, size.height, pitch}, Rect::of(size), buffer};
}

template <typename T>
void AlignMatrixInit(AlignMatrix<T>& matrix) {
  matrix = {};
}
// The elements go with the last matrix that shares them.
template <typename T>
void AlignMatrixRelease(AlignMatrix<T>& matrix) {
  AlignMatrixInit(matrix);
}

// No elements are copied. `src` may lie in the buffer of `dst`.
template <typename T>
AlignMatrix<T>& AlignMatrixAssign(const AlignMatrix<T>& src, AlignMatrix<T>& dst) {
  return dst = src;
}

// Empty unless `rect` lies in the source.
template <typename T>
AlignMatrix<T> AlignMatrixSubView(const AlignMatrix<T>& source, const Rect& rect) {
  if (!rect.liesIn(source.size())) return {};
  const Point<int> origin{source.roi.left + rect.left, source.roi.top + rect.top};
  return {source.whole, Rect::at(origin, rect.size()), source.owner};
}

struct RoiLocation {
  Size wholeSize;
  Point<int> offset;
};

template <typename T>
RoiLocation AlignMatrixLocateRoi(const AlignMatrix<T>& matrix) {
  return {matrix.whole.size(), {matrix.roi.left, matrix.roi.top}};
}

// Grows the view as far as its buffer reaches; negative margins shrink it.
template <typename T>
void AlignMatrixAdjustRoi(AlignMatrix<T>& matrix, const Margins& margins) {
  matrix.roi = clippedTo(margins.addedTo(matrix.roi), matrix.whole.size());
  if (matrix.empty()) matrix = {};
}

// These two do nothing when the sizes do not fit.
template <typename Source, typename T>
void AlignMatrixCopyData(const AlignMatrix<Source>& src, AlignMatrix<T> dst) {
  if (src.size() == dst.size()) copyPlane(src.plane(), dst.plane());
}

template <typename Source, typename T>
void AlignMatrixTranspose(const AlignMatrix<Source>& src, AlignMatrix<T> dst) {
  if (dst.size() == Size{src.size().height, src.size().width})
    transposePlane(src.plane(), dst.plane());
}

// Puts `src` at `origin` in `dst`, where it may lie already, and fills the rest of `dst`: with
// zeros under kConstant; under kMirror with as many reflections as it takes.
template <typename Source, typename T>
void AlignMatrixCopyMakeBorder(const AlignMatrix<Source>& src, AlignMatrix<T> dst,
                               Point<int> origin, Border border) {
  if (src.empty()) return;
  if (border != Border::kMirror) return padPlane(src.plane(), dst.plane(), origin, border);

  const Plane<T> padded = dst.plane();
  Rect filled = Rect::at(origin, src.size());
  copyPlane(src.plane(), padded.crop(filled));
  // One reflection reaches one element less far than the image is long.
  const Size reach{std::max(filled.width() - 1, 1), std::max(filled.height() - 1, 1)};
  while (filled.size() != padded.size()) {
    const Rect next = clippedTo(Margins::around(reach).addedTo(filled), padded.size());
    const Point<int> inner{filled.left - next.left, filled.top - next.top};
    extendPlane(padded.crop(next), Rect::at(inner, filled.size()), Border::kMirror);
    filled = next;
  }
}

// An uncleared image with room for a margin on every side.
AlignMatrix<u8> createWithMargin(MemoryManager* memory, Size size, Size margin);
// Fills all of the image's buffer that lies outside it.
void fillMargin(AlignMatrix<u8> image, Border border);
GrayMatrix copyWithMargin(MemoryManager* memory, ConstPlane<u8> image, Size margin, Border border);

}  // namespace lowlux::gloaming::align
