// The toolkit: plain image operations that know nothing of bursts. There is no road through it;
// each header stands alone, and this one has what they share.
//
//   convert/   converters.h lists the pairs of formats, a line each; one loop (converter.cc) reads
//              a run of pixels, does the colour arithmetic and writes it
//   resize/    half_pixel.h and fixed_step.h are bilinear, and differ in where they sample;
//              bicubic.h
//   rotate/    quarter turns and mirrors
//   filter/    3 x 3 windows, box means, Gaussians, integrals, differences, affine warps
//
// convert_engine.h and resize_engine.h run the same kernels in bands on a task pool. A capture gets
// here only through drova/mask/, which resizes, turns and converts a frame for its network.
//
// The operations check null pointers first, then formats and sizes. One that fails has written
// nothing. None throws, logs or keeps state. The widths of planes count bytes.
#pragma once

#include <optional>

#include "base/plane.h"

namespace lowlux::toolkit {

enum ImgStatus {
  ImgOk = 0,
  ImgErrNull = -1,
  ImgErrUnsupported = -2,  // a format, a size, or too little scratch
  ImgErrNoMemory = -5,
  ImgErrPool = -6,
};

template <typename... T>
constexpr bool anyNull(Plane<T>... planes) {
  return (!planes.data || ...);
}

// The part of a caller's rectangle that lies in a plane; without one, all of the plane.
constexpr Rect clippedOrWhole(std::optional<Rect> rect, Size size) {
  const Rect clipped = clippedTo(rect.value_or(Rect::of(size)), size);
  return clipped.empty() ? Rect{} : clipped;
}

// The check of an operation on planes of one size.
template <typename First, typename... Others>
constexpr ImgStatus checkPlanes(Size smallest, Plane<First> first, Plane<Others>... others) {
  if (anyNull(first, others...)) return ImgErrNull;
  const bool fits = covers(first.size(), smallest) && ((others.size() == first.size()) && ...);
  return fits ? ImgOk : ImgErrUnsupported;
}

}  // namespace lowlux::toolkit
