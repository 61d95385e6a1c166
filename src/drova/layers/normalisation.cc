/*
 * Scales values down by the squares found around them. dvLrn squares the whole map into scratch
 * memory and then sums a window for each value. dvNormalize validates its parameters and then uses
 * one sum for a plane or the whole map, or one sum for each position across the channels. The
 * Execution argument chooses between two orders of arithmetic that may round differently, and it
 * also handles refusals that carry a message.
 */
#include "drova/layers/normalisation.h"

#include <array>

#include "base/plane_ops.h"
#include "nn/values/exponential.h"

namespace lowlux::drova {
namespace {

// Those of the `count` indices around `centre` that lie in 0 .. length - 1.
Range around(int centre, int count, int length) {
  // Clips at both ends: 5 indices around 0 in a length of 10 give {0, 3}, around 5 they give {3,
  // 8}. An even count reaches one further back than forward, so 4 around 5 give {3, 7}.
  return {std::max(centre - count / 2, 0), std::min(centre - count / 2 + count, length)};
}

float sumOver(nn::ConstTensor<float> map, Range channels, Range rows, Range columns) {
  float sum = 0;
  for (int c = channels.begin; c < channels.end; ++c) {
    for (int y = rows.begin; y < rows.end; ++y) {
      for (int x = columns.begin; x < columns.end; ++x) sum += map.at(c, y, x);
    }
  }
  return sum;
}

void normaliseLocally(nn::ConstTensor<float> in, const PST_DROVALRNPARAM& param,
                      nn::Tensor<float> out, Execution how) {
  // The squares get a map of their own because the layer may run in place: later windows still
  // need squares of inputs that have been overwritten by then.
  ScratchMap squares(in.shape());
  nn::mapValues(in, squares.view(), [](float value) { return value * value; });
  // A local size of 5 means a 5x1x1 window across channels, or a 1x5x5 window within one.
  const bool across = param.enNormRegion == kAcrossChannels;
  const int depth = across ? param.iLocalSize : 1;
  const int side = across ? 1 : param.iLocalSize;
  // Divides by the full window size even where the window is clipped at an edge, so values outside
  // the map count as zeros in the mean. The product is 64 bits wide to avoid overflow.
  const float weight = param.fAlpha / float(i64{depth} * side * side);
  // Positions of each plane that go through nn::pow4; the rest use std::pow in double. In a plane
  // of 10, positions 0 to 7 take the first way and 8 and 9 the second. Portable runs and windows
  // within a channel use std::pow throughout.
  const i64 inFours = across && !how.portable() ? roundDown(in.size().area(), 4) : 0;
  for (int c = 0; c < in.channels; ++c) {
    for (int i = 0; i < in.size().area(); ++i) {
      // The flat index i splits into a row and a column: with a width of 5, i = 13 is row 2,
      // column 3.
      const float sum =
          sumOver(squares, around(c, depth, in.channels), around(i / in.width, side, in.height),
                  around(i % in.width, side, in.width));
      const float base = weight * sum + 1;
      const float value = in.values(c)[i];
      out.values(c)[i] = i < inFours ? value * nn::pow4(base, -param.fBeta)
                                     : float(std::pow(double{base}, double{-param.fBeta}) * value);
    }
  }
}

Result checkNormalize(const PST_DROVAIMG& in, const PST_DROVANORMPARAM& param,
                      const PST_DROVAIMG& out, Execution how) {
  if (!in.pfImgData || !param.stScaleData.data() || !out.pfImgData) {
    return how.refuse(DROVA_ERR_NORM_NULL_DATA,
                      "pstInpImg->pfImgData: %p, pstNormalizeParam->stScaleData.pfVectData: %p, "
                      "pstOutImg->pfImgData: %p\n",
                      address(in.pfImgData), address(param.stScaleData.data()),
                      address(out.pfImgData));
  }
  if (in.shape() != out.shape()) {
    return how.refuse(DROVA_ERR_NORM_PARAM,
                      "pstInpImg->iImgChnl: %d, pstOutImg->iImgChnl: %d, pstInpImg->iImgHgt: %d, "
                      "pstOutImg->iImgHgt: %d, pstInpImg->iImgWth: %d, pstOutImg->iImgWth: %d \n",
                      in.iImgChnl, out.iImgChnl, in.iImgHgt, out.iImgHgt, in.iImgWth, out.iImgWth);
  }
  // The loops below index the scales with 0 or with the channel and no further test, so the count
  // must be exactly 1 when shared and the channel count otherwise.
  const int scales = param.stScaleData.size();
  if (param.iIsChannelShared && scales != 1) {
    return how.refuse(DROVA_ERR_NORM_PARAM,
                      "pstNormalizeParam->iIsChannelShared: %d, "
                      "pstNormalizeParam->stScaleData.iVectLenth: %d\n",
                      param.iIsChannelShared, scales);
  }
  if (!param.iIsChannelShared && scales != in.iImgChnl) {
    return how.refuse(DROVA_ERR_NORM_PARAM,
                      "pstNormalizeParam->iIsChannelShared: %d, "
                      "pstNormalizeParam->stScaleData.iVectLenth: %d, pstInpImg->iImgChnl: %d\n",
                      param.iIsChannelShared, scales, in.iImgChnl);
  }
  // With neither flag set there is nothing to sum over. dvNormalize relies on this: once
  // iAcrossSpatial is found to be 0, iAcrossChannel must be set.
  if (param.iAcrossSpatial || param.iAcrossChannel) return kOk;
  return how.refuse(DROVA_ERR_NORM_PARAM, "normalize op not supported\n");
}

// Works in double, and callers narrow the result to float. A positive eps is what keeps it finite
// when the squares are all zero.
double inverseRoot(float sum) { return 1 / std::sqrt(double{sum}); }

// The _neon form sums in four lanes, which start anew with each plane, and adds eps last.
float sumOfSquares(nn::ConstTensor<float> map, float eps, Execution how) {
  // In the portable form lane 0 starts at eps and takes every value, so eps is the first term
  // summed.
  std::array<float, 4> lanes = {how.portable() ? eps : 0};
  for (int c = 0; c < map.channels; ++c) {
    // The counter is declared in the loop, so it restarts with each plane: of 5 values the first
    // and fifth share lane 0, and so does the next plane's first.
    for (int i = 0; const float value : map.values(c)) {
      lanes[how.portable() ? 0 : i++ % 4] += value * value;
    }
  }
  return how.portable() ? lanes[0] : eps + (((lanes[0] + lanes[1]) + lanes[2]) + lanes[3]);
}

void normalisePlanes(nn::ConstTensor<float> in, const PST_DROVANORMPARAM& param,
                     nn::Tensor<float> out, Execution how) {
  // Across channels the outer loop runs once over the whole map, otherwise once for each plane.
  // With no channels it does not run, so a step of 0 does no harm.
  const int together = param.iAcrossChannel ? in.channels : 1;
  for (int first = 0; first < in.channels; first += together) {
    const float inverse =
        inverseRoot(sumOfSquares(in.slice({first, first + together}), param.fEps, how));
    for (int c = first; c < first + together; ++c) {
      const float factor = param.stScaleData[param.iIsChannelShared ? 0 : c] * inverse;
      const auto scaled = [factor](float value) { return factor * value; };
      mapSamples(out.plane(c), scaled, in.plane(c));
    }
  }
}

void normalisePositions(nn::ConstTensor<float> in, const PST_DROVANORMPARAM& param,
                        nn::Tensor<float> out, Execution how) {
  const PST_DROVAVECT scales = param.stScaleData;
  for (int i = 0; i < in.size().area(); ++i) {
    float sum = param.fEps;
    for (int c = 0; c < in.channels; ++c) sum += in.values(c)[i] * in.values(c)[i];
    // A shared scale is multiplied in while the inverse is still a double, and the per-channel
    // scale below then becomes 1. Channels 3 and 4 with eps 0 and scale 1 sum to 25, so the
    // inverse is 0.2 and the results are about 0.6 and 0.8.
    const float inverse = inverseRoot(sum) * (param.iIsChannelShared ? scales[0] : 1);
    for (int c = 0; c < in.channels; ++c) {
      const float value = in.values(c)[i];
      const float scale = param.iIsChannelShared ? 1 : scales[c];
      // Both groupings are the same product on paper but can differ in the last bit.
      out.values(c)[i] = how.portable() ? (value * inverse) * scale : value * (inverse * scale);
    }
  }
}

}  // namespace

Result dvLrn(const PST_DROVAIMG& in, const PST_DROVALRNPARAM& param, const PST_DROVAIMG& out,
             Execution how) {
  if (!in.pfImgData || !out.pfImgData) {
    return how.refuse(DROVA_ERR_LRN_NULL, "pstInpImg->pfImgData: %p, pstOutImg->pfImgData: %p \n",
                      address(in.pfImgData), address(out.pfImgData));
  }
  // Handled before the shape and window checks, so iLocalSize does not matter for such a region.
  if (param.enNormRegion != kAcrossChannels && param.enNormRegion != kWithinChannel) {
    if (in.pfImgData != out.pfImgData) std::fill_n(out.pfImgData, out.need(), 0.f);
    return kOk;
  }
  // A size of at least 1 also keeps the weight's divisor from being zero. Only the square window
  // must be odd; across channels an even size is accepted.
  if (in.shape() != out.shape() || param.iLocalSize < 1 ||
      (param.enNormRegion == kWithinChannel && param.iLocalSize % 2 == 0)) {
    return DROVA_ERR_INVALID_PARAM;
  }
  normaliseLocally(in.tensor(), param, out.tensor(), how);
  return kOk;
}

Result dvNormalize(const PST_DROVAIMG& in, const PST_DROVANORMPARAM& param, const PST_DROVAIMG& out,
                   Execution how) {
  if (const Result failure = checkNormalize(in, param, out, how)) return failure;
  (param.iAcrossSpatial ? normalisePlanes : normalisePositions)(in.tensor(), param, out.tensor(),
                                                                how);
  return kOk;
}

}  // namespace lowlux::drova
