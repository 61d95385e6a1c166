/*
 * Multiplies small dense matrices and solves square systems in two ways: by conjugate gradients,
 * which use the matrix only in products, and by an LU factorisation followed by two substitutions.
 * The product, the factorisation and both substitutions share one partial-sum helper, each passing
 * it the range of terms it needs. Shapes are checked before anything is computed.
 */
#include "imagelib/matrix.h"

#include <cmath>
#include <numeric>

#include "base/geometry.h"
#include "base/log.h"

namespace lowlux::wicken {
namespace {

// The part of (a b)(row, column) that the given terms make up.
float productSum(const Matrix& a, int row, const Matrix& b, int column, Range terms) {
  // An empty range gives 0, so the first step of a factorisation or substitution needs no special
  // case.
  float sum = 0;
  for (int k = terms.begin; k < terms.end; ++k) sum += a(row, k) * b(k, column);
  return sum;
}

float dot(const Matrix& u, const Matrix& v) {
  float sum = 0;
  for (int i = 0; i < u.height(); ++i) sum += u(i) * v(i);
  return sum;
}

bool isSquareSystem(const Matrix& a, const Matrix& b) {
  // All three checks run before they are combined, so one mismatch does not hide another.
  const bool square = check(a.width() == a.height(), "WK_Assert failed: A.width == A.height");
  const bool column = check(b.width() == 1, "WK_Assert failed: B.width == 1");
  const bool matching = check(b.height() == a.height(), "WK_Assert failed: B.height == len");
  return square && column && matching;
}

int pivotRow(const Matrix& m, int column) {
  int pivot = column;
  for (int i = column + 1; i < m.height(); ++i) {
    if (std::abs(m(i, column)) > std::abs(m(pivot, column))) pivot = i;
  }
  return pivot;
}

}  // namespace

Matrix matMul(const Matrix& a, const Matrix& b) {
  if (!check(a.width() == b.height(), "WK_Assert failed: a.width == b.height")) return {};
  Matrix product(a.height(), b.width());
  for (int i = 0; i < a.height(); ++i) {
    for (int j = 0; j < b.width(); ++j) product(i, j) = productSum(a, i, b, j, {0, a.width()});
  }
  return product;
}

Matrix solveLinearIterative(const Matrix& a, const Matrix& b, int iterations) {
  if (!isSquareSystem(a, b)) return {};
  const int n = a.height();
  Matrix x(n, 1), direction = b, gradient(n, 1);
  // The gradient is a x - b, hence -b at x = 0. With a = (2) and b = (4), alpha is 16 / 32, and
  // one step reaches x = 2.
  for (int i = 0; i < n; ++i) gradient(i) = -b(i);

  for (int steps = iterations == -1 ? n : iterations; steps > 0; --steps) {
    const Matrix change = matMul(a, direction);
    const float curvature = dot(direction, change);
    // A zero direction, as for a zero b or after an exact solution, ends here before the divisions
    // by curvature.
    if (curvature == 0) break;
    const float alpha = -dot(gradient, direction) / curvature;
    for (int i = 0; i < n; ++i) {
      x(i) += alpha * direction(i);
      gradient(i) += alpha * change(i);
    }
    const float beta = dot(gradient, change) / curvature;
    for (int i = 0; i < n; ++i) direction(i) = beta * direction(i) - gradient(i);
  }
  return x;
}

LuDecomposition luDecompose(const Matrix& a) {
  if (!check(a.height() == a.width(), "WK_Assert failed: Src.height == Src.width")) return {};
  const int n = a.height();
  Matrix lu = a;
  std::vector<int> permutation(n);
  std::iota(permutation.begin(), permutation.end(), 0);

  for (int k = 0; k < n; ++k) {
    // The sums read only columns of L before k and rows of U above k, which are final, so the work
    // can be done in place.
    for (int i = k; i < n; ++i) lu(i, k) -= productSum(lu, i, lu, k, {0, k});
    const int pivot = pivotRow(lu, k);
    std::swap(permutation[k], permutation[pivot]);
    // Whole rows move, so the finished part of L and the columns still to come both stay in step
    // with the permutation.
    for (int j = 0; j < n; ++j) std::swap(lu(k, j), lu(pivot, j));
    for (int j = k + 1; j < n; ++j) {
      lu(k, j) = (lu(k, j) - productSum(lu, k, lu, j, {0, k})) / lu(k, k);
    }
  }
  return {std::move(lu), std::move(permutation)};
}

Matrix solveLinearLU(const Matrix& a, Matrix& b) {
  if (!isSquareSystem(a, b)) return {};
  const int n = a.height();
  const auto [lu, permutation] = luDecompose(a);
  Matrix x(n, 1);
  for (int i = 0; i < n; ++i) x(i) = b(permutation[i]);
  b = x;

  for (int i = 0; i < n; ++i) x(i) = (x(i) - productSum(lu, i, x, 0, {0, i})) / lu(i, i);
  // U has ones on its diagonal, so going back up needs no division.
  for (int i = n - 1; i >= 0; --i) x(i) -= productSum(lu, i, x, 0, {i + 1, n});
  return x;
}

}  // namespace lowlux::wicken
