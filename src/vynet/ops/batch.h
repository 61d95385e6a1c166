// Running a step that can fail over the items of a batch, and what such steps most often report.
#pragma once

#include "vynet/ops/report.h"
#include "vynet/runtime/layer.h"

namespace lowlux::vynet {

// Calls step(input item, output item) for the batch of the first input and output, up to the first
// that fails. The input holds T; the output must too, and as many items.
template <typename T, typename Step>
Result runBatch(const Layer& layer, Step step) {
  if (!sameKind(layer.input(), layer.output())) {
    return report(kErrArgument, __func__, "Error: Input and output differ in type or batch size.");
  }
  Result result = kOk;
  for (int n = 0; n < layer.output().dims.n && result == kOk; ++n) {
    result = step(itemOf<const T>(layer.input(), n), itemOf<T>(layer.output(), n));
  }
  return result;
}

// The same for a routine(input item, setting, output item).
template <typename T, typename Routine, typename Setting>
Result runBatch(const Layer& layer, Routine routine, const Setting& setting) {
  return runBatch<T>(layer, [&](auto src, auto dst) { return routine(src, setting, dst); });
}

template <typename T>
Result reportPointers(nn::ConstTensor<T> src, nn::Tensor<T> dst, Origin origin) {
  const char* type = sizeof(T) == 1 ? "puc" : "pf";
  return report(kErrArgument, origin, "%sInData: %p, %sOutData: %p", type, address(src.data), type,
                address(dst.data));
}

template <typename T>
Result reportShapes(nn::ConstTensor<T> src, nn::Tensor<T> dst, Origin origin) {
  constexpr bool kBytes = sizeof(T) == 1;
  const char* pitch = kBytes ? "WPitch" : "Pitch";
  return report(kErrArgument, origin,
                "iInW: %d, iOutW: %d, iInH: %d, iOutH: %d, iInCh: %d, iOutCh: %d, "
                "iIn%s: %td, iOut%s: %td",
                src.width, dst.width, src.height, dst.height, src.channels, dst.channels, pitch,
                kBytes ? src.rowPitch : src.planePitch, pitch,
                kBytes ? dst.rowPitch : dst.planePitch);
}

// As runBatch, for a step that needs the same shape on both sides and cannot fail.
template <typename T, typename Step>
Result mapBatch(const Layer& layer, Origin origin, Step step) {
  return runBatch<T>(layer, [&](nn::ConstTensor<T> src, nn::Tensor<T> dst) {
    if (src.shape() != dst.shape()) return reportShapes(src, dst, origin);
    step(src, dst);
    return kOk;
  });
}

}  // namespace lowlux::vynet
