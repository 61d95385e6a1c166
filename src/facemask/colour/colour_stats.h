// Means and variances of the colours under a mask, and growth by them. All are integer quotients.
#pragma once

#include "facemask/image/mask_image.h"

namespace lowlux::facemask {

using ChannelValues = std::array<i64, 3>;

struct MaskColourMoments {
  ChannelValues mean{};
  ChannelValues variance{};

  friend bool operator==(const MaskColourMoments&, const MaskColourMoments&) = default;
};

// The colours whose squared deviations from the mean stay within the limits.
struct ColourGate {
  ChannelValues mean;
  ChannelValues limit;
};

class ColourSums {
 public:
  void add(Colour colour, i64 weight = 1) {
    count_ += weight;
    for (int c = 0; c < 3; ++c) {
      sums_[c] += weight * colour[c];
      squares_[c] += weight * square(colour[c]);
    }
  }

  i64 count() const { return count_; }
  // All 0 without colours. The variances are about the truncated means.
  MaskColourMoments moments() const;
  Colour mean() const;

 private:
  i64 count_ = 0;
  ChannelValues sums_{};
  ChannelValues squares_{};
};

// Over the pixels where the mask is 255. For images of triples an empty mask leaves `moments` as it
// was; for packed 4:2:2 it clears them. The two forms answer another format with
// FaceMaskErrBadValue; the choice between them does nothing then.
void MaskColourStats(const MaskImage& image, ConstMask mask, MaskColourMoments& moments);
FaceMaskStatus MaskColourStatsPacked(const MaskImage& image, ConstMask mask,
                                     MaskColourMoments& moments);
FaceMaskStatus MaskColourStatsYuyv(const MaskImage& image, ConstMask mask,
                                   MaskColourMoments& moments);

// Over the pixels of that label off the border; FaceMaskErrEmptyRegion without any.
FaceMaskStatus MaskRegionColourStats(ConstColourPlane colours, ConstMask mask, u8 label,
                                     MaskColourMoments& moments);
// Over the pixels of that label in a mask that stands for `rect` of the colours.
MaskColourMoments MaskRowRangeColourStats(ConstColourPlane colours, ConstMask mask, u8 label,
                                          const Rect& rect);

// The pixels of `rect` that pass the gate become 255. For triples the limits are exclusive; for
// packed 4:2:2 they are inclusive, whole pairs are taken, and black never passes. The other format
// is FaceMaskErrFormat.
FaceMaskStatus MaskGrowByColour(const MaskImage& image, const Rect& rect, const ColourGate& gate,
                                MaskPlaneView mask);
FaceMaskStatus MaskGrowByColourYuyv(const MaskImage& image, const Rect& rect,
                                    const ColourGate& gate, MaskPlaneView mask);

inline ChannelValues squaredDeviations(Colour colour, const ChannelValues& mean) {
  return {square(colour[0] - mean[0]), square(colour[1] - mean[1]), square(colour[2] - mean[2])};
}

// Whether compare(squared deviation, limit) holds in all channels.
template <typename Compare>
bool passes(const ColourGate& gate, Colour colour, Compare compare) {
  return std::ranges::equal(squaredDeviations(colour, gate.mean), gate.limit, compare);
}

// Below the limits, or at the mean: on smooth skin a variance truncates to 0, and must not shut out
// every colour.
inline bool isUsual(const ColourGate& gate, Colour colour) {
  return passes(gate, colour,
                [](i64 deviation, i64 limit) { return deviation == 0 || deviation < limit; });
}

// The gate whose limits are so many variances.
ColourGate gateOf(const MaskColourMoments& moments, const std::array<double, 3>& factors);

}  // namespace lowlux::facemask
