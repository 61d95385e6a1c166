// The blocks that start on one row form a strip. The transform is separable and linear, so a
// strip's columns are transformed once for all its blocks, and once back after these are summed.
#include "core/denoise/block_denoiser.h"

#include <algorithm>
#include <functional>
#include <span>
#include <vector>

#include "core/denoise/dct.h"
#include "core/denoise/recursive_gaussian.h"
#include "kernels/filter_bands.h"
#include "kernels/median.h"

namespace lowlux {
namespace {

using Source = BandSource<u8>;

constexpr int kBlockStep = 6;
constexpr DctLine kWindow{0.25, 0.5, 0.75, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 0.75, 0.5, 0.25};
constexpr float kThresholdPerSigma = 2.5f;
constexpr double kLeastNoise = 1e-6;  // keeps 0 / 0 away

// A strip is worked in tiles that stay in the first-level cache, with the blocks that touch them.
constexpr int kTileWidth = 256;
constexpr int kTileReach = kTileWidth + 2 * kDctSize;

bool holdsBlock(Size size) { return size.width >= kDctSize && size.height >= kDctSize; }

// By horizontal and vertical frequency.
DctBlock noiseTable(float thrHigh, float thrLow) {
  constexpr int kHighFrom = 9;
  float table[kDctSize * kDctSize];
  const Plane<float> plane{table, kDctSize, kDctSize, kDctSize};
  for (int u = 0; u < kDctSize; ++u) {
    for (int v = 0; v < kDctSize; ++v) {
      const float threshold = u + v < kHighFrom ? thrLow : thrHigh;
      plane.at(u, v) = static_cast<float>(threshold * threshold + kLeastNoise);
    }
  }
  // A flat table would only gather rounding errors.
  if (thrHigh != thrLow) recursiveGaussianF32(plane, plane, 1);
  DctBlock noise;
  for (int i = 0; i < kDctSize * kDctSize; ++i) noise[i % kDctSize][i / kDctSize] = table[i];
  return noise;
}

// Where the blocks start along one side of the plane, and how much window covers each pixel.
class BlockAxis {
 public:
  explicit BlockAxis(int length) : coverage_(length) {
    const int last = length - kDctSize;
    for (int origin = 0; origin <= last; origin += kBlockStep) origins_.push_back(origin);
    origins_.push_back(last);  // counts twice when the grid ends there too
    for (const int origin : origins_) {
      for (int i = 0; i < kDctSize; ++i) coverage_[origin + i] += kWindow[i];
    }
  }

  std::span<const int> originsTouching(Range pixels) const {
    return {std::ranges::upper_bound(origins_, pixels.begin - kDctSize),
            std::ranges::lower_bound(origins_, pixels.end)};
  }
  const float* coverage() const { return coverage_.data(); }

 private:
  std::vector<int> origins_;
  std::vector<float> coverage_;
};

// Vectors run across the lines that are transformed: along `rows` for the vertical transform, and
// along each column's sixteen vertical frequencies for the horizontal one.
struct Tile {
  float rows[kDctSize][kTileReach];
  DctLine noisyColumns[kTileReach];
  DctLine cleanColumns[kTileReach];
};

void transformColumns(Tile& tile, int count) {
  for (int x = 0; x < count; ++x) {
    DctLine column;
    for (int y = 0; y < kDctSize; ++y) column[y] = tile.rows[y][x];
    column = dctForward(column);
    for (int v = 0; v < kDctSize; ++v) tile.rows[v][x] = column[v];
  }
  for (int x = 0; x < count; ++x) {
    for (int v = 0; v < kDctSize; ++v) tile.noisyColumns[x][v] = tile.rows[v][x];
  }
}

void addShrunkBlock(const DctLine* noisy, DctLine* clean, const DctBlock& noise) {
  LOWLUX_INDEPENDENT_ITERATIONS
  for (int v = 0; v < kDctSize; ++v) {
    DctLine line;
    for (int x = 0; x < kDctSize; ++x) line[x] = noisy[x][v];
    line = dctForward(line);
    for (int u = 0; u < kDctSize; ++u)
      line[u] *= line[u] * line[u] / (line[u] * line[u] + noise[u][v]);
    line = dctInverse(line);
    for (int x = 0; x < kDctSize; ++x) clean[x][v] += line[x] * kWindow[x];
  }
}

void addRestoredColumns(Tile& tile, int first, int count, std::array<float*, kDctSize> sums) {
  const DctLine* clean = tile.cleanColumns + first;
  for (int x = 0; x < count; ++x) {
    for (int v = 0; v < kDctSize; ++v) tile.rows[v][x] = clean[x][v];
  }
  LOWLUX_INDEPENDENT_ITERATIONS
  for (int x = 0; x < count; ++x) {
    DctLine column;
    for (int v = 0; v < kDctSize; ++v) column[v] = tile.rows[v][x];
    column = dctInverse(column);
    for (int y = 0; y < kDctSize; ++y) sums[y][x] += column[y] * kWindow[y];
  }
}

// Sums all blocks that touch a band, in ascending order, so where bands are cut never shows.
class BandDenoiser {
 public:
  BandDenoiser(MemoryManager* memory, const Source& source, Plane<u8> dst, const DctBlock& noise)
      : source_(source),
        dst_(dst),
        noise_(noise),
        across_(dst.width),
        down_(dst.height),
        tile_(memory, 1),
        sums_(memory, {dst.width + kSumPadding, kDctSize}, 0) {}

  // A row is written once no later strip reads it, which lets the filter run in place.
  void run() {
    const std::span<const int> tops = down_.originsTouching(source_.band());
    for (std::size_t i = 0; i < tops.size(); ++i) {
      for (int left = 0; left < dst_.width; left += kTileWidth) {
        addTile(tops[i], {left, std::min(left + kTileWidth, dst_.width)});
      }
      const int nextTop = i + 1 < tops.size() ? tops[i + 1] : source_.band().end;
      for (int y = tops[i]; y < nextTop; ++y) finishRow(y);
    }
  }

 private:
  // Keeps the rows out of each other's cache sets when the width is a power of two.
  static constexpr int kSumPadding = 16;

  float* sumRow(int y) { return sums_.row(y % kDctSize); }

  void addTile(int top, Range columns) {
    const std::span<const int> lefts = across_.originsTouching(columns);
    const int first = lefts.front();
    const int count = lefts.back() + kDctSize - first;
    Tile& tile = tile_[0];
    std::array<float*, kDctSize> sums;
    for (int y = 0; y < kDctSize; ++y) {
      mapRow(tile.rows[y], count, std::identity(), source_.row(top + y) + first);
      sums[y] = sumRow(top + y) + columns.begin;
    }
    transformColumns(tile, count);
    std::fill_n(tile.cleanColumns, count, DctLine{});
    for (const int left : lefts) {
      addShrunkBlock(tile.noisyColumns + (left - first), tile.cleanColumns + (left - first),
                     noise_);
    }
    addRestoredColumns(tile, columns.begin - first, columns.size(), sums);
  }

  void finishRow(int y) {
    if (y >= source_.band().begin) {
      const auto mean = [vertical = down_.coverage()[y]](float sum, float horizontal) {
        return truncateTo<u8>(sum / (horizontal * vertical) + 0.5f);
      };
      mapRow(dst_.row(y), dst_.width, mean, sumRow(y), across_.coverage());
    }
    std::fill_n(sumRow(y), dst_.width, 0.0f);
  }

  const Source& source_;
  const Plane<u8> dst_;
  const DctBlock& noise_;
  const BlockAxis across_;
  const BlockAxis down_;
  Buffer<Tile> tile_;
  OwnedPlane<float> sums_;  // a ring: the rows of the current strip
};

}  // namespace

void dctDenoisePlane(MemoryManager* memory, ConstPlane<u8> src, Plane<u8> dst, float thrHigh,
                     float thrLow) {
  if (!holdsBlock(src.size())) return copyPlane(src, dst);
  const DctBlock noise = noiseTable(thrHigh, thrLow);
  filterInBands(memory, src, dst, kDctSize - 1, usualBandHeight(src.size()),
                [&](const Source& source) { BandDenoiser(memory, source, dst, noise).run(); });
}

void denoiseBlocks(MemoryManager* memory, Plane<u8> plane, float sigma) {
  if (!(sigma > 0) || !holdsBlock(plane.size())) return;
  dctDenoisePlane(memory, plane, plane, kThresholdPerSigma * sigma, kThresholdPerSigma * sigma);
  medianFilter3x3(memory, plane, plane);
}

}  // namespace lowlux
