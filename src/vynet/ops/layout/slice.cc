// One tensor becomes several, each of which starts where the one before it ended.
#include "nn/layout/strided_copy.h"
#include "vynet/ops/kernels.h"
#include "vynet/ops/layout/pieces.h"

namespace lowlux::vynet {
namespace {

// A single row is only cut into columns, a single plane also into rows.
int rankOf(const Dimensions& dims) {
  if (dims.c == 1 && dims.h == 1) return 1;
  return dims.c == 1 && dims.w >= 2 ? 2 : 3;
}

template <typename T>
Result slice(const Layer& layer, Origin origin) {
  const VynTensor& in = layer.input();
  const i32 axis = layer.params<SliceParams>().axis;
  if (const int rank = rankOf(in.dims); axis <= kAxisW - rank || axis > kAxisW) {
    if (rank == 1) return report(kErrArgument, origin, "slice not supported");
    return report(kErrArgument, origin, "Dims: %d,  Axis: %d", rank, axis - kAxisC);
  }
  const i64 length = lengthOfPieces(in, axis, layer, &Layer::output, layer.outputCount());
  if (length < 0 || length > in.dims[axis]) return kErrArgument;
  forEachPiece<T>(in, axis, layer, &Layer::output, layer.outputCount(),
                  [](int, auto piece, auto part) { nn::copy(part, piece); });
  return kOk;
}

Result mf_Vyn_Slice_C_FL(const Layer& layer) { return slice<float>(layer, __func__); }
Result mf_Vyn_Slice_C_Qua(const Layer& layer) { return slice<u8>(layer, __func__); }

}  // namespace

Result mf_Vyn_Slice_OpEnv_Forward(const Layer& layer) {
  if (isFloat(layer.input())) {
    return report(mf_Vyn_Slice_C_FL(layer), thisFile(), "Error: mf_Vyn_Slice_C_FL.");
  }
  if (isU8(layer.input())) {
    return report(mf_Vyn_Slice_C_Qua(layer), thisFile(), "Error: mf_Vyn_Slice_C_Qua.");
  }
  return reportDataType(thisFile());
}

}  // namespace lowlux::vynet
