/*
 * Simulates a burst from a hand-held camera. Each pixel is looked up in the scene through a
 * slightly shifted and turned view, gets sensor noise while still in linear light, and is then
 * tone-mapped and stored as NV21. Frames are independent tasks that share only the scene, which
 * they read. Random numbers are seeded by the frame's index, so equal arguments give equal bursts.
 */
#include "simulation/camera.h"

#include <array>
#include <cmath>
#include <future>
#include <random>

namespace simulation {
namespace {

// The share of the scene that a frame shows, so that no shake looks past its edge.
constexpr float kFieldOfView = 0.98f;

// Light to the 0..255 of a display.
class ToneCurve {
 public:
  ToneCurve() {
    for (int i = 0; i <= kSteps; ++i) {
      const double v = double(i) / kSteps;
      // The sRGB transfer curve, straight near black and a power above. Tabulating it saves a call
      // to pow for each channel of each pixel.
      levels_[i] = float(255 * (v < 0.0031308 ? 12.92 * v : 1.055 * std::pow(v, 1 / 2.4) - 0.055));
    }
  }

  // Clamping keeps the index within the table and cuts off overexposed light and negative noise. A
  // light of 0.5 reads entry 8191, about level 187.
  float operator()(float light) const { return levels_[int(std::clamp(light, 0.f, 1.f) * kSteps)]; }

 private:
  static constexpr int kSteps = 16383;
  std::array<float, kSteps + 1> levels_;
};

// Photon noise and read noise.
class Sensor {
 public:
  Sensor(float ev, int iso, int seed)
      : exposure_(float(std::exp2(ev / 6.0))), gain_(iso / 800.f), random_(seed) {}

  Light read(Light light) {
    // One 64-bit draw serves all three channels, 21 bits each, so their noise does not share bits.
    const std::uint64_t dice = random_();
    return {read(light.r, dice), read(light.g, dice >> 21), read(light.b, dice >> 42)};
  }

 private:
  float read(float light, std::uint64_t dice) const {
    const int threeDice = (dice & 127) + (dice >> 7 & 127) + (dice >> 14 & 127);
    // Three values from 0 to 127 average 190.5 in sum, with a deviation of about 64. The result is
    // close to a normal distribution, but ends near 3 deviations.
    const float normal = (threeDice - 190.5f) / 64;
    const float signal = light * exposure_;
    // The variance grows with the signal for photons and with the gain alone for reading. At gain
    // 2 and signal 0.5 it is 0.000804, a deviation of about 0.028.
    return signal + normal * std::sqrt(gain_ * (8e-4f * signal + 1e-6f * gain_));
  }

  const float exposure_;
  const float gain_;
  std::mt19937_64 random_;
};

// Where the trembling hand points in one frame.
struct Pose {
  Pose(const Scene& scene, int frame) {
    std::mt19937 random(frame + 100);
    // Gives a value from -limit to +limit in 2001 steps. At a width of 4000, shifts reach 12
    // pixels.
    const auto upTo = [&](float limit) { return limit * (random() % 2001 / 1000.f - 1); };
    shiftX = upTo(0.003f * scene.width);
    shiftY = upTo(0.003f * scene.width);
    turn = upTo(0.002f);
  }

  float shiftX, shiftY, turn;
};

// The half rounds to the nearest level. Clamping comes before the cast, which is undefined for
// values that a byte cannot hold.
std::uint8_t toByte(float level) { return std::uint8_t(std::clamp(level + 0.5f, 0.f, 255.f)); }

Frame shoot(const Scene& scene, int index, float ev, int iso) {
  const ToneCurve tone;
  const Pose pose(scene, index);
  Sensor sensor(ev, iso, index);
  const auto pixel = [&](int x, int y) {
    const float dx = x - scene.width / 2;
    const float dy = y - scene.height / 2;
    // A small-angle rotation about the centre. At 4000x3000 the left edge lies 1960 from the
    // centre; 12 of shift and 3 of turn make 1975, still within 2000.
    const float sceneX = scene.width / 2 + kFieldOfView * dx + pose.shiftX - pose.turn * dy;
    const float sceneY = scene.height / 2 + kFieldOfView * dy + pose.shiftY + pose.turn * dx;
    const Light still = scene.sample(sceneX, sceneY);
    const Light raw =
        sensor.read(scene.moving ? scene.moving(still, sceneX, sceneY, index) : still);
    return Light{tone(raw.r), tone(raw.g), tone(raw.b)};
  };
  const auto lumaOf = [](Light c) { return 0.299f * c.r + 0.587f * c.g + 0.114f * c.b; };

  Frame frame(scene.width, scene.height);
  // Walks in blocks of 2x2, which share one chroma pair, so width and height must be even.
  for (int y = 0; y < scene.height; y += 2) {
    for (int x = 0; x < scene.width; x += 2) {
      Light mean;
      for (int i = 0; i < 4; ++i) {
        const Light colour = pixel(x + i % 2, y + i / 2);
        frame.luma(x + i % 2, y + i / 2) = toByte(lumaOf(colour));
        mean = mean + colour * 0.25f;
      }
      // NV21 stores V before U. The divisors scale the differences to the byte range: full red has
      // luma 76 and just reaches 255.
      frame.chroma(x, y)[0] = toByte(128 + (mean.r - lumaOf(mean)) / 1.402f);
      frame.chroma(x, y)[1] = toByte(128 + (mean.b - lumaOf(mean)) / 1.772f);
    }
  }
  return frame;
}

}  // namespace

Frame::Frame(int width, int height)
    : width_(width), height_(height), bytes_(std::size_t(width) * height * 3 / 2) {}

ImageRecord Frame::record() {
  // A chroma row holds half as many pairs of two bytes, so its pitch equals the luma's.
  return {CRV_LX_FORMAT_NV21, width_, height_, {&luma(0, 0), chroma(0, 0)}, {width_, width_}};
}

std::vector<Frame> shootBurst(const Scene& scene, const std::vector<float>& evs, int iso) {
  std::vector<std::future<Frame>> shots;
  for (const float ev : evs) {
    // The index is the number of shots so far, which counts 0, 1, 2. The scene is passed by
    // reference, so it must live until all tasks are done, which the loop below waits for.
    shots.push_back(std::async(shoot, std::cref(scene), int(shots.size()), ev, iso));
  }
  std::vector<Frame> frames;
  for (auto& shot : shots) frames.push_back(shot.get());
  return frames;
}

}  // namespace simulation
