/*
 * Assembles small networks with NetBuilder, runs them and compares output values and result codes
 * with what the tables expect. A layer puts words into the proto and its weights into the blob, so
 * weights have to be added in the order of the layers that read them. Most tests go through run(),
 * which wraps vectors as named buffers and calls runNet; the tests of creation, release and
 * damaged models call the dv functions directly. DamagedModel keeps one intact proto and blob,
 * from which its two tests derive shortened and altered copies.
 */
#include <gmock/gmock.h>

#include <functional>
#include <thread>

#include "drova/mask/net_buffers.h"
#include "net_builder.h"
#include "support/no_threads.h"
#include "support/tensors.h"

namespace lowlux::drova {
namespace {

using Map = NetBuilder::Map;
using test::randomValues;
using testing::ElementsAre;

const std::vector<PST_DROVAINPIMGINF> kOneInput = {{.name = "in"}};

// The record gets only the pointer of values, so the vector must outlive it. Outputs are written
// through the same pointer although the parameter is const, which is how run() receives its
// result.
PST_DROVAIMGINFO bufferOf(std::string_view name, const Floats& values, nn::Shape shape) {
  return netBuffer(name, values.data(), shape.channels, shape.size());
}

// From "in" to "out".
Floats run(const SuperNet& net, const Floats& input, nn::Shape in, nn::Shape out,
           i32 taskMode = kOnCallingThread) {
  // The 77 marks values that the net did not write. A failed run is reported by EXPECT and still
  // returns the vector, so the caller's comparison then shows the 77s as well.
  Floats output(out.count(), 77);
  EXPECT_EQ(
      runNet(net, std::array{bufferOf("in", input, in)}, bufferOf("out", output, out), taskMode),
      kOk);
  return output;
}

TEST(Net, KeepsAMapThroughLaterLayersAndSharesTheOtherBuffers) {
  NetBuilder builder;
  const Map in = builder.input("in", {1, 2, 3});
  // For the input 1 to 6 this gives 2x - 5, that is -3 -1 1 3 5 7. The ReLU then writes into the
  // same map with slope 0 and leaves 0 0 1 3 5 7.
  const Map kept = builder.convolution(in, 1, {2}, {-5});
  builder.layer(DROVA_LAYER_RELU, {0, 1}, {kept}, kept);
  builder.values({0});
  Map last = kept;
  // Each step maps x to 1 - 2x, so 0 goes through 1, -1 and 3 to -5, and 3 through -5, 11 and -21
  // to 43. If a later layer reused the buffer of the kept map, the second half of the output would
  // show such numbers instead of 0 0 1 3 5 7.
  for (int i = 0; i < 4; ++i) last = builder.convolution(last, 1, {-2}, {1});
  builder.output("out", builder.concat(last, kept));
  const SuperNet net = builder.build(kOneInput);
  ASSERT_TRUE(net);

  // There are seven maps: the input, the kept one, four from the loop and the joined one. Four
  // buffers for them mean that some are shared.
  EXPECT_EQ(net->front()->pstImgPond.size(), 4u);
  EXPECT_THAT(run(net, {1, 2, 3, 4, 5, 6}, {1, 2, 3}, {2, 2, 3}),
              ElementsAre(-5, -5, 11, 43, 75, 107, 0, 0, 1, 3, 5, 7));
  // The same net runs again with the input reversed, so anything left in the shared buffers by the
  // first run would show.
  EXPECT_THAT(run(net, {6, 5, 4, 3, 2, 1}, {1, 2, 3}, {2, 2, 3}),
              ElementsAre(107, 75, 43, 11, -5, -5, 7, 5, 3, 1, 0, 0));
}

// The numbers are chosen so that an exchanged word or weight changes the result. In the
// convolution the row 1 2 3 4 becomes 9 1 2 3 4 with its border; the windows 9 1 and 2 3 under the
// weights 10 and 1 give 91 and 23. In the pooling the second window of that row is 3 4 4, hence 11
// / 3.
TEST(Net, TakesTheWordsOfARecordAndItsWeightsInTheirOrder) {
  const struct {
    LayerCode code;
    Floats words;
    std::function<void(NetBuilder&)> addWeights;
    nn::Shape out;
    Floats expected;  // of the rows 1 2 3 4 and 5 6 7 8
  } cases[] = {
      // 1 x 2 in steps of 1 x 2, without bias, with nines above and to the left.
      {DROVA_LAYER_CONV,
       {1, 2, 1, 2, 1, 1, 0, 1, 1, 0, 1, 0, 0, 1, 9, 0},
       [](NetBuilder& b) {
         b.kernel({10, 1});
       },
       {1, 3, 2},
       {99, 99, 91, 23, 95, 67}},
      // Averages of 1 x 3 in steps of 1 x 2; the last window repeats the edge.
      {DROVA_LAYER_POOLING,
       {2, 1, 3, 1, 0, 0, 0, 0, 0, 1, 0, 1},
       [](NetBuilder&) {},
       {1, 2, 2},
       {2, 11.f / 3, 6, 23.f / 3}},
      // 2 x 1 in steps of 2 x 1, less the first row.
      {DROVA_LAYER_DECONV,
       {2, 1, 2, 1, 1, 1, 1, 1, 1, 0, 0, 0, 1},
       [](NetBuilder& b) {
         // Each input row gives two output rows, one times 1 and one times 10, plus the bias of
         // 100. Without the first row, the output starts with 10 * 1 + 100 = 110, followed by the
         // row 5 + 100 = 105.
         b.kernel({1, 10}), b.list({100});
       },
       {1, 3, 4},
       {110, 120, 130, 140, 105, 106, 107, 108, 150, 160, 170, 180}},
      {DROVA_LAYER_BN,
       {},
       [](NetBuilder& b) { b.list({2}), b.list({1}); },
       {1, 2, 4},
       {3, 5, 7, 9, 11, 13, 15, 17}},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.code);
    NetBuilder builder;
    const Map in = builder.input("in", {1, 2, 4});
    builder.output("out", builder.layer(c.code, c.words, {in}, builder.newMap(c.out)));
    // The weights go into the blob only here, after the record; with a single layer their order
    // among themselves is all that matters. For the batch norm that is the factor 2 and then the
    // offset 1, so 1 becomes 3.
    c.addWeights(builder);
    EXPECT_THAT(run(builder.build(kOneInput), {1, 2, 3, 4, 5, 6, 7, 8}, in.shape(), c.out),
                testing::Pointwise(testing::FloatEq(), c.expected));
  }
}

TEST(Net, GivesTheSameValuesWithAndWithoutWorkersAndBesideAnotherNet) {
  constexpr nn::Shape kShape{9, 6, 7};
  NetBuilder builder;
  Map map = builder.input("in", kShape);
  for (const u32 seed : {1, 2}) {
    // Nine channels in, nine out and 3 x 3 places make 9 * 9 * 9 weights; the nine biases set the
    // number of output channels.
    map = builder.convolution(map, 3, randomValues<float>(9 * 9 * 9, seed), Floats(9, 0.5f));
  }
  builder.output("out", map);
  // The reference comes from a net of its own on the calling thread. The second net is then run 20
  // times in tasks and must match it bit for bit, since ASSERT_EQ allows floats no tolerance.
  const auto repeatedly = [&](u32 seed) {
    const Floats input = randomValues<float>(kShape.count(), seed);
    const Floats expected = run(builder.build(kOneInput), input, kShape, kShape);
    const SuperNet net = builder.build(kOneInput);
    for (int i = 0; i < 20; ++i) ASSERT_EQ(run(net, input, kShape, kShape, kInTasks), expected);
  };
  // Two nets work at the same time here, on different inputs (seeds 3 and 4), so values that
  // strayed from one to the other would differ from the reference.
  std::thread other(repeatedly, 3);
  repeatedly(4);
  other.join();

  const MutedLog muted;
  // Set up only after the other thread has been joined. With it in place, kInTasks must still
  // finish and give the same values.
  const test::NoThreads noThreads;
  repeatedly(5);
}

TEST(Net, FitsItsOutputToTheCallersBufferOrRefuses) {
  // It is static because the default of expected below binds a reference to it, and a local struct
  // may not do that with an automatic variable of the function around it.
  static constexpr float _ = 77;
  // A case that names neither expected values nor a result is a refusal: DROVA_ERR_NODE, with all
  // eight floats still 77. In a buffer the last two numbers are the steps from row to row and from
  // plane to plane, in floats. With 2 and 5 the first plane fills places 0 and 2 and the second 5
  // and 7, as "gaps" shows. Equal counts are not enough: 2 x 2 x 1 is refused by a buffer of 1 x 2
  // x 2.
  const struct {
    const char* what;
    nn::Shape shape;
    i32 dims;
    PST_DROVAIMGINFO buffer;
    Floats expected = Floats(8, _);
    Result result = DROVA_ERR_NODE;
  } cases[] = {
      {"gaps",
       {2, 2, 1},
       kMap,
       {DROVA_DATA_F32, "out", 2, 2, 1, 2, 5},
       {1, _, 2, _, _, 3, _, 4},
       kOk},
      {"planes",
       {1, 1, 4},
       kVector,
       {DROVA_DATA_F32, "out", 4, 1, 1, 1, 2},
       {1, _, 2, _, 3, _, 4, _},
       kOk},
      {"a row",
       {4, 1, 1},
       kMap,
       {DROVA_DATA_F32, "out", 1, 1, 4, 4, 4},
       {1, 2, 3, 4, _, _, _, _},
       kOk},
      {"another shape", {2, 2, 1}, kMap, {DROVA_DATA_F32, "out", 1, 2, 2, 2, 4}},
      {"too small", {1, 2, 2}, kMap, {DROVA_DATA_F32, "out", 1, 1, 3, 3, 3}},
      {"bytes", {1, 2, 2}, kMap, {DROVA_DATA_U8, "out", 1, 2, 2, 2, 4}},
      {"another name", {1, 2, 2}, kMap, {DROVA_DATA_F32, "in", 1, 2, 2, 2, 4}},
  };
  const MutedLog muted;
  for (const auto& c : cases) {
    NetBuilder builder;
    const Map in = builder.input("in", {1, 2, 2});
    builder.output("out",
                   builder.layer(DROVA_LAYER_RESHAPE, {}, {in}, builder.newMap(c.shape, c.dims)));
    const Floats input = {1, 2, 3, 4};
    Floats output(8, _);
    PST_DROVAIMGINFO buffer = c.buffer;
    // The table holds no pointer, because each case writes into a fresh vector.
    buffer.pvdData = output.data();
    EXPECT_EQ(runNet(builder.build(kOneInput), std::array{bufferOf("in", input, in.shape())},
                     buffer, kOnCallingThread),
              c.result)
        << c.what;
    EXPECT_EQ(output, c.expected) << c.what;
  }
}

TEST(SuperNet, RunsTheOtherNetsAfterOneHasFailedAndStaysUsable) {
  constexpr nn::Shape kShape{1, 1, 2};
  NetBuilder builder;
  builder.output("out", builder.convolution(builder.input("in", kShape), 1, {2}, {0}));
  const Floats proto = builder.proto();
  const std::vector<u8> blob = builder.blob();
  const PST_DROVASUPERNETINF record{proto, blob, kOneInput};
  // Two nets are made from one record, so both double their input and only the names in the passes
  // tell them apart.
  SuperNet nets = dvSuperNetInit(std::array{record, record});

  const MutedLog muted;
  const Floats input = {1, 2};
  Floats output(2);
  const std::array named = {bufferOf("in", input, kShape)};
  const std::array misnamed = {bufferOf("inn", input, kShape)};
  const std::array outputs = {bufferOf("out", output, kShape)};
  // Both passes write to the same output, which starts as zeros. As the first one fails on the
  // name "inn", the 2 4 found there can only come from the second net, while the call still
  // returns the first one's error.
  const PST_DROVANETINFERINF passes[] = {{misnamed, outputs}, {named, outputs}};
  EXPECT_EQ(dvSuperNetForward(nets, passes), DROVA_ERR_PLACEMENT);
  EXPECT_THAT(output, ElementsAre(2, 4));
  // A single pass is given to the two nets here, which the earlier failure must not prevent.
  EXPECT_THAT(run(nets, {3, 4}, kShape, kShape), ElementsAre(6, 8));

  dvSuperNetRelease(nets);
  EXPECT_EQ(dvSuperNetForward(nets, passes), DROVA_ERR_FAIL);
  // One record without weights is enough for the whole group to be refused, although the other one
  // is valid.
  EXPECT_FALSE(dvSuperNetInit(std::array{record, PST_DROVASUPERNETINF{proto, {}, kOneInput}}));
}

TEST(Net, IsNotBuiltFromAModelThatBreaksARule) {
  // The window is 2 wide and moves by 2 over 9 values, so 7 / 2 steps are left after the first.
  // Rounded up that makes 4 + 1 = 5 outputs, rounded down 3 + 1 = 4; the framework of the model
  // decides which width is accepted.
  const auto pooling = [](int width) {
    return [width](NetBuilder& b, Map in) {
      b.layer(DROVA_LAYER_POOLING, {2, 1, 2, 1, 0, 0, 0, 0, 0, 1, 0, 0}, {in},
              b.newMap({1, 1, width}));
    };
  };
  // Writes to a map of its own instead of its input, which is accepted or refused depending on the
  // framework.
  const auto reluApart = [](NetBuilder& b, Map in) {
    b.layer(DROVA_LAYER_RELU, {0, 1}, {in}, b.newMap(in.shape()));
    b.values({0});
  };
  // Two maps of one channel each need exactly two channels, so 1 is too few and 3 leaves one
  // unwritten.
  const auto joinedInto = [](int channels) {
    return [channels](NetBuilder& b, Map in) {
      b.layer(DROVA_LAYER_CONCAT, {2}, {in, in}, b.newMap({channels, 1, 9}), {768});
    };
  };
  // The input takes a buffer too: 254 copies make 255 and are accepted, 255 copies make 256 and
  // are refused.
  const auto copies = [](int count) {
    return [count](NetBuilder& b, Map in) {
      for (int i = 0; i < count; ++i) b.layer(DROVA_LAYER_RESHAPE, {}, {in}, b.newMap(in.shape()));
    };
  };
  const struct {
    const char* what;
    std::function<void(NetBuilder&, Map)> add;
    Result result;
    float framework = DROVA_FRAMEWORK_AA;
  } cases[] = {
      {"pooling rounded up", pooling(5), kOk},
      {"pooling not rounded up", pooling(4), DROVA_ERR_PROTO},
      {"pooling rounded down", pooling(4), kOk, DROVA_FRAMEWORK_11},
      {"unknown framework", pooling(4), DROVA_ERR_INVALID_PARAM, 2},
      {"ReLU out of place", reluApart, DROVA_ERR_PROTO},
      {"ReLU that may be so", reluApart, kOk, DROVA_FRAMEWORK_BB},
      {"255 buffers", copies(254), kOk},
      {"256 buffers", copies(255), DROVA_ERR_POND},
      {"a second input", [](NetBuilder& b, Map in) { b.input("other", in.shape()); },
       DROVA_ERR_PROTO},
      {"no layer's code", [](NetBuilder& b, Map) { b.record(LayerCode(0x550F), {}); },
       DROVA_ERR_PROTO},
      {"a vector of 2^18 values and more",
       [](NetBuilder& b, Map in) {
         // The 2^15 biases ask for as many channels, each 9 wide, so the flattened vector has 9 *
         // 2^15 = 294912 values, more than 2^18 = 262144.
         const Map map = b.convolution(in, 1, Floats(1 << 15, 1), Floats(1 << 15, 0));
         b.layer(DROVA_LAYER_FLATTEN, {0, 2}, {map}, b.newMap({1, 1, 9 << 15}, kVector));
       },
       kOk},
      {"pieces beyond the whole", joinedInto(1), DROVA_ERR_PROTO},
      {"pieces that leave a gap", joinedInto(3), DROVA_ERR_PROTO},
      {"a map read in another shape, and then in its own",
       [](NetBuilder& b, Map in) {
         Map square = in;
         // 3 x 3 has the same nine values as 1 x 9, so a check of the count alone would not notice
         // the difference.
         square.iImgHgt = square.iImgWth = 3;
         for (const Map& map : {square, in}) {
           b.layer(DROVA_LAYER_RESHAPE, {}, {map}, b.newMap(in.shape()));
         }
       },
       DROVA_ERR_PROTO},
      {"a weight too many",
       [](NetBuilder& b, Map in) {
         b.convolution(in, 1, {1, 2}, {0});
       },
       DROVA_ERR_PARAM_SIZE},
      {"more weights than 64 bits count",
       [](NetBuilder& b, Map in) {
         // 2^26 channels in and out and a window of 2^12 x 2^12 ask for 2^76 weights. Modulo 2^64
         // that is 0, so a product that wraps would pass for a small count.
         in.iImgChnl = 1 << 26;
         in.iImgWth = 1;
         b.layer(DROVA_LAYER_DECONV, {4096, 4096, 1, 1, 1, 1, 0, 1, 0, 0, 0, 0, 0}, {in},
                 b.newMap(in.shape()));
         b.kernel({1});
       },
       DROVA_ERR_PARAM_SIZE},
      {"half precision",
       [](NetBuilder& b, Map in) {
         b.layer(DROVA_LAYER_FC, {0}, {in}, b.newMap({1, 1, 1}, kVector));
         // Nine weights are the right number for nine values in and one out, and the word 0 asks
         // for no bias. So only the second argument of kernel can be the reason for the refusal.
         b.kernel(Floats(9), 0x01306B47);
       },
       DROVA_ERR_PARAM_SIZE},
  };
  const MutedLog muted;
  for (const auto& c : cases) {
    NetBuilder builder(c.framework);
    c.add(builder, builder.input("in", {1, 1, 9}));
    PST_DROVANETCL net;
    EXPECT_EQ(dvNetCreate({builder.proto(), builder.blob(), kOneInput}, net), c.result) << c.what;
    EXPECT_EQ(net != nullptr, c.result == kOk) << c.what;
    // Called for refused models as well, so it has to accept a net that is already null and leave
    // null behind in either case.
    dvNetRelease(net);
    EXPECT_EQ(net, nullptr) << c.what;
  }
}

// A net with a layer of every type. Few of its maps are read again, so that a changed shape is not
// refused by a later layer before it has reached a kernel.
class DamagedModel : public testing::Test {
 protected:
  static constexpr nn::Shape kCube{4, 4, 4};
  static constexpr nn::Shape kBox{1, 1, 4};

  // The order matters in two places. The layers in place come before anything else reads the
  // input, and the unpooling is added last because buildAndRun finds it at the end of the list of
  // layers.
  DamagedModel() {
    NetBuilder b;
    const Map in = b.input("in", kCube);
    const Map box = b.input("box", kBox);
    addLayersInPlace(b, in);
    b.output("out", b.concat(in, in));
    const Map pooled = b.layer(DROVA_LAYER_POOLING, {2, 2, 2, 2, 0, 0, 0, 0, 0, 1, 0, 0}, {in},
                               b.newMap({4, 2, 2}));
    addLayersWithWeights(b, pooled);
    b.layer(DROVA_LAYER_RESHAPE, {}, {in}, b.newMap({2, 8, 4}));
    b.layer(DROVA_LAYER_SHUFFLECHANNEL, {2}, {in}, b.newMap(kCube));
    b.layer(DROVA_LAYER_PERMUTE, {3}, {in}, b.newMap(kCube));
    b.layer(DROVA_LAYER_RESIZEBILINEAR, {1}, {in}, b.newMap({4, 5, 5}));
    addDetectionLayers(b, in, pooled, box);
    b.layer(DROVA_LAYER_UNPOOLING, {2, 2, 0, 0, 0, 0, 2, 2, 2, 2, 0, 0, 0, 0, 0, 0, 0},
            {pooled, in}, b.newMap(kCube));
    proto_ = b.proto();
    blob_ = b.blob();
  }

  static void addLayersInPlace(NetBuilder& b, const Map& map) {
    b.layer(DROVA_LAYER_BN, {}, {map}, map);
    b.layer(DROVA_LAYER_SCALE, {1}, {map}, map);
    // Batch norm takes the first two lists, the scale layer the other two; each has one value for
    // each of the four channels.
    for (int i = 0; i < 4; ++i) b.list({1, 2, 3, 4});
    b.layer(DROVA_LAYER_RELU, {1, 4}, {map}, map);
    b.values({1, 2, 3, 4});
    b.layer(DROVA_LAYER_DROPOUT, {0.5}, {map}, map);
    b.layer(DROVA_LAYER_LRN, {3, 1, 0.75, 0}, {map}, map);
    b.layer(DROVA_LAYER_SIGMOID, {}, {map}, map);
    b.layer(DROVA_LAYER_SOFTMAX, {}, {map}, map, {768});
  }

  static void addLayersWithWeights(NetBuilder& b, const Map& in) {
    b.convolution(in, 3, Floats(36, 1), {1});
    b.layer(DROVA_LAYER_DECONV, {2, 2, 2, 2, 1, 1, 1, 1, 1, 0, 0, 1, 1}, {in}, b.newMap({1, 3, 3}));
    b.layer(DROVA_LAYER_FC, {1}, {in}, b.newMap({1, 1, 1}, kVector));
    // The deconvolution and the fully connected layer both need 16 weights and one bias: 4
    // channels x 2 x 2 window places for the one, 4 x 2 x 2 input values for the other. The two
    // turns therefore serve them in the order of their records.
    for (int i = 0; i < 2; ++i) b.kernel(Floats(16, 1)), b.list({1});
    b.layer(DROVA_LAYER_ELTWISE, {1, 2}, {in, in}, b.newMap(in.shape()));
    b.list({1, 2});
    b.layer(DROVA_LAYER_UPSAMPLE, {2, 4}, {in}, b.newMap(kCube));
    b.layer(DROVA_LAYER_NORMALIZE, {0, 1, 0, 0.001f}, {in}, b.newMap(in.shape()));
    for (int i = 0; i < 2; ++i) b.list({1, 2, 3, 4});
  }

  static void addDetectionLayers(NetBuilder& b, const Map& in, const Map& pooled, const Map& box) {
    // Its 64 values stand in for the first two inputs of the detection output and match the 64
    // columns of the priors.
    const Map flat = b.layer(DROVA_LAYER_FLATTEN, {0, 2}, {in}, b.newMap({1, 1, 64}, kVector));
    const Map priors =
        b.layer(DROVA_LAYER_PRIORBOX, {1, 1, 1, 1, 1, 0.1f, 0.1f, 0.2f, 0.2f, 8, 8, 4, 4, 0.5, 2},
                {pooled, in}, b.newMap({1, 2, 64}, kMatrix));
    for (int i = 0; i < 3; ++i) b.list({2});
    b.layer(DROVA_LAYER_DETECTIONOUTPUT, {2, 0, 0.5, 10, 4, 0.1f, 3}, {flat, flat, priors},
            b.newMap({1, 4, 6}, kMatrix));
    const Map scores = b.newMap({2, 4, 4});
    // Recorded by hand because it has two outputs, while layer() takes one map. The four channels
    // are split into 2 and 2.
    b.record(DROVA_LAYER_SLICE,
             {b.read(in), {2}, b.written(scores), b.written(b.newMap({2, 4, 4})), {768}});
    b.layer(DROVA_LAYER_PROPOSAL, {4, 4, 10, 3, 0.7f, 1, 1, 1, 3}, {scores, in, box},
            b.newMap({1, 3, 4}, kMatrix));
    for (int i = 0; i < 2; ++i) b.list({1});
    b.layer(DROVA_LAYER_ROIPOOL, {0, 0.25, 2}, {in, box}, b.newMap({4, 2, 2}));
  }

  // The executor refuses the last layer, the unpooling, so that and the output are done by hand.
  Result buildAndRun(const Floats& proto, const std::vector<u8>& blob) const {
    const PST_DROVAINPIMGINF declared[] = {{.name = "in"}, {.name = "box"}};
    PST_DROVANETCL net;
    if (const Result failure = dvNetCreate({proto, blob, declared}, net)) return failure;
    const Floats box = {9, 9, 1, 12};
    // The output is the input joined to itself, hence twice the cube: 8 x 4 x 4 = 128 values.
    Floats output(2 * kCube.count());
    const std::array inputs = {bufferOf("in", input_, kCube), bufferOf("box", box, kBox)};
    const std::array outputs = {bufferOf("out", output, {8, 4, 4})};
    const Result result = dvNetForward({inputs, outputs}, *net);
    // Any other result is final, including kOk, which a changed word may bring about. Only the
    // expected refusal goes on to the steps by hand.
    if (result != DROVA_ERR_UNSUPPORTED_LAYER) return result;
    const PST_DROVALAYERUNIT& last = net->pstLayerUnitHead.back();
    if (const Result failure = last.pfnLayerRun(last, kOnCallingThread, nullptr)) return failure;
    return dvGetTheNetOutImgData(outputs, *net);
  }

  const Floats input_ = randomValues<float>(kCube.count(), 1);
  Floats proto_;
  std::vector<u8> blob_;
};

TEST_F(DamagedModel, IsRefusedWhenCutShortAnywhere) {
  const MutedLog muted;
  ASSERT_EQ(buildAndRun(proto_, blob_), kOk);
  // Starts with an empty proto and stops one word before the full one, which the check above has
  // shown to be accepted. The loop over the blob does the same byte by byte.
  for (auto end = proto_.begin(); end != proto_.end(); ++end) {
    ASSERT_EQ(buildAndRun({proto_.begin(), end}, blob_), DROVA_ERR_PROTO) << end - proto_.begin();
  }
  for (auto end = blob_.begin(); end != blob_.end(); ++end) {
    ASSERT_EQ(buildAndRun(proto_, {blob_.begin(), end}), DROVA_ERR_PARAM_SIZE)
        << end - blob_.begin();
  }
}

// Whatever the result: it is for the sanitizers to object.
TEST_F(DamagedModel, StaysWithinItsMemoryWithAnyWordChanged) {
  const MutedLog muted;
  // The word is changed in the fixture's own proto and put back afterwards, so that exactly one
  // word is wrong at a time.
  for (float& word : proto_) {
    const float intact = word;
    for (const float value :
         {intact - 1, intact + 1, 2 * intact, 0.f, 1.f, -1.f, 300.f, 1e30f, -1e30f, NAN}) {
      word = value;
      // Skips values that change nothing, such as twice 0. NaN is unequal to everything and
      // therefore is always run.
      if (value != intact) buildAndRun(proto_, blob_);
    }
    word = intact;
  }
  for (std::size_t place = 0; place < blob_.size(); place += sizeof(u32)) {
    // Counts, and floats that are huge, infinite or NaN.
    for (const u32 value : {0u, 3u, 0x7F000000u, 0xFF800000u, 0xFFFFFFFFu}) {
      // A fresh copy for each value keeps all other words of the blob intact.
      std::vector<u8> blob = blob_;
      MMemCpy(&blob[place], &value, sizeof value);
      buildAndRun(proto_, blob);
    }
  }
}

}  // namespace
}  // namespace lowlux::drova
