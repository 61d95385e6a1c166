// One layer between the inputs and the output of a net, which is built, bound and run.
#pragma once

#include <gmock/gmock.h>

#include <functional>
#include <string>

#include "model_builder.h"

namespace lowlux::vynet {

// Packed values. Those of a byte tensor are whole numbers.
struct Values {
  Dimensions dims;
  std::vector<float> values = {};
  Encoding encoding = {};
};

constexpr Encoding asBytes(i32 zeroPoint = 0, float scale = 1) {
  return {VYN_DATATYPE_U8, scale, zeroPoint};
}

struct LayerSetup {
  template <typename Params = NoParams>
  LayerSetup(OpType layerType, Params params = {}, std::vector<Blob> layerBlobs = {})
      : type(layerType), blobs(std::move(layerBlobs)), setParams([=](const Layer& layer) {
          if constexpr (!std::is_empty_v<Params>) layer.params<Params>() = params;
        }) {}

  OpType type;
  std::vector<Blob> blobs;
  std::function<void(const Layer&)> setParams;
};

struct LayerCase {
  std::string name;
  LayerSetup layer;
  std::vector<Values> inputs;
  Values expected;  // of a layer that fails, only the encoding counts
  Result result = kOk;
};

void expectLayer(const LayerCase& test, float tolerance = 1e-6f);

}  // namespace lowlux::vynet
