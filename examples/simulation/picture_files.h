// Pictures in and out. Failures are thrown as std::runtime_error.
#pragma once

#include <string>

#include "simulation/camera.h"

namespace simulation {

// A PNG or JPEG picture as it might look at night: dimmed, with its whites turned into lights.
// It is scaled to cover the given size.
Scene sceneFromPicture(const std::string& path, int width, int height);

void writePng(Frame& frame, const std::string& path);

struct Look {
  double brightness;  // mean luma, 0..255
  double noise;       // its deviation in smooth areas, in the same levels
};

Look judge(Frame& frame);

}  // namespace simulation
