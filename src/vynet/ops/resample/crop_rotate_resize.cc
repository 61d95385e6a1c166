// Cuts a turned and scaled rectangle out of three planes of bytes. What lies outside becomes 0.
#include <cmath>

#include "nn/layout/resize.h"
#include "vynet/ops/batch.h"
#include "vynet/ops/kernels.h"

namespace lowlux::vynet {
namespace {

constexpr int kPlanes = 3;
constexpr int kFractionBits = 16;
constexpr double kPi = 3.141592653;

// Where the output's pixels lie in the input, in fixed point.
struct Grid {
  // With 16 fraction bits, 1.5 is stored as 98304. The parts start out as 32-bit values and are
  // held in 64 bits, which gives their products with x and y room.
  Point<i64> start, perColumn, perRow;

  Point<i64> at(int x, int y) const { return start + perColumn * x + perRow * y; }
};

Point<i64> fixed(float x, float y) {
  return {truncateTo<i32>(x * (1 << kFractionBits)), truncateTo<i32>(y * (1 << kFractionBits))};
}

Grid gridOf(const CropRotateResizeParams& params, Size output) {
  const double angle = static_cast<float>(params.degrees * kPi / 180);
  const auto cosine = static_cast<float>(std::cos(angle)),
             sine = static_cast<float>(std::sin(angle));
  // Input pixels per output pixel: a crop 200 wide at zoom 1 on an output 100 wide gives 2.
  const float scaleX = params.zoom * params.crop.width / output.width;
  const float scaleY = params.zoom * params.crop.height / output.height;
  const Point<i32> centre = params.centre, anchor = params.anchor;
  // The start is chosen so that the output pixel at the anchor falls on the centre, up to
  // rounding. At 0 degrees and scale 2, with anchor (50, 50) and centre (300, 200), it is (200,
  // 100).
  return {fixed(centre.x - (scaleX * cosine * anchor.x + scaleY * sine * anchor.y),
                centre.y - (scaleY * cosine * anchor.y - scaleX * sine * anchor.x)),
          fixed(scaleX * cosine, -scaleX * sine), fixed(scaleY * sine, scaleY * cosine)};
}

// Blending also reads the next pixel, so the last one cannot be a lower neighbour: at length 100,
// 98.5 passes and 99 does not.
bool hasTwoNeighbours(i64 position, int length) {
  return position >= 0 && (position >> kFractionBits) < length - 1;
}

nn::Between<i32> neighboursOf(i64 position) {
  const auto lower = static_cast<i32>(position >> kFractionBits);
  // For 98304 this gives pixels 1 and 2 and a weight of 32768, one half. The position must not be
  // negative, or the remainder would be too; sample() makes sure of that first.
  return {lower, lower + 1, static_cast<i32>(position % (1 << kFractionBits))};
}

u8 sample(Plane<const u8> src, Point<i64> at) {
  if (!hasTwoNeighbours(at.x, src.width) || !hasTwoNeighbours(at.y, src.height)) return 0;
  return nn::sampleBilinear(src, neighboursOf(at.x), neighboursOf(at.y),
                            nn::BlendIntegers{kFractionBits});
}

}  // namespace

Result Crop_Rotate_Resize_Neon_forward(const Layer& layer) {
  if (isFloat(layer.input())) {
    return report(report(kErrUnsupported, "mf_Vyn_Crop_Rotate_Resize_OpEnv_FL_NEON",
                         "[ERROR] Unsupported Crop_Rotate_Resize(FL_NEON)"),
                  thisFile(), "[ERROR] mf_Vyn_Crop_Rotate_Resize_OpEnv_FL_NEON.");
  }
  if (!isU8(layer.input())) {
    return report(kErrArgument, thisFile(),
                  "[ERROR] Wrong input data type in Crop_Rotate_Resize_Neon_forward.");
  }
  return runBatch<u8>(layer, [&](auto src, auto dst) {
    // The check runs per item, before any pixel of that item is written.
    if (src.channels != kPlanes || dst.channels != kPlanes) return kErrArgument;
    const Grid grid = gridOf(layer.params<CropRotateResizeParams>(), dst.size());
    nn::fillPositions(dst,
                      [&](int c, int y, int x) { return sample(src.plane(c), grid.at(x, y)); });
    return kOk;
  });
}

}  // namespace lowlux::vynet
