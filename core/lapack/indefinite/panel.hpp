// One panel of the Bunch-Kaufman factorization A = L D L^T or U D U^T (with ^H if A is Hermitian), in full or packed
// storage. The caller runs three steps:
//
//   factor_columns()      up to nb columns of L, and W = L D beside them
//   update_block(b, t)    A22 -= L21 W21^T on block column b; the blocks are independent, and the first is the largest
//   finish()              the rows of L go into the order that sytrs expects
//
// U D U^T is L D L^T with rows and columns counted from the end. All indices here are those of the lower form.
#pragma once

#include "core/lapack/basics.hpp"
#include "core/lapack/cholesky/packed.hpp"
#include "core/lapack/solves.hpp"

namespace orvo {

template <class T, bool is_packed>
class ORVO_CORE_API indefinite_panel {
 public:
  using storage = std::conditional_t<is_packed, packed_matrix<T>, matrix_view<T>>;

  /// w has n rows and nb columns. Packed storage needs nb more for a copy of L, and nb for each thread that updates.
  indefinite_panel(symmetry kind, char uplo, int64_t n, int64_t nb, storage a, int64_t* ipiv, T* w, int64_t ldw)
      : hermitian_(is_complex<T> && kind == symmetry::hermitian),
        upper_(upper(uplo) == 'U'),
        n_(n),
        nb_(nb),
        a_(a),
        w_{w, n, nb, ldw},
        ipiv_(ipiv) {}

  /// Returns 0, or the first column found to be zero, from 1
  int64_t factor_columns();
  int64_t blocks() const { return ceil_div(n_ - k_, nb_); }
  void update_block(int64_t block, int64_t thread) const;
  /// Of all blocks
  double multiply_adds() const { return 0.5 * (n_ - k_) * (n_ - k_) * k_; }
  /// Returns the number of columns factored
  int64_t finish() const;

 private:
  struct pivot {
    int64_t row, order;  // the row that comes to the end of the block; 1 or 2
  };

  // From the indices of the lower form to those of the arrays. A piece of a column is contiguous in both forms, and
  // goes by its lowest address.
  int64_t stored(int64_t i) const { return upper_ ? n_ - 1 - i : i; }
  range stored(range r) const { return upper_ ? range{n_ - r.last, n_ - r.first} : r; }
  T& a(int64_t i, int64_t j) const { return a_(stored(i), stored(j)); }
  T& w(int64_t i, int64_t j) const { return w_(stored(i), upper_ ? nb_ - 1 - j : j); }
  T* a_piece(range rows, int64_t j) const { return &a_(stored(rows).first, stored(j)); }
  T* w_piece(range rows, range columns) const {
    return w_.at(stored(rows).first, upper_ ? nb_ - columns.last : columns.first);
  }
  T* w_piece(range rows, int64_t j) const { return w_piece(rows, {j, j + 1}); }
  matrix_view<const T> multipliers(range rows) const;

  /// What stands across the diagonal from x, and what x is if it stands on it
  T mirrored(T x) const { return hermitian_ ? conjugate(x) : x; }
  T diagonal(T x) const { return hermitian_ ? T(std::real(x)) : x; }

  void update_column(int64_t j, int64_t to) const;
  int64_t largest_row(range rows, int64_t j) const;
  pivot choose_pivot(int64_t imax, real_of<T> absakk, real_of<T> colmax) const;
  void interchange(int64_t last, int64_t row) const;
  void store_single(bool singular) const;
  void store_pair() const;

  bool hermitian_, upper_;
  int64_t n_, nb_;
  storage a_;
  matrix_view<T> w_;
  int64_t* ipiv_;
  int64_t k_ = 0;  // the first column not yet factored
};

}  // namespace orvo
