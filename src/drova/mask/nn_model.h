// The model wrapper: a model of the catalogue with its net, from a picture to planes of floats.
// Pictures are planes of B, G and R bytes. A caller uses NnModelCreate, NnModelPrepareInput,
// NnModelRun and NnModelRelease, which do not throw; the helpers before them throw std::bad_alloc.
#pragma once

#include "base/image.h"
#include "base/owned_plane.h"
#include "drova/drova.h"
#include "drova/mask/catalogue.h"

namespace lowlux::drova {

inline constexpr int kColours = 3;
inline constexpr Result kErrNoNet = 5;

struct NnModelContext {
  MemoryManager* memory = nullptr;
  int id = 0;
  i32 taskMode = kOnCallingThread;
  NnModelConfig config;
  std::vector<Rect> faces;  // set by the owner, for the kinds that ask for them

  // Further inputs, of the model's size and all 0 at first.
  OwnedPlane<u8> prior;  // after a run, 127 where it chose class 1
  OwnedPlane<u8> work;
  OwnedPlane<u8> mask;

  // Set by the init function. The second net, its output and the stages are for two-stage kinds.
  SuperNet net;
  SuperNet secondNet;
  std::array<std::string, 3> inputNames;
  std::string outputName;
  std::string secondOutputName;
  Size firstStage;
  Size secondStage;
};

using NnModelInit = Result (*)(NnModelContext& context);

// The init function of the one model that is compiled in.
NnModelInit NnModelGetInitFunc();
Result NnModelInitPremask(NnModelContext& context);

// Builds a net that takes a picture, less `mean`, and a plane of bytes. `scale` is handed to the
// engine, but not switched on.
Result NnModelInitNet(NnModelContext& context, Size size, Blob weights, Proto proto,
                      std::string_view firstInput, std::string_view secondInput,
                      std::string_view output, float mean, float scale);

// These run the net on the picture and further planes, and then rewrite the context's prior.
Result NnModelForwardPremask(NnModelContext& context, ConstPlane<u8> picture, float* output);
Result NnModelForward3In(NnModelContext& context, ConstPlane<u8> picture, float* output);
Result NnModelForward3InMask(NnModelContext& context, ConstPlane<u8> picture, float* output);

// `context` must be null, and stays so after a failure.
[[nodiscard]] Result NnModelCreate(MemoryManager* memory, int id, NnModelInit init,
                                   std::unique_ptr<NnModelContext>& context);
inline void NnModelRelease(std::unique_ptr<NnModelContext>& context) { context.reset(); }

// Cuts an NV21, NV12 or BGR image to the box, resizes it and turns it clockwise by `angle` degrees,
// into a picture of the model's size without gaps. For the box's edges see resizesByArea.
[[nodiscard]] Result NnModelPrepareInput(const ImageRecord& source, std::optional<Rect> box,
                                         int angle, const NnModelContext& context, u8* input);

// Writes the model's channels as planes of its size, without gaps.
[[nodiscard]] Result NnModelRun(NnModelContext& context, const u8* input, float* output);

}  // namespace lowlux::drova
