#include "drova/layers/affine.h"

#include <cmath>

#include "drova/layers/windows/filter_task.h"
#include "nn/weighted/dense.h"

namespace lowlux::drova {
namespace {

// The _neon form rounds once.
Result multiplyAdd(const PST_DROVAIMG& in, const float* factors, const float* addends,
                   const PST_DROVAIMG& out, Execution how) {
  const nn::Tensor<float> src = in.items();
  const nn::Tensor<float> dst(out.pfImgData, src.shape(), in.isVector() ? 1 : out.iImgPitch);
  return how.inBlocks(src.channels, [&](Range items) {
    for (int i = items.begin; i < items.end; ++i) {
      std::ranges::transform(src.values(i), dst.row(i, 0), [&](float value) {
        if (!addends) return value * factors[i];
        return how.portable() ? value * factors[i] + addends[i]
                              : std::fma(value, factors[i], addends[i]);
      });
    }
    return kOk;
  });
}

Result checkBias(const PST_DROVAIMG& in, PST_DROVAVECT bias, Execution how) {
  const int length = bias.size();
  if (length != in.items().channels) {
    const bool namesWidth = how.portable() && in.isVector();
    return fail(DROVA_ERR_SCALE_PARAM, "pstInpImg->%s: %d, pstBiasData->iVectLenth: %d\n",
                namesWidth ? "iImgWth" : "iImgChnl", namesWidth ? in.iImgWth : in.iImgChnl, length);
  }
  if (bias.data()) return kOk;
  return how.refuse(DROVA_ERR_SCALE_NULL, "pstBiasData->pfVectData: %p\n", address(nullptr));
}

Result checkFC(const PST_DROVAIMG& in, const PST_DROVAFCPARAM& param, int length, Execution how) {
  if (in.iImgDims < kVector || in.iImgDims > kMap) {
    return how.refuse(DROVA_ERR_FC_PARAM, "fc not supoorted \n");
  }
  const auto [rows, columns, weights] = param.stWeightMat;
  const int biases = param.stBiasVect.size();
  if ((param.iBiasTerm != 1 || biases == length) && rows == length &&
      columns == (in.isVector() ? in.iImgWth : in.shape().count())) {
    return kOk;
  }
  if (!in.isVector()) {
    return how.refuse(DROVA_ERR_FC_PARAM, "iOutVecLen: %d, Bias_VectLenth: %d\n", length, biases);
  }
  return how.refuse(DROVA_ERR_FC_PARAM,
                    "iOutVLen: %d, Bias_VectLenth: %d, iOutVLen: %d, Weight_MatHgt: %d, "
                    "iInpVLen: %d, Weight_MatWth: %d\n",
                    length, biases, length, rows, in.iImgWth, columns);
}

}  // namespace

Result dvBatchNorm(const PST_DROVAIMG& in, const PST_DROVABNPARAM& param, const PST_DROVAIMG& out,
                   Execution how) {
  const auto refuse = [how](Result code) { return how.refuse(code, "%x \n", code); };
  const auto [addends, factors] = param;
  if (!in.pfImgData || !addends.data() || !factors.data() || !out.pfImgData) {
    return refuse(DROVA_ERR_BN_NULL);
  }
  const int items = in.items().channels;
  if (in.shape() != out.shape() || std::ssize(addends) != items || std::ssize(factors) != items) {
    return refuse(DROVA_ERR_BN_SIZE);
  }
  return multiplyAdd(in, factors.data(), addends.data(), out, how);
}

Result dvScale(const PST_DROVAIMG& in, const PST_DROVASCALEPARAM& param, const PST_DROVAIMG& out,
               Execution how) {
  if (!in.pfImgData || !param.stScaleVect.data() || !out.pfImgData) return DROVA_ERR_SCALE_NULL;
  const int factors = param.stScaleVect.size();
  if (in.shape() != out.shape() || factors < in.items().channels) {
    return how.refuse(DROVA_ERR_SCALE_PARAM,
                      "pstInpImg->iImgChnl: %d, pstOutImg->iImgChnl: %d, pstInpImg->iImgChnl: %d, "
                      "pstScaleData->iVectLenth: %d, pstInpImg->iImgHgt: %d, pstOutImg->iImgHgt: "
                      "%d, pstInpImg->iImgWth: %d, pstOutImg->iImgWth: %d",
                      in.iImgChnl, out.iImgChnl, in.iImgChnl, factors, in.iImgHgt, out.iImgHgt,
                      in.iImgWth, out.iImgWth);
  }
  if (!how.portable() && in.iImgPitch < 4) {
    return fail(DROVA_ERR_SCALE_PARAM, "pstInpImg->iImgPitch: %d\n", in.iImgPitch);
  }
  if (param.iBiasTerm != 1) return multiplyAdd(in, param.stScaleVect.data(), nullptr, out, how);
  if (const Result failure = checkBias(in, param.stBiasVect, how)) return failure;
  return multiplyAdd(in, param.stScaleVect.data(), param.stBiasVect.data(), out, how);
}

Result dvFC(const PST_DROVAIMG& in, const PST_DROVAFCPARAM& param, const PST_DROVAIMG& out,
            Execution how) {
  if (const Result failure = checkFC(in, param, out.iImgWth, how)) return failure;
  const FilterTask layer{in.isVector() ? in.axes() : in.tensor(),
                         filtersOf(param.stWeightMat, param.stBiasVect, param.iBiasTerm),
                         param.stWeightMat.iKnlMatWth,
                         {out.pfImgData, {out.iImgWth, 1, 1}}};
  const nn::DotOrder order = how.portable()  ? nn::DotOrder::kOneByOne
                             : in.isVector() ? nn::DotOrder::kFourLanes
                                             : nn::DotOrder::kEightFusedLanes;
  return layer.run(how, [order](const FilterTask& task) {
    nn::dense(task.input, task.filters, order, task.output);
  });
}

}  // namespace lowlux::drova
