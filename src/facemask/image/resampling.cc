#include "facemask/image/resampling.h"

namespace lowlux::facemask {
namespace {

using enum MaskFormat;

// Destination sample i reads the source at origin + ((phase + i * step) >> bits).
struct SamplingGrid {
  int bits;
  Point<i64> step;
  MaskPoint origin{};
  int phase = 0;

  MaskPoint sourceOf(MaskPoint sample, Size source) const {
    return {clampIndex(origin.x + ((phase + sample.x * step.x) >> bits), source.width),
            clampIndex(origin.y + ((phase + sample.y * step.y) >> bits), source.height)};
  }
};

SamplingGrid gridBetween(Size from, Size to, int bits) {
  return {bits,
          {(i64{from.width} << bits) / std::max(to.width, 1),
           (i64{from.height} << bits) / std::max(to.height, 1)}};
}

// Chroma is sampled with the same steps on its own grid.
void sampleComponents(const MaskImage& src, MaskImage dst, SamplingGrid grid) {
  const Components in = src.components();
  const Components out = dst.components();
  const auto sample = [&](int component, Size from, Size to) {
    if (from.area() <= 0) return;
    forEachPixel(to, [&](MaskPoint position) {
      out.sample(component, position) = in.sample(component, grid.sourceOf(position, from));
    });
  };
  const Layout& layout = in.layout();
  sample(0, src.size, dst.size);
  grid.origin = {grid.origin.x / (1 << layout.xShift), grid.origin.y / (1 << layout.yShift)};
  for (const int c : {1, 2}) sample(c, layout.chromaSize(src.size), layout.chromaSize(dst.size));
}

// Each pair ends up with the chroma that its second pixel has in the source.
void samplePairs(const MaskImage& src, MaskImage dst, const SamplingGrid& grid) {
  const Size from = kYuyvLayout.completePart(src.size);
  if (from.area() <= 0) return;
  const Components in = src.components();
  const Components out = dst.components();
  forEachPixel(kYuyvLayout.completePart(dst.size), [&](MaskPoint pixel) {
    out.setColour(pixel, in.colour(grid.sourceOf(pixel, from)));
  });
}

int reduced(i64 length, float scale) { return truncateTo<int>(static_cast<float>(length) / scale); }

Size reducedSize(const Rect& rect, float scale) {
  return {reduced(i64{rect.right} - rect.left, scale), reduced(i64{rect.bottom} - rect.top, scale)};
}

OwnedMaskImage cropScalePlanes(MemoryManager* memory, const MaskImage& src, const Rect& region,
                               float scale) {
  OwnedMaskImage crop(memory, src.format, reducedSize(region, scale));
  MaskPoint origin{region.left, region.top};
  if (src.format == kVu420 || src.format == kUv420) origin = origin / 2 * 2;
  const i64 step = truncateTo<i32>(scale * 256);
  sampleComponents(src, crop, {.bits = 8, .step = {step, step}, .origin = origin, .phase = 128});
  return crop;
}

FaceMaskStatus cropScaleYuyv(MemoryManager* memory, const MaskImage& src, const Rect& region,
                             float scale, OwnedMaskImage& dst) {
  const Size size = reducedSize(clampedInto(region, src.size), scale);
  if (size.width < 1 || size.height < 1) return FaceMaskErrBadValue;
  const Rect corners = cornersClampedInto(region, src.size);
  SamplingGrid grid = gridBetween(corners.size(), size, 16);
  grid.origin = {roundDown(corners.left, 2), corners.top};
  OwnedMaskImage crop(memory, kPacked422, size);
  samplePairs(src, crop, grid);
  dst = std::move(crop);
  return FaceMaskOk;
}

FaceMaskStatus cropScaleBgr(MemoryManager* memory, const MaskImage& src, const Rect& region,
                            float scale, OwnedMaskImage& dst) {
  OwnedMaskImage small(memory, kBgr, reducedSize(Rect::of(src.size), scale));
  if (const auto status = MaskImageResizeBilinear(src, small)) return status;
  return MaskImageCropRect(memory, small,
                           {reduced(region.left, scale), reduced(region.top, scale),
                            reduced(region.right, scale), reduced(region.bottom, scale)},
                           dst);
}

// The two samples around a Q8 position. Past the last pair, that pair is extrapolated.
struct Taps {
  Taps(int index, int from, int to) {
    const i64 position = i64{index} * from * 256 / to;
    first = clampIndex(position >> 8, from - 1);
    second = clampIndex(first + 1, from);
    secondWeight = static_cast<int>(position - i64{first} * 256);
  }

  int blend(int a, int b) const { return (256 - secondWeight) * a + secondWeight * b; }

  int first;
  int second;
  int secondWeight;
};

}  // namespace

FaceMaskStatus MaskImageCropRect(MemoryManager* memory, const MaskImage& src, Rect rect,
                                 OwnedMaskImage& dst) {
  if (!isPacked(src.format)) return FaceMaskErrFormat;
  if (src.format == kPacked422) rect = wholePairsOf(rect);
  if (rect.empty() || !rect.liesIn(src.size)) return FaceMaskErrBadValue;
  OwnedMaskImage crop(memory, src.format, rect.size());
  sampleComponents(src, crop, {.bits = 0, .step = {1, 1}, .origin = {rect.left, rect.top}});
  dst = std::move(crop);
  return FaceMaskOk;
}

FaceMaskStatus MaskImageCropScale(MemoryManager* memory, const MaskImage& src, const Rect& region,
                                  float scale, OwnedMaskImage& dst) {
  if (!(scale > 0)) return FaceMaskErrBadValue;
  if (src.format == kBgr) return cropScaleBgr(memory, src, region, scale, dst);
  if (src.format == kPacked422) return cropScaleYuyv(memory, src, region, scale, dst);
  if (!isSubsampled(src.format)) return FaceMaskErrFormat;
  dst = cropScalePlanes(memory, src, region, scale);
  return FaceMaskOk;
}

FaceMaskStatus FaceMaskCropFace(MemoryManager* memory, const MaskImage& image, const Rect& region,
                                float scale, OwnedMaskImage& crop) {
  if (isPacked(image.format)) return MaskImageCropScale(memory, image, region, scale, crop);
  OwnedMaskImage planes;
  if (const auto status = MaskImageCropScale(memory, image, region, scale, planes)) return status;
  crop = OwnedMaskImage(memory, kPacked422, planes.size);
  return MaskImageConvert(planes, crop);
}

FaceMaskStatus MaskImageResizeBilinear(const MaskImage& src, MaskImage dst) {
  if (src.format != dst.format) return FaceMaskErrBadValue;
  if (src.format != kBgr) return FaceMaskErrFormat;
  if (!Rect::of(dst.size).liesIn(src.size)) return FaceMaskErrBadValue;
  const Components in = src.components();
  const Components out = dst.components();
  forEachPixel(dst.size, [&](MaskPoint pixel) {
    const Taps columns(pixel.x, src.size.width, dst.size.width);
    const Taps rows(pixel.y, src.size.height, dst.size.height);
    for (int c = 0; c < 3; ++c) {
      const auto alongRow = [&](int y) {
        return columns.blend(in.sample(c, {columns.first, y}), in.sample(c, {columns.second, y}));
      };
      out.sample(c, pixel) =
          clampTo<u8>(rows.blend(alongRow(rows.first), alongRow(rows.second)) >> 16);
    }
  });
  return FaceMaskOk;
}

void MaskImageResizeBgr(const MaskImage& src, MaskImage dst) {
  sampleComponents(src, dst, gridBetween(src.size, dst.size, 16));
}

void MaskImageResizeYuyv(const MaskImage& src, MaskImage dst) {
  samplePairs(src, dst, gridBetween(src.size, dst.size, 16));
}

void resizeNearest(const MaskImage& src, MaskImage dst) {
  if (hasTriples(src.format)) return MaskImageResizeBgr(src, dst);
  if (src.format == kPacked422) return MaskImageResizeYuyv(src, dst);
  sampleComponents(src, dst, gridBetween(src.size, dst.size, 8));
}

FaceMaskStatus MaskImageResizeNearest(const MaskImage& src, MaskImage dst) {
  if (src.format != dst.format) return FaceMaskErrBadValue;
  if (!layoutOf(src.format) || src.format == kYuv444 || src.format == kPlanar420)
    return FaceMaskErrFormat;
  resizeNearest(src, dst);
  return FaceMaskOk;
}

FaceMaskStatus MaskImageDecimateBy(const MaskImage& src, MaskImage dst, MaskPoint factor) {
  if (src.format != dst.format) return FaceMaskErrBadValue;
  if (isPacked(src.format)) return MaskImageResizeNearest(src, dst);
  if (!isSubsampled(src.format)) return FaceMaskErrFormat;
  if (factor.x < 1 || factor.y < 1 || dst.size.width > src.size.width / factor.x ||
      dst.size.height > src.size.height / factor.y) {
    return FaceMaskErrBadValue;
  }
  sampleComponents(src, dst, {.bits = 0, .step = {factor.x, factor.y}});
  return FaceMaskOk;
}

FaceMaskStatus MaskImageDecimate(MemoryManager* memory, const MaskImage& src, int factor,
                                 OwnedMaskImage& dst) {
  if (factor < 1) return FaceMaskErrBadValue;
  if (src.format != kBgr) return FaceMaskErrFormat;
  OwnedMaskImage small(memory, kBgr, {src.size.width / factor, src.size.height / factor});
  sampleComponents(src, small, {.bits = 0, .step = {factor, factor}});
  dst = std::move(small);
  return FaceMaskOk;
}

}  // namespace lowlux::facemask
