// The kernels that keep the order of the values: Copy, Reshape and Flatten.
#include "vynet/ops/layout/reshape.h"

#include <cstring>
#include <vector>

#include "nn/layout/strided_copy.h"
#include "vynet/ops/batch.h"
#include "vynet/ops/kernels.h"

namespace lowlux::vynet {
namespace {

// Compares start addresses and nothing else, so buffers that merely overlap count as separate.
bool isInPlace(const Layer& layer) { return layer.input().data == layer.output().data; }

// Counts over the whole batch, so tensors that split their values into different numbers of items
// can still match: 2 items of 6 values and 3 items of 4 both give 12.
i64 countOf(const VynTensor& tensor) { return tensor.dims.n * shapeOf(tensor).count(); }

// The order that is kept is that of interleaved channels.
template <typename T>
Result reshapeChannelsLast(const Layer& layer) {
  const VynTensor& in = layer.input();
  const VynTensor& out = layer.output();
  // The batch size may change here, so the totals are compared and not the counts per item.
  if (in.dataType != out.dataType || countOf(in) != countOf(out)) return kErrArgument;
  // The whole input is gathered here before the first output value is written. Byte layers reach
  // this routine without a test for a shared buffer, and this keeps them from reading values that
  // were already overwritten.
  std::vector<T> values(countOf(in));
  const auto interleaved = [&](const VynTensor& tensor, int n) {
    const nn::Shape shape = nn::reordered(shapeOf(tensor), nn::kChannelsLast);
    // The offset uses the tensor's own item size: input items of 6 values start at 0 and 6, while
    // output items of 4 values cut the same buffer at 0, 4 and 8.
    return nn::Tensor<T>(values.data() + n * shape.count(), shape);
  };
  for (int n = 0; n < in.dims.n; ++n) {
    nn::permute(itemOf<const T>(in, n), nn::kChannelsLast, interleaved(in, n));
  }
  for (int n = 0; n < out.dims.n; ++n) {
    const auto item = interleaved(out, n);
    // The reverse of the gathering above: the output is seen with its channels last, so both sides
    // are walked in the same order and the values land back in separate planes.
    nn::copyStrided(nn::strided(item), nn::strided(itemOf<T>(out, n), nn::kChannelsLast),
                    item.shape());
  }
  return kOk;
}

// Splits one item into as many items as it has channels, each with a single channel: 1x8x4x4
// becomes 8x1x4x4. Other changes of the batch size are refused.
Result channelsToItems(const Layer& layer) {
  const Dimensions in = layer.input().dims, out = layer.output().dims;
  // The fifth dimension is taken from the output itself, so it matches whatever it is.
  if (!isFloat(layer.output()) || in.n != 1 || out != Dimensions{in.c, 1, in.h, in.w, out.fifth}) {
    return report(kErrUnsupported, thisFile(), "[ERROR] Unsupported reshape.");
  }
  const auto src = itemOf<const float>(layer.input(), 0);
  for (int c = 0; c < in.c; ++c) nn::copy(src.channel(c), itemOf<float>(layer.output(), c));
  return kOk;
}

// Pointers are tested before shapes, so a null tensor is reported as such. An input of 2x3x4 needs
// an output of 24 channels of 1x1. The origin is made in the calling wrapper, so a printed line
// carries that wrapper's name and line.
template <typename T>
Result flatten(nn::ConstTensor<T> src, nn::Tensor<T> dst, Origin origin) {
  if (!src.data || !dst.data) return reportPointers(src, dst, origin);
  if (dst.channels != src.shape().count() || dst.size() != Size{1, 1}) {
    return reportShapes(src, dst, origin);
  }
  nn::reshape(src, dst);
  return kOk;
}

}  // namespace

Result mf_Vyn_Reshape_C_FL(nn::ConstTensor<float> src, nn::Tensor<float> dst) {
  if (!src.data || !dst.data || src.data == dst.data) return kErrArgument;
  if (src.shape().count() != dst.shape().count()) {
    return report(kErrArgument, __func__,
                  "Error: Reshape iInCh(%d)*iInH(%d)*iInW(%d) != iOutCh(%d)*iOutH(%d)*iOutW(%d).",
                  src.channels, src.height, src.width, dst.channels, dst.height, dst.width);
  }
  nn::reshape(src, dst);
  return kOk;
}

Result mf_Vyn_Reshape_C_Qua(nn::ConstTensor<u8> src, nn::Tensor<u8> dst) {
  if (!src.data || !dst.data || src.data == dst.data) return kErrArgument;
  if (src.shape().count() != dst.shape().count()) {
    return report(kErrArgument, __func__, "Error: Reshape iInCh*iInH*iInW != iOutCh*iOutH*iOutW.");
  }
  nn::reshape(src, dst);
  return kOk;
}

Result mf_Vyn_Flatten_C_FL(nn::ConstTensor<float> src, nn::Tensor<float> dst) {
  return flatten(src, dst, __func__);
}

Result mf_Vyn_Flatten_C_Qua(nn::ConstTensor<u8> src, nn::Tensor<u8> dst) {
  return flatten(src, dst, __func__);
}

Result mf_Vyn_Reshape_OpEnv_Forward(const Layer& layer) {
  const bool channelsLast = layer.params<ReshapeParams>().order == ReshapeParams::kChannelLast;
  if (isU8(layer.input())) {
    return channelsLast ? reshapeChannelsLast<u8>(layer)
                        : runBatch<u8>(layer, mf_Vyn_Reshape_C_Qua);
  }
  if (!isFloat(layer.input())) return reportDataType(thisFile());
  // Bytes have left by now. In their planar path a shared buffer is turned down per item, with
  // kErrArgument, by the routine that runBatch calls.
  if (isInPlace(layer)) {
    return report(kErrUnsupported, thisFile(), "Error: Unsupported Inplace Operation in reshape.");
  }
  if (channelsLast) return reshapeChannelsLast<float>(layer);
  // With planar order, items are reshaped one by one, which needs equal batch sizes. The one
  // exception is the split of channels into items.
  if (layer.input().dims.n != layer.output().dims.n) return channelsToItems(layer);
  return report(runBatch<float>(layer, mf_Vyn_Reshape_C_FL), thisFile(),
                "Error: mf_Vyn_Reshape_C_FL.");
}

Result mf_Vyn_Flatten_OpEnv_Forward(const Layer& layer) {
  const bool bytes = isU8(layer.input());
  if (!bytes && !isFloat(layer.input())) return reportDataType(thisFile());
  if (isInPlace(layer)) {
    return report(kErrUnsupported, thisFile(), "Error: Unsupported Inplace Operation in Flatten%s.",
                  bytes ? " Quant" : "");
  }
  if (bytes) {
    return report(runBatch<u8>(layer, mf_Vyn_Flatten_C_Qua), thisFile(),
                  "Error: mf_Vyn_Flatten_C_Qua.");
  }
  return report(runBatch<float>(layer, mf_Vyn_Flatten_C_FL), thisFile(),
                "Error: mf_Vyn_Flatten_C_FL.");
}

Result mf_Vyn_Copy_OpEnv_Forward(const Layer& layer) {
  // Values that share their place are already copied, so this succeeds before types or sizes are
  // looked at.
  if (isInPlace(layer)) return kOk;
  const VynTensor& in = layer.input();
  const VynTensor& out = layer.output();
  if (isU8(in)) return mapBatch<u8>(layer, __func__, nn::copy<u8>);
  if (isFloat(in)) return mapBatch<float>(layer, __func__, nn::copy<float>);
  // Other data types are copied as raw bytes in one go, which holds only if both tensors are laid
  // out alike and take up the same space.
  if (!alike(in, out) || byteSizeOf(in) != byteSizeOf(out)) return kErrArgument;
  // Buffers with different starts may still overlap, which memmove allows and memcpy does not.
  std::memmove(out.data, in.data, byteSizeOf(out));
  return kOk;
}

}  // namespace lowlux::vynet
