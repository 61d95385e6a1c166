// Runs a neighbourhood filter in bands of rows, side by side, also in place.
#pragma once

#include <vector>

#include "base/owned_plane.h"
#include "base/parallel.h"

namespace lowlux {

// The source rows that one band reads: its own and `reach` more on either side.
template <typename T>
class BandSource {
 public:
  // In place, other bands overwrite the rows on either side, so these are copied now.
  BandSource(MemoryManager* memory, ConstPlane<T> src, Range band, int reach, bool inPlace)
      : src_(src), band_(band) {
    if (!inPlace) return;
    const Range above{std::max(band.begin - reach, 0), band.begin};
    const Range below{band.end, std::min(band.end + reach, src.height)};
    if (above.size() > 0) above_ = clonePlane(memory, src.rows(above));
    if (below.size() > 0) below_ = clonePlane(memory, src.rows(below));
  }

  Range band() const { return band_; }

  // `y` counts from the top of the plane and lies inside it.
  const T* row(int y) const {
    if (y < band_.begin && !above_.empty()) return above_.row(y - band_.begin + above_.height);
    if (y >= band_.end && !below_.empty()) return below_.row(y - band_.end);
    return src_.row(y);
  }

 private:
  ConstPlane<T> src_;
  Range band_;
  OwnedPlane<T> above_;
  OwnedPlane<T> below_;
};

// For as many bands as partsFor says.
constexpr int usualBandHeight(Size size) { return ceilDiv(size.height, partsFor(size)); }

// Calls filterBand(const BandSource<T>&) for each band. `dst` may be `src`, provided that a band
// reads none of its own rows after it has written it.
template <typename T, typename FilterBand>
void filterInBands(MemoryManager* memory, ConstPlane<T> src, Plane<T> dst, int reach,
                   int bandHeight, FilterBand filterBand) {
  std::vector<BandSource<T>> sources;
  for (int top = 0; top < src.height; top += bandHeight) {
    const Range band{top, std::min(top + bandHeight, src.height)};
    sources.emplace_back(memory, src, band, reach, src.data == dst.data);
  }
  runParts(static_cast<int>(sources.size()), [&](int index) { filterBand(sources[index]); });
}

}  // namespace lowlux
