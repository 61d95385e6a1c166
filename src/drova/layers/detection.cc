#include "drova/layers/detection.h"

#include <cmath>

#include "base/plane_ops.h"

namespace lowlux::drova {
namespace {

using nn::Box;
using nn::Detection;
using nn::kValuesPerBox;

constexpr int kValuesPerDetection = 6;  // class, score and box
constexpr int kValuesPerInfo = 3;       // an image's height, width and scale

template <typename... Images>
bool allHaveData(const Images&... images) {
  return (images.pfImgData && ...);
}

float* write(const Box& box, float* dst) {
  return std::ranges::copy(std::array{box.left, box.top, box.right, box.bottom}, dst).out;
}

// Cell by cell, in reading order.
void writeAllPriors(const nn::PriorShapes& shapes, Size cells, Size image,
                    const PST_DROVAPRIORBOXPARAM& param, float* dst) {
  const Size size{param.imageWidth == kFromInputs ? image.width : param.imageWidth,
                  param.imageHeight == kFromInputs ? image.height : param.imageHeight};
  const auto step = [](float given, int pixels, int count) {
    return given == kFromInputs ? float(pixels) / float(count) : given;
  };
  const float stepX = step(param.stepWidth, size.width, cells.width);
  const float stepY = step(param.stepHeight, size.height, cells.height);

  for (int y = 0; y < cells.height; ++y) {
    Point<float> centre{param.offset * stepX, param.offset * stepY + y * stepY};
    for (int x = 0; x < cells.width; ++x, centre.x += stepX) {
      dst = nn::writePriors(shapes, centre, size, dst);
    }
  }
}

// By ratio, then by scale.
std::vector<Box> anchorsOf(const PST_DROVAPROPOSALPARAM& param) {
  const float centre = param.baseSize * 0.5f;
  std::vector<Box> anchors;
  for (const float ratio : param.stRatios) {
    const float width = std::round(param.baseSize / std::sqrt(double{ratio}));
    const float height = std::round(width * ratio);
    for (const float scale : param.stScales) {
      anchors.push_back(Box::around({centre, centre}, width * scale, height * scale));
    }
  }
  return anchors;
}

// The anchor's box for every cell, moved and stretched by its four planes of offsets.
void addProposals(const Box& anchor, nn::ConstTensor<float> offsets, ConstPlane<float> scores,
                  float stride, std::vector<Detection>& proposals) {
  const float width = anchor.width();
  const float height = anchor.height();
  const auto grown = [](float side, float growth) {
    return static_cast<float>(std::exp(double{growth}) * side);
  };
  float top = anchor.top;
  for (int y = 0; y < scores.height; ++y, top += stride) {
    float left = anchor.left;
    for (int x = 0; x < scores.width; ++x, left += stride) {
      const Point<float> centre{(width * 0.5f + left) + width * offsets.at(0, y, x),
                                (height * 0.5f + top) + height * offsets.at(1, y, x)};
      proposals.push_back({Box::around(centre, grown(width, offsets.at(2, y, x)),
                                       grown(height, offsets.at(3, y, x))),
                           0, scores.at(x, y)});
    }
  }
}

void clipAndDropSmall(std::vector<Detection>& proposals, const float* imageInfo, int minSize) {
  const float height = imageInfo[0], width = imageInfo[1], scale = imageInfo[2];
  const auto clip = [](float& value, float side) {
    value = std::max(std::min(value, side - 1), 0.f);
  };
  for (auto& [box, label, score] : proposals) {
    for (float* y : {&box.top, &box.bottom}) clip(*y, height);
    for (float* x : {&box.left, &box.right}) clip(*x, width);
  }
  std::erase_if(proposals, [least = scale * minSize](const Detection& proposal) {
    const Box& box = proposal.box;
    return !(box.width() + 1 >= least && box.height() + 1 >= least);
  });
}

// The cells of bin `index`, of `bins` that share the stretch from `low` to `high`.
Range binOf(float low, float high, int index, int bins, int length) {
  const double first = truncateTo<int>(low + 0.5f);
  const double extent = truncateTo<int>(high + 0.5f) - first;
  const float bin = static_cast<float>(extent < 1 ? 1 : extent + 1) / bins;
  const auto inside = [length](double place) {
    return std::clamp(truncateTo<int>(place), 0, length);
  };
  return {inside(first + std::trunc(index * bin)), inside(first + std::ceil(bin * (index + 1)))};
}

float pooled(ConstPlane<float> cells, bool takesMaximum) {
  float result = takesMaximum ? cells.at(0, 0) : 0;
  forEachSample(
      [&](float value) { result = takesMaximum ? std::max(result, value) : result + value; },
      cells);
  return takesMaximum ? result : result / cells.size().area();
}

}  // namespace

Result dvPriorBox(const PST_DROVAIMG& features, const PST_DROVAIMG& image,
                  const PST_DROVAPRIORBOXPARAM& param, const PST_DROVAIMG& out) {
  const nn::PriorShapes shapes{param.stMinSizesVec, param.stMaxSizesVec, param.stAspectRatiosVec,
                               param.flip != 0};
  if (!out.pfImgData || !shapes.minSizes.data() || features.iImgHgt < 1 || features.iImgWth < 1 ||
      (!shapes.maxSizes.empty() && shapes.maxSizes.size() != shapes.minSizes.size()) ||
      out.need() / features.size().area() < i64(kValuesPerBox * shapes.count()) ||
      out.need() < 2 * i64{out.iImgWth}) {
    return kErrPriorBox;
  }
  writeAllPriors(shapes, features.size(), image.size(), param, out.pfImgData);
  const std::span boxes(out.pfImgData, out.iImgWth);
  if (param.clip) {
    for (float& value : boxes) value = value > 0 ? std::min(value, 1.f) : 0;
  }
  for (int i = 0; i < roundDown(out.iImgWth, kValuesPerBox); ++i) {
    out.pfImgData[out.iImgWth + i] = param.variances[i % kValuesPerBox];
  }
  return kOk;
}

Result dvDetectionOutput(const PST_DROVAIMG& offsets, const PST_DROVAIMG& scores,
                         const PST_DROVAIMG& priors, const PST_DROVADETECTIONPARAM& param,
                         const PST_DROVAIMG& out) {
  const nn::Selection& selection = param.selection;
  const int count = priors.iImgWth / kValuesPerBox;
  if (!allHaveData(offsets, scores, priors, out) || !selection.hasValidThresholds() ||
      priors.need() < 2 * i64{priors.iImgWth} || offsets.need() < priors.iImgWth ||
      scores.need() < i64{std::max(count, 1)} * selection.classes) {
    return kErrDetectionOutput;
  }
  std::vector<Box> boxes;
  for (int i = 0; i < count; ++i) {
    const auto four = [i](const float* values) {
      return std::span<const float, kValuesPerBox>(values + i * kValuesPerBox, kValuesPerBox);
    };
    boxes.push_back(nn::decodeBox(four(priors.pfImgData), four(priors.pfImgData + priors.iImgWth),
                                  four(offsets.pfImgData)));
  }
  const auto scoreOf = [&](int box, int label) {
    return scores.pfImgData[box * selection.classes + label];
  };
  std::vector<Detection> detections = nn::selectDetections(boxes, scoreOf, selection);
  detections.resize(std::min<i64>(detections.size(), out.size().area() / kValuesPerDetection));
  float* next = out.pfImgData;
  for (const auto& [box, label, score] : detections) {
    *next++ = label;
    *next++ = score;
    next = write(box, next);
  }
  std::fill(next, out.pfImgData + out.size().area(), 0.f);
  return kOk;
}

Result dvProposal(const PST_DROVAIMG& scores, const PST_DROVAIMG& offsets,
                  const PST_DROVAIMG& imageInfo, const PST_DROVAPROPOSALPARAM& param,
                  PST_DROVAIMG& out) {
  if (!allHaveData(scores, offsets, imageInfo, out) || imageInfo.need() < kValuesPerInfo) {
    return kErrProposalNull;
  }
  const std::vector<Box> anchors = anchorsOf(param);
  const int count = anchors.size();
  if (offsets.iImgChnl != kValuesPerBox * count || scores.iImgChnl != 2 * count ||
      offsets.size() != scores.size()) {
    return fail(DROVA_ERR_PROPOSAL, "Error: The channel of BBox(%d), Score(%d), AnchorNum(%d).\n",
                offsets.iImgChnl, scores.iImgChnl, count);
  }
  std::vector<Detection> proposals;
  for (int a = 0; a < count; ++a) {
    addProposals(anchors[a], offsets.tensor().slice({kValuesPerBox * a, kValuesPerBox * (a + 1)}),
                 scores.tensor().plane(count + a), param.featureStride, proposals);
  }
  clipAndDropSmall(proposals, imageInfo.pfImgData, param.minSize);

  const auto keep = [&](i64 most) { proposals.resize(std::clamp<i64>(most, 0, proposals.size())); };
  dvQuickSortRects(proposals);
  if (param.beforeSuppression > 0) keep(param.beforeSuppression);
  nn::suppressOverlaps(proposals, param.overlapThreshold, 1);
  keep(std::min<i64>(param.afterSuppression, out.need() / kValuesPerBox));

  float* next = out.pfImgData;
  for (const Detection& proposal : proposals) next = write(proposal.box, next);
  std::fill(next, out.pfImgData + out.need(), 0.f);
  out.iImgChnl = 1;
  out.iImgHgt = proposals.size();
  out.iImgWth = kValuesPerBox;
  out.iImgPitch = kValuesPerBox * out.iImgHgt;
  return kOk;
}

Result dvRoiPool(const PST_DROVAIMG& features, const PST_DROVAIMG& rois,
                 const PST_DROVAROIPOOLPARAM& param, const PST_DROVAIMG& out) {
  if (rois.iImgHgt < 1 || rois.iImgWth < kValuesPerBox) return kErrNoRoi;
  if (features.iImgChnl != out.iImgChnl) return kErrRoiChannels;
  if (!allHaveData(features, rois, out)) return kErrRoiNull;
  const auto corner = [&](int i) {
    return rois.tensor().at(0, rois.iImgHgt - 1, i) * param.spatialScale;
  };
  for (int y = 0; y < out.iImgHgt; ++y) {
    for (int x = 0; x < out.iImgWth; ++x) {
      const Range columns = binOf(corner(0), corner(2), x, out.iImgWth, features.iImgWth);
      const Range rows = binOf(corner(1), corner(3), y, out.iImgHgt, features.iImgHgt);
      const Rect bin{columns.begin, rows.begin, columns.end, rows.end};
      for (int c = 0; c < out.iImgChnl; ++c) {
        out.tensor().at(c, y, x) =
            bin.empty() ? 0 : pooled(features.tensor().plane(c).crop(bin), param.poolingType == 0);
      }
    }
  }
  return kOk;
}

}  // namespace lowlux::drova
