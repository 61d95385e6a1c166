#include "drova/layers/activation.h"

#include <cstdio>

#include "drova/layers/axis.h"
#include "nn/values/activation.h"
#include "nn/values/softmax.h"

namespace lowlux::drova {
namespace {

nn::Tensor<float> rowOf(const PST_DROVAIMG& vector, Range values) {
  return {vector.pfImgData + values.begin, {1, 1, values.size()}};
}

nn::Exponential exponentialOf(Execution how) {
  return how.portable() ? nn::Exponential::kExact : nn::Exponential::kPolynomialInFours;
}

Result rectify(nn::ConstTensor<float> in, const PST_DROVARELUPARAM& param, nn::Tensor<float> out,
               Execution how) {
  return how.inBlocks(in.channels, [&](Range items) {
    const PST_DROVAVECT slopes = param.stSlopeData;
    if (param.enReluType == kReluPlain) {
      nn::relu(in.slice(items), out.slice(items));
    } else if (param.enReluType == kReluLeaky || param.enReluType == kReluParametric) {
      nn::leakyRelu(in.slice(items),
                    slopes.size() == 1 ? slopes : slopes.subspan(items.begin, items.size()),
                    out.slice(items));
    } else {
      nn::relu6(in.slice(items), out.slice(items));
    }
    return kOk;
  });
}

Result multiply(nn::Tensor<float> in, float factor, nn::Tensor<float> out) {
  if (!in.data || !out.data || in.shape() != out.shape()) return kErrDropOut;
  if (in.data != out.data || factor != 1) {
    nn::mapValues(in, out, [factor](float value) { return value * factor; });
  }
  return kOk;
}

}  // namespace

Result dvReluImg(const PST_DROVAIMG& in, const PST_DROVARELUPARAM& param, const PST_DROVAIMG& out,
                 Execution how) {
  const int slopes = param.stSlopeData.size();
  if (!in.pfImgData || !out.pfImgData || !param.stSlopeData.data()) {
    return how.refuse(
        DROVA_ERR_RELU_NULL_DATA, "pfInpImgData: %p, pfOutImgData: %p, pfSlopeBuf: %p \n",
        address(in.pfImgData), address(out.pfImgData), address(param.stSlopeData.data()));
  }
  if (slopes != 1 && slopes != in.iImgChnl) {
    return how.refuse(DROVA_ERR_RELU_SIZE, "iSlopeNum: %d, iInpImgChnl: %d, iSlopeNum: %d \n",
                      slopes, in.iImgChnl, slopes);
  }
  if (in.shape() != out.shape()) {
    return how.refuse(DROVA_ERR_RELU_SIZE,
                      "iInpImgWth: %d, iOutImgWth: %d, iInpImgHgt: %d, iOutImgHgt: %d,  "
                      "iInpImgChnl: %d, iOutImgChnl: %d\n",
                      in.iImgWth, out.iImgWth, in.iImgHgt, out.iImgHgt, in.iImgChnl, out.iImgChnl);
  }
  return rectify(in.tensor(), param, out.tensor(), how);
}

Result dvReluVec(const PST_DROVAIMG& in, const PST_DROVARELUPARAM& param, const PST_DROVAIMG& out,
                 Execution how) {
  const int slopes = param.stSlopeData.size();
  if (!in.pfImgData || !out.pfImgData || !param.stSlopeData.data()) {
    return how.refuse(DROVA_ERR_RELU_NULL_DATA,
                      "pfInpVecData: %p, pfOutVecData: %p, pfSlopeBuf: %p\n", address(in.pfImgData),
                      address(out.pfImgData), address(param.stSlopeData.data()));
  }
  if (slopes != 1 && slopes != in.iImgWth) {
    return how.refuse(DROVA_ERR_RELU_SIZE, "iSlopeNum: %d, iInpLen: %d \n", slopes, in.iImgWth);
  }
  if (in.iImgWth != out.iImgWth) {
    return how.refuse(DROVA_ERR_RELU_SIZE, "iInpLen: %d, iOutLen: %d \n", in.iImgWth, out.iImgWth);
  }
  const nn::Shape values{in.iImgWth, 1, 1};
  return rectify({in.pfImgData, values}, param, {out.pfImgData, values}, how);
}

Result dvSigmoidImg(const PST_DROVAIMG& in, const PST_DROVAIMG& out, Execution how) {
  if (!in.pfImgData || !out.pfImgData) {
    return how.refuse(DROVA_ERR_SIGMOID_NULL_DATA, "pfInImgData: %p, pfOutImgData: %p\n",
                      address(in.pfImgData), address(out.pfImgData));
  }
  if (in.shape() != out.shape() || in.iImgPitch != out.iImgPitch) {
    return how.refuse(DROVA_ERR_SIGMOID_SIZE,
                      "iInW: %d, iOutW: %d, iInH: %d, iOutH: %d, iInCh: %d, iOutCh: %d, "
                      "iInPitch: %d, iOutPitch: %d\n",
                      in.iImgWth, out.iImgWth, in.iImgHgt, out.iImgHgt, in.iImgChnl, out.iImgChnl,
                      in.iImgPitch, out.iImgPitch);
  }
  return how.inBlocks(in.iImgChnl, [&](Range channels) {
    nn::sigmoid(in.tensor().slice(channels), exponentialOf(how), out.tensor().slice(channels));
    return kOk;
  });
}

Result dvSigmoidVec(const PST_DROVAIMG& in, const PST_DROVAIMG& out, Execution how) {
  if (!in.pfImgData || !out.pfImgData) {
    return how.refuse(DROVA_ERR_SIGMOID_NULL_DATA, "pfInpVecData: %p, pfOutVecData: %p\n",
                      address(in.pfImgData), address(out.pfImgData));
  }
  if (in.iImgWth != out.iImgWth) {
    return how.refuse(DROVA_ERR_SIGMOID_SIZE, "iInpLen: %d, iOutLen: %d\n", in.iImgWth,
                      out.iImgWth);
  }
  return how.inBlocks(in.iImgWth, [&](Range values) {
    nn::sigmoid(rowOf(in, values), exponentialOf(how), rowOf(out, values));
    return kOk;
  });
}

Result dvDropOut(const PST_DROVAIMG& in, float factor, const PST_DROVAIMG& out, Execution how) {
  if (how.portable() && (in.iImgPitch % 4 != 0 || out.iImgPitch % 4 != 0)) {
    std::printf("error:ImgPitch must be an integer multiple of 4 \n ");
    return kErrDropOut;
  }
  return multiply(in.tensor(), factor, out.tensor());
}

Result dvDropOutVec(const PST_DROVAIMG& in, float factor, const PST_DROVAIMG& out) {
  return multiply(rowOf(in, {0, in.iImgWth}), factor, rowOf(out, {0, out.iImgWth}));
}

Result dvSoftmax(const PST_DROVAIMG& in, i32 iAxisCode, const PST_DROVAIMG& out, Execution how) {
  const std::optional<nn::Axis> axis = axisOf(in.iImgDims, iAxisCode);
  if (!axis) return kOk;
  if (!in.pfImgData || !out.pfImgData) return DROVA_ERR_SOFTMAX_NULL_DATA;
  const bool inPlace = in.pfImgData == out.pfImgData;
  if (in.shape() != out.shape() ||
      (in.isVector() && (in.iImgHgt != 1 || (!inPlace && in.iImgChnl != 1)))) {
    return DROVA_ERR_SOFTMAX_SHAPE;
  }
  nn::LineSum order = nn::LineSum::kOneByOne;
  if (!how.portable() && axis == nn::Axis::kWidth) {
    order = in.isVector() ? nn::LineSum::kLanesFirst : nn::LineSum::kRestFirst;
  }
  nn::softmax(in.axes(), *axis, exponentialOf(how), order,
              {out.pfImgData, in.axes().shape(), out.iImgPitch});
  return kOk;
}

}  // namespace lowlux::drova
