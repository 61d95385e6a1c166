/*
 * Times edge-preserving filters and mask operations against their counterparts in OpenCV and its
 * ximgproc module. Inputs are synthetic photos, converted to the sample type that a filter takes
 * or cut to black and white for masks. Jobs that change their input in place get a prepare step
 * that restores it, so that repeated runs start from the same samples. OpenCV's result matrices
 * live outside the timed lambdas and are allocated by the first run only.
 */
#include <opencv2/imgproc.hpp>
#include <opencv2/ximgproc/edge_filter.hpp>

#include "harness.h"
#include "imagelib/filters/domain_transform.h"
#include "imagelib/filters/guided_filter.h"
#include "imagelib/masks/components.h"
#include "imagelib/masks/distance_morph.h"

namespace lowlux::bench {
namespace {

constexpr Size kQuarterSize{1000, 750};
constexpr Size kWorkSize{500, 375};

// Converts without scaling: the samples keep their values from 0 to 255 in the new type.
template <typename T>
OwnedPlane<T> photoAs(Size size, u32 seed) {
  return mappedPlane<T>(memory(), std::identity(), photoPlane(size, seed).view());
}

// The cut is strict: 128 becomes 0 and 129 becomes 255. The seed is fixed, so two calls with one
// size give equal masks.
OwnedPlane<u8> photoMask(Size size) {
  return mappedPlane<u8>(
      memory(), [](u8 luma) { return luma > 128 ? 255 : 0; }, photoPlane(size).view());
}

template <typename Guide, typename Sample, typename Sum>
Timing measureGuided(const char* name, wicken::GuidedFilter<Guide, Sample, Sum> filter, Size size,
                     int radius) {
  // Guide and source have different seeds, so the filter smooths one picture along the edges of
  // another. measureTheirGuided uses the same seeds.
  const auto guide = photoAs<Guide>(size, 1);
  auto src = photoAs<Sample>(size, 2), dst = photoAs<Sample>(size, 2);
  return measure(name, [&] { filter(memory(), guide, src, dst, {.radius = radius, .eps = 8}); });
}

Timing measureTheirGuided(Size size, int radius) {
  auto guide = photoPlane(size, 1), src = photoPlane(size, 2);
  cv::Mat dst;
  return measure("ximgproc::guidedFilter",
                 [&] { cv::ximgproc::guidedFilter(asMat(guide), asMat(src), dst, radius, 8); });
}

BENCHMARK(guidedFilter) {
  report(measureGuided("guidedFilterU8 1000x750", wicken::guidedFilterU8, kQuarterSize, 8),
         measureTheirGuided(kQuarterSize, 8), 1);

  // Times the fitting of the coefficients alone, against a whole OpenCV filter of the same radius,
  // so the ratio has no goal.
  const auto guide = photoPlane(kQuarterSize, 1), src = photoPlane(kQuarterSize, 2);
  const auto fit = [&] {
    wicken::guidedFilterU8b.coefficients(memory(), guide, src, {.radius = 62, .eps = 10});
  };
  report(measure("guidedFilterU8b fits 1000x750", fit), measureTheirGuided(kQuarterSize, 62));
}

BENCHMARK(guidedFilterMembers) {
  // Measured once, before the budget of one worker exists, and shared by all the rows below. It
  // stays at radius 16 while the rows go from 4 to 42, so it serves to compare the rows with each
  // other.
  const Timing theirs = measureTheirGuided(kWorkSize, 16);
  const WorkerBudget oneCore(1);
  report(measureGuided("U8 500x375, one core", wicken::guidedFilterU8, kWorkSize, 32), theirs);
  report(measureGuided("S16a 500x375, one core", wicken::guidedFilterS16a, kWorkSize, 42), theirs);
  report(measureGuided("S16b 500x375, one core", wicken::guidedFilterS16b, kWorkSize, 4), theirs);
  report(measureGuided("S16c 500x375, one core", wicken::guidedFilterS16c, kWorkSize, 4), theirs);
  report(measureGuided("S32 500x375, one core", wicken::guidedFilterS32, kWorkSize, 15), theirs);
  report(measureGuided("F32 500x375, one core", wicken::guidedFilterF32, kWorkSize, 8), theirs);
}

BENCHMARK(domainTransform) {
  // Both planes come from seed 1. The filter overwrites image, and guide can therefore serve as
  // the clean copy that is put back before each run.
  auto guide = photoAs<float>(kWorkSize, 1), image = photoAs<float>(kWorkSize, 1);
  cv::Mat dst;
  const auto ours = [&] { wicken::domainTransformFilter(memory(), guide, image, 2, 20, 100); };
  const auto theirs = [&] {
    cv::ximgproc::dtFilter(asMat(guide), asMat(guide), dst, 20, 100, cv::ximgproc::DTF_RF, 2);
  };
  report(measure("domainTransformFilter 500x375", ours, [&] { copyPlane(guide, image); }),
         measure("ximgproc::dtFilter", theirs));
}

BENCHMARK(distanceMorph) {
  auto original = photoMask(kWorkSize), mask = photoMask(kWorkSize);
  // Repeating a 3x3 cross grows a shape by one step of city-block distance each time. Two rounds
  // turn a single pixel into a diamond of 13, and radius 16 takes 16 rounds.
  const cv::Mat cross = cv::getStructuringElement(cv::MORPH_CROSS, {3, 3});
  cv::Mat dst;
  for (int radius : {2, 16}) {
    report(measure(
               "growMask 500x375, radius " + std::to_string(radius),
               [&] { wicken::growMask(mask, radius); }, [&] { copyPlane(original, mask); }),
           measure("dilate, cross repeated", [&] {
             cv::dilate(asMat(original), dst, cross, {-1, -1}, radius);
           }));
  }
}

BENCHMARK(components) {
  auto mask = photoMask(kWorkSize);
  cv::Mat labels, stats, centres;
  report(measure("componentsLabel 500x375", [&] { wicken::componentsLabel(memory(), mask, {}); }),
         measure("connectedComponentsWithStats", [&] {
           // With connectivity 4, pixels that touch only at a corner belong to different
           // components.
           cv::connectedComponentsWithStats(asMat(mask), labels, stats, centres, 4);
         }));
}

}  // namespace
}  // namespace lowlux::bench
