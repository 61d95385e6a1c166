#include "drova/resize_bytes.h"

#include <vector>

namespace lowlux::drova {
namespace {

constexpr int kWeightBits = 11;
constexpr int kWholeWeight = 1 << kWeightBits;
// The fraction bits that are kept after the blend along a row, and after that between two rows.
constexpr int kAcrossBits = 7;
constexpr int kDownBits = 2;

// Two neighbours and their weights, which add up to kWholeWeight.
struct Taps {
  int first;
  int second;
  i32 firstWeight;
  i32 secondWeight;
};

std::vector<Taps> tapsFor(int srcLength, int dstLength) {
  std::vector<Taps> taps;
  for (int i = 0; i < dstLength; ++i) {
    const float place = static_cast<float>((i + 0.5) * (double(srcLength) / dstLength) - 0.5);
    const int whole = truncateTo<int>(place);
    const int second = std::min(whole + 1, srcLength - 1);
    const float share = whole < srcLength - 1 ? place - whole : 1;
    taps.push_back({std::max(second - 1, 0), second, roundTo<i16>((1 - share) * kWholeWeight),
                    roundTo<i16>(share * kWholeWeight)});
  }
  return taps;
}

// `samples` are those of one channel, `step` bytes apart.
i32 blendAcross(const u8* samples, int step, const Taps& column) {
  const i32 sum = samples[column.first * step] * column.firstWeight +
                  samples[column.second * step] * column.secondWeight;
  return sum >> (kWeightBits - kAcrossBits);
}

// Each of the two products is cut short on its own.
u8 blendDown(i32 upper, i32 lower, const Taps& row) {
  constexpr int kShift = kAcrossBits + kWeightBits - kDownBits;
  const i32 sum = (upper * row.firstWeight >> kShift) + (lower * row.secondWeight >> kShift);
  return clampTo<u8>((sum + (1 << (kDownBits - 1))) >> kDownBits);
}

}  // namespace

void resizeBytesLinearly(ConstPlane<u8> src, int channels, Plane<u8> dst) {
  const std::vector<Taps> columns = tapsFor(src.width / channels, dst.width / channels);
  const std::vector<Taps> rows = tapsFor(src.height, dst.height);
  for (int y = 0; y < dst.height; ++y) {
    const u8* upper = src.row(rows[y].first);
    const u8* lower = src.row(rows[y].second);
    u8* out = dst.row(y);
    for (const Taps& column : columns) {
      for (int c = 0; c < channels; ++c) {
        *out++ = blendDown(blendAcross(upper + c, channels, column),
                           blendAcross(lower + c, channels, column), rows[y]);
      }
    }
  }
}

}  // namespace lowlux::drova
