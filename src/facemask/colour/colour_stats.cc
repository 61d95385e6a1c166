/*
 * Sums the colours under a mask into means and variances, and sets mask pixels whose colours pass
 * a gate of such values. The measuring functions fill a ColourSums in one pass and differ in which
 * pixels they take and in what an empty selection leaves behind. For growth, gateOf can turn
 * moments into limits, and the grow functions test the pixels of a clipped rectangle against them.
 * Growth sets pixels and clears none.
 */
#include "facemask/colour/colour_stats.h"

#include <functional>

namespace lowlux::facemask {
namespace {

ColourSums sumsUnder(const MaskImage& image, ConstMask mask) {
  ColourSums sums;
  forEachColour(image, [&](MaskPoint pixel, Colour colour) {
    if (at(mask, pixel) == kFace) sums.add(colour);
  });
  return sums;
}

template <typename Accepts>
void grow(const MaskImage& image, const Rect& rect, MaskPlaneView mask, Accepts accepts) {
  const Components components = image.components();
  forEachPixel(rect, [&](MaskPoint pixel) {
    if (accepts(components.colour(pixel))) at(mask, pixel) = kFace;
  });
}

}  // namespace

MaskColourMoments ColourSums::moments() const {
  MaskColourMoments result;
  for (int c = 0; c < 3 && count_ > 0; ++c) {
    const i64 centre = sums_[c] / count_;
    result.mean[c] = centre;
    // Expands the sum of squared deviations from the truncated mean, so that one pass over the
    // pixels is enough. For 10, 11 and 13 the centre is 11, and the squared deviations 1, 0 and 4
    // give 5 / 3 = 1.
    result.variance[c] = (squares_[c] - 2 * centre * sums_[c] + count_ * square(centre)) / count_;
  }
  return result;
}

Colour ColourSums::mean() const {
  const ChannelValues means = moments().mean;
  return {static_cast<u8>(means[0]), static_cast<u8>(means[1]), static_cast<u8>(means[2])};
}

void MaskColourStats(const MaskImage& image, ConstMask mask, MaskColourMoments& moments) {
  if (hasTriples(image.format)) MaskColourStatsPacked(image, mask, moments);
  if (image.format == MaskFormat::kPacked422) MaskColourStatsYuyv(image, mask, moments);
}

FaceMaskStatus MaskColourStatsPacked(const MaskImage& image, ConstMask mask,
                                     MaskColourMoments& moments) {
  if (!hasTriples(image.format)) return FaceMaskErrBadValue;
  if (const ColourSums sums = sumsUnder(image, mask); sums.count() > 0) moments = sums.moments();
  return FaceMaskOk;
}

FaceMaskStatus MaskColourStatsYuyv(const MaskImage& image, ConstMask mask,
                                   MaskColourMoments& moments) {
  if (image.format != MaskFormat::kPacked422) return FaceMaskErrBadValue;
  moments = sumsUnder(image, mask).moments();
  return FaceMaskOk;
}

FaceMaskStatus MaskRegionColourStats(ConstColourPlane colours, ConstMask mask, u8 label,
                                     MaskColourMoments& moments) {
  ColourSums sums;
  forEachPixel(interiorOf(colours.size(), 1), [&](MaskPoint pixel) {
    if (at(mask, pixel) == label) sums.add(at(colours, pixel));
  });
  // Returns before the assignment, so the caller's moments keep their old values.
  if (sums.count() == 0) return FaceMaskErrEmptyRegion;
  moments = sums.moments();
  return FaceMaskOk;
}

MaskColourMoments MaskRowRangeColourStats(ConstColourPlane colours, ConstMask mask, u8 label,
                                          const Rect& rect) {
  ColourSums sums;
  forEachPixel(rect, [&](MaskPoint pixel) {
    // The mask starts at the corner of `rect`: with a corner at 40, 10 the colour at 42, 15 goes
    // with the mask's 2, 5. `rect` is not clipped, so it must lie inside the colours.
    if (mask.at(pixel.x - rect.left, pixel.y - rect.top) == label) sums.add(at(colours, pixel));
  });
  return sums.moments();
}

FaceMaskStatus MaskGrowByColour(const MaskImage& image, const Rect& rect, const ColourGate& gate,
                                MaskPlaneView mask) {
  if (!hasTriples(image.format)) return FaceMaskErrFormat;
  // Under this comparison a limit of 0 shuts out even the mean colour, unlike isUsual; the 4:2:2
  // form lets an exact match pass at that limit.
  grow(image, clippedTo(rect, image.size), mask,
       [&](Colour colour) { return passes(gate, colour, std::less()); });
  return FaceMaskOk;
}

FaceMaskStatus MaskGrowByColourYuyv(const MaskImage& image, const Rect& rect,
                                    const ColourGate& gate, MaskPlaneView mask) {
  constexpr u8 kBlack = 15;
  if (image.format != MaskFormat::kPacked422) return FaceMaskErrFormat;
  // Pairs are formed after the clipping, so that it cannot split one.
  grow(image, wholePairsOf(clippedTo(rect, image.size)), mask, [&](Colour colour) {
    return colour[0] > kBlack && passes(gate, colour, std::less_equal());
  });
  return FaceMaskOk;
}

ColourGate gateOf(const MaskColourMoments& moments, const std::array<double, 3>& factors) {
  ColourGate gate{moments.mean, {}};
  for (int c = 0; c < 3; ++c) {
    // Truncation rounds a limit down, and a variance of 0 gives a limit of 0 whatever the factor.
    gate.limit[c] = truncateTo<i64>(factors[c] * static_cast<double>(moments.variance[c]));
  }
  return gate;
}

}  // namespace lowlux::facemask
