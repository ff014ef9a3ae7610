// The steps on one diagonal block as the factorization leaves it, by residual.
#include "core/direct_solver/solve/panel_steps.hpp"

#include "tests/support/matrix.hpp"

using namespace orvo;
using namespace orvo::test;
using pds::factor_shape;

namespace {

/// Factors a random block of order w with entries of about `size`, and solves with it.
template <class T>
void expect_small_residual(pds::factor_form form, int64_t w, int64_t nrhs, real_of<T> size) {
  // Holds the unscaled matrix for the residual; the kernels overwrite the scaled copy `factor`.
  auto a = matrix<T>::random(w, w);
  for (int64_t j = 0; j < w; ++j) {
    // A zero diagonal leaves Bunch and Kaufman no choice but pairs; single pivots need a large one.
    a(j, j) = form.shape == factor_shape::single_pivots ? T((j % 2 ? 1 : -1) * (w + j)) : T(0);
    // Copies the lower triangle to the upper one, since the product at the end reads the full
    // matrix. LU keeps its independent upper half.
    for (int64_t i = 0; i < j && !form.has_u(); ++i) a(i, j) = pds::mirrored(form.hermitian, a(j, i));
  }
  auto factor = a;
  for (T& value : factor.data) value *= size;
  std::vector<int32_t> pivots(w), col_pivots(w);
  pds::pivot_counts counts;
  // The form decides the kernel. Only the LU kernel fills col_pivots; the other two leave it at
  // zero.
  if (form.has_u())
    ASSERT_EQ(pds::orvo_pds_getc2<T>(w, factor.ptr(), w, pivots.data(), col_pivots.data(), 0, counts), 0);
  else if (form.shape == factor_shape::single_pivots)
    ASSERT_EQ(pds::orvo_pds_getf2<T>(form.hermitian, w, factor.ptr(), w, pivots.data(), 0, counts), 0);
  else
    ASSERT_EQ(pds::orvo_pds_sytf2<T>(form.hermitian, w, factor.ptr(), w, pivots.data(), 0, counts), 0);

  pds::panel_view<const T, int32_t> panel;
  // The height equals the width, so the panel is the diagonal block alone, with no rows below it.
  panel.l = factor.ptr();
  panel.ldl = panel.height = panel.width = w;
  panel.pivots = pivots.data();
  panel.col_pivots = col_pivots.data();
  const auto b = matrix<T>::random(w, nrhs, 0, 2);
  auto x = b;
  // Matrix and right-hand side are scaled alike: from (size a) x = size b the size drops out. So x
  // stays of ordinary magnitude and can be checked against the unscaled a and b.
  for (T& value : x.data) value *= size;
  const pds::rhs_block<T> columns = {x.ptr(), x.ld, nrhs};
  const pds::solve_form solve = pds::solve_form_of(form, pds::not_transposed);
  // The three steps overwrite x in place and depend on this order: each takes what the one before
  // has left.
  forward_triangle(solve, panel, columns);
  diagonal_step(solve, panel, columns);
  backward_triangle(solve, panel, columns);

  matrix<T> product(w, nrhs);
  product.fill(0);
  // The sum of the magnitudes of x widens the tolerance, because rounding errors of the product
  // grow with x. The 1 added below keeps it above zero.
  double scale = 0;
  for (int64_t j = 0; j < nrhs; ++j)
    for (int64_t k = 0; k < w; ++k) {
      scale += magnitude(x(k, j));
      for (int64_t i = 0; i < w; ++i) product(i, j) += a(i, k) * x(k, j);
    }
  EXPECT_TRUE(near(product, b, scale + 1, 20)) << "shape " << int(form.shape) << ", order " << w << ", size " << size;
}

template <class T>
class PanelSteps : public ::testing::Test {};
TYPED_TEST_SUITE(PanelSteps, precisions);

TYPED_TEST(PanelSteps, SolveWithTheFactorizationsBlocksOfAnyScale) {
  using R = real_of<TypeParam>;
  const pds::factor_form forms[] = {{factor_shape::bunch_kaufman, false},
                                    {factor_shape::bunch_kaufman, true},
                                    {factor_shape::single_pivots, false},
                                    {factor_shape::single_pivots, true},
                                    {factor_shape::lu, false}};
  // Order 2 is the smallest that holds a pair, and the odd order 7 cannot be made of pairs alone.
  // In single precision 2^166 overflows and 2^-166 is lost to zero, so a kernel that squares
  // entries without scaling would fail.
  for (const pds::factor_form form : forms)
    for (const int64_t w : {2, 7, 40})
      for (const int64_t nrhs : {1, 3})
        for (const R size : {R(1), R(0x1p83), R(0x1p-83)})  // squares of the last two don't fit single precision
          expect_small_residual<TypeParam>(form, w, nrhs, size);
}

}  // namespace
