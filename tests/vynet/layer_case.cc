/*
 * Builds a net around the one layer of a case, runs it, and compares the result code first and
 * then, after a success, the shape and values of the output.
 */
#include "vynet/layer_case.h"

#include "vynet/bound_net.h"

namespace lowlux::vynet {

void expectLayer(const LayerCase& test, float tolerance) {
  SCOPED_TRACE(test.name);
  ModelBuilder builder;
  std::vector<Value> inputs;
  std::vector<Floats> values;
  for (const Values& input : test.inputs) {
    inputs.push_back(builder.input(input.dims, input.encoding));
    values.push_back(input.values);
  }
  const Layer layer =
      builder.addLayer(test.layer.type, inputs, 1, test.layer.blobs, test.expected.encoding);
  // The parameters have to be in place before the shapes are inferred, as the axes of a reduction
  // decide its output shape.
  test.layer.setParams(layer);
  builder.output(builder.inferShapes(layer).front());

  BoundNet net(builder.finish());
  ASSERT_EQ(net.forward(values), test.result);
  if (test.result != kOk) return;
  EXPECT_EQ(net.layer().output().dims, test.expected.dims);
  EXPECT_THAT(net.output(),
              testing::Pointwise(testing::FloatNear(tolerance), test.expected.values));
}

}  // namespace lowlux::vynet
