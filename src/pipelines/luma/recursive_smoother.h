// An edge-preserving smoother: a first-order recursive filter whose feedback shrinks where a sample
// is unlike the output before it. Samples have at most 23 bits; every pass truncates toward zero.
#pragma once

#include <algorithm>
#include <utility>

#include "base/owned_plane.h"
#include "base/parallel.h"

namespace lowlux {

// `likeness(sample, before)` gives 0 .. 1 and is called from two threads at once; times `strength`,
// 0 .. 1, it is the feedback. Planes are not empty and are smoothed in place.
// Also: recursiveSmootherInit.
template <typename Likeness>
class RecursiveSmoother {
 public:
  RecursiveSmoother(MemoryManager* memory, Likeness likeness, float strength)
      : memory_(memory), likeness_(likeness), strength_(strength) {}

  // The mean of rows-then-columns and columns-then-rows, so that neither direction is favoured.
  void recursiveSmootherRun(Plane<i32> plane) const {
    OwnedPlane<i32> rowsFirst, columnsFirst;
    runTogether(
        [&] {
          OwnedPlane<i32> copy = clonePlane(memory_, plane);
          smoothRows(copy);
          smoothColumns(copy);
          rowsFirst = std::move(copy);
        },
        [&] {
          OwnedPlane<i32> copy = clonePlane(memory_, plane);
          smoothColumns(copy);
          smoothRows(copy);
          columnsFirst = std::move(copy);
        });
    mapSamples(
        plane, [](i32 a, i32 b) { return (a + b) / 2; }, rowsFirst.view(), columnsFirst.view());
  }

  // One sweep down and one up, each from the input, joined symmetrically.
  void smoothColumns(Plane<i32> plane) const {
    const int width = plane.width;
    OwnedPlane<i32> down(memory_, plane.size());
    std::copy_n(plane.row(0), width, down.row(0));
    for (int y = 1; y < plane.height; ++y) {
      advance(plane.row(y), down.row(y - 1), down.row(y), width);
    }

    Buffer<i32> up(memory_, width);
    const int last = plane.height - 1;
    std::copy_n(plane.row(last), width, up.data());
    for (int y = last; y >= 0; --y) {
      if (y < last) advance(plane.row(y), up.data(), up.data(), width);
      join(plane.row(y), down.row(y), up.data(), width);
    }
  }

  // Along a row each step waits for the one before; as columns, many rows advance together.
  void smoothRows(Plane<i32> plane) const {
    OwnedPlane<i32> band(memory_, {kBandRows, plane.width});
    for (int top = 0; top < plane.height; top += kBandRows) {
      const Plane<i32> rows = plane.rows({top, std::min(top + kBandRows, plane.height)});
      const Plane<i32> columns = band.crop(Rect::of({rows.height, rows.width}));
      transpose(rows, columns);
      smoothColumns(columns);
      transpose(columns, rows);
    }
  }

 private:
  static constexpr int kBandRows = 64;

  // A band fits the cache as it is; the tiles of transposePlane would only slow it.
  static void transpose(ConstPlane<i32> src, Plane<i32> dst) {
    for (int y = 0; y < dst.height; ++y) {
      for (int x = 0; x < dst.width; ++x) dst.at(x, y) = src.at(y, x);
    }
  }

  void advance(const i32* input, const i32* previous, i32* output, int width) const {
    const auto step = [likeness = likeness_, k = strength_](i32 sample, i32 before) {
      const float feedback = k * likeness(sample, before);
      return (1 - feedback) * sample + feedback * before;
    };
    mapRow(output, width, step, input, previous);
  }

  // (forward + backward - (1 - k) x) / (1 + k), in the form that is exact where nothing changed.
  void join(i32* samples, const i32* forward, const i32* backward, int width) const {
    const auto joined = [gain = 1 + strength_](i32 x, i32 f, i32 b) {
      return x + (f + b - 2 * x) / gain;
    };
    mapRow(samples, width, joined, samples, forward, backward);
  }

  MemoryManager* memory_;
  Likeness likeness_;
  float strength_;
};

}  // namespace lowlux
