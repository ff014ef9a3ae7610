// Blocks of reflectors, made and applied by a team. With V = [V1; V2], V1 unit lower triangular:
//
//   apply   W = V^H C, summed over the members;  W = T^H W;  C -= V W
//   factor  the left half; apply it to the right half; factor that; join: T12 = -T11 (V_left^H V_right) T22
#include "core/lapack/team/reflectors.hpp"

#include "core/lapack/auxiliary.hpp"
#include "core/lapack/blocks.hpp"
#include "core/lapack/qr/qr.hpp"

using namespace orvo;

namespace {

constexpr int64_t leaf_width = 8;
/// With fewer rows a member would spend more time at the barriers than on them.
constexpr int64_t least_rows_of_member = 256;

/// A sum of one matrix from each member. The leader's is the sum itself; the others lie side by side in `parts`.
template <class T>
struct team_sum {
  const team_member& member;
  matrix_view<T> sum;
  T* parts;

  matrix_view<T> part(int64_t rank) const {
    if (rank == 0) return sum;
    return {parts + (rank - 1) * sum.rows * sum.cols, sum.rows, sum.cols, sum.rows};
  }

  /// Adds X^H Y, each member over its own rows, to what the leader has put there. Returns the columns of the sum that
  /// this member has completed.
  range add_products(matrix_view<const T> x, matrix_view<const T> y) const {
    const range rows = member.share({0, x.rows}), columns = member.share({0, sum.cols});
    const matrix_view<T> own = part(member.rank);
    orvo_blas_xgemm('C', 'N', sum.rows, sum.cols, rows.size(), T(1), x.at(rows.first, 0), x.ld, y.at(rows.first, 0),
                    y.ld, member.leads() ? T(1) : T(0), own.data, own.ld);
    member.barrier();
    for (int64_t rank = 1; rank < member.size; ++rank)
      for (int64_t j = columns.first; j < columns.last; ++j)
        for (int64_t i = 0; i < sum.rows; ++i) sum(i, j) += part(rank)(i, j);
    return columns;
  }
};

/// C = (I - V T V^H)^H C; w is scratch of k rows.
template <class T>
void apply(matrix_view<const T> v, matrix_view<const T> t, matrix_view<T> c, const team_sum<T>& w) {
  const team_member& member = w.member;
  const int64_t k = v.cols;
  if (member.leads()) {
    orvo_lapack_xlacpy('A', k, c.cols, c.data, c.ld, w.sum.data, w.sum.ld);
    multiply_triangle<T>('L', 'L', 'C', 'U', 1, v, w.sum);
  }
  const range columns = w.add_products(v.from(k, 0), c.from(k, 0));
  multiply_triangle<T>('L', 'U', 'C', 'N', 1, t, w.sum.columns(columns));
  member.barrier();

  const range rows = member.share({k, c.rows});
  subtract_product<T>(v.block(rows, {0, k}), w.sum, c.block(rows, {0, c.cols}));
  member.barrier();
  multiply_triangle<T>('L', 'L', 'N', 'U', 1, v, w.sum.columns(columns));
  for (int64_t j = columns.first; j < columns.last; ++j)
    for (int64_t i = 0; i < k; ++i) c(i, j) -= w.sum(i, j);
  member.barrier();
}

/// For a panel with no more columns than rows. Until it is formed, T12 is the scratch.
template <class T>
void factor(const team_member& member, matrix_view<T> a, T* tau, matrix_view<T> t, T* work) {
  const int64_t n = a.cols;
  if (n <= leaf_width) {
    T alone[leaf_width];
    T* const sums = member.size == 1 ? alone : work;
    return orvo_lapack_factor_panel_team<T>(member, {panel_kind::qr, a, tau, t.data, t.ld, sums, sums + n});
  }
  const range left = {0, round_up(n / 2, leaf_width)}, right = {left.last, n};
  const team_sum<T> t12 = {member, t.block(left, right), work};
  factor(member, a.columns(left), tau, t.block(left, left), work);
  apply<T>(a.columns(left), t, a.columns(right), t12);
  factor(member, a.from(right.first, right.first), tau + right.first, t.block(right, right), work);

  if (member.leads()) {
    for (int64_t j = right.first; j < n; ++j)
      for (int64_t i = 0; i < left.last; ++i) t(i, j) = conjugate(a(j, i));
    multiply_triangle<T>('R', 'L', 'N', 'U', 1, a.block(right, right), t12.sum);
  }
  const range columns = t12.add_products(a.block({n, a.rows}, left), a.block({n, a.rows}, right));
  multiply_triangle<T>('L', 'U', 'N', 'N', -1, t, t12.sum.columns(columns));
  member.barrier();
  if (member.leads()) multiply_triangle<T>('R', 'U', 'N', 'N', 1, t.block(right, right), t12.sum);
  member.barrier();
}

}  // namespace

template <class T>
void orvo_lapack_laqrf_team(const team_member& member, barrier_cell& spare, matrix_view<T> a, T* tau, T* t, int64_t ldt,
                            T* work) {
  const int64_t k = std::min(a.rows, a.cols);
  const int64_t working = std::clamp<int64_t>(a.rows / least_rows_of_member, 1, member.size);
  if (member.rank < working) factor<T>({member.rank, working, &spare}, a.columns({0, k}), tau, {t, k, k, ldt}, work);
  if (member.leads()) orvo_lapack_apply_to_rest<T>(panel_kind::qr, a.columns({0, k}), tau, a.from(0, k));
  member.barrier();
}

template <class T>
void orvo_lapack_larfb_team(const team_member& member, matrix_view<const T> v, const T* t, int64_t ldt,
                            matrix_view<T> c, T* work) {
  const int64_t k = v.cols;
  apply<T>(v, {t, k, k, ldt}, c, {member, {work, k, c.cols, k}, work + k * c.cols});
}

#define INSTANTIATE(p, T)                                                                                       \
  template void orvo_lapack_laqrf_team(const team_member&, barrier_cell&, matrix_view<T>, T*, T*, int64_t, T*); \
  template void orvo_lapack_larfb_team(const team_member&, matrix_view<const T>, const T*, int64_t, matrix_view<T>, T*);
ORVO_FOR_EACH_PRECISION(INSTANTIATE)
