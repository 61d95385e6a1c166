// Takes the fine detail from a picture and adds it back. Results lie within 0 and Depth::kWhite;
// with a gain below 1 nothing is written.
#pragma once

#include <functional>

#include "gloaming/denoise/detail.h"
#include "gloaming/denoise/modes/detail_boost.h"
#include "gloaming/threaded/stage.h"

namespace lowlux::gloaming {

// code(the picture less its 5 x 5 binomial mean).
template <typename T, typename Out, typename Code = std::identity>
void DetailExtractBands(MemoryManager* memory, ConstPlane<T> image, Plane<Out> detail,
                        Code code = {}) {
  forBands({0, image.height}, [&](Range rows) {
    Buffer<T> means(memory, image.width);
    for (int y = rows.begin; y < rows.end; ++y) {
      binomialDetailRow(image, y, detail.row(y), means.data(), code);
    }
  });
}

// Adds change(details...) sixteenths to each sample, halves up. Wide enough for any gain and limit.
template <typename T, typename Change, typename... Details>
void addLimitedChange(Plane<T> image, LevelBoost boost, Change change, Plane<Details>... details) {
  if (boost.gain < 1) return;
  const LimitedChange<i64> changed{.limitQ4 = i64{16} * boost.limit, .top = Depth<T>::kWhite};
  mapInParts(
      image, [=](T sample, Details... detail) { return changed(sample, change(detail...)); }, image,
      details...);
}

template <typename T>
void DetailAddBack(ConstPlane<i16> detail, Plane<T> image, LevelBoost boost) {
  addLimitedChange(
      image, boost, [gain = i64{boost.gain}](int d) { return gain * d; }, detail);
}
inline constexpr auto& DetailAddBack8 = DetailAddBack<u8>;
inline constexpr auto& DetailAddBack10 = DetailAddBack<u16>;

// For a detail layer of bytes, in which 128 stands for none.
template <typename T>
void LevelDetailAddBack(ConstPlane<u8> detail, Plane<T> image, LevelBoost boost) {
  const auto change = [gain = i64{boost.gain}](int d) { return gain * (d - Depth<u8>::kNoChange); };
  addLimitedChange(image, boost, change, detail);
}
inline constexpr auto& LevelDetailAddBack8 = LevelDetailAddBack<u8>;
inline constexpr auto& LevelDetailAddBack10 = LevelDetailAddBack<u16>;

// The same, weighted by a mask of 0 to 255.
template <typename T>
void addMaskedLevelDetail(ConstPlane<u8> detail, ConstPlane<u8> mask, Plane<T> image,
                          LevelBoost boost) {
  const auto change = [gain = i64{boost.gain}](int d, int weight) {
    return (gain * (d - Depth<u8>::kNoChange) * weight + 128) / 255;
  };
  addLimitedChange(image, boost, change, detail, mask);
}

// a - b for some rows, and one less where that is positive.
template <typename T>
void PlaneDifferenceBand(ConstPlane<T> a, ConstPlane<T> b, Plane<i16> out, Range rows) {
  const auto difference = [](int first, int second) { return first - second - (first > second); };
  mapSamples(out.rows(rows), difference, a.rows(rows), b.rows(rows));
}
inline constexpr auto& PlaneDifferenceBand8 = PlaneDifferenceBand<u8>;
inline constexpr auto& PlaneDifferenceBand10 = PlaneDifferenceBand<i16>;

}  // namespace lowlux::gloaming
