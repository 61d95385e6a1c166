// Single layers, run through the layer table: in both rows, and in the first with and without
// tasks.
#pragma once

#include <gmock/gmock.h>

#include <string>

#include "drova/layers/layer_unit.h"
#include "support/tensors.h"

namespace lowlux::drova::layer_test {

using Values = std::vector<float>;

// What a buffer holds where nothing was written.
inline constexpr float kUnwritten = 77;

struct Map {
  nn::Shape shape;
  Values values = {};  // without gaps; those that are missing are kUnwritten
  i32 dims = kMap;

  nn::Tensor<const float> tensor() const { return {values.data(), shape}; }
  float at(int c, int y, int x) const { return tensor().at(c, y, x); }
};

Map vectorOf(Values values);
Map randomMap(nn::Shape shape, u32 seed = 1, i32 dims = kMap);
// Of formula(c, y, x).
Map drawMap(nn::Shape shape, FunctionRef<double(int, int, int)> formula, i32 dims = kMap);

// Weights that live as long as the program.
PST_DROVAVECT kept(Values values);
PST_DROVAVECT randomWeights(i64 count, u32 seed);

// A map in a buffer with the usual pitch.
class OwnedImage : public PST_DROVAIMG {
 public:
  explicit OwnedImage(const Map& map);
  OwnedImage(OwnedImage&&) = default;

  Values values() const { return test::valuesOf(tensor()); }

 private:
  Values storage_;
};

struct Layer {
  LayerCode code;
  LayerParam param;
  std::vector<Map> inputs;
};

struct Outcome {
  Result result;
  std::vector<Values> outputs;
};

// Of `outputs` only shapes and dims are read.
Outcome run(const Layer& layer, const std::vector<Map>& outputs, Execution how = {},
            bool inPlace = false);

struct Case {
  std::string name;
  Layer layer;
  std::vector<Map> expected;
  float tolerance = 0;
};

// Tasks must not change a bit, nor must running in place where that is asked for too.
void expectResults(const std::vector<Case>& cases, bool alsoInPlace = false);

struct Refusal {
  std::string name;
  Layer layer;
  std::vector<Map> outputs;
  Result result;
  std::optional<Result> portableResult = {};  // where it is another
};

// A layer that refuses must write nothing.
void expectRefusals(const std::vector<Refusal>& refusals);

}  // namespace lowlux::drova::layer_test
