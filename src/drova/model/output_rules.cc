/*
 * Checks, for one layer at a time, that the shape of the output follows from the input and the
 * parameters, and that the layer may run in the place its reader chose. checkLayerOutput() finds
 * the rule by the layer's code and hands it the unit, the framework and a slot for a work shape.
 * Convolution, pooling and deconvolution may fill that slot when they call for a padded or
 * uncropped copy. The first broken rule ends the check, and the code goes back to the planner.
 */
#include "drova/model/output_rules.h"

namespace lowlux::drova {
namespace {

// Passed by value, yet a rule can still write the work shape, as the member refers to the caller's
// variable.
struct Layer {
  const PST_DROVALAYERUNIT& unit;
  i32 framework;
  std::optional<nn::Shape>& workShape;
};

constexpr Result kBroken = DROVA_ERR_PROTO;

Result keepsShape(Layer layer, const char* name) {
  if (layer.unit.in().shape() == layer.unit.out().shape()) return kOk;
  return fail(kBroken, "%s Feature-Map Size Err!\n", name);
}

// A null name gives the code without a message of its own.
Result runsInPlace(Layer layer, const char* name) {
  if (!layer.unit.iOutPlace) return kOk;
  return name ? fail(kBroken, "%s Do Not Support Feature-Map OutPlace Err!\n", name) : kBroken;
}

bool isKnownToActivations(i32 framework) {
  return framework == DROVA_FRAMEWORK_AA || framework == DROVA_FRAMEWORK_BB;
}

// Both sides must grow. An 8 by 8 input padded to 10 by 10 gets a work shape, one padded to 10 by
// 8 gets none.
void planPaddedCopy(Layer layer, Size padded) {
  const PST_DROVAIMG& in = layer.unit.in();
  if (padded.width > in.iImgWth && padded.height > in.iImgHgt) {
    layer.workShape = {in.iImgChnl, padded.height, padded.width};
  }
}

Result dvSetBNOutImg(Layer layer) {
  if (const Result failure = keepsShape(layer, "BN")) return failure;
  if (isKnownToActivations(layer.framework)) return kOk;
  return fail(kBroken, "BN framework not support yet Err!\n");
}

Result dvSetConvOutImg(Layer layer) {
  const auto& param = layer.unit.param<PST_DROVACONVPARAM>();
  const Size in = layer.unit.in().size();
  const PST_DROVAIMG& out = layer.unit.out();
  // A global convolution may differ from the computed size so long as its output is a vector.
  if (param.outputSize(in) != out.size() && !(param.iGlobalConv == 1 && out.isVector())) {
    return fail(kBroken, "CONV Feature-Map Size Err!\n");
  }
  if (!layer.unit.iOutPlace) return fail(kBroken, "Conv Do Not Support Feature-Map InPlace Err!\n");
  planPaddedCopy(layer, param.stConvPad.pads().around(in));
  return kOk;
}

Result dvSetDropOutOutImg(Layer layer) { return keepsShape(layer, "DropOut"); }
// Only in() is compared, so further inputs are not checked here.
Result dvSetEltOutImg(Layer layer) { return keepsShape(layer, "ELT"); }

// The input may have any shape, as only the output is asked to be a vector.
Result dvSetFCOutImg(Layer layer) {
  const PST_DROVAIMG& out = layer.unit.out();
  if (out.isVector()) return kOk;
  return fail(kBroken, "FC Out-Img Dim ERR: C:%d H:%d W:%d", out.iImgChnl, out.iImgHgt,
              out.iImgWth);
}

Result dvSetLrnOutImg(Layer layer) {
  return layer.unit.in().shape() == layer.unit.out().shape() ? kOk : kBroken;
}

Result dvSetPoolOutImg(Layer layer) {
  const auto& param = layer.unit.param<PST_DROVAPOOLPARAM>();
  // A global pooling skips the size rule and gets no work shape.
  if (param.iGlobalPool == 1) return kOk;
  const Size in = layer.unit.in().size();
  const Size out = layer.unit.out().size();
  const nn::Pads pads = param.stPoolPad.pads();
  const Size padded = pads.around(in);
  const std::optional<Size> rule = param.outputSize(padded, out);
  // No size at all means that no rule applies, which is told apart from a size that does not
  // match.
  if (!rule) return DROVA_ERR_INVALID_PARAM;
  if (rule != out) {
    return fail(
        kBroken,
        "POOL Feature-Map Size Err! %d %d %d %d %d %d Pad:%d %d %d %d Knl:%d %d Std: %d %d \n",
        in.height, in.width, out.height, out.width, rule->height, rule->width, pads.top,
        pads.bottom, pads.left, pads.right, param.iKernelWth, param.iKernelHgt, param.iStrideHgt,
        param.iStrideWth);
  }
  // The windows may reach beyond the padded input. If they need 9 by 9 and the padded input is 8
  // by 8, the copy is planned as 9 by 9; if they fit, the padded size is used.
  const Size extent = param.window().extent(out);
  planPaddedCopy(layer, Rect::of(extent).liesIn(padded) ? padded : extent);
  return kOk;
}

Result dvSetReluOutImg(Layer layer) {
  if (const Result failure = keepsShape(layer, "Relu")) return failure;
  if (!isKnownToActivations(layer.framework)) {
    return fail(kBroken, "RELU framework not support yet Err!\n");
  }
  // One framework must run in place, while the other may do either.
  return layer.framework == DROVA_FRAMEWORK_AA ? runsInPlace(layer, "Relu") : kOk;
}

Result dvSetSigmoidOutImg(Layer layer) {
  if (const Result failure = keepsShape(layer, "Sigmoid")) return failure;
  if (!isKnownToActivations(layer.framework)) {
    return fail(kBroken, "Sigmoid framwork not support yet Err!\n");
  }
  return layer.framework == DROVA_FRAMEWORK_AA ? runsInPlace(layer, nullptr) : kOk;
}

Result dvSetSoftOutImg(Layer layer) {
  if (const Result failure = keepsShape(layer, "SOFT")) return failure;
  return runsInPlace(layer, nullptr);
}

Result dvSetScaleOutImg(Layer layer) {
  if (const Result failure = keepsShape(layer, "Scale")) return failure;
  return runsInPlace(layer, "Scale");
}

Result dvSetDeConvOutImg(Layer layer) {
  const auto& param = layer.unit.param<PST_DROVADECONVPARAM>();
  const PST_DROVAIMG& out = layer.unit.out();
  const Size full = param.window().extent(layer.unit.in().size());
  if (full == out.size()) return kOk;
  // A larger full result is accepted only if the term is 1 and the output fits inside it. With a
  // full size of 10 by 10 and an output of 8 by 8, the work shape holds the uncropped 10 by 10.
  if (param.stPad.enPadTerm != 1 || !Rect::of(out.size()).liesIn(full)) {
    return fail(kBroken, "DECONV Feature-Map Size Err!\n");
  }
  layer.workShape = {out.iImgChnl, full.height, full.width};
  return kOk;
}

// What is left of the whole along the axis once the pieces are taken. Concat needs exactly 0,
// while slice also accepts a remainder: a rest of 1 passes there.
i64 restOf(Layer layer, PST_DROVATENSOR pieces, const PST_DROVAIMG& whole) {
  const i32 axis = layer.unit.param<PST_DROVAAXISPARAM>().iAxis;
  return restBeside(pieces, layer.unit.in().iImgDims, axis, whole);
}

Result dvSetConcOutImg(Layer layer) {
  return restOf(layer, layer.unit.pstInpImg, layer.unit.out()) == 0 ? kOk : kBroken;
}

Result dvSetSliceOutImg(Layer layer) {
  return restOf(layer, layer.unit.pstOutImg, layer.unit.in()) >= 0 ? kOk : kBroken;
}

struct Rule {
  LayerCode code;
  Result (*check)(Layer);
  const char* name;
};

// The other types take any shape, and their readers put them out of place.
constexpr Rule kRules[] = {
    {DROVA_LAYER_BN, dvSetBNOutImg, "BN"},
    {DROVA_LAYER_CONV, dvSetConvOutImg, "Conv"},
    {DROVA_LAYER_DROPOUT, dvSetDropOutOutImg, "DropOut"},
    {DROVA_LAYER_ELTWISE, dvSetEltOutImg, "Elt"},
    {DROVA_LAYER_FC, dvSetFCOutImg, "FC"},
    {DROVA_LAYER_LRN, dvSetLrnOutImg, "Lrn"},
    {DROVA_LAYER_POOLING, dvSetPoolOutImg, "Pool"},
    {DROVA_LAYER_RELU, dvSetReluOutImg, "Relu"},
    {DROVA_LAYER_SOFTMAX, dvSetSoftOutImg, "Soft"},
    {DROVA_LAYER_DECONV, dvSetDeConvOutImg, "DeConv"},
    {DROVA_LAYER_CONCAT, dvSetConcOutImg, "Conc"},
    {DROVA_LAYER_SCALE, dvSetScaleOutImg, "Scale"},
    {DROVA_LAYER_SIGMOID, dvSetSigmoidOutImg, "Sigmoid"},
    {DROVA_LAYER_SLICE, dvSetSliceOutImg, "Slice"},
};

}  // namespace

Result checkLayerOutput(const PST_DROVALAYERUNIT& unit, i32 iFramework,
                        std::optional<nn::Shape>& workShape) {
  const Rule* rule = rowFor(kRules, unit.iLayerCode);
  // A type without a row passes. The row's name below is used only after a failure, which needs a
  // row, so the null pointer is never followed.
  const Result result = rule ? rule->check({unit, iFramework, workShape}) : kOk;
  return result == kOk ? kOk : fail(result, "dvSet%sOutImg Err: %x \n", rule->name, result);
}

}  // namespace lowlux::drova
