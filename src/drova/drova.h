// DROVA, a small engine for convolutional nets in floats. Nets share nothing: any number may run
// side by side, each on one thread at a time. Nothing here throws, and every failure is logged.
//
// A capture uses it for one thing, the mask of a person: the pipelines call ComputeNnMask in
// mask/nn_mask.h. To follow that call, read in this order:
//
//   mask/       fits the frame to the model, runs its net, and makes a mask of the answer
//   drova.cc    builds a net in the three steps of model/net.h: the layers from the proto, their
//               weights from the blob, and the pond, the few buffers that all feature maps share
//   forward.cc  one pass: each layer in turn, then the outputs into the caller's buffers
//   layers/     layer_table.cc leads from a layer's code to its kernel. A kernel checks its
//               images (feature_map.h) and leaves most of the arithmetic to nn/.
//
// It runs nets of 27 types of layer, of which the built-in one has five: InpImg, Conv, Relu, Deconv
// and Concat. To add a type:
//
//   1. its code and record   in the lists of layers/layer_unit.h
//   2. its words in a proto  a reader in model/layer_records.cc, with its row there
//   3. its weights, if any   a loader in model/weights.cc, with its row there
//   4. its output's shape    a rule in model/output_rules.cc, with its row, unless any will do
//   5. its kernel            a function in layers/, and a row in layers/layer_table.cc
//   6. a case for it         in the tables of tests/drova/layers/
//
// tools/people/drova_model.py writes the protos and blobs.
//
// Names: dv... is an operation and PST_DROVA... a record; a kernel that ends in _neon is plain C++
// like its _c twin (execution.h). The task engine is started only by a pass that asks for tasks,
// which a capture's does not.
#pragma once

#include "drova/model/net.h"

namespace lowlux::drova {

// What a net is built from. None of it needs to outlive the call.
struct PST_DROVASUPERNETINF {
  Proto pfProto;
  Blob pvdBin;
  std::span<const PST_DROVAINPIMGINF> astInpImgInf;
};

// A buffer of the caller's. Inputs are read as having no gaps; outputs are floats.
struct PST_DROVAIMGINFO {
  u32 iDataType = DROVA_DATA_F32;
  std::string_view name;
  i32 iChnl = 0;
  i32 iHgt = 0;
  i32 iWth = 0;
  i32 iPitch = 0;      // values from one row to the next
  i32 iPlaneSize = 0;  // values from one channel to the next
  void* pvdData = nullptr;
};

// One pass of one net.
struct PST_DROVANETINFERINF {
  std::span<const PST_DROVAIMGINFO> inputs;
  std::span<const PST_DROVAIMGINFO> outputs;
  i32 iTaskMode = kOnCallingThread;
};

using PST_DROVANETCL = std::unique_ptr<PST_DROVANET>;
// Several nets, or nothing. Destroying it releases them too.
using SuperNet = std::optional<std::vector<PST_DROVANETCL>>;

// A net for each record; nothing if one of them fails.
SuperNet dvSuperNetInit(std::span<const PST_DROVASUPERNETINF> records);
// Runs net i with record i, also after one has failed, and returns the OR of their results.
[[nodiscard]] Result dvSuperNetForward(const SuperNet& nets,
                                       std::span<const PST_DROVANETINFERINF> records);
void dvSuperNetRelease(SuperNet& nets);

// `net` is null after a failure.
[[nodiscard]] Result dvNetCreate(const PST_DROVASUPERNETINF& record, PST_DROVANETCL& net);
inline void dvNetRelease(PST_DROVANETCL& net) { net.reset(); }

// Runs the layers and copies the outputs. The net stays usable after a failure.
[[nodiscard]] Result dvNetForward(const PST_DROVANETINFERINF& pass, PST_DROVANET& net);
// The last step of dvNetForward. Each buffer must be as large as its map along every axis. But a
// vector may also go to planes of one value each, and planes of one value to a row.
[[nodiscard]] Result dvGetTheNetOutImgData(std::span<const PST_DROVAIMGINFO> outputs,
                                           const PST_DROVANET& net);

}  // namespace lowlux::drova
