/*
 * Turns a picture file into a scene, writes a frame as a PNG and measures a frame's brightness and
 * noise. Loading dims the whole picture at its own size, then resamples it around its centre; the
 * resulting scene holds only still light. Writing and measuring leave the frame's pixels
 * unchanged.
 */
#include "simulation/picture_files.h"

#include <stb_image.h>
#include <stb_image_write.h>

#include <cmath>
#include <memory>
#include <stdexcept>

namespace simulation {
namespace {

Scene loadDimmed(const std::string& path) {
  int width = 0, height = 0;
  const std::unique_ptr<float, void (*)(void*)> linear(
      stbi_loadf(path.c_str(), &width, &height, nullptr, 3), stbi_image_free);
  // Scene::sample() reads a right and a lower neighbour, so both sides need 2 pixels.
  if (!linear || width < 2 || height < 2) throw std::runtime_error("cannot read " + path);

  Scene scene(width, height);
  const float* rgb = linear.get();
  for (Light& light : scene.still) {
    const float whiteness = std::min(0.3f * rgb[0] + 0.6f * rgb[1] + 0.1f * rgb[2], 1.f);
    // The eighth power lifts only what is nearly white: white gets a factor of 3.15, a grey of 0.5
    // just 0.16.
    light = Light{rgb[0], rgb[1], rgb[2]} * (0.15f + 3 * std::pow(whiteness, 8.f));
    rgb += 3;
  }
  return scene;
}

}  // namespace

Scene sceneFromPicture(const std::string& path, int width, int height) {
  const Scene picture = loadDimmed(path);
  // The smaller ratio fills the target and crops the rest: 4000 x 3000 into 2000 x 1000 gives 2
  // and drops 500 rows each at top and bottom.
  const float step = std::min(float(picture.width) / width, float(picture.height) / height);
  Scene scene(width, height);
  for (int y = 0; y < height; ++y) {
    for (int x = 0; x < width; ++x) {
      scene.at(x, y) = picture.sample(picture.width / 2 + (x - width / 2) * step,
                                      picture.height / 2 + (y - height / 2) * step);
    }
  }
  return scene;
}

void writePng(Frame& frame, const std::string& path) {
  std::vector<std::uint8_t> rgb;
  for (int y = 0; y < frame.height(); ++y) {
    for (int x = 0; x < frame.width(); ++x) {
      const float v = frame.chroma(x, y)[0] - 128.f;
      const float u = frame.chroma(x, y)[1] - 128.f;
      for (const float tint : {1.402f * v, -0.344f * u - 0.714f * v, 1.772f * u}) {
        rgb.push_back(std::uint8_t(std::clamp(frame.luma(x, y) + tint + 0.5f, 0.f, 255.f)));
      }
    }
  }
  if (!stbi_write_png(path.c_str(), frame.width(), frame.height(), 3, rgb.data(), 0)) {
    throw std::runtime_error("cannot write " + path);
  }
}

// The diagonal difference of four pixels cancels flat areas, slopes and straight edges; its median
// ignores the corners that are left. The pixels lie apart, so that blurred noise still counts.
Look judge(Frame& frame) {
  constexpr int kApart = 3;
  // Combining four independent pixels doubles the deviation, and the median of absolute normal
  // noise is 0.6745 of it.
  constexpr double kMedianOfUnitNoise = 2 * 0.6745;
  double sum = 0;
  std::vector<int> differences;
  for (int y = kApart; y < frame.height(); y += 2) {
    for (int x = kApart; x < frame.width(); x += 2) {
      sum += frame.luma(x, y);
      differences.push_back(std::abs(frame.luma(x, y) - frame.luma(x - kApart, y) -
                                     frame.luma(x, y - kApart) +
                                     frame.luma(x - kApart, y - kApart)));
    }
  }
  std::ranges::sort(differences);
  const auto median = differences.begin() + differences.size() / 2;
  const auto ties = std::ranges::equal_range(differences, *median);
  // Differences are whole numbers, so ties count as spread evenly over half a level either side:
  // 0, 1, 1, 2 gives 1 - 0.5 + 1 / 2 = 1.
  const double exactMedian = *median - 0.5 + double(median - ties.begin()) / ties.size();
  return {sum / differences.size(), std::max(exactMedian, 0.0) / kMedianOfUnitNoise};
}

}  // namespace simulation
