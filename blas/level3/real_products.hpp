// Complex products put together from products of their real parts, which the general real product computes on threads.
#pragma once

#include <algorithm>

#include "blas/level3/gemm.hpp"
#include "core/blas/gemm_pack.hpp"
#include "core/blas/real_parts.hpp"
#include "core/serv/work_buffer.hpp"
#include "services/split.hpp"

/// The parts of a complex matrix: real ones with the same leading dimension, `distance` apart
template <class R>
struct real_parts {
  R* first;
  int64_t ld, distance;

  static constexpr int64_t size(int64_t rows, int64_t cols) { return orvo_blas_padded_ld<R>(rows) * cols; }
  real_parts(R* memory, int64_t rows, int64_t cols)
      : first(memory), ld(orvo_blas_padded_ld<R>(rows)), distance(size(rows, cols)) {}
  R* part(int64_t p) const { return first + p * distance; }
};

/// One block of an operand, as it is stored, and where its parts lie. A real operand is its own and only part.
template <class T>
struct operand_in_parts {
  using R = orvo::real_of<T>;
  orvo_blas_matrix_desc<T> x;
  int64_t rows = x.transposed() ? x.cols : x.rows, cols = x.transposed() ? x.rows : x.cols;
  real_parts<R> parts;

  operand_in_parts(const orvo_blas_matrix_desc<T>& block, R* memory) : x(block), parts(memory, rows, cols) {
    if constexpr (!orvo::is_complex<T>) parts.first = x.base, parts.ld = x.ld, parts.distance = 0;
  }
  char trans() const { return x.transposed() ? 'T' : 'N'; }
  void split(int64_t count, int64_t thread, int64_t team) const {
    if constexpr (orvo::is_complex<T>) {
      const orvo::range own = orvo::split_even(cols, team, thread);
      orvo_blas_split_parts(count, rows, own.size(), x.base + own.first * x.ld, x.ld, (x.kind & kind_c) != 0,
                            parts.first + own.first * parts.ld, parts.ld, parts.distance);
    }
  }
};

/// C = alpha op(A) op(B) + beta C, with depth 1 or more, on `threads` threads. With a real A this takes two real
/// products, with a complex one three (not four): re A re B, im A im B and (re A + im A) (re B + im B).
template <class T, class A>
void gemm_by_real_products(int64_t threads, char transa, char transb, int64_t m, int64_t n, int64_t k, T alpha,
                           const A* a, int64_t lda, const T* b, int64_t ldb, T beta, T* c, int64_t ldc) {
  using R = orvo::real_of<T>;
  constexpr int64_t products = orvo::is_complex<A> ? 3 : 2;
  const auto a_desc = orvo_blas_describe(a, m, k, lda, transa);
  const auto b_desc = orvo_blas_describe(b, k, n, ldb, transb);

  // Equal blocks, a fourth as deep as they are long. Without memory for them they get smaller, in the end so small that
  // the stack holds them.
  constexpr int64_t longest = 2048, shortest = 16;
  const auto size = [](int64_t rows, int64_t cols) {  // stored either way
    return products * std::max(real_parts<R>::size(rows, cols), real_parts<R>::size(cols, rows));
  };
  const auto block = [](int64_t total, int64_t limit) { return orvo::ceil_div(total, orvo::ceil_div(total, limit)); };
  R on_stack[3 * products * real_parts<R>::size(shortest, shortest)];
  orvo::work_buffer<R> memory;
  int64_t rows, cols, depth;
  for (int64_t limit = longest; !memory && limit >= shortest; limit /= 2) {
    rows = block(m, limit), cols = block(n, limit), depth = block(k, std::max(limit / 4, shortest));
    if (limit > shortest) memory = orvo::work_buffer<R>(size(rows, depth) + size(depth, cols) + size(rows, cols));
  }
  R* const memory_a = memory ? memory.data() : on_stack;
  R *const memory_b = memory_a + size(rows, depth), *const memory_c = memory_b + size(depth, cols);

  orvo::in_blocks({0, n}, cols, [&](orvo::range j) {
    orvo::in_blocks({0, m}, rows, [&](orvo::range i) {
      const real_parts<R> t(memory_c, i.size(), j.size());
      orvo::in_blocks({0, k}, depth, [&](orvo::range l) {
        const operand_in_parts<A> x(a_desc.view(i.first, l.first, i.size(), l.size()), memory_a);
        const operand_in_parts<T> y(b_desc.view(l.first, j.first, l.size(), j.size()), memory_b);
        orvo::run_team(threads, [&](int64_t thread, int64_t team) {
          x.split(products, thread, team);
          y.split(products, thread, team);
        });
        for (int64_t p = 0; p < products; ++p)  // T(p) = A(p) B(p) + T(p)
          orvo_blas_gemm(x.trans(), y.trans(), i.size(), j.size(), l.size(), R(1), x.parts.part(p), x.parts.ld,
                         y.parts.part(p), y.parts.ld, R(l.first == 0 ? 0 : 1), t.part(p), t.ld);
      });
      orvo::run_team(threads, [&](int64_t thread, int64_t team) {
        const orvo::range own = orvo::split_even(j.size(), team, thread);
        orvo_blas_join_parts(products, i.size(), own.size(), alpha, t.first + own.first * t.ld, t.ld, t.distance, beta,
                             c + i.first + (j.first + own.first) * ldc, ldc);
      });
    });
  });
}
