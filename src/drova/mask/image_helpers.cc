/*
 * Prepares images for a net and cleans up the masks that come out. Resizing averages areas when
 * the image shrinks and interpolates otherwise. The mask cleanup flood-fills one region after
 * another and erases the small ones that lie inside the picture.
 */
#include "drova/mask/image_helpers.h"

#include <cmath>

#include "drova/resize_bytes.h"
#include "nn/values/softmax.h"
#include "toolkit/resize/half_pixel.h"

namespace lowlux::drova {
namespace {

struct Share {
  int cell;
  float weight;
};
using Shares = std::vector<Share>;

// For each cell of the destination, the source cells that it covers. Slivers are left out.
std::vector<Shares> NnComputeAreaTable(int srcLength, int dstLength) {
  constexpr double kSliver = 0.001;
  const double scale = double(srcLength) / dstLength;
  std::vector<Shares> table(dstLength);
  for (int d = 0; d < dstLength; ++d) {
    const double begin = d * scale;
    const double end = begin + scale;
    // Cut off at the end of the source, so that the weights still add up to about 1.
    const double width = std::min(scale, srcLength - begin);
    const int last = std::min(truncateTo<int>(end), srcLength - 1);
    const int first = std::min(truncateTo<int>(std::ceil(begin)), last);
    const auto add = [&](int cell, double part) {
      table[d].push_back({cell, float(part / width)});
    };
    // From 5 cells to 2 the scale is 2.5. Destination cell 1 covers 2.5 to 5: half of cell 2 and
    // all of cells 3 and 4, with weights 0.2, 0.4 and 0.4.
    if (first - begin > kSliver) add(first - 1, first - begin);
    for (int cell = first; cell < last; ++cell) add(cell, 1);
    if (end - last > kSliver) add(last, std::min({end - last, 1.0, width}));
  }
  return table;
}

// Plane widths count bytes, with the channels interleaved; the column table is made for whole
// pixels.
void resizeByArea(ConstPlane<u8> src, Plane<u8> dst, int channels) {
  const std::vector<Shares> columns =
      NnComputeAreaTable(src.width / channels, dst.width / channels);
  const std::vector<Shares> rows = NnComputeAreaTable(src.height, dst.height);
  for (int y = 0; y < dst.height; ++y) {
    for (int i = 0; i < dst.width; ++i) {
      float mean = 0;
      for (const Share& row : rows[y]) {
        for (const Share& column : columns[i / channels]) {
          mean +=
              row.weight * column.weight * src.at(column.cell * channels + i % channels, row.cell);
        }
      }
      dst.at(i, y) = roundTo<u8>(mean);
    }
  }
}

// The region around `seed`, which is taken out of `unvisited`.
std::vector<Point<int>> takeRegion(Plane<u8> unvisited, Point<int> seed) {
  std::vector region = {seed};
  unvisited.at(seed.x, seed.y) = false;
  // The region is also the queue of the fill. Pushing may move its storage, hence the index.
  for (std::size_t next = 0; next < region.size(); ++next) {
    const Rect around =
        Rect::at(region[next] - Point<int>{1, 1}, {3, 3}).intersected(Rect::of(unvisited.size()));
    for (int y = around.top; y < around.bottom; ++y) {
      for (int x = around.left; x < around.right; ++x) {
        // Cleared as soon as it is found, so a pixel enters the region once. Diagonal neighbours
        // count as connected.
        if (std::exchange(unvisited.at(x, y), false)) region.push_back({x, y});
      }
    }
  }
  return region;
}

}  // namespace

void NnResizeU8(ConstPlane<u8> src, Plane<u8> dst, int channels) {
  // One growing side is enough for interpolation: 100x100 to 50x120 is not done by area.
  if (src.width >= dst.width && src.height >= dst.height) return resizeByArea(src, dst, channels);
  resizeBytesLinearly(src, channels, dst);
}

Result resizePlane(MemoryManager* memory, ConstPlane<u8> src, Plane<u8> dst) {
  Buffer<u8> scratch(memory, toolkit::halfPixelScratchBytes(dst.width));
  return toolkit::ImgResizePlane(scratch, src, dst);
}

void NnChannelSoftmax(nn::Tensor<float> planes) {
  nn::softmax(planes, nn::Axis::kChannel, nn::Exponential::kExact, nn::LineSum::kOneByOne, planes);
  if (planes.channels != 2) return;
  // Replaces plane 0 by the complement of plane 1, so the pair does not depend on two separate
  // roundings.
  mapSamples(
      planes.plane(1), [](float first) { return 1 - first; }, planes.plane(0));
}

// Returns 1 plus the number of regions that do not touch the top, left or right edge, erased ones
// included.
int NnRemoveSmallComponents(MemoryManager* memory, Plane<u8> mask) {
  constexpr u8 kBackground = 10;
  constexpr double kLeastShare = 0.02;
  // The fill consumes this copy, so the mask itself changes only where a region is erased.
  OwnedPlane<u8> unvisited = mappedPlane<u8>(
      memory, [](u8 value) { return value > kBackground; }, mask);
  // A region that touches just the bottom row is treated as an inner one.
  const auto isAtEdge = [&](Point<int> p) { return p.y == 0 || p.x == 0 || p.x == mask.width - 1; };
  int regions = 1;
  for (int y = 0; y < mask.height; ++y) {
    for (int x = 0; x < mask.width; ++x) {
      if (!unvisited.at(x, y)) continue;
      const std::vector<Point<int>> region = takeRegion(unvisited, {x, y});
      if (std::ranges::any_of(region, isAtEdge)) continue;
      ++regions;
      // In a 100x100 mask the limit is 200 pixels: a region of 199 is erased, one of 200 stays.
      if (region.size() >= kLeastShare * mask.width * mask.height) continue;
      for (const Point<int> p : region) mask.at(p.x, p.y) = 0;
    }
  }
  return regions;
}

}  // namespace lowlux::drova
