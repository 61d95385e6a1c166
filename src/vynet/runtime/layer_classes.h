// The kinds of layers: how large their records are, what they start as, and how the shapes of their
// outputs follow from their inputs. What a layer computes is the business of its kernel class.
#pragma once

#include <limits>

#include "vynet/runtime/layer.h"
#include "vynet/runtime/objects.h"

namespace lowlux::vynet {

// The numbers that are missing here belong to layers that have a shape rule, but neither a name nor
// a kernel.
enum class OpType : u32 {
  kOutput = 0,
  kInput = 1,
  kConvolution = 2,
  kPooling = 3,
  kReLU = 4,
  kInnerProduct = 5,
  kSoftmax = 6,
  kPermute = 7,
  kFlatten = 8,
  kConcat = 9,
  kReshape = 10,
  kSigmoid = 11,
  kStoredShape = 12,
  kCopy = 14,
  kEltwise = 15,
  kPReLU = 16,
  kSlice = 17,
  kChannelShuffle = 18,
  kUpSample = 19,
  kPriorBox = 20,
  kDeconvolution = 21,
  kResizeBilinear = 23,
  kScale = 25,
  kTranspose = 27,
  kDepth2Space = 28,
  kSpace2Depth = 29,
  kSameShape = 31,
  kParamShape = 32,
  kResizeNearestNeighbor = 33,
  kReLU6 = 34,
  kInstanceNorm = 35,
  kReduction = 36,
  kMeanNormal = 37,
  kNV21ToRGB = 38,
  kShuffleChannelConcat = 40,
  kTwoChannel = 42,
  kTanH = 43,
  kClamp = 44,
  kAxpy = 50,
  kDetectionOutput = 51,
  kHardSwish = 52,
  kGman = 53,
  kChannelMaxNorm = 55,
  kConvolution3D = 57,
  kConstExpand = 58,
  kEqualSelect = 59,
  kMaxMask = 60,
  kStridedSlice = 61,
  kNormalizeNN = 63,
  kPooling3D = 65,
  kSameShape5D = 67,
  kCrop = 69,
  kYV12ToRGB = 71,
  kWidthDouble = 81,
  kParamWidth = 82,
  kThreeChannelResize = 83,
  kParamSize = 84,
  kCropRotateResize = 85,
  kBatch2Space = 86,
  kSpace2Batch = 87,
  kMatMul = 102,
  kNone = 0xFFFFFFFF,  // the base class
};

struct VynOpClass : VynClass {
  static constexpr ClassKind kKind = ClassKind::kOp;
  static constexpr int kAny = std::numeric_limits<int>::max();

  // The numbers of tensors that the rule needs.
  struct Counts {
    int minInputs, maxInputs, minOutputs, maxOutputs;
  };
  // What happens with other numbers. The outputs keep their shapes.
  struct Mismatch {
    Result result = kOk;
    const char* message = nullptr;
  };

  OpType opType;
  Result (*rule)(const Layer& layer);
  Counts counts;
  Mismatch mismatch;

  // Whether a model may give the output the place of the input. Flatten and Reshape say so, but
  // their kernels refuse.
  bool isInplace() const;
  // Writes the dimensions of the outputs, and what the kernel needs of them into the op.
  Result inferShape(VynNet* net, Offset op) const;
};

// Null if there is none.
const VynOpClass* findLayerClass(u32 id);
const VynOpClass* findLayerClass(OpType type);

// The part that all layers share. The blobs belong to the op, inputs and outputs to the net.
void mf_Vyn_Op_Construct(VynNet* net, void* op);
void mf_Vyn_Op_Destruct(VynNet* net, void* op);

}  // namespace lowlux::vynet
