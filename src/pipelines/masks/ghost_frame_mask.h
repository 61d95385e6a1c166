#pragma once

#include "pipelines/masks/ghost_scene.h"

namespace lowlux {

// 255 on and around the places where `frame` shows something other than `baseline`, else 0. The
// evidence is `census`, the ghost detector's map of the two, their matched lumas and their colours.
OwnedPlane<u8> ghostFrameMask(const GhostScene& scene, int frame, int baseline,
                              ConstPlane<u8> census);

}  // namespace lowlux
