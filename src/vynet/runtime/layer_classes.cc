/*
 * Describes each layer class as one row of a constant table and answers questions from it. A row
 * is found by class id or by op type; it gives the size of the record, the function that writes
 * its starting parameters, the shape rule and the numbers of tensors that this rule accepts.
 * inferShape compares the op's tensors with those numbers and only then hands a Layer view to the
 * rule. All rows share one destructor, which releases what the common VynOp part refers to. The
 * table never changes, so the state lives in the net and its ops.
 */
#include "vynet/runtime/layer_classes.h"

#include <algorithm>
#include <cstring>

#include "base/log.h"
#include "base/table.h"
#include "vynet/runtime/shapes/shape_rules.h"

namespace lowlux::vynet {
namespace {

using namespace rules;
using enum OpType;
using Counts = VynOpClass::Counts;
using Mismatch = VynOpClass::Mismatch;

constexpr u32 kBaseOpId = 1;

// Copies the default-initialised Params to the bytes right behind the VynOp, where paramsOf looks
// for them. The VynOp itself is left alone. The size in the class's row counts both parts, so it
// must be at least 32 + sizeof(Params): a row of 72 bytes leaves 40 for the parameters.
template <typename Params>
void from(VynNet*, void* op) {
  static constexpr Params kDefaults = {};
  std::memcpy(static_cast<void*>(static_cast<VynOp*>(op) + 1), &kDefaults, sizeof(Params));
}

// For layers without a record of their own: their first words.
template <u32... kWords>
void words(VynNet*, void* op) {
  // Only the listed words are written, from the first byte behind the VynOp. Nine words, as for
  // kParamShape, fill bytes 32 to 67 of its 100, and the rest is not touched here.
  paramsOf<std::array<u32, sizeof...(kWords)>>(*static_cast<VynOp*>(op)) = {kWords...};
}

// A null slot: such a class has no function of its own to write starting parameters.
constexpr VynClass::Slot zeros = nullptr;
// The words are passed as u32 template arguments, so a float among them has to be given by its bit
// pattern, here 0x3F800000.
constexpr u32 kOneAsFloat = std::bit_cast<u32>(1.0f);

// As the largest int it needs no special case: the comparison with an upper limit in inferShape
// simply holds for it.
constexpr int kAny = VynOpClass::kAny;
// The order is least inputs, most inputs, least outputs, most outputs.
constexpr Counts kOneToOne = {1, 1, 1, 1};
constexpr Counts kOneToSome = {1, 1, 1, kAny};
constexpr Counts kSomeToOne = {1, kAny, 1, 1};
constexpr Counts kSomeToSome = {1, kAny, 1, kAny};
constexpr Counts kUpToTwoToOne = {1, 2, 1, 1};
constexpr Counts kTwoToOne = {2, 2, 1, 1};
// Even an op without tensors passes. The rows that use the rule `stored` have these counts.
constexpr Counts kWhatever = {0, kAny, 0, kAny};

// A result without a message, so inferShape fails without printing. A row that names no Mismatch
// at all gets kOk: its rule is skipped, yet inferShape reports success.
constexpr Mismatch kBadArgument = {kErrArgument};
constexpr Mismatch kBadShape = {kErrShape};

// Builds a row. A new class that leaves out the last two arguments accepts exactly one input and
// one output, and treats other numbers as kOk.
constexpr VynOpClass layer(u32 id, OpType type, u32 size, VynClass::Slot defaults,
                           Result (*rule)(const Layer&), Counts counts = kOneToOne,
                           Mismatch mismatch = {}) {
  return {{ClassKind::kOp, id, size, defaults, mf_Vyn_Op_Destruct}, type, rule, counts, mismatch};
}

// Class id, op type, bytes, defaults, shape rule, tensors, and what a wrong number of them gives.
constexpr VynOpClass kLayerClasses[] = {
    layer(kBaseOpId, kNone, 32, mf_Vyn_Op_Construct, stored, kWhatever),
    layer(2, kConvolution, 172, from<ConvolutionParams>, convolution, kUpToTwoToOne, kBadArgument),
    layer(3, kInnerProduct, 96, from<InnerProductParams>, innerProduct),
    layer(4, kPooling, 120, from<VynPoolingParams>, pooling, kOneToSome),
    layer(5, kReLU, 76, zeros, sameFive, kOneToOne,
          {kErrShape, "Wrong input or output shape in ReLU op."}),
    layer(6, kSoftmax, 592, from<SoftmaxParams>, softmax),
    layer(7, kInput, 104, from<InputParams>, fromUser, {0, kAny, 1, kAny}),
    layer(8, kOutput, 88, from<UserBuffer>, toUser, {1, kAny, 0, kAny}),
    layer(29, kPermute, 124, from<PermuteParams>, permute),
    layer(30, kFlatten, 69, zeros, flatten),
    layer(31, kConcat, 116, from<ConcatParams>, concat, kSomeToOne),
    layer(34, kStoredShape, 68, zeros, stored, kWhatever),
    layer(37, kReshape, 84, from<ReshapeParams>, reshape),
    layer(38, kSigmoid, 320, zeros, sameFive),
    layer(41, OpType{13}, 64, zeros, sameFive, kOneToOne, kBadArgument),
    layer(43, kCopy, 68, zeros, sameFour, kOneToOne, kBadArgument),
    layer(46, kEltwise, 116, from<EltwiseParams>, eltwise, kSomeToOne),
    layer(49, kPReLU, 72, zeros, sameFour),
    layer(52, kSlice, 160, zeros, slice, kOneToSome),
    layer(55, kUpSample, 72, from<UpSampleParams>, upSample),
    layer(58, kChannelShuffle, 76, from<ChannelShuffleParams>, sameFour),
    layer(61, kDeconvolution, 171, from<DeconvolutionParams>, deconvolution),
    layer(63, kPriorBox, 488, from<PriorBoxParams>, priorBox, kTwoToOne, kBadShape),
    layer(117, kResizeBilinear, 81, zeros, resizeBilinear, kOneToOne, kBadArgument),
    layer(121, OpType{24}, 68, zeros, sameFour),
    layer(122, kScale, 80, zeros, sameFive),
    layer(136, OpType{26}, 104, zeros, padFive),
    layer(139, kTranspose, 112, zeros, transpose),
    layer(141, kDepth2Space, 76, from<Depth2SpaceParams>, depth2Space),
    layer(181, OpType{30}, 80, words<1, 1, 1, 1>, shapeInWords<0>),
    layer(183, kSameShape, 64, zeros, sameFour),
    layer(185, kParamShape, 100, words<2, 0, 0, 0, 0, 1, 1, 1, 1>, shapeInWords<5>),
    layer(192, kSpace2Depth, 76, from<Space2DepthParams>, space2Depth),
    layer(195, kResizeNearestNeighbor, 88, zeros, resizeNearest),
    layer(204, kReLU6, 76, zeros, sameFive),
    layer(206, kInstanceNorm, 76, zeros, sameFour),
    layer(232, kReduction, 92, zeros, reduction),
    layer(237, kMeanNormal, 100, zeros, sameFour),
    layer(239, kNV21ToRGB, 72, zeros, nv21ToRgb),
    layer(240, OpType{39}, 80, zeros, sameFive),
    layer(242, kShuffleChannelConcat, 116, from<ConcatParams>, concatFour, kSomeToOne),
    layer(250, OpType{41}, 100, words<0, 0, 0, 0, 0, 0, 0, 0, 1>, sameFour),
    layer(271, kTwoChannel, 72, zeros, withChannels<2>),
    layer(294, kTanH, 320, zeros, sameFour),
    layer(297, kClamp, 64, zeros, sameFour, kOneToSome),
    layer(299, OpType{45}, 88, zeros, unpool, {2, 2, 1, kAny}),
    layer(304, OpType{46}, 65, words<2>, sameFour),
    layer(306, OpType{47}, 80, words<0, 1>, sameFive),
    layer(308, OpType{48}, 84, zeros, tile),
    layer(313, OpType{49}, 64, zeros, sameFour),
    layer(324, kAxpy, 80, from<AxpyParams>, axpy, {2, 3, 1, 1},
          {kErrShape, "Wrong input or output shape in Axpy op."}),
    layer(341, kDetectionOutput, 116, from<DetectionOutputParams>, detectionOutput, {3, 3, 1, 1},
          kBadArgument),
    layer(343, kHardSwish, 76, zeros, sameFour, kOneToOne,
          {kErrShape, "Wrong input or output shape in HardSwish op."}),
    layer(380, kGman, 72, zeros, sameFour, kOneToOne,
          {kErrShape, "Wrong input or output shape in Gman op."}),
    layer(391, OpType{54}, 88, zeros, sizeOfThirdInput, {3, 3, 1, kAny}),
    layer(411, kChannelMaxNorm, 76, zeros, sameFour, kOneToOne, kBadArgument),
    layer(440, OpType{56}, 76, words<2, 1, 1>, upSample3D),
    layer(442, kConvolution3D, 192, from<Convolution3DParams>, convolution3D),
    layer(444, kConstExpand, 76, from<ConstExpandParams>, constExpand, kSomeToOne),
    layer(460, kEqualSelect, 64, zeros, sameFive, kTwoToOne, kBadArgument),
    layer(463, kMaxMask, 68, zeros, sameFive, kOneToOne, kBadArgument),
    layer(466, kStridedSlice, 144, from<StridedSliceParams>, stridedSlice, kOneToSome),
    layer(580, OpType{62}, 84, words<5>, sameFive, kOneToOne, kBadShape),
    layer(584, kNormalizeNN, 76, from<NormalizeParams>, sameFive, kOneToOne, kBadArgument),
    layer(593, OpType{64}, 84, zeros, stored, kWhatever),
    layer(594, kPooling3D, 144, zeros, pooling3D, kOneToSome),
    layer(611, OpType{66}, 68, zeros, sameFive, kSomeToSome, kBadArgument),
    layer(613, kSameShape5D, 68, words<1>, sameFive, kSomeToSome),
    layer(618, OpType{68}, 104, zeros, padFour),
    layer(625, kCrop, 80, zeros, crop, kUpToTwoToOne, kBadArgument),
    layer(636, OpType{70}, 68, zeros, sameFive),
    layer(646, kYV12ToRGB, 68, zeros, withChannels<3>),
    layer(649, OpType{72}, 72, words<kOneAsFloat>, sameFive, kOneToOne, kBadArgument),
    layer(651, OpType{73}, 96, zeros, cropResizeToThree, kUpToTwoToOne, kBadArgument),
    layer(654, OpType{74}, 92, zeros, cropResize, kUpToTwoToOne, kBadArgument),
    layer(656, OpType{75}, 68, zeros, withChannels<2>, kOneToOne, kBadArgument),
    layer(658, OpType{76}, 68, zeros, withChannels<3>, kOneToOne, kBadArgument),
    layer(660, OpType{77}, 68, zeros, withChannels<2>, kOneToOne, kBadArgument),
    layer(662, OpType{78}, 68, zeros, withChannels<3>, kOneToOne, kBadArgument),
    layer(664, OpType{79}, 68, zeros, withChannels<2>, kOneToOne, kBadArgument),
    layer(666, OpType{80}, 68, zeros, widthHalf, kOneToOne, kBadArgument),
    layer(668, kWidthDouble, 68, zeros, widthDouble, kOneToOne, kBadArgument),
    layer(671, kParamWidth, 76, zeros, paramWidth, kOneToOne, kBadShape),
    layer(679, kThreeChannelResize, 96, zeros, cropResizeToThree, kUpToTwoToOne, kBadArgument),
    layer(690, kParamSize, 100, zeros, sizeInWords<7>),
    layer(691, kCropRotateResize, 116, zeros, sizeInWords<11>, kOneToOne, kBadArgument),
    layer(694, kBatch2Space, 68, from<BatchBlockParams>, batch2Space, kOneToOne, kBadArgument),
    layer(696, kSpace2Batch, 72, from<BatchBlockParams>, space2Batch, kOneToOne,
          {kErrArgument, "unsupported Input or Output number!"}),
    layer(730, kMatMul, 64, zeros, matMul, kTwoToOne, kBadArgument),
};

// These are op types, not class ids: OpType{24} is class 121 and OpType{30} is class 181. Having a
// rule that suits in-place work does not put a type here: kSigmoid shares sameFive with kReLU but
// is not listed.
constexpr OpType kInplaceTypes[] = {kReLU,      kFlatten, kReshape,   kCopy, kPReLU,
                                    OpType{24}, kScale,   OpType{30}, kReLU6};

}  // namespace

bool VynOpClass::isInplace() const { return std::ranges::count(kInplaceTypes, opType) != 0; }

// Offset 0 means no op, and that counts as success. For example, an Axpy op with one input prints
// its message and gives kErrShape, while a Softmax op with two inputs gives kOk and its rule never
// runs.
Result VynOpClass::inferShape(VynNet* net, Offset op) const {
  if (op == 0) return kOk;
  const Layer view(net, op);
  // This has to come before the rule, because Layer checks a tensor's index only by an assert. A
  // rule that asks for input 1 of an op with a single input would read beyond the array.
  if (counts.minInputs <= view.inputCount() && view.inputCount() <= counts.maxInputs &&
      counts.minOutputs <= view.outputCount() && view.outputCount() <= counts.maxOutputs) {
    return rule(view);
  }
  // The message goes through "%s", so a percent sign in it would be printed and not taken as a
  // format.
  if (mismatch.message) printLine("%s", mismatch.message);
  return mismatch.result;
}

// Class ids and op types are separate numberings that overlap. Number 3 is the inner product as a
// class id, but pooling as an op type, whose class id is 4. The enum class keeps the two overloads
// apart.
const VynOpClass* findLayerClass(u32 id) { return findRow(kLayerClasses, &VynOpClass::id, id); }
const VynOpClass* findLayerClass(OpType type) {
  return findRow(kLayerClasses, &VynOpClass::opType, type);
}

// Overwrites the whole VynOp, with 0 for no kernel object and three empty arrays. It frees
// nothing, so on an op that already has arrays it would lose track of their storage.
void mf_Vyn_Op_Construct(VynNet*, void* op) {
  *static_cast<VynOp*>(op) = {kClassIdFlag | kBaseOpId, 0, {}, {}, {}};
}

// For inputs and outputs only the arrays of offsets are freed; the tensors stay, as other ops may
// still refer to them. The kernel object behind opEnv is not touched here either.
void mf_Vyn_Op_Destruct(VynNet* net, void* op) {
  auto& base = *static_cast<VynOp*>(op);
  mf_Vyn_Array_Free(net, &base.outputs);
  mf_Vyn_Array_Free(net, &base.inputs);
  // The blobs are deleted before their array is freed, since the loop reads their offsets from it.
  for (const Offset blob : elementsOf(net, base.blobs)) mf_Vyn_Tensor_Delete(net, blob);
  mf_Vyn_Array_Free(net, &base.blobs);
}

}  // namespace lowlux::vynet
