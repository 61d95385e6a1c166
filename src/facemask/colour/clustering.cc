/*
 * Splits an image's pixels into two, three or k colour classes by turns of averaging and
 * relabelling. The public functions wrap the pixels to work on in a Selection, whose passes gather
 * colour sums by label and write new labels back. The label plane carries one sweep's result into
 * the next. Two and three classes are seeded from places in the frame, k-means from the mean
 * colours of grey ranges. Each loop has its own test for having settled, under one cap on sweeps.
 */
#include "facemask/colour/clustering.h"

#include <numeric>

#include "facemask/colour/colour_stats.h"
#include "facemask/raster/measures.h"

namespace lowlux::facemask {
namespace {

constexpr int kMaxSweeps = 100;
constexpr int kSettledChanges = 5;
constexpr int kMaxClasses = 256;

using SumsByLabel = std::array<ColourSums, kMaxClasses>;

// The pixels under a mask; all of them when it has no data.
struct Selection {
  ConstColourPlane colours;
  ConstMask mask{};

  template <typename Visit>
  void forEach(Visit visit) const {
    forEachPixel(colours.size(), [&](MaskPoint pixel) {
      if (!mask.data || at(mask, pixel) == kFace) visit(pixel, at(colours, pixel));
    });
  }

  SumsByLabel sumsBy(ConstMask labels) const {
    SumsByLabel sums;
    forEach([&](MaskPoint pixel, Colour colour) { sums[at(labels, pixel)].add(colour); });
    return sums;
  }

  // Returns how many labels changed.
  template <typename LabelOf>
  i64 relabel(MaskPlaneView labels, LabelOf labelOf) const {
    i64 changes = 0;
    forEach([&](MaskPoint pixel, Colour colour) {
      const auto label = static_cast<u8>(labelOf(colour, at(labels, pixel)));
      changes += std::exchange(at(labels, pixel), label) != label;
    });
    return changes;
  }
};

Rect middleNinthOf(Size size) {
  return {size.width / 3, size.height / 3, 2 * size.width / 3, 2 * size.height / 3};
}

// By grey value, which of so many ranges of equal population it falls into.
std::array<u8, 256> rangesOf(const GreyHistogram& counts, i64 ranges) {
  const i64 total = std::accumulate(counts.begin(), counts.end(), i64{0});
  std::array<u8, 256> rangeOf;
  i64 passed = 0;
  u8 range = 0;
  std::ranges::transform(counts, rangeOf.begin(), [&](i64 count) {
    passed += count;
    // The grey that reaches a range's quota already goes to the next range, and one grey moves at
    // most one range on. With counts of 30, 30 and 40 and two ranges the quota is 50, so the first
    // grey gets range 0 and the others get 1.
    if (range + 1 < ranges && passed >= (range + 1) * total / ranges) ++range;
    return range;
  });
  return rangeOf;
}

FaceMaskStatus greyLevelColours(const Selection& pixels, std::span<Colour> means) {
  if (!within(std::ssize(means), 1, kMaxClasses)) return FaceMaskErrBadValue;
  GreyHistogram counts{};
  pixels.forEach([&](MaskPoint, Colour colour) { ++counts[greyOf(colour)]; });
  const std::array rangeOf = rangesOf(counts, std::ssize(means));
  SumsByLabel sums;
  pixels.forEach([&](MaskPoint, Colour colour) { sums[rangeOf[greyOf(colour)]].add(colour); });
  for (std::size_t i = 0; i < means.size(); ++i) means[i] = sums[i].mean();
  return FaceMaskOk;
}

FaceMaskStatus kMeans(const Selection& pixels, int k, MaskPlaneView labels) {
  constexpr i64 kSettledError = 99;
  if (!within(k, 2, kMaxClasses)) return FaceMaskErrBadValue;
  std::array<Colour, kMaxClasses> room;
  const std::span centres = std::span(room).first(k);
  // k was checked above against tighter bounds than in there, so the status can be ignored and all
  // k centres are filled.
  greyLevelColours(pixels, centres);
  i64 previous = 0;
  for (int sweep = 0; sweep < kMaxSweeps; ++sweep) {
    pixels.relabel(labels, [&](Colour colour, u8) {
      const auto distance = [=](Colour centre) { return squaredDistance(colour, centre); };
      return std::ranges::min_element(centres, {}, distance) - centres.begin();
    });
    const SumsByLabel sums = pixels.sumsBy(labels);
    for (int i = 0; i < k; ++i) {
      // A class that lost its pixels keeps its old centre; the mean of no pixels would be black
      // and could draw dark colours to it.
      if (sums[i].count() > 0) centres[i] = sums[i].mean();
    }
    i64 error = 0;
    pixels.forEach([&](MaskPoint p, Colour colour) {
      error += squaredDistance(colour, centres[at(labels, p)]);
    });
    // The error is a sum over the pixels, not an average. As `previous` starts at 0, a first sweep
    // with an error of 99 or less ends the loop at once, as does a selection without pixels.
    if (std::abs(error - std::exchange(previous, error)) <= kSettledError) break;
  }
  return FaceMaskOk;
}

}  // namespace

FaceMaskStatus MaskColourSplitCentre(ConstColourPlane colours, ConstMask mask, MaskPlaneView out) {
  const Selection pixels{colours, mask};
  // Clears the labels before the mask is read, so the two must be different planes.
  fillPlane(out, 0);
  pixels.forEach([&](MaskPoint pixel, Colour) {
    if (contains(middleNinthOf(out.size()), pixel)) at(out, pixel) = kFace;
  });
  Colour inner{};
  Colour outer{};
  const auto updateMeans = [&] {
    const SumsByLabel sums = pixels.sumsBy(out);
    // Leaves the means alone when a class is empty. Before the loop that is an error; inside it
    // the result is ignored and the last means stay in force.
    if (sums[kFace].count() == 0 || sums[0].count() == 0) return false;
    inner = sums[kFace].mean();
    outer = sums[0].mean();
    return true;
  };
  if (!updateMeans()) return FaceMaskErrNoPixels;

  i64 previousChanges = 0;
  i64 previousAverage = 0;
  for (int sweep = 0; sweep < kMaxSweeps; ++sweep, updateMeans()) {
    const i64 changes = pixels.relabel(out, [&](Colour colour, u8 label) {
      const i32 lead = squaredDistance(colour, outer) - squaredDistance(colour, inner);
      return lead > 0 ? kFace : lead < 0 ? 0 : label;
    });
    const i64 average = (changes + std::exchange(previousChanges, changes)) / 2;
    // Averaging two sweeps ends a loop in which the same pixels swing to and fro: changes of 40,
    // 44 and 40 give averages of 20, 42 and 42, and the third sweep is the last.
    if (std::abs(average - std::exchange(previousAverage, average)) < kSettledChanges) break;
  }
  return FaceMaskOk;
}

void MaskColourThreeClass(ConstColourPlane colours, MaskPlaneView labels) {
  constexpr std::array<u8, 3> kClasses{kFace, kUndecided, 0};
  const Selection pixels{colours};
  fillPlane(labels, 0);
  fillPlane(labels.rows({0, labels.height / 3}), kUndecided);
  fillPlane(labels.crop(middleNinthOf(labels.size())), kFace);
  for (int sweep = 0; sweep < kMaxSweeps; ++sweep) {
    const SumsByLabel sums = pixels.sumsBy(labels);
    std::array<Colour, 3> means;
    // A class without pixels gets a black mean and goes on competing with it.
    for (int i = 0; i < 3; ++i) means[i] = sums[kClasses[i]].mean();
    const i64 changes = pixels.relabel(labels, [&](Colour colour, u8 label) {
      std::array<u32, 3> distances;
      // The distances are whole numbers, so close ones can come out equal; a pixel whose least
      // distance is shared keeps its label instead of going to the first such class.
      for (int i = 0; i < 3; ++i) distances[i] = MaskISqrt(squaredDistance(colour, means[i]));
      const auto least = std::ranges::min_element(distances);
      return std::ranges::count(distances, *least) == 1 ? kClasses[least - distances.begin()]
                                                        : label;
    });
    if (changes < kSettledChanges) break;
  }
}

FaceMaskStatus MaskGreyLevelColours(ConstColourPlane bgr, std::span<Colour> means) {
  return greyLevelColours({bgr}, means);
}

FaceMaskStatus MaskGreyLevelColoursMasked(ConstColourPlane bgr, ConstMask mask,
                                          std::span<Colour> means) {
  // A mask without data would make Selection take the whole image, so it is refused here.
  return mask.data ? greyLevelColours({bgr, mask}, means) : FaceMaskErrBadValue;
}

FaceMaskStatus MaskColourKMeans(ConstColourPlane bgr, int k, MaskPlaneView labels) {
  return kMeans({bgr}, k, labels);
}

FaceMaskStatus MaskColourKMeansMasked(ConstColourPlane bgr, ConstMask mask, int k,
                                      MaskPlaneView labels) {
  return mask.data ? kMeans({bgr, mask}, k, labels) : FaceMaskErrBadValue;
}

}  // namespace lowlux::facemask
