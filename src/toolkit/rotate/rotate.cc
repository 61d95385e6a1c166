/*
 * Turns single planes and whole NV21 images, and mirrors or flips NV21 images. A turn checks its
 * planes, works out which part of the destination the picture fills, and leaves the pixels to
 * turnPlane. An NV21 image is handled as two planes in a row, luma by single bytes and chroma by
 * pairs of bytes. Mirrors and flips share one set of checks and return a status, while turns
 * return nothing.
 */
#include "toolkit/rotate/rotate.h"

#include "kernels/turn.h"
#include "toolkit/record_planes.h"

namespace lowlux::toolkit {
namespace {

constexpr int kFewestRowsToTurn = 8;

template <int kChannels>
void rotate(int angle, ConstPlane<u8> src, Plane<u8> dst) {
  // Widths count bytes, so half a pair at the end of a row is dropped: 7 bytes of chroma become 6.
  src.width = src.width / kChannels * kChannels;
  if (anyNull(src, dst) || src.empty() || (angle != 90 && angle != 180 && angle != 270)) return;
  // Height counts pixels but width counts bytes. Three pairs by 4 rows, 6 x 4, turn into four
  // pairs by 3 rows, 8 x 3.
  const Size turned =
      angle == 180 ? src.size() : Size{src.height * kChannels, src.width / kChannels};
  if (!covers(dst.size(), turned)) return;
  const Point origin{angle == 180 ? dst.width - turned.width : 0,
                     angle == 90 ? 0 : dst.height - turned.height};
  turnPlane<kChannels>(src, dst.crop(Rect::at(origin, turned)), angle);
}

struct Nv21Planes {
  Plane<u8> luma;
  Plane<u8> chroma;
};

Nv21Planes planesOf(ImageRecord image, Size size) {
  const Size wholePairs{size.width & ~1, size.height};
  return {planeAs(kNv21, withSize(image, size), 0), planeAs(kNv21, withSize(image, wholePairs), 1)};
}

template <typename Move>
ImgStatus moveNv21(const ImageRecord* src, ImageRecord* dst, Move move) {
  if (!src || !dst) return ImgErrNull;
  if (src->u32Format != kNv21) return ImgErrUnsupported;
  const Nv21Planes from = planesOf(*src, sizeOf(*src));
  // The destination takes the source's size too, so that the kernels see equal planes. The
  // covers() check below makes sure that it has that much room.
  const Nv21Planes to = planesOf(*dst, sizeOf(*src));
  if (from.luma.empty()) return ImgOk;
  if (anyNull(from.luma, from.chroma, to.luma, to.chroma)) return ImgErrNull;
  if (!covers(sizeOf(*dst), sizeOf(*src))) return ImgErrUnsupported;
  move(from, to);
  return ImgOk;
}

}  // namespace

void ImgRotatePlane(int angle, ConstPlane<u8> src, Plane<u8> dst) { rotate<1>(angle, src, dst); }

void ImgRotateUvPlane(int angle, ConstPlane<u8> src, Plane<u8> dst) { rotate<2>(angle, src, dst); }

void ImgRotateNv21(const ImageRecord* src, ImageRecord* dst, int mode) {
  const int angle = mode == 1 ? 90 : mode == 3 ? 270 : 180;
  if (!src || !dst || (angle != 180 && src->i32Height < kFewestRowsToTurn)) return;
  const Nv21Planes from = planesOf(*src, sizeOf(*src));
  // Here the destination keeps its own size, which rotate() needs to find the corner and to refuse
  // one that is too small.
  const Nv21Planes to = planesOf(*dst, sizeOf(*dst));
  ImgRotatePlane(angle, from.luma, to.luma);
  ImgRotateUvPlane(angle, from.chroma, to.chroma);
}

ImgStatus ImgMirrorNv21(const ImageRecord* src, ImageRecord* dst) {
  return moveNv21(src, dst, [](Nv21Planes from, Nv21Planes to) {
    mirrorPlane<1>(from.luma, to.luma);
    mirrorPlane<2>(from.chroma, to.chroma);
  });
}

ImgStatus ImgFlipNv21(const ImageRecord* src, ImageRecord* dst) {
  return moveNv21(src, dst, [](Nv21Planes from, Nv21Planes to) {
    copyPlane(upsideDown(from.luma), to.luma);
    copyPlane(upsideDown(from.chroma), to.chroma);
  });
}

}  // namespace lowlux::toolkit
