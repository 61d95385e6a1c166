// The kernels that change the order of one tensor's values: Permute, Transpose, ChannelShuffle and
// Depth2Space.
#include "vynet/ops/layout/reorder.h"

#include "vynet/ops/batch.h"
#include "vynet/ops/kernels.h"

namespace lowlux::vynet {
namespace {

constexpr u32 kMaxOrderLength = 4;

// Turns a layer's order, whose entry 0 is the batch, into one of the three item axes counted from
// 0. Where only one item axis is named, the second is the first axis left over: N, W gives W, C,
// H, which is {2, 0, 1}.
nn::AxisOrder axisOrderOf(const PermuteParams& params) {
  const i32 first = params.order[1];
  const i32 second = params.orderLength > 2 ? params.order[2] : first == kAxisC ? kAxisH : kAxisC;
  // An unusable length, a repeated axis or one outside the item falls back to the order that moves
  // nothing, rather than to an error.
  if (params.orderLength < 2 || params.orderLength > kMaxOrderLength) return nn::kChannelsFirst;
  if (!isItemAxis(first) || !isItemAxis(second) || first == second) return nn::kChannelsFirst;
  // Taking the two known axes from the sum of all three leaves the missing one, so a fourth entry
  // is not read.
  const i32 third = kAxisC + kAxisH + kAxisW - first - second;
  return {first - kAxisC, second - kAxisC, third - kAxisC};
}

Result checkBatchStays(const PermuteParams& params, Origin origin) {
  // An order of unusable length passes, because axisOrderOf then moves nothing and the batch stays
  // where it is.
  const bool hasOrder = params.orderLength >= 1 && params.orderLength <= kMaxOrderLength;
  if (!hasOrder || params.order[0] == kAxisN) return kOk;
  return report(kErrUnsupported, origin, "Error: Permute with N not supported.");
}

template <typename T>
Result permuteChecked(nn::ConstTensor<T> src, nn::AxisOrder order, nn::Tensor<T> dst,
                      Origin origin) {
  if (!src.data || !dst.data) return reportPointers(src, dst, origin);
  // Has to precede the shape test, which applies the order to the source's shape and so needs
  // three distinct axes from 0 to 2.
  if (!std::ranges::is_permutation(order, nn::kChannelsFirst)) return kErrArgument;
  if (nn::reordered(src.shape(), order) != dst.shape()) return reportShapes(src, dst, origin);
  nn::permute(src, order, dst);
  return kOk;
}

// The order is checked first: if it moves the batch, that is reported, and not the wrong batch size
// that follows from it.
template <typename T, typename Routine>
Result permuteItems(const Layer& layer, Routine routine, const char* name) {
  const auto& params = layer.params<PermuteParams>();
  Result result = checkBatchStays(params, name);
  // The parameters travel through runBatch to the routine, which derives the axis order anew for
  // each item.
  if (result == kOk) result = runBatch<T>(layer, routine, params);
  return report(result, thisFile(), "Error: %s.", name);
}

template <typename T>
Result shuffleChecked(nn::ConstTensor<T> src, int groups, nn::Tensor<T> dst, Origin origin,
                      const char* kind) {
  if (!src.data || !dst.data) return reportPointers(src, dst, origin);
  // Testing for groups below 1 first keeps the remainder from dividing by zero.
  if (groups < 1 || src.channels % groups != 0) {
    return report(kErrArgument, origin, "Error: group number error in channelshuffle%s.", kind);
  }
  if (src.shape() != dst.shape()) return reportShapes(src, dst, origin);
  nn::shuffleChannels(src, groups, dst);
  return kOk;
}

// Item n with its channels and its fifth dimension as one run of planes.
nn::Tensor<float> planesOf(VynTensor tensor, int n) {
  // The tensor is passed by value, so the net's record keeps its dimensions. With 4 channels and a
  // fifth dimension of 3, the item is seen as 12 planes.
  tensor.dims.c *= tensor.dims.fifth;
  return itemOf<float>(tensor, n);
}

}  // namespace

Result mf_Vyn_Permute_C_FL(nn::ConstTensor<float> src, nn::AxisOrder order, nn::Tensor<float> dst) {
  return permuteChecked(src, order, dst, __func__);
}

Result mf_Vyn_Permute_C_Qua(nn::ConstTensor<u8> src, nn::AxisOrder order, nn::Tensor<u8> dst) {
  return permuteChecked(src, order, dst, __func__);
}

Result mf_Vyn_Permute_OpEnv_C_FL(nn::ConstTensor<float> src, const PermuteParams& params,
                                 nn::Tensor<float> dst) {
  // permuteItems has made this check already, but the function is also declared in the header and
  // can be called without it.
  if (const Result result = checkBatchStays(params, __func__)) return result;
  return report(mf_Vyn_Permute_C_FL(src, axisOrderOf(params), dst), __func__,
                "Error: mf_Vyn_Permute_C_FL.");
}

Result mf_Vyn_Permute_OpEnv_C_Qua(nn::ConstTensor<u8> src, const PermuteParams& params,
                                  nn::Tensor<u8> dst) {
  if (const Result result = checkBatchStays(params, __func__)) return result;
  return report(mf_Vyn_Permute_C_Qua(src, axisOrderOf(params), dst), __func__,
                "Error: mf_Vyn_Permute_C_Qua.");
}

Result mf_Vyn_ChannelShuffle_C_FL(nn::ConstTensor<float> src, int groups, nn::Tensor<float> dst) {
  return shuffleChecked(src, groups, dst, __func__, "");
}

Result mf_Vyn_ChannelShuffle_C_Qua(nn::ConstTensor<u8> src, int groups, nn::Tensor<u8> dst) {
  return shuffleChecked(src, groups, dst, __func__, " quantification");
}

Result mf_Vyn_Permute_OpEnv_Forward(const Layer& layer) {
  if (isFloat(layer.input())) {
    return permuteItems<float>(layer, mf_Vyn_Permute_OpEnv_C_FL, "mf_Vyn_Permute_OpEnv_C_FL");
  }
  if (isU8(layer.input())) {
    return permuteItems<u8>(layer, mf_Vyn_Permute_OpEnv_C_Qua, "mf_Vyn_Permute_OpEnv_C_Qua");
  }
  return reportDataType(thisFile());
}

Result mf_Vyn_ChannelShuffle_OpEnv_Forward(const Layer& layer) {
  const i32 groups = layer.params<ChannelShuffleParams>().groups;
  if (isFloat(layer.input())) {
    return report(runBatch<float>(layer, mf_Vyn_ChannelShuffle_C_FL, groups), thisFile(),
                  "Error: mf_Vyn_ChannelShuffle_C_FL.");
  }
  if (!isU8(layer.input())) return reportDataType(thisFile());
  const Dimensions in = layer.input().dims, out = layer.output().dims;
  // Compares the sizes of the whole tensors before any item is shuffled, so that the message can
  // name them. The float path leaves a mismatch to shuffleChecked.
  if (in.h != out.h || in.w != out.w) {
    return report(kErrArgument, thisFile(),
                  "[ERROR] The input's size (H:%d W:%d) is not equal to output's (H:%d W:%d)", in.h,
                  in.w, out.h, out.w);
  }
  return report(runBatch<u8>(layer, mf_Vyn_ChannelShuffle_C_Qua, groups), thisFile(),
                "Error: mf_Vyn_ChannelShuffle_C_Qua.");
}

// Exchanges the rows and the columns, or the two axes that the op says its planes lie along.
Result mf_Vyn_Transpose_OpEnv_Forward(const Layer& layer) {
  const auto& params = layer.params<TransposeParams>();
  // Of the five axes, the last two lie within a plane and the two before them number the planes.
  // Only an exchange inside one of these pairs is supported; the batch stays first.
  const bool withinPlanes = params.order == std::array{0, 1, 2, 4, 3};
  if (!withinPlanes && params.order != std::array{0, 2, 1, 3, 4}) {
    return report(kErrArgument, thisFile(), "Unsupported perm in Transpose op.");
  }
  // Values are moved and not computed with, so 32-bit integers can go through the same float
  // views.
  if (!isFloat(layer.input()) && layer.input().dataType != VYN_DATATYPE_INT32) {
    return reportDataType(thisFile());
  }
  if (!sameKind(layer.input(), layer.output())) return kErrArgument;
  // The order serves the shape test in both cases. Exchanging the axes that the planes lie along
  // leaves the item's shape as it was, hence the order that changes nothing.
  const nn::AxisOrder order = withinPlanes ? nn::AxisOrder{0, 2, 1} : nn::kChannelsFirst;
  const int rows = params.inputDims[1], columns = params.inputDims[2];
  for (int n = 0; n < layer.input().dims.n; ++n) {
    const auto src = planesOf(layer.input(), n), dst = planesOf(layer.output(), n);
    if (nn::reordered(src.shape(), order) != dst.shape()) return kErrArgument;
    if (withinPlanes) {
      nn::permute(src, order, dst);
    } else if (rows > 0 && i64{rows} * columns == src.channels) {
      // Shuffling with the rows as groups is a transposition of the planes: 2 rows of 3 columns,
      // planes 0 to 5, come out as 0, 3, 1, 4, 2, 5. The test above keeps the group count positive
      // and multiplies in 64 bits, so that large dimensions cannot overflow into a match.
      nn::shuffleChannels(src, rows, dst);
    } else {
      return kErrArgument;
    }
  }
  return kOk;
}

// Each quarter of the channels fills one place of the output's blocks of 2 x 2.
Result mf_Vyn_Depth2Space_OpEnv_Forward(const Layer& layer) {
  constexpr int kBlock = 2;
  if (!isFloat(layer.input())) {
    return report(kErrUnsupported, thisFile(), "[ERROR]: Unsupported data type in depth2space.");
  }
  if (const i32 block = layer.params<Depth2SpaceParams>().block; block != kBlock) {
    return report(kErrUnsupported, thisFile(),
                  "[ERROR]: Unsupported block size = %d in depth2space.", block);
  }
  return runBatch<float>(layer, [](auto src, auto dst) {
    const int channels = src.channels / (kBlock * kBlock);
    // The loop below writes by strides taken from the source's shape, so the destination must have
    // exactly this one. A source of 8 x 3 x 5 needs 2 x 6 x 10.
    if (dst.shape() != nn::Shape{channels, kBlock * src.height, kBlock * src.width}) {
      return kErrArgument;
    }
    for (int place = 0; place < kBlock * kBlock; ++place) {
      const auto quarter = src.slice({place * channels, (place + 1) * channels});
      // The view starts at the quarter's place in the first block and steps two rows and two
      // columns. Place 2 is row 1, column 0: with 8 channels, planes 4 and 5 go there, and the
      // value at (h, w) lands at (2h + 1, 2w).
      const nn::Strided<float> spread = {&dst.at(0, place / kBlock, place % kBlock),
                                         {dst.planePitch, kBlock * dst.rowPitch, kBlock}};
      nn::copyStrided(nn::strided(quarter), spread, quarter.shape());
    }
    return kOk;
  });
}

}  // namespace lowlux::vynet
