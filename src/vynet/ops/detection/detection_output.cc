/*
 * Turns a detector's raw outputs into rows of final boxes. The layer entry at the end checks data
 * types and batch sizes, then calls the routine above it for one item at a time, and the first
 * failure ends the loop. That routine checks the shapes, decodes the priors and offsets into
 * boxes, lets nn::selectDetections choose among them, and passes the choice to writeRows.
 */
#include "vynet/ops/detection/detection.h"
#include "vynet/ops/kernels.h"

namespace lowlux::vynet {
namespace {

using nn::kValuesPerBox;

constexpr int kValuesPerRow = DetectionOutputParams::kValuesPerRow;

// Box i comes from the kValuesPerBox rows of the priors, and the offset channels, that begin at i
// * kValuesPerBox. A last group with too few rows is left out, which matches the rounded-down
// count that the caller checks the offsets and scores against.
std::vector<nn::Box> decode(nn::Tensor<const float> offsets, nn::Tensor<const float> priors) {
  std::vector<nn::Box> boxes;
  for (int first = 0; first + kValuesPerBox <= priors.height; first += kValuesPerBox) {
    std::array<float, kValuesPerBox> shifts;
    for (int k = 0; k < kValuesPerBox; ++k) shifts[k] = offsets.at(first + k, 0, 0);
    const auto fourOf = [&](int plane) {
      return priors.values(plane).subspan(first).first<kValuesPerBox>();
    };
    boxes.push_back(nn::decodeBox(fourOf(0), fourOf(1), shifts));
  }
  return boxes;
}

void writeRows(std::span<const nn::Detection> detections, int imageIndex, std::span<float> dst) {
  // Clearing comes first, so that the places after the last detection hold 0 and not old data.
  std::ranges::fill(dst, 0.0f);
  // The range is worked out once, before the first pass, so moving `dst` forward in the body does
  // not change the number of rows. The division rounds down, so a row is never written in part.
  for (const auto& [box, label, score] :
       detections.first(std::min(detections.size(), dst.size() / kValuesPerRow))) {
    const float row[kValuesPerRow] = {static_cast<float>(imageIndex),
                                      static_cast<float>(label),
                                      score,
                                      box.left,
                                      box.top,
                                      box.right,
                                      box.bottom};
    std::ranges::copy(row, dst.begin());
    dst = dst.subspan(kValuesPerRow);
  }
}

}  // namespace

Result mf_Vyn_DetectionOutput_C_FL(nn::ConstTensor<float> scores, nn::ConstTensor<float> offsets,
                                   nn::ConstTensor<float> priors,
                                   const DetectionOutputParams& params, int imageIndex,
                                   nn::Tensor<float> dst) {
  if (!scores.data || !offsets.data || !priors.data || !dst.data) return kErrArgument;
  const nn::Selection selection = {
      params.classes,      params.background, params.confidenceThreshold,
      params.nmsThreshold, params.topK,       params.keepTopK};
  if (!selection.hasValidThresholds()) {
    return report(kErrArgument, __func__, "[ERROR] fNmsThreshold:%f and fConfidenceThreshold:%f.",
                  params.nmsThreshold, params.confidenceThreshold);
  }
  // The count is 64 bits wide, so the products below do not overflow an int.
  const i64 count = priors.height / kValuesPerBox;
  // Plane 0 of the priors holds the boxes and plane 1 the variances, so both are needed. Extra
  // channels are accepted and not read.
  if (priors.channels < 2 || offsets.channels < count * kValuesPerBox ||
      scores.channels < count * params.classes) {
    return kErrArgument;
  }

  const auto scoreOf = [&](int box, int label) {
    // With 21 classes, label 3 of box 2 is channel 2 * 21 + 3 = 45.
    return scores.at(box * params.classes + label, 0, 0);
  };
  const auto detections = nn::selectDetections(decode(offsets, priors), scoreOf, selection);
  if (!dst.empty()) writeRows(detections, imageIndex, dst.values(0));
  return kOk;
}

Result mf_Vyn_DetectionOutput_OpEnv_Forward(const Layer& layer) {
  const VynTensor& out = layer.output();
  for (int i = 0; i < layer.inputCount(); ++i) {
    if (!isFloat(out) || !isFloat(layer.input(i))) {
      return report(kErrArgument, thisFile(),
                    "[ERROR] The data type (U8) is not supported in detectionouput.");
    }
    // A larger batch in an input is accepted, and its extra items are ignored.
    if (layer.input(i).dims.n < out.dims.n) return kErrArgument;
  }
  Result result = kOk;
  for (int n = 0; n < out.dims.n && result == kOk; ++n) {
    const auto input = [&](int i) { return itemOf<const float>(layer.input(i), n); };
    // The layer has the offsets as input 0 and the scores as input 1, the reverse of the order the
    // routine takes. The item's number n also becomes the image index in its rows.
    result = mf_Vyn_DetectionOutput_C_FL(input(1), input(0), input(2),
                                         layer.params<DetectionOutputParams>(), n,
                                         itemOf<float>(out, n));
  }
  return report(result, thisFile(), "Error: mf_Vyn_DetectionOutput_C_FL.");
}

}  // namespace lowlux::vynet
