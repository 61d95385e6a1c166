/*
 * Combines maps value by value: two or more by product, weighted sum or maximum, or a single one
 * with a coefficient for each channel. dvEltwise picks the operation by its number. The first
 * three turn their inputs into tensors and hand them to fold, which takes them in order, channel
 * by channel; the other two share applyPerChannel. Work is split by channels, so no two blocks
 * write to the same plane, and the inputs are checked before the output is written.
 */
#include "drova/layers/eltwise.h"

#include <cmath>
#include <deque>
#include <functional>
#include <vector>

#include "drova/padding.h"

namespace lowlux::drova {
namespace {

using Maps = std::vector<nn::Tensor<float>>;

// The count comes first because fold reads map 0 unasked. A missing output counts as a parameter
// error, a missing input as a null error.
Result checkSeveral(PST_DROVATENSOR inputs, const PST_DROVAIMG& out) {
  if (inputs.size() < 2) {
    return fail(DROVA_ERR_ELT_PARAM, "[ERROR] The number of input is less than 2\n");
  }
  if (!out.pfImgData) return DROVA_ERR_ELT_PARAM;
  return std::ranges::all_of(inputs, &PST_DROVAIMG::pfImgData) ? kOk : DROVA_ERR_ELT_NULL;
}

// The pitch must agree too: equal shapes with differently padded rows are refused.
bool liesLike(const PST_DROVAIMG& in, const PST_DROVAIMG& out) {
  return in.shape() == out.shape() && in.iImgPitch == out.iImgPitch;
}

// out = first(map 0), then out = join(out, map k, k) for the others in their order.
template <typename First, typename Join>
Result fold(const Maps& maps, First first, Join join, const PST_DROVAIMG& out, Execution how) {
  // The output itself holds the running result, so no further buffer is needed. It may therefore
  // not share memory with an input after the first, which would be overwritten before it is read.
  return how.inBlocks(out.iImgChnl, [&](Range channels) {
    for (int c = channels.begin; c < channels.end; ++c) {
      const Plane<float> plane = out.tensor().plane(c);
      mapSamples(plane, first, maps[0].plane(c));
      for (int k = 1; k < std::ssize(maps); ++k) {
        // The index goes along so that dvEltSum can find the coefficient of map k.
        const auto joinMap = [&](float sofar, float value) { return join(sofar, value, k); };
        mapSamples(plane, joinMap, plane, maps[k].plane(c));
      }
    }
    return kOk;
  });
}

template <typename First, typename Join>
Result foldEqualMaps(PST_DROVATENSOR inputs, First first, Join join, const PST_DROVAIMG& out,
                     Execution how) {
  if (const Result failure = checkSeveral(inputs, out)) return failure;
  Maps maps;
  for (const PST_DROVAIMG& in : inputs) {
    if (!liesLike(in, out)) return DROVA_ERR_ELT_PARAM;
    maps.push_back(in.tensor());
  }
  return fold(maps, first, join, out, how);
}

// An odd difference puts the larger half second: 4 rows in 7 leave 3, split into 1 and 2.
PST_DROVAPAD centring(Size in, Size out) {
  const int rows = out.height - in.height;
  const int columns = out.width - in.width;
  return {rows / 2, rows - rows / 2, columns / 2, columns - columns / 2, DROVA_PAD_REPLICATE, 1};
}

template <typename Apply>
Result applyPerChannel(PST_DROVATENSOR inputs, PST_DROVAVECT coefficients, Apply apply,
                       const PST_DROVAIMG& out, Execution how) {
  // Checked even when there is no input, and it keeps coefficients[c] in range for each output
  // channel.
  if (std::ssize(coefficients) != out.iImgChnl) {
    return fail(DROVA_ERR_ELT_PARAM, "iVectLenth: %d, iImgChnl: %d\n", int(coefficients.size()),
                out.iImgChnl);
  }
  // No input at all is a success that leaves the output as it was.
  if (inputs.empty()) return kOk;
  if (inputs.size() > 1) {
    return fail(DROVA_ERR_ELT_PARAM, "[ERROR] The number of input is not 1.\n");
  }
  if (!liesLike(inputs[0], out)) return DROVA_ERR_ELT_PARAM;
  if (!inputs[0].pfImgData) return DROVA_ERR_ELT_NULL;
  return how.inBlocks(out.iImgChnl, [&](Range channels) {
    for (int c = channels.begin; c < channels.end; ++c) {
      const auto applied = [&](float value) { return apply(value, coefficients[c]); };
      mapSamples(out.tensor().plane(c), applied, inputs[0].tensor().plane(c));
    }
    return kOk;
  });
}

}  // namespace

Result dvEltwise(PST_DROVATENSOR inputs, const PST_DROVAELTPARAM& param, PST_DROVATENSOR outputs,
                 Execution how) {
  // The position is the value of iEltOp, so the order must follow the DROVA_ELT_ constants.
  constexpr EltOperation* kOperations[] = {dvEltProd, dvEltSum, dvEltMax, dvEltChnScale,
                                           dvEltChnAdd};
  if (outputs.size() != 1) {
    return how.portable() ? fail(DROVA_ERR_ELT_PARAM, "[ERROR] The size of output is not 1.\n")
                          : fail(DROVA_ERR_ELT_PARAM, "iTensLen: %d\n", int(outputs.size()));
  }
  // iEltOp is unsigned, so the upper bound is the only one to test.
  if (param.iEltOp >= std::size(kOperations)) {
    return how.refuse(DROVA_ERR_ELT_PARAM, "[ERROR] op_elewize not supported  \n");
  }
  return kOperations[param.iEltOp](inputs, param.stCoefVect, outputs[0], how);
}

Result dvEltProd(PST_DROVATENSOR inputs, PST_DROVAVECT, const PST_DROVAIMG& out, Execution how) {
  if (const Result failure = checkSeveral(inputs, out)) return failure;
  Maps maps;
  // The tensors in maps point into these buffers until fold returns. A deque leaves its elements
  // in place as it grows.
  std::deque<ScratchMap> centred;
  for (const PST_DROVAIMG& in : inputs) {
    if (in.iImgChnl < out.iImgChnl) return DROVA_ERR_ELT_PARAM;
    // Surplus channels are ignored: of 8 channels for an output of 6, the first 6 count.
    nn::Tensor<float> map = in.tensor().slice({0, out.iImgChnl});
    if (in.size() != out.size()) {
      const nn::Tensor<float> copy = centred.emplace_back(out.shape());
      if (const Result failure = dvPadFeatureMap(map, centring(in.size(), out.size()), copy)) {
        return failure;
      }
      map = copy;
    }
    maps.push_back(map);
  }
  const auto product = [](float sofar, float value, int) { return sofar * value; };
  return fold(maps, std::identity(), product, out, how);
}

Result dvEltSum(PST_DROVATENSOR inputs, PST_DROVAVECT coefficients, const PST_DROVAIMG& out,
                Execution how) {
  if (!coefficients.empty() && coefficients.size() != inputs.size()) return DROVA_ERR_ELT_PARAM;
  // With coefficients 1 and -1, the values 5 and 3 give 5, then -1 * 3 + 5 = 2.
  const auto weight = [=](int k) { return coefficients.empty() ? 1 : coefficients[k]; };
  const auto first = [=](float value) { return weight(0) * value; };
  const auto sum = [=](float sofar, float value, int k) { return weight(k) * value + sofar; };
  return foldEqualMaps(inputs, first, sum, out, how);
}

Result dvEltMax(PST_DROVATENSOR inputs, PST_DROVAVECT, const PST_DROVAIMG& out, Execution how) {
  // A comparison with NaN is false, which selects the new value. The portable form thus keeps a
  // NaN only from the last map: 2, NaN, 1 gives 1 there, but NaN in the other form.
  const auto larger = [keepsNaN = !how.portable()](float sofar, float value, int) {
    return sofar > value || (keepsNaN && std::isnan(sofar)) ? sofar : value;
  };
  return foldEqualMaps(inputs, std::identity(), larger, out, how);
}

Result dvEltChnScale(PST_DROVATENSOR inputs, PST_DROVAVECT coefficients, const PST_DROVAIMG& out,
                     Execution how) {
  // applyPerChannel tests only the input's data, so the output's must be tested before it.
  if (!out.pfImgData) {
    return how.refuse(DROVA_ERR_ELT_PARAM, "pstInpImgPtr, pstCoefPtr, pfOutData error\n");
  }
  return applyPerChannel(inputs, coefficients, std::multiplies(), out, how);
}

Result dvEltChnAdd(PST_DROVATENSOR inputs, PST_DROVAVECT coefficients, const PST_DROVAIMG& out,
                   Execution how) {
  if (!out.pfImgData) {
    return how.refuse(DROVA_ERR_ELT_PARAM,
                      "pstInpImgPtr, pstOutImgPtr, pstCoefPtr, pfOutData error");
  }
  return applyPerChannel(inputs, coefficients, std::plus(), out, how);
}

}  // namespace lowlux::drova
