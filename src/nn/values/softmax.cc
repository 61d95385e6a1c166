/*
 * Scales each line of values along an axis to shares of the line's sum. forEachLine hands out
 * matching lines of source and destination, and both softmax versions find the largest value, sum
 * the exponentials of the distances from it and then scale. The float version keeps its
 * exponentials in the destination between the passes, while the byte version looks them up twice.
 */
#include "nn/values/softmax.h"

#include <array>

#include "nn/values/requantise.h"

namespace lowlux::nn {
namespace {

constexpr int kReciprocalBits = 22;

template <typename T>
struct Line {
  T* first;
  std::ptrdiff_t step;
  int length;

  T& operator[](int i) const { return first[i * step]; }
};

template <typename T>
Line<T> lineFrom(Tensor<T> tensor, Axis axis, int c, int y, int x) {
  T* first = &tensor.at(c, y, x);
  if (axis == Axis::kChannel) return {first, tensor.planePitch, tensor.channels};
  if (axis == Axis::kHeight) return {first, tensor.rowPitch, tensor.height};
  return {first, 1, tensor.width};
}

// Calls visit(src, dst, y, x) with each pair of lines, and the place where they start.
template <typename T, typename Visit>
void forEachLine(ConstTensor<T> src, Axis axis, Tensor<T> dst, Visit visit) {
  assert(src.shape() == dst.shape());
  if (src.empty()) return;
  // The axis of the lines contributes a single start, 0, since a line covers all of it.
  for (int c = 0; c < (axis == Axis::kChannel ? 1 : src.channels); ++c) {
    for (int y = 0; y < (axis == Axis::kHeight ? 1 : src.height); ++y) {
      for (int x = 0; x < (axis == Axis::kWidth ? 1 : src.width); ++x) {
        visit(lineFrom(src, axis, c, y, x), lineFrom(dst, axis, c, y, x), y, x);
      }
    }
  }
}

template <typename T>
T largestOf(Line<const T> line) {
  T largest = std::numeric_limits<T>::lowest();
  for (int i = 0; i < line.length; ++i) largest = std::max(largest, line[i]);
  return largest;
}

float sumOf(Line<float> line, LineSum order) {
  // In a line of 10 values the lanes take 8 and the other 2 are added singly.
  const int inLanes = order == LineSum::kOneByOne ? 0 : roundDown(line.length, 4);
  std::array<float, 4> lanes{};
  for (int i = 0; i < inLanes; ++i) lanes[i % 4] += line[i];

  float sum = 0;
  const auto addLanes = [&] {
    for (const float lane : lanes) sum += lane;
  };
  if (order == LineSum::kLanesFirst) addLanes();
  for (int i = inLanes; i < line.length; ++i) sum += line[i];
  if (order == LineSum::kRestFirst) addLanes();
  return sum;
}

}  // namespace

void softmax(ConstTensor<float> src, Axis axis, Exponential exponential, LineSum lineSum,
             Tensor<float> dst) {
  const int run = axis == Axis::kChannel ? src.height * src.width : src.width;
  const int fast = polynomialCount(exponential, run);
  forEachLine(src, axis, dst, [&](Line<const float> from, Line<float> to, int y, int x) {
    // With the largest subtracted, no exponent of finite values is above 0, so nothing overflows
    // and the sum is at least 1.
    const float largest = largestOf(from);
    for (int i = 0; i < to.length; ++i) {
      // Along the channels, a whole line shares one place in the plane and so one kind of
      // exponential. Along the height y stays 0, which leaves x, the place in the row.
      const int placeInRun = axis == Axis::kWidth ? i : y * src.width + x;
      to[i] = placeInRun < fast ? exp4(from[i] - largest) : expExact(from[i] - largest);
    }
    const float sum = sumOf(to, lineSum);
    for (int i = 0; i < to.length; ++i) to[i] /= sum;
  });
}

void softmax(ConstTensor<u8> src, Axis axis, std::span<const u16, 256> powers, float outputScale,
             u8 outputZero, Tensor<u8> dst) {
  forEachLine(src, axis, dst, [&](Line<const u8> from, Line<u8> to, int, int) {
    const u8 largest = largestOf(from);
    i64 sum = 0;
    for (int i = 0; i < to.length; ++i) sum += powers[largest - from[i]];
    // The division by sum and output scale becomes one fixed-point factor for the line. With a
    // scale of 1/256 and a sum of 1024 the multiplier is 2^20, and a power of 512 gives 512 * 2^20
    // / 2^22 = 128, half of 256.
    const float reciprocal = (1 << kReciprocalBits) / (outputScale * static_cast<float>(sum));
    const FixedScale scale{truncateTo<i32>(reciprocal), kReciprocalBits};
    for (int i = 0; i < to.length; ++i) {
      // Each source value is read before its own place is written, and largest is a copy, so dst
      // may be src.
      to[i] = requantise(i64{powers[largest - from[i]]}, scale, outputZero);
    }
  });
}

}  // namespace lowlux::nn
