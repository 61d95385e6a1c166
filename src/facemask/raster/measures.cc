#include "facemask/raster/measures.h"

#include "facemask/fast_math.h"

namespace lowlux::facemask {
namespace {

// The centroid, and the mean of term(pixel, its offset from there) over the region.
template <typename Term>
RegionExtent meanAboutCentre(ConstMask mask, u8 label, Term term) {
  const MaskPoint centre = MaskRasterCentroid(mask, label);
  u64 sum = 0;
  u64 count = 0;
  forEachPixel(mask.size(), [&](MaskPoint pixel) {
    if (at(mask, pixel) != label) return;
    sum += term(pixel, pixel - centre);
    ++count;
  });
  return {centre, count > 0 ? sum / count : 0};
}

// Lowers each distance to one more than those to its left and above, or with a direction of -1 to
// its right and below. The two sweeps together are exact.
void sweep(Plane<i32> distances, int direction) {
  const MaskPoint start =
      direction > 0 ? MaskPoint{} : MaskPoint{distances.width - 1, distances.height - 1};
  forEachPixel(distances.size(), [&](MaskPoint visited) {
    const auto [x, y] = start + visited * direction;
    i32& distance = distances.at(x, y);
    if (visited.x > 0) distance = std::min(distance, distances.at(x - direction, y) + 1);
    if (visited.y > 0) distance = std::min(distance, distances.at(x, y - direction) + 1);
  });
}

}  // namespace

u8 greyOf(Colour bgr) {
  return static_cast<u8>((bgr[0] * 7471 + bgr[1] * 38469 + bgr[2] * 19595) >> 16);
}

FaceMaskStatus MaskRasterToGrey(ConstColourPlane bgr, MaskPlaneView grey) {
  if (bgr.size() != grey.size()) return FaceMaskErrBadValue;
  mapSamples(grey, greyOf, bgr);
  return FaceMaskOk;
}

GreyHistogram MaskRasterGreyHistogram(ConstMask grey) { return histogramOf(grey); }

GreyHistogram MaskRasterGreyHistogram(ConstColourPlane bgr) {
  GreyHistogram counts{};
  forEachSample([&](Colour colour) { ++counts[greyOf(colour)]; }, bgr);
  return counts;
}

GreyHistogram MaskRasterGreyHistogramMasked(ConstMask grey, ConstMask mask) {
  GreyHistogram counts{};
  forEachSample([&](u8 value, u8 mark) { counts[value] += mark == kFace; }, grey, mask);
  return counts;
}

GreyHistogram MaskRasterGreyHistogramMasked(ConstColourPlane bgr, ConstMask mask) {
  GreyHistogram counts{};
  forEachSample([&](Colour colour, u8 mark) { counts[greyOf(colour)] += mark == kFace; }, bgr,
                mask);
  return counts;
}

i64 facePixelsIn(ConstMask mask, const Rect& rect) {
  i64 count = 0;
  forEachPixel(clippedTo(rect, mask.size()), [&](MaskPoint p) { count += at(mask, p) == kFace; });
  return count;
}

Rect MaskRasterBoundingBox(ConstMask mask) {
  Rect box{mask.width - 1, mask.height - 1, 0, 0};
  forEachPixel(mask.size(), [&](MaskPoint pixel) {
    if (at(mask, pixel) != 0) box = widened(box, pixel);
  });
  return box;
}

MaskPoint MaskRasterCentroid(ConstMask mask, u8 label) {
  MeanPosition mean;
  forEachPixel(mask.size(), [&](MaskPoint pixel) {
    if (at(mask, pixel) == label) mean.add(pixel);
  });
  return mean.count > 0 ? mean.value() : kNowhere;
}

RegionExtent MaskRegionContourSpread(ConstMask mask, u8 label) {
  return meanAboutCentre(mask, label, [&](MaskPoint pixel, MaskPoint offset) {
    const bool onContour = !contains(interiorOf(mask.size(), 1), pixel) ||
                           differsFromAny(mask, pixel, kFourNeighbours);
    return onContour ? lengthOf(offset) : 0;
  });
}

RegionExtent MaskRegionRmsRadius(ConstMask mask, u8 label) {
  const auto [centre, meanSquare] = meanAboutCentre(
      mask, label, [](MaskPoint, MaskPoint offset) { return squaredLength(offset); });
  return {centre, MaskISqrt(static_cast<u32>(meanSquare))};
}

void MaskRasterSignedDistance(ConstMask mask, Plane<i32> distances, u8 label, AtBorder atBorder) {
  const Rect interior = interiorOf(mask.size(), 1);
  forEachPixel(mask.size(), [&](MaskPoint pixel) {
    const bool outermost =
        at(mask, pixel) == label &&
        (contains(interior, pixel) ? differsFromAny(mask, pixel, kEightNeighbours)
                                   : atBorder == AtBorder::kRegionEnds);
    at(distances, pixel) = outermost ? 0 : kFar;
  });
  sweep(distances, 1);
  sweep(distances, -1);
  const auto withSign = [=](i32 distance, u8 value) {
    return value == label ? -distance : distance;
  };
  mapSamples(distances, withSign, distances, mask);
}

FaceMaskStatus MaskRasterEdgeWeights(ConstColourPlane colours, Plane<std::array<i32, 4>> weights) {
  constexpr i32 kLikeColours = 2040;
  if (colours.size() != weights.size()) return FaceMaskErrBadValue;
  forEachPixel(Rect{1, 1, colours.width - 1, colours.height}, [&](MaskPoint pixel) {
    const auto towards = [&](MaskPoint step) {
      return kLikeColours / (squaredDistance(at(colours, pixel), at(colours, pixel + step)) + 1);
    };
    at(weights, pixel) = {towards({-1, -1}), towards({0, -1}), towards({1, -1}), towards({1, 0})};
  });
  return FaceMaskOk;
}

void MaskRasterWindowSad(ConstColourPlane a, ConstColourPlane b, ConstMask mask,
                         Plane<std::array<i32, 3>> sums, int radius) {
  forEachPixel(interiorOf(a.size(), radius), [&](MaskPoint centre) {
    if (at(mask, centre) != kFace) return;
    std::array<i32, 3> sum{};
    forEachPixel(squareAround(centre, radius), [&](MaskPoint pixel) {
      for (int c = 0; c < 3; ++c) sum[c] += absoluteDifference(at(a, pixel)[c], at(b, centre)[c]);
    });
    at(sums, centre) = sum;
  });
}

}  // namespace lowlux::facemask
