// What is remembered from one frame of a stream to the next.
#pragma once

#include <optional>

#include "facemask/colour/colour_bins.h"
#include "facemask/raster/raster.h"

namespace lowlux::facemask {

inline constexpr std::size_t kSlotCount = 20;

struct Slot {
  std::optional<Rect> rect;  // in the last frame's working picture
  bool passed = false;       // its last mask was plausible, and the colours are known
  int frames = 0;            // counted up to 5
  MaskColourHistogramPairSet colours;
};

struct Track {
  // Faces with 95 points are drawn from them, without a graph cut. No caller sets it.
  bool landmarkMode = false;
  i64 frameCount = 0;
  bool trackState = false;  // a face of the last frame passed
  std::array<Slot, kSlotCount> slots;
  MaskRaster<> historyPlane;  // the last frame's mask, at working size
  MaskRaster<> previousSkinMap;
};

}  // namespace lowlux::facemask
