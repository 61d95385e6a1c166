#pragma once

#include <array>

namespace lowlux::gloaming {

// A projective map from the reference into a frame, in pixels; the identity unless given:
//
//   x' = (m0 x + m1 y + m2) / w     w = m6 x + m7 y + m8
//   y' = (m3 x + m4 y + m5) / w
//
// Each step that maps points writes this out itself: its precision and the order of its sums are
// part of its result.
template <typename T>
struct ModelOf {
  std::array<T, 9> values = {1, 0, 0, 0, 1, 0, 0, 0, 1};

  constexpr T& operator[](int index) { return values[index]; }
  constexpr T operator[](int index) const { return values[index]; }

  template <typename Other>
  constexpr ModelOf<Other> as() const {
    ModelOf<Other> other;
    for (int i = 0; i < 9; ++i) other[i] = static_cast<Other>(values[i]);
    return other;
  }

  friend constexpr bool operator==(const ModelOf&, const ModelOf&) = default;
};

// Models are fitted in double precision and handed on in single.
using FittedModel = ModelOf<double>;
using Model = ModelOf<float>;

constexpr void ModelSetIdentity(Model& model) { model = {}; }

}  // namespace lowlux::gloaming
