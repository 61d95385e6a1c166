// What the resizers share: where a destination index falls in the source, the walk down the rows,
// and chroma that is picked instead of blended.
#pragma once

#include <cmath>
#include <utility>

#include "toolkit/resize/row_kernels.h"

namespace lowlux::toolkit {

// Two neighbouring source indices, or one twice at an edge, and the weight of the second.
struct Tap {
  int first;
  int second;
  int weight;
};

// The centres of pixels lie on half integers. In single precision.
struct HalfPixelAxis {
  int srcSize;
  int dstSize;
  bool fused = false;

  Tap operator()(int index) const {
    const float scale = float(srcSize) / float(dstSize);
    const float centre = float(index) + 0.5f;
    const float position = fused ? std::fma(centre, scale, -0.5f) : centre * scale - 0.5f;
    if (position < 0) return {0, 0, 0};
    const int first = truncateTo<int>(position);
    return {std::min(first, srcSize - 1), std::min(first + 1, srcSize - 1),
            truncateTo<int>((position - float(first)) * kFullWeight)};
  }
};

// The first pixels coincide, and the step between two is truncated to `fractionBits`, 8 or more.
class FixedStepAxis {
 public:
  FixedStepAxis(int srcSize, int dstSize, int fractionBits = 16)
      : last_(srcSize - 1), bits_(fractionBits), step_((i64{srcSize} << fractionBits) / dstSize) {}

  Tap operator()(int index) const {
    const i64 position = index * step_;
    const i64 first = position >> bits_;
    if (first >= last_) return {last_, last_, 0};
    const i64 weightOfFirst = (((first + 1) << bits_) - position) >> (bits_ - 8);
    return {int(first), int(first + 1), kFullWeight - int(weightOfFirst)};
  }

 private:
  int last_;
  int bits_;
  i64 step_;
};

// For each y of `rows`, has makeRow(source row, buffer) fill those of the two buffers that do not
// hold the right rows yet, and calls emit(y, upper, lower, weight of the lower).
template <typename Axis, typename MakeRow, typename Emit>
void walkRows(Range rows, Axis axis, u8* upper, u8* lower, MakeRow makeRow, Emit emit) {
  Tap held{-1, -1, 0};
  for (int y = rows.begin; y < rows.end; ++y) {
    const Tap tap = axis(y);
    if (tap.first != held.first && tap.first == held.second) {
      std::swap(upper, lower);
      std::swap(held.first, held.second);
    }
    if (tap.first != held.first) makeRow(tap.first, upper);
    if (tap.second != held.second) makeRow(tap.second, lower);
    held = tap;
    emit(y, upper, lower, tap.weight);
  }
}

inline LooseU16* asWords(u8* bytes) { return reinterpret_cast<LooseU16*>(bytes); }

// One channel of a plane: `size` samples that lie `stride` bytes apart along a row.
template <typename Byte>
struct Samples {
  Byte* data;
  Size size;
  int pitch;
  int stride;

  Byte& at(int x, int y) const { return data[i64{y} * pitch + i64{x} * stride]; }
};

template <typename Byte>
Samples<Byte> channelOf(Plane<Byte> plane, int offset = 0, int stride = 1) {
  return {plane.data + offset, {plane.width / stride, plane.height}, plane.pitch, stride};
}

// dst(x, y) = src(columnOf(x), rowOf(y)) in those rows; past its end the source repeats its edge.
// An image with a side of one pixel may have no chroma at all, and then counts as grey.
template <typename Byte, typename ColumnOf, typename RowOf>
void pickSamples(Samples<Byte> src, Samples<u8> dst, Range rows, ColumnOf columnOf, RowOf rowOf) {
  constexpr u8 kGrey = 128;
  const bool hasSamples = src.size.width > 0 && src.size.height > 0;
  for (int y = rows.begin; y < rows.end; ++y) {
    const int row = std::min<int>(rowOf(y), src.size.height - 1);
    for (int x = 0; x < dst.size.width; ++x) {
      dst.at(x, y) =
          hasSamples ? src.at(std::min<int>(columnOf(x), src.size.width - 1), row) : kGrey;
    }
  }
}

// For an axis on which two pixels share a chroma sample: from the index of a destination's sample
// to that of the source's under its first pixel.
template <typename Axis>
auto chromaAlong(Axis axis) {
  return [axis](int index) { return axis(2 * index).first / 2; };
}

}  // namespace lowlux::toolkit
