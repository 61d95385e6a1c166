// A hand-held phone camera, as far as the library can tell. The same shots on every machine.
#pragma once

#include <cstdint>
#include <vector>

#include "lowlux.h"
#include "simulation/scene.h"

namespace simulation {

// An NV21 image of even size that owns its pixels.
class Frame {
 public:
  Frame(int width, int height);

  ImageRecord record();

  int width() const { return width_; }
  int height() const { return height_; }
  std::uint8_t& luma(int x, int y) { return bytes_[std::size_t(y) * width_ + x]; }
  // The V and U bytes that belong to a pixel.
  std::uint8_t* chroma(int x, int y) { return &luma(x & ~1, height_ + y / 2); }

  friend bool operator==(const Frame&, const Frame&) = default;

 private:
  int width_;
  int height_;
  std::vector<std::uint8_t> bytes_;
};

// The bracket that phones send, in sixths of a stop.
inline const std::vector<float> kUsualEvs = {-18, -12, -6, 0, 6, 6, 6, 6};

// One frame per EV, of the scene's size, each shaken a little and as noisy as the ISO makes it.
std::vector<Frame> shootBurst(const Scene& scene, const std::vector<float>& evs, int iso);

}  // namespace simulation
