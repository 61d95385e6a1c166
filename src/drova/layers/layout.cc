/*
 * Moves values between feature maps without computing on them. Joining and slicing share one path:
 * axisOf turns the axis code into an axis, restBeside compares lengths along it, and forEachPiece
 * pairs each piece with its stretch of the whole and copies, in opposite directions for the two
 * layers. The other layers check buffers or shapes and then hand the work to one nn routine. A
 * refusal returns the layer's own code before anything is written.
 */
#include "drova/layers/layout.h"

#include "drova/layers/axis.h"
#include "nn/layout/strided_copy.h"

namespace lowlux::drova {
namespace {

using nn::Axis;

// The image is taken by value, so setting its dims here leaves the caller's alone. Pieces and
// whole are thus seen through the same axes, whatever dims each one carries.
nn::Tensor<float> axesOf(PST_DROVAIMG image, i32 dims) {
  image.iImgDims = dims;
  return image.axes();
}

int lengthOf(nn::Tensor<float> tensor, Axis axis) {
  if (axis == Axis::kChannel) return tensor.channels;
  return axis == Axis::kHeight ? tensor.height : tensor.width;
}

// Channels are cut with a slice, the other axes with a crop that spans the full opposite side:
// rows {2, 5} of a map 10 wide give Rect{0, 2, 10, 5}.
nn::Tensor<float> stretchOf(nn::Tensor<float> tensor, Axis axis, Range range) {
  if (axis == Axis::kChannel) return tensor.slice(range);
  return tensor.crop(axis == Axis::kHeight ? Rect{0, range.begin, tensor.width, range.end}
                                           : Rect{range.begin, 0, range.end, tensor.height});
}

// Calls copy(piece, its place in the whole) for each piece, provided that all have their place.
template <typename Copy>
bool forEachPiece(PST_DROVATENSOR pieces, i32 dims, i32 code, const PST_DROVAIMG& whole,
                  Copy copy) {
  // The dereference relies on the caller: dvConcat and dvSlice both return early when axisOf finds
  // no axis.
  const Axis axis = *axisOf(dims, code);
  // Because every piece is checked before the first copy, a misfit in the last piece leaves the
  // destination untouched.
  for (const bool copies : {false, true}) {  // the first round only checks
    int next = 0;
    for (const PST_DROVAIMG& image : pieces) {
      const nn::Tensor<float> piece = axesOf(image, dims);
      // Yields the old end as this piece's begin and moves the end on: lengths 3 and 5 give the
      // stretches {0, 3} and {3, 8}.
      const int begin = std::exchange(next, next + lengthOf(piece, axis));
      const nn::Tensor<float> place = stretchOf(axesOf(whole, dims), axis, {begin, next});
      // The stretch was made as long as the piece along the axis, so this comparison is about the
      // other two axes.
      if (piece.shape() != place.shape()) return false;
      if (copies) copy(piece, place);
    }
  }
  return true;
}

// Whether input i can lie beside the first one. Says why not.
bool matchesFirst(PST_DROVATENSOR inputs, int i, i32 code) {
  // Each pair of dims and axis code tests only the sides that must agree. Codes without a branch
  // here return true and are left to the shape comparison in forEachPiece, which logs nothing.
  const auto [channels, height, width] = inputs[0].shape();
  const PST_DROVAIMG& other = inputs[i];
  if (code == axisCode(kMatrix, 1) && other.iImgHgt != height) {
    logInfo("iInpImgHgt: %d, pstInpTensor->pstTensData[%d].iImgHgt: %d\n", height, i,
            other.iImgHgt);
  } else if (code == axisCode(kMatrix, 0) && other.iImgWth != width) {
    logInfo("pstInpTensor->pstTensData[0].iImgWth: %d, pstInpTensor->pstTensData[%d].iImgWth: %d\n",
            width, i, other.iImgWth);
  } else if (code == axisCode(kMap, 0) && other.size() != Size{width, height}) {
    logInfo(
        "pstInpTensor->pstTensData[0].iImgWth: %d, pstInpTensor->pstTensData[%d].iImgWth: %d, "
        "pstInpTensor->pstTensData[0].iImgHgt: %d, pstInpTensor->pstTensData[%d].iImgHgt: %d\n",
        width, i, other.iImgWth, height, i, other.iImgHgt);
  } else if (code == axisCode(kMap, 1) && (other.iImgWth != width || other.iImgChnl != channels)) {
    logInfo(
        "pstInpTensor->pstTensData[0].iImgWth: %d, pstInpTensor->pstTensData[%d].iImgWth: %d, "
        "pstInpTensor->pstTensData[0].iImgChnl: %d, pstInpTensor->pstTensData[%d].iImgChnl: %d\n",
        width, i, other.iImgWth, channels, i, other.iImgChnl);
  } else {
    return true;
  }
  return false;
}

}  // namespace

// Pieces of 3 and 5 leave 0 of a whole of 8, and 2 of a whole of 10. The remainder is 64 bits
// wide, so subtracting many int lengths does not overflow.
i64 restBeside(PST_DROVATENSOR pieces, i32 dims, i32 iAxis, const PST_DROVAIMG& whole) {
  const std::optional<Axis> axis = axisOf(dims, iAxis);
  if (!axis) return 0;
  i64 rest = lengthOf(whole.tensor(), *axis);
  for (const PST_DROVAIMG& piece : pieces) rest -= lengthOf(piece.tensor(), *axis);
  return rest;
}

Result dvConcat(PST_DROVATENSOR inputs, i32 dims, i32 iAxis, const PST_DROVAIMG& out) {
  if (!axisOf(dims, iAxis)) {
    if (dims == kMatrix) return fail(kErrConcat, "iAxis: %d \n", iAxis);
    if (dims == kMap) return fail(kErrConcat, "iAxis: %d\n", iAxis);
    return fail(kErrConcat, "concat not supported\n");
  }
  for (int i = 1; i < std::ssize(inputs); ++i) {
    if (!matchesFirst(inputs, i, iAxis)) return kErrConcat;
  }
  // The pieces must fill the output exactly. With a remainder forEachPiece could still succeed,
  // and the end of the output would keep its old values.
  const bool joined = restBeside(inputs, dims, iAxis, out) == 0 &&
                      forEachPiece(inputs, dims, iAxis, out, nn::copy<float>);
  return joined ? kOk : kErrConcat;
}

Result dvSlice(const PST_DROVAIMG& in, i32 dims, i32 iAxis, PST_DROVATENSOR outputs) {
  if (!axisOf(dims, iAxis)) {
    if (dims != kMatrix && dims != kMap) return fail(kErrSlice, "slice not supported\n");
    return fail(kErrSlice, "Dims: %d,  Axis: %d\n", dims, iAxis);
  }
  // forEachPiece passes the piece first, but here the piece is the destination and its place lies
  // in the input, so the arguments swap.
  const auto take = [](nn::Tensor<float> piece, nn::Tensor<float> place) {
    nn::copy(place, piece);
  };
  // A remainder is allowed: outputs of 4 and 4 from an input of 10 leave the last 2 uncopied.
  const bool cut =
      restBeside(outputs, dims, iAxis, in) >= 0 && forEachPiece(outputs, dims, iAxis, in, take);
  return cut ? kOk : kErrSlice;
}

Result dvFlatten(const PST_DROVAIMG& in, i32 iAxis, i32 iEndAxis, const PST_DROVAIMG& out) {
  if (!in.pfImgData || !out.pfImgData) {
    return fail(kErrFlattenNull, "pstInImg->pfImgData: %p, pstOutImg->pfImgData: %p\n",
                address(in.pfImgData), address(out.pfImgData));
  }
  // The axes are only validated and do not affect the result; the output's own shape decides the
  // layout, provided that it holds as many values as the input.
  if (iAxis < 0 || iEndAxis <= iAxis || iEndAxis > 2 || in.shape().count() != out.shape().count()) {
    return fail(kErrFlattenAxes, "iAxis: %d, iEndAxis: %d\n", iAxis, iEndAxis);
  }
  nn::reshape(in.tensor(), out.tensor());
  return kOk;
}

Result dvReshape(const PST_DROVAIMG& in, const PST_DROVAIMG& out) {
  if (!in.pfImgData || !out.pfImgData) return kErrReshapeNull;
  if (in.pfImgData == out.pfImgData) return kErrReshapeSize;
  if (in.shape().count() != out.shape().count()) {
    return fail(kErrReshapeSize, "Error: Reshape iInCh*iInH*iInW != iOutCh*iOutH*iOutW.\n");
  }
  // axes() depends on the image's iImgDims, shape() is the plain channels, height and width. Both
  // images must read the same either way, or the reshape is refused.
  if (in.axes().shape() != in.shape() || out.axes().shape() != out.shape()) {
    return fail(kErrReshapeSize, "Error: The dimension and channel of the reshape layer.\n");
  }
  nn::reshape(in.tensor(), out.tensor());
  return kOk;
}

Result dvPermute(const PST_DROVAIMG& in, i32 iPermOrder, const PST_DROVAIMG& out) {
  constexpr nn::AxisOrder kOrders[] = {{0, 1, 2}, {0, 2, 1}, {1, 0, 2},
                                       {1, 2, 0}, {2, 0, 1}, {2, 1, 0}};
  if (!in.pfImgData || !out.pfImgData) {
    return fail(kErrPermuteNull, "pstInpImg->pfImgData: %p, pstOutImg->pfImgData: %p\n",
                address(in.pfImgData), address(out.pfImgData));
  }
  // The cast turns a negative order into a huge number, so one comparison guards both ends before
  // kOrders is indexed. Order 3 takes a 3x4x5 map to 4x5x3, and the output must already have that
  // shape.
  if (u32(iPermOrder) >= std::size(kOrders) ||
      nn::reordered(in.shape(), kOrders[iPermOrder]) != out.shape()) {
    return fail(kErrPermuteOrder, "premute op not supported \n");
  }
  nn::permute(in.tensor(), kOrders[iPermOrder], out.tensor());
  return kOk;
}

Result dvShuffleChannel(const PST_DROVAIMG& in, i32 iGroup, const PST_DROVAIMG& out) {
  // Testing iGroup < 1 first keeps the remainder from dividing by zero. Six channels in 2 groups
  // come out in the order 0, 3, 1, 4, 2, 5.
  if (iGroup < 1 || in.iImgChnl % iGroup != 0 || in.shape() != out.shape()) {
    return fail(kErrShuffleGroups, "group number error  \n");
  }
  nn::shuffleChannels(in.tensor(), iGroup, out.tensor());
  return kOk;
}

}  // namespace lowlux::drova
