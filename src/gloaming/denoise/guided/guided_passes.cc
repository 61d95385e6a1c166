/*
 * Supplies the box means and the resampling that the guided filter is built from. Means of
 * integers come from WindowSums, while means of floats come from running sums kept here, whose
 * rounding depends on where a band starts. Reducing and enlarging share one bilinear routine,
 * which mixes along the rows first and then between two such rows. Windows that reach past the
 * edge in the float means repeat the nearest row or column.
 */
#include "gloaming/denoise/guided/guided_passes.h"

#include "gloaming/denoise/bands.h"
#include "kernels/row_cache.h"
#include "kernels/window_sums.h"
#include "threadpool/row_bands.h"

namespace lowlux::gloaming {
namespace {

template <typename T>
void integerBoxMean(MemoryManager* memory, ConstPlane<T> src, Plane<float> dst, int radius) {
  const Window window{radius, radius};
  forBands({0, src.height}, [&](Range rows) {
    WindowSums<T, i32> sums(memory, src, window, rows.begin);
    // Integer sums are exact, so unlike the float version this gives the same result however the
    // rows are cut.
    for (int y = rows.begin; y < rows.end; ++y) sums.next(dst.row(y), BoxMean<float>(window));
  });
}

// Keeps, for each column, the sum of everything to its left in the window's rows.
void floatBoxMeanBand(MemoryManager* memory, ConstPlane<float> src, Plane<float> dst, int radius,
                      Range rows) {
  const int side = 2 * radius + 1;
  const OwnedPlane<float> sums(memory, {src.width + side, 1}, 0);
  // Adds to sums[j] the columns from -radius to j - 1 - radius, the outer ones clamped to the
  // edge. sums[0] stays 0.
  const auto addAlongRow = [&](auto valueAt) {
    float running = 0;
    for (int j = 1; j < sums.width; ++j) {
      running += valueAt(std::clamp(j - 1 - radius, 0, src.width - 1));
      sums.data[j] += running;
    }
  };
  const auto meanOf = [mean = BoxMean<float>({radius, radius})](float right, float left) {
    return mean(right - left);
  };

  for (int y = rows.begin - radius; y <= rows.begin + radius; ++y) {
    addAlongRow([row = src.clampedRow(y)](int x) { return row[x]; });
  }
  for (int y = rows.begin; y < rows.end; ++y) {
    // The first row has its whole window from the loop above. Each later one only adds the row
    // that enters and takes away the one that leaves, so rows must go in order.
    if (y > rows.begin) {
      const float* entering = src.clampedRow(y + radius);
      const float* leaving = src.clampedRow(y - radius - 1);
      addAlongRow([=](int x) { return entering[x] - leaving[x]; });
    }
    // The difference leaves the columns x - radius to x + radius: with radius 1 and x = 4, sums[7]
    // - sums[4] is columns 3 to 5.
    mapRow(dst.row(y), dst.width, meanOf, sums.data + side, sums.data);
  }
}

// A destination sample lies `fraction` of the way from one source sample to the next.
struct Between {
  int first;
  int second;
  float fraction;
};

Between sourcesOf(int index, int srcCount, int dstCount) {
  // Lines up the centres of samples. From 8 samples to 2 the scale is 4, and index 0 lies at 4 x
  // 0.5 - 0.5 = 1.5, halfway between samples 1 and 2. Positions before the first centre are held
  // at 0.
  const float scale = static_cast<float>(srcCount) / static_cast<float>(dstCount);
  const float position = std::max(scale * (static_cast<float>(index) + 0.5f) - 0.5f, 0.f);
  const int first = static_cast<int>(position);
  // From the last sample on there is no next one, so it is repeated and `second` stays inside the
  // source.
  if (first >= srcCount - 1) return {srcCount - 1, srcCount - 1, 0};
  return {first, first + 1, position - static_cast<float>(first)};
}

// Along the rows into `Wide`, then between them; mix(a, b, fraction) does both.
template <typename Wide, typename T, typename Mix, typename Narrow>
void resample(MemoryManager* memory, ConstPlane<T> src, Plane<T> dst, Mix mix, Narrow narrow) {
  Buffer<Between> columns(memory, dst.width);
  for (int x = 0; x < dst.width; ++x) columns[x] = sourcesOf(x, src.width, dst.width);

  forBands({0, dst.height}, [&](Range rows) {
    // Neighbouring destination rows often share source rows, which the cache saves from being
    // mixed again.
    auto resampledRow = cachedRows<Wide>(memory, dst.width, [&](int y, Wide* out) {
      const T* row = src.row(y);
      for (const Between& at : columns) *out++ = mix(row[at.first], row[at.second], at.fraction);
    });
    for (int y = rows.begin; y < rows.end; ++y) {
      const Between at = sourcesOf(y, src.height, dst.height);
      const Wide* upper = resampledRow(at.first);
      // `upper` is still in use here, so the cache must hold two rows at once.
      const Wide* lower = resampledRow(at.second);
      mapRow(
          dst.row(y), dst.width, [=](Wide a, Wide b) { return narrow(mix(a, b, at.fraction)); },
          upper, lower);
    }
  });
}

}  // namespace

void GuidedFilterBoxMean(MemoryManager* memory, ConstPlane<u8> src, Plane<float> dst, int radius) {
  integerBoxMean<u8>(memory, src, dst, radius);
}

void GuidedFilterBoxMean(MemoryManager* memory, ConstPlane<u16> src, Plane<float> dst, int radius) {
  integerBoxMean<u16>(memory, src, dst, radius);
}

// The sums start anew in each band, so this cut is part of the result.
void GuidedFilterBoxMean(MemoryManager* memory, ConstPlane<float> src, Plane<float> dst,
                         int radius) {
  // Rounding errors build up as rows enter and leave the sums, so another count would change the
  // low bits of the output.
  constexpr int kBands = 8;
  runRowBands(
      src.height, kBands,
      [&](int, Range rows) { floatBoxMeanBand(memory, src, dst, radius, rows); }, 1);
}

void GuidedFilterDownsample(MemoryManager* memory, ConstPlane<u8> src, Plane<u8> dst) {
  // Fractions count in 128ths, so the two passes scale by 2^14, which the final shift removes with
  // rounding. Mixing 10 and 20 halfway gives 1280 + 64 x 10 = 1920, or 15 x 128. The peak, 255 x
  // 2^14, fits i32 easily.
  const auto mixQ7 = [](int a, int b, float fraction) {
    return 128 * a + static_cast<int>(fraction * 128 + 0.5f) * (b - a);
  };
  resample<i32>(memory, src, dst, mixQ7, [](int q14) { return (q14 + (1 << 13)) >> 14; });
}

void GuidedFilterUpsample(MemoryManager* memory, ConstPlane<float> src, Plane<float> dst) {
  const auto mix = [](float a, float b, float fraction) { return a + fraction * (b - a); };
  resample<float>(memory, src, dst, mix, [](float value) { return value; });
}

}  // namespace lowlux::gloaming
