#include "pipelines/dispatcher.h"

#include "base/release.h"

namespace lowlux {

const VersionInfo& getCoreVersion() {
  static constexpr VersionInfo kVersion{.major = 1,
                                        .minor = 0,
                                        .build = LOWLUX_BUILD,
                                        .revision = LOWLUX_REVISION,
                                        .version = LOWLUX_MAKER "_LOWLUX_1.0." LOWLUX_BUILD_TEXT,
                                        .buildDate = LOWLUX_BUILD_DATE,
                                        .legalNotice = LOWLUX_LEGAL_NOTICE};
  return kVersion;
}

Result runFusionPipeline(const FusionCoreContext&, const FrameList&, const ImageRecord&,
                         CoreParams&, const FaceList&, Rect*) {
  return kUnsupported;
}

}  // namespace lowlux
