/*
 * Builds colour histograms for two classes of pixels, either by counting each pixel in one bin or
 * by splatting its weight over the neighbouring bins. The public fills check the format and hand
 * fillBins a rule for sharing out pixels; it clears both tables and runs the rule over the image.
 * Soft fills go through splat, which keeps the level at the largest bin, while counts raise it by
 * one a pixel. Both tables must be allocated, with equal shapes, before a fill.
 */
#include "facemask/colour/colour_bins.h"

#include <bit>

namespace lowlux::facemask {
namespace {

// The bins, at most two, whose centres lie around a value, each with its nearness.
class Shares {
 public:
  struct Share {
    int bin;
    int factor;
  };

  Shares(int value, int bins) {
    const int width = 256 / bins;
    // Centres lie half a width into each bin, and the two factors add up to the width. With 32
    // bins the width is 8: the value 10 lies between the centres 4 and 12, which gives bin 0 the
    // factor 2 and bin 1 the factor 6. The value 2 has no centre below it, so that share is
    // dropped.
    const int below = (value + width / 2) / width * width - width / 2;
    const int above = below + width;
    if (below > 0 && below <= 255) shares_[count_++] = {below * bins >> 8, above - value};
    if (above <= 255) shares_[count_++] = {above * bins >> 8, value - below};
  }

  const Share* begin() const { return shares_.data(); }
  const Share* end() const { return begin() + count_; }

 private:
  std::array<Share, 2> shares_;
  int count_ = 0;
};

// Clears both tables and calls deposit(colour, mark) for each pixel.
template <typename Deposit>
FaceMaskStatus fillBins(const MaskImage& image, ConstMask marks, MaskColourBins& a,
                        MaskColourBins& b, Deposit deposit) {
  if (!a.table.data() || !b.table.data() || a.bins != b.bins) return FaceMaskErrBadValue;
  for (MaskColourBins* bins : {&a, &b}) {
    std::ranges::fill(bins->table, 0);
    bins->level = 0;
  }
  forEachColour(image, [&](MaskPoint pixel, Colour colour) { deposit(colour, at(marks, pixel)); });
  return FaceMaskOk;
}

void splat(Colour colour, i64 weight, MaskColourBins& bins) {
  // No bin shrinks under a positive weight, so the largest bin touched so far is also the largest
  // of the table.
  if (weight > 0) bins.level = std::max(bins.level, MaskColourBinsSplat(colour, weight, bins));
}

FaceMaskStatus splatByLabel(const MaskImage& image, ConstMask labels, TwoLabels classes, i64 weight,
                            MaskColourBins& a, MaskColourBins& b) {
  return fillBins(image, labels, a, b, [&](Colour colour, u8 label) {
    if (label == classes.a || label == classes.b) splat(colour, weight, label == classes.a ? a : b);
  });
}

FaceMaskStatus splatByWeight(const MaskImage& image, ConstMask weights, MaskColourBins& a,
                             MaskColourBins& b) {
  return fillBins(image, weights, a, b, [&](Colour colour, u8 weight) {
    splat(colour, weight, a);
    // A weight of 200 puts 200 into `a` and 55 into `b`; at 255 nothing goes to `b`.
    splat(colour, 255 - weight, b);
  });
}

}  // namespace

MaskColourBins MaskColourBinsAlloc(MemoryManager* memory, BinCounts bins) {
  if (std::ranges::min(bins) < 1) return {.bins = bins};
  Buffer<i64> table(memory, i64{bins[0]} * bins[1] * bins[2]);
  std::ranges::fill(table, 0);
  return {.bins = bins, .table = std::move(table)};
}

i64 MaskColourBinsSplat(Colour colour, i64 weight, MaskColourBins& bins) {
  const auto [count0, count1, count2] = bins.bins;
  if (std::ranges::min(bins.bins) < 1) return 0;
  const auto volume = static_cast<u32>((256 / count0) * (256 / count1) * (256 / count2));
  // Has to come before Shares is built: more than 256 bins make a width, and with it the volume,
  // 0, and Shares would divide by that width. A power of 2 also lets the shift below stand for the
  // division by the volume.
  if (!std::has_single_bit(volume)) return 0;
  const int shift = std::countr_zero(volume);
  const Shares seconds(colour[1], count1);
  const Shares thirds(colour[2], count2);
  i64 largest = 0;
  for (const auto first : Shares(colour[0], count0)) {
    for (const auto second : seconds) {
      for (const auto third : thirds) {
        i64& bin = bins.table[(first.bin * count1 + second.bin) * count2 + third.bin];
        // The products of the factors add up to at most the volume, and each share is rounded
        // down. With 32 bins a channel the shift is 9: a colour of 10 in all channels puts 255 *
        // 216 >> 9 = 107 into its nearest bin.
        bin += weight * first.factor * second.factor * third.factor >> shift;
        largest = std::max(largest, bin);
      }
    }
  }
  return largest;
}

void addEighths(const MaskColourBins& other, int eighths, MaskColourBins& bins) {
  for (std::size_t i = 0; i < bins.table.size(); ++i) bins.table[i] += other.table[i] * eighths / 8;
  // After soft fills the sum of the two levels is an upper bound for the largest bin: tables of 8,
  // 0 and 0, 8 added in full give 8, 8 with a level of 16.
  bins.level += other.level * eighths / 8;
}

FaceMaskStatus MaskColourBinsByLabel(const MaskImage& image, ConstMask labels, TwoLabels classes,
                                     MaskColourBins& a, MaskColourBins& b) {
  if (image.format != MaskFormat::kPacked422) return FaceMaskErrBadValue;
  return splatByLabel(image, labels, classes, 255, a, b);
}

FaceMaskStatus MaskColourBinsByLabelBgr(const MaskImage& image, ConstMask labels, TwoLabels classes,
                                        MaskColourBins& a, MaskColourBins& b) {
  if (image.format != MaskFormat::kBgr) return FaceMaskErrBadValue;
  return splatByLabel(image, labels, classes, 800, a, b);
}

FaceMaskStatus MaskColourBinsByWeight(const MaskImage& image, ConstMask weights, MaskColourBins& a,
                                      MaskColourBins& b) {
  if (image.format != MaskFormat::kPacked422) return FaceMaskErrBadValue;
  return splatByWeight(image, weights, a, b);
}

FaceMaskStatus MaskColourBinsByWeightBgr(const MaskImage& image, ConstMask weights,
                                         MaskColourBins& a, MaskColourBins& b) {
  if (image.format != MaskFormat::kBgr) return FaceMaskErrBadValue;
  return splatByWeight(image, weights, a, b);
}

FaceMaskStatus MaskColourBinsCount(const MaskImage& image, ConstMask labels, TwoLabels classes,
                                   MaskColourBins& a, MaskColourBins& b) {
  if (!isPacked(image.format)) return FaceMaskOk;
  return fillBins(image, labels, a, b, [&](Colour colour, u8 label) {
    if (label != classes.a && label != classes.b) return;
    MaskColourBins& bins = label == classes.a ? a : b;
    ++bins[colour];
    ++bins.level;
  });
}

MaskColourBins weightedColours(MemoryManager* memory, const MaskImage& image, ConstMask weights,
                               BinCounts bins) {
  // Without bins there is no table, and the splat returns before it would touch one.
  MaskColourBins samples = MaskColourBinsAlloc(memory, bins);
  forEachColour(
      image, [&](MaskPoint pixel, Colour colour) { splat(colour, at(weights, pixel), samples); });
  return samples;
}

FaceMaskStatus MaskColourHistogramPair(MemoryManager* memory, const MaskImage& image,
                                       ConstMask labels, TwoLabels classes, int binsPerChannel,
                                       MaskColourHistogramPairSet& pair) {
  // Checked here because MaskColourBinsCount answers FaceMaskOk for such a format, and the new
  // tables would pass for a result.
  if (!isPacked(image.format)) return FaceMaskErrFormat;
  const BinCounts bins{binsPerChannel, binsPerChannel, binsPerChannel};
  pair = {MaskColourBinsAlloc(memory, bins), MaskColourBinsAlloc(memory, bins)};
  return MaskColourBinsCount(image, labels, classes, pair.a, pair.b);
}

}  // namespace lowlux::facemask
