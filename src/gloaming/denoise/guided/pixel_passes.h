// The steps of the guided filter that work pixel by pixel, on planes of one size. A list has a
// plane for each channel, of which there are one or three. Float results may be written over an
// operand.
#pragma once

#include <span>

#include "base/owned_plane.h"
#include "base/result.h"
#include "threadpool/thread_pool.h"

namespace lowlux::gloaming {

template <typename T>
using PlaneList = std::span<const OwnedPlane<T>>;

// Where an entry of a symmetric 3 x 3 matrix lies in its upper triangle.
inline constexpr int kEntryOf[3][3] = {{0, 1, 2}, {1, 3, 4}, {2, 4, 5}};

// From interleaved bytes, and back. On the way back one channel rounds and three truncate.
// kUnsupported for another number of channels.
Result GuidedFilterSplitChannels(ThreadPool* pool, ConstPlane<u8> pixels, PlaneList<u8> channels);
Result GuidedFilterWriteOutput(ThreadPool* pool, PlaneList<float> channels, Plane<u8> pixels);

// From the mean of two planes' products and the mean of each.
constexpr float covarianceOf(float moment, float meanA, float meanB, float eps = 0) {
  return (moment - meanA * meanB) + eps;
}

void GuidedFilterMultiplyPlanes(ThreadPool* pool, ConstPlane<u8> a, ConstPlane<u8> b,
                                Plane<u16> products);
void GuidedFilterCovariance(ThreadPool* pool, ConstPlane<float> meanA, ConstPlane<float> meanB,
                            ConstPlane<float> moment, Plane<float> dst);
void GuidedFilterVarianceEps(ThreadPool* pool, ConstPlane<float> mean, ConstPlane<float> moment,
                             Plane<float> dst, float eps);

// For one variance or the six entries of a triangle; else kUnsupported. A 3 x 3 matrix that is all
// but singular becomes its adjugate.
Result GuidedFilterInvert(ThreadPool* pool, PlaneList<float> entries, PlaneList<float> inverse);

// In the other three, covariances and slopes come channel by channel of the input, and for each
// there is one for every channel of the guide.

// slopes = inverse x covariances, into planes of their own.
void GuidedFilterSolveA(ThreadPool* pool, PlaneList<float> covariances, PlaneList<float> inverse,
                        PlaneList<float> slopes);
// Turns the input's means into the intercepts: less slopes x guideMeans.
void GuidedFilterSolveB(ThreadPool* pool, PlaneList<float> slopes, PlaneList<float> guideMeans,
                        PlaneList<float> means);
// Turns the intercepts into the result: plus slopes x guide.
void GuidedFilterCombine(ThreadPool* pool, PlaneList<float> slopes, PlaneList<u8> guide,
                         PlaneList<float> intercepts);

}  // namespace lowlux::gloaming
