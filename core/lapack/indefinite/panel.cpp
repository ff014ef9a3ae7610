#include "core/lapack/indefinite/panel.hpp"

#include "core/blas/gemm/gemmt.hpp"
#include "core/blas/level1.hpp"
#include "core/blas/level2.hpp"
#include "core/blas/level3.hpp"

namespace orvo {

/// Some rows of the columns factored so far. Of a packed matrix only after factor_columns, and below those columns.
template <class T, bool is_packed>
matrix_view<const T> indefinite_panel<T, is_packed>::multipliers(range rows) const {
  if constexpr (is_packed)
    return {w_.at(stored(rows).first - stored({k_, n_}).first, nb_), rows.size(), k_, w_.ld};
  else
    return a_.block(stored(rows), stored({0, k_}));
}

/// W(k:, to) = A(k:, j) - L(k:, :k) W(j, :k)^T
template <class T, bool is_packed>
void indefinite_panel<T, is_packed>::update_column(int64_t j, int64_t to) const {
  for (int64_t i = k_; i < j; ++i) w(i, to) = mirrored(a(j, i));
  std::copy_n(a_piece({j, n_}, j), n_ - j, w_piece({j, n_}, to));
  w(j, to) = diagonal(w(j, to));

  const range rows{k_, n_};
  T* column = w_piece(rows, to);
  if constexpr (is_packed) {
    for (int64_t l = 0; l < k_; ++l) orvo_blas_xaxpy(rows.size(), -w(j, l), a_piece(rows, l), 1, column, 1);
  } else if (k_ > 0) {
    const matrix_view<const T> l = multipliers(rows);
    orvo_blas_xgemv('N', l.rows, l.cols, T(-1), l.data, l.ld, w_piece({j, j + 1}, {0, k_}), w_.ld, T(1), column, 1);
  }
  w(j, to) = diagonal(w(j, to));
}

/// Where a piece of column j of W is largest; of equal elements the one stored first
template <class T, bool is_packed>
int64_t indefinite_panel<T, is_packed>::largest_row(range rows, int64_t j) const {
  return stored(stored(rows).first + orvo_blas_xiamax(rows.size(), w_piece(rows, j), 1) - 1);
}

/// The rule of Bunch and Kaufman. The updated columns of the pivot are left in W(:, k) and W(:, k + 1).
template <class T, bool is_packed>
auto indefinite_panel<T, is_packed>::choose_pivot(int64_t imax, real_of<T> absakk, real_of<T> colmax) const -> pivot {
  constexpr auto alpha = real_of<T>(0.6403882032022076);  // (1 + sqrt 17) / 8 makes the bound on growth smallest
  if (absakk >= alpha * colmax) return {k_, 1};

  const int64_t candidate = k_ + 1;
  update_column(imax, candidate);
  real_of<T> rowmax = 0;
  for (const range rows : {range{k_, imax}, range{imax + 1, n_}})
    if (!rows.empty()) rowmax = std::max(rowmax, magnitude(w(largest_row(rows, candidate), candidate)));

  if (absakk >= alpha * colmax * (colmax / rowmax)) return {k_, 1};
  if (magnitude(w(imax, candidate)) >= alpha * rowmax) {
    std::copy_n(w_piece({k_, n_}, candidate), n_ - k_, w_piece({k_, n_}, k_));
    return {imax, 1};
  }
  return {imax, 2};
}

/// Exchanges the last row and column of the pivot block with `row`. The columns of the block are about to be
/// overwritten, so nothing is copied into them.
template <class T, bool is_packed>
void indefinite_panel<T, is_packed>::interchange(int64_t last, int64_t row) const {
  if (row == last) return;
  a(row, row) = diagonal(a(last, last));
  for (int64_t j = last + 1; j < row; ++j) a(row, j) = mirrored(a(j, last));
  if (const range below{row + 1, n_}; !below.empty())
    std::copy_n(a_piece(below, last), below.size(), a_piece(below, row));
  for (int64_t j = 0; j < k_; ++j) std::swap(a(last, j), a(row, j));
  for (int64_t j = 0; j <= last; ++j) std::swap(w(last, j), w(row, j));
}

/// L(k+1:, k) = W(k+1:, k) / D(k, k)
template <class T, bool is_packed>
void indefinite_panel<T, is_packed>::store_single(bool singular) const {
  std::copy_n(w_piece({k_, n_}, k_), n_ - k_, a_piece({k_, n_}, k_));
  const range below{k_ + 1, n_};
  if (singular || below.empty()) return;
  if (hermitian_)
    orvo_blas_xscal(below.size(), 1 / std::real(a(k_, k_)), a_piece(below, k_), 1);
  else
    orvo_blas_xscal(below.size(), T(1) / a(k_, k_), a_piece(below, k_), 1);
}

/// L(k+2:, k:k+1) = W(k+2:, k:k+1) D^-1. D is divided by its off-diagonal element, the largest, against overflow.
template <class T, bool is_packed>
void indefinite_panel<T, is_packed>::store_pair() const {
  const int64_t k = k_;
  a(k, k) = w(k, k);
  a(k + 1, k) = w(k + 1, k);
  a(k + 1, k + 1) = w(k + 1, k + 1);
  const range below{k + 2, n_};
  if (below.empty()) return;

  const T d21 = w(k + 1, k);
  const T d11 = w(k + 1, k + 1) / d21;
  const T d22 = w(k, k) / mirrored(d21);
  const T right_factor = T(1) / (diagonal(d11 * d22) - T(1)) / d21;
  const T left_factor = mirrored(right_factor);
  const T *w_left = w_piece(below, k), *w_right = w_piece(below, k + 1);
  T *left = a_piece(below, k), *right = a_piece(below, k + 1);
  for (int64_t i = 0; i < below.size(); ++i) {
    left[i] = left_factor * (d11 * w_left[i] - w_right[i]);
    right[i] = right_factor * (d22 * w_right[i] - w_left[i]);
  }
}

template <class T, bool is_packed>
int64_t indefinite_panel<T, is_packed>::factor_columns() {
  int64_t info = 0;
  // The last column of W is kept for the second column of a pivot, unless the panel is all that is left.
  const int64_t end = nb_ < n_ ? nb_ - 1 : n_;
  while (k_ < end) {
    update_column(k_, k_);
    const real_of<T> absakk = magnitude(w(k_, k_));
    const int64_t imax = k_ + 1 < n_ ? largest_row({k_ + 1, n_}, k_) : k_;
    const real_of<T> colmax = imax > k_ ? magnitude(w(imax, k_)) : 0;
    const bool singular = colmax == 0 && !(absakk > 0);
    if (singular && info == 0) info = stored(k_) + 1;

    const auto [row, order] = singular ? pivot{k_, 1} : choose_pivot(imax, absakk, colmax);
    interchange(k_ + order - 1, row);
    if (order == 1)
      store_single(singular);
    else
      store_pair();

    for (int64_t j = k_; j < k_ + order; ++j) {
      ipiv_[stored(j)] = order == 1 ? stored(row) + 1 : -(stored(row) + 1);
      if (hermitian_) {  // so that every product with W^T is one with (L D)^H
        T* column = w_piece({j + 1, n_}, j);
        std::transform(column, column + (n_ - j - 1), column, conjugate<T>);
      }
    }
    k_ += order;
  }
  if constexpr (is_packed) orvo_lapack_ppunpack(a_, stored({k_, n_}), stored({0, k_}), w_.at(0, nb_), w_.ld);
  return info;
}

template <class T, bool is_packed>
void indefinite_panel<T, is_packed>::update_block(int64_t block, [[maybe_unused]] int64_t thread) const {
  const int64_t first = k_ + block * nb_;
  const range columns{first, std::min(first + nb_, n_)}, below{columns.last, n_}, rows{first, n_};
  const int64_t width = columns.size();

  // The block column in full storage, with the row numbers of the arrays
  matrix_view<T> c;
  if constexpr (is_packed) {
    c = {w_.at(0, nb_ * (thread + 2)), n_, width, w_.ld};
    orvo_lapack_ppunpack(a_, stored(rows), stored(columns), c.at(stored(rows).first, 0), c.ld);
  } else {
    c = a_.columns(stored(columns));
  }

  const matrix_view<T> square = c.block(stored(columns), {0, width});
  const auto keep_diagonal_real = [&] {
    for (int64_t j = 0; j < width; ++j) square(j, j) = diagonal(square(j, j));
  };
  const T* w_rows = w_piece(columns, {0, k_});
  const matrix_view<const T> beside = multipliers(columns), under = multipliers(below);
  keep_diagonal_real();
  orvo_blas_xgemmt(upper_ ? 'U' : 'L', 'N', 'T', width, k_, T(-1), beside.data, beside.ld, w_rows, w_.ld, T(1),
                   square.data, square.ld);
  keep_diagonal_real();
  if (!below.empty())
    orvo_blas_xgemm('N', 'T', below.size(), width, k_, T(-1), under.data, under.ld, w_rows, w_.ld, T(1),
                    c.at(stored(below).first, 0), c.ld);

  if constexpr (is_packed) orvo_lapack_pppack(a_, stored(rows), stored(columns), c.at(stored(rows).first, 0), c.ld);
}

/// Takes every interchange back in the columns before its pivot.
template <class T, bool is_packed>
int64_t indefinite_panel<T, is_packed>::finish() const {
  for (int64_t last = k_ - 1; last >= 0;) {
    const int64_t entry = ipiv_[stored(last)];
    const int64_t row = stored(std::abs(entry) - 1), first = entry < 0 ? last - 1 : last;
    if (row != last)
      for (int64_t j = 0; j < first; ++j) std::swap(a(row, j), a(last, j));
    last = first - 1;
  }
  return k_;
}

#define INSTANTIATE(p, T)                    \
  template class indefinite_panel<T, false>; \
  template class indefinite_panel<T, true>;
ORVO_FOR_EACH_PRECISION(INSTANTIATE)

}  // namespace orvo
