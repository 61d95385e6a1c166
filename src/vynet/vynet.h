// The network library: runs a model that is given as an image and its weights. The image is no
// picture here, but the block of memory that holds the network.
//
//   copy the image into mf_Vyn_GetSize(image, kImageSize) bytes of your own, 8-byte aligned
//   mf_Vyn_Init with that copy, the weights and a workspace
//   mf_Vyn_SetInputBuffer, mf_Vyn_SetOutputBuffer
//   mf_Vyn_Forward, as often as you like
//   mf_Vyn_Release
//
// All three blocks stay the caller's, and must not move until the release. The weights are only
// read. A copy is bound once, and used by one thread at a time; a pass spreads its large
// convolutions as runParts does. For a null or released net, and for an index beyond its inputs or
// outputs, setters do nothing and getters give a neutral value.
//
// The face detector runs its three networks on it (facedetect/networks/net_holder.h), and
// tools/model_builder.h makes the models. The road from a call to the arithmetic:
//
//   runtime/image_format.h  what a model is; read this first
//   vynet.cc                checks and binds the model, and finds its inputs and outputs
//   runtime/passes.cc       places the tensors, infers their shapes, and runs layer by layer
//   runtime/shapes/         each layer's output shape, by the table in runtime/layer_classes.cc
//   runtime/memory/         the free space of the image, and the tensors' places in the workspace
//   ops/                    each layer's kernel, by the table in ops/kernel_factory.cc. A kernel
//                           checks its tensors and leaves most of the arithmetic to nn/.
//
// The 43 kernels serve any model. The face networks need eight: Input, Convolution, Pooling,
// Eltwise, UpSample, InnerProduct, Softmax and Output. To add a layer:
//
//   1. its type              a number in runtime/layer_classes.h
//   2. its parameters        a record in runtime/layer_records.h
//   3. its output's shape    a rule in runtime/shapes/, and a row in runtime/layer_classes.cc
//   4. its kernel            a function in ops/, and a row in ops/kernel_factory.cc
//   5. the ids of both rows  in the registry of runtime/objects.cc
//   6. a word for it         in tools/layer_list.cc, so that a model can have it
//   7. a case for it         in the tables of tests/vynet/ops/
//
// Layers with a row in layer_classes.cc and none in kernel_factory.cc lack only a name for their
// type, and steps 4 to 7.
//
// Names: an Op is a layer and its OpEnv the kernel object; FL works on floats, Qua, Quant and U8 on
// bytes. Neon names the backend, whose kernels are plain C++.
#pragma once

#include "vynet/runtime/codes.h"
#include "vynet/runtime/image_format.h"

namespace lowlux::vynet {

inline constexpr Version kLibraryVersion = {1, 2, 0, 156};

enum SizeCode : u32 {
  kImageSize = 1,
  kWeightsSize = 2,
  kWorkspaceSize = 3,
  // 0 for an image of another backend.
  kBackendWorkspaceSize = 0x40000001,
  kBackendFeature1 = 0x80000001,
  kBackendFeature2 = 0x80000002,
  kBackendFeature4 = 0x80000004,
};

// 0 for a null image or an unknown code. The image need not be aligned.
u32 mf_Vyn_GetSize(const void* image, u32 code);
void mf_Vyn_GetVersion(Version* version);
// kErrMismatch if the two were not made together.
Result mf_Vyn_GetModelVersion(const void* image, const void* weights, Version* version);

// Makes the image a net. kErrMismatch for another format version, weights of another model, a short
// workspace, or a tensor that leaves it or has an absurd zero point; kErrMemory for a short image
// or short weights. A handle that was set is to be released, also after a failure.
Result mf_Vyn_Init(VynNet** handle, void* image, u32 imageSize, const void* weights,
                   u32 weightsSize, void* workspace, u32 workspaceSize, void* reserved);
// The same with a workspace from the heap.
Result mf_Vyn_InitOwnWorkspace(VynNet** handle, void* image, u32 imageSize, const void* weights,
                               u32 weightsSize, void* reserved);
// Reads the input buffers and fills the output buffers. kErrMismatch for an input shape that is
// larger than the model's own.
Result mf_Vyn_Forward(VynNet* net, void* externalData);
Result mf_Vyn_Release(VynNet* net);
// Not supported.
Result mf_Vyn_Reserved17(VynNet* net, void* argument);

// Buffers start as packed planar floats of the model's shapes. A shape is N, C, H, W and a fifth
// dimension, an alignment four words; a value below 1 ends either early.
void mf_Vyn_SetInputBuffer(VynNet* net, u32 index, const void* data);
void mf_Vyn_SetInputShape(VynNet* net, u32 index, const i32* dims);
void mf_Vyn_SetInputAlign(VynNet* net, u32 index, const i32* alignment);
void mf_Vyn_SetInputDataType(VynNet* net, u32 index, DataType type);
void mf_Vyn_SetInputLayout(VynNet* net, u32 index, Layout layout);
void mf_Vyn_SetOutputBuffer(VynNet* net, u32 index, void* data);
void mf_Vyn_SetOutputShape(VynNet* net, u32 index, const i32* dims);
void mf_Vyn_SetOutputAlign(VynNet* net, u32 index, const i32* alignment);
void mf_Vyn_SetOutputDataType(VynNet* net, u32 index, DataType type);
void mf_Vyn_SetOutputLayout(VynNet* net, u32 index, Layout layout);

// A byte q stands for scale * (q - zero point).
float mf_Vyn_GetInputScale(VynNet* net, u32 index);
u32 mf_Vyn_GetInputZeroPoint(VynNet* net, u32 index);
float mf_Vyn_GetOutputScale(VynNet* net, u32 index);
u32 mf_Vyn_GetOutputZeroPoint(VynNet* net, u32 index);

// The dimensions up to the last one above 1, and a 0 if there is room. Returns how many were
// written; for a null pointer, how many there are. Outputs follow the input shapes set so far.
int mf_Vyn_GetInputShape(VynNet* net, u32 index, i32* dims, int capacity);
int mf_Vyn_GetOutputShape(VynNet* net, u32 index, i32* dims, int capacity);

// The device of a backend key; kErrMemory if there is none.
Result mf_Vyn_DeviceCreate(const VynDevice** device, u32 backendKey);

}  // namespace lowlux::vynet
