// Operations with a symmetric or triangular matrix A on one side of B: products C = A B + C, and the triangular
// multiply and solve, which overwrite B. Their drivers take them apart along the diagonal of A.
//
// The right-hand sides are the columns of B when A stands on the left, its rows when A stands on the right. They are
// independent of each other, so that threads share them whenever there are enough.
#pragma once

#include "blas/level3/gemm/gemm.hpp"
#include "services/split.hpp"

/// Calls step(part) for one part of `all` after the other, each of `size` but the last:
///   10 by 4, from the first 0-4 4-8 8-10, from the last 6-10 2-6 0-2
template <class Step>
void for_each_block(orvo::range all, int64_t size, bool from_first, Step&& step) {
  for (int64_t done = 0; done < all.size(); done += size) {
    const int64_t next = std::min(done + size, all.size());
    step(from_first ? orvo::range{all.first + done, all.first + next} : orvo::range{all.last - next, all.last - done});
  }
}

/// Whether a symmetric product is done before a team is awake. Few right-hand sides save little: each element of A must
/// still be read, and mirrored. Double precision breaks even at 85 x 85 and at an order of 200 with 4 of them.
template <class T>
constexpr bool symmetric_is_small(int64_t order, int64_t right_hand_sides) {
  constexpr double least_work = (orvo::is_complex<T> ? 920e3 : 6.5e6) / sizeof(orvo::real_of<T>);
  return static_cast<double>(order) * order * (right_hand_sides + 16) < least_work;
}

/// A call in blocks along the diagonal. Block r means the rows and columns r of A and, with A on the left, the rows r
/// of B and C; with A on the right, their columns.
template <class T>
struct one_sided_call : level3_call<T> {
  using matrix = orvo_blas_matrix_desc<T>;

  bool left = this->params.side_code == 0;

  int64_t order() const { return this->a.rows; }
  int64_t right_hand_sides() const { return left ? this->b.cols : this->b.rows; }

  matrix part(const matrix& x, orvo::range r) const {
    return left ? x.view(r.first, 0, r.size(), x.cols) : x.view(0, r.first, x.rows, r.size());
  }
  one_sided_call some_right_hand_sides(orvo::range r) const {
    const auto some = [&](const matrix& x) {
      return left ? x.view(0, r.first, x.rows, r.size()) : x.view(r.first, 0, r.size(), x.cols);
    };
    one_sided_call call = *this;
    call.b = some(this->b);
    if (this->c.base) call.c = some(this->c);
    return call;
  }
  one_sided_call diagonal_block(orvo::range r) const {
    one_sided_call block = *this;
    block.a = this->a.view(r.first, r.first, r.size(), r.size());
    block.b = part(this->b, r);
    if (this->c.base) block.c = part(this->c, r);
    return block;
  }

  /// Y(to) = alpha A(to, from) B(from) + beta Y(to), or alpha B(from) A(from, to) + beta Y(to), where Y is the result
  /// and the two blocks are apart. `gemm` is the threaded or the sequential product.
  template <class Gemm>
  void update(Gemm&& gemm, orvo::range to, orvo::range from, T alpha, T beta) const {
    if (to.empty() || from.empty()) return;
    const matrix x = part(this->b, from), y = part(this->c.base ? this->c : this->b, to);
    const matrix a = left ? rectangle(to, from) : rectangle(from, to);
    if (left)
      gemm(a.trans(), 'N', y.rows, y.cols, x.rows, alpha, a.base, a.ld, x.base, x.ld, beta, y.base, y.ld);
    else
      gemm('N', a.trans(), y.rows, y.cols, x.cols, alpha, x.base, x.ld, a.base, a.ld, beta, y.base, y.ld);
  }

  /// The diagonal in blocks as long as the core's panels are deep
  template <class Step>
  void walk(bool from_first, Step&& step) const {
    for_each_block({0, order()}, this->panel_depth(), from_first, step);
  }

 private:
  matrix rectangle(orvo::range r, orvo::range s) const {
    const blas_op op = this->params.op;
    if (op != blas_op::symm && op != blas_op::hemm) return this->a.view(r.first, s.first, r.size(), s.size());
    // One triangle is stored. What lies in the other is read from its mirror image.
    const bool stored = static_cast<bool>(this->a.kind & kind_upper) == (r.first < s.first);
    matrix x = stored ? this->a.view(r.first, s.first, r.size(), s.size())
                      : this->a.view(s.first, r.first, s.size(), r.size());
    x.kind = stored ? kind_n : op == blas_op::hemm ? kind_c : kind_t;
    return x;
  }
};
