/*
 * Estimates one model for the scene and one for each region, in two rounds. The first fits rough
 * models to the regions' pairs and uses them to drop pairs that none of them explains; the second
 * fits the final models to what is left, with a tighter threshold. EstimateGlobalModel runs the
 * steps and shares a Regions between them, which sorts pairs by position and carries the labels
 * from the scene mask. It stores an affine model of the scene first, so a caller still has that
 * when a later step gives up with kNoLocalModels.
 */
#include "gloaming/align/models/global_model.h"

#include "base/parallel.h"
#include "gloaming/align/models/checked_fits.h"

namespace lowlux::gloaming::align {
namespace {

// Thresholds in pixels, which tighten as the pairs get cleaner.
constexpr double kLooseThreshold = 15;
constexpr double kRegionAffineThreshold = 5;
constexpr double kRegionHomographyThreshold = 3;
constexpr double kFinalThreshold = 2;

constexpr int kMinPairsForRegions = 50;
// One more than AffineEstimator's default sample of 6, since a consensus run takes more pairs than
// a sample has.
constexpr int kMinPairsToClean = 7;

struct Region {
  Label label = Label::kNone;
  MatchedPairs pairs;
  // The first estimate, which only serves to tell good pairs from bad ones, and what bore it out.
  std::optional<FittedModel> rough;
  MatchedPairs roughInliers;
};

struct Regions {
  Regions(Size image, const RegionLabels& scene)
      : grid(CellGrid::covering(image, kRegionsPerSide)) {
    // Without a mask the labels are not read and stay kNone, so every region is then fitted on its
    // own.
    if (scene.mask.empty()) return;
    for (int i = 0; i < kRegions; ++i) all[i].label = scene.labels[i];
  }

  // Appends to what the regions already hold; nothing is replaced.
  void add(PairSpan pairs) {
    for (const MatchedPair& pair : pairs) all[grid.cellOf(pair.source)].pairs.Append(pair);
  }

  CellGrid grid;
  std::array<Region, kRegions> all;
};

// Makes a missing fit and an implausible one look the same, so that callers need a single
// fallback.
std::optional<FittedModel> ifPlausible(const std::optional<Consensus>& fit) {
  if (fit && CheckModelSanity(fit->model)) return fit->model;
  return std::nullopt;
}

// The size is tested before the label, so a region with fewer than 7 pairs is emptied whatever its
// label, and adds nothing to the common model. Larger labelled regions keep their pairs
// unfiltered.
void FilterRegionInliers(Region& region) {
  if (region.pairs.size() < kMinPairsToClean) return region.pairs.Clear();
  if (region.label != Label::kNone) return;
  const auto fit = FitAffineRansac(region.pairs, kRegionAffineThreshold);
  region.pairs = fit ? fit->inliersOf(region.pairs) : MatchedPairs();
}

void FitRegionHomographies(Region& region) {
  if (region.label != Label::kNone) {
    // A labelled region gets no rough model, yet its pairs still take part in the fit of the
    // common one.
    region.roughInliers = region.pairs;
  } else if (const auto fit = FitHomographyRansac(region.pairs, kRegionHomographyThreshold)) {
    // Taken without a plausibility check, unlike the common model below.
    region.rough = fit->model;
    region.roughInliers = fit->inliersOf(region.pairs);
  }
}

// Gives every region without a label a rough model: its own, or that of all regions' inliers.
bool fitRoughModels(Regions& regions) {
  runParts(kRegions, [&](int i) {
    Region region = regions.all[i];  // a part may be run again from its start
    FilterRegionInliers(region);
    FitRegionHomographies(region);
    // A part writes to its own region alone, so the parts do not get in each other's way.
    regions.all[i] = std::move(region);
  });
  MatchedPairs inliers;
  // Gathered after the parts and in region order. The samples are drawn by position in the list,
  // so an order that varied with the threads could change the model.
  for (const Region& region : regions.all) inliers.AppendRange(region.roughInliers);
  const auto common = ifPlausible(FitHomographyRansac(inliers, kRegionHomographyThreshold));
  for (Region& region : regions.all) {
    if (!region.rough && region.label == Label::kNone) region.rough = common;
  }
  // Without a common model the caller gives up, even if some regions have found their own.
  return common.has_value();
}

// To within a pixel.
bool explains(const FittedModel& m, const MatchedPair& pair) {
  const double x = pair.source.x, y = pair.source.y;
  const float w = static_cast<float>(1 / (m[6] * x + m[7] * y + 1));
  const float dx = static_cast<float>((m[2] + (m[0] * x + m[1] * y)) * w) - pair.target.x;
  const float dy = static_cast<float>((m[5] + (m[3] * x + m[4] * y)) * w) - pair.target.y;
  // Compares squared distances: errors of 0.6 and 0.7 give 0.85 and pass, 0.8 and 0.7 give 1.13
  // and do not.
  return dx * dx + dy * dy < 1;
}

// Pairs in labelled regions pass untested, as those regions have no rough model. Elsewhere the
// model of any region will do, so a pair near a border survives when it moves with the region next
// to it.
bool isConsistent(const Regions& regions, const MatchedPair& pair) {
  return regions.all[regions.grid.cellOf(pair.source)].label != Label::kNone ||
         std::ranges::any_of(regions.all, [&](const Region& region) {
           return region.rough && explains(*region.rough, pair);
         });
}

bool fitWholeScene(PairSpan pairs, GlobalModels& models) {
  const auto model = ifPlausible(FitHomographyRansac(pairs, kFinalThreshold));
  // On failure models.global keeps the affine model that the caller has put there.
  if (model) models.global = *model;
  return model.has_value();
}

// One model for each value of the mask; `pairs` keeps their inliers.
bool fitSceneByMask(ConstPlane<u8> mask, Size image, MatchedPairs& pairs, GlobalModels& models) {
  // Empties `pairs`, which fitPart then fills again, so they end up ordered by label: the rest,
  // the masked part, the face.
  const MatchedPairs all = std::exchange(pairs, {});
  const auto fitPart = [&](Label label) {
    const MatchedPairs part = filtered(
        all, [&](const MatchedPair& pair) { return labelAt(mask, pair.source, image) == label; });
    const auto fit = FitHomographyRansac(part, kFinalThreshold);
    // The inliers are kept even when the model itself is then found implausible.
    if (fit) pairs.AppendRange(fit->inliersOf(part));
    return ifPlausible(fit);
  };
  const auto rest = fitPart(Label::kNone);
  // The rest of the scene has to have a model, as it stands in for the other two. Nothing in
  // `models` has been changed up to here.
  if (!rest) return false;
  models.global = *rest;
  models.masked = fitPart(Label::kMasked).value_or(*rest);
  models.face = fitPart(Label::kFace).value_or(*rest);
  return true;
}

void FitRegionModels(const Regions& regions, GlobalModels& models) {
  runParts(kRegions, [&](int i) {
    const Region& region = regions.all[i];
    if (region.label == Label::kNone) {
      const auto own = ifPlausible(FitHomographyRansac(region.pairs, kFinalThreshold));
      // Falls back on models.global, which therefore has to be final before this runs; the same
      // goes for the masked and face models below.
      models.regions[i] = own.value_or(models.global);
    } else {
      models.regions[i] = region.label == Label::kFace ? models.face : models.masked;
    }
  });
}

}  // namespace

Result EstimateGlobalModel(MatchedPairs& pairs, const RegionLabels& scene, Size image,
                           GlobalModels& models) {
  if (pairs.size() < kMinPairs) return kTooFewPairs;
  const auto affine = FitAffineRansac(pairs, kFinalThreshold);
  if (!affine) return kNoGlobalModel;
  models.global = affine->model;

  MatchedPairs considered = pairs;
  if (scene.mask.empty()) {
    // Without a mask, only pairs within 15 pixels of a single affine motion go into the first
    // round. With one, all of them do.
    const auto loose = FitAffineRansac(pairs, kLooseThreshold);
    considered = loose ? loose->inliersOf(pairs) : MatchedPairs();
  }
  if (considered.size() < kMinPairsForRegions) return kNoLocalModels;

  Regions regions(image, scene);
  regions.add(considered);
  if (!fitRoughModels(regions)) return kNoLocalModels;
  // Filters the full list, not just `considered`, so a pair that the loose fit dropped returns if
  // a rough model explains it.
  pairs = filtered(pairs, [&](const MatchedPair& pair) { return isConsistent(regions, pair); });

  if (scene.mask.empty()) {
    if (!fitWholeScene(pairs, models)) return kNoLocalModels;
    for (Region& region : regions.all) region.pairs.Clear();
  } else if (!fitSceneByMask(scene.mask, image, pairs, models)) {
    return kNoLocalModels;
  }
  regions.add(pairs);
  FitRegionModels(regions, models);
  return kOk;
}

}  // namespace lowlux::gloaming::align
