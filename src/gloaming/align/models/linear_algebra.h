// Decompositions of small matrices in double precision. A matrix is a Plane: row(i)[j].
#pragma once

#include <span>

#include "base/plane.h"
#include "gloaming/align/model.h"

namespace lowlux::gloaming::align {

inline Plane<double> matrixOf(FittedModel& model) { return {model.values.data(), 3, 3, 3}; }

FittedModel MatrixGemm(const FittedModel& a, const FittedModel& b);

// Jacobi's method, which uses `a` up. Eigenvalues descend; row i of `vectors` belongs to value i.
void SymmetricEigen(Plane<double> a, std::span<double> values, Plane<double> vectors);

// A = U diag(values) V', by one-sided Jacobi rotations. `at` holds A' and becomes U'; `vt` becomes
// V'. The values descend. The row of U' for a value of zero is zero.
void JacobiSvd(Plane<double> at, std::span<double> values, Plane<double> vt);

// For each row b of `rightSides`, the shortest x that brings A x closest to b, as that row of
// `solutions`. `at` holds A' and is used up.
void SolveLeastSquares(Plane<double> at, ConstPlane<double> rightSides, Plane<double> solutions);

// A = Q R for a square matrix, by Householder reflections: `a` becomes R. False when it is
// singular.
bool QrDecompose(Plane<double> a, Plane<double> q);

}  // namespace lowlux::gloaming::align
