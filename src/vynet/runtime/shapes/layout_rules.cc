#include <algorithm>

#include "vynet/runtime/shapes/shape_rules.h"

namespace lowlux::vynet::rules {
namespace {

constexpr char kNotInBlocks[] =
    "Input height and width dimension should be divisible by: block_size!";

constexpr std::array<Axis, kAxisCount> kMemoryOrder = {kAxisN, kAxisC, kAxisFifth, kAxisH, kAxisW};

// How many values lie before and behind an axis in memory.
struct Around {
  i32 outer;
  i32 inner;
};

Around around(const Dimensions& dims, int axis) {
  Dimensions before, behind;
  bool passed = false;
  for (const Axis other : kMemoryOrder) {
    if (other == axis) {
      passed = true;
    } else {
      (passed ? behind : before)[other] = dims[other];
    }
  }
  return {clampTo<i32>(volumeOf(before)), clampTo<i32>(volumeOf(behind))};
}

bool isAxisOfFour(i32 axis) { return kAxisN <= axis && axis <= kAxisW; }
bool isAxisOfFive(i32 axis) { return kAxisN <= axis && axis <= kAxisFifth; }

// With a fifth dimension the batch cannot be worked along.
bool canWorkAlong(const Dimensions& dims, i32 axis) {
  return dims.fifth == 1 ? isAxisOfFour(axis) : isAxisOfFive(axis) && axis != kAxisN;
}

// The output becomes like `dims`; its fifth dimension only if there is one.
void setShape(VynTensor& output, const Dimensions& dims, bool withFifth) {
  output.dims = {dims.n, dims.c, dims.h, dims.w, withFifth ? dims.fifth : output.dims.fifth};
}

std::array<i32, 4> stridesOf(const Dimensions& dims) {
  return {clampTo<i32>(countOf({dims.c, dims.h, dims.w})), clampTo<i32>(countOf({dims.h, dims.w})),
          dims.w, 1};
}

Result reorderFour(const Layer& layer, std::span<const i32, 4> order) {
  if (!std::ranges::all_of(order, isAxisOfFour)) return kErrArgument;
  const Dimensions in = layer.input().dims;
  return setOutput(layer, in[order[0]], in[order[1]], in[order[2]], in[order[3]]);
}

Result join(const Layer& layer, Rule* likeFirstInput) {
  const i32 axis = layer.params<ConcatParams>().axis;
  if (!isAxisOfFive(axis)) return kErrArgument;
  likeFirstInput(layer);
  i64 length = 0;
  for (int i = 0; i < layer.inputCount(); ++i) length += layer.input(i).dims[axis];
  layer.output().dims[axis] = clampTo<i32>(length);
  return kOk;
}

void measureSlices(SliceParams& params, i32 length) {
  const bool hasPoints = params.points[0] != 0 || params.points[1] != 0;
  i32 start = 0;
  for (int k = 0; k < params.count; ++k) {
    const i32 end = k + 1 < params.count ? params.points[k] : length;
    params.sizes[k] = hasPoints ? clampTo<i32>(i64{end} - start) : length / params.count;
    start = end;
  }
}

bool fallsIntoBlocks(const Dimensions& dims, i32 block) {
  return remainderOf(dims.h, block) == 0 && remainderOf(dims.w, block) == 0;
}

}  // namespace

Result softmax(const Layer& layer) {
  auto& params = layer.params<SoftmaxParams>();
  const Dimensions in = layer.input().dims;
  if (!canWorkAlong(in, params.axis)) return refuse(kErrAxis, "Unsupported axis in Softmax op!");
  setShape(layer.output(), in, in.fifth != 1);
  const Around counts = around(in, params.axis);
  params.inner = counts.inner;
  params.outer = counts.outer;
  return kOk;
}

Result flatten(const Layer& layer) {
  const Dimensions in = layer.input().dims;
  return setOutput(layer, in.n, countOf({in.c, in.h, in.w}), 1, 1);
}

Result reshape(const Layer& layer) {
  const auto& params = layer.params<ReshapeParams>();
  const Dimensions in = layer.input().dims;
  Dimensions out, known;
  for (int axis = kAxisN; axis <= kAxisW; ++axis) {
    out[axis] = params.target[axis] == params.kKeep ? in[axis] : params.target[axis];
    if (out[axis] != params.kInfer) known[axis] = out[axis];
  }
  out.fifth = params.fifth;
  const i64 missing = quotient(countOf({in.n, in.c, in.h, in.w}), volumeOf(known));
  for (int axis = 0; axis < kAxisCount; ++axis) {
    if (out[axis] == params.kInfer) out[axis] = clampTo<i32>(missing);
  }
  const bool keepsFifthApart =
      params.order == params.kWithFifth || params.order == params.kWithFifthToo;
  const bool hasFifth = params.fifth != params.kKeep;
  if (hasFifth && !keepsFifthApart) out.c = clampTo<i32>(i64{out.c} * out.fifth);
  setShape(layer.output(), out, hasFifth && keepsFifthApart);
  return kOk;
}

Result permute(const Layer& layer) {
  auto& params = layer.params<PermuteParams>();
  if (const Result result = reorderFour(layer, params.order)) return result;
  params.inputStrides = stridesOf(layer.input().dims);
  params.outputStrides = stridesOf(layer.output().dims);
  params.count = clampTo<i32>(i64{layer.output().dims.n} * params.outputStrides[0]);
  return kOk;
}

Result transpose(const Layer& layer) {
  constexpr std::array<i32, 5> kOrdersOfFive[] = {
      {0, 1, 2, 4, 3}, {0, 2, 1, 3, 4}, {0, 2, 4, 1, 3}};
  const auto& order = layer.params<TransposeParams>().order;
  if (std::ranges::count(kOrdersOfFive, order) != 0) {
    const Dimensions in = layer.input().dims;
    for (int i = 0; i < kAxisCount; ++i) {
      layer.output().dims[kMemoryOrder[i]] = in[kMemoryOrder[order[i]]];
    }
    return kOk;
  }
  if (order.back() == 0) return reorderFour(layer, std::span(order).first<4>());
  return refuse(kOk, "Unsupported perm in Transpose op.");  // the kernel fails in its turn
}

Result concat(const Layer& layer) { return join(layer, sameFive); }
Result concatFour(const Layer& layer) { return join(layer, sameFour); }

Result slice(const Layer& layer) {
  auto& params = layer.params<SliceParams>();
  Dimensions dims = layer.input().dims;
  const bool hasFifth = dims.fifth != 1;
  if (params.count < layer.outputCount() || params.count > params.kMaxSlices) return kErrArgument;
  if (!canWorkAlong(dims, params.axis)) return hasFifth ? kErrUnsupported : kErrArgument;
  measureSlices(params, dims[params.axis]);
  const Around counts = around(dims, params.axis);
  params.outer = counts.outer;
  params.inner = counts.inner;
  for (int k = 0; k < layer.outputCount(); ++k) {
    dims[params.axis] = params.sizes[k];
    setShape(layer.output(k), dims, hasFifth);
  }
  return kOk;
}

Result stridedSlice(const Layer& layer) {
  const auto& [axes, begin, end, stride] = layer.params<StridedSliceParams>();
  Dimensions dims = layer.input().dims;
  for (const i32 axis : axes) {
    if (axis >= kAxisCount) return kErrArgument;
    if (axis >= 0) {
      const i64 length = i64{end[axis]} - 1 - begin[axis];
      dims[axis] = clampTo<i32>(quotient(length + stride[axis], stride[axis]));
    }
  }
  layer.output().dims = dims;
  return kOk;
}

Result depth2Space(const Layer& layer) {
  const auto& params = layer.params<Depth2SpaceParams>();
  const Sides in = sidesOf(layer.input());
  const i64 block = params.block;
  if (params.format > 1 || remainderOf(in.c, block * block) != 0) return kErrArgument;
  return setOutput(layer, in.n, quotient(in.c, block * block), in.h * block, in.w * block);
}

Result space2Depth(const Layer& layer) {
  const auto& params = layer.params<Space2DepthParams>();
  const Dimensions in = layer.input().dims;
  const i32 block = params.block;
  if (params.format != 0) return refuse(kErrArgument, "unsupported data_format!");
  layer.output().dims.n = in.n;
  if (!fallsIntoBlocks(in, block)) return refuse(kErrArgument, kNotInBlocks);
  return setOutput(layer, in.n, countOf({in.c, block, block}), quotient(in.h, block),
                   quotient(in.w, block));
}

Result space2Batch(const Layer& layer) {
  const i32 block = layer.params<BatchBlockParams>().block;
  const Dimensions in = layer.input().dims;
  if (!fallsIntoBlocks(in, block)) return refuse(kErrArgument, kNotInBlocks);
  return setOutput(layer, countOf({in.n, block, block}), in.c, quotient(in.h, block),
                   quotient(in.w, block));
}

Result batch2Space(const Layer& layer) {
  const i64 block = layer.params<BatchBlockParams>().block;
  const Sides in = sidesOf(layer.input());
  if (remainderOf(in.n, block * block) != 0) return kErrArgument;
  return setOutput(layer, quotient(in.n, block * block), in.c, in.h * block, in.w * block);
}

}  // namespace lowlux::vynet::rules
