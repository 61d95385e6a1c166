/*
 * Checks matMul, the two linear solvers and the LU factors on small systems worked by hand.
 * Results are compared exactly, except the three-step iterative solution, which rounding leaves
 * only near the answer.
 */
#include "imagelib/matrix.h"

#include <gtest/gtest.h>

namespace lowlux::wicken {
namespace {

TEST(Matrix, MultipliesAndAddsTheTermsInOrder) {
  EXPECT_EQ(matMul({2, 3, {1, 2, 3, 4, 5, 6}}, {3, 2, {1, 0, 0, 1, 2, -1}}),
            Matrix(2, 2, {7, -1, 16, -1}));
  // In float 1 + 1e8 is 1e8, so adding from left to right loses the 1 and leaves 2; cancelling the
  // large terms first would give 3.
  EXPECT_EQ(matMul({1, 4, {1, 1e8f, -1e8f, 2}}, {4, 1, {1, 1, 1, 1}}), Matrix(1, 1, {2}));
}

TEST(Matrix, ConjugateGradientsTakeOneStepPerUnknown) {
  const Matrix a(3, 3, {4, 1, 0, 1, 3, 1, 0, 1, 2}), b(3, 1, {2, -2, 4});
  const Matrix x = solveLinearIterative(a, b), exact(3, 1, {1, -2, 3});
  for (int i = 0; i < 3; ++i) EXPECT_NEAR(x(i), exact(i), 1e-5);
  // The first step goes along b, by b.b / b.Ab = 24 / 36.
  EXPECT_EQ(solveLinearIterative(a, b, 1), Matrix(3, 1, {4.0f / 3, -4.0f / 3, 8.0f / 3}));
}

TEST(Matrix, ConjugateGradientsStopWhenNothingIsLeft) {
  EXPECT_EQ(solveLinearIterative({2, 2, {2, 0, 0, 2}}, {2, 1}), Matrix(2, 1));
  // The first step, of length 52 / 104, already lands on {2, 3}. The residual is then zero, and
  // another step would divide 0 by 0.
  EXPECT_EQ(solveLinearIterative({2, 2, {2, 0, 0, 2}}, {2, 1, {4, 6}}), Matrix(2, 1, {2, 3}));
}

TEST(Matrix, LuTakesTheFirstOfTheLargestPivots) {
  const LuDecomposition lu = luDecompose({3, 3, {0, 1, 3, -2, 2, 4, 2, 2, 0}});
  EXPECT_EQ(lu.permutation, (std::vector{1, 2, 0}));
  // Column 0 ties between -2 and 2, so row 1 wins. The pivots stay in the lower factor and the
  // upper one has an unstored unit diagonal: 2 / -2 = -1 and 4 / -2 = -2 complete the first row.
  EXPECT_EQ(lu.factors, Matrix(3, 3, {-2, -1, -2, 2, 4, 1, 0, 1, 2}));
}

TEST(Matrix, LuSolvesAndLeavesTheRightHandSideInPivotOrder) {
  Matrix b(3, 1, {11, 14, 6});
  EXPECT_EQ(solveLinearLU({3, 3, {0, 1, 3, -2, 2, 4, 2, 2, 0}}, b), Matrix(3, 1, {1, 2, 3}));
  // The solver reorders the caller's b by the permutation {1, 2, 0}.
  EXPECT_EQ(b, Matrix(3, 1, {14, 6, 11}));
}

TEST(Matrix, ShapesThatDoNotFitGiveNothing) {
  EXPECT_EQ(matMul({2, 3}, {2, 3}), Matrix());
  EXPECT_EQ(luDecompose({2, 3}).factors, Matrix());
  // In turn: a is not square, b has two columns, b has too few rows.
  std::pair<Matrix, Matrix> systems[] = {{{2, 3}, {2, 1}}, {{2, 2}, {2, 2}}, {{2, 2}, {1, 1}}};
  for (auto& [a, b] : systems) {
    EXPECT_EQ(solveLinearIterative(a, b), Matrix());
    EXPECT_EQ(solveLinearLU(a, b), Matrix());
  }
}

}  // namespace
}  // namespace lowlux::wicken
