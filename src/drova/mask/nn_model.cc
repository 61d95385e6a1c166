/*
 * Creates model contexts and runs them. NnModelCreate looks up the model's configuration, lets the
 * init function build the net and then adds the cleared input planes. NnModelRun wraps the
 * caller's bare pointers, and runByKind picks the further inputs and the way to run by the model's
 * kind. The context carries state between runs: forwardAndRemember rewrites the prior after a
 * successful pass, and some kinds feed it to the next one, so results can depend on the order of
 * the pictures.
 */
#include "drova/mask/nn_model.h"

#include <bit>

#include "drova/mask/net_buffers.h"
#include "drova/mask/two_stage.h"

namespace lowlux::drova {
namespace {

constexpr u8 kPremaskProto[] = {
#include "models/premask_proto.inc"
};
constexpr u8 kPremaskWeights[] = {
#include "models/premask_weights.inc"
};
constexpr Size kPremaskSize{112, 112};
// The engine takes this from each colour, so bytes from 0 to 255 count as -128 to 127.
constexpr float kPremaskMean = 128;

// NnModelRun exchanges the first two output planes of this model.
constexpr int kModelWithSwappedClasses = 25;
constexpr u8 kPriorOfClass1 = 127;

// A view of the caller's memory, which must hold channels * height * width floats.
nn::Tensor<float> outputOf(const NnModelContext& context, float* output) {
  const auto [size, channels] = context.config;
  return {output, {channels, size.height, size.width}};
}

// The order of `planes` matters: the first gets inputNames[1], the second inputNames[2], and there
// is no name for a third. Only the picture's data pointer is used, not its pitch, so it must have
// no gaps.
Result forward(NnModelContext& context, ConstPlane<u8> picture,
               std::initializer_list<const u8*> planes, float* output) {
  const Size size = context.config.size;
  std::vector inputs = {netBuffer(context.inputNames[0], picture.data, kColours, size)};
  for (const u8* plane : planes) {
    inputs.push_back(netBuffer(context.inputNames[inputs.size()], plane, 1, size));
  }
  return runNet(context.net, inputs, netBuffer(context.outputName, outputOf(context, output)),
                context.taskMode);
}

// The prior may itself be an input of the pass, so it is rewritten only after the net has run, and
// a failure leaves the old one in place.
Result forwardAndRemember(NnModelContext& context, ConstPlane<u8> picture,
                          std::initializer_list<const u8*> planes, float* output) {
  if (const Result failure = forward(context, picture, planes, output)) return failure;
  const nn::Tensor<float> classes = outputOf(context, output);
  const auto choice = [](float class0, float class1) {
    // A tie goes to class 1: scores of 0.3 and 0.3 give 127.
    return class0 - class1 <= 0 ? kPriorOfClass1 : 0;
  };
  mapSamples(context.prior, choice, classes.plane(0), classes.plane(1));
  return kOk;
}

// Here the picture goes in as planes of fractions from 0 to 1, and the task mode is fixed instead
// of taken from the context.
Result forwardFloats(NnModelContext& context, ConstPlane<u8> picture, float* output) {
  const FloatPlanes planes = fractionsOf(context.memory, picture, kColours);
  return runNet(context.net, std::array{netBuffer(context.inputNames[0], planes)},
                netBuffer(context.outputName, outputOf(context, output)), kInTasks);
}

Result runByKind(NnModelContext& context, ConstPlane<u8> picture, float* output) {
  const NnModelKind kind = NnModelGetKind(context.id);
  // Checked before any net runs, since the kinds that need a face depend on the owner having
  // filled `faces`.
  if (kind == kNoKind || (needsFace(kind) && context.faces.empty())) return kInvalidArgument;
  switch (kind) {
    case kImageOnly:
      return forward(context, picture, {}, output);
    case kTwoStage:
      // The two-stage kinds are handed only the first plane of the output.
      return NnModelForwardTwoStage(context, picture, outputOf(context, output).plane(0));
    case kFaceTwoStage:
      return NnModelForwardFace(context, picture, outputOf(context, output).plane(0));
    case kPriorAndWork:
      return NnModelForward3In(context, picture, output);
    case kWorkAndMask:
      return NnModelForward3InMask(context, picture, output);
    case kWork:
      return forward(context, picture, {context.work.data}, output);
    case kPremask:
      return NnModelForwardPremask(context, picture, output);
    case kFloatImage:
      return forwardFloats(context, picture, output);
    default:
      return kOk;
  }
}

}  // namespace

NnModelInit NnModelGetInitFunc() { return NnModelInitPremask; }

Result NnModelInitPremask(NnModelContext& context) {
  // The cast copies the bytes unchanged into properly aligned floats. It compiles only if their
  // number is a multiple of sizeof(float).
  const auto proto =
      std::bit_cast<std::array<float, sizeof kPremaskProto / sizeof(float)>>(kPremaskProto);
  return NnModelInitNet(context, kPremaskSize, kPremaskWeights, proto, "data", "premask", "topout",
                        kPremaskMean, /*scale=*/1);
}

Result NnModelInitNet(NnModelContext& context, Size size, Blob weights, Proto proto,
                      std::string_view firstInput, std::string_view secondInput,
                      std::string_view output, float mean, float scale) {
  // Inputs and outputs are later measured by the catalogue's size, so a net built for another size
  // is refused.
  if (size != context.config.size) return kInvalidArgument;
  context.inputNames[0] = firstInput;
  context.inputNames[1] = secondInput;
  context.outputName = output;
  const float means[] = {mean, mean, mean};
  const float scales[] = {scale, scale, scale};
  // The mean applies to the picture alone; the second input, a grey plane, sets none.
  const PST_DROVAINPIMGINF inputs[] = {{.name = firstInput,
                                        .iPixelFormat = kPixelBgr,
                                        .iMeanFlag = 1,
                                        .pfMean = means,
                                        .pfNorm = scales},
                                       {.name = secondInput, .iPixelFormat = kPixelGrey}};
  context.net = dvSuperNetInit(std::array{PST_DROVASUPERNETINF{proto, weights, inputs}});
  return context.net ? kOk : kErrNoNet;
}

Result NnModelForwardPremask(NnModelContext& context, ConstPlane<u8> picture, float* output) {
  return forwardAndRemember(context, picture, {context.prior.data}, output);
}

Result NnModelForward3In(NnModelContext& context, ConstPlane<u8> picture, float* output) {
  return forwardAndRemember(context, picture, {context.prior.data, context.work.data}, output);
}

Result NnModelForward3InMask(NnModelContext& context, ConstPlane<u8> picture, float* output) {
  return forwardAndRemember(context, picture, {context.work.data, context.mask.data}, output);
}

Result NnModelCreate(MemoryManager* memory, int id, NnModelInit init,
                     std::unique_ptr<NnModelContext>& context) {
  NnModelConfig config;
  // A context that already holds a model is refused, so that model is not lost.
  if (context || !init || NnModelGetConfig(id, config) != kOk) return kInvalidArgument;
  return reportingOutOfMemory([&] {
    auto built = std::make_unique<NnModelContext>();
    built->memory = memory;
    built->id = id;
    // The configuration must be in place before `init`, as NnModelInitNet compares its size with
    // it.
    built->config = config;
    if (const Result failure = init(*built)) return failure;
    // With a prior of 0 everywhere, the first run starts as if class 1 had been chosen nowhere.
    for (OwnedPlane<u8>* plane : {&built->prior, &built->work, &built->mask}) {
      *plane = {memory, config.size, 0};
    }
    // Handed over only when complete; after an earlier return or exception `built` frees
    // everything and the caller's pointer stays null.
    context = std::move(built);
    return kOk;
  });
}

Result NnModelRun(NnModelContext& context, const u8* input, float* output) {
  if (!input || !output) return kInvalidArgument;
  const auto [width, height] = context.config.size;
  // Width and pitch are both in bytes, 336 for a model 112 pixels wide.
  const Plane picture(input, kColours * width, height, kColours * width);
  const Result result = reportingOutOfMemory([&] { return runByKind(context, picture, output); });
  // Swapped only after success. A prior written during the run still follows the net's own order
  // of classes.
  if (result == kOk && context.id == kModelWithSwappedClasses) {
    const nn::Tensor<float> classes = outputOf(context, output);
    std::ranges::swap_ranges(classes.values(0), classes.values(1));
  }
  return result;
}

}  // namespace lowlux::drova
