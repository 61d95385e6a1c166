#pragma once

#include "pipelines/capture.h"

namespace lowlux {

// The last touches to the composed picture, in place: block denoiser, mask refiner, sharpening.
void finishPicture(Capture& capture);

}  // namespace lowlux
