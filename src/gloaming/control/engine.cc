// A STAND-IN behind real entry checks: the first frame stands for the merged one, no scene has a
// distinct region, and the post-process changes nothing.
#include "gloaming/control/engine.h"

#include <algorithm>

#include "base/release.h"

namespace lowlux {
namespace {

constexpr int kSmallestMergedSide = 100;

bool canMerge(GloamingFrameList frames, const ImageRecord& output) {
  const auto isLikeOutput = [&](const ImageRecord& frame) {
    return frame.u32Format == output.u32Format && sizeOf(frame) == sizeOf(output);
  };
  return frames.size() >= 2 && frames.size() <= kGloamingMaxFrames &&
         std::ranges::all_of(frames, isLikeOutput) &&
         (isSemiPlanar420(output.u32Format) || output.u32Format == kP010Lsb) &&
         output.i32Width % 2 == 0 && output.i32Height % 2 == 0;
}

}  // namespace

struct GloamingContext {};

void GloamingDestroy::operator()(GloamingContext* context) const { delete context; }

const VersionInfo& GloamingGetVersion() {
  static constexpr VersionInfo kVersion{.major = 2,
                                        .minor = 2,
                                        .build = 12523,
                                        .revision = 159,
                                        .version = LOWLUX_MAKER "_Gloaming_2.2.0.159",
                                        .buildDate = "11/04/2022",
                                        .legalNotice = LOWLUX_LEGAL_NOTICE};
  return kVersion;
}

Result GloamingCreate(MemoryManager*, GloamingHandle& out) {
  return reportingOutOfMemory([&] {
    out.reset(new GloamingContext);
    return kOk;
  });
}

Result GloamingCheckScene(GloamingContext&, const ImageRecord& image, int) {
  return image.u32Format == kGray8 ? kOk : kUnsupported;
}

Result GloamingProcess(GloamingContext&, GloamingParams& params, GloamingFrameList frames,
                       const ImageRecord& output) {
  if (frames.empty()) return kInvalidArgument;
  const Size size = sizeOf(frames.front());
  const bool isTiny = std::min(size.width, size.height) < kSmallestMergedSide;
  if (!isTiny && !canMerge(frames, output)) return kInvalidArgument;
  params.refIndex = 0;
  params.validRect = Rect::of(size);
  return wicken::imageCopy(frames.front(), output);
}

Result GloamingPostProcess(GloamingContext&, const GloamingParams&, const ImageRecord&) {
  return kOk;
}

}  // namespace lowlux
