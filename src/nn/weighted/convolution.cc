/*
 * Convolves group by group, in floats or bytes, with one template that takes its arithmetic from
 * the type of the filters. The output rows are cut into ranges that the band can hold. For each
 * range the band is loaded with the group's input, then every output channel of the group is
 * summed from it in tiles, and the sums wait in scratch until they become output values. The
 * groups share band and scratch, so a range must be stored before the next load.
 */
#include "nn/weighted/convolution.h"

#include "nn/windows/window_band.h"

namespace lowlux::nn {
namespace {

// A tile is four runs of positions: the same run of four output channels, or with fewer channels
// several runs of each. Its sums stay in registers, and each input is loaded once for all channels.
constexpr int kRuns = 4;
constexpr int kRun = 16;
constexpr int kTileSums = kRuns * kRun;

template <typename Filters>
class Convolution {
 public:
  using Value = typename Filters::Value;
  using Sum = typename Filters::Sum;
  // The last tile starts on a real position and may read up to 63 places past it, which the band
  // must own.
  static_assert(kTileSums <= WindowBand<Value>::kOverrun);

  Convolution(int groupInputs, const Filters& filters, const Window& window, Tensor<Value> dst)
      : filters_(filters),
        dst_(dst),
        band_(groupInputs, window, dst.size()),
        sumsPitch_(roundUp(i64{band_.rows()} * band_.pitch(), kTileSums)),
        sums_(kRuns * sumsPitch_) {}

  // `channels` counts through all of dst, not within the group, since bias, weights and output
  // planes are indexed that way.
  void runGroup(ConstTensor<Value> src, Outside<Value> outside, Range channels) {
    for (int top = 0; top < dst_.height; top += band_.rows()) {
      const Range rows{top, std::min(top + band_.rows(), dst_.height)};
      band_.load(src, outside, rows);
      runChannels<kRuns>(channels, rows);
    }
  }

 private:
  // kChannels at a time, and what remains in ever fewer.
  template <int kChannels>
  void runChannels(Range channels, Range rows) {
    // The last row ends at the output's width, not at the pitch. Three rows with pitch 10 and
    // width 8 make 28 positions: four channels take tiles at 0 and 16 and write 32 sums each, for
    // which the rounding of sumsPitch_ leaves room.
    const i64 positions = i64{rows.size() - 1} * band_.pitch() + dst_.width;
    for (; channels.size() >= kChannels; channels.begin += kChannels) {
      for (i64 p = 0; p < positions; p += kTileSums / kChannels) {
        sumTile<kChannels>(channels.begin, p);
      }
      for (int c = 0; c < kChannels; ++c) store(&sums_[c * sumsPitch_], channels.begin + c, rows);
    }
    // The loop has moved channels.begin past what is done, so seven channels run as 4 + 2 + 1.
    if constexpr (kChannels > 1) runChannels<kChannels / 2>(channels, rows);
  }

  // Only with these hints do both compilers keep the tile in vector registers: ten times faster.
  template <int kChannels>
  [[gnu::noinline]] void sumTile(int channel, i64 position) {
    const i64 tapCount = std::ssize(band_.taps());
    Sum tile[kRuns][kRun];
#pragma GCC unroll 4
    for (int r = 0; r < kRuns; ++r) {
#pragma GCC unroll 8
      for (int x = 0; x < kRun; ++x) tile[r][x] = filters_.start(channel + r % kChannels);
    }
    // Each sum gets its products in tap order whatever the shape of the tile, so a float result
    // does not depend on how many channels share it.
    for (i64 t = 0; t < tapCount; ++t) {
#pragma GCC unroll 4
      for (int r = 0; r < kRuns; ++r) {
        // With two channels, runs 0 and 1 take positions 0 to 15 of either channel, and runs 2 and
        // 3 take positions 16 to 31.
        const Value* inputs = band_.data() + band_.taps()[t] + position + r / kChannels * kRun;
        const Sum weight = filters_.weight((channel + r % kChannels) * tapCount + t);
#pragma GCC unroll 8
        for (int x = 0; x < kRun; ++x) {
          tile[r][x] = filters_.add(tile[r][x], weight, filters_.input(inputs[x]));
        }
      }
    }
#pragma GCC unroll 4
    for (int r = 0; r < kRuns; ++r) {
      Sum* sums = &sums_[r % kChannels * sumsPitch_ + position + r / kChannels * kRun];
#pragma GCC unroll 8
      for (int x = 0; x < kRun; ++x) sums[x] = tile[r][x];
    }
  }

  void store(const Sum* sums, int channel, Range rows) {
    for (int y = rows.begin; y < rows.end; ++y, sums += band_.pitch()) {
      Value* out = dst_.row(channel, y);
      for (int x = 0; x < dst_.width; ++x) out[x] = filters_.output(sums[x]);
    }
  }

  const Filters filters_;
  const Tensor<Value> dst_;
  // Must stay ahead of sumsPitch_ and sums_, whose initialisers build on it in this order.
  WindowBand<Value> band_;
  const i64 sumsPitch_;
  std::vector<Sum> sums_;
};

template <typename Filters, typename Value>
void convolveGroups(ConstTensor<Value> src, const Filters& filters, const Window& window,
                    int groups, Outside<Value> outside, Tensor<Value> dst) {
  if (dst.empty()) return;
  assert(groups > 0 && src.channels % groups == 0 && dst.channels % groups == 0);
  const int outputs = dst.channels / groups;
  Convolution<Filters> convolution(src.channels / groups, filters, window, dst);
  for (int g = 0; g < groups; ++g) {
    convolution.runGroup(src.group(g, groups), outside, {g * outputs, (g + 1) * outputs});
  }
}

}  // namespace

void convolve(ConstTensor<float> src, const FloatFilters& filters, const Window& window, int groups,
              Outside<float> outside, Tensor<float> dst) {
  convolveGroups(src, filters, window, groups, outside, dst);
}

void convolve(ConstTensor<float> src, const WholeFloatFilters& filters, const Window& window,
              int groups, Outside<float> outside, Tensor<float> dst) {
  convolveGroups(src, filters, window, groups, outside, dst);
}

void convolve(ConstTensor<u8> src, const ByteFilters& filters, const Window& window, int groups,
              Outside<u8> outside, Tensor<u8> dst) {
  convolveGroups(src, filters, window, groups, outside, dst);
}

}  // namespace lowlux::nn
