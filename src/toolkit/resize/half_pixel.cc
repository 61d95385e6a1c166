/*
 * Resizes single planes, 4:2:0 images and bands of their rows, blending or taking the nearer luma
 * sample and picking chroma. The public functions lead to resizePlane, resize420 or resizeToI420,
 * which test pointers, then scratch, then sizes, and write only after that. resizeRows puts the
 * column table and two row buffers in the scratch and lets walkRows fill and combine them. Bands
 * that do not overlap write separate luma rows, so they can run side by side if each has its own
 * scratch.
 */
#include "toolkit/resize/half_pixel.h"

#include <array>

#include "toolkit/record_planes.h"
#include "toolkit/resize/sampling.h"

namespace lowlux::toolkit {
namespace {

constexpr Size kLargestSource{1 << 16, 1 << 16};  // the column table has 16 bits
// Three 16-bit column entries take 6 bytes and two rows of 16-bit sums take 4.
constexpr i64 kPlaneScratchPerColumn = 10;

enum class Method { kBilinear, kNearest };

// The scratch comes by reference so that the caller goes on behind the table. The result points
// into that memory and is valid only as long as it is.
ColumnTable makeColumnTable(Scratch& scratch, HalfPixelAxis axis) {
  LooseU16* const left = takeU16(scratch, axis.dstSize);
  LooseU16* const right = takeU16(scratch, axis.dstSize);
  LooseU16* const weight = takeU16(scratch, axis.dstSize);
  for (int x = 0; x < axis.dstSize; ++x) {
    const Tap tap = axis(x);
    left[x] = tap.first;
    right[x] = tap.second;
    weight[x] = tap.weight;
  }
  return {left, right, weight};
}

void resizeRows(Scratch scratch, ConstPlane<u8> src, Plane<u8> dst, Range rows, Method method,
                bool fusedColumns) {
  const int width = dst.width;
  const ColumnTable columns = makeColumnTable(scratch, {src.width, width, fusedColumns});
  // makeRow and emit must follow the same method: the nearest rows hold plain bytes, the bilinear
  // ones 16-bit sums. Both fit the 2 * width bytes set aside for a row.
  const auto makeRow = [&](int y, u8* row) {
    if (method == Method::kNearest) return ImgResizeRowNearest(src.row(y), row, width, columns);
    ImgResizeRowInterp(src.row(y), asWords(row), width, columns);
  };
  const auto emit = [&](int y, u8* a, u8* b, int weight) {
    if (method == Method::kNearest) return ImgResizeRowSelect(a, b, dst.row(y), width, weight);
    ImgResizeRowBlend(asWords(a), asWords(b), dst.row(y), width, weight);
  };
  u8* const upper = takeBytes(scratch, 2 * width);
  // The axis spans the full heights, not those of the band, so a row gets the same taps whichever
  // band it falls in.
  walkRows(rows, HalfPixelAxis{src.height, dst.height}, upper, scratch.data(), makeRow, emit);
}

bool canResize(Size src, Size dst, Range rows) {
  // The last index of a side of 65536 is 65535, the largest that a table entry holds.
  return covers(src, {1, 1}) && covers(kLargestSource, src) && rows.begin >= 0 &&
         rows.end <= dst.height;
}

ImgStatus resizePlane(Scratch scratch, ConstPlane<u8> src, Plane<u8> dst, Range rows,
                      Method method) {
  if (anyNull(src, dst)) return ImgErrNull;
  if (const ImgStatus failure = checkScratch(scratch, kPlaneScratchPerColumn * dst.width)) {
    return failure;
  }
  // An empty destination succeeds even where the source or the rows would be refused, but null
  // planes and a short scratch are reported first.
  if (dst.empty()) return ImgOk;
  if (!canResize(src.size(), dst.size(), rows)) return ImgErrUnsupported;
  resizeRows(scratch, src, dst, rows, method, true);
  return ImgOk;
}

// The two chroma channels of an image read as kNv21 or kI420.
std::array<Samples<u8>, 2> chromaChannelsOf(ImageRecord image, PixelFormat format) {
  const auto channel = [&](int plane, int offset, int stride) {
    // For a luma pitch of 640 a missing chroma pitch becomes 640 with pairs, whose stride is 2,
    // and 320 with separate planes.
    const int pitch =
        image.i32Pitch[plane] ? image.i32Pitch[plane] : image.i32Pitch[0] * stride / 2;
    return Samples<u8>{
        image.ppu8Plane[plane] + offset, {image.i32Width / 2, image.i32Height / 2}, pitch, stride};
  };
  // The channels go by their place in the pair, not by U and V. As source and destination are
  // split alike, the order of the bytes is carried over.
  if (format == kNv21) return {channel(1, 0, 2), channel(1, 1, 2)};
  return {channel(1, 0, 1), channel(2, 0, 1)};
}

ImgStatus resize420(Scratch scratch, const ImageRecord* src, ImageRecord* dst, PixelFormat format,
                    Range rows, Method method) {
  // The records are tested before hasPlanesOf, which looks into them.
  if (!src || !dst || !hasPlanesOf(format, *src) || !hasPlanesOf(format, *dst)) return ImgErrNull;
  const ConstPlane<u8> from = planeAs(kGray8, *src);
  const Plane<u8> to = planeAs(kGray8, *dst);
  if (const ImgStatus failure = checkScratch(scratch, halfPixelScratchBytes(to.width))) {
    return failure;
  }
  if (to.empty()) return ImgOk;
  if (!canResize(from.size(), to.size(), rows)) return ImgErrUnsupported;

  // The luma needs 10 bytes a column, less than the 12 checked above. The chroma needs none.
  resizeRows(scratch, from, to, rows, method, false);
  for (int i = 0; i < 2; ++i) {
    pickSamples(chromaChannelsOf(*src, format)[i], chromaChannelsOf(*dst, format)[i],
                {rows.begin / 2, rows.end / 2}, chromaAlong(HalfPixelAxis{from.width, to.width}),
                chromaAlong(HalfPixelAxis{from.height, to.height}));
  }
  return ImgOk;
}

// A null image gives an empty range, which leaves it to the called function to return ImgErrNull.
Range allRowsOf(const ImageRecord* image) { return {0, image ? image->i32Height : 0}; }

// From the first sample on, in a step that is rounded to 16 fraction bits.
auto roundedSteps(int srcSize, int dstSize) {
  // Half the divisor is added to round to nearest: 5 samples to 3 give a step of 109227, and the
  // indices 0, 1 and 2 pick samples 0, 1 and 3. The 64-bit step also keeps the product with the
  // index from overflowing an int.
  const i64 step = ((i64{srcSize} << 16) + dstSize / 2) / dstSize;
  return [step](int index) { return static_cast<int>(index * step >> 16); };
}

ImgStatus resizeToI420(Scratch scratch, i64 scratchBytes, PixelFormat format, ConstPlane<u8> luma,
                       ConstPlane<u8> pairs, Plane<u8> y, Plane<u8> u, Plane<u8> v) {
  if (anyNull(luma, pairs, y, u, v)) return ImgErrNull;
  if (const ImgStatus failure = checkScratch(scratch, scratchBytes)) return failure;
  // The format decides only the rows here: a 6 x 6 luma plane has 3 rows of pairs as kNv21 and 6
  // as kNv16.
  const Size from{luma.width / 2, layoutOf(format)->rows(1, luma.height)};
  const Size to{y.width / 2, y.height / 2};
  // The chroma planes may be larger than needed. The views below are cut to `from` and `to`, so
  // the excess is neither read nor written.
  if (!covers(luma.size(), {3, 3}) || !covers(y.size(), {3, 3}) ||
      !covers(channelOf(pairs, 0, 2).size, from) || !covers(u.size(), to) ||
      !covers(v.size(), to)) {
    return ImgErrUnsupported;
  }
  // Comes before any chroma is written, since it can still refuse a source that is too large.
  if (const ImgStatus failure = ImgResizePlane(scratch, luma, y)) return failure;
  for (const auto& [offset, plane] : {std::pair{uOffset(format), u}, {vOffset(format), v}}) {
    pickSamples(Samples<const u8>{pairs.data + offset, from, pairs.pitch, 2},
                channelOf(plane.crop(Rect::of(to))), {0, to.height},
                roundedSteps(from.width, to.width), roundedSteps(from.height, to.height));
  }
  return ImgOk;
}

}  // namespace

ImgStatus ImgResizePlane(Scratch scratch, ConstPlane<u8> src, Plane<u8> dst) {
  return resizePlane(scratch, src, dst, {0, dst.height}, Method::kBilinear);
}

ImgStatus ImgResizeNv21(Scratch scratch, const ImageRecord* src, ImageRecord* dst) {
  return ImgResizeNv21Band(scratch, src, dst, allRowsOf(dst));
}

ImgStatus ImgResizeNv21Nearest(Scratch scratch, const ImageRecord* src, ImageRecord* dst) {
  return ImgResizeNv21NearestBand(scratch, src, dst, allRowsOf(dst));
}

ImgStatus ImgResizeI420(Scratch scratch, const ImageRecord* src, ImageRecord* dst) {
  return resize420(scratch, src, dst, kI420, allRowsOf(dst), Method::kBilinear);
}

ImgStatus ImgResizePlaneBand(Scratch scratch, const ImageRecord* src, ImageRecord* dst,
                             Range rows) {
  // Needed before planeAs, which takes the records by value and so would dereference a null
  // pointer.
  if (!src || !dst) return ImgErrNull;
  return resizePlane(scratch, planeAs(kGray8, *src), planeAs(kGray8, *dst), rows,
                     Method::kBilinear);
}

ImgStatus ImgResizePlaneNearestBand(Scratch scratch, const ImageRecord* src, ImageRecord* dst,
                                    Range rows) {
  if (!src || !dst) return ImgErrNull;
  return resizePlane(scratch, planeAs(kGray8, *src), planeAs(kGray8, *dst), rows, Method::kNearest);
}

ImgStatus ImgResizeNv21Band(Scratch scratch, const ImageRecord* src, ImageRecord* dst, Range rows) {
  return resize420(scratch, src, dst, kNv21, rows, Method::kBilinear);
}

ImgStatus ImgResizeNv21NearestBand(Scratch scratch, const ImageRecord* src, ImageRecord* dst,
                                   Range rows) {
  return resize420(scratch, src, dst, kNv21, rows, Method::kNearest);
}

ImgStatus ImgResizeNv21ToI420(Scratch scratch, ConstPlane<u8> luma, ConstPlane<u8> pairs,
                              Plane<u8> y, Plane<u8> u, Plane<u8> v) {
  // A width of 7 asks for 70 + 6 = 76 bytes, of which the luma pass uses 70.
  const i64 scratchBytes = kPlaneScratchPerColumn * y.width + (y.width & ~1);
  return resizeToI420(scratch, scratchBytes, kNv21, luma, pairs, y, u, v);
}

ImgStatus ImgResizeSp422ToI420(Scratch scratch, ConstPlane<u8> luma, ConstPlane<u8> pairs,
                               Plane<u8> y, Plane<u8> u, Plane<u8> v) {
  return resizeToI420(scratch, kPlaneScratchPerColumn * y.width, kNv16, luma, pairs, y, u, v);
}

}  // namespace lowlux::toolkit
