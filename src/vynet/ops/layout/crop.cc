/*
 * Copies a window out of each item of a batch, for floats and for bytes. The forward function
 * picks the routine by data type, and cropItems has runBatch call it with a job made of the item's
 * two views, the layout and the window. All checks come before the first copy, so a refused job
 * leaves its output untouched.
 */
#include "vynet/ops/layout/crop.h"

#include "nn/layout/strided_copy.h"
#include "vynet/ops/batch.h"
#include "vynet/ops/kernels.h"

namespace lowlux::vynet {
namespace {

// Comparing the origin with the difference of the sizes avoids a sum that could overflow, and it
// also refuses windows larger than the input. For width 10 and a window of 4, x may be 0 to 6; for
// a window of 12 the limit is -2, which no x meets.
template <typename T>
bool liesInside(const CropJob<T>& job) {
  const auto [x, y] = job.window.origin;
  return job.input.channels == job.output.channels && job.window.size.size() == job.output.size() &&
         x >= 0 && x <= job.input.width - job.output.width && y >= 0 &&
         y <= job.input.height - job.output.height;
}

template <typename T>
Result crop(const CropJob<T>& job, Origin origin) {
  const bool semiPlanar = isSemiPlanar(job.layout);
  const Size size = job.window.size.size();
  if (!semiPlanar && job.layout != VYN_LAYOUT_NCHW) {
    return report(kErrArgument, origin, "[ERROR] The input data layout in crop.");
  }
  if (semiPlanar && (size.width % 2 != 0 || size.height % 2 != 0)) {
    return report(kErrArgument, origin,
                  "[ERROR] The height and width of the cropped image should be even in crop");
  }
  if (!liesInside(job) || (semiPlanar && job.input.channels != 2)) return kErrArgument;

  // In a semi-planar image only plane 0 has the full height; the chroma needs a window of its own.
  const Range planes = {0, semiPlanar ? 1 : job.output.channels};
  nn::copy(job.input.slice(planes).crop(Rect::at(job.window.origin, size)),
           job.output.slice(planes));
  if (semiPlanar) {
    const Size chroma = {size.width, size.height / 2};
    // Two neighbouring bytes form one chroma pair and each chroma row serves two luma rows, so x
    // is made even, or the pair's bytes would swap roles, and y is halved. A 6 x 4 window at (5,
    // 3) takes 6 bytes from each of 2 chroma rows, starting at (4, 1).
    const Point<int> start = {roundDown(job.window.origin.x, 2), job.window.origin.y / 2};
    nn::copy(job.input.channel(1).crop(Rect::at(start, chroma)),
             job.output.channel(1).crop(Rect::of(chroma)));
  }
  return kOk;
}

template <typename T>
Result cropItems(const Layer& layer, Result (*routine)(const CropJob<T>&)) {
  return runBatch<T>(layer, [&](auto src, auto dst) {
    return routine({src, dst, layer.input().layout, layer.params<CropParams>()});
  });
}

}  // namespace

Result mf_Vyn_Crop_Neon_FL(const VynCropJob& job) { return crop(job, __func__); }
Result mf_Vyn_Crop_Neon_U8(const VynCropJobQua& job) { return crop(job, __func__); }

Result mf_Vyn_Crop_OpEnv_Forward(const Layer& layer) {
  if (isFloat(layer.input())) {
    return report(report(cropItems(layer, mf_Vyn_Crop_Neon_FL), "mf_Vyn_Crop_Quant_OpEnv_FL_Neon",
                         "[ERROR] mf_Vyn_Crop_Neon_FL"),
                  thisFile(), "[ERROR] mf_Vyn_Crop_Quant_OpEnv_FL_Neon");
  }
  if (isU8(layer.input())) {
    return report(report(cropItems(layer, mf_Vyn_Crop_Neon_U8), "mf_Vyn_Crop_Quant_OpEnv_U8_Neon",
                         "[ERROR] mf_Vyn_Crop_Neon_U8"),
                  thisFile(), "[ERROR] mf_Vyn_Crop_Quant_OpEnv_U8_Neon");
  }
  return report(kErrUnsupported, thisFile(), "Error: Unsupported data element type in Crop.");
}

}  // namespace lowlux::vynet
