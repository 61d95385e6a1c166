// Models of two nets. The first segments the whole picture, coarsely. The second gets a crop of the
// picture and of a trimap (255 sure, 127 uncertain, 0 background), and settles what is uncertain.
// The output has the picture's size and lies in 0 .. 1. They throw std::bad_alloc.
#pragma once

#include "drova/mask/nn_model.h"

namespace lowlux::drova {

// Crops to all that is not background.
Result NnModelForwardTwoStage(NnModelContext& context, ConstPlane<u8> picture, Plane<float> output);

// Crops to the head of the largest face, and keeps the first net's answer elsewhere.
Result NnModelForwardFace(NnModelContext& context, ConstPlane<u8> picture, Plane<float> output);

// The answers of both nets. `fine` has the size of the second stage and shows `box`, which includes
// its right and bottom. Without a face in the picture both are all 0.
Result NnModelForwardFaceRefine(NnModelContext& context, ConstPlane<u8> picture, Plane<u8> coarse,
                                Plane<u8> fine, Rect& box);

}  // namespace lowlux::drova
