// Tensors for tests, and the obvious forms of the layers that both network engines have.
#pragma once

#include "nn/weighted/convolution.h"
#include "nn/weighted/deconvolution.h"
#include "support/planes.h"

namespace lowlux::test {

// A tensor with its values. Gaps between rows and planes hold garbage, and it ends with its last
// value, so the sanitizer sees any step beyond.
template <typename T>
class GappedTensor : public nn::Tensor<T> {
 public:
  // The base starts with a null pointer because storage_ is built after it. Two channels of 2 x 4
  // values with a row gap of 1 have a row pitch of 5 and a plane pitch of 13. Storage is then 26 -
  // 3 - 1 = 22, and the last value sits at 13 + 5 + 3 = 21.
  explicit GappedTensor(nn::Shape extent, const std::vector<T>& packed = {}, int rowGap = 0)
      : nn::Tensor<T>(nullptr, extent, extent.height * (extent.width + rowGap) + kPlaneGap,
                      extent.width + rowGap),
        storage_(extent.channels * this->planePitch - kPlaneGap - rowGap, T(77)) {
    this->data = storage_.data();
    // Without values the tensor stays filled with 77, as suits a destination.
    if (packed.empty()) return;
    nn::mapValues(nn::Tensor<const T>(packed.data(), extent), *this, [](T value) { return value; });
  }
  // Moving a vector keeps its buffer, so data stays valid. Declaring the move also removes the
  // copy, whose data would point into the other tensor's storage.
  GappedTensor(GappedTensor&&) = default;

 private:
  static constexpr int kPlaneGap = 3;
  std::vector<T> storage_;
};

template <typename T>
std::vector<std::remove_const_t<T>> valuesOf(nn::Tensor<T> tensor) {
  std::vector<std::remove_const_t<T>> values;
  // forEachRow walks two tensors together, so the same one is passed twice and the second row is
  // ignored. Gaps are left out of the result.
  nn::forEachRow(tensor, tensor,
                 [&](T* row, T*) { values.insert(values.end(), row, row + tensor.width); });
  return values;
}

// Floats lie in -1 .. 1, integers in 0 .. 255.
template <typename T>
std::vector<T> randomValues(i64 count, u32 seed) {
  Random random(seed);
  std::vector<T> values(count);
  for (T& value : values) {
    // One arm alone is evaluated, so each value makes one draw. Integers pass through double,
    // which holds 0 .. 255 exactly.
    value = static_cast<T>(std::is_integral_v<T> ? random.between(0, 255) : random.real(-1, 1));
  }
  return values;
}

// Calls visit(index of the weight, input channel, offset of the tap) for output channel o.
template <typename Visit>
void forEachTap(int o, const nn::KernelCounts& counts, const nn::Window& window, Visit visit) {
  // Weights lie by output, input, kernel row and kernel column, and counts are per group.
  i64 weight = o * counts.inputs * counts.taps;
  for (int i = 0; i < counts.inputs; ++i) {
    for (int ky = 0; ky < window.kernel.height; ++ky) {
      for (int kx = 0; kx < window.kernel.width; ++kx) {
        // With 3 outputs and 4 inputs per group, output 4 belongs to group 1 and reads channels 4
        // .. 7. A kernel 3 wide with dilation 2 and left padding 2 has offsets -2, 0 and 2.
        visit(weight++, o / counts.outputs * counts.inputs + i,
              Point<int>{kx * window.dilation.width - window.pads.left,
                         ky * window.dilation.height - window.pads.top});
      }
    }
  }
}

// Gathers: each output value sums its own taps. Results are packed by channel, then row.
template <typename Filters, typename T = typename Filters::Value>
std::vector<T> plainConvolution(nn::ConstTensor<T> src, const Filters& filters,
                                const nn::Window& window, int groups, nn::Outside<T> outside,
                                nn::Shape dst) {
  const nn::KernelCounts counts{groups, dst.channels / groups, src.channels / groups,
                                window.kernel.area()};
  std::vector<T> result;
  for (int o = 0; o < dst.channels; ++o) {
    for (int p = 0; p < dst.size().area(); ++p) {
      auto sum = filters.start(o);
      forEachTap(o, counts, window, [&](i64 weight, int c, Point<int> tap) {
        const Point<int> at = tap + Point<int>{p % dst.width * window.stride.width,
                                               p / dst.width * window.stride.height};
        const Point<int> nearest{std::clamp(at.x, 0, src.width - 1),
                                 std::clamp(at.y, 0, src.height - 1)};
        // A tap outside reads the nearest edge sample under kRepeat, otherwise the given value,
        // which also passes through filters.input.
        const bool read = at == nearest || outside.border == Border::kRepeat;
        sum += filters.weight(weight) *
               filters.input(read ? src.at(c, nearest.y, nearest.x) : outside.value);
      });
      result.push_back(filters.output(sum));
    }
  }
  return result;
}

// Scatters instead: each source value is added to all the places its taps reach, so a channel's
// sums can be converted only after the whole source was visited.
template <typename Filters, typename T = typename Filters::Value>
std::vector<T> plainDeconvolution(nn::ConstTensor<T> src, const Filters& filters,
                                  const nn::Window& window, int groups, nn::Shape dst) {
  const nn::KernelCounts counts{groups, dst.channels / groups, src.channels / groups,
                                window.kernel.area()};
  std::vector<T> result;
  for (int o = 0; o < dst.channels; ++o) {
    std::vector sums(dst.size().area(), filters.start(o));
    forEachTap(o, counts, window, [&](i64 weight, int c, Point<int> tap) {
      for (int y = 0; y < src.height; ++y) {
        for (int x = 0; x < src.width; ++x) {
          const Point<int> at = tap + Point<int>{x * window.stride.width, y * window.stride.height};
          // With stride 2, left padding 1 and a kernel 4 wide, source column 0 reaches -1 .. 2,
          // and -1 is dropped.
          if (!Rect::at(at, {1, 1}).liesIn(dst.size())) continue;
          sums[at.y * dst.width + at.x] += filters.weight(weight) * filters.input(src.at(c, y, x));
        }
      }
    });
    for (const auto sum : sums) result.push_back(filters.output(sum));
  }
  return result;
}

}  // namespace lowlux::test
