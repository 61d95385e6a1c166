#include "toolkit/convert/pixel_run.h"

#include <cassert>

#include "base/plane_ops.h"
#include "kernels/byte_pair.h"

namespace lowlux::toolkit {
namespace {

constexpr int kNoAlpha = -1;

u8* rowOf(ImageRecord image, int plane, int y) {
  return image.ppu8Plane[plane] + i64{y} * image.i32Pitch[plane];
}

// Whole pixels of kBytes, with the three channels and the alpha at these bytes.
template <int kBytes, int kFirst, int kSecond, int kThird, int kAlpha = kNoAlpha>
struct Interleaved {
  static void read(const ImageRecord& image, int y, int, PixelRun& run) {
    const u8* in = rowOf(image, 0, y) + run.left * kBytes;
    auto& [first, second, third] = run.channels;
    const int count = run.count;
    LOWLUX_INDEPENDENT_ITERATIONS
    for (int x = 0; x < count; ++x) {
      first[x] = in[x * kBytes + kFirst];
      second[x] = in[x * kBytes + kSecond];
      third[x] = in[x * kBytes + kThird];
    }
  }

  static void write(const PixelRun& run, ImageRecord image, int y) {
    u8* out = rowOf(image, 0, y) + run.left * kBytes;
    const auto& [first, second, third] = run.channels;
    const int count = run.count;
    const u8 alpha = run.alpha;
    LOWLUX_INDEPENDENT_ITERATIONS
    for (int x = 0; x < count; ++x) {
      out[x * kBytes + kFirst] = first[x];
      out[x * kBytes + kSecond] = second[x];
      out[x * kBytes + kThird] = third[x];
      if constexpr (kAlpha != kNoAlpha) out[x * kBytes + kAlpha] = alpha;
    }
  }
};

// Words of 5, 6 and 5 bits with the channel kHigh on top.
template <int kHigh>
struct Words565 {
  static constexpr RunReader read = nullptr;

  static void write(const PixelRun& run, ImageRecord image, int y) {
    u8* out = rowOf(image, 0, y) + run.left * 2;
    for (int x = 0; x < run.count; ++x) {
      const int word = (run.channels[kHigh][x] >> 3) << 11 | (run.channels[1][x] >> 2) << 5 |
                       run.channels[2 - kHigh][x] >> 3;
      storePair(out, x, word & 0xFF, word >> 8);
    }
  }
};

// One channel of a YUV format: a sample for every kWide x kHigh pixels, the first of a row at byte
// kOffset of the plane and the others kStride bytes apart.
template <int kPlane, int kOffset, int kStride, int kWide = 1, int kHigh = 1>
struct Channel {
  static u8* start(ImageRecord image, int y, const PixelRun& run) {
    return rowOf(image, kPlane, y / kHigh) + run.left / kWide * kStride + kOffset;
  }

  // The last pixel of an odd width has chroma of its own only where its row has room for it.
  static int samples(const ImageRecord& image, const PixelRun& run) {
    const int count = ceilDiv(run.count, kWide);
    const int rowBytes = kPlane == 0 ? run.rowWidth * kStride / kWide : image.i32Pitch[kPlane];
    const int lastByte = (run.left / kWide + count - 1) * kStride + kOffset;
    return run.count % kWide != 0 && lastByte >= rowBytes ? count - 1 : count;
  }

  static void read(const ImageRecord& image, int y, const PixelRun& run, u8* out) {
    const u8* in = start(image, y, run);
    const int count = samples(image, run);
    LOWLUX_INDEPENDENT_ITERATIONS
    for (int x = 0; x < count; ++x) {
      if constexpr (kWide == 1) out[x] = in[x * kStride];
      if constexpr (kWide == 2) storePair(out, x, in[x * kStride], in[x * kStride]);
    }
    if (count * kWide < run.count) out[run.count - 1] = in[(count - 1) * kStride];
  }

  static void write(const PixelRun& run, const u8* in, ImageRecord image, int y) {
    if (y % kHigh != 0) return;
    u8* out = start(image, y, run);
    const int count = samples(image, run);
    LOWLUX_INDEPENDENT_ITERATIONS
    for (int x = 0; x < count; ++x) out[x * kStride] = in[x * kWide];
  }
};

template <typename Y, typename U, typename V>
struct Yuv {
  static void read(const ImageRecord& image, int y, int chromaY, PixelRun& run) {
    Y::read(image, y, run, run.channels[0].data());
    U::read(image, chromaY, run, run.channels[1].data());
    V::read(image, chromaY, run, run.channels[2].data());
  }

  static void write(const PixelRun& run, ImageRecord image, int y) {
    Y::write(run, run.channels[0].data(), image, y);
    U::write(run, run.channels[1].data(), image, y);
    V::write(run, run.channels[2].data(), image, y);
  }
};

using LumaPlane = Channel<0, 0, 1>;

// The bytes of Y, U and V among the four of a pair of pixels.
template <int kY, int kU, int kV>
using Packed422 = Yuv<Channel<0, kY, 2>, Channel<0, kU, 4, 2>, Channel<0, kV, 4, 2>>;

// The plane of U, and the pixels that share a sample.
template <int kU, int kWide, int kHigh>
using Planar = Yuv<LumaPlane, Channel<kU, 0, 1, kWide, kHigh>, Channel<3 - kU, 0, 1, kWide, kHigh>>;

// The byte of U in a pair, and the rows that share the pair.
template <int kU, int kHigh>
using SemiPlanar = Yuv<LumaPlane, Channel<1, kU, 2, 2, kHigh>, Channel<1, 1 - kU, 2, 2, kHigh>>;

template <typename Layout>
constexpr RunAccess access(PixelFormat format) {
  return {format, Layout::read, Layout::write};
}

constexpr RunAccess kFormats[] = {
    access<Words565<2>>(kB5G6R5),
    access<Words565<0>>(kR5G6B5),
    access<Interleaved<3, 2, 1, 0>>(kBgr24),
    access<Interleaved<3, 0, 1, 2>>(kRgb24),
    access<Interleaved<4, 2, 1, 0, 3>>(kBgra32),
    access<Interleaved<4, 1, 2, 3, 0>>(kArgb32),
    access<Interleaved<4, 0, 1, 2, 3>>(kRgba32),
    access<Interleaved<3, 0, 1, 2>>(kYuv24),
    access<Packed422<0, 1, 3>>(kYuyv),
    access<Packed422<0, 3, 1>>(kYvyu),
    access<Packed422<1, 0, 2>>(kUyvy),
    access<Packed422<1, 2, 0>>(kVyuy),
    access<Planar<1, 2, 2>>(kI420),
    access<Planar<1, 1, 2>>(kI422V),
    access<Planar<1, 2, 1>>(kI422H),
    access<Planar<1, 1, 1>>(kI444),
    access<Planar<2, 2, 2>>(kYv12),
    access<Planar<2, 1, 1>>(kYv24),
    access<SemiPlanar<0, 2>>(kNv12),
    access<SemiPlanar<1, 2>>(kNv21),
    access<SemiPlanar<0, 1>>(kNv16),
};

}  // namespace

const RunAccess& runAccessOf(PixelFormat format) {
  const RunAccess* found = std::ranges::find(kFormats, format, &RunAccess::format);
  assert(found != std::end(kFormats));
  return *found;
}

}  // namespace lowlux::toolkit
