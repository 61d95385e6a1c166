// Linear algebra for a handful of unknowns, in single precision. Every sum runs from its first term
// to its last. Shapes that do not fit are logged and give an empty result.
#pragma once

#include <cstddef>
#include <utility>
#include <vector>

namespace lowlux::wicken {

class Matrix {
 public:
  Matrix() = default;
  // The values are given row by row; those not given are 0. A column vector has width 1.
  Matrix(int height, int width, std::vector<float> values = {})
      : height_(height), width_(width), values_(std::move(values)) {
    values_.resize(index(height, 0));
  }

  int height() const { return height_; }
  int width() const { return width_; }
  float& operator()(int row, int column = 0) { return values_[index(row, column)]; }
  float operator()(int row, int column = 0) const { return values_[index(row, column)]; }

  friend bool operator==(const Matrix&, const Matrix&) = default;

 private:
  std::size_t index(int row, int column) const { return std::size_t(row) * width_ + column; }

  int height_ = 0;
  int width_ = 0;
  std::vector<float> values_;
};

Matrix matMul(const Matrix& a, const Matrix& b);

// Solves a x = b for a symmetric positive definite `a` by conjugate gradients, starting from 0.
// It takes the given number of steps (-1: one per unknown) whether or not they converge. With an
// ill-conditioned `a` they do not, and the fitted tone curves depend on just that result.
Matrix solveLinearIterative(const Matrix& a, const Matrix& b, int iterations = -1);

struct LuDecomposition {
  Matrix factors;                // L on and below the diagonal; U above it, with a diagonal of ones
  std::vector<int> permutation;  // row i of L U is row permutation[i] of the input
};

// Crout's method with partial pivoting; the first of equal pivots wins. `a` must not be singular.
LuDecomposition luDecompose(const Matrix& a);

// Solves a x = b by luDecompose, and leaves `b` in pivot order.
Matrix solveLinearLU(const Matrix& a, Matrix& b);

}  // namespace lowlux::wicken
