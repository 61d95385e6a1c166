#include "toolkit/filter/box_mean.h"

#include "base/owned_plane.h"
#include "threadpool/row_bands.h"
#include "toolkit/filter/integral.h"

namespace lowlux::toolkit {
namespace {

constexpr int kLargestSide = 257;  // the sums along a row have 16 bits
constexpr int kBands = 16;
// The fraction bits of a window's reciprocal area, for the means that truncate.
constexpr int kTruncatedBits = 23;

constexpr int largestOddUpTo(int width) { return (width - 1) | 1; }

void sumAlongRow(const u8* row, int stride, LooseU16* sums, int radius, int width) {
  const auto sample = [=](int x) { return row[std::clamp(x, 0, width - 1) * stride]; };
  int sum = 0;
  for (int x = -radius; x < radius; ++x) sum += sample(x);
  for (int x = 0; x < width; ++x) {
    sum += sample(x + radius);
    sums[x] = sum;
    sum -= sample(x - radius);
  }
}

// Filters every `stride`-th byte. A row is written only when all windows that reach it have taken
// its sums, so `dst` may be `src`.
void slideTruncatedMean(ConstPlane<u8> src, Plane<u8> dst, int stride, Scratch scratch, int side) {
  const int width = src.width / stride;
  LooseU32* const sums = takeU32(scratch, width);
  LooseU16* const ring = takeU16(scratch, i64{side} * width);
  MMemSet(sums, 0, width * sizeof(u32));
  const u32 multiplier = (1 << kTruncatedBits) / (side * side);
  for (int i = 0; i < src.height + side - 1; ++i) {
    LooseU16* const entering = ring + i % side * width;
    sumAlongRow(src.clampedRow(i - side / 2), stride, entering, side / 2, width);
    for (int x = 0; x < width; ++x) sums[x] += entering[x];
    if (i < side - 1) continue;
    const LooseU16* const leaving = ring + (i + 1) % side * width;
    for (int x = 0; x < width; ++x) {
      dst.at(x * stride, i - (side - 1)) = sums[x] * multiplier >> kTruncatedBits;
      sums[x] -= leaving[x];
    }
  }
}

ImgStatus truncatedMean(ConstPlane<u8> src, Plane<u8> dst, int stride, Scratch scratch, int side) {
  const int width = src.width / stride;
  if (!scratch.data()) return ImgErrNull;
  if (const ImgStatus failure = checkPlanes({4 * stride, 4}, src, dst)) return failure;
  if (side < 3 || side % 2 == 0 || width % stride != 0) return ImgErrUnsupported;
  side = std::min(side, largestOddUpTo(width));
  if (side > kLargestSide) return ImgErrUnsupported;
  const ImgStatus status = checkScratch(scratch, boxMeanScratchBytes(side, width));
  if (status == ImgOk) slideTruncatedMean(src, dst, stride, scratch, side);
  return status;
}

template <typename Sample>
void addPrefixes(u32* prefixes, int width, int radius, Sample sample) {
  u32 sum = 0;
  for (int i = 0; i < width + 2 * radius; ++i) {
    sum += sample(std::clamp(i - radius, 0, width - 1));
    prefixes[i + 1] += sum;
  }
}

u8 roundedMean(ConstPlane<u32> integral, Point<int> corner, Size box) {
  const Rect r = Rect::at(corner, box);
  const u32 sum = integral.at(r.right, r.bottom) - integral.at(r.left, r.bottom) -
                  integral.at(r.right, r.top) + integral.at(r.left, r.top);
  return static_cast<u8>((sum + box.area() / 2) / box.area());
}

}  // namespace

void ImgBoxSumRow(const u8* row, LooseU16* sums, int radius, int width) {
  sumAlongRow(row, 1, sums, radius, width);
}

void ImgBoxSumRowEven(const u8* row, LooseU16* sums, int radius, int width) {
  sumAlongRow(row, 2, sums, radius, width);
}

ImgStatus ImgBoxMean(ConstPlane<u8> src, Plane<u8> dst, Scratch scratch, int side) {
  return truncatedMean(src, dst, 1, scratch, side);
}

ImgStatus ImgBoxMeanYuyvLuma(Plane<u8> image, Scratch scratch, int side) {
  return truncatedMean(image, image, 2, scratch, side);
}

void ImgBoxPrefixAddRow(u32* prefixes, const u8* row, int width, int radius) {
  addPrefixes(prefixes, width, radius, [=](int x) { return row[x]; });
}

void ImgBoxPrefixSwapRow(u32* prefixes, const u8* entering, const u8* leaving, int width,
                         int radius) {
  addPrefixes(prefixes, width, radius, [=](int x) { return entering[x] - leaving[x]; });
}

void ImgBoxPrefixOutputRow(u8* out, const u32* prefixes, int width, int radius, u32 multiplier) {
  const int bits = boxReciprocalBits(radius);
  const u64 half = u64{1} << (bits - 1);
  const auto mean = [=](u32 end, u32 begin) {
    return (u64{multiplier} * (end - begin) + half) >> bits;
  };
  mapRow(out, width, mean, prefixes + 2 * radius + 1, prefixes);
}

void ImgBoxMeanBand(ConstPlane<u8> src, Plane<u8> dst, Range rows, int radius, u32* prefixes) {
  const int side = 2 * radius + 1;
  const u32 multiplier = static_cast<u32>((i64{1} << boxReciprocalBits(radius)) / side / side);
  std::fill_n(prefixes, src.width + side, 0);
  for (int y = rows.begin - radius - 1; y < rows.begin + radius; ++y) {
    ImgBoxPrefixAddRow(prefixes, src.clampedRow(y), src.width, radius);
  }
  for (int y = rows.begin; y < rows.end; ++y) {
    ImgBoxPrefixSwapRow(prefixes, src.clampedRow(y + radius), src.clampedRow(y - radius - 1),
                        src.width, radius);
    ImgBoxPrefixOutputRow(dst.row(y), prefixes, src.width, radius, multiplier);
  }
}

ImgStatus ImgBoxMeanThreaded(ConstPlane<u8> src, Plane<u8> dst, int radius) try {
  if (const ImgStatus failure = checkPlanes({0, 0}, src, dst)) return failure;
  if (radius < 0) return ImgErrUnsupported;
  if (src.empty()) return ImgOk;
  if (radius > src.width) radius = largestOddUpTo(src.width);
  if (radius > kLargestBoxRadius) return ImgErrUnsupported;
  OwnedPlane<u32> prefixes(nullptr, {src.width + 2 * radius + 1, kBands});
  runRowBands(src.height, prefixes.height, [&](int band, Range rows) {
    ImgBoxMeanBand(src, dst, rows, radius, prefixes.row(band));
  });
  return ImgOk;
} catch (const std::bad_alloc&) {
  return ImgErrNoMemory;
}

ImgStatus ImgBoxMeanYuyvPow2(Plane<u8> image, Plane<u32> ySums, Plane<u32> uSums, Plane<u32> vSums,
                             int n) {
  if (n < 1) return ImgErrUnsupported;
  if (anyNull(image, ySums, uSums, vSums)) return ImgErrNull;
  const Size luma{image.width / 2, image.height};
  const Size chroma{luma.width / 2, luma.height};
  if (!holdsIntegralOf(luma, ySums) || !holdsIntegralOf(chroma, uSums) ||
      !holdsIntegralOf(chroma, vSums)) {
    return ImgErrUnsupported;
  }
  integrate(Rect::of(luma), ySums, [&](int x, int y) { return image.at(2 * x, y); });
  integrate(Rect::of(chroma), uSums, [&](int x, int y) { return image.at(4 * x + 1, y); });
  integrate(Rect::of(chroma), vSums, [&](int x, int y) { return image.at(4 * x + 3, y); });

  const int side = 1 << std::min(n, 30);
  for (int y = 0; y < luma.height - side; ++y) {
    for (int x = 0; x < (luma.width - side) / 2 * 2; ++x) {
      const int column = x + side / 2;
      u8* const pixel = &image.at(2 * column, y + side / 2);
      pixel[0] = roundedMean(ySums, {x, y}, {side, side});
      pixel[1] = roundedMean(column % 2 == 0 ? uSums : vSums, {x / 2, y}, {side / 2, side});
    }
  }
  return ImgOk;
}

}  // namespace lowlux::toolkit
