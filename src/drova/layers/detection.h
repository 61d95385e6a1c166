// The layers of nets that find objects. A box is four floats: left, top, right, bottom.
#pragma once

#include <array>

#include "drova/feature_map.h"
#include "nn/boxes.h"

namespace lowlux::drova {

// As an image size or a step of the priors: take it from the inputs.
inline constexpr i32 kFromInputs = -123;

struct PST_DROVAPRIORBOXPARAM {
  std::array<float, 4> variances = {};
  i32 flip = 0;  // each aspect ratio also upright
  i32 clip = 0;  // to 0 .. 1
  i32 imageWidth = kFromInputs;
  i32 imageHeight = kFromInputs;
  float stepWidth = kFromInputs;
  float stepHeight = kFromInputs;
  float offset = 0;                // of a box's centre in its cell, in cells
  std::array<i32, 3> counts = {};  // of the three vectors, as the proto announces them
  PST_DROVAVECT stMinSizesVec = {};
  PST_DROVAVECT stMaxSizesVec = {};  // none, or as many as the minimum sizes
  PST_DROVAVECT stAspectRatiosVec = {};
};

inline constexpr Result kErrPriorBox = 787;

// The default boxes of every cell of `features`, as fractions of the image, in the first iImgWth
// floats of `out`. As many floats of variances follow.
Result dvPriorBox(const PST_DROVAIMG& features, const PST_DROVAIMG& image,
                  const PST_DROVAPRIORBOXPARAM& param, const PST_DROVAIMG& out);

struct PST_DROVADETECTIONPARAM {
  nn::Selection selection = {};  // both thresholds lie strictly between 0 and 1
};

inline constexpr Result kErrDetectionOutput = 835;

// Six floats for each detection: class, score and box, the best first; the rest of `out` is 0.
// `priors` is the output of dvPriorBox.
Result dvDetectionOutput(const PST_DROVAIMG& offsets, const PST_DROVAIMG& scores,
                         const PST_DROVAIMG& priors, const PST_DROVADETECTIONPARAM& param,
                         const PST_DROVAIMG& out);

struct PST_DROVAPROPOSALPARAM {
  i32 featureStride = 1;  // in pixels of the image
  i32 baseSize = 1;
  i32 beforeSuppression = 0;  // so many of the best boxes enter it; below 1 all
  i32 afterSuppression = 0;
  i32 minSize = 0;  // of a box's sides, at the image scale 1
  float overlapThreshold = 0;
  std::array<i32, 2> counts = {};  // of the two vectors, as the proto announces them
  PST_DROVAVECT stRatios = {};
  PST_DROVAVECT stScales = {};
};

inline constexpr Result kErrProposalNull = 883;

// `imageInfo` holds the image's height, width and scale. `out` becomes a matrix with a row for each
// proposal, as many as its buffer holds; the rest of that is 0.
Result dvProposal(const PST_DROVAIMG& scores, const PST_DROVAIMG& offsets,
                  const PST_DROVAIMG& imageInfo, const PST_DROVAPROPOSALPARAM& param,
                  PST_DROVAIMG& out);

// Best first; equal scores end in the same order everywhere.
inline constexpr auto& dvQuickSortRects = nn::sortByScore;
inline constexpr auto& dvQuickSortDetections = nn::sortByScore;

struct PST_DROVAROIPOOLPARAM {
  u32 poolingType = 0;  // 0 for the maximum, else the average
  float spatialScale = 1;
};

inline constexpr Result kErrRoiNull = 18;
inline constexpr Result kErrRoiChannels = 20;
inline constexpr Result kErrNoRoi = 884;

// Each row of `rois` starts with a box. The output has room for one, and holds the last.
Result dvRoiPool(const PST_DROVAIMG& features, const PST_DROVAIMG& rois,
                 const PST_DROVAROIPOOLPARAM& param, const PST_DROVAIMG& out);

}  // namespace lowlux::drova
