#pragma once

#include <optional>

#include "base/result.h"
#include "facedetect/face_detector.h"
#include "gloaming/control/params.h"
#include "pipelines/capture.h"

namespace lowlux {

// Has the denoising engine merge the brightest frames of a burst into the reference, and cleans the
// frame below it. The engine's codes pass through: a group of one frame gives kInvalidArgument.
// Pipeline A's form, setupReferenceGroup, first looks for a face and its person.
[[nodiscard]] Result mergeReferenceGroup(Capture& capture);

// What pipeline A has found in the group's first frame before it merges.
struct Portrait {
  facedetect::DetectedFace face;  // on the frame's thumbnail
  OwnedPlane<u8> personMask;      // the network's, at full size
};

// The stage from there on.
[[nodiscard]] Result mergeAroundPortrait(Capture& capture, std::optional<Portrait> portrait);

// What the engine is told for the group, and for the frame below it.
gloaming::GloamingParams paramsForGroup(const Capture& capture,
                                        const std::optional<Portrait>& portrait);
gloaming::GloamingParams paramsForFrameBelow(const Capture& capture,
                                             gloaming::GloamingParams groupParams);

}  // namespace lowlux
