#include "facemask/raster/morphology.h"

#include "kernels/border.h"
#include "kernels/min_max_filter.h"
#include "kernels/window_sums.h"

namespace lowlux::facemask {
namespace {

// Filters one mask pass after pass. It takes its memory first, so a failure changes nothing.
class InteriorFilter {
 public:
  InteriorFilter(MemoryManager* memory, MaskPlaneView mask, int margin)
      : mask_(mask), before_(memory, mask.size()), interior_(interiorOf(mask.size(), margin)) {}

  // mask(p) = formula(the mask before this pass, p)
  template <typename Formula>
  void pass(Formula formula) {
    copyPlane(mask_, before_);
    forEachPixel(interior_, [&](MaskPoint pixel) {
      at(mask_, pixel) = static_cast<u8>(formula(ConstMask(before_), pixel));
    });
  }

 private:
  MaskPlaneView mask_;
  OwnedPlane<u8> before_;
  Rect interior_;
};

template <typename Pick>
auto overCross(int arm, Pick pick) {
  return [=](ConstMask mask, MaskPoint centre) {
    u8 extreme = at(mask, centre);
    for (int i = -arm; i <= arm; ++i) {
      extreme = pick({extreme, mask.at(centre.x + i, centre.y), mask.at(centre.x, centre.y + i)});
    }
    return extreme;
  };
}

// `src` and `dst` may be the same.
void boxMeans(MemoryManager* memory, ConstMask src, MaskPlaneView dst, int radius) {
  const Rect interior = interiorOf(src.size(), radius);
  if (interior.empty()) return;
  const Window window{radius, radius};
  const FixedPointMean<16, false> mean(window);
  Buffer<u8> means(memory, src.width);
  WindowSums<u8, i32> sums(memory, src, window, interior.top);
  for (int y = interior.top; y < interior.bottom; ++y) {
    sums.next(means.data(), mean);
    std::copy_n(means.data() + radius, interior.width(), dst.row(y) + radius);
  }
}

}  // namespace

void MaskRasterClosePadded(MemoryManager* memory, MaskPlaneView mask, int radius) {
  if (mask.empty()) return;
  OwnedPlane<u8> padded(memory, {mask.width + 2 * radius, mask.height + 2 * radius});
  padPlane(mask, padded.view(), {radius, radius}, Border::kConstant);
  maxFilterU8(memory, padded, padded, radius);
  minFilterU8(memory, padded, padded, radius);
  copyPlane(padded.crop(interiorOf(padded.size(), radius)), mask);
}

void MaskRasterBoxFilter(MemoryManager* memory, MaskPlaneView raster, int radius) {
  boxMeans(memory, raster, raster, radius);
}

void MaskRasterBoxFilterRgb(MemoryManager* memory, ColourPlane raster, int radius) {
  std::array<OwnedPlane<u8>, 3> channels;
  for (int c = 0; c < 3; ++c) {
    channels[c] = mappedPlane<u8>(
        memory, [c](Colour colour) { return colour[c]; }, raster);
    MaskRasterBoxFilter(memory, channels[c], radius);
  }
  const auto join = [](u8 a, u8 b, u8 c) { return Colour{a, b, c}; };
  mapSamples(raster, join, channels[0].view(), channels[1].view(), channels[2].view());
}

void MaskRasterSmoothThreshold(MemoryManager* memory, MaskPlaneView mask, int radius,
                               int iterations, int low, int high) {
  OwnedPlane<u8> result = clonePlane(memory, mask);
  OwnedPlane<u8> means(memory, mask.size());
  const auto decide = [=](u8 mean, u8 old) { return mean > high ? kFace : mean < low ? 0 : old; };
  for (int i = 0; i < iterations; ++i) {
    copyPlane(result, means);
    MaskRasterBoxFilter(memory, means, radius);
    mapSamples(result, decide, means.view(), result.view());
  }
  copyPlane(result, mask);
}

void MaskRasterErodeCross(MemoryManager* memory, MaskPlaneView mask, int arm) {
  InteriorFilter(memory, mask, arm).pass(overCross(arm, std::ranges::min));
}

void MaskRasterDilateCross(MemoryManager* memory, MaskPlaneView mask, int arm) {
  InteriorFilter(memory, mask, arm).pass(overCross(arm, std::ranges::max));
}

void MaskRasterCrossClose(MemoryManager* memory, MaskPlaneView mask, int arm) {
  closeWithCrosses(memory, mask, arm, arm / 2);
}

void closeWithCrosses(MemoryManager* memory, MaskPlaneView mask, int arm, int erodingArm) {
  InteriorFilter filter(memory, mask, arm);
  filter.pass(overCross(arm, std::ranges::max));
  filter.pass(overCross(erodingArm, std::ranges::min));
}

void MaskCloseDisc3(MemoryManager* memory, MaskPlaneView mask, u8 value) {
  constexpr int kRadius = 3;
  InteriorFilter filter(memory, mask, kRadius);
  for (const u8 spreading : {value, u8{0}}) {
    filter.pass([=](ConstMask before, MaskPoint pixel) {
      bool near = false;
      forEachInDisc(before.size(), {pixel, kRadius},
                    [&](MaskPoint other) { near |= at(before, other) == spreading; });
      return near ? spreading : at(before, pixel);
    });
  }
}

void MaskRasterDiscFill(MemoryManager* memory, MaskPlaneView mask, int radius, int level) {
  InteriorFilter filter(memory, mask, radius);
  for (const bool fromBright : {true, false}) {
    const auto gives = [=](u8 value) { return (value >= level) == fromBright; };
    filter.pass([=](ConstMask before, MaskPoint pixel) -> i64 {
      if (gives(at(before, pixel))) return at(before, pixel);
      i64 sum = 0;
      i64 count = 0;
      forEachInDisc(before.size(), {pixel, radius}, [&](MaskPoint other) {
        if (!gives(at(before, other))) return;
        sum += at(before, other);
        ++count;
      });
      return count > 0 ? sum / count : at(before, pixel);
    });
  }
}

void MaskRasterGrowDecay(MemoryManager* memory, MaskPlaneView mask, int radius, int iterations,
                         int level) {
  constexpr int kDecayQ8 = 204;
  InteriorFilter filter(memory, mask, radius);
  for (int i = 0; i < iterations; ++i) {
    filter.pass([=](ConstMask before, MaskPoint pixel) -> int {
      if (at(before, pixel) >= level) return at(before, pixel);
      u8 highest = 0;
      forEachSample([&](u8 value) { highest = std::max(highest, value); },
                    before.crop(squareAround(pixel, radius)));
      return highest * kDecayQ8 >> 8;
    });
  }
}

void MaskRasterEdgeFade(MemoryManager* memory, MaskPlaneView mask, int offset, int steps) {
  constexpr float kFirstWeight = 0.4f;
  constexpr float kWeightStep = 0.2f;
  constexpr float kLastWeight = 0.9f;
  InteriorFilter filter(memory, mask, offset);
  float weight = kFirstWeight;
  for (int step = 2; step <= steps; ++step) {
    const int level = truncateTo<int>(weight * 255);
    weight = std::min(weight + kWeightStep, kLastWeight);
    const int factor = truncateTo<int>(weight * 1024);
    filter.pass([=](ConstMask before, MaskPoint pixel) {
      const auto inCore = [&](MaskPoint way) { return at(before, pixel + way * offset) > level; };
      const bool onRim = inCore({}) && !std::ranges::all_of(kEightNeighbours, inCore);
      return onRim ? at(before, pixel) * factor >> 10 : at(before, pixel);
    });
  }
}

FaceMaskStatus MaskMarkBoundary(ConstMask plane, MaskPlaneView out, int radius, u8 value, u8 mark) {
  if (radius < 1 || std::min(plane.width, plane.height) <= 2 * i64{radius} + 1) {
    return FaceMaskErrBadValue;
  }
  fillPlane(out, 0);
  forEachPixel(interiorOf(plane.size(), radius), [&](MaskPoint pixel) {
    if (at(plane, pixel) == value && differsFromAny(plane, pixel, kFourNeighbours)) {
      drawCross(out, pixel, radius, mark);
    }
  });
  return FaceMaskOk;
}

void drawCross(MaskPlaneView plane, MaskPoint centre, int arm, u8 value) {
  const Rect reach = clippedTo(squareAround(centre, arm), plane.size());
  fillPlane(plane.crop({reach.left, centre.y, reach.right, centre.y + 1}), value);
  fillPlane(plane.crop({centre.x, reach.top, centre.x + 1, reach.bottom}), value);
}

}  // namespace lowlux::facemask
