// Frames, grids and engines for the tests of the engine's control.
#pragma once

#include <vector>

#include "gloaming/control/engine.h"
#include "gloaming/control/motion/motion_grid.h"
#include "gloaming/denoise/engine_image.h"
#include "support/planes.h"

namespace lowlux::gloaming {

// The samples of any plane of an image, at either depth.
inline OwnedPlane<int> samplesOf(const ImageRecord& image, int plane) {
  const auto same = [](int value) { return value; };
  return isP010(image.u32Format) ? mappedPlane<int>(nullptr, same, planeOf<u16>(image, plane))
                                 : mappedPlane<int>(nullptr, same, planeOf(image, plane));
}

// An image of formula(plane, x, y), with `padding` bytes behind each row.
template <typename Formula>
Image drawImage(Size size, PixelFormat format, Formula formula, int padding = 6) {
  const int pitch = size.width * (isP010(format) ? 2 : 1) + padding;
  Image image = makeImage(nullptr, size, format, pitch, pitch + padding);
  const auto draw = [&]<typename T>(Plane<T> plane, int p) {
    for (int y = 0; y < plane.height; ++y) {
      for (int x = 0; x < plane.width; ++x) plane.at(x, y) = static_cast<T>(formula(p, x, y));
    }
  };
  for (int p = 0; p < layoutOf(format)->planes; ++p) {
    isP010(format) ? draw(planeOf<u16>(image.record, p), p) : draw(planeOf(image.record, p), p);
  }
  return image;
}

inline Image flatImage(Size size, PixelFormat format, int value) {
  return drawImage(size, format, [=](int, int, int) { return value; });
}

// Grey with even noise of that many 8-bit levels to either side.
inline Image noisyImage(Size size, PixelFormat format, int amplitude, u32 seed = 1) {
  const int unit = isP010(format) ? 4 : 1;
  test::Random random(seed);
  return drawImage(size, format, [&](int, int, int) {
    return 128 * unit + random.between(-amplitude * unit, amplitude * unit);
  });
}

// The root mean square of a plane's distance from grey, in 8-bit levels.
inline double noiseOf(const ImageRecord& image, int plane, const Rect& rect) {
  const double unit = isP010(image.u32Format) ? 4 : 1;
  const OwnedPlane<int> samples = samplesOf(image, plane);
  double squares = 0;
  forEachSample([&](int value) { squares += std::pow(value / unit - 128, 2); },
                samples.crop({rect.left, rect.top >> plane, rect.right, rect.bottom >> plane}));
  return std::sqrt(squares / static_cast<double>(rect.size().area() >> plane));
}

inline testing::AssertionResult sameImages(const ImageRecord& actual, const ImageRecord& expected) {
  for (int p = 0; p < layoutOf(expected.u32Format)->planes; ++p) {
    auto same = test::samePlanes(samplesOf(actual, p), samplesOf(expected, p));
    if (!same) return same << " in plane " << p;
  }
  return testing::AssertionSuccess();
}

inline std::vector<ImageRecord> recordsOf(const std::vector<Image>& images) {
  std::vector<ImageRecord> records;
  for (const Image& image : images) records.push_back(image.record);
  return records;
}

// Every node moved by `shift`, in Q8.
inline MotionGrid shiftedGrid(Size frame, Point<int> shift = {}, int step = kGridStep) {
  const Size nodes = gridSizeFor(frame, step);
  MotionGrid grid;
  grid.x = test::drawPlane<i32>(nodes, [=](int c, int) { return 256 * step * c + shift.x; });
  grid.y = test::drawPlane<i32>(nodes, [=](int, int r) { return 256 * step * r + shift.y; });
  return grid;
}

inline GloamingHandle makeEngine(MemoryManager* memory = nullptr) {
  GloamingHandle engine;
  EXPECT_EQ(GloamingCreate(memory, engine), kOk);
  return engine;
}

}  // namespace lowlux::gloaming
