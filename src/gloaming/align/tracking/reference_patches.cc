/*
 * Cuts the window around each reference point out of an image and stores its intensities, slopes
 * and slope tensor for tracking. PrecomputeReferencePatches makes planes with one row per point,
 * and ReferencePatchTask fills the rows of one band: WindowSampler gives the intensities,
 * WindowSlopes the slopes, and tensorOf sums the slopes once they are written. Bands share the
 * patches but touch only their own rows and tensors, and each has its own scratch buffers.
 */
#include "gloaming/align/tracking/reference_patches.h"

#include <cmath>

#include "base/parallel.h"
#include "gloaming/align/types/slopes.h"

namespace lowlux::gloaming::align {
namespace {

// From this many pixels on, an image's first and last column have no slope.
constexpr int kLargeImage = 110250;

// The slopes of the pixels under one window after another.
class WindowSlopes {
 public:
  WindowSlopes(ConstPlane<u8> image, WindowLayout layout)
      : image_(image),
        layout_(layout),
        dx_(nullptr, {layout.pitch(), layout.size.height + 1}, 0),
        dy_(nullptr, dx_.size(), 0),
        mixed_(nullptr, dx_.size()) {}

  // Fills these columns of the window, which lie in the image. Rows beyond it repeat its edge.
  void sample(const WindowPlace& place, Range columns, i16* dx, i16* dy) {
    const auto [left, top] = place.origin;
    const auto rowOf = [&, first = top](int y) {
      // Stops at height - 2 because interpolation also needs the row below. In a tall enough image
      // with top = -3, window rows 0 to 3 all take image row 0, and row 20 takes row 17.
      return std::clamp(first + y, 0, image_.height - 2);
    };
    const Rect area{left + columns.begin, rowOf(0), left + columns.end + 1,
                    rowOf(layout_.size.height - 1) + 2};
    computeOver(area);

    const auto interpolate = [place](i16 a, i16 b, i16 c, i16 d) {
      const int upper = a * place.topLeft + b * place.topRight;
      const int lower = c * place.bottomLeft + d * place.bottomRight;
      return (upper + lower + (1 << 13)) >> 14;
    };
    const int pitch = layout_.pitch();
    for (const auto& [slopes, window] : {std::pair(dx_.data, dx), std::pair(dy_.data, dy)}) {
      // All rows are mapped as one run, which relies on planes packed at this pitch. The run is
      // one short so that slopes + pitch + 1 ends on the last element; the value left out is a
      // spare one that is not copied below.
      mapRow(mixed_.data, (area.height() - 1) * pitch - 1, interpolate, slopes, slopes + 1,
             slopes + pitch, slopes + pitch + 1);
      for (int y = 0; y < layout_.size.height; ++y) {
        std::copy_n(mixed_.row(rowOf(y) - area.top), columns.size(),
                    window + y * pitch + columns.begin);
      }
    }
  }

 private:
  void computeOver(const Rect& area) {
    ScharrRows(image_, area, dx_, dy_);
    if (image_.size().area() < kLargeImage) return;
    for (const int x : {0, image_.width - 1}) {
      if (x < area.left || x >= area.right) continue;
      const Rect column = Rect::at({x - area.left, 0}, {1, area.height()});
      fillPlane(dx_.crop(column), 0);
      fillPlane(dy_.crop(column), 0);
    }
  }

  Plane<const u8> image_;
  WindowLayout layout_;
  OwnedPlane<i16> dx_;
  OwnedPlane<i16> dy_;
  OwnedPlane<i16> mixed_;  // either, between the pixels
};

PatchTensor tensorOf(const i16* dx, const i16* dy, WindowLayout layout) {
  const auto sumOfProducts = [&](const i16* a, const i16* b) {
    i64 total = 0;
    for (int chunk = 0; chunk < layout.length(); chunk += WindowLayout::kChunk) {
      i32 sum = 0;
      for (int i = 0; i < WindowLayout::kChunk; ++i) sum += a[chunk + i] * b[chunk + i];
      total += sum;
    }
    return static_cast<float>(total) * kSumScale;
  };
  const float xx = sumOfProducts(dx, dx), xy = sumOfProducts(dx, dy), yy = sumOfProducts(dy, dy);
  const float root = std::sqrt((xx - yy) * (xx - yy) + 4 * xy * xy);
  // The last value is the smaller eigenvalue, divided by the area so that its threshold does not
  // depend on the window's size. With xx = 5, xy = 2 and yy = 2 the root is 5, and (7 - 5) / 2 = 1
  // before that division.
  return {xx, xy, yy, xx * yy - xy * xy, (xx + yy - root) / (2 * layout.size.area())};
}

void ReferencePatchTask(ConstPlane<u8> image, Range points, LevelPatches& patches) {
  const WindowLayout layout = patches.layout;
  const Size window = layout.size;
  WindowSampler sampler(image, layout);
  WindowSlopes slopes(image, layout);
  std::vector<i16> samples(layout.length());
  // Cleared first, since columns outside the image are not written below and a skipped point must
  // leave zeros.
  for (auto* plane : {&patches.intensities, &patches.dx, &patches.dy}) {
    fillPlane(plane->rows(points), 0);
  }

  for (int i = points.begin; i < points.end; ++i) {
    const auto place = placeWindow(patches.points[i] - layout.centre(), window, image.size());
    if (!place) continue;
    const int left = place->origin.x;
    // Column c blends pixels left + c and left + c + 1, and both must lie in the image. At width
    // 100 and a window of 21, left = 90 gives columns 0 to 8, and left = -4 gives 4 to 20.
    const Range columns{std::max(-left, 0), std::min(image.width - 1 - left, window.width)};
    if (columns.size() <= 0) continue;

    sampler.sample(*place, samples.data());
    const auto inside = [&](i16* first) {
      return Plane<i16>(first + columns.begin, columns.size(), window.height, layout.pitch());
    };
    copyPlane(inside(samples.data()), inside(patches.intensities.row(i)));
    slopes.sample(*place, columns, patches.dx.row(i), patches.dy.row(i));
    patches.tensors[i] = tensorOf(patches.dx.row(i), patches.dy.row(i), layout);
  }
}

}  // namespace

LevelPatches PrecomputeReferencePatches(MemoryManager* memory, ConstPlane<u8> image,
                                        std::vector<Point<float>> points, Size window) {
  // WindowSlopes clamps its rows to 0 .. height - 2, a range that needs two rows.
  assert(image.width >= 2 && image.height >= 2);
  const WindowLayout layout{window};
  const int count = static_cast<int>(points.size());
  if (count == 0) return {};
  const Size size{layout.length(), count};
  LevelPatches patches{layout,         std::move(points), {memory, size},
                       {memory, size}, {memory, size},    std::vector<PatchTensor>(count)};
  parallelFor({0, count}, kParts, [&](Range band) { ReferencePatchTask(image, band, patches); });
  return patches;
}

}  // namespace lowlux::gloaming::align
