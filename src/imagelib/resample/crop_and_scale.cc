#include "imagelib/resample/crop_and_scale.h"

#include <algorithm>

#include "base/parallel.h"
#include "threadpool/plane_resize.h"

namespace lowlux::wicken {
namespace {

constexpr int kWidthStep = 8;
constexpr int kHeightStep = 2;

Rect trimmedToAspect(Rect rect, Size image) {
  const i64 width = rect.width();
  const i64 height = rect.height();
  if (width * image.height <= height * image.width) {
    rect.bottom = rect.top + roundDown(int(width * image.height / image.width), kHeightStep);
  } else {
    rect.right = rect.left + roundDown(int(height * image.width / image.height), kWidthStep);
  }
  return rect;
}

// The source pixel for pixel `i` of `count`; the first and the last meet the ends of the stretch.
int sourcePixel(int i, int count, Range stretch) {
  const float offset = float(i64{stretch.size() - 1} * i) / float(count - 1);
  return truncateTo<int>(float(stretch.begin) + offset);
}

// Where the chroma of the scaled image comes from. A site is a pair in a semi-planar image and a
// byte in a planar one.
struct ChromaMap {
  int siteBytes = 0;
  Buffer<i32> offsets;  // in bytes, for each site of a row
  Buffer<i32> rows;
};

// An odd-sized image has pixels without chroma of their own; they take the last that exists.
ChromaMap mapChroma(MemoryManager* memory, const ImageRecord& src, const ImageRecord& dst,
                    const Rect& rect) {
  const ConstPlane<u8> from = chromaOf(src);
  const ConstPlane<u8> to = chromaOf(dst);
  const int siteBytes = src.u32Format == kI420 ? 1 : 2;
  ChromaMap map{siteBytes, Buffer<i32>(memory, ceilDiv(to.width, siteBytes)),
                Buffer<i32>(memory, to.height)};

  const int roundingUp = isSemiPlanar420(src.u32Format) ? 1 : 0;
  for (int site = 0; site < std::ssize(map.offsets); ++site) {
    const int x = sourcePixel(2 * site, src.i32Width, {rect.left, rect.right});
    map.offsets[site] = siteBytes * std::min((x + roundingUp) / 2, from.width / siteBytes - 1);
  }
  const int step = layoutOf(src.u32Format)->chromaStepY;
  for (int row = 0; row < to.height; ++row) {
    const int y = sourcePixel(step * row + step - 1, src.i32Height, {rect.top, rect.bottom});
    map.rows[row] = std::min(y / step, from.height - 1);
  }
  return map;
}

template <int kSiteBytes>
void pickSites(const u8* src, const i32* offsets, int width, u8* dst) {
  const int count = width / kSiteBytes;
#pragma GCC unroll 8
  for (int i = 0; i < count; ++i) MMemCpy(dst + kSiteBytes * i, src + offsets[i], kSiteBytes);
  // An odd pitch cuts the last pair in half.
  if (width % kSiteBytes != 0) dst[width - 1] = src[offsets[count]];
}

void resampleChroma(ConstPlane<u8> src, Plane<u8> dst, const ChromaMap& map) {
  const auto pick = map.siteBytes == 2 ? pickSites<2> : pickSites<1>;
  parallelFor({0, dst.height}, partsFor(dst.size()), [&](Range rows) {
    for (int y = rows.begin; y < rows.end; ++y) {
      pick(src.row(map.rows[y]), map.offsets.data(), dst.width, dst.row(y));
    }
  });
}

}  // namespace

Result cropAndScale(MemoryManager* memory, const ImageRecord& src, ImageRecord dst, Rect& rect) {
  const PixelFormat format = src.u32Format;
  const Size size = sizeOf(src);
  if (dst.u32Format != format || sizeOf(dst) != size) return kInvalidArgument;

  rect = clippedTo(rect, size);
  if (rect == Rect::of(size)) return imageCopy(src, dst);
  if (rect.empty()) return kInvalidArgument;
  rect = trimmedToAspect(rect, size);
  if (std::min(rect.width(), rect.height()) < kSmallestScaledSide) return kInvalidArgument;

  if (format == kGray8) return ResizePlaneParallel(memory, lumaOf(src), lumaOf(dst), rect);
  if (!isSemiPlanar420(format) && format != kNv16 && format != kI420) return kUnsupported;

  const ChromaMap map = mapChroma(memory, src, dst, rect);
  const Result result = ResizePlaneParallel(memory, lumaOf(src), lumaOf(dst), rect);
  if (result != kOk) return result;
  for (int plane = 1; plane < layoutOf(format)->planes; ++plane) {
    resampleChroma(planeOf(src, plane), planeOf(dst, plane), map);
  }
  return kOk;
}

}  // namespace lowlux::wicken
