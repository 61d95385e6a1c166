// A net, and the three steps that build one from a proto and a weight blob. Each checks all that it
// reads, so a damaged model gives a code. They throw std::bad_alloc.
#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "drova/layers/layer_unit.h"
#include "drova/task_engine.h"

namespace lowlux::drova {

inline constexpr i32 DROVA_PLATFORM_ARM = 3;
inline constexpr i32 DROVA_PROTO_LAYER_END = 0xAAAA;

// The description of a net. Every word is a float, and most hold whole numbers:
//
//   framework, four words of no meaning, platform, the number of layers
//   for each layer its code and its record (see layer_records.cc)
//   DROVA_PROTO_LAYER_END
//   the number of inputs, and for each its image ID and ten words of two characters
//   the same for the outputs
using Proto = std::span<const float>;
// The weights of the layers, one after another (see weights.cc).
using Blob = std::span<const u8>;

// What the caller will hand in for one input. The values are copied.
struct PST_DROVAINPIMGINF {
  std::string_view name;
  u32 iPixelFormat = DROVA_PIXEL_R_G_B;
  u32 iMeanFlag = 0;
  u32 iNormFlag = 0;
  u32 iMeanNormMode = kPerChannel;
  std::span<const float> pfMean = {};
  std::span<const float> pfNorm = {};
};

struct NameID {
  u32 iImgID;
  std::string name;
};

// A buffer that maps share whose lives do not overlap. They name it by its place, counted from 1.
using PST_DROVAPONDIMG = std::vector<float>;

struct PST_DROVANET {
  i32 iFramework = DROVA_FRAMEWORK_AA;
  i32 iLayerNum = 0;
  std::vector<PST_DROVALAYERUNIT> pstLayerUnitHead;
  std::vector<NameID> NetInputImgIDMapTable;
  std::vector<NameID> NetOutputImgIDMapTable;
  std::vector<PST_DROVAIMG> NetOutImgArray;
  std::vector<float> pvdLayerParamBuffer;  // the layers' weights point into this
  std::vector<PST_DROVAPONDIMG> pstImgPond;
  TaskEngine pvdEngine;  // started by the first pass that asks for tasks
};

// The layers and the names.
Result dvCreateModelProto(Proto proto, std::span<const PST_DROVAINPIMGINF> inputs,
                          PST_DROVANET& net);
// Its first half: the header and the names.
Result dvNetPreCalc(Proto proto, PST_DROVANET& net);
Result dvCreateNetInOutImgNameIDMapTabel(Proto tables, PST_DROVANET& net);

// The weights. The blob is copied.
Result dvCreateModelParam(Blob blob, std::span<const PST_DROVAINPIMGINF> inputs, PST_DROVANET& net);

// Checks the layers' shapes, plans which maps share a buffer, and gives each map its own.
Result dvCreateFeaturMapPond(PST_DROVANET& net);

// The name ID of the first entry of that name.
std::optional<u32> dvGetImgIDByName(std::string_view name, std::span<const NameID> table);

// The first of the caller's records whose name is that of the input layer's image; null for none.
template <typename Record>
const Record* recordFor(const PST_DROVAIMG& image, std::span<const Record> records,
                        const PST_DROVANET& net) {
  const auto found = std::ranges::find(records, image.nameId(), [&](const Record& record) {
    return dvGetImgIDByName(record.name, net.NetInputImgIDMapTable);
  });
  return found == records.end() ? nullptr : &*found;
}

}  // namespace lowlux::drova
