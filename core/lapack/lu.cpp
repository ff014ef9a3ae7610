// One recursive LU serves one thread and a team, with and without pivoting:
//
//   factor the left half of the columns; apply it to the right half; factor that; interchange the left half's rows.
//
// In a team every member keeps the same rows throughout, for the products and the leaves; interchanges and triangular
// solves, which cross those rows, are divided by columns.
#include "core/lapack/lu.hpp"

#include "core/blas/level1.hpp"
#include "core/lapack/routines.hpp"
#include "core/lapack/team/lu_panel.hpp"
#include "core/registers.hpp"

ORVO_LAPACK_ROUTINE(gbtf2, void(int64_t m, int64_t n, int64_t kl, int64_t ku, T* ab, int64_t ldab, int64_t* ipiv,
                                int64_t* info))
ORVO_LAPACK_ROUTINE(gbtrf, void(int64_t m, int64_t n, int64_t kl, int64_t ku, T* ab, int64_t ldab, int64_t* ipiv,
                                int64_t* info))

using namespace orvo;

namespace {

constexpr int64_t leaf_width = 8;
/// Up to so many rows, calls of the matrix kernels cost more than they save.
constexpr int64_t few_rows = 16;
/// Up to so many rows a plain loop finds the pivot soonest.
constexpr int64_t short_column = 32;
/// With fewer rows a member would spend more time at the barriers than on them.
constexpr int64_t least_rows_of_member = 512;

/// y -= L u in `count` registers of rows from row i on, as often as they fit; returns the first row left.
template <int count, class T>
int64_t subtract_in_registers(int64_t i, matrix_view<T> l, const T* u, T* y) {
  constexpr int64_t size = pack<T>::size;
  for (; i + count * size <= l.rows; i += count * size) {
    pack<T> sum[count];
    for (int r = 0; r < count; ++r) sum[r] = pack<T>::load(y + i + r * size);
    for (int64_t p = 0; p < l.cols; ++p) {
      const T factor = -u[p];
      for (int r = 0; r < count; ++r) sum[r] = multiply_add(factor, pack<T>::load_once(l.at(i + r * size, p)), sum[r]);
    }
    for (int r = 0; r < count; ++r) sum[r].store(y + i + r * size);
  }
  return i;
}

/// y -= L u for the few columns of a leaf
template <class T>
void subtract_columns(matrix_view<T> l, const T* u, T* y) {
  if (l.cols == 0) return;
  int64_t i = subtract_in_registers<4>(0, l, u, y);
  for (i = subtract_in_registers<1>(i, l, u, y); i < l.rows; ++i) {
    T sum = y[i];
    for (int64_t p = 0; p < l.cols; ++p) sum -= l(i, p) * u[p];
    y[i] = sum;
  }
}

/// x = x / pivot; by the reciprocal, unless that would overflow
template <class T>
void divide(int64_t n, T* x, T pivot) {
  if (magnitude(pivot) < 2 * safe_minimum<T>) {
    for (int64_t i = 0; i < n; ++i) x[i] /= pivot;
    return;
  }
  const T reciprocal = T(1) / pivot;
  int64_t i = 0;
  for (; i + pack<T>::size <= n; i += pack<T>::size) (reciprocal * pack<T>::load(x + i)).store(x + i);
  for (; i < n; ++i) x[i] *= reciprocal;
}

/// The first of the rows with the largest magnitude in a column; a NaN counts only in the first one.
template <class T>
int64_t largest_row(const T* column, range rows) {
  if (rows.size() > short_column) return rows.first + orvo_blas_xiamax(rows.size(), column + rows.first, 1) - 1;
  int64_t row = rows.first;
  real_of<T> largest = magnitude(column[row]);
  for (int64_t i = row + 1; i < rows.last; ++i) {
    const real_of<T> size = magnitude(column[i]);
    row = size > largest ? i : row;
    largest = size > largest ? size : largest;
  }
  return row;
}

template <class T>
class recursive_lu {
 public:
  /// Without ipiv no rows are exchanged. Only a team needs a block.
  recursive_lu(matrix_view<T> a, int64_t* ipiv, const team_member& member = {},
               orvo_lapack_panel_team_block<T>* block = nullptr)
      : a_(a), ipiv_(ipiv), member_(member), block_(block), own_(member.share({0, a.rows})) {}

  /// Eliminates the first k columns; returns the first zero pivot.
  int64_t eliminate(int64_t k) {
    factor({0, k});
    if (k > 0 && k < a_.cols) apply({0, k}, {k, a_.cols});
    return zero_pivot_;
  }

 private:
  range own_from(int64_t row) const { return {std::clamp(row, own_.first, own_.last), own_.last}; }

  /// Ends with a barrier.
  void factor(range columns) {
    if (columns.size() <= leaf_width || a_.rows - columns.first <= few_rows) return factor_leaf(columns);
    const range left = {columns.first, columns.first + round_up(columns.size() / 2, leaf_width)};
    const range right = {left.last, columns.last};
    factor(left);
    apply(left, right);
    factor(right);
    interchange_rows(a_, ipiv_, right, member_.share(left));
    member_.barrier();
  }

  void apply(range source, range targets) {
    solve_rows_of_u(a_, ipiv_, source, member_.share(targets));
    member_.barrier();
    update_trailing(a_, own_from(source.last), source, targets);
  }

  /// Crout's order: a column of L and a row of U are brought up to date when their turn comes, and written only then.
  void factor_leaf(range columns) {
    for (int64_t j = columns.first; j < columns.last; ++j) {
      const range done = {columns.first, j}, rows = own_from(j);
      subtract_columns(a_.block(rows, done), a_.at(done.first, j), a_.at(rows.first, j));
      const int64_t pivot_row = choose_pivot(j, rows);
      if (member_.leads()) finish_row(j, pivot_row, columns);
      member_.barrier();

      const range below = own_from(j + 1);
      if (a_(j, j) != T(0))
        divide(below.size(), a_.at(below.first, j), a_(j, j));
      else if (zero_pivot_ == 0)
        zero_pivot_ = j + 1;
    }
    member_.barrier();
  }

  int64_t choose_pivot(int64_t j, range rows) {
    if (!ipiv_) return j;
    const T* column = a_.at(0, j);
    if (member_.size == 1) return largest_row(column, rows);

    // As for one thread: a NaN on the diagonal wins, any other is passed over.
    while (!rows.empty() && rows.first != j && std::isnan(magnitude(column[rows.first]))) ++rows.first;
    const int64_t row = rows.empty() ? j : largest_row(column, rows);
    const real_of<T> size = rows.empty() ? -1 : magnitude(column[row]);
    block_->row[member_.rank] = row;
    block_->magnitude[member_.rank] = std::isnan(size) ? std::numeric_limits<real_of<T>>::infinity() : size;
    member_.barrier();
    return block_->row[std::max_element(block_->magnitude, block_->magnitude + member_.size) - block_->magnitude];
  }

  /// Brings the pivot row to the diagonal and completes it within the leaf: U(j, c) -= L(j, done) U(done, c).
  void finish_row(int64_t j, int64_t pivot_row, range columns) {
    if (ipiv_) ipiv_[j] = pivot_row + 1;
    if (pivot_row != j)
      for (int64_t c = columns.first; c < columns.last; ++c) std::swap(a_(j, c), a_(pivot_row, c));
    for (int64_t c = j + 1; c < columns.last; ++c) {
      T sum = a_(j, c);
      for (int64_t p = columns.first; p < j; ++p) sum -= a_(j, p) * a_(p, c);
      a_(j, c) = sum;
    }
  }

  const matrix_view<T> a_;
  int64_t* const ipiv_;
  const team_member member_;
  orvo_lapack_panel_team_block<T>* const block_;
  const range own_;
  int64_t zero_pivot_ = 0;
};

}  // namespace

template <class T>
int64_t orvo_lapack_xgetrf(int64_t m, int64_t n, T* a, int64_t lda, int64_t* ipiv) {
  return recursive_lu<T>({a, m, n, lda}, ipiv).eliminate(std::min(m, n));
}

template <class T>
int64_t orvo_lapack_xgetrfnpi(int64_t m, int64_t n, int64_t nfact, T* a, int64_t lda) {
  return recursive_lu<T>({a, m, n, lda}, nullptr).eliminate(nfact);
}

template <class T>
lu_result orvo_lapack_getrf_local(matrix_view<T> a, int64_t* ipiv, int64_t thread, int64_t offset) {
  const int64_t zero_pivot = orvo_lapack_xgetrf(a.rows, a.cols, a.data, a.ld, ipiv);
  return {zero_pivot, asked_to_stop<T>("GETRF", thread, offset + a.cols)};
}

template <class T>
lu_result orvo_lapack_getrf_local_team(orvo_lapack_panel_team_block<T>& block, const team_member& member,
                                       matrix_view<T> a, int64_t* ipiv, int64_t thread, int64_t offset) {
  const int64_t working =
      std::clamp<int64_t>(a.rows / least_rows_of_member, 1, std::min(member.size, block.most_members));
  if (member.rank < working) {
    const int64_t zero_pivot =
        recursive_lu<T>(a, ipiv, {member.rank, working, &block.cell}, &block).eliminate(std::min(a.rows, a.cols));
    if (member.leads()) block.result = {zero_pivot, asked_to_stop<T>("GETRF", thread, offset + a.cols)};
  }
  member.barrier();
  return block.result;
}

template <class T>
int64_t orvo_lapack_gbtf2(int64_t m, int64_t n, int64_t kl, int64_t ku, T* ab, int64_t ldab, int64_t* ipiv) {
  int64_t info;
  archive::gbtf2<T>(m, n, kl, ku, ab, ldab, ipiv, &info);
  return info;
}

template <class T>
int64_t orvo_lapack_xgbtrf(int64_t m, int64_t n, int64_t kl, int64_t ku, T* ab, int64_t ldab, int64_t* ipiv) {
  int64_t info;
  archive::gbtrf<T>(m, n, kl, ku, ab, ldab, ipiv, &info);
  return info;
}

#define INSTANTIATE(p, T)                                                                               \
  template int64_t orvo_lapack_xgetrf(int64_t, int64_t, T*, int64_t, int64_t*);                         \
  template int64_t orvo_lapack_xgetrfnpi(int64_t, int64_t, int64_t, T*, int64_t);                       \
  template lu_result orvo_lapack_getrf_local(matrix_view<T>, int64_t*, int64_t, int64_t);               \
  template lu_result orvo_lapack_getrf_local_team(orvo_lapack_panel_team_block<T>&, const team_member&, \
                                                  matrix_view<T>, int64_t*, int64_t, int64_t);          \
  template int64_t orvo_lapack_gbtf2(int64_t, int64_t, int64_t, int64_t, T*, int64_t, int64_t*);        \
  template int64_t orvo_lapack_xgbtrf(int64_t, int64_t, int64_t, int64_t, T*, int64_t, int64_t*);
ORVO_FOR_EACH_PRECISION(INSTANTIATE)
