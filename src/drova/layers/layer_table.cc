// The entries: each hands a layer's images and parameters to the kernel that suits them.
#include "drova/layers/layer_unit.h"

namespace lowlux::drova {
namespace {

using Unit = PST_DROVALAYERUNIT;

// For a kernel of one input, its parameters and one output.
template <typename Param>
Result call(Result (*kernel)(const PST_DROVAIMG&, const Param&, const PST_DROVAIMG&, Execution),
            const Unit& unit, Execution how) {
  // Param is deduced from the kernel's signature, so the unit's parameters are read as the very
  // type that the kernel takes.
  return logged(kernel(unit.in(), unit.param<Param>(), unit.out(), how));
}

Result dvRunBN(const Unit& unit, Execution how) { return call(dvBatchNorm, unit, how); }
Result dvRunDeconv(const Unit& unit, Execution how) { return call(dvDeconv, unit, how); }
Result dvRunFC(const Unit& unit, Execution how) { return call(dvFC, unit, how); }
Result dvRunLrn(const Unit& unit, Execution how) { return call(dvLrn, unit, how); }
Result dvRunNormalize(const Unit& unit, Execution how) { return call(dvNormalize, unit, how); }
Result dvRunScale(const Unit& unit, Execution how) { return call(dvScale, unit, how); }
Result dvRunUpSample(const Unit& unit, Execution how) { return call(dvUpSample, unit, how); }

Result dvRunResizeBilinear(const Unit& unit, Execution how) {
  return call(dvResizeBilinear, unit, how);
}

Result dvRunRelu(const Unit& unit, Execution how) {
  // Both kernels have the same signature, so the choice is made before `call` deduces anything.
  // The input's shape decides, not the output's.
  return call(unit.in().isVector() ? dvReluVec : dvReluImg, unit, how);
}

// A vector too runs as a map, of one row.
Result dvRunSigmoid(const Unit& unit, Execution how) {
  return logged(dvSigmoidImg(unit.in(), unit.out(), how));
}

Result dvRunSoftmax(const Unit& unit, Execution how) {
  return logged(
      dvSoftmax(unit.in(), unit.param<PST_DROVASOFTMAXPARAM>().iAxisCode, unit.out(), how));
}

Result dvRunInpImg(const Unit& unit, Execution how) {
  // There is no unit.in() here: the picture comes with the parameters, whose image must be set
  // before each pass.
  const Result result = dvInpImg(unit.param<PST_DROVAINPIMGPARAM>(), unit.out(), how);
  return how.portable() ? result : logged(result, " %x \n");
}

Result dvRunConv(const Unit& unit, Execution how) {
  const auto& param = unit.param<PST_DROVACONVPARAM>();
  // Only the value 1 selects the global kernel. That one gets no Execution, so it runs alike in
  // both variants and is not told of any split.
  return logged(param.iGlobalConv == 1 ? dvConvGlobal(unit.in(), param, unit.out())
                                       : dvConvGroups(unit.in(), param, unit.out(), how),
                " %x \n");
}

Result dvRunPooling(const Unit& unit, Execution how) {
  const auto& param = unit.param<PST_DROVAPOOLPARAM>();
  // Any value but 1 means pooling by windows, with all the parameters. The global kernels get just
  // the method, as they need no window.
  if (param.iGlobalPool != 1) return call(dvPooling, unit, how);
  // Here the output's shape decides, unlike in dvRunRelu.
  const auto kernel = unit.out().isVector() ? dvGolbalPoolingVec : dvGolbalPoolingImg;
  return logged(kernel(unit.in(), param.enPoolMethod, unit.out(), how),
                how.portable() ? "%x \n" : "[ERROR] dvGolbalPoolingVec_neon");
}

Result dvRunDropOut(const Unit& unit, Execution how) {
  const float factor = unit.param<PST_DROVADROPOUTPARAM>().fDropScale;
  // The result for a vector is logged here, the one for a map is passed on as it is. The vector
  // kernel is the same for both variants.
  return unit.in().isVector() ? logged(dvDropOutVec(unit.in(), factor, unit.out()))
                              : dvDropOut(unit.in(), factor, unit.out(), how);
}

Result dvRunEltwise(const Unit& unit, Execution how) {
  // The full lists go in, since the number of inputs depends on the operation; dvEltwise checks
  // both counts.
  return logged(dvEltwise(unit.pstInpImg, unit.param<PST_DROVAELTPARAM>(), unit.pstOutImg, how));
}

Result dvRunConcat(const Unit& unit, Execution) {
  const i32 axis = unit.param<PST_DROVAAXISPARAM>().iAxis;
  // The first input's dimensions go along with the axis, and stand for those of all the inputs.
  return logged(dvConcat(unit.pstInpImg, unit.in().iImgDims, axis, unit.out()));
}

Result dvRunSlice(const Unit& unit, Execution) {
  const i32 axis = unit.param<PST_DROVAAXISPARAM>().iAxis;
  // The reverse of dvRunConcat: one input, and the whole list of outputs.
  return logged(dvSlice(unit.in(), unit.in().iImgDims, axis, unit.pstOutImg));
}

Result dvRunFlatten(const Unit& unit, Execution) {
  // The binding takes the members by position and needs exactly two, so a change to the struct
  // must be matched here.
  const auto [axis, endAxis] = unit.param<PST_DROVAAXISPARAM>();
  return logged(dvFlatten(unit.in(), axis, endAxis, unit.out()));
}

Result dvRunReshape(const Unit& unit, Execution) { return dvReshape(unit.in(), unit.out()); }

Result dvRunPermute(const Unit& unit, Execution) {
  return logged(dvPermute(unit.in(), unit.param<PST_DROVAPERMUTEPARAM>().iPermOrder, unit.out()));
}

Result dvRunShuffleChannel(const Unit& unit, Execution) {
  return logged(
      dvShuffleChannel(unit.in(), unit.param<PST_DROVASHUFFLEPARAM>().iGroup, unit.out()));
}

Result dvRunUnpooling(const Unit& unit, Execution how) {
  // Bound by position, height before width. The scales are only checked; where the values go
  // follows from the pooling window alone.
  const auto& [pooling, scaleH, scaleW] = unit.param<PST_DROVAUNPOOLPARAM>();
  if (scaleH == 0 || scaleW == 0) return fail(DROVA_ERR_FAIL, "[ERROR] The Scale of Unpooling!\n");
  if (scaleH != scaleW) {
    return fail(DROVA_ERR_FAIL, "[ERROR] The Scale of height is not equal to the width in %s.\n",
                how.portable() ? "upsample" : "unpooling");
  }
  // Input 0 holds the pooled values and input 1 the map that was pooled. Whatever code
  // dvUnpooling_c refuses with, the caller gets DROVA_ERR_FAIL.
  const bool done = dvUnpooling_c(unit.in(0), unit.in(1), pooling, unit.out()) == kOk;
  return done ? kOk : fail(DROVA_ERR_FAIL, "[ERROR] dvUnpooling_c!\n");
}

Result dvRunPriorBox(const Unit& unit, Execution) {
  return logged(
      dvPriorBox(unit.in(0), unit.in(1), unit.param<PST_DROVAPRIORBOXPARAM>(), unit.out()));
}

Result dvRunDetectionOutput(const Unit& unit, Execution) {
  // The order of the inputs is fixed: offsets, scores, then the priors.
  return dvDetectionOutput(unit.in(0), unit.in(1), unit.in(2),
                           unit.param<PST_DROVADETECTIONPARAM>(), unit.out());
}

Result dvRunProposal(const Unit& unit, Execution) {
  // dvProposal sets the shape of its output to the number of proposals. The change stays in this
  // local copy, while the values go to the net's buffer.
  PST_DROVAIMG out = unit.out();  // the net keeps the shape that it was planned with
  return logged(
      dvProposal(unit.in(0), unit.in(1), unit.in(2), unit.param<PST_DROVAPROPOSALPARAM>(), out));
}

Result dvRunRoiPool(const Unit& unit, Execution) {
  return logged(dvRoiPool(unit.in(0), unit.in(1), unit.param<PST_DROVAROIPOOLPARAM>(), unit.out()));
}

// withoutMemory is what `enter` returns when the kernel runs out of memory; rows that name none
// get DROVA_ERR_MALLOC.
struct LayerKernel {
  LayerCode code;
  Result (*run)(const Unit&, Execution);
  Result withoutMemory = DROVA_ERR_MALLOC;
};

// Rows are found by their code, so their order is free. A new layer needs its row here, or its
// entry stays empty.
constexpr LayerKernel kKernels[] = {
    {DROVA_LAYER_BN, dvRunBN},
    {DROVA_LAYER_CONV, dvRunConv, kErrConvMemory},
    {DROVA_LAYER_DROPOUT, dvRunDropOut},
    {DROVA_LAYER_ELTWISE, dvRunEltwise, kErrPadNull},
    {DROVA_LAYER_FC, dvRunFC},
    {DROVA_LAYER_LRN, dvRunLrn, DROVA_ERR_LRN_MALLOC},
    {DROVA_LAYER_POOLING, dvRunPooling, kErrPadNull},
    {DROVA_LAYER_RELU, dvRunRelu},
    {DROVA_LAYER_SOFTMAX, dvRunSoftmax, DROVA_ERR_SOFTMAX_ARG},
    {DROVA_LAYER_DECONV, dvRunDeconv, DROVA_ERR_DECONV_MALLOC},
    {DROVA_LAYER_INPIMG, dvRunInpImg},
    {DROVA_LAYER_CONCAT, dvRunConcat},
    {DROVA_LAYER_SCALE, dvRunScale},
    {DROVA_LAYER_ROIPOOL, dvRunRoiPool},
    {DROVA_LAYER_SIGMOID, dvRunSigmoid},
    {DROVA_LAYER_UPSAMPLE, dvRunUpSample},
    {DROVA_LAYER_SLICE, dvRunSlice},
    {DROVA_LAYER_NORMALIZE, dvRunNormalize},
    {DROVA_LAYER_FLATTEN, dvRunFlatten},
    {DROVA_LAYER_DETECTIONOUTPUT, dvRunDetectionOutput, kErrDetectionOutput},
    {DROVA_LAYER_RESHAPE, dvRunReshape},
    {DROVA_LAYER_PRIORBOX, dvRunPriorBox},
    {DROVA_LAYER_SHUFFLECHANNEL, dvRunShuffleChannel},
    {DROVA_LAYER_UNPOOLING, dvRunUnpooling},
    {DROVA_LAYER_PERMUTE, dvRunPermute},
    {DROVA_LAYER_RESIZEBILINEAR, dvRunResizeBilinear},
    {DROVA_LAYER_PROPOSAL, dvRunProposal, kErrProposalNull},
};

template <Variant kVariant>
Result enter(const Unit& unit, i32 iTaskMode, PST_DROVAPARALLEL* pstParallel) {
  // The row is used without a test, because just the codes in kKernels get this entry. The unit
  // must therefore carry the code of the entry it is called through.
  const LayerKernel& kernel = *rowFor(kKernels, unit.iLayerCode);
  // Kernels allocate scratch buffers and vectors as they go. Running out of memory becomes a
  // result here; other exceptions pass through.
  try {
    return kernel.run(unit, {kVariant, iTaskMode, pstParallel});
  } catch (const std::bad_alloc&) {
    return logged(kernel.withoutMemory);
  }
}

template <Variant kVariant>
constexpr LayerEntries entriesOf() {
  LayerEntries entries = {};
  for (const LayerKernel& kernel : kKernels) {
    // Each filled place holds the same function, which finds its layer again by iLayerCode. Places
    // count from DROVA_LAYER_BN, and as the table is built at compile time, a code outside it does
    // not compile.
    entries[kernel.code - DROVA_LAYER_BN] = enter<kVariant>;
  }
  return entries;
}

}  // namespace

// The _neon entries come first and the _c entries second; code that indexes the table relies on
// this order.
constexpr std::array<LayerEntries, 2> dvLayerKernelTable = {entriesOf<Variant::kNeon>(),
                                                            entriesOf<Variant::kC>()};

}  // namespace lowlux::drova
