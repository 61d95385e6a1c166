/*
 * Checks the mf_Vyn_ calls of the runtime on small networks built in memory. A text list goes
 * through modelFromList, which gives an image and its weights; a test then binds the pair itself
 * or lets BoundNet do it, sets the buffers and runs. Several tests reach into the image by offset,
 * so they depend on its layout and on the order in which the builder allocates. The fixture Passes
 * uses one buffer as input and output, which shows when a run reads and when it writes.
 */
#include "vynet/vynet.h"

#include <gmock/gmock.h>

#include <cstring>
#include <functional>
#include <sstream>

#include "layer_list.h"
#include "vynet/bound_net.h"
#include "vynet/runtime/device.h"
#include "vynet/runtime/memory/arena.h"
#include "vynet/runtime/memory/planner.h"
#include "vynet/runtime/passes.h"

namespace lowlux::vynet {
namespace {

using testing::ElementsAre;

Model modelOf(const std::string& text, const Floats& weights = {}) {
  std::istringstream list(text);
  return modelFromList(list, weights);
}

// Eight times its input, in three layers.
Model eightfold() {
  // Each add reads the x before it and then takes over the name, so an input of 1 becomes 2, 4 and
  // 8.
  return modelOf("input x channels=2 height=2 width=3\nadd x x x\nadd x x x\nadd x x x\noutput x");
}

u32 wordAt(const Bytes& bytes, u32 offset) {
  u32 word;
  std::memcpy(&word, &bytes[offset], sizeof(word));
  return word;
}

TEST(Vynet, AStoredModelHasItsWordsInTheirPlaces) {
  // The 61 weights are one filter over 3 x 4 x 5 inputs, 60 floats, and one bias.
  const auto [image, weights] = modelOf(
      "input x channels=3 height=4 width=5\ndense y x outputs=1\noutput y", Floats(61, 0.5f));
  // Byte offsets into the image, so a new field or another order of allocation moves them. The
  // weights take 128 bytes of header, 61 floats and 8 bytes of lead, 380 in all. The workspace
  // takes 240 bytes for the input, 16 for the single output float rounded up, and 40 to spare, 296
  // in all.
  const std::pair<u32, u32> words[] = {{0, image.size()},
                                       {4, 1},
                                       {8, 0},
                                       {16, 1},
                                       {20, 2},
                                       {28, 72},
                                       {44, 2},
                                       {48, 0},
                                       {72, 128 + 61 * 4 + 8},
                                       {88, 240 + 16 + 40},
                                       {108, 2},
                                       {156, 0x10000007},
                                       {200, weights.size()},
                                       {204, 8},
                                       {216, 8},
                                       {220, 0xC0000000},
                                       {232, 0x80000007},
                                       {232 + 8, 336},
                                       {232 + 72, 3},
                                       {336, 3},
                                       {336 + 4, 2},
                                       {336 + 16, 20},
                                       {336 + 28, 4},
                                       {336 + 56, 5}};
  for (const auto& [offset, word] : words) EXPECT_EQ(wordAt(image, offset), word) << offset;
  // Follows the second word of the op at 232 to its kernel object, whose class word must be an id
  // too.
  EXPECT_EQ(wordAt(image, wordAt(image, 232 + 4)), 0x80000000 | 107);
  EXPECT_EQ(wordAt(weights, 128), std::bit_cast<u32>(0.5f));

  const std::pair<u32, u32> sizes[] = {{1, image.size()}, {2, weights.size()}, {3, 296},
                                       {0x40000001, 296}, {0x80000004, 1},     {0x80000003, 0}};
  for (const auto& [code, size] : sizes) EXPECT_EQ(mf_Vyn_GetSize(image.data(), code), size);
  Version version;
  EXPECT_EQ(mf_Vyn_GetModelVersion(image.data(), weights.data(), &version), kOk);
  EXPECT_EQ(version, (Version{1, 2, 1, 72}));
  // Same version, but the pairing id in these weights belongs to another image.
  EXPECT_EQ(mf_Vyn_GetModelVersion(image.data(), eightfold().weights.data(), &version),
            kErrMismatch);
  mf_Vyn_GetVersion(&version);
  EXPECT_EQ(version, (Version{1, 2, 0, 156}));
}

// The arguments of one mf_Vyn_Init call, valid until a case spoils them. The order of the members
// matters: sizes are read from the model, and workspace points into block, so both must exist
// first.
struct Binding {
  VynNet& header() { return *reinterpret_cast<VynNet*>(model.image.data()); }

  Model model = eightfold();
  // More than the plan asks for, so a case can move the pointer up a byte and stay inside.
  Bytes block = Bytes(1024);
  u32 imageSize = model.image.size();
  u32 weightsSize = model.weights.size();
  u8* workspace = block.data();
  u32 workspaceSize = header().workspaceSize;
};

TEST(Vynet, BindsOnlyWhatBelongsTogether) {
  const struct {
    const char* name;
    std::function<void(Binding&)> change;
    Result result;
    // Some failures hand out the net all the same.
    bool setsHandle = false;
  } cases[] = {
      {"another build", [](Binding& b) { b.header().version.build = 53; }, kOk, true},
      {"unaligned workspace", [](Binding& b) { ++b.workspace; }, kOk, true},
      {"another format", [](Binding& b) { b.header().version.minor = 3; }, kErrMismatch},
      {"other weights", [](Binding& b) { ++b.header().pairingId; }, kErrMismatch},
      {"short image", [](Binding& b) { --b.imageSize; }, kErrMemory},
      {"short weights", [](Binding& b) { --b.weightsSize; }, kErrMemory},
      {"weights without header", [](Binding& b) { b.model.weights = Bytes(b.weightsSize = 8); },
       kErrMemory},
      {"short workspace", [](Binding& b) { --b.workspaceSize; }, kErrMismatch},
      {"no room to align",
       [](Binding& b) {
         // Size and header go down together and still agree; what is lost are the 40 spare bytes
         // from which aligning this start would be paid.
         ++b.workspace;
         b.header().workspaceSize = b.workspaceSize -= 40;
       },
       kErrMismatch},
      {"no workspace",
       [](Binding& b) {
         b.workspace = nullptr;
         b.workspaceSize = 0;
       },
       kErrArgument},
      {"no backend", [](Binding& b) { b.header().backendKey = 3; }, kErrNoBackend, true},
      {"a tensor that ends beyond the plan",
       [](Binding& b) {
         auto& plan = objectAt<VynMemPlanner>(&b.header(), b.header().planner);
         ++*std::ranges::max_element(elementsOf(&b.header(), plan.slots));
       },
       kErrMismatch, true},
      {"a range that starts beyond the workspace",
       [](Binding& b) {
         objectAt<FreeBlock>(&b.header(), b.header().workspaceFreeList.offset).offset = 4096;
       },
       kErrMismatch, true},
      {"an absurd zero point",
       [](Binding& b) {
         // The least i32 cannot be negated without overflow, so binding has to refuse it before a
         // kernel computes with it.
         const VynList& tensors = b.header().tensors;
         objectAt<VynTensor>(&b.header(), elementsOf(&b.header(), tensors)[1]).zeroPoint =
             std::numeric_limits<i32>::min();
       },
       kErrMismatch, true},
      {"the copy of a net that owned its workspace",
       [](Binding& b) { b.header().flags |= kOwnsWorkspace; }, kOk, true},
      {"unknown kernel",
       [](Binding& b) {
         // The input op is the first object the builder makes, hence at 232. The id is replaced in
         // its kernel object, not in the op itself.
         objectAt<u32>(&b.header(), objectAt<VynOp>(&b.header(), 232).opEnv) = kClassIdFlag | 653;
       },
       kErrArgument, true},
  };
  for (const auto& test : cases) {
    SCOPED_TRACE(test.name);
    Binding b;
    test.change(b);
    VynNet* net = nullptr;
    EXPECT_EQ(mf_Vyn_Init(&net, b.model.image.data(), b.imageSize, b.model.weights.data(),
                          b.weightsSize, b.workspace, b.workspaceSize, nullptr),
              test.result);
    EXPECT_EQ(net != nullptr, test.setsHandle);
    // Called with a null net too. After the case with kOwnsWorkspace it matters that the flag was
    // not taken over from the image: the workspace belongs to block and is not the net's to free.
    mf_Vyn_Release(net);
  }
}

TEST(Vynet, AnImageWithoutKernelsBindsOnceTheyAreGenerated) {
  Model model = oneLayer(OpType::kReLU, {{{1, 1, 1, 4}}});
  auto* net = reinterpret_cast<VynNet*>(model.image.data());
  for (const VynList& ops : {net->inputOps, net->middleOps, net->outputOps}) {
    objectAt<VynOp>(net, elementsOf(net, ops)[0]).opEnv = 0;
  }
  // The header is changed while net still points at the old bytes. The resize may move them, so
  // net must not be followed again until the next call has set it.
  model.image.resize(net->imageSize += 64);  // room for them
  ASSERT_EQ(mf_Vyn_InitOwnWorkspace(&net, model.image.data(), model.image.size(),
                                    model.weights.data(), model.weights.size(), nullptr),
            kErrArgument);
  // The handle is usable although the call failed: the tensors have their places, and binding
  // again must not move them.
  const VynTensor& tensor = objectAt<VynTensor>(net, elementsOf(net, net->tensors)[0]);
  const void* place = tensor.data;
  EXPECT_EQ(mf_Vyn_NetGenerateOpEnv(net), kOk);
  EXPECT_EQ(mf_Vyn_NetBind(net), kOk);
  EXPECT_EQ(tensor.data, place);

  Floats values = {-1, 2, -3, 4};
  mf_Vyn_SetInputBuffer(net, 0, values.data());
  mf_Vyn_SetOutputBuffer(net, 0, values.data());
  EXPECT_EQ(mf_Vyn_Forward(net, nullptr), kOk);
  EXPECT_EQ(values, (Floats{0, 2, 0, 4}));
  mf_Vyn_Release(net);
}

TEST(Vynet, RunsInAWorkspaceOfItsOwnUntilItIsReleased) {
  Model model = eightfold();
  VynNet* net = nullptr;
  ASSERT_EQ(mf_Vyn_InitOwnWorkspace(&net, model.image.data(), model.image.size(),
                                    model.weights.data(), model.weights.size(), nullptr),
            kOk);
  Floats values = counting(12);
  EXPECT_EQ(mf_Vyn_Forward(net, nullptr), kErrArgument);  // no buffers yet
  mf_Vyn_SetInputBuffer(net, 0, values.data());
  mf_Vyn_SetOutputBuffer(net, 0, values.data());
  // There is one output, so index 1 names nothing and the call must leave the net as it was.
  mf_Vyn_SetOutputBuffer(net, 1, nullptr);
  EXPECT_EQ(mf_Vyn_Forward(net, &values), kOk);
  EXPECT_EQ(net->externalData, &values);
  // The builder sets this flag in its models. Without it, a run that is given external data is
  // refused.
  net->flags &= ~kHasExternalData;
  EXPECT_EQ(mf_Vyn_Forward(net, &values), kErrUnsupported);
  EXPECT_EQ(mf_Vyn_Reserved17(net, nullptr), kErrUnsupported);

  EXPECT_EQ(mf_Vyn_Release(net), kOk);
  // A released net may still be named in a call: the setter returns, runs and a second release
  // answer kErrArgument, and the scale is 1, as for an output that does not exist.
  mf_Vyn_SetInputBuffer(net, 0, nullptr);
  EXPECT_EQ(mf_Vyn_Forward(net, nullptr), kErrArgument);
  EXPECT_EQ(mf_Vyn_Release(net), kErrArgument);
  EXPECT_EQ(mf_Vyn_GetOutputScale(net, 0), 1);
  // 11 times 8, so exactly one run reached the buffer; a second would have made it 704.
  EXPECT_EQ(values.back(), 88);
}

TEST(Vynet, InputsMayShrinkButNotGrow) {
  BoundNet bound(eightfold());
  VynNet* net = bound.net();
  std::array<i32, 4> dims = {-1, -1, -1, -1};
  // The zero keeps the height of 2. The shape is then 1 x 1 x 2 x 1, three dimensions without the
  // trailing one, and the limit of 3 leaves the last entry of dims untouched.
  mf_Vyn_SetInputShape(net, 0, std::array{1, 1, 0, 1, 1}.data());
  EXPECT_EQ(mf_Vyn_GetInputShape(net, 0, dims.data(), 3), 3);
  EXPECT_THAT(dims, ElementsAre(1, 1, 2, -1));

  mf_Vyn_SetInputShape(net, 0, std::array{1, 2, 1, 1, 1}.data());
  // Has no effect, since the output's shape follows from the input: 1 x 2 here, with a 0 behind it
  // because dims has room.
  mf_Vyn_SetOutputShape(net, 0, std::array{7, 7, 7, 7, 7}.data());
  EXPECT_EQ(mf_Vyn_GetOutputShape(net, 0, dims.data(), 4), 2);
  EXPECT_THAT(dims, ElementsAre(1, 2, 0, -1));
  EXPECT_EQ(bound.run({{1, 2}}), (Floats{8, 16}));

  // 16 values do not fit the place planned for 12. The second run fails as well, so a refusal must
  // not leave the new shapes looking accepted.
  mf_Vyn_SetInputShape(net, 0, std::array{1, 2, 2, 4, 1}.data());
  EXPECT_EQ(bound.forward({{}}), kErrMismatch);
  EXPECT_EQ(mf_Vyn_Forward(net, nullptr), kErrMismatch);
  mf_Vyn_SetInputShape(net, 0, std::array{1, 2, 2, 3, 1}.data());
  EXPECT_EQ(bound.run({Floats(12, 1)}), Floats(12, 8));
}

TEST(Vynet, TellsHowItsBytesAreQuantised) {
  BoundNet bound(oneLayer(OpType::kCopy, {{{}, {VYN_DATATYPE_U8, 0.5f, 3}}}, NoParams{}, {},
                          Encoding{VYN_DATATYPE_U8, 0.25f, 7}));
  VynNet* net = bound.net();
  EXPECT_THAT((std::array{mf_Vyn_GetInputScale(net, 0), mf_Vyn_GetOutputScale(net, 0),
                          mf_Vyn_GetOutputScale(net, 1)}),
              ElementsAre(0.5f, 0.25f, 1));
  EXPECT_THAT((std::array{mf_Vyn_GetInputZeroPoint(net, 0), mf_Vyn_GetOutputZeroPoint(net, 0),
                          mf_Vyn_GetInputZeroPoint(net, 1)}),
              ElementsAre(3, 7, 0));
}

// A net with a buffer that is both its input and its output.
class Passes : public testing::Test {
 protected:
  Passes() {
    mf_Vyn_SetInputBuffer(net, 0, values.data());
    mf_Vyn_SetOutputBuffer(net, 0, values.data());
  }
  static auto positionOf(const VynProgress& progress) {
    return std::array<u32, 3>{progress.op, progress.list, progress.state};
  }

  BoundNet bound{eightfold()};
  VynNet* net = bound.net();
  Floats values = Floats(12, 1);
  VynProgress progress;
};

TEST_F(Passes, ARunPausesWhenAskedAndGoesOnFromThere) {
  // Asks for a pause after each op, so each call below advances by one.
  const VynProgressCallback always = {[](VynProgress* record) { record->pauseRequest = 1; }};
  for (int op = 0; op < 4; ++op)
    EXPECT_EQ(mf_Vyn_NetForwardResumable(net, nullptr, &progress, &always), kPaused);
  // The input op and three adds are done, and op 3 of list 1 is the place behind the last add. The
  // output op is still to come, so the buffer keeps its ones.
  EXPECT_THAT(positionOf(progress), ElementsAre(3, 1, 1));
  EXPECT_EQ(values, Floats(12, 1));
  // The input was read in the first call, so the fives change nothing: the result is 8, not 40.
  values.assign(12, 5);
  EXPECT_EQ(mf_Vyn_NetForwardResumable(net, nullptr, &progress, nullptr), kOk);
  EXPECT_EQ(values, Floats(12, 8));
}

TEST_F(Passes, AKernelThatPausesRunsAgainAndOneThatFailsEndsTheRun) {
  // Static because the lambdas below become plain function pointers, which cannot capture.
  static Result answer;
  static VynOpEnvClass scripted;
  static const VynDeviceInterface* real;
  real = net->device->interface;
  scripted = *classOf<VynOpEnvClass>(net, bound.layer().op().opEnv);
  scripted.forward = [](const Layer&) { return answer; };
  VynDeviceInterface interface = *real;
  interface.findKernelClass = [](u32 id) {
    return id == scripted.id ? &scripted : real->findKernelClass(id);
  };
  const VynDevice device = {&interface, 2};
  const VynDevice* original = std::exchange(net->device, &device);

  // A kernel that pauses keeps the position at its own op, so the next call runs it again; an
  // error sets the position back to the start.
  for (const Result result : {kPaused, kPaused, kErrBuffer}) {
    answer = result;
    EXPECT_EQ(mf_Vyn_NetForwardResumable(net, nullptr, &progress, nullptr), result);
    EXPECT_THAT(positionOf(progress),
                result == kPaused ? ElementsAre(0, 1, 1) : ElementsAre(0, 0, 0));
  }
  // The replacement device is local and must be gone from the net before the fixture takes it
  // down.
  net->device = original;
}

TEST_F(Passes, AParameterIsSetByItsKey) {
  // The parameters lie right behind the op, the method first. Keys and values are paired by index,
  // and a value is the offset of the word to set.
  const Offset method = bound.layer(2).opOffset() + sizeof(VynOp);
  mf_Vyn_List_Insert(net, &net->parameterKeys, 0, 17);
  mf_Vyn_List_Insert(net, &net->parameterValues, 0, method);
  EXPECT_EQ(mf_Vyn_NetGetParam(net, 17), method);
  EXPECT_EQ(mf_Vyn_NetGetParam(net, 18), 0u);
  ASSERT_EQ(mf_Vyn_NetPrepare(net), kOk);
  // The layer sums already, so the first value is no change and leaves the flag clear; the product
  // raises it.
  for (const i32 value : {VYN_ELTWISEMETHOD_SUM, VYN_ELTWISEMETHOD_PROD}) {
    mf_Vyn_NetSetParam(net, 17, &value, VYN_DATATYPE_INT32);
    EXPECT_EQ((net->flags & kShapesChanged) != 0, value == VYN_ELTWISEMETHOD_PROD);
  }
  EXPECT_EQ(mf_Vyn_NetForward(net, nullptr), kOk);
  // 1 + 1 = 2, 2 + 2 = 4, and 4 x 4 = 16 in the changed third layer.
  EXPECT_EQ(values, Floats(12, 16));
}

TEST(Vynet, AParameterCannotEnlargeATensorBeyondItsPlace) {
  BoundNet bound(oneLayer(OpType::kUpSample, {{{1, 1, 1, 2}}}));
  VynNet* net = bound.net();
  const Offset factor = bound.layer().opOffset() + sizeof(VynOp) + offsetof(UpSampleParams, factor);
  mf_Vyn_List_Insert(net, &net->parameterKeys, 0, 17);
  mf_Vyn_List_Insert(net, &net->parameterValues, 0, factor);
  // The factor 2 comes after the refused 9 to show that a refusal does not spoil the net for good.
  for (const i32 value : {1, 9, 2}) {
    mf_Vyn_NetSetParam(net, 17, &value, VYN_DATATYPE_INT32);
    EXPECT_EQ(bound.forward({{}}), value <= 2 ? kOk : kErrMismatch) << value;
  }

  const Floats input(2);
  mf_Vyn_SetInputBuffer(net, 0, input.data());
  VynProgress progress;
  const VynProgressCallback always = {[](VynProgress* record) { record->pauseRequest = 1; }};
  EXPECT_EQ(mf_Vyn_NetForwardResumable(net, nullptr, &progress, &always), kPaused);
  // Changed during the pause, when the run has already begun, so resuming has to check the shapes
  // anew.
  mf_Vyn_NetSetParam(net, 17, std::array{9}.data(), VYN_DATATYPE_INT32);
  EXPECT_EQ(mf_Vyn_NetForwardResumable(net, nullptr, &progress, nullptr), kErrMismatch);

  mf_Vyn_NetSetParam(net, 17, std::array{2}.data(), VYN_DATATYPE_INT32);
  static VynNet* running;
  running = net;
  const VynProgressCallback enlarge = {[](VynProgress*) {
    mf_Vyn_NetSetParam(running, 17, std::array{9}.data(), VYN_DATATYPE_INT32);
    // Asking for the output shape brings the shapes up to date inside the callback. The run cannot
    // count on finding a pending change afterwards and must notice that the tensor has outgrown
    // its place.
    mf_Vyn_GetOutputShape(running, 0, nullptr, 0);
  }};
  progress = {};
  EXPECT_EQ(mf_Vyn_NetForwardResumable(net, nullptr, &progress, &enlarge), kErrMismatch);
}

TEST(Vynet, AbsurdParametersEndInACode) {
  const struct {
    OpType type;
    std::function<void(const Layer&)> change;
    Result result;
  } cases[] = {
      {OpType::kConvolution,
       [](const Layer& layer) {
         auto& filter = layer.params<ConvolutionParams>().filter;
         filter.padType = kPadSame;
         filter.kernel = {1, 3};
         // The filter spans 2 x 1073741822 + 1 = 2147483645 columns, so adding just the input
         // width of 4 leaves the range of i32.
         filter.dilation = {1, 1073741822};
       },
       kErrMemory},
      {OpType::kUpSample,
       [](const Layer& layer) { layer.params<UpSampleParams>().factor = 1 << 30; }, kErrMismatch},
      {OpType::kInnerProduct,
       [](const Layer& layer) {
         auto& params = layer.params<InnerProductParams>();
         // Channels times height times the four bytes of a float passes 2^63, yet the width of 0
         // makes the tensor empty, and the run succeeds with nothing to write.
         params.channels = 1082130432;
         params.height = std::numeric_limits<i32>::max();
         params.width = 0;
       },
       kOk},
  };
  for (const auto& [type, change, result] : cases) {
    SCOPED_TRACE(static_cast<u32>(type));
    BoundNet bound(oneLayer(type, {{{1, 1, 1, 4}}}, NoParams{}, {Blob(Floats(12, 1))}));
    change(bound.layer());
    Floats values(4);
    mf_Vyn_SetInputBuffer(bound.net(), 0, values.data());
    mf_Vyn_SetOutputBuffer(bound.net(), 0, values.data());
    EXPECT_EQ(mf_Vyn_Forward(bound.net(), nullptr), result);
  }
}

TEST_F(Passes, AnOpWithoutItsTensorsDoesNotRun) {
  bound.layer().op().inputs.count = 0;
  EXPECT_EQ(mf_Vyn_Forward(net, nullptr), kErrArgument);
}

TEST_F(Passes, DeletedObjectsGoBackToTheArena) {
  EXPECT_EQ(mf_Vyn_NetDeleteObjects(net), kOk);
  EXPECT_EQ(net->tensors.count + net->inputOps.count + net->middleOps.count + net->outputOps.count,
            0u);
  // One block for four tensors, at the place of the first op, shows that the freed pieces have
  // joined up again.
  EXPECT_EQ(mf_Vyn_Arena_Alloc(net, 4 * sizeof(VynTensor)), 232u);
}

// Every kind of layer that the face networks have.
TEST(Vynet, ANetGivesTheSameBitsOnEveryProcessor) {
  // In the order of the list: 4 x 3 x 9 filters and 4 biases, 4 x 9 with 4 biases and 4 slopes, 4
  // x 4 and 4, and 3 x 4 and 3.
  Floats weights(112 + 44 + 20 + 15);
  // The remainders 0 to 18 give weights from -8/23 to 10/23. The cast comes first because an
  // unsigned difference would wrap.
  for (u32 i = 0; i < weights.size(); ++i) weights[i] = (static_cast<int>(i * 37 % 19) - 8) / 23.0f;
  BoundNet net(modelOf(R"(
      input x channels=3 height=8 width=8
      conv a x outputs=4 kernel=3 stride=2 pad=1 relu
      conv b a outputs=4 kernel=3 pad=1 groups=4 prelu
      maxpool b b kernel=2
      conv b b outputs=4
      upsample b b
      add a a b relu6
      avgpool a a
      dense a a outputs=3
      softmax p a
      concat all a p
      output all)",
                       weights));
  Floats input = counting(192);
  for (float& value : input) value = std::fmod(value * 7, 11.0f) / 9 - 0.5f;
  std::vector<u32> bits;
  // Compares bit patterns, so a difference in the last place fails. The first three values come
  // from the dense layer, the other three from its softmax.
  for (const float value : net.run({input})) bits.push_back(std::bit_cast<u32>(value));
  EXPECT_THAT(bits,
              ElementsAre(0x3E135E18, 0xBE75BE87, 0xBF1FB6CB, 0x3EEEAB22, 0x3EA294C6, 0x3E5D8033));
}

}  // namespace
}  // namespace lowlux::vynet
