/*
 * Shrinks planes to 8-bit block means, halves planes of pairs by a 3 x 3 mean and doubles them
 * again. Byte and word versions share one template or kernel, so a change to the arithmetic
 * reaches both depths. The work is divided by destination rows, and each mean depends on the
 * source alone, so its rows can be made in any order.
 */
#include "gloaming/denoise/resample/block_resample.h"

#include "gloaming/denoise/bands.h"
#include "gloaming/denoise/sample_depth.h"
#include "kernels/block_mean.h"
#include "kernels/enlarge.h"

namespace lowlux::gloaming {
namespace {

// From the sum of 2^kAreaBits samples, which is kept to 16 bits, to their mean in 8.
template <typename T, int kAreaBits>
constexpr auto kMeanInByte = [](u16 sum) {
  // The cap matters for words: sixteen samples of 1023 sum to 16368, and (16368 + 32) >> 6 is 256.
  constexpr int kShift = kAreaBits + Depth<T>::kExtraBits;
  return std::min((sum + (1 << (kShift - 1))) >> kShift, 255);
};

template <typename T>
Result downscale4x4(ConstPlane<T> src, Plane<u8> dst, int channels) {
  if (channels != 1 && channels != 2) return kUnsupported;
  forRows({0, dst.height}, [&](int y) {
    if (channels == 1) {
      blockSumRow<4, 1>(src, y, dst.row(y), dst.width, kMeanInByte<T, 4>);
    } else {
      blockSumRow<4, 2>(src, y, dst.row(y), dst.width / 2, kMeanInByte<T, 4>);
    }
  });
  return kOk;
}

template <typename T>
void downscale2x2Chroma(ConstPlane<T> pairs, Plane<u8> first, Plane<u8> second) {
  forRows({0, first.height}, [&](int y) {
    const T* upper = pairs.row(2 * y);
    const T* lower = pairs.row(2 * y + 1);
    // Samples i and i + 2 are the same member of adjacent pairs. For x = 3, the first members come
    // from samples 12 and 14, the second from 13 and 15. The source therefore needs four samples
    // per output column and two rows per output row.
    const auto mean = [=](int i) {
      return kMeanInByte<T, 2>(upper[i] + upper[i + 2] + lower[i] + lower[i + 2]);
    };
    u8* firsts = first.row(y);
    u8* seconds = second.row(y);
    const int width = first.width;
    LOWLUX_INDEPENDENT_ITERATIONS
    for (int x = 0; x < width; ++x) {
      firsts[x] = static_cast<u8>(mean(4 * x));
      seconds[x] = static_cast<u8>(mean(4 * x + 1));
    }
  });
}

template <typename T>
void boxDownscale(ConstPlane<T> src, Plane<T> dst) {
  // One ninth in 15 fraction bits, rounded down. Nine samples of 255 still give 255: (2295 * 3640
  // + 16384) >> 15.
  constexpr u32 kNinthQ15 = 3640;
  const auto inside = [](int index, int count) { return std::min(std::abs(index), count - 1); };
  forRows({0, dst.height}, [&](int y) {
    for (int i = 0; i < dst.width; ++i) {
      u32 sum = 0;
      for (int dy = -1; dy <= 1; ++dy) {
        // i % 2 selects the member, i / 2 * 2 the centre pair. For i = 5 that is pair 4, so
        // samples 7, 9 and 11 are added.
        const T* member = src.row(inside(2 * y + dy, src.height)) + i % 2;
        for (int dx = -1; dx <= 1; ++dx) sum += member[2 * inside(i / 2 * 2 + dx, src.width / 2)];
      }
      dst.at(i, y) = static_cast<T>((sum * kNinthQ15 + (1 << 14)) >> 15);
    }
  });
}

}  // namespace

Result Downscale4x4Parallel(ConstPlane<u16> src, Plane<u8> dst, int channels) {
  return downscale4x4<u16>(src, dst, channels);
}

Result Downscale4x4ParallelB(ConstPlane<u8> src, Plane<u8> dst, int channels) {
  return downscale4x4<u8>(src, dst, channels);
}

void Downscale2x2ChromaParallel(ConstPlane<u16> pairs, Plane<u8> first, Plane<u8> second) {
  downscale2x2Chroma<u16>(pairs, first, second);
}

void Downscale2x2ChromaParallelB(ConstPlane<u8> pairs, Plane<u8> first, Plane<u8> second) {
  downscale2x2Chroma<u8>(pairs, first, second);
}

void BoxDownscaleParallel(ConstPlane<u8> src, Plane<u8> dst) { boxDownscale(src, dst); }

void BoxDownscaleParallelB(ConstPlane<u16> src, Plane<u16> dst) { boxDownscale(src, dst); }

void UpscaleBackParallel(ConstPlane<u8> src, Plane<u8> dst) {
  forBands({0, dst.height}, [&](Range rows) { enlargePairs(src, dst, rows); });
}

void UpscaleBackParallelB(ConstPlane<u16> src, Plane<u16> dst) {
  forBands({0, dst.height}, [&](Range rows) { enlargePairs(src, dst, rows); });
}

}  // namespace lowlux::gloaming
