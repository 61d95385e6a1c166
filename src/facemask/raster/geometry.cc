#include "facemask/raster/geometry.h"

#include <cmath>

#include "facemask/fast_math.h"
#include "kernels/turn.h"

namespace lowlux::facemask {
namespace {

std::span<u8, 1> channelsOf(u8& pixel) { return std::span<u8, 1>(&pixel, 1); }
std::span<u8, 3> channelsOf(Colour& pixel) { return pixel; }
u8 channel(u8 pixel, int) { return pixel; }
u8 channel(Colour pixel, int c) { return pixel[c]; }

template <int kBits, typename Pixel>
void resizeBilinear(ConstPlane<Pixel> src, Plane<Pixel> dst) {
  if (src.empty() || dst.empty()) return;
  constexpr int kOne = 1 << kBits;
  const Point<i64> step{i64{src.width} * kOne / dst.width, i64{src.height} * kOne / dst.height};
  const auto blend = [](int a, int b, i64 position) {
    return static_cast<int>((kOne - position % kOne) * a + position % kOne * b);
  };
  forEachPixel(dst.size(), [&](MaskPoint pixel) {
    const i64 x = pixel.x * step.x;
    const i64 y = pixel.y * step.y;
    const MaskPoint first{static_cast<int>(x >> kBits), static_cast<int>(y >> kBits)};
    const MaskPoint second = clampedInto(first + MaskPoint{1, 1}, src.size());
    const auto out = channelsOf(at(dst, pixel));
    for (int c = 0; c < std::ssize(out); ++c) {
      const auto alongRow = [&](int row) {
        return blend(channel(src.at(first.x, row), c), channel(src.at(second.x, row), c), x);
      };
      out[c] = static_cast<u8>(blend(alongRow(first.y), alongRow(second.y), y) >> 2 * kBits);
    }
  });
}

template <typename Pixel>
void copyPadded(ConstPlane<Pixel> src, Plane<Pixel> dst, Pixel fill) {
  forEachPixel(dst.size(), [&](MaskPoint pixel) {
    at(dst, pixel) = contains(Rect::of(src.size()), pixel) ? at(src, pixel) : fill;
  });
}

// mask(p) = mask(sourceOf(p)), or 0 where that lies outside.
template <typename SourceOf>
void remap(MemoryManager* memory, MaskPlaneView mask, SourceOf sourceOf) {
  const MaskRaster<> before = MaskRasterClone(memory, mask);
  forEachPixel(mask.size(), [&](MaskPoint pixel) {
    const Point<i64> from = sourceOf(Point<i64>{pixel.x, pixel.y});
    const MaskPoint source{clampTo<i32>(from.x), clampTo<i32>(from.y)};
    at(mask, pixel) = contains(Rect::of(mask.size()), source) ? at(before, source) : 0;
  });
}

template <typename Pixel>
MaskRaster<Pixel> turned(MemoryManager* memory, ConstPlane<Pixel> src, int degrees) {
  const Size size = degrees == 180 ? src.size() : Size{src.height, src.width};
  MaskRaster<Pixel> result = MaskRasterCreate<Pixel>(memory, size);
  turnPlane(src, result.view(), degrees);
  return result;
}

template <typename Pixel>
void closeGaps(Plane<Pixel> raster) {
  forEachPixel(interiorOf(raster.size(), 1), [&](MaskPoint pixel) {
    const auto isFull = [&](MaskPoint step) { return channel(at(raster, pixel + step), 0) == 255; };
    if (!isFull({}) && std::ranges::count_if(kFourNeighbours, isFull) >= 3) {
      std::ranges::fill(channelsOf(at(raster, pixel)), 255);
    }
  });
}

}  // namespace

Size MaskRotatedBoxSize(Size size, int degrees) {
  const float a = static_cast<float>(size.width - 1) * 0.5f;
  const float b = static_cast<float>(size.height - 1) * 0.5f;
  const float cosine = MaskCosF(radiansOf(degrees));
  const float sine = MaskSinF(radiansOf(degrees));
  return {nearest(2 * (std::abs(a * cosine) + std::abs(b * sine))),
          nearest(2 * (std::abs(a * sine) + std::abs(b * cosine)))};
}

void MaskRasterResizeQ7(ConstMask src, MaskPlaneView dst) { resizeBilinear<7>(src, dst); }
void MaskRasterResizeRgbQ7(ConstColourPlane src, ColourPlane dst) { resizeBilinear<7>(src, dst); }
void MaskRasterResizeRgbQ8(ConstColourPlane src, ColourPlane dst) { resizeBilinear<8>(src, dst); }

void MaskRasterCopyPadded(ConstMask src, MaskPlaneView dst, u8 fill) { copyPadded(src, dst, fill); }

void MaskRasterCopyPadded(ConstColourPlane src, ColourPlane dst, u8 fill) {
  copyPadded(src, dst, Colour{fill, fill, fill});
}

void MaskRasterShift(MemoryManager* memory, MaskPlaneView mask, MaskPoint shift) {
  remap(memory, mask, [=](Point<i64> pixel) { return pixel - Point<i64>{shift.x, shift.y}; });
}

void MaskRasterScaleAbout(MemoryManager* memory, MaskPlaneView mask, MaskPoint centre,
                          MaskPoint shift, float scale) {
  const i64 step = truncateTo<i32>(65536 / scale);
  remap(memory, mask, [=](Point<i64> pixel) {
    return Point<i64>{centre.x + ((pixel.x - shift.x - centre.x) * step >> 16),
                      centre.y + ((pixel.y - shift.y - centre.y) * step >> 16)};
  });
}

template <typename Pixel>
void MaskRasterRotate90(MemoryManager* memory, ConstPlane<Pixel> src, MaskRaster<Pixel>& target) {
  target = turned<Pixel>(memory, src, 90);
}

template <typename Pixel>
void MaskRasterRotate180(MemoryManager* memory, ConstPlane<Pixel> src, MaskRaster<Pixel>& target) {
  target = turned<Pixel>(memory, src, 180);
}

template <typename Pixel>
void MaskRasterRotate270(MemoryManager* memory, ConstPlane<Pixel> src, MaskRaster<Pixel>& target) {
  target = turned<Pixel>(memory, src, 270);
}

template <typename Pixel>
void MaskRasterRotate(MemoryManager* memory, ConstPlane<Pixel> src, int degrees,
                      MaskRaster<Pixel>& target, MaskRaster<MaskPoint>& map) {
  const float cosine = MaskCosF(radiansOf(degrees));
  const float sine = MaskSinF(radiansOf(degrees));
  auto destinations = MaskRasterCreate<MaskPoint>(memory, src.size());
  auto rotated = MaskRasterCreate<Pixel>(memory, MaskRotatedBoxSize(src.size(), degrees));
  const double a = (rotated.width - 1) / 2.0;
  const double b = (rotated.height - 1) / 2.0;
  const auto offsetX = static_cast<float>((src.width - 1) / 2.0 - a * cosine - b * sine);
  const auto offsetY = static_cast<float>((src.height - 1) / 2.0 + a * sine - b * cosine);
  forEachPixel(rotated.size(), [&](MaskPoint pixel) {
    const auto x = static_cast<float>(pixel.x);
    const auto y = static_cast<float>(pixel.y);
    const MaskPoint source{nearest(cosine * x + sine * y + offsetX),
                           nearest(cosine * y - sine * x + offsetY)};
    if (contains(Rect::of(src.size()), source)) {
      at(rotated, pixel) = at(src, source);
      at(destinations, source) = pixel;
    } else {
      std::ranges::fill(channelsOf(at(rotated, pixel)), 255);
    }
  });
  target = std::move(rotated);
  map = std::move(destinations);
}

template <typename Pixel>
void MaskRasterUnrotate(MemoryManager* memory, ConstPlane<MaskPoint> map, ConstPlane<Pixel> rotated,
                        MaskRaster<Pixel>& target) {
  auto upright = MaskRasterCreate<Pixel>(memory, map.size());
  if (!rotated.empty()) {
    const auto fetch = [=](MaskPoint from) {
      return at(rotated, clampedInto(from, rotated.size()));
    };
    mapSamples(upright, fetch, map);
  }
  closeGaps(upright.view());
  target = std::move(upright);
}

template void MaskRasterRotate90(MemoryManager*, ConstMask, MaskRaster<>&);
template void MaskRasterRotate90(MemoryManager*, ConstColourPlane, MaskRaster<Colour>&);
template void MaskRasterRotate180(MemoryManager*, ConstMask, MaskRaster<>&);
template void MaskRasterRotate180(MemoryManager*, ConstColourPlane, MaskRaster<Colour>&);
template void MaskRasterRotate270(MemoryManager*, ConstMask, MaskRaster<>&);
template void MaskRasterRotate270(MemoryManager*, ConstColourPlane, MaskRaster<Colour>&);
template void MaskRasterRotate(MemoryManager*, ConstMask, int, MaskRaster<>&,
                               MaskRaster<MaskPoint>&);
template void MaskRasterRotate(MemoryManager*, ConstColourPlane, int, MaskRaster<Colour>&,
                               MaskRaster<MaskPoint>&);
template void MaskRasterUnrotate(MemoryManager*, ConstPlane<MaskPoint>, ConstMask, MaskRaster<>&);
template void MaskRasterUnrotate(MemoryManager*, ConstPlane<MaskPoint>, ConstColourPlane,
                                 MaskRaster<Colour>&);

}  // namespace lowlux::facemask
