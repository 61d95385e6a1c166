#include "vynet/runtime/shapes/shape_rules.h"

#include <algorithm>

#include "nn/boxes.h"

namespace lowlux::vynet::rules {
namespace {

i32 divided(i32 length, float divisor) { return truncateTo<i32>(length / divisor); }

// A second input stands for a region: its N, C, H and W go into the first four words.
void storeSecondInput(const Layer& layer) {
  for (int axis = kAxisN; axis <= kAxisW; ++axis) wordsOf(layer)[axis] = layer.input(1).dims[axis];
}

// The width stands in that word and the height in the next. With a region the output is square.
Result cropResizeTo(const Layer& layer, i32 channels, int widthWord) {
  const bool hasRegion = layer.inputCount() == 2;
  if (hasRegion) storeSecondInput(layer);
  const i32 height = wordsOf(layer)[widthWord + 1];
  const i32 width = hasRegion ? height : wordsOf(layer)[widthWord];
  return setOutput(layer, layer.input().dims.n, channels, height, width);
}

// The pad before an axis stands in that word, the pad after it in the next.
i32 padded(const Layer& layer, Axis axis, int word) {
  const i32* pads = wordsOf(layer) + word;
  return clampTo<i32>(i64{pads[0]} + layer.input().dims[axis] + pads[1]);
}

}  // namespace

Result stored(const Layer&) { return kOk; }

Result sameFour(const Layer& layer) {
  return setOutputSize(layer, layer.input().dims.h, layer.input().dims.w);
}

Result sameFive(const Layer& layer) {
  layer.output().dims = layer.input().dims;
  return kOk;
}

Result fromUser(const Layer& layer) {
  layer.output().dims = layer.params<UserBuffer>().dims;
  return kOk;
}

Result toUser(const Layer& layer) {
  layer.params<UserBuffer>().dims = layer.input().dims;
  return kOk;
}

Result eltwise(const Layer& layer) {
  Dimensions largest = {0, 0, 0, 0, 0};
  for (int i = 0; i < layer.inputCount(); ++i) {
    for (int axis = 0; axis < kAxisCount; ++axis) {
      largest[axis] = std::max(largest[axis], layer.input(i).dims[axis]);
    }
  }
  if (layer.input().dims.n != largest.n) {
    return refuse(kErrShape, "input batch size must be same size.");
  }
  layer.output().dims = largest;
  return kOk;
}

Result axpy(const Layer& layer) {
  const Dimensions a = layer.input(0).dims, x = layer.input(1).dims;
  return setOutputSize(layer, std::max(a.h, x.h), std::max(a.w, x.w));
}

Result matMul(const Layer& layer) {
  const Dimensions a = layer.input(0).dims, b = layer.input(1).dims;
  if (a.n != b.n || a.c != b.c || a.w != b.h) return kErrArgument;
  return setOutputSize(layer, a.h, b.w);
}

Result innerProduct(const Layer& layer) {
  const auto& params = layer.params<InnerProductParams>();
  return setOutput(layer, layer.input().dims.n, params.channels, params.height, params.width);
}

Result reduction(const Layer& layer) {
  const auto& params = layer.params<ReductionParams>();
  Dimensions dims = layer.input().dims;
  if (params.overChannels()) {
    dims.c = 1;
  } else if (params.overPlanes()) {
    dims.h = dims.w = 1;
  } else {
    return refuse(kErrArgument, "Unsupport attribute of axis in ReductionOp.");
  }
  layer.output().dims = dims;
  return kOk;
}

Result constExpand(const Layer& layer) {
  const auto& params = layer.params<ConstExpandParams>();
  if (params.axis != kAxisC) return refuse(kErrUnsupported, "Unsupported axis in ConstExpand.");
  layer.output().dims = layer.input().dims;
  layer.output().dims.c = clampTo<i32>(i64{params.added} + layer.input().dims.c);
  return kOk;
}

Result upSample(const Layer& layer) {
  const i64 factor = layer.params<UpSampleParams>().factor;
  return setOutputSize(layer, layer.input().dims.h * factor, layer.input().dims.w * factor);
}

Result upSample3D(const Layer& layer) {
  struct Factors {
    i32 fifth, width, height;
  };
  const auto& factors = layer.params<Factors>();
  const Sides in = sidesOf(layer.input());
  layer.output().dims.fifth = clampTo<i32>(in.fifth * factors.fifth);
  return setOutputSize(layer, in.h * factors.height, in.w * factors.width);
}

Result resizeBilinear(const Layer& layer) {
  const auto& params = layer.params<ResizeBilinearParams>();
  const Dimensions in = layer.input().dims;
  if (params.size.size() != Size{}) {
    return setOutputSize(layer, params.size.height, params.size.width);
  }
  return setOutputSize(layer, divided(in.h, params.heightDivisor),
                       divided(in.w, params.widthDivisor));
}

Result resizeNearest(const Layer& layer) {
  auto& params = layer.params<ResizeNearestParams>();
  const Dimensions in = layer.input().dims;
  HeightWidth size = params.size;
  if (size.size() == Size{}) {
    // Where the ratios give the size they stay: rewritten, they would give another one next time.
    if (params.divisors.height == 0 && params.divisors.width == 0) {
      return setOutputSize(layer, divided(in.h, params.ratios.height),
                           divided(in.w, params.ratios.width));
    }
    size = {divided(in.h, params.divisors.height), divided(in.w, params.divisors.width)};
  }
  if (params.mode == kNearestTruncate || params.mode == kNearestAlignCorners) {
    const auto ratio = [less = params.mode == kNearestAlignCorners ? 1 : 0](i64 from, i64 to) {
      return to == less ? 0.0f : static_cast<float>(from - less) / (to - less);
    };
    params.ratios = {ratio(in.h, size.height), ratio(in.w, size.width)};
  }
  return setOutputSize(layer, size.height, size.width);
}

Result crop(const Layer& layer) {
  if (layer.inputCount() == 2) storeSecondInput(layer);
  return sizeInWords<offsetof(CropParams, size) / sizeof(i32)>(layer);
}

Result cropResize(const Layer& layer) { return cropResizeTo(layer, layer.input().dims.c, 5); }
Result cropResizeToThree(const Layer& layer) { return cropResizeTo(layer, 3, 6); }

Result nv21ToRgb(const Layer& layer) {
  const Sides in = sidesOf(layer.input());
  // A single channel has the chroma rows below the luma rows.
  return setOutput(layer, in.n, 3, in.c == 1 ? 2 * in.h / 3 : in.h, in.w);
}

Result widthHalf(const Layer& layer) {
  const Dimensions in = layer.input().dims;
  return setOutput(layer, in.n, 3, in.h, in.w >> 1);
}

Result widthDouble(const Layer& layer) {
  const Sides in = sidesOf(layer.input());
  return setOutput(layer, in.n, 1, in.h, 2 * in.w);
}

Result paramWidth(const Layer& layer) {
  return setOutputSize(layer, layer.input().dims.h, wordsOf(layer)[1]);
}

Result padFour(const Layer& layer) {
  return setOutput(layer, padded(layer, kAxisN, 2), padded(layer, kAxisC, 4),
                   padded(layer, kAxisH, 6), padded(layer, kAxisW, 8));
}

Result padFive(const Layer& layer) {
  layer.output().dims = {padded(layer, kAxisN, 1), padded(layer, kAxisC, 7),
                         padded(layer, kAxisH, 3), padded(layer, kAxisW, 5),
                         padded(layer, kAxisFifth, 10)};
  return kOk;
}

Result tile(const Layer& layer) {
  struct Tiling {
    Dimensions shape, factors;  // the fifth of both is not used
    i32 fifth;
  };
  const auto& [shape, factors, fifth] = layer.params<Tiling>();
  if (factors.n == 0 && factors.c == 0 && factors.h == 0 && factors.w == 0) {
    layer.output().dims = {shape.n, shape.c, shape.h, shape.w, fifth != 0 ? fifth : 1};
    return kOk;
  }
  const Sides in = sidesOf(layer.input());
  return setOutput(layer, in.n * factors.n, in.c * factors.c, in.h * factors.h, in.w * factors.w);
}

Result unpool(const Layer& layer) {
  struct Unpooling {
    HeightWidth factor, cut, size;
  };
  auto& [factor, cut, size] = layer.params<Unpooling>();
  const Sides in = sidesOf(layer.input());
  if (size.height < 1 || size.width < 1) {
    size = {clampTo<i32>(factor.height * in.h - cut.height),
            clampTo<i32>(factor.width * in.w - cut.width)};
  }
  return setOutputSize(layer, size.height, size.width);
}

Result sizeOfThirdInput(const Layer& layer) {
  struct Division {
    i32 hasExtraChannel, batch;
    Reserved<3> reserved;
    i32 values;
  };
  const auto& params = layer.params<Division>();
  const Sides third = sidesOf(layer.input(2));
  const i64 channels = quotient(params.values, third.c + (params.hasExtraChannel != 0));
  return setOutput(layer, params.batch, channels, third.h, third.w);
}

Result priorBox(const Layer& layer) {
  const Dimensions in = layer.input().dims;
  const i64 boxes = countOf({in.h, in.w, layer.params<PriorBoxParams>().boxesPerCell});
  setOutput(layer, 1, 2, nn::kValuesPerBox * boxes, 1);
  return boxes < 1 ? refuse(kErrArgument, "dimsize must be positive.") : kOk;
}

Result detectionOutput(const Layer& layer) {
  const i32 rows = std::max(layer.params<DetectionOutputParams>().keepTopK, 0);
  return setOutput(layer, 1, 1, rows, DetectionOutputParams::kValuesPerRow);
}

}  // namespace lowlux::vynet::rules
