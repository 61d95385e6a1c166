// The ResizeBilinear and ResizeNearestNeighbor kernels.
#include "nn/layout/resize.h"

#include <cmath>
#include <vector>

#include "vynet/ops/batch.h"
#include "vynet/ops/kernels.h"

namespace lowlux::vynet {
namespace {

// 1 << 30 is the largest power of two that a signed 32-bit weight can hold.
constexpr int kMaxFractionBits = 30;

// A model may bring its table of positions along: the columns, then the rows.
struct BilinearOpEnv {
  u32 classWord;
  Offset storedTable;   // in the weights
  Offset scratchTable;  // not 0: the stored one is not to be used
};
// Stored tables are read from the weights directly as these records, so their size is part of the
// model's format.
static_assert(sizeof(nn::Between<float>) == 12 && sizeof(nn::Between<i32>) == 12);

// Input steps per output step.
float stepOf(int from, int to, bool alignCorners) {
  // From 4 to 8 the step is 0.5, or 3/7 with aligned corners. The test of `to` keeps the divisor
  // above 0.
  const int less = alignCorners ? 1 : 0;
  return to > less ? static_cast<float>(from - less) / static_cast<float>(to - less) : 0;
}

template <typename Weight>
void appendPositions(int from, int to, const ResizeBilinearParams& params,
                     std::vector<nn::Between<Weight>>& table) {
  // A single output has no second corner to align, so it takes the plain step. With half pixels, 4
  // inputs then give 4 * 0.5 - 0.5 = 1.5, the middle of the input, where an aligned step of 0
  // would give -0.5.
  const float step = stepOf(from, to, params.alignCorners && to > 1);
  for (int i = 0; i < to; ++i) {
    const auto [lower, upper, weight] =
        nn::between(params.halfPixel ? step * (i + 0.5f) - 0.5f : step * i, from);
    if constexpr (std::is_integral_v<Weight>) {
      // With 11 fraction bits, a weight of 0.25 becomes 512. The blend must be given the same
      // number of bits.
      table.push_back({lower, upper, truncateTo<Weight>(weight * (1 << params.fractionBits))});
    } else {
      table.push_back({lower, upper, weight});
    }
  }
}

// The stored table or a new one; empty if the stored one does not lie wholly in the weights.
template <typename Weight>
std::vector<nn::Between<Weight>> tableOf(const Layer& layer) {
  const auto& opEnv = layer.opEnv<BilinearOpEnv>();
  const Dimensions in = layer.input().dims, out = layer.output().dims;
  if (opEnv.storedTable != 0 && opEnv.scratchTable == 0) {
    // Widened before the addition, so that the sum cannot overflow 32 bits.
    const i64 count = i64{out.w} + out.h;
    const auto* stored = weightsAt<nn::Between<Weight>>(layer.net(), opEnv.storedTable, count);
    // A null pointer makes an empty range, which the count in resizeByTable then turns away.
    return {stored, stored ? stored + count : stored};
  }
  std::vector<nn::Between<Weight>> table;
  // Columns have to come first: resizeByTable takes them from the front of the table and the rows
  // from its end.
  appendPositions(in.w, out.w, layer.params<ResizeBilinearParams>(), table);
  appendPositions(in.h, out.h, layer.params<ResizeBilinearParams>(), table);
  return table;
}

template <typename Weight>
bool staysInside(std::span<const nn::Between<Weight>> positions, int length) {
  // A stored table may hold any index, and nothing says that `lower` is the smaller of the two, so
  // both ends of each pair are tested against the input.
  return std::ranges::all_of(positions, [length](const auto& at) {
    return std::min(at.lower, at.upper) >= 0 && std::max(at.lower, at.upper) < length;
  });
}

template <typename T, typename Weight, typename Blend>
Result resizeByTable(const Layer& layer, Blend blend) {
  const auto table = tableOf<Weight>(layer);
  if (std::ssize(table) != i64{layer.output().dims.w} + layer.output().dims.h) return kErrArgument;
  return runBatch<T>(layer, [&](auto src, auto dst) {
    // One table serves the whole batch. For an output 8 wide and 6 high, entries 0 to 7 are the
    // columns and 8 to 13 the rows.
    const auto columns = std::span(table).first(dst.width),
               rows = std::span(table).last(dst.height);
    if (src.channels != dst.channels || !staysInside(columns, src.width) ||
        !staysInside(rows, src.height)) {
      return kErrArgument;
    }
    nn::resizeBilinear(src, columns, rows, dst, blend);
    return kOk;
  });
}

// Float layers need at least two rows and two columns of output; byte layers do not pass through
// here. A wrong number of channels is reported with the same message, which shows the height and
// width.
Result checkFloatOutput(const Layer& layer, Origin origin, const char* lead) {
  const Dimensions out = layer.output().dims;
  if (out.h >= 2 && out.w >= 2 && out.c == layer.input().dims.c) return kOk;
  return report(kErrArgument, origin, "%sOutput Image Size Err: %d %d ", lead, out.h, out.w);
}

Result mf_Vyn_ResizeBilinear_Neon_FL(const Layer& layer) {
  // The short form relies on kOk being 0: any other result ends the routine here.
  if (const Result result = checkFloatOutput(layer, __func__, "[ERROR] ")) return result;
  return resizeByTable<float, float>(layer, nn::BlendFloats{});
}

Result mf_Vyn_ResizeBilinear_Quant_Neon_U8(const Layer& layer) {
  if (layer.input().dims.n != layer.output().dims.n) {
    return report(kErrArgument, __func__,
                  "Error: The batch size of input and output is not equal.");
  }
  const int bits = layer.params<ResizeBilinearParams>().fractionBits;
  // The limit is tested before a table is built, since the weights are scaled by 1 << bits.
  return bits > kMaxFractionBits ? kErrArgument
                                 : resizeByTable<u8, i32>(layer, nn::BlendIntegers{bits});
}

// From 5 to 3, truncation picks 0, 1, 3 and plain rounding 0, 2, 3, both with a step of 5/3.
// Aligned corners have a step of 2 and pick 0, 2, 4.
std::vector<int> nearestOf(int from, int to, NearestMode mode) {
  const float step = stepOf(from, to, mode == kNearestAlignCorners);
  std::vector<int> indices(to);
  for (int i = 0; i < to; ++i) {
    const float position = mode == kNearestTruncate ? i * step : std::round(i * step);
    // Rounding can run past the end: from 2 to 4, the last position is 1.5, which rounds to 2 and
    // is cut back to 1.
    indices[i] = std::min(truncateTo<int>(position), from - 1);
  }
  return indices;
}

template <typename T>
Result resizeToNearest(const Layer& layer) {
  const NearestMode mode = layer.params<ResizeNearestParams>().mode;
  return runBatch<T>(layer, [mode](auto src, auto dst) {
    if (src.channels != dst.channels) return kErrArgument;
    nn::resizeNearest(src, nearestOf(src.width, dst.width, mode),
                      nearestOf(src.height, dst.height, mode), dst);
    return kOk;
  });
}

Result mf_Vyn_ResizeNearestNeighbor_Neon_FL(const Layer& layer) {
  if (const Result result = checkFloatOutput(layer, __func__, "")) return result;
  return resizeToNearest<float>(layer);
}

}  // namespace

Result mf_Vyn_ResizeBilinear_OpEnv_Forward(const Layer& layer) {
  if (isFloat(layer.input())) {
    // A failure prints its lines from the inside out, as the inner report runs before the outer
    // one.
    return report(
        report(mf_Vyn_ResizeBilinear_Neon_FL(layer), "mf_Vyn_ResizeBilinear_FLOAT_Neon_OpEnv",
               "Error: mf_Vyn_ResizeBilinear_Neon_FL."),
        thisFile(), "Error: mf_Vyn_ResizeBilinear_FLOAT_Neon_OpEnv.");
  }
  if (!isU8(layer.input())) return reportDataType(thisFile());
  return report(mf_Vyn_ResizeBilinear_Quant_Neon_U8(layer), thisFile(),
                "Error: mf_Vyn_ResizeBilinear_Quant_Neon_U8.");
}

Result mf_Vyn_ResizeNearestNeighbor_OpEnv_Forward(const Layer& layer) {
  // Bytes go straight to the shared routine, without the float path's demand for two rows and
  // columns.
  if (isU8(layer.input())) return resizeToNearest<u8>(layer);
  if (!isFloat(layer.input())) return reportDataType(thisFile());
  const Result result = report(mf_Vyn_ResizeNearestNeighbor_Neon_FL(layer),
                               "mf_Vyn_ResizeNearestNeighbor_Float_OpEnv_Neon",
                               "Error: mf_Vyn_ResizeNearestNeighbor_Neon_FL.");
  return report(result, thisFile(), "Error: mf_Vyn_ResizeNearestNeighbor_Float_OpEnv_Neon. %d",
                result);
}

}  // namespace lowlux::vynet
