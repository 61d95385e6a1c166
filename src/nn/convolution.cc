/*
 * Computes a convolution in bands of output rows, one group of channels at a time. For each band,
 * runGroup loads the input, sumTile adds up the weighted inputs tile by tile, and store turns the
 * finished sums into output values. The next band reuses the same sums, so each must be stored
 * before another is loaded. Floats and bytes take the same path and differ only in their Filters.
 */
#include "nn/convolution.h"

#include "nn/window_band.h"

namespace lowlux::nn {
namespace {

// A tile is a run of positions in a few output channels. Its sums stay in registers, and each input
// is loaded once for all its channels.
constexpr int kMostTileChannels = 4;
constexpr int kLongestRun = 32;
// Four channels take runs of 16 and two take runs of 32, so both tiles hold 64 sums; a single
// channel has 32.
constexpr int runOfTile(int channels) { return channels > 2 ? kLongestRun / 2 : kLongestRun; }

template <typename Filters>
class Convolution {
 public:
  using Value = typename Filters::Value;
  using Sum = typename Filters::Sum;
  static_assert(kLongestRun <= WindowBand<Value>::kOverrun);

  Convolution(int groupInputs, const Filters& filters, const Window& window, Tensor<Value> dst)
      : filters_(filters),
        dst_(dst),
        band_(groupInputs, window, dst.size()),
        sumsPitch_(roundUp(i64{band_.rows()} * band_.pitch(), kLongestRun)),
        sums_(kMostTileChannels * sumsPitch_) {}

  void runGroup(ConstTensor<Value> src, Outside<Value> outside, Range channels) {
    for (int top = 0; top < dst_.height; top += band_.rows()) {
      const Range rows{top, std::min(top + band_.rows(), dst_.height)};
      band_.load(src, outside, rows);
      runChannels<kMostTileChannels>(channels, rows);
    }
  }

 private:
  // kChannels at a time, and what remains in ever fewer.
  template <int kChannels>
  void runChannels(Range channels, Range rows) {
    // The rows of a band are summed as one run, gaps included, but the last row ends at its width.
    // With 3 rows, a pitch of 40 and a width of 30 that is 110 positions, or 7 tiles of 16.
    const i64 positions = i64{rows.size() - 1} * band_.pitch() + dst_.width;
    for (; channels.size() >= kChannels; channels.begin += kChannels) {
      for (i64 p = 0; p < positions; p += runOfTile(kChannels)) {
        sumTile<kChannels>(channels.begin, p);
      }
      for (int c = 0; c < kChannels; ++c) store(&sums_[c * sumsPitch_], channels.begin + c, rows);
    }
    // Of 7 channels, 4 are done at this width, 2 in the next call and 1 in the last.
    if constexpr (kChannels > 1) runChannels<kChannels / 2>(channels, rows);
  }

  // Only with these pragmas do both compilers keep the tile in vector registers: ten times faster.
  template <int kChannels>
  void sumTile(int channel, i64 position) {
    constexpr int kRun = runOfTile(kChannels);
    const i64 tapCount = std::ssize(band_.taps());
    Sum tile[kChannels][kRun];
#pragma GCC unroll 4
    for (int c = 0; c < kChannels; ++c) {
#pragma GCC unroll 8
      for (int x = 0; x < kRun; ++x) tile[c][x] = filters_.start(channel + c);
    }
    for (i64 t = 0; t < tapCount; ++t) {
      const Value* inputs = band_.data() + position + band_.taps()[t];
#pragma GCC unroll 4
      for (int c = 0; c < kChannels; ++c) {
        // The weights of an output channel lie together, one for each tap, and channels count on
        // across groups: with 9 taps, tap 2 of channel 5 has weight 47.
        const Sum weight = filters_.weight((channel + c) * tapCount + t);
#pragma GCC unroll 8
        for (int x = 0; x < kRun; ++x) tile[c][x] += weight * filters_.input(inputs[x]);
      }
    }
#pragma GCC unroll 4
    for (int c = 0; c < kChannels; ++c) {
      Sum* sums = &sums_[c * sumsPitch_ + position];
#pragma GCC unroll 8
      for (int x = 0; x < kRun; ++x) sums[x] = tile[c][x];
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
  WindowBand<Value> band_;
  // Rounded up to the longest run, because the last tile is written whole and must not reach into
  // the next channel's sums. It is computed from band_, and sums_ from it, so the order of these
  // members matters.
  const i64 sumsPitch_;
  std::vector<Sum> sums_;
};

template <typename Filters, typename Value>
void convolveGroups(ConstTensor<Value> src, const Filters& filters, const Window& window,
                    int groups, Outside<Value> outside, Tensor<Value> dst) {
  if (dst.empty()) return;
  assert(!src.empty() && groups > 0 && src.channels % groups == 0 && dst.channels % groups == 0);
  const int inputs = src.channels / groups;
  const int outputs = dst.channels / groups;
  Convolution<Filters> convolution(inputs, filters, window, dst);
  for (int g = 0; g < groups; ++g) {
    // With 8 inputs, 4 outputs and 2 groups, group 1 reads channels 4 and up and writes 2 and 3.
    convolution.runGroup(src.slice({g * inputs, (g + 1) * inputs}), outside,
                         {g * outputs, (g + 1) * outputs});
  }
}

}  // namespace

void convolve(ConstTensor<float> src, const FloatFilters& filters, const Window& window, int groups,
              Outside<float> outside, Tensor<float> dst) {
  convolveGroups(src, filters, window, groups, outside, dst);
}

void convolve(ConstTensor<u8> src, const ByteFilters& filters, const Window& window, int groups,
              Outside<u8> outside, Tensor<u8> dst) {
  convolveGroups(src, filters, window, groups, outside, dst);
}

}  // namespace lowlux::nn
