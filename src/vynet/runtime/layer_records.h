// The parameters that follow a VynOp in the image, with the values that a new layer starts from.
// A record ends with its last field in use; the table of layer classes has the full sizes.
#pragma once

#include <bit>

#include "nn/values/requantise.h"
#include "nn/windows/window.h"
#include "vynet/runtime/image_format.h"

namespace lowlux::vynet {

// A field at an odd address.
template <typename T>
struct Unaligned {
  std::array<u8, sizeof(T)> bytes = {};

  constexpr Unaligned() = default;
  constexpr Unaligned(T value) : bytes(std::bit_cast<decltype(bytes)>(value)) {}
  constexpr operator T() const { return std::bit_cast<T>(bytes); }
};

template <int kWords>
using Reserved = std::array<u32, kWords>;

struct HeightWidth {
  i32 height = 0;
  i32 width = 0;

  constexpr Size size() const { return {width, height}; }
};

// The factor multiplier / 2^shift of a quantised layer. The low six bits of the shift count.
constexpr nn::FixedScale fixedScaleOf(i32 multiplier, u32 shift) {
  return {multiplier, static_cast<int>(shift % 64)};
}
constexpr float factorOf(i32 multiplier, u32 shift) {
  return fixedScaleOf(multiplier, shift).toFloat();
}

// The activation that a layer applies to its float output. The slopes of PReLU are in a blob.
enum FusedActivation : u32 { kFusedNone, kFusedRelu, kFusedRelu6, kFusedPRelu };

// For kPadSame and kPadValid the shape rule writes the pads.
enum PadType : u32 { kPadStored, kPadSame, kPadValid, kPadExplicit };

// What the caller has said about its buffer: all of an Output layer.
struct UserBuffer {
  void* data = nullptr;
  DataType dataType = VYN_DATATYPE_FLOAT32;
  Layout layout = VYN_LAYOUT_NCHW;
  Alignment alignment = kNoAlignment;
  u32 alignmentSet = 1;
  Dimensions dims = {};
};

struct InputParams {
  UserBuffer buffer = {};
  Reserved<2> reserved = {};
  float scale = 0;
  u32 zeroPoint = 0;
};

// What a convolution and a deconvolution begin with.
struct FilterParams {
  u32 reserved0 = 0;
  PadType padType = kPadStored;
  Reserved<2> reserved1 = {};
  i32 groups = 1;
  i32 outputs = 1;
  HeightWidth kernel = {1, 1};
  HeightWidth stride = {1, 1};
  HeightWidth dilation = {1, 1};
  nn::Pads pads = {};
  i32 biasFlag = 0;  // exactly 1: there is a bias

  constexpr nn::Window window() const {
    return {kernel.size(), stride.size(), dilation.size(), pads};
  }
};

struct ConvolutionParams {
  FilterParams filter = {};
  Reserved<4> reserved0 = {1};
  i32 multiplier = 0;
  std::array<u8, 3> reserved1 = {};
  u8 shift = 0;
  Reserved<3> reserved2 = {};
  FusedActivation activation = kFusedNone;
};

struct DeconvolutionParams {
  FilterParams filter = {};
  Reserved<3> reserved0 = {};
  i32 multiplier = 0;
  std::array<u8, 3> reserved1 = {};
  Unaligned<u32> shift = {};  // the low six bits count
  std::array<u8, 12> reserved2 = {};
  Unaligned<FusedActivation> activation = {};
  struct {
    u8 height = 0;
    u8 width = 0;
  } extraSize[2] = {};  // both are added to the output
};

struct DepthHeightWidth {
  i32 depth = 0;
  i32 height = 0;
  i32 width = 0;
};

struct Convolution3DParams {
  u32 reserved0 = 0;
  PadType padType = kPadStored;
  Reserved<2> reserved1 = {};
  i32 groups = 1;
  i32 outputs = 1;
  DepthHeightWidth kernel = {0, 1, 1};
  DepthHeightWidth stride = {0, 1, 1};
  DepthHeightWidth dilation = {0, 1, 1};
  i32 top = 0, left = 0, front = 0;
  i32 bottom = 0, right = 0, back = 0;
  Reserved<2> reserved2 = {0, 1};
};

struct InnerProductParams {
  i32 multiplier = 0;
  i32 shift = 0;
  i32 outputs = 1;
  i32 biasFlag = 0;  // exactly 1: there is a bias
  u32 reserved = 1;
  i32 channels = 1;  // of the output
  i32 height = 1;
  i32 width = 1;
  FusedActivation activation = kFusedNone;
};

enum PoolMethod : u32 { VYN_POOLMETHOD_MAX, VYN_POOLMETHOD_AVE };

// 2 to 4 take the pads as they are stored; everything above counts as kPoolByPadType.
enum PoolSizeRule : u32 {
  kPoolStartsInside,
  kPoolByPadType,
  kPoolStoredFirst,
  kPoolStoredLast = 4
};

struct VynPoolingParams {
  PoolSizeRule sizeRule = kPoolStartsInside;
  PadType padType = kPadStored;
  u32 padValue = 0;  // the low byte counts
  u32 reserved = 0;
  HeightWidth kernel = {1, 1};
  HeightWidth stride = {1, 1};
  nn::Pads pads = {};
  u32 global = 0;  // the shape rule sets the kernel to the whole input
  PoolMethod method = VYN_POOLMETHOD_MAX;
  u32 roundUp = 0;
  u32 excludePads = 0;
};

struct Pooling3DParams {
  PoolSizeRule sizeRule = kPoolStartsInside;
  PadType padType = kPadStored;
  Reserved<2> reserved0 = {};
  DepthHeightWidth kernel = {};
  DepthHeightWidth stride = {};
  i32 front = 0;
  nn::Pads pads = {};
  i32 back = 0;
  u32 global = 0;
  u32 reserved1 = 0;
  u32 roundUp = 0;
};

struct SoftmaxParams {
  i32 axis = kAxisC;
  i32 inner = 1;  // values behind and before the axis, from the shape rule
  i32 outer = 1;
  u32 reserved = 0;
  std::array<u16, 256> exponents = {};  // U8: the weight of a byte so far below the maximum
};

struct PReluParams {
  i32 multiplier = 0;  // U8: of the bytes at or above the zero point
  u32 shift = 0;
};

struct HardSwishParams {
  i32 outputMultiplier = 0;
  i32 inputMultiplier = 0;
  u32 shift = 0;
};

struct SigmoidParams {
  std::array<u8, 256> table = {};
};

struct ChannelMaxNormParams {
  u32 reserved = 0;
  float epsilon = 0;
  float threshold = 0;
};

// So many inputs can have a multiplier of their own.
inline constexpr int kMaxMultipliers = 10;

enum EltwiseMethod : u32 {
  VYN_ELTWISEMETHOD_PROD,
  VYN_ELTWISEMETHOD_SUM,
  VYN_ELTWISEMETHOD_MAX,
  VYN_ELTWISEMETHOD_MUL,  // the same as PROD
};

struct EltwiseParams {
  EltwiseMethod method = VYN_ELTWISEMETHOD_SUM;
  std::array<i32, kMaxMultipliers> multipliers = {};
  u32 shift = 22;
  FusedActivation activation = kFusedNone;
};

// Also of ShuffleChannelConcat.
struct ConcatParams {
  i32 axis = kAxisC;
  std::array<i32, kMaxMultipliers> multipliers = {};
  u32 shift = 22;
  FusedActivation activation = kFusedNone;
};

struct AxpyParams {
  i32 productMultiplier = 0;
  i32 addendMultiplier = 0;
  u32 shift = 22;
  FusedActivation activation = kFusedNone;
};

struct ScaleParams {
  u32 reserved = 0;
  i32 multiplier = 0;
  u32 shift = 0;
  FusedActivation activation = kFusedNone;
};

struct InstanceNormParams {
  static constexpr u32 kScaleAndBias = 4;  // in blobs 0 and 1

  float epsilon = 0;
  u32 affine = 0;
  FusedActivation activation = kFusedNone;
};

struct NormalizeParams {
  float order = 2;
  u32 mode = 1;
  float epsilon = 1e-12f;
};

struct MeanNormalParams {
  std::array<float, 4> means = {};
  std::array<float, 4> scales = {};
};

enum ReductionType : u32 { kReduceMean, kReduceSum, kReduceMax = 5 };

struct ReductionParams {
  ReductionType type = kReduceMean;
  Dimensions reduced = {0, 0, 0, 0, 0};  // the two settings below are the only valid ones

  constexpr bool overChannels() const { return reduced == Dimensions{0, 1, 0, 0, 0}; }
  constexpr bool overPlanes() const { return reduced == Dimensions{0, 0, 1, 1, 0}; }
};

struct UpSampleParams {
  float scale = 1;
  i32 factor = 2;
};

struct ResizeBilinearParams {
  u32 alignCorners = 0;
  u32 halfPixel = 0;
  HeightWidth size = {};  // 0 x 0: the input's size over the divisors
  u8 fractionBits = 0;    // U8: of the weights
  Unaligned<float> heightDivisor = {};
  Unaligned<float> widthDivisor = {};
};

struct HeightWidthRatio {
  float height = 0;
  float width = 0;
};

enum NearestMode : u32 { kNearestTruncate, kNearestAlignCorners, kNearestRound };

// The size is given by the first of `size`, `divisors` and `ratios` that is not all zero.
struct ResizeNearestParams {
  NearestMode mode = kNearestTruncate;
  u32 reserved = 0;
  HeightWidth size = {};
  HeightWidthRatio ratios = {};  // input steps per output step
  HeightWidthRatio divisors = {};
};

struct CropRotateResizeParams {
  Reserved<2> reserved0 = {};
  HeightWidth crop = {};
  i32 degrees = 0;
  Point<i32> centre = {};  // this point of the input lands on
  Point<i32> anchor = {};  // this point of the output
  u32 reserved1 = 0;
  float zoom = 0;
  HeightWidth size = {};
};

// With a second input, which gives the size, the shape rule stores its N, C, H and W here.
struct CropParams {
  Point<i32> origin = {};
  HeightWidth size = {};
};

struct PermuteParams {
  // The input axis of each output axis.
  std::array<i32, 4> order = {kAxisN, kAxisH, kAxisW, kAxisC};
  std::array<i32, 4> inputStrides = {};  // from the shape rule
  std::array<i32, 4> outputStrides = {};
  i32 count = 0;
  u32 orderLength = 2;  // the entries that the kernel looks at
  u32 reserved = 1;
};

// With five entries the axes are numbered as they lie in memory: N, C, fifth, H, W.
struct TransposeParams {
  Reserved<2> reserved = {};
  std::array<i32, 5> order = {};
  std::array<i32, 5> inputDims = {};
};

struct ReshapeParams {
  static constexpr i32 kKeep = 0;
  static constexpr i32 kInfer = -1;
  enum Order : u32 { kChannelFirst = 0, kChannelLast = 4, kWithFifth = 18, kWithFifthToo = 19 };

  std::array<i32, 4> target = {1, 1, 1, 1};
  Order order = kChannelFirst;
  i32 fifth = 1;
};

struct SliceParams {
  static constexpr int kMaxSlices = 10;

  i32 axis = kAxisN;
  std::array<i32, kMaxSlices> points = {};  // where the second slice starts, the third ...
  std::array<i32, kMaxSlices> sizes = {};   // these three from the shape rule
  i32 outer = 0;
  i32 inner = 0;
  i32 count = 0;
};

struct StridedSliceParams {
  std::array<i32, 5> axes = {-1, -1, -1, -1, -1};
  Dimensions begin = {0, 0, 0, 0, 0};
  Dimensions end = {0, 0, 0, 0, 0};
  Dimensions stride = {};
};

struct ChannelShuffleParams {
  i32 groups = 1;
};

struct Depth2SpaceParams {
  u32 reserved = 2;
  i32 block = 1;
  u32 format = 0;
};

struct Space2DepthParams {
  u32 reserved = 0;
  i32 block = 1;
  u32 format = 0;
};

// Of Space2Batch and Batch2Space.
struct BatchBlockParams {
  i32 block = 1;
};

struct ConstExpandParams {
  u32 reserved = 0;
  i32 added = 1;
  i32 axis = kAxisN;
};

enum ColorOrder : u32 { VYN_COLORORDER_RGB, VYN_COLORORDER_BGR };

// Of NV21ToRGB and YV12ToRGB.
struct YuvToRgbParams {
  ColorOrder order = VYN_COLORORDER_RGB;
};

template <int kCapacity>
struct FloatList {
  std::array<float, kCapacity> values = {};
  u32 count = 0;
};

struct PriorBoxParams {
  HeightWidth image = {};      // 0: the second input's
  HeightWidthRatio step = {};  // 0: the image's size over the first input's
  FloatList<4> variances = {};
  FloatList<30> minSizes = {};
  FloatList<30> maxSizes = {};
  FloatList<30> aspectRatios = {};
  float offset = 0.5f;  // of a box's centre in its cell
  i32 boxesPerCell = 0;
  u32 reserved = 1;
  u32 clip = 0;
};

struct DetectionOutputParams {
  static constexpr int kValuesPerRow = 7;  // of the output: image index, label, score and box

  i32 classes = 0;
  Reserved<2> reserved0 = {1, 0};
  i32 background = 0;
  float nmsThreshold = 0.3f;
  i32 topK = 1;  // candidates of each class
  float reserved1 = 1;
  Reserved<2> reserved2 = {1, 0};
  i32 keepTopK = -1;  // detections in all
  float confidenceThreshold = 0;
};

// Bytes of the op, as the format counts them.
#define VYN_FIELD_AT(Params, field, byte) \
  static_assert(sizeof(VynOp) + offsetof(Params, field) == (byte))
VYN_FIELD_AT(UserBuffer, dims, 68);
VYN_FIELD_AT(InputParams, zeroPoint, 100);
VYN_FIELD_AT(FilterParams, pads, 80);
VYN_FIELD_AT(ConvolutionParams, multiplier, 116);
VYN_FIELD_AT(ConvolutionParams, shift, 123);
VYN_FIELD_AT(ConvolutionParams, activation, 136);
VYN_FIELD_AT(DeconvolutionParams, multiplier, 112);
VYN_FIELD_AT(DeconvolutionParams, shift, 119);
VYN_FIELD_AT(DeconvolutionParams, activation, 135);
VYN_FIELD_AT(DeconvolutionParams, extraSize, 139);
VYN_FIELD_AT(Convolution3DParams, back, 112);
VYN_FIELD_AT(InnerProductParams, activation, 64);
VYN_FIELD_AT(VynPoolingParams, excludePads, 92);
VYN_FIELD_AT(Pooling3DParams, roundUp, 104);
VYN_FIELD_AT(SoftmaxParams, exponents, 48);
VYN_FIELD_AT(EltwiseParams, activation, 80);
VYN_FIELD_AT(ConcatParams, activation, 80);
VYN_FIELD_AT(ResizeBilinearParams, widthDivisor, 53);
VYN_FIELD_AT(ResizeNearestParams, divisors, 56);
VYN_FIELD_AT(CropRotateResizeParams, size, 76);
VYN_FIELD_AT(PermuteParams, orderLength, 84);
VYN_FIELD_AT(TransposeParams, inputDims, 60);
VYN_FIELD_AT(SliceParams, count, 124);
VYN_FIELD_AT(StridedSliceParams, stride, 92);
VYN_FIELD_AT(PriorBoxParams, clip, 452);
VYN_FIELD_AT(DetectionOutputParams, confidenceThreshold, 72);
#undef VYN_FIELD_AT

}  // namespace lowlux::vynet
