// Smooths an image and keeps the edges of another, the guide. In every window the output is a
// linear function of the guide, fitted to the input; a pixel takes the mean of its windows'
// functions. Guide and input are each kGray8 or kBgr24. For single planes of many
// depths there is another, in imagelib/filters/guided_filter.h.
//
// Create a context, Prepare it with a guide, then Run it on any number of inputs.
#pragma once

#include <array>

#include "base/image.h"
#include "base/owned_plane.h"

namespace lowlux::gloaming {

enum class GuidedFilterMode : u32 {
  kFullSize = 1,
  kSubsampled = 2,  // the functions are fitted at a reduced size and enlarged
};

struct GuidedFilterParams {
  int radius = 5;       // of the windows, at full size
  float eps = 650.25f;  // a variance of the guide well below this is smoothed over
  int subsample = 4;    // what kSubsampled divides sizes and the radius by
};

constexpr GuidedFilterParams GuidedFilterDefaults() { return {}; }

struct GuidedFilterContext {
  // What is known of each channel of an image.
  struct Channels {
    std::array<OwnedPlane<u8>, 3> full;
    std::array<OwnedPlane<u8>, 3> reduced;
    std::array<OwnedPlane<float>, 3> mean;
  };

  MemoryManager* memory = nullptr;
  GuidedFilterMode mode = GuidedFilterMode::kFullSize;
  int radius = 0;  // at the reduced size
  int guideChannels = 0;
  int inputChannels = 0;
  Channels guide{};
  // The upper triangle of the inverse of the channels' covariances, row by row.
  std::array<OwnedPlane<float>, 6> inverse{};
};

// kInvalidArgument for an unknown mode.
[[nodiscard]] Result GuidedFilterCreate(MemoryManager* memory, GuidedFilterContext& context,
                                        GuidedFilterMode mode);

// Replaces an earlier guide. kUnsupported for its format; kInvalidArgument for other than 1 or 3
// input channels, parameters not above 0, or a guide that is empty, also once it is reduced.
[[nodiscard]] Result GuidedFilterPrepare(GuidedFilterContext& context, const ImageRecord& guide,
                                         const GuidedFilterParams& params, int inputChannels);

// One channel rounds, three truncate. `output` may be `input`. kUnsupported when neither format is
// known; kInvalidArgument unless both have one format and pitch, and what was prepared for.
[[nodiscard]] Result GuidedFilterRun(const GuidedFilterContext& context, const ImageRecord& input,
                                     ImageRecord output);

// Gives the memory back before the context ends.
inline void GuidedFilterRelease(GuidedFilterContext& context) { context = {}; }

}  // namespace lowlux::gloaming
