#pragma once

#include "drova/model/proto_reader.h"

namespace lowlux::drova {

// What a layer's record is read from and into.
struct LayerRecord {
  ProtoReader& words;
  PST_DROVALAYERUNIT& unit;
  const PST_DROVANET& net;
  std::span<const PST_DROVAINPIMGINF> inputs;
};

bool isLayerCode(u32 code);
// Fills the unit, which has its code, from the words after that.
Result readLayerRecord(const LayerRecord& record);

}  // namespace lowlux::drova
