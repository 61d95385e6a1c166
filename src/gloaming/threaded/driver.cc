/*
 * Sharpens a picture in place, using a pyramid whose planes the state lends. A run shrinks the
 * picture level by level, makes the edge mask if the strength is 0, takes the detail of each
 * wanted level, and only then enlarges and adds the details. The picture is itself level 0, so
 * adding earlier would change what is still to be measured. The line weights hold filter results
 * at a positive strength and the mask otherwise.
 */
#include "gloaming/threaded/driver.h"

#include "gloaming/denoise/resample/methods.h"
#include "gloaming/denoise/resample/two_times.h"
#include "gloaming/threaded/detail_layers.h"
#include "gloaming/threaded/edge_mask.h"
#include "gloaming/threaded/line_denoise.h"

namespace lowlux::gloaming {
namespace {

// The two finest levels are filtered at half size, the two coarser ones at their own.
constexpr int kScaleOfLevel[kMaxLevels] = {2, 2, 1, 1};
constexpr double kVariancePerStrength = 0.2;
constexpr int kEdgeThreshold = 200;

template <typename T>
class Driver {
 public:
  Driver(ThreadedDenoiseState<T>& state, Plane<T> image) : state_(state), image_(image) {}

  bool fits() const {
    if (!image_.data || state_.levelCount < 1 || state_.levelCount > kMaxLevels) return false;
    for (int i = 0; i < state_.levelCount; ++i) {
      const Plane<u8> detail = state_.levels[i].detail;
      // The detail plane stands for its whole level, as the constructor makes the planes together.
      // A level that was never made, or was freed, is empty and refused here.
      if (detail.empty() || detail.size() != levelSize(image_.size(), i)) return false;
    }
    return true;
  }

  Result run(std::span<const LevelBoost> boosts, int strength) const {
    buildPyramid();
    if (const Result failure = strength == 0 ? makeEdgeMask() : kOk) return failure;
    for (int i = state_.levelCount - 1; i >= 0; --i) {
      // Nothing has written to the picture yet, so a failure leaves it as it was.
      if (const Result failure = boosts[i].gain > 0 ? takeDetail(i, strength) : kOk) return failure;
    }
    for (int i = 0; i < state_.levelCount; ++i) {
      if (boosts[i].gain > 0) addDetail(i, boosts[i], strength);
    }
    return kOk;
  }

 private:
  void buildPyramid() const {
    for (int i = 1; i < state_.levelCount; ++i) Downsample2xParallel(picture(i - 1), picture(i));
  }

  Result makeEdgeMask() const {
    const auto toByte = [](T sample) {
      constexpr int kBits = Depth<T>::kExtraBits;
      // With two extra bits, 1022 gives (1022 + 2) >> 2 = 256, hence the cap.
      return std::min((sample + (1 << kBits) / 2) >> kBits, Depth<u8>::kTop);
    };
    const OwnedPlane<u8> bytes = mappedPlane<u8>(state_.memory, toByte, picture(1));
    // The mask is found at level 1 and then enlarged to level 0, so a strength of 0 needs both.
    const Result result = EdgeMaskStage(state_.memory, bytes, mask(1), kEdgeThreshold);
    if (result == kOk) MultiScaleUpPass(state_.memory, mask(1), mask(0), ResampleMethod::kGauss);
    return result;
  }

  Result takeDetail(int i, int strength) const {
    auto& level = state_.levels[i];
    DetailExtractBands<T>(state_.memory, picture(i), level.detail, kDetailByte);
    if (strength <= 0) return kOk;
    const float variance = static_cast<float>(strength * kVariancePerStrength);
    // Lending `level.lines` spares the call two full-size planes. At level 0 it also overwrites a
    // mask left there for a later run with a negative strength.
    return denoiseAlongLines<u8, T>(state_.memory, level.detail, picture(i), level.detail,
                                    {kScaleOfLevel[i], variance, level.lines});
  }

  // Takes no memory, so it cannot fail half way through the picture.
  void addDetail(int i, LevelBoost boost, int strength) const {
    Plane<u8> detail = state_.levels[i].detail;
    // Level 2 passes through the `enlarged` planes of levels 1 and 0. The levels' own detail is
    // only read, so each level can reuse those planes.
    for (int finer = i - 1; finer >= 0; --finer) {
      Upsample2xParallel<u8>(detail, state_.levels[finer].enlarged);
      detail = state_.levels[finer].enlarged;
    }
    if (strength > 0) return LevelDetailAddBack(detail, image_, boost);
    addMaskedLevelDetail(detail, mask(0), image_, boost);
  }

  Plane<T> picture(int i) const { return i == 0 ? image_ : state_.levels[i].picture.view(); }

  Plane<u8> mask(int i) const {
    const Plane<i16> weights = state_.levels[i].lines.weights;
    // The rows follow each other without gaps, so the mask takes up no more than half of the
    // 16-bit plane's bytes.
    return {reinterpret_cast<u8*>(weights.data), weights.width, weights.height, weights.width};
  }

  ThreadedDenoiseState<T>& state_;
  const Plane<T> image_;
};

}  // namespace

template <typename T>
ThreadedDenoiseState<T>::ThreadedDenoiseState(MemoryManager* manager, Size size, int count)
    : memory(manager), levelCount(count) {
  // A count above kMaxLevels would index past the array, so the loop does not start. An empty
  // level ends it, and the levels after it stay empty too.
  for (int i = 0; i < count && count <= kMaxLevels; ++i) {
    const Size own = levelSize(size, i);
    if (own.width <= 0 || own.height <= 0) break;
    if (i > 0) levels[i].picture = {memory, own};
    // Nothing is ever enlarged into the coarsest level.
    if (i < count - 1) levels[i].enlarged = {memory, own};
    levels[i].detail = {memory, own};
    levels[i].lines = {memory, own};
  }
}

template <typename T>
Result ThreadedDenoiseRun(ThreadedDenoiseState<T>& state, Plane<T> image,
                          std::span<const LevelBoost> boosts, int strength) {
  const int count = state.levelCount;
  if (!Driver<T>(state, image).fits() || std::ssize(boosts) < count ||
      (strength == 0 && count < 2)) {
    return kInvalidArgument;
  }
  return reportingOutOfMemory([&] { return Driver<T>(state, image).run(boosts, strength); });
}

template struct ThreadedDenoiseState<u8>;
template struct ThreadedDenoiseState<u16>;
template Result ThreadedDenoiseRun(ThreadedDenoiseState<u8>&, Plane<u8>,
                                   std::span<const LevelBoost>, int);
template Result ThreadedDenoiseRun(ThreadedDenoiseState<u16>&, Plane<u16>,
                                   std::span<const LevelBoost>, int);

}  // namespace lowlux::gloaming
