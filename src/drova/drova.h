// DROVA, a small engine for convolutional nets in floats. Nets share nothing: any number may run
// side by side, each on one thread at a time. Nothing here throws, and every failure is logged.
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
  i32 iPitch = 0;  // in values, like the next
  i32 iPlaneSize = 0;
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
// Its last step. Each buffer must be as large as its map along every axis, or take a vector as one
// value for each plane, or planes of one value as a row.
[[nodiscard]] Result dvGetTheNetOutImgData(std::span<const PST_DROVAIMGINFO> outputs,
                                           const PST_DROVANET& net);

}  // namespace lowlux::drova
