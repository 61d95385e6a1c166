// The kernel class of the Pooling layer.
#include "vynet/ops/batch.h"
#include "vynet/ops/kernels.h"
#include "vynet/ops/pooling/routines.h"

namespace lowlux::vynet {
namespace {

constexpr const char* kFloatPath = "mf_Vyn_PoolingCommon_Neon_FL";
constexpr const char* kBytePath = "mf_Vyn_PoolingCommon_Neon_Qua";

// Planes with a shorter side are pooled like any other, even by a window that covers them.
constexpr int kSmallestGlobalMaximum = 5;
constexpr int kSmallestGlobalAverage = 4;

// Describes one item of the batch; the method, window and pads come from the layer and are the
// same for each item.
template <typename T>
PoolingJob<T> jobOf(const Layer& layer, nn::ConstTensor<T> input, nn::Tensor<T> output) {
  const auto& params = layer.params<VynPoolingParams>();
  const auto [reached, counted] = mf_Vyn_Pooling_GetPads(layer);
  PoolingJob<T> job{input, output, params.method, {params.kernel.size(), params.stride.size()}};
  // Pads without a positive side are dropped and the window keeps its default, so a lone -1 goes
  // unnoticed. A mix such as -1 and 1 is carried over and refused by the path's test for negative
  // pads.
  if (reached.anyPositive()) job.window.pads = reached;
  job.counted = counted;
  job.padValue = static_cast<u8>(params.padValue);
  return job;
}

// The first entry that fits wins. Null sends the caller on to the global and the general routines.
template <typename T>
const PoolingVariant<T>* variantFor(const PoolingJob<T>& job) {
  for (const PoolingVariant<T>& variant : kPoolingVariants<T>) {
    if (variant.fits(job)) return &variant;
  }
  return nullptr;
}

template <typename T>
bool coversInput(const PoolingJob<T>& job) {
  // The sizes must be equal: a window larger than the input does not count, and pads play no part.
  return job.window.kernel == job.input.size();
}

template <typename T>
bool isGlobal(const PoolingJob<T>& job) {
  const int smallest =
      job.method == VYN_POOLMETHOD_MAX ? kSmallestGlobalMaximum : kSmallestGlobalAverage;
  // A 4x4 window on a 4x4 plane is global for an average but not for a maximum, which needs sides
  // of at least 5.
  return coversInput(job) && std::min(job.input.width, job.input.height) >= smallest;
}

// Whatever is not a maximum is called an average, so callers first turn away methods above
// VYN_POOLMETHOD_AVE.
const char* nameOf(PoolMethod method) { return method == VYN_POOLMETHOD_MAX ? "Max" : "Ave"; }

Result mf_Vyn_PoolingCommon_Neon_FL(const VynPoolingJob& job) {
  if (job.window.pads.anyNegative()) {
    return report(kErrArgument, kFloatPath, "[ERROR] mf_Vyn_MakeBorder3D_Neon_FL in Pooling");
  }
  if (job.method > VYN_POOLMETHOD_AVE || !job.window.isWellFormed()) {
    return report(kErrArgument, kFloatPath, "[ERROR] The type of pooling");
  }
  // The fixed windows get the first choice. The refusal of padded windows that cover the input,
  // just below, therefore concerns only those that no variant fits.
  if (const auto* variant = variantFor(job)) return (*variant)(&job);
  if (coversInput(job) && job.window.pads.anyPositive()) {
    return report(kErrArgument, kFloatPath, "Global %sPooling Error", nameOf(job.method));
  }
  if (isGlobal(job)) {
    return report(mf_Vyn_GlobalPooling_Neon_FL(&job), kFloatPath,
                  "[Error]: mf_Vyn_GlobalPooling_Neon_FL.");
  }
  // What is left goes to the general routine, for either method, including windows that cover a
  // plane too small for isGlobal.
  const Result result = mf_Vyn_Pooling_C_FL(&job);
  return report(result, kFloatPath, "mf_Vyn_Pooling_C_FL(AVE) Err: %x ", static_cast<u32>(result));
}

Result mf_Vyn_PoolingCommon_Neon_Qua(const VynPoolingJobQua& job) {
  if (job.window.pads.anyNegative()) return kErrArgument;
  if (job.method > VYN_POOLMETHOD_AVE || !job.window.isWellFormed()) {
    return report(kErrArgument, kBytePath, "[ERROR] The type of pooling is wrong.");
  }
  if (const auto* variant = variantFor(job)) return (*variant)(&job);
  if (coversInput(job) && job.window.pads.anyPositive()) {
    return report(kErrArgument, kBytePath, "[ERROR]: Global Pooling %s Error", nameOf(job.method));
  }
  // Bytes have separate routines for the two methods, where the float routines read the method
  // from the job.
  const bool maximum = job.method == VYN_POOLMETHOD_MAX;
  if (isGlobal(job)) {
    return maximum ? mf_Vyn_GlobalMaxPooling_Neon_Qua(&job)
                   : mf_Vyn_GlobalAvePooling_Neon_Qua(&job);
  }
  const Result result =
      maximum ? mf_Vyn_MaxPoolingCommon_C_Qua(&job) : mf_Vyn_AvePoolingCommon_C_Qua(&job);
  return report(result, kBytePath, "[ERROR]: mf_Vyn_%sPoolingCommon_C_Qua Err: %x ",
                nameOf(job.method), static_cast<u32>(result));
}

// T follows from the job type of `path`, so callers need not name it.
template <typename T>
Result poolBatch(const Layer& layer, Result (&path)(const PoolingJob<T>&)) {
  // The job is a temporary that lives until `path` returns, which covers the time in which the
  // routines hold its address.
  return runBatch<T>(layer,
                     [&](auto input, auto output) { return path(jobOf(layer, input, output)); });
}

}  // namespace

Result mf_Vyn_Pooling_OpEnv_Forward(const Layer& layer) {
  if (isFloat(layer.input())) return poolBatch(layer, mf_Vyn_PoolingCommon_Neon_FL);
  if (isU8(layer.input())) return poolBatch(layer, mf_Vyn_PoolingCommon_Neon_Qua);
  return reportDataType(thisFile());
}

}  // namespace lowlux::vynet
