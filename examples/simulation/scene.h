#pragma once

#include <algorithm>
#include <cstddef>
#include <functional>
#include <vector>

namespace simulation {

// Linear light; 1 just saturates the sensor at the normal exposure.
struct Light {
  float r = 0;
  float g = 0;
  float b = 0;

  friend Light operator+(Light p, Light q) { return {p.r + q.r, p.g + q.g, p.b + q.b}; }
  friend Light operator*(Light p, Light q) { return {p.r * q.r, p.g * q.g, p.b * q.b}; }
  friend Light operator*(Light p, float k) { return {p.r * k, p.g * k, p.b * k}; }
};

inline Light mix(Light from, Light to, float share) { return from * (1 - share) + to * share; }

// What lies in front of the camera.
struct Scene {
  Scene(int columns, int rows) : width(columns), height(rows), still(std::size_t(columns) * rows) {}

  Light& at(int x, int y) { return still[std::size_t(y) * width + x]; }

  // Between pixels bilinear, outside the nearest edge.
  Light sample(float x, float y) const {
    x = std::clamp(x, 0.f, width - 1.f);
    y = std::clamp(y, 0.f, height - 1.f);
    const int left = std::min(int(x), width - 2);
    const int top = std::min(int(y), height - 2);
    const Light* p = &still[std::size_t(top) * width + left];
    return mix(mix(p[0], p[1], x - left), mix(p[width], p[width + 1], x - left), y - top);
  }

  int width;
  int height;
  std::vector<Light> still;
  // Lays what moves over the still light at a pixel, in the given frame. May be empty.
  std::function<Light(Light behind, float x, float y, int frame)> moving;
};

// A street at night: lamps and windows far brighter than white, deep shadows, fine lettering,
// a colour chart, and a van that drives past.
Scene nightScene(int width, int height);

// Somebody who faces the camera. In pixels.
struct Person {
  float eyesX;  // between the eyes, in the frame kFirstBrightestFrame
  float eyesY;
  float faceWidth;
  float sway;  // how far the head moves to the right from frame to frame
};

inline constexpr int kFirstBrightestFrame = 4;  // of the usual bracket

void addPerson(Scene& scene, Person person);

// Stands in the night street, half before the shop's window.
Person passerBy(int width, int height);

}  // namespace simulation
