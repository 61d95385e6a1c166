/*
 * Blends luma or packed colour bilinearly and picks chroma at the positions that the same axes
 * give. The entry points check pointers and scratch, then view their planes as samples with a
 * stride. resizeChannels does the blending: walkRows drives its row maker and its emitter over two
 * scratch rows. Chroma goes through pickSamples without blending and needs no scratch rows.
 * ImgYuyvDecimate stands apart and copies single bytes at fixed distances.
 */
#include "toolkit/resize/fixed_step.h"

#include "toolkit/record_planes.h"
#include "toolkit/resize/sampling.h"

namespace lowlux::toolkit {
namespace {

constexpr int kYuyvU = 1;  // the bytes of the chroma among the four of a pair of pixels
constexpr int kYuyvV = 3;

// A width of 5 asks for 40 + 4 = 44 bytes. The luma pass itself fills two rows of 16-bit sums, 4
// bytes a column.
constexpr i64 yuvScratchBytes(int width) { return i64{8} * width + (width & ~1); }

struct Axes {
  FixedStepAxis columns;
  FixedStepAxis rows;

  Axes(Size from, Size to, int fractionBits = 16)
      : columns(from.width, to.width, fractionBits), rows(from.height, to.height, fractionBits) {}
};

bool isEmpty(Size size) { return !covers(size, {1, 1}); }

// Resizes the first `channels` bytes of the source's pixels into packed rows.
void resizeChannels(Scratch scratch, Samples<const u8> src, Plane<u8> dst, int channels,
                    int fractionBits = 16) {
  // Rounds down to whole pixels: of a row of 10 bytes with three channels, 9 are written and the
  // last is left as it was.
  const Size size{dst.width / channels, dst.height};
  // Must come before the axes, which are made from these sides.
  if (isEmpty(src.size) || isEmpty(size)) return;
  const Axes axes(src.size, size, fractionBits);
  const int count = size.width * channels;
  // The two weights add up to 256, so a sum is at most 255 * 256 = 65280 and fits 16 bits. Samples
  // 10 and 20 with weight 64 give 10 * 192 + 20 * 64 = 3200, which is 12.5 in 256ths; the fraction
  // is dropped only in emit.
  const auto makeRow = [&](int y, u8* row) {
    LooseU16* out = asWords(row);
    for (int x = 0; x < size.width; ++x) {
      const Tap tap = axes.columns(x);
      const u8* left = &src.at(tap.first, y);
      const u8* right = &src.at(tap.second, y);
      for (int c = 0; c < channels; ++c) {
        *out++ = left[c] * (kFullWeight - tap.weight) + right[c] * tap.weight;
      }
    }
  };
  const auto emit = [&](int y, u8* a, u8* b, int weight) {
    ImgResizeRowBlend(asWords(a), asWords(b), dst.row(y), count, weight);
  };
  // takeBytes moves the scratch on, so scratch.data() in the next statement is the lower row,
  // behind the upper one. Both steps in one call would have no fixed order.
  u8* const upper = takeBytes(scratch, 2 * count);
  walkRows({0, size.height}, axes.rows, upper, scratch.data(), makeRow, emit);
}

// A null plane is reported ahead of a scratch that is too small.
ImgStatus checkArguments(Scratch scratch, i64 scratchBytes, auto... planes) {
  return anyNull(planes...) ? ImgErrNull : checkScratch(scratch, scratchBytes);
}

ImgStatus resizeSemiPlanar(Scratch scratch, ConstPlane<u8> src, Plane<u8> dst, int fractionBits) {
  if (const ImgStatus failure = checkArguments(scratch, yuvScratchBytes(dst.width), src, dst)) {
    return failure;
  }
  if (src.empty() || dst.empty()) return ImgOk;
  resizeChannels(scratch, channelOf(src), dst, 1, fractionBits);

  const Axes axes(src.size(), dst.size(), fractionBits);
  // The view goes past the luma plane's own height, so the caller's memory must hold those rows
  // too: for a height of 480 they are 480 to 719.
  const auto pairsBelow = [](auto luma) { return luma.rows({luma.height, luma.height * 3 / 2}); };
  // Each byte of a pair goes to the same place in the destination's pair, so the order of U and V
  // does not matter here.
  for (const int offset : {0, 1}) {
    pickSamples(channelOf(pairsBelow(src), offset, 2), channelOf(pairsBelow(dst), offset, 2),
                {0, dst.height / 2}, chromaAlong(axes.columns), chromaAlong(axes.rows));
  }
  return ImgOk;
}

// `rowStep` rows of the luma share a row of `u` and of `v`.
ImgStatus resizeYuyv(Scratch scratch, ConstPlane<u8> src, Plane<u8> y, Samples<u8> u, Samples<u8> v,
                     int rowStep) {
  const Samples luma = channelOf(src, 0, 2);
  // Empty luma ends the call before the chroma planes are measured, so it is ImgOk even if they
  // are too small.
  if (isEmpty(luma.size) || y.empty()) return ImgOk;
  // The required size rounds down, while the loop below also fills a last, half-covered row if the
  // plane has one. For 5 luma rows and a rowStep of 2, two chroma rows are required and a third is
  // written where it exists.
  const Size chroma{y.width / 2, y.height / rowStep};
  if (!covers(u.size, chroma) || !covers(v.size, chroma)) {
    return ImgErrUnsupported;
  }
  resizeChannels(scratch, luma, y, 1);
  const Axes axes(luma.size, y.size());
  for (auto [offset, plane] : {std::pair{kYuyvU, u}, {kYuyvV, v}}) {
    // `plane` is a copy, so narrowing it here keeps the columns beyond the chroma width of a wider
    // plane untouched without changing the caller's view.
    plane.size.width = chroma.width;
    pickSamples(channelOf(src, offset, 4), plane,
                {0, std::min(plane.size.height, ceilDiv(y.height, rowStep))},
                chromaAlong(axes.columns), [&](int row) { return axes.rows(row * rowStep).first; });
  }
  return ImgOk;
}

}  // namespace

ImgStatus ImgResizeRgb24(Scratch scratch, ConstPlane<u8> src, Plane<u8> dst) {
  // resizeChannels fills 12 of the 16 bytes: two rows of three 16-bit sums for each pixel.
  const ImgStatus status = checkArguments(scratch, i64{16} * (dst.width / 3), src, dst);
  if (status == ImgOk) resizeChannels(scratch, channelOf(src, 0, 3), dst, 3);
  return status;
}

ImgStatus ImgResizeRgba32(Scratch scratch, ConstPlane<u8> src, Plane<u8> dst) {
  return ImgResizeRgba32Crop(scratch, src, dst, {0, 0, src.width / 4, src.height});
}

ImgStatus ImgResizeRgba32Crop(Scratch scratch, ConstPlane<u8> src, Plane<u8> dst,
                              const Rect& crop) {
  const Size size{dst.width / 4, dst.height};
  if (const ImgStatus failure = checkArguments(scratch, i64{20} * size.width, src, dst)) {
    return failure;
  }
  if (!crop.liesIn({src.width / 4, src.height}) || !covers(crop.size(), {3, 3}) ||
      !covers(size, {3, 3})) {
    return ImgErrUnsupported;
  }
  // Only the horizontal edges count bytes: pixels 2 to 10 become bytes 8 to 40. As the axes are
  // made from the cropped size, blending does not reach pixels outside the crop.
  const Rect bytes{4 * crop.left, crop.top, 4 * crop.right, crop.bottom};
  resizeChannels(scratch, channelOf(src.crop(bytes), 0, 4), dst, 4);
  return ImgOk;
}

ImgStatus ImgResizePlaneQ16(Scratch scratch, ConstPlane<u8> src, Plane<u8> dst) {
  return resizeSemiPlanar(scratch, src, dst, 16);
}

ImgStatus ImgResizePlaneQ8(Scratch scratch, ConstPlane<u8> src, Plane<u8> dst) {
  return resizeSemiPlanar(scratch, src, dst, 8);
}

ImgStatus ImgResizeYuyvToSp422(Scratch scratch, const ImageRecord* src, ImageRecord* dst) {
  if (!src || !dst) return ImgErrNull;
  if (const ImgStatus failure = checkScratch(scratch, i64{10} * dst->i32Width)) return failure;
  // The records' formats are compared before planeAs, which would read any record as the format it
  // is given.
  if (src->u32Format != kYuyv || dst->u32Format != kNv16) return ImgErrUnsupported;
  const ConstPlane<u8> packed = planeAs(kYuyv, *src, 0);
  const Plane<u8> luma = planeAs(kNv16, *dst, 0);
  const Plane<u8> pairs = planeAs(kNv16, *dst, 1);
  if (anyNull(packed, luma, pairs)) return ImgErrNull;
  return resizeYuyv(scratch, packed, luma, channelOf(pairs, 0, 2), channelOf(pairs, 1, 2), 1);
}

ImgStatus ImgResizeYuyvToI422(Scratch scratch, ConstPlane<u8> src, Plane<u8> y, Plane<u8> u,
                              Plane<u8> v) {
  if (const ImgStatus failure = checkArguments(scratch, yuvScratchBytes(y.width), src, y, u, v)) {
    return failure;
  }
  return resizeYuyv(scratch, src, y, channelOf(u), channelOf(v), 1);
}

ImgStatus ImgResizeYuyvToI420(Scratch scratch, ConstPlane<u8> src, Plane<u8> y, Plane<u8> u,
                              Plane<u8> v) {
  if (const ImgStatus failure = checkArguments(scratch, yuvScratchBytes(y.width), src, y, u, v)) {
    return failure;
  }
  // A YUYV pixel has two bytes, so half the row's bytes is its width in pixels.
  if (!covers({src.width / 2, src.height}, {3, 3}) || !covers(y.size(), {3, 3})) {
    return ImgErrUnsupported;
  }
  return resizeYuyv(scratch, src, y, channelOf(u), channelOf(v), 2);
}

ImgStatus ImgResizeYuyvToGrey(Scratch scratch, ConstPlane<u8> src, Plane<u8> dst) {
  const ImgStatus status = checkArguments(scratch, i64{12} * dst.width, src, dst);
  if (status == ImgOk) resizeChannels(scratch, channelOf(src, 0, 2), dst, 1);
  return status;
}

ImgStatus ImgResizeNv21ToYuyv(const ImageRecord* src, ImageRecord* dst, Scratch scratch) {
  if (!src || !dst) return ImgErrNull;
  const ConstPlane<u8> luma = planeAs(kNv21, *src, 0);
  const ConstPlane<u8> pairs = planeAs(kNv21, *src, 1);
  const Plane<u8> packed = planeAs(kYuyv, *dst, 0);
  const Size size = sizeOf(*dst);
  if (const ImgStatus failure =
          checkArguments(scratch, yuvScratchBytes(size.width), luma, pairs, packed)) {
    return failure;
  }
  // A pair covers two by two luma samples, so even sides give every luma sample a pair.
  if (luma.empty() || luma.width % 2 != 0 || luma.height % 2 != 0) return ImgErrUnsupported;
  if (isEmpty(size)) return ImgOk;

  // The luma is made in the left half of each row and spread from there, right to left.
  resizeChannels(scratch, channelOf(luma), packed.crop(Rect::of(size)), 1);
  for (int y = 0; y < size.height; ++y) {
    // Going right to left, a sample is read before its place is overwritten: for width 4 the moves
    // are 3 to 6, 2 to 4 and 1 to 2. The other way, sample 1 would land on sample 2 too early.
    for (int x = size.width - 1; x > 0; --x) packed.at(2 * x, y) = packed.at(x, y);
  }
  const Axes axes(luma.size(), size);
  // This has to follow the spreading, since until then the chroma bytes of the left half hold
  // luma.
  for (const auto& [from, to] : {std::pair{uOffset(kNv21), kYuyvU}, {vOffset(kNv21), kYuyvV}}) {
    pickSamples(channelOf(pairs, from, 2), channelOf(packed, to, 4), {0, size.height},
                chromaAlong(axes.columns), [&](int y) { return axes.rows(y).first / 2; });
  }
  return ImgOk;
}

ImgStatus ImgYuyvDecimate(ConstPlane<u8> src, Plane<u8> y, Plane<u8> u, Plane<u8> v,
                          std::optional<Rect> rect) {
  if (anyNull(src, y, u, v)) return ImgErrNull;
  // Eight source bytes are four pixels, hence one column of the result for every 8 bytes and one
  // row for every two.
  Rect area = clippedOrWhole(rect, {src.width / 8, src.height / 2});
  area.left &= ~1;
  // The right edge is exclusive: 6 becomes 5 and 5 stays. From 1 up it never grows, so the reads
  // below remain inside the source.
  area.right = (area.right - 1) | 1;
  for (const auto& [offset, plane] : {std::pair{0, y}, {kYuyvU, u}, {kYuyvV, v}}) {
    // Clipped for each plane by itself, as their sizes may differ. Column 3 then reads bytes 24,
    // 25 and 27: the Y of pixel 12 and the U and V of its pair.
    const Rect part = clippedTo(area, plane.size());
    for (int row = part.top; row < part.bottom; ++row) {
      for (int x = part.left; x < part.right; ++x)
        plane.at(x, row) = src.at(8 * x + offset, 2 * row);
    }
  }
  return ImgOk;
}

}  // namespace lowlux::toolkit
