/*
 * Decomposes small matrices by turning pairs of rows or reflecting columns until the wanted form
 * is reached. The eigenvalue and singular value routines share the Jacobi machinery: a sweep
 * visits each pair of rows, Rotation computes the turn, and the same turn is applied to a matrix
 * that starts as the identity and so collects the vectors. Both sort their results in descending
 * order, on which the least-squares solver relies when it stops at the first negligible value. The
 * QR routine stands apart and uses reflections.
 */
#include "gloaming/align/models/linear_algebra.h"

#include <cfloat>
#include <cmath>
#include <numeric>
#include <vector>

#include "base/plane_ops.h"

namespace lowlux::gloaming::align {
namespace {

constexpr int kMaxSweeps = 30;

double dot(const double* a, const double* b, int count) {
  return std::inner_product(a, a + count, b, 0.0);
}

void setIdentity(Plane<double> matrix) {
  fillPlane(matrix, 0);
  for (int i = 0; i < matrix.height; ++i) matrix.at(i, i) = 1;
}

// The smaller of the two turns that make the symmetric matrix [a p; p b] diagonal.
struct Rotation {
  Rotation(double a, double b, double p) {
    const double half = (b - a) / 2;
    const double root = std::sqrt(half * half + p * p);
    // Giving the root the sign of `half` avoids cancellation and keeps the tangent within -1 and
    // 1. For a = b = 2 and p = 1, half is 0, root is 1 and the tangent 1, a turn by 45 degrees.
    // Callers must skip p = 0, which with a = b would divide zero by zero.
    tangent = p / (half + std::copysign(root, half));
    cosine = 1 / std::sqrt(1 + tangent * tangent);
    sine = tangent * cosine;
  }

  void turn(double& u, double& v) const {
    const double turned = cosine * u - sine * v;
    v = sine * u + cosine * v;
    u = turned;
  }
  void turnRows(Plane<double> matrix, int i, int j) const {
    for (int k = 0; k < matrix.width; ++k) turn(matrix.row(i)[k], matrix.row(j)[k]);
  }

  double tangent, cosine, sine;
};

// Calls turnPair(i, j) for all i < j, again and again until none of the calls returns true.
template <typename TurnPair>
void sweepUntilStill(int count, int maxSweeps, TurnPair turnPair) {
  bool turned = true;
  for (int sweep = 0; turned && sweep < maxSweeps; ++sweep) {
    turned = false;
    for (int i = 0; i < count; ++i) {
      // The operator |= does not short-circuit, so the remaining pairs of a sweep still get their
      // turn after one has moved.
      for (int j = i + 1; j < count; ++j) turned |= turnPair(i, j);
    }
  }
}

// The rows of the matrices move with the values.
void sortDescending(std::span<double> values, std::initializer_list<Plane<double>> matrices) {
  for (auto value = values.begin(); value != values.end(); ++value) {
    const auto largest = std::max_element(value, values.end());
    if (largest == value) continue;
    std::swap(*value, *largest);
    for (const Plane<double> matrix : matrices) {
      double* const row = matrix.row(static_cast<int>(value - values.begin()));
      std::swap_ranges(row, row + matrix.width,
                       matrix.row(static_cast<int>(largest - values.begin())));
    }
  }
}

// Reflects the vector whose element i is element(i) in the plane at right angles to `normal`.
template <typename Element>
void reflect(std::span<const double> normal, double halfSquaredLength, Element element) {
  const int count = static_cast<int>(normal.size());
  // The whole projection is summed before the first element changes, because element(i) refers to
  // the vector itself.
  double along = 0;
  for (int i = 0; i < count; ++i) along += normal[i] * element(i);
  for (int i = 0; i < count; ++i) element(i) -= along / halfSquaredLength * normal[i];
}

}  // namespace

FittedModel MatrixGemm(const FittedModel& a, const FittedModel& b) {
  FittedModel product;
  for (int row = 0; row < 9; row += 3) {
    for (int j = 0; j < 3; ++j) {
      product[row + j] = a[row] * b[j] + a[row + 1] * b[3 + j] + a[row + 2] * b[6 + j];
    }
  }
  return product;
}

void SymmetricEigen(Plane<double> a, std::span<double> values, Plane<double> vectors) {
  const int n = a.height;
  assert(a.width == n && vectors.size() == a.size());
  setIdentity(vectors);
  sweepUntilStill(n, kMaxSweeps, [&](int i, int j) {
    const double ii = a.at(i, i), jj = a.at(j, j), ij = a.at(i, j);
    // Written as a negated comparison so that a NaN counts as done. The limit is absolute: a
    // matrix whose elements are all tiny passes as diagonal already.
    if (!(std::abs(ij) > DBL_EPSILON)) return false;
    const Rotation rotation(ii, jj, ij);
    rotation.turnRows(vectors, i, j);
    rotation.turnRows(a, i, j);
    // Only the rows were turned. Copying them into the columns restores the symmetry; the four
    // elements where i and j cross need both turns and are set below from the values read
    // beforehand.
    for (int k = 0; k < n; ++k) {
      a.row(k)[i] = a.row(i)[k];
      a.row(k)[j] = a.row(j)[k];
    }
    // For ii = jj = 2 and ij = 1 the tangent is 1, which leaves the eigenvalues 1 and 3.
    a.at(i, i) = ii - rotation.tangent * ij;
    a.at(j, j) = jj + rotation.tangent * ij;
    a.at(i, j) = a.at(j, i) = 0;
    return true;
  });
  for (int i = 0; i < n; ++i) values[i] = a.at(i, i);
  sortDescending(values, {vectors});
}

void JacobiSvd(Plane<double> at, std::span<double> values, Plane<double> vt) {
  constexpr double kOrthogonal = 2 * FLT_EPSILON;
  const auto product = [&](int i, int j) { return dot(at.row(i), at.row(j), at.width); };
  setIdentity(vt);
  sweepUntilStill(at.height, std::max(at.width, kMaxSweeps), [&](int i, int j) {
    // These are the elements of A'A for the two rows. The turn that makes this 2 x 2 matrix
    // diagonal makes the rows orthogonal, so A'A itself is never stored.
    const double ii = product(i, i), jj = product(j, j), ij = product(i, j);
    // Relative to the lengths of both rows, so the scale of the matrix does not matter. A row of
    // zeros gives 0 > 0 and is left alone.
    if (!(std::abs(ij) > kOrthogonal * std::sqrt(ii * jj))) return false;
    const Rotation rotation(ii, jj, ij);
    rotation.turnRows(at, i, j);
    rotation.turnRows(vt, i, j);
    return true;
  });
  for (int i = 0; i < at.height; ++i) {
    // Once the rows are orthogonal their lengths are the singular values, and dividing by them
    // leaves U'.
    values[i] = std::sqrt(product(i, i));
    const double scale = values[i] > DBL_MIN ? 1 / values[i] : 0;
    for (double& element : std::span(at.row(i), at.width)) element *= scale;
  }
  sortDescending(values, {at, vt});
}

void SolveLeastSquares(Plane<double> at, ConstPlane<double> rightSides, Plane<double> solutions) {
  const int n = at.height;
  std::vector<double> storage(n * (n + 1));
  const std::span values(storage.data(), n);
  const Plane<double> vt(storage.data() + n, n, n, n);
  JacobiSvd(at, values, vt);

  // Relative to the sum of the values: 5, 2 and 0 give a limit near 3e-15, so the third direction
  // is left out. Dividing by such a value would blow up noise; leaving it out gives the shortest
  // solution.
  const double negligible = 2 * DBL_EPSILON * std::accumulate(values.begin(), values.end(), 0.0);
  fillPlane(solutions, 0);
  for (int side = 0; side < rightSides.height; ++side) {
    for (int i = 0; i < n && values[i] > negligible; ++i) {
      const double share = dot(at.row(i), rightSides.row(side), at.width) / values[i];
      for (int k = 0; k < n; ++k) solutions.row(side)[k] += share * vt.row(i)[k];
    }
  }
}

bool QrDecompose(Plane<double> a, Plane<double> q) {
  const int n = a.height;
  setIdentity(q);
  std::vector<double> normal;
  for (int k = 0; k + 1 < n; ++k) {
    double scale = 0;
    for (int i = k; i < n; ++i) scale = std::max(scale, std::abs(a.row(i)[k]));
    // Nothing to reflect. The diagonal element stays zero, which the last loop reports as
    // singular.
    if (scale == 0) continue;

    normal.clear();
    for (int i = k; i < n; ++i) normal.push_back(a.row(i)[k] / scale);
    const double length = std::sqrt(dot(normal.data(), normal.data(), n - k));
    // Taking the sign of the first element keeps the sum below from cancelling. A column (3, 4) is
    // scaled to (0.75, 1) with length 1.25; the normal becomes (2, 1), half its squared length is
    // 1.25 * 2 = 2.5, and the new diagonal element is -4 * 1.25 = -5.
    const double sigma = normal[0] >= 0 ? length : -length;
    normal[0] += sigma;
    for (int j = 0; j < n; ++j) {
      // Q collects the reflections from the right, along its rows, while `a` takes them from the
      // left, along its columns.
      reflect(normal, sigma * normal[0], [&](int i) -> double& { return q.row(j)[k + i]; });
      // Columns before k are already zero from row k down, and column k is still needed as it was;
      // its result is written directly after the loop.
      if (j <= k) continue;
      reflect(normal, sigma * normal[0], [&](int i) -> double& { return a.row(k + i)[j]; });
    }
    for (int i = k; i < n; ++i) a.row(i)[k] = i == k ? -scale * sigma : 0;
  }
  for (int i = 0; i < n; ++i) {
    // Only an exact zero counts as singular, and `a` and `q` have been overwritten by then.
    if (a.at(i, i) == 0) return false;
  }
  return true;
}

}  // namespace lowlux::gloaming::align
