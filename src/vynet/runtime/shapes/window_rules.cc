/*
 * Computes the output shapes of convolutions, deconvolutions and poolings by describing the
 * window's movement along one axis as a Slide. A rule builds its slides from the layer's
 * parameters, lets applyPadType settle the pads where the op asks for it, and then turns input
 * lengths into output lengths. The pads live in the op, so settling them changes what later
 * readers of the parameters see. mf_Vyn_Pooling_GetPads is such a reader, and relies on the shape
 * and kernel that the pooling rule has stored.
 */
#include <algorithm>
#include <span>

#include "vynet/runtime/shapes/shape_rules.h"

namespace lowlux::vynet {
namespace rules {
namespace {

constexpr char kBadPadType[] = "Invalid pad type!";

// How a window moves along one axis. The pads are those in the op.
struct Slide {
  Axis axis;
  i64 reach;
  i64 stride;
  // References, so that applyPadType can write the op's pads through a const Slide. The parameters
  // must outlive the slide.
  i32& before;
  i32& after;

  i64 positionsOn(i64 length) const {
    // Length 8, reach 3, stride 2 and no pads give 5 / 2 + 1 = 3, with the last element left over;
    // positionsOver adds stride - 1 to the length and gets 6 / 2 + 1 = 4.
    return quotient(before + length + after - reach, stride) + 1;
  }
  // With a last window that may stick out.
  i64 positionsOver(i64 length) const { return positionsOn(length + stride - 1); }
  // What so many positions cover, without the pads.
  i64 extentOf(i64 positions) const { return (positions - 1) * stride + reach - before - after; }
};

using Slides = std::span<const Slide>;

// A kernel of 3 with dilation 2 touches elements 0, 2 and 4, so it reaches over 5.
constexpr i64 reachOf(i64 kernel, i32 dilation) { return (kernel - 1) * dilation + 1; }

// Height comes first, and deconvolution unpacks the pair in that order. The pads must be the op's
// own, not a copy.
std::array<Slide, 2> slidesOf(HeightWidth kernel, HeightWidth dilation, HeightWidth stride,
                              nn::Pads& pads) {
  return {{{kAxisH, reachOf(kernel.height, dilation.height), stride.height, pads.top, pads.bottom},
           {kAxisW, reachOf(kernel.width, dilation.width), stride.width, pads.left, pads.right}}};
}

std::array<Slide, 2> slidesOf(FilterParams& filter) {
  return slidesOf(filter.kernel, filter.dilation, filter.stride, filter.pads);
}

// False for an unknown type.
bool applyPadType(PadType type, const Dimensions& in, Slides slides) {
  if (type != kPadSame && type != kPadValid) return type == kPadStored || type == kPadExplicit;
  for (const Slide& slide : slides) {
    const i64 rest = remainderOf(in[slide.axis], slide.stride);
    // kPadSame aims at length / stride positions, rounded up. Length 8, reach 3 and stride 2 leave
    // no rest, so 3 - 2 = 1 is missing: 0 goes before and 1 after, and positionsOn gives 6 / 2 + 1
    // = 4.
    const i64 missing = slide.reach - (rest != 0 ? rest : slide.stride);
    const i64 total = type == kPadSame ? std::max<i64>(missing, 0) : 0;
    slide.before = clampTo<i32>(total / 2);
    slide.after = clampTo<i32>(total - total / 2);
  }
  return true;
}

Result convolve(const Layer& layer, PadType padType, i32 outputs, Slides slides) {
  const Dimensions in = layer.input().dims;
  if (!applyPadType(padType, in, slides)) return refuse(kErrArgument, kBadPadType);
  // H and W are placeholders that the loop replaces. A 3D convolution also sets the fifth
  // dimension there, which setOutput leaves alone.
  setOutput(layer, in.n, outputs, in.h, in.w);
  for (const Slide& slide : slides) {
    layer.output().dims[slide.axis] = clampTo<i32>(slide.positionsOn(in[slide.axis]));
  }
  return kOk;
}

template <typename Params>
Result pool(const Layer& layer, const Params& params, Slides slides) {
  const Dimensions in = layer.input().dims;
  const bool startsInside = params.sizeRule == kPoolStartsInside;
  const bool padsAsStored =
      params.sizeRule >= kPoolStoredFirst && params.sizeRule <= kPoolStoredLast;
  // The pad type is consulted last: the other two size rules keep the pads as they stand, and an
  // unknown type is no error for them.
  if (!startsInside && !padsAsStored && !applyPadType(params.padType, in, slides)) {
    return refuse(kErrArgument, "Pooling: Invalid pad type!");
  }
  const bool roundsUp = startsInside || (padsAsStored && params.roundUp);
  const bool isPadded =
      std::ranges::any_of(slides, [](const Slide& s) { return s.before || s.after; });
  sameFour(layer);
  for (const Slide& slide : slides) {
    const i64 length = in[slide.axis];
    i64 positions = roundsUp ? slide.positionsOver(length) : slide.positionsOn(length);
    // Rounding up can add a window that begins in the trailing pad; it is dropped. Length 5, reach
    // 2, stride 2 and pads of 1 give 4 positions, but the last starts at 6, not below 1 + 5, so 3
    // remain.
    if (startsInside && isPadded && (positions - 1) * slide.stride >= slide.before + length) {
      --positions;
    }
    layer.output().dims[slide.axis] = clampTo<i32>(positions);
  }
  if (layer.outputCount() > 1) layer.output(1).dims = layer.output().dims;
  return kOk;
}

}  // namespace

Result convolution(const Layer& layer) {
  FilterParams& filter = layer.params<ConvolutionParams>().filter;
  return convolve(layer, filter.padType, filter.outputs, slidesOf(filter));
}

Result convolution3D(const Layer& layer) {
  auto& p = layer.params<Convolution3DParams>();
  const Slide slides[] = {
      {kAxisH, reachOf(p.kernel.height, p.dilation.height), p.stride.height, p.top, p.bottom},
      {kAxisW, reachOf(p.kernel.width, p.dilation.width), p.stride.width, p.left, p.right},
      {kAxisFifth, reachOf(p.kernel.depth, p.dilation.depth), p.stride.depth, p.front, p.back}};
  return convolve(layer, p.padType, p.outputs, slides);
}

Result deconvolution(const Layer& layer) {
  auto& params = layer.params<DeconvolutionParams>();
  FilterParams& filter = params.filter;
  const Dimensions in = layer.input().dims;
  const auto slides = slidesOf(filter);
  if (!applyPadType(filter.padType, in, slides)) return refuse(kErrArgument, kBadPadType);
  // The convolution's sum run backwards: input 4, reach 4, stride 2 and pads of 1 give 3 * 2 + 4 -
  // 2 = 8. The slides refer to the op's pads, so extentOf sees what applyPadType has just written.
  const auto& [rows, columns] = slides;
  const auto& [extra, more] = params.extraSize;
  return setOutput(layer, in.n, filter.outputs, rows.extentOf(in.h) + extra.height + more.height,
                   columns.extentOf(in.w) + extra.width + more.width);
}

Result pooling(const Layer& layer) {
  auto& params = layer.params<VynPoolingParams>();
  // Stored in the op before slidesOf reads it, and renewed whenever the rule runs, so the kernel
  // follows the input's shape.
  if (params.global) params.kernel = {layer.input().dims.h, layer.input().dims.w};
  return pool(layer, params, slidesOf(params.kernel, {1, 1}, params.stride, params.pads));
}

Result pooling3D(const Layer& layer) {
  auto& p = layer.params<Pooling3DParams>();
  const Dimensions in = layer.input().dims;
  if (p.global) p.kernel = {in.fifth, in.h, in.w};
  const Slide slides[] = {{kAxisH, p.kernel.height, p.stride.height, p.pads.top, p.pads.bottom},
                          {kAxisW, p.kernel.width, p.stride.width, p.pads.left, p.pads.right},
                          {kAxisFifth, p.kernel.depth, p.stride.depth, p.front, p.back}};
  return pool(layer, p, slides);
}

}  // namespace rules

PoolingPads mf_Vyn_Pooling_GetPads(const Layer& layer) {
  const auto& params = layer.params<VynPoolingParams>();
  if (params.sizeRule == kPoolByPadType ||
      (params.sizeRule != kPoolStartsInside && params.excludePads)) {
    return {params.pads, {}};
  }
  const nn::Window window = {params.kernel.size(), params.stride.size()};
  const Size covered = window.extent(shapeOf(layer.output()).size());
  const auto [width, height] = shapeOf(layer.input()).size();
  // Right and bottom are measured from what the output's windows cover, so the pooling rule must
  // have run. If 3 windows cover 6 columns of an input 5 wide with no left pad, the right pad
  // becomes 1.
  nn::Pads reached = params.pads;
  reached.right = clampTo<i32>(i64{covered.width} - width - reached.left);
  reached.bottom = clampTo<i32>(i64{covered.height} - height - reached.top);
  return {reached, params.pads};
}

}  // namespace lowlux::vynet
