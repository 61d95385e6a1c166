/*
 * Checks that layers refuse blobs that are too small or reach past the end of the weights. Each
 * net is built with blobs that just suffice and has to run. Then the stored description of a blob
 * is changed in the bound net, without touching the weights, and the same run has to fail.
 */
#include "vynet/bound_net.h"
#include "vynet/layer_case.h"

namespace lowlux::vynet {
namespace {

using enum OpType;

Blob floats(int count) { return Blob(Floats(count, 1)); }
Blob bytes(int count) { return Blob(Bytes(count, 1)); }
Blob integers(int count) { return Blob(std::vector<i32>(count, 1)); }

// Each layer has just the values that it needs for two channels of 1 x 3.
TEST(Blobs, OneValueTooFewIsRefused) {
  // Sets the blob sizes below: 2 channels x 4 outputs x a 1 x 2 kernel make 16 weights, and 4
  // outputs need 4 biases.
  const FilterParams filter{.outputs = 4, .kernel = {1, 2}, .biasFlag = 1};
  const ConvolutionParams plain{.filter = filter, .activation = kFusedPRelu};
  // The whole input of 2 x 1 x 3 values feeds each of 2 x 2 outputs, which makes 24 weights and 4
  // biases.
  const InnerProductParams dense{.biasFlag = 1, .channels = 2, .width = 2};
  const struct {
    LayerSetup layer;
    Encoding encoding = {};
  } cases[] = {
      {{kConvolution, plain, {floats(16), floats(4), floats(4)}}},
      {{kConvolution, plain, {bytes(16), integers(4)}}, kBytes},
      {{kDeconvolution, DeconvolutionParams{filter}, {floats(16), floats(4)}}},
      {{kDeconvolution, DeconvolutionParams{filter}, {bytes(16), integers(4)}}, kBytes},
      {{kInnerProduct, dense, {floats(24), floats(4)}}},
      {{kInnerProduct, dense, {bytes(24), integers(4)}}, kBytes},
      {{kPReLU, NoParams{}, {floats(2)}}},
      {{kPReLU, NoParams{}, {integers(2)}}, kBytes},
      {{kClamp, NoParams{}, {floats(2), floats(2)}}},
      {{kScale, NoParams{}, {floats(2), floats(2)}}},
      {{kEltwise, NoParams{}, {floats(2)}}},
      {{kInstanceNorm, InstanceNormParams{1, 4}, {floats(2), floats(2)}}},
  };
  for (const auto& [setup, encoding] : cases) {
    SCOPED_TRACE(testing::Message() << "layer " << int(setup.type) << " of type " << encoding.type);
    ModelBuilder builder;
    const Layer built =
        builder.addLayer(setup.type, {builder.input({1, 2, 1, 3}, encoding)}, 1, setup.blobs);
    setup.setParams(built);
    builder.output(builder.inferShapes(built).front());
    BoundNet net(builder.finish());
    // The good run at the start of each pass also proves that the blob before was restored, so a
    // refusal can be put down to blob i alone.
    for (int i = 0; i < net.layer().blobCount(); ++i) {
      EXPECT_EQ(net.forward({{}}), kOk);
      --net.layer().blob(i).dims.c;
      EXPECT_EQ(net.forward({{}}), kErrArgument) << "blob " << i;
      ++net.layer().blob(i).dims.c;
    }
  }
}

TEST(Blobs, EndWithinTheWeights) {
  BoundNet net(oneLayer(kPReLU, {{{1, 2}}}, NoParams{}, {floats(2)}));
  // A reference into the bound net, so the assignments below move the blob itself.
  u32& location = net.layer().blob(0).location;
  // Puts the two slopes in the last 8 bytes of the weights, which is still allowed. One float
  // further on, the second slope would lie past the end.
  location = kBaseLead + net.net()->weightsSize - 2 * sizeof(float);
  EXPECT_EQ(net.forward({{}}), kOk);
  location += sizeof(float);
  EXPECT_EQ(net.forward({{}}), kErrArgument);
}

}  // namespace
}  // namespace lowlux::vynet
