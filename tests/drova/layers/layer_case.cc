/*
 * Builds maps, puts them into padded buffers and runs one layer on them. Both checkers go through
 * run, which copies inputs into fresh images, calls the table's entry for the variant and reads
 * the outputs back without gaps. Outputs start out as kUnwritten, so a value that was not written
 * shows up in a comparison.
 */
#include "drova/layers/layer_case.h"

#include <deque>

#include "drova/task_engine.h"

namespace lowlux::drova::layer_test {

using testing::Each;
using testing::FloatNear;
using testing::Pointwise;

Map vectorOf(Values values) { return {{1, 1, int(values.size())}, values, kVector}; }

Map randomMap(nn::Shape shape, u32 seed, i32 dims) {
  return {shape, test::randomValues<float>(shape.count(), seed), dims};
}

Map drawMap(nn::Shape shape, FunctionRef<double(int, int, int)> formula, i32 dims) {
  Map map{shape, {}, dims};
  for (int c = 0; c < shape.channels; ++c) {
    for (int y = 0; y < shape.height; ++y) {
      for (int x = 0; x < shape.width; ++x) map.values.push_back(formula(c, y, x));
    }
  }
  return map;
}

// A deque does not move its elements when it grows at the end, so weights handed out earlier stay
// where they are.
PST_DROVAVECT kept(Values values) {
  static std::deque<Values> all;
  return all.emplace_back(std::move(values));
}

PST_DROVAVECT randomWeights(i64 count, u32 seed) {
  return kept(test::randomValues<float>(count, seed));
}

// The base is built before storage_, so need() already knows the shape when the buffer is sized.
OwnedImage::OwnedImage(const Map& map)
    : PST_DROVAIMG(of(map.shape, map.dims)), storage_(need(), kUnwritten) {
  pfImgData = storage_.data();
  const i64 area = size().area();
  for (i64 i = 0; i < std::ssize(map.values); ++i) {
    // Planes start iImgPitch apart: with 15 values to a plane, value 17 goes to iImgPitch + 2. The
    // gaps keep kUnwritten.
    storage_.at(i / area * iImgPitch + i % area) = map.values[i];
  }
}

Outcome run(const Layer& layer, const std::vector<Map>& outputs, Execution how, bool inPlace) {
  std::deque<OwnedImage> images;
  PST_DROVALAYERUNIT unit{.iLayerCode = layer.code, .pvdLayerParam = layer.param};
  for (const Map& map : layer.inputs) unit.pstInpImg.push_back(images.emplace_back(map));
  for (const Map& map : outputs) {
    // Expected values are dropped here, so they cannot pass for results. In place, the first
    // input's buffer and shape serve for every output.
    unit.pstOutImg.push_back(inPlace ? images[0]
                                     : images.emplace_back(Map{map.shape, {}, map.dims}));
  }
  Outcome outcome{entryFor(layer.code, how.variant)(unit, how.iTaskMode, how.pstParallel), {}};
  for (const PST_DROVAIMG& out : unit.pstOutImg) {
    outcome.outputs.push_back(test::valuesOf(out.tensor()));
  }
  return outcome;
}

void expectResults(const std::vector<Case>& cases, bool alsoInPlace) {
  const TaskEngine engine = dvPthreadInitEngine(3);
  for (const auto& [name, layer, expected, tolerance] : cases) {
    for (const Variant variant : {Variant::kNeon, Variant::kC}) {
      SCOPED_TRACE(name + (variant == Variant::kC ? ", _c" : ", _neon"));
      const Outcome plain = run(layer, expected, {variant});
      EXPECT_EQ(plain.result, kOk);
      for (std::size_t i = 0; i < expected.size(); ++i) {
        // The expected map takes the same way through a buffer, so values it lacks compare as
        // kUnwritten.
        EXPECT_THAT(plain.outputs[i],
                    Pointwise(FloatNear(tolerance), OwnedImage(expected[i]).values()));
      }
      const Outcome split = run(layer, expected, {variant, kInTasks, engine.get()});
      EXPECT_EQ(split.result, kOk);
      // Compared without tolerance, even where the case allows one.
      EXPECT_EQ(split.outputs, plain.outputs);
      if (alsoInPlace) {
        EXPECT_EQ(run(layer, expected, {variant}, true).outputs, plain.outputs);
      }
    }
  }
}

void expectRefusals(const std::vector<Refusal>& refusals) {
  for (const auto& [name, layer, outputs, result, portableResult] : refusals) {
    for (const Variant variant : {Variant::kNeon, Variant::kC}) {
      SCOPED_TRACE(name + (variant == Variant::kC ? ", _c" : ", _neon"));
      const Outcome outcome = run(layer, outputs, {variant});
      EXPECT_EQ(outcome.result, variant == Variant::kC ? portableResult.value_or(result) : result);
      // A case may be refused by one variant and accepted by the other, which is then free to
      // write.
      if (outcome.result != kOk) {
        EXPECT_THAT(outcome.outputs, Each(Each(kUnwritten)));
      }
    }
  }
}

}  // namespace lowlux::drova::layer_test
