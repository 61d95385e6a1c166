/*
 * Holds a constant table with one row for each kernel class and answers three requests through the
 * device's interface: make a net's planner, make an op's kernel object, and find a class by its
 * id. For a kernel object, the op's outputs are aligned first, then a row is picked by layer type
 * and by the data type of the last output, and the object is made from that row's class id.
 * Objects live in the net and are named by offsets, with 0 for none, so the device itself keeps no
 * state.
 */
#include "vynet/ops/kernel_factory.h"

#include <algorithm>

#include "base/table.h"
#include "vynet/ops/kernels.h"
#include "vynet/runtime/layer_classes.h"
#include "vynet/runtime/memory/planner.h"

namespace lowlux::vynet {
namespace {

using enum OpType;
using Needs = VynOpEnvClass::Needs;

constexpr Alignment kFloatAlignment = {1, 4, 1, 1};
constexpr Alignment kU8Alignment = {1, 1, 1, 8};

// Whether a class may write u8. kFloatOnly turns away u8 alone: other data types pass the factory
// and are left to the kernel, as with Transpose, which is marked kFloatOnly and also moves 32-bit
// integers.
enum Outputs { kFloatOnly, kAlsoU8 };

// Deriving from VynOpEnvClass lets findKernelClass hand out a pointer to a row as the class
// itself, with no second table to keep in step.
struct Kernel : VynOpEnvClass {
  OpType serves;
  Outputs outputs;
};

// Inputs, outputs and blobs, in that order. These are not exact counts: ShuffleChannelConcat has
// one input here and checks for its two by itself.
constexpr Needs kPlain = {1, 1, 0};
constexpr Needs kWithBlob = {1, 1, 1};

// The nested braces fill the base class first (kind, id and size, then forward slot and needs) and
// then the two members of Kernel. Being constexpr, it lets the table be built at compile time.
constexpr Kernel kernel(u32 id, u32 size, OpType serves, Outputs outputs,
                        Result (*forward)(const Layer&), Needs needs = kPlain) {
  return {{{ClassKind::kOpEnv, id, size}, forward, needs}, serves, outputs};
}

// Class id, bytes, layer, data types, forward slot, tensors needed.
constexpr Kernel kKernels[] = {
    kernel(109, 40, kConvolution, kAlsoU8, mf_Vyn_Conv_OpEnv_Forward),
    kernel(132, 48, kDeconvolution, kAlsoU8, mf_Vyn_DeConv_OpEnv_Forward, kWithBlob),
    kernel(133, 36, kInnerProduct, kAlsoU8, mf_Vyn_InnerProduct_OpEnv_Forward, kWithBlob),
    kernel(110, 36, kPooling, kAlsoU8, mf_Vyn_Pooling_OpEnv_Forward),
    kernel(111, 36, kReLU, kAlsoU8, mf_Vyn_ReLU_OpEnv_Forward),
    kernel(261, 40, kReLU6, kFloatOnly, mf_Vyn_ReLU6_OpEnv_Forward),
    kernel(257, 4, kPReLU, kAlsoU8, mf_Vyn_PReLU_OpEnv_Forward, kWithBlob),
    kernel(621, 36, kHardSwish, kAlsoU8, mf_Vyn_HardSwish_OpEnv_Forward),
    kernel(258, 4, kSigmoid, kAlsoU8, mf_Vyn_Sigmoid_OpEnv_Forward),
    kernel(616, 36, kTanH, kFloatOnly, mf_Vyn_TanH_OpEnv_Forward),
    kernel(622, 40, kClamp, kFloatOnly, mf_Vyn_Clamp_OpEnv_Forward, kWithBlob),
    kernel(623, 36, kEqualSelect, kFloatOnly, mf_Vyn_EqualSelect_OpEnv_Forward, {2, 1, 0}),
    kernel(620, 40, kMaxMask, kFloatOnly, mf_Vyn_MaxMask_OpEnv_Forward),
    kernel(446, 44, kChannelMaxNorm, kFloatOnly, mf_Vyn_ChannelMaxNorm_OpEnv_Forward),
    kernel(134, 44, kSoftmax, kAlsoU8, mf_Vyn_Softmax_OpEnv_Forward),

    kernel(107, 36, kInput, kAlsoU8, Input_OpEnv_Neon, {0, 1, 0}),
    kernel(108, 36, kOutput, kAlsoU8, Output_OpEnv_Neon, {.outputs = 0, .inputLength = 0}),
    kernel(645, 36, kNV21ToRGB, kAlsoU8, mf_Vyn_NV21ToRGB_OpEnv_Forward),
    kernel(648, 36, kYV12ToRGB, kAlsoU8, mf_Vyn_YV12ToRGB_OpEnv_Forward),

    kernel(131, 40, kEltwise, kAlsoU8, mf_Vyn_Eltwise_OpEnv_Forward),
    kernel(624, 36, kAxpy, kAlsoU8, mf_Vyn_Axpy_OpEnv_Forward),
    kernel(408, 40, kScale, kFloatOnly, mf_Vyn_Scale_OpEnv_Forward, kWithBlob),
    kernel(274, 36, kReduction, kFloatOnly, mf_Vyn_Reduction_OpEnv_Forward),
    kernel(477, 44, kInstanceNorm, kAlsoU8, mf_Vyn_InstanceNorm_OpEnv_Forward),
    kernel(629, 36, kNormalizeNN, kFloatOnly, mf_Vyn_NormalizeNN_OpEnv_Forward),
    kernel(409, 36, kMeanNormal, kFloatOnly, mf_Vyn_Mean_Normal_OpEnv_Forward),

    kernel(256, 4, kUpSample, kAlsoU8, mf_Vyn_UpSample_OpEnv_Forward),
    kernel(260, 40, kResizeBilinear, kAlsoU8, mf_Vyn_ResizeBilinear_OpEnv_Forward),
    kernel(410, 36, kResizeNearestNeighbor, kAlsoU8, mf_Vyn_ResizeNearestNeighbor_OpEnv_Forward),
    kernel(700, 40, kCropRotateResize, kAlsoU8, Crop_Rotate_Resize_Neon_forward),

    kernel(113, 36, kCopy, kAlsoU8, mf_Vyn_Copy_OpEnv_Forward),
    kernel(254, 8, kReshape, kAlsoU8, mf_Vyn_Reshape_OpEnv_Forward),
    kernel(252, 4, kFlatten, kAlsoU8, mf_Vyn_Flatten_OpEnv_Forward),
    kernel(253, 4, kPermute, kAlsoU8, mf_Vyn_Permute_OpEnv_Forward),
    kernel(449, 40, kTranspose, kFloatOnly, mf_Vyn_Transpose_OpEnv_Forward),
    kernel(459, 36, kDepth2Space, kFloatOnly, mf_Vyn_Depth2Space_OpEnv_Forward),
    kernel(259, 4, kChannelShuffle, kAlsoU8, mf_Vyn_ChannelShuffle_OpEnv_Forward),
    kernel(615, 36, kShuffleChannelConcat, kFloatOnly, mf_Vyn_ShuffleChannelConcat_OpEnv_Forward),
    kernel(112, 36, kConcat, kAlsoU8, mf_Vyn_Concat_OpEnv_Forward),
    kernel(255, 4, kSlice, kAlsoU8, mf_Vyn_Slice_OpEnv_Forward),
    kernel(644, 36, kCrop, kAlsoU8, mf_Vyn_Crop_OpEnv_Forward),

    kernel(378, 36, kPriorBox, kFloatOnly, mf_Vyn_PriorBox_OpEnv_Forward, {2, 1, 0}),
    kernel(379, 44, kDetectionOutput, kFloatOnly, mf_Vyn_DetectionOutput_OpEnv_Forward, {3, 1, 0}),
};

// Whatever is not u8 gets the float alignment, 32-bit integers included.
void align(VynTensor& tensor) {
  tensor.alignment = isU8(tensor) ? kU8Alignment : kFloatAlignment;
  tensor.alignmentSet = 1;
}

const VynOpEnvClass* findKernelClass(u32 id) { return findRow(kKernels, &Kernel::id, id); }

constexpr VynDeviceInterface kInterface = {mf_Vyn_Neon_CreatePlanner, mf_Vyn_Neon_CreateOpEnv,
                                           findKernelClass};

}  // namespace

const VynDevice kNeonDevice = {&kInterface, kNeonBackendKey};

Result mf_Vyn_Neon_CreatePlanner(const VynDevice*, VynNet* net, Offset* planner) {
  const Offset made = mf_Vyn_NewObject(net, kClassIdFlag | kPlannerClass.id);
  // A planner without its planning list counts as a failure too. The object is then given back,
  // and the caller's offset stays unwritten.
  if (made == 0 || objectAt<VynMemPlanner>(net, made).planningList == 0) {
    mf_Vyn_DeleteObject(net, made);
    return kErrMemory;
  }
  *planner = made;
  return kOk;
}

Result mf_Vyn_Neon_CreateOpEnv(const VynDevice*, VynNet* net, Offset op) {
  const auto* type = classOf<VynOpClass>(net, op);
  // An op that already has a kernel object is refused, since a second one would overwrite the only
  // offset shown here that leads to the first.
  if (!type || objectAt<VynOp>(net, op).opEnv != 0) return kErrArgument;
  const Layer layer(net, op);
  const int outputs = layer.outputCount();
  for (int i = 0; i < outputs; ++i) align(layer.output(i));
  // An Output layer has its input aligned as well, but only a u8 one; a float input keeps the
  // alignment it has. The count is tested first because such an op may have no input.
  if (type->opType == kOutput && layer.inputCount() > 0 && isU8(layer.input())) {
    align(layer.input());
  }

  const Kernel* found = findRow(kKernels, &Kernel::serves, type->opType);
  // With no outputs this is false, and the test of the count keeps the index from becoming -1.
  const bool writesBytes = outputs > 0 && isU8(layer.output(outputs - 1));
  if (!found || (writesBytes && found->outputs == kFloatOnly)) return kErrMemory;
  // The right side is evaluated before layer.op(), so the op is looked up after the allocation. A
  // failed allocation stores 0, which leaves the op as one without a kernel, and a later call may
  // try again.
  layer.op().opEnv = mf_Vyn_NewObject(net, kClassIdFlag | found->id);
  return layer.op().opEnv != 0 ? kOk : kErrMemory;
}

}  // namespace lowlux::vynet
