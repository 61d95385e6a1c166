#include "facemask/raster/raster.h"

#include "kernels/mask_ops.h"

namespace lowlux::facemask {
namespace {

i64 nearestIndex(int index, i64 step, int bits) {
  return ((1 << bits >> 1) + index * step) >> bits;
}

}  // namespace

void MaskRasterCopyU8ToI32(ConstMask src, Plane<i32> dst) {
  if (src.size() == dst.size()) forEachSample([](u8 in, i32& out) { out = in; }, src, dst);
}

void MaskRasterCopyU8ToI32(ConstColourPlane src, Plane<i32> dst) {
  if (src.size() == dst.size()) forEachSample([](Colour in, i32& out) { out = in[0]; }, src, dst);
}

void MaskRasterCopyI32ToU8(ConstPlane<i32> src, MaskPlaneView dst) {
  if (src.size() != dst.size()) return;
  forEachSample([](i32 in, u8& out) { out = static_cast<u8>(in); }, src, dst);
}

FaceMaskStatus MaskPlaneMaxMerge(ConstMask src, MaskPlaneView dst) {
  if (src.size() != dst.size()) return FaceMaskErrBadValue;
  uniteMask(dst, src);
  return FaceMaskOk;
}

void MaskPlaneMaxInto(ConstMask src, MaskPlaneView dst) {
  if (src.data && dst.data) MaskPlaneMaxMerge(src, dst);
}

void MaskPlaneSoftMin(MaskPlaneView a, MaskPlaneView b) {
  const auto softMin = [](u8 p, u8 q) { return (3 * std::min(p, q) + std::max(p, q)) >> 2; };
  mapSamples(a, softMin, a, b);
  copyPlane(a, b);
}

MaskRaster<> MaskRasterSubtract(MemoryManager* memory, ConstMask a, ConstMask b) {
  MaskRaster<> rest = MaskRasterCreate(memory, a.size());
  const auto unlessShared = [](u8 p, u8 q) { return p == kFace && q == kFace ? 0 : p; };
  mapSamples(rest, unlessShared, a, b);
  return rest;
}

void MaskRasterThreshold(ConstMask src, MaskPlaneView dst, int level, ThresholdMode mode) {
  const bool sets = mode == ThresholdMode::kSetAbove || mode == ThresholdMode::kBoth;
  const bool clears = mode == ThresholdMode::kClearOthers || mode == ThresholdMode::kBoth;
  const auto decide = [=](u8 value, u8 old) -> u8 {
    if (value > level) return sets ? kFace : old;
    return clears ? 0 : old;
  };
  mapSamples(dst, decide, src, dst);
}

void MaskRasterPasteMax(ConstMask raster, const Rect& rect, MaskPlaneView view, int stepBits) {
  if (rect.width() <= 0 || raster.empty()) return;
  const float stretch = static_cast<float>(rect.width()) / static_cast<float>(raster.width);
  const i64 step = truncateTo<i32>(static_cast<float>(1 << stepBits) / stretch);
  const Rect target = clampedInto(rect, view.size());
  forEachPixel(target, [&](MaskPoint pixel) {
    const i64 x = nearestIndex(pixel.x - target.left, step, stepBits);
    const i64 y = nearestIndex(pixel.y - target.top, step, stepBits);
    if (x >= raster.width || y >= raster.height) return;
    at(view, pixel) = std::max(at(view, pixel), raster.row(static_cast<int>(y))[x]);
  });
}

void MaskPlaneSampleRect(ConstMask src, MaskPlaneView dst, const Rect& rect, float scale) {
  constexpr int kBits = 8;
  const i64 step = truncateTo<i32>(scale * (1 << kBits));
  forEachPixel(clippedTo(rect, dst.size()), [&](MaskPoint pixel) {
    const i64 x = nearestIndex(pixel.x, step, kBits);
    const i64 y = nearestIndex(pixel.y, step, kBits);
    if (!within(x, 0, src.width - 2) || !within(y, 0, src.height - 2)) return;
    at(dst, pixel) = src.row(static_cast<int>(y))[x];
  });
}

}  // namespace lowlux::facemask
