/*
 * Judges pixels by a colour model of the mask's own face, then clears unlikely ones or adds likely
 * ones. The pruning and growing functions work in two passes: the first measures the 255 pixels as
 * a histogram or as means and variances, the second compares colours with that fixed model and
 * writes the mask in place. Changes therefore do not feed back within a call, but a second call
 * starts from the changed mask. When there is nothing to measure, the mask stays as it was.
 */
#include "facemask/colour/colour_models.h"

#include "base/plane_ops.h"
#include "facemask/colour/colour_stats.h"

namespace lowlux::facemask {
namespace {

using Factors = std::array<double, 3>;

// The zero for an unknown level works in two ways: as a threshold it clears nothing, since no
// share or likelihood lies below 0, while as factors it makes pruneOutsideBox clear the mask.
template <typename T, std::size_t kCount>
T entryOrZero(const std::array<T, kCount>& table, i64 index) {
  return within(index, 0, kCount - 1) ? table[index] : T{};
}

auto& binOf(auto& histogram, Colour colour) {
  const int bins = histogram.bins[0];
  // The clamp catches what an uneven division leaves over: 10 bins have a width of 25, and 255 /
  // 25 = 10 becomes 9. The first count serves all channels and must be above 0.
  const auto index = [&](int c) { return std::min(colour[c] / std::max(256 / bins, 1), bins - 1); };
  return histogram.table[(index(2) * bins + index(1)) * bins + index(0)];
}

// Pixels of the value `from` whose colour's share of the face `flips` become the opposite.
template <typename Flips>
void flipByShare(MemoryManager* memory, ConstColourPlane colours, MaskPlaneView mask, u8 from,
                 Flips flips) {
  const MaskColourBins histogram = MaskColourHistogram3D(memory, colours, mask, kFace, 32);
  // Without face pixels the shares would divide by zero.
  if (histogram.level == 0) return;
  const auto flip = [&](Colour colour, u8& value) {
    // Among 1000 face pixels a bin of 5 has a share of 0.005, which level 1 of the pruning clears
    // and level 0 keeps.
    if (value == from && flips(double(binOf(histogram, colour)) / double(histogram.level)))
      value = kFace - from;
  };
  forEachSample(flip, colours, mask);
}

FaceMaskStatus pruneOutsideBox(ConstColourPlane colours, MaskPlaneView mask,
                               const Factors& factors) {
  MaskColourMoments moments;
  if (const auto status = MaskRegionColourStats(colours, mask, kFace, moments)) return status;
  const ColourGate gate = gateOf(moments, factors);
  // isUsual lets the mean colour through even at a limit of 0, so all-zero factors need this flag
  // to clear everything.
  const bool keepsAny = factors != Factors{};
  const auto keep = [&](Colour colour, u8 value) {
    return keepsAny && isUsual(gate, colour) ? value : 0;
  };
  mapSamples(mask, keep, colours, mask);
  return FaceMaskOk;
}

}  // namespace

MaskColourBins MaskColourHistogram3D(MemoryManager* memory, ConstColourPlane colours,
                                     ConstMask mask, u8 label, int binsPerChannel) {
  MaskColourBins histogram =
      MaskColourBinsAlloc(memory, {binsPerChannel, binsPerChannel, binsPerChannel});
  const auto count = [&](Colour colour, u8 value) {
    if (value != label) return;
    ++binOf(histogram, colour);
    ++histogram.level;
  };
  if (binsPerChannel > 0) forEachSample(count, colours, mask);
  return histogram;
}

void MaskColourHistogramPrune(MemoryManager* memory, ConstColourPlane colours, MaskPlaneView mask,
                              int level) {
  const float rare = entryOrZero(std::array{0.004f, 0.006f, 0.008f}, level);
  flipByShare(memory, colours, mask, kFace, [=](double share) { return share < rare; });
}

void MaskColourHistogramGrow(MemoryManager* memory, ConstColourPlane colours, MaskPlaneView mask) {
  constexpr float kFrequent = 0.01f;
  flipByShare(memory, colours, mask, 0, [](double share) { return share > kFrequent; });
}

FaceMaskStatus MaskColourGaussianPrune(ConstColourPlane colours, MaskPlaneView mask, int level) {
  constexpr std::array kChannelWeights{0.2f, 2.0f, 2.0f};
  constexpr float kFixedPoint = 100000;
  const float unlikely = entryOrZero(std::array{0.0f, 0.008f, 0.015f, 0.05f, 0.1f}, level);
  MaskColourMoments moments;
  if (const auto status = MaskRegionColourStats(colours, mask, kFace, moments)) return status;
  ChannelValues weights;
  for (int c = 0; c < 3; ++c) {
    // The + 1 keeps a variance of 0 from dividing by zero. A variance of 12 in the second channel
    // gives a weight of about 8000; a deviation of 6 there makes 36 * 8000 / 100000 = 2.88 and a
    // likelihood of 0.056, which level 4 clears and level 3 keeps.
    weights[c] =
        truncateTo<i64>(kChannelWeights[c] / float(2 * moments.variance[c] + 1) * kFixedPoint);
  }
  const auto prune = [&](Colour colour, u8& value) {
    if (value == 0) return;
    const ChannelValues deviations = squaredDeviations(colour, moments.mean);
    i64 distance = 0;
    for (int c = 0; c < 3; ++c) distance += weights[c] * deviations[c];
    if (MaskExpF(static_cast<float>(double(distance) * (-1.0 / kFixedPoint))) < unlikely) value = 0;
  };
  forEachSample(prune, colours, mask);
  return FaceMaskOk;
}

FaceMaskStatus MaskColourGaussianGrow(ConstColourPlane colours, MaskPlaneView mask, int spread,
                                      const Rect& face) {
  constexpr float kLikely = 0.015f;
  MaskColourMoments moments;
  if (const auto status = MaskRegionColourStats(colours, mask, kFace, moments)) return status;
  // The middle half of the face's width, from its bottom edge down by two thirds of its height: a
  // face of 80 by 90 gives a strip inset by 20 on each side and reaching 60 rows down.
  const Rect neck{face.left + face.width() / 4, face.bottom, face.right - face.width() / 4,
                  std::min(face.bottom + 2 * face.height() / 3, mask.height - 1)};
  forEachPixel(clippedTo(neck, mask.size()), [&](MaskPoint pixel) {
    const ChannelValues deviations = squaredDeviations(at(colours, pixel), moments.mean);
    float distance = 0;
    for (int c = 0; c < 3; ++c)
      distance += float(deviations[c]) / float(spread * moments.variance[c] + 1);
    // Passes while the distance is below about 4.2.
    if (MaskExpF(-distance) > kLikely) at(mask, pixel) = kFace;
  });
  return FaceMaskOk;
}

FaceMaskStatus MaskColourBoxPrune(ConstColourPlane colours, MaskPlaneView mask, int level) {
  // The factors count variances, so 4 allows just under two standard deviations.
  constexpr std::array<Factors, 4> kByLevel{{{8, 4, 4}, {6, 3, 3}, {6, 2, 2}, {4, 2, 2}}};
  return pruneOutsideBox(colours, mask, entryOrZero(kByLevel, level));
}

FaceMaskStatus MaskColourBoxPrune3(ConstColourPlane colours, MaskPlaneView mask) {
  return pruneOutsideBox(colours, mask, {3, 3, 3});
}

}  // namespace lowlux::facemask
