/*
 * Blends planes of one size by weights, so that coarse features fade over long distances and fine
 * ones over short. Pyramids holds the reductions of the inputs and of the weights. fusePyramid
 * blends the coarsest level outright, then passes the result down through fuseLevel, which adds
 * each input's detail and blends again, until level 0 is done. MeanRow computes the weighted means
 * on both paths; each part of a parallel loop makes its own, so parts share only planes they read
 * and write separate rows.
 */
#include "core/fusion/pyramid_fusion.h"

#include <functional>
#include <type_traits>

#include "base/map_in_parts.h"
#include "kernels/pyramid.h"

namespace lowlux {
namespace {

// A byte of 0 becomes 8 or 128, not 0, so weights widened here are positive even where the mask is
// 0. 255 becomes 4088 or 65408, still within 12 or 16 bits.
template <typename T>
void widenPlane(ConstPlane<u8> src, Plane<T> dst) {
  constexpr int kOne = std::is_same_v<T, i16> ? 16 : 256;
  mapInParts(
      dst, [](u8 value) { return value * kOne + kOne / 2; }, src);
}

// One row of a weighted mean, gathered input by input. Doubles hold these integers exactly, and
// their quotient truncates as the integers' does; unlike 64-bit integers they divide in vectors.
template <typename T>
class MeanRow {
 public:
  MeanRow(MemoryManager* memory, int width)
      : width_(width), sums_(memory, width), totals_(memory, width) {
    clear();
  }

  void add(const T* values, const T* weights) {
    // Taking both factors as Sum widens them before they are multiplied. In i32 the product 65535
    // * 65408 would overflow.
    const auto addProduct = [](Sum sum, Sum value, Sum weight) { return sum + value * weight; };
    mapRow(sums_.data(), width_, addProduct, sums_.data(), values, weights);
    mapRow(totals_.data(), width_, std::plus<i32>(), totals_.data(), weights);
  }

  // Writes the mean, or `fallback` where nothing had weight, and begins the next row.
  void finish(const T* fallback, T* mean) {
    // Adding half the total before dividing gives the mean plus a half. Values 10 and 13 with
    // weights 24 and 8 have sum 344 and total 32: (688 + 32) / 64 = 11.25, so 11. With both values
    // negative it is -10.25, so -10. The divisor is at least 2, so samples without weight divide
    // harmlessly before the fallback replaces them.
    const auto divide = [](double sum, i32 total, T unweighted) {
      // A mean lies among its values, so the cast is in range.
      const T quotient = static_cast<i32>((2 * sum + total) / (2.0 * std::max(total, 1)));
      return total == 0 ? unweighted : quotient;
    };
    mapRow(mean, width_, divide, sums_.data(), totals_.data(), fallback);
    clear();
  }

 private:
  using Sum = std::conditional_t<std::is_same_v<T, i16>, i32, double>;

  void clear() {
    std::ranges::fill(sums_, 0);
    std::ranges::fill(totals_, 0);
  }

  int width_;
  Buffer<Sum> sums_;
  Buffer<i32> totals_;
};

// `fusedAbove` must be the finished result of level + 1. It stands in for every input's own coarse
// version, so what is blended differs between inputs only in detail.
template <typename T>
OwnedPlane<T> fuseLevel(MemoryManager* memory, const Pyramids<T>& inputs,
                        const Pyramids<T>& weights, int level, ConstPlane<T> fusedAbove) {
  const auto fine = inputs.level(level);
  const auto coarse = inputs.level(level + 1);
  OwnedPlane<T> fused(memory, fine[0].size());
  parallelFor({0, fused.height}, partsFor(fused.size()), [&, width = fused.width](Range rows) {
    MeanRow<T> mean(memory, width);
    Buffer<T> base(memory, width);
    Buffer<T> rebuilt(memory, width);
    for (int y = rows.begin; y < rows.end; ++y) {
      pyramidExpandRow(coarseRowsOf<T>(y, fusedAbove), base.data(), width);
      // Input 0 comes last, to be at hand where nothing has weight.
      for (auto k = std::ssize(fine) - 1; k >= 0; --k) {
        // With a fine sample of 100, an expanded coarse one of 90 and a fused base of 95, the
        // rebuilt value is 100 + 95 - 90 = 105.
        mapRow(rebuilt.data(), width, std::plus(), fine[k].row(y), base.data());
        pyramidSubtractExpandedRow(coarseRowsOf<T>(y, coarse[k]), rebuilt.data(), width);
        mean.add(rebuilt.data(), weights.level(level)[k].row(y));
      }
      mean.finish(rebuilt.data(), fused.row(y));
    }
  });
  return fused;
}

}  // namespace

void widenPlaneQ4(ConstPlane<u8> src, Plane<i16> dst) { widenPlane(src, dst); }
void widenPlaneQ8(ConstPlane<u8> src, Plane<i32> dst) { widenPlane(src, dst); }

// Every level's row y is summed before row y of `mean` is written, and no other row is touched,
// which is what lets `mean` be one of the levels. Unless `mean` is empty, there must be a
// levels[0].
template <typename T>
void pyramidBlendLevels(MemoryManager* memory, std::span<const ConstPlane<T>> levels,
                        std::span<const ConstPlane<T>> weights, Plane<T> mean) {
  if (mean.empty()) return;
  parallelFor({0, mean.height}, partsFor(mean.size()), [&](Range rows) {
    MeanRow<T> row(memory, mean.width);
    for (int y = rows.begin; y < rows.end; ++y) {
      for (std::size_t k = 0; k < levels.size(); ++k) row.add(levels[k].row(y), weights[k].row(y));
      row.finish(levels[0].row(y), mean.row(y));
    }
  });
}

template <typename T>
Pyramids<T>::Pyramids(MemoryManager* memory, std::span<const ConstPlane<T>> planes, int depth) {
  levels_.emplace_back(planes.begin(), planes.end());
  addLevelsUpTo(memory, depth);
}

template <typename T>
Pyramids<T>::Pyramids(MemoryManager* memory, std::span<const ConstPlane<u8>> weights, int depth)
    : levels_(1) {
  // The views in levels_ point into planes of owned_, which may move its elements as it grows.
  // Moving an OwnedPlane must therefore leave its samples where they are.
  for (const ConstPlane<u8> bytes : weights) {
    const Plane<T> wide = owned_.emplace_back(memory, bytes.size());
    widenPlane(bytes, wide);
    levels_[0].push_back(wide);
  }
  addLevelsUpTo(memory, depth);
}

template <typename T>
void Pyramids<T>::addLevelsUpTo(MemoryManager* memory, int depth) {
  while (std::ssize(levels_) < depth) {
    // The new level is gathered apart and appended afterwards, as growing levels_ during the loop
    // would invalidate the back() being read. A depth of 1 or less adds nothing.
    std::vector<ConstPlane<T>> level;
    for (const ConstPlane<T> fine : levels_.back()) {
      const Plane<T> coarse = owned_.emplace_back(memory, fine.size().halved());
      pyramidReduce(fine, coarse);
      level.push_back(coarse);
    }
    levels_.push_back(std::move(level));
  }
}

template <typename T>
OwnedPlane<T> fusePyramid(MemoryManager* memory, std::span<const ConstPlane<T>> inputs,
                          const Pyramids<T>& weights) {
  // The inputs get as many levels as the weights, so that one index fits both. At a depth of 1 the
  // loop below does not run and the result is the plain weighted mean.
  const Pyramids<T> pyramids(memory, inputs, weights.depth());
  const int top = weights.depth() - 1;
  OwnedPlane<T> fused(memory, pyramids.level(top)[0].size());
  pyramidBlendLevels<T>(memory, pyramids.level(top), weights.level(top), fused);
  for (int level = top - 1; level >= 0; --level) {
    fused = fuseLevel(memory, pyramids, weights, level, fused);
  }
  return fused;
}

// The templates are defined in this file, so other files can link only to the types instantiated
// here. A further type would also need its own choices in widenPlane and MeanRow, which treat
// whatever is not i16 as the wide family.
template class Pyramids<i16>;
template class Pyramids<i32>;
template void pyramidBlendLevels(MemoryManager*, std::span<const ConstPlane<i16>>,
                                 std::span<const ConstPlane<i16>>, Plane<i16>);
template void pyramidBlendLevels(MemoryManager*, std::span<const ConstPlane<i32>>,
                                 std::span<const ConstPlane<i32>>, Plane<i32>);
template OwnedPlane<i16> fusePyramid(MemoryManager*, std::span<const ConstPlane<i16>>,
                                     const Pyramids<i16>&);
template OwnedPlane<i32> fusePyramid(MemoryManager*, std::span<const ConstPlane<i32>>,
                                     const Pyramids<i32>&);

}  // namespace lowlux
