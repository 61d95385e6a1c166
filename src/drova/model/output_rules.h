// What each type of layer asks of the shape and the place of its output.
#pragma once

#include "drova/model/net.h"

namespace lowlux::drova {

// Sets `workShape` where a padded or uncropped copy of a map belongs to the layer. The plan has
// room for it and refuses one that is too large; the kernels do without. DROVA_ERR_PROTO for a
// layer that breaks a rule, DROVA_ERR_INVALID_PARAM for a pooling of an unknown framework.
Result checkLayerOutput(const PST_DROVALAYERUNIT& unit, i32 iFramework,
                        std::optional<nn::Shape>& workShape);

}  // namespace lowlux::drova
