/*
 * Sweeps the histogram of the masked greys once, moving one level at a time from a bright class to
 * a dark one, and keeps the level at which the variance between the two is greatest. Both entries
 * share that search and the step that writes the result. The whole-plane entry writes whenever the
 * mask has pixels, while the box entry first looks at how far apart the classes are and where they
 * lie. A split can therefore be returned though the output was left as it was.
 */
#include "facemask/colour/otsu.h"

#include <cstdlib>

#include "facemask/raster/measures.h"

namespace lowlux::facemask {
namespace {

struct GreyClass {
  i64 count = 0;
  i64 sum = 0;
  i64 mean = 0;  // of the last time that it had pixels

  void add(int grey, i64 pixels) {
    count += pixels;
    sum += pixels * grey;
    // A negative number of pixels takes them out again. An emptied class keeps its last mean, so
    // nothing is divided by zero.
    if (count > 0) mean = sum / count;
  }
};

std::optional<GreySplit> bestSplit(const GreyHistogram& counts) {
  constexpr int kLeastContrast = 6;
  GreyClass dark;
  GreyClass bright;
  for (int grey = 0; grey < 256; ++grey) bright.add(grey, counts[grey]);
  if (bright.count == 0) return std::nullopt;
  const float perPixel = 1 / static_cast<float>(bright.count);
  GreySplit best;
  // At 255 every pixel would be dark, so the sweep ends one level earlier.
  for (int grey = 0; grey < 255; ++grey) {
    dark.add(grey, counts[grey]);
    bright.add(grey, -i64{counts[grey]});
    const float share = static_cast<float>(dark.count) * perPixel;
    const i64 contrast = std::abs(dark.mean - bright.mean);
    const float variance = share * (1 - share) * static_cast<float>(square(contrast));
    // Two pixels of 40 and 60 give 0.5 * 0.5 * 20 * 20 = 100 at grey 40, hence a threshold of 41.
    // The empty levels up to 59 give 100 again and don't replace it.
    if (variance <= static_cast<float>(best.variance)) continue;
    best.variance = truncateTo<i64>(variance);
    if (contrast >= kLeastContrast) best.threshold = grey + 1;
  }
  return best;
}

void keepBright(ConstMask grey, ConstMask mask, int threshold, MaskPlaneView out) {
  const auto bright = [=](u8 value, u8 mark) {
    return mark == kFace && value > threshold ? kFace : 0;
  };
  mapSamples(out, bright, grey, mask);
}

}  // namespace

std::optional<GreySplit> MaskOtsuThreshold(ConstMask grey, ConstMask mask, MaskPlaneView out) {
  const std::optional<GreySplit> split = bestSplit(MaskRasterGreyHistogramMasked(grey, mask));
  if (split) keepBright(grey, mask, split->threshold, out);
  return split;
}

std::optional<GreySplit> MaskOtsuThresholdBox(ConstMask grey, ConstMask mask, const Rect& box,
                                              bool anyDirection, MaskPlaneView out) {
  constexpr int kLeastVariance = 200;
  constexpr int kLeniency = 8;
  if (!box.liesIn(grey.size())) return std::nullopt;
  std::optional<GreySplit> split =
      bestSplit(MaskRasterGreyHistogramMasked(grey.crop(box), mask.crop(box)));
  if (!split || split->variance < kLeastVariance) return split;
  // A variance of 200 needs means at least 29 levels apart, as 28 * 28 / 4 is only 196, so a
  // threshold has been set by now. Lowered, it can fall below 0; then no pixel is dark and nothing
  // is written.
  split->threshold -= kLeniency;

  MeanPosition dark;
  MeanPosition bright;
  forEachPixel(box, [&](MaskPoint pixel) {
    if (at(mask, pixel) == kFace) (at(grey, pixel) > split->threshold ? bright : dark).add(pixel);
  });
  const MaskPoint apart = bright.value() - dark.value();
  // The quotient is truncated: means 10 columns and 19 rows apart still pass, 10 and 20 don't.
  // Testing x first avoids a division by zero.
  const bool sideBySide = apart.x != 0 && std::abs(apart.y / apart.x) <= 1;
  if (dark.count > 0 && bright.count > 0 && (anyDirection || sideBySide)) {
    keepBright(grey.crop(box), mask.crop(box), split->threshold, out.crop(box));
  }
  return split;
}

}  // namespace lowlux::facemask
