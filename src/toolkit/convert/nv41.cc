#include "toolkit/convert/nv41.h"

#include "base/plane_ops.h"
#include "kernels/block_mean.h"
#include "toolkit/convert/converters.h"

namespace lowlux::toolkit {
namespace {

u8 meanOf(int a, int b, int c, int d) { return static_cast<u8>((a + b + c + d + 2) >> 2); }

// Checks the images, copies the luma and calls resample(source chroma, destination chroma).
template <typename Resample>
ImgStatus convert(const ImageRecord* src, PixelFormat from, ImageRecord* dst, PixelFormat to,
                  Resample resample) {
  if (const ImgStatus failure = Converter{from, to, nullptr, kAllFrom2x2}.check(src, dst)) {
    return failure;
  }
  if (dst->i32Width % 4 != 0 || dst->i32Height % 4 != 0) return ImgErrUnsupported;
  const ImageRecord source = withSize(*src, sizeOf(*dst));
  copyPlane(lumaOf(source), lumaOf(*dst));
  resample(chromaOf(source), chromaOf(*dst));
  return ImgOk;
}

void reduceChroma(ConstPlane<u8> fine, Plane<u8> coarse) {
  blockMeanRows<2, 2>(fine, coarse, {0, coarse.height});
}

// A fine row half way between two coarse ones. Of the two fine pairs of a coarse pair, the one on
// the side of `neighbour` (-1 or 1) lies half way to that neighbour.
void enlargeRow(const u8* upper, const u8* lower, int coarseWidth, int neighbour, u8* fine) {
  for (int x = 0; x < coarseWidth; ++x) {
    const int channel = x % 2;
    const int beside = 2 * std::clamp(x / 2 + neighbour, 0, coarseWidth / 2 - 1) + channel;
    u8* out = fine + 2 * x - channel;
    out[neighbour < 0 ? 2 : 0] = meanOf(upper[x], lower[x], upper[x], lower[x]);
    out[neighbour < 0 ? 0 : 2] = meanOf(upper[x], lower[x], upper[beside], lower[beside]);
  }
}

}  // namespace

ImgStatus ImgNv21ToNv41(const ImageRecord* src, ImageRecord* dst) {
  return convert(src, kNv21, dst, kNv41, reduceChroma);
}

ImgStatus ImgNv21ToNv41Cleared(const ImageRecord* src, ImageRecord* dst) {
  return convert(src, kNv21, dst, kNv41, [](ConstPlane<u8> fine, Plane<u8> coarse) {
    reduceChroma(fine, coarse);
    fillPlane(coarse.crop({coarse.width, 0, coarse.pitch, coarse.height}), 0);
    fillPlane(coarse.crop({0, coarse.height, coarse.pitch, fine.height}), 0);
  });
}

ImgStatus ImgNv41ToNv21(const ImageRecord* src, ImageRecord* dst) {
  return convert(src, kNv41, dst, kNv21, [](ConstPlane<u8> coarse, Plane<u8> fine) {
    for (int y = 0; y < coarse.height; ++y) {
      const u8* above = coarse.clampedRow(y - 1);
      enlargeRow(above, above, coarse.width, -1, fine.row(2 * y));
      enlargeRow(above, coarse.row(y), coarse.width, -1, fine.row(2 * y + 1));
    }
  });
}

ImgStatus ImgNv41ToNv21BottomUp(const ImageRecord* src, ImageRecord* dst) {
  return convert(src, kNv41, dst, kNv21, [](ConstPlane<u8> coarse, Plane<u8> fine) {
    for (int y = fine.height - 1; y > 0; --y) {
      enlargeRow(coarse.row((y - 1) / 2), coarse.row(y / 2), coarse.width, 1, fine.row(y));
    }
    // Row 0 equals row 1, and is copied: in place, enlargeRow would overwrite what it reads.
    std::copy_n(fine.row(1), fine.width, fine.row(0));
  });
}

}  // namespace lowlux::toolkit
