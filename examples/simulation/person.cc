// Positions are measured from between the eyes, downward, in halves of the face's width.
#include <cmath>

#include "simulation/scene.h"

namespace simulation {
namespace {

constexpr Light kLamplight{0.36f, 0.32f, 0.27f};
constexpr Light kSkin{0.62f, 0.39f, 0.29f};
constexpr Light kLips{0.46f, 0.17f, 0.15f};
constexpr Light kHair{0.055f, 0.032f, 0.02f};
constexpr Light kCoat{0.10f, 0.20f, 0.36f};
constexpr float kMouthY = 0.9f;

float squared(float v) { return v * v; }

// 0 at the centre of an ellipse with those radii, 1 on its rim.
float oval(float x, float y, float radiusX, float radiusY) {
  return std::sqrt(squared(x / radiusX) + squared(y / radiusY));
}

// From 1 within the rim to 0 beyond it.
float within(float distance, float softness = 0.02f) {
  // Half on the rim, in the middle of a ramp as wide as `softness`: at 0.4 it falls from 1 at
  // distance 0.8 to 0 at 1.2.
  return std::clamp((1 - distance) / softness + 0.5f, 0.f, 1.f);
}

// A soft spot.
float spot(float x, float y, float radiusX, float radiusY) {
  return squared(std::max(1 - squared(oval(x, y, radiusX, radiusY)), 0.f));
}

// How much light the head's hollows and ridges catch.
float relief(float x, float y) {
  // Terms that use `side` count for both halves of the face.
  const float side = std::abs(x);
  const float round =
      0.45f + 0.55f * std::sqrt(std::max(1 - squared(oval(x + 0.08f, y, 1.1f, 1.7f)), 0.f));
  const float hollows = 0.5f * spot(side - 0.4f, y + 0.04f, 0.42f, 0.27f) +    // eye sockets
                        0.3f * spot(side - 0.2f, y - 0.42f, 0.12f, 0.3f) +     // beside the nose
                        0.55f * spot(x, y - 0.61f, 0.3f, 0.09f) +              // under it
                        0.7f * spot(side - 0.12f, y - 0.56f, 0.08f, 0.045f) +  // nostrils
                        0.2f * spot(side - 0.3f - 0.4f * (y - 0.5f), y - 0.78f, 0.08f, 0.32f) +
                        0.3f * spot(x, y - 1.1f, 0.32f, 0.09f);  // under the lip
  const float ridges = 0.3f * spot(x + 0.01f, y - 0.3f, 0.11f, 0.36f) +
                       0.2f * spot(side - 0.52f, y - 0.4f, 0.3f, 0.24f) +
                       0.15f * spot(x, y + 0.6f, 0.7f, 0.35f);
  // Hollows overlap and add up; the floor of 0.1 keeps the light from turning negative.
  return round * std::max(1 - hollows + ridges, 0.1f);
}

// `x` counts outward from the eye's centre.
Light withEye(Light skin, float x, float y) {
  // Down is positive, so the squared term lowers the brow's ends into an arch.
  const float brow = oval(x - 0.02f, y + 0.24f - 0.6f * squared(x - 0.03f), 0.28f, 0.05f);
  skin = mix(skin, kHair, 0.85f * within(brow, 0.8f));
  skin = mix(skin, kHair, within(oval(x, y + 0.015f, 0.21f, 0.085f), 0.4f));
  Light eye =
      mix({0.42f, 0.38f, 0.36f}, {0.05f, 0.03f, 0.015f}, within(oval(x, y, 0.09f, 0.09f), 0.2f));
  eye = eye * (1 - 0.9f * within(oval(x, y, 0.04f, 0.04f), 0.3f));
  // The opening is 0.065 high and the iris 0.09, so lids seem to cut the iris off. The dark oval
  // painted before reaches higher and stays visible as a line above the eye.
  return mix(skin, eye, within(oval(x, y - 0.005f, 0.185f, 0.065f), 0.3f));
}

Light face(float x, float y) {
  Light colour = withEye(kSkin * relief(x, y), std::abs(x) - 0.42f, y);
  // 0 along the mouth's line, which rises towards the corners: y is 0.9 in the middle and about
  // 0.87 at x = 0.3.
  const float smile = y - kMouthY + 0.35f * squared(x);
  colour = mix(colour, kLips, within(oval(x, smile - 0.015f, 0.37f, 0.1f), 0.5f));
  return colour * (1 - 0.85f * spot(x, smile, 0.44f, 0.035f));
}

Light withHead(Light behind, float x, float y) {
  const float strand = x * 9 + squared(y);
  const Light hair =
      kHair * kLamplight * (0.7f + 1.2f * std::abs(strand - std::floor(strand) - 0.5f));
  Light light = mix(behind, hair, within(oval(x, y + 0.35f, 1.13f, 1.2f)));
  light = mix(light, kSkin * kLamplight * 0.5f,
              within(oval(std::abs(x) - 1, y - 0.22f, 0.14f, 0.3f), 0.1f));
  const float jaw = 1 - 0.1f * std::max(y - 0.3f, 0.f);
  // Leaves the hair painted before uncovered: the face starts at y = -0.95 near the middle, lower
  // at the sides, and fades in over 0.12.
  const float hairline = std::clamp((y + 0.95f - 0.5f * squared(x - 0.1f)) / 0.12f, 0.f, 1.f);
  return mix(light, face(x, y) * kLamplight, within(oval(x, y - 0.1f, jaw, 1.38f)) * hairline);
}

Light withBody(Light behind, float x, float y) {
  const float neck = y > 0.5f && y < 3 ? within(std::abs(x) / 0.58f) : 0;
  const Light light =
      mix(behind, kSkin * kLamplight * std::clamp(0.45f * y - 0.35f, 0.25f, 0.6f), neck);
  // Below 3.3 the capped height keeps the oval at its widest, so the body runs straight down, 2.5
  // to each side.
  const float shoulders = within(oval(x, std::min(y - 3.3f, 0.f), 2.5f, 1.65f), 0.01f);
  const float collar = within(oval(x, y - 1.5f, 0.58f, 0.8f));
  const float folds = 1 - 0.08f * squared(x) - 0.6f * spot(x, 0, 0.06f, 1) -
                      0.4f * spot(std::abs(x) - 1.75f, y - 5, 0.12f, 2);
  return mix(light, kCoat * kLamplight * folds, shoulders * (1 - collar));
}

}  // namespace

void addPerson(Scene& scene, Person person) {
  // Wraps the function that the scene had, so the van and several people can share a scene;
  // whoever is added last stands in front. Calling an empty std::function throws, hence the test.
  scene.moving = [person, others = std::move(scene.moving)](Light behind, float x, float y,
                                                            int frame) {
    if (others) behind = others(behind, x, y, frame);
    const float across = 2 * (x - person.eyesX) / person.faceWidth;
    const float down = 2 * (y - person.eyesY) / person.faceWidth;
    // These limits must stay outside the coat's 2.5 and the hair's top at -1.55, or the figure is
    // cut off.
    if (std::abs(across) > 3 || down < -2) return behind;
    // Only the head sways. The lean is 0 in frame 4 and has the opposite sign before it; a face 44
    // wide with a sway of 0.8 leans about 0.036 more each frame.
    const float lean = 2 * person.sway * (frame - kFirstBrightestFrame) / person.faceWidth;
    return withHead(withBody(behind, across, down), across - lean, down);
  };
}

Person passerBy(int width, int height) {
  return {0.55f * width, 0.68f * height, 0.11f * width, 0.002f * width};
}

}  // namespace simulation
