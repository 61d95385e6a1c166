// The steps of the guided filter that work pixel by pixel, on planes of one size. A list has a
// plane for each channel, of which there are one or three. Float results may be written over an
// operand.
#pragma once

#include <array>
#include <ranges>
#include <span>

#include "base/owned_plane.h"
#include "base/result.h"

namespace lowlux::gloaming {

// Views of up to nine planes, made from any list of planes or of their owners.
template <typename T>
class PlaneList {
 public:
  PlaneList(std::initializer_list<Plane<T>> planes) : PlaneList(std::span(planes)) {}
  template <std::ranges::sized_range Planes>
  PlaneList(Planes&& planes) : size_(std::ranges::size(planes)) {
    assert(size_ <= planes_.size());
    std::ranges::copy(planes, planes_.begin());
  }

  const Plane<T>* begin() const { return planes_.data(); }
  const Plane<T>* end() const { return begin() + size_; }
  std::size_t size() const { return size_; }
  const Plane<T>& operator[](std::size_t i) const { return planes_[i]; }

 private:
  std::array<Plane<T>, 9> planes_;
  std::size_t size_;
};

// Where an entry of a symmetric 3 x 3 matrix lies in its upper triangle.
inline constexpr int kEntryOf[3][3] = {{0, 1, 2}, {1, 3, 4}, {2, 4, 5}};

// From interleaved bytes, and back. On the way back one channel rounds and three truncate.
// kUnsupported for another number of channels.
Result GuidedFilterSplitChannels(ConstPlane<u8> pixels, PlaneList<u8> channels);
Result GuidedFilterWriteOutput(PlaneList<const float> channels, Plane<u8> pixels);

// From the mean of two planes' products and the mean of each.
constexpr float covarianceOf(float moment, float meanA, float meanB, float eps = 0) {
  return (moment - meanA * meanB) + eps;
}

void GuidedFilterMultiplyPlanes(ConstPlane<u8> a, ConstPlane<u8> b, Plane<u16> products);
void GuidedFilterCovariance(ConstPlane<float> meanA, ConstPlane<float> meanB,
                            ConstPlane<float> moment, Plane<float> dst);
void GuidedFilterVarianceEps(ConstPlane<float> mean, ConstPlane<float> moment, Plane<float> dst,
                             float eps);

// For one variance or the six entries of a triangle; else kUnsupported. A 3 x 3 matrix that is all
// but singular becomes its adjugate.
Result GuidedFilterInvert(PlaneList<const float> entries, PlaneList<float> inverse);

// In the other three, covariances and slopes come channel by channel of the input, and for each
// there is one for every channel of the guide.

// slopes = inverse x covariances, into planes of their own.
void GuidedFilterSolveA(PlaneList<const float> covariances, PlaneList<const float> inverse,
                        PlaneList<float> slopes);
// Turns the input's means into the intercepts: less slopes x guideMeans.
void GuidedFilterSolveB(PlaneList<const float> slopes, PlaneList<const float> guideMeans,
                        PlaneList<float> means);
// Turns the intercepts into the result: plus slopes x guide.
void GuidedFilterCombine(PlaneList<const float> slopes, PlaneList<const u8> guide,
                         PlaneList<float> intercepts);

}  // namespace lowlux::gloaming
