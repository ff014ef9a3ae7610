// What the four executors and the optimize steps share. From the top down a product or a solve goes through
//
//   the user's call        front/sparse/apply.cpp checks the shapes
//   an executor            product/executor.cpp, solve/executor.cpp: execute() below looks for a hint that suits it
//   its prepared kernel    which an optimize step (optimize.cpp beside the executor) has chosen, when
//                          front/sparse/prepare.cpp acted on the hints
//   or the default path    mostly the classic product or solve of the format, in sparse_blas/: of compressed rows
//                          csr/csr_product.cpp, and csr/csr_row_local.cpp where threads never meet
//   the rows of a thread   core/spblas/ (csr/csr_product.hpp, csr/csr_general.cpp), core/sparse_handle/
//
// A vector is a dense block of one column.
#pragma once

#include <cstdio>

#include "core/sparse_handle/codes.hpp"
#include "core/sparse_handle/records.hpp"
#include "sparse_blas/descriptor.hpp"

namespace orvo::handles {

/// y = alpha op(A) x + beta y, or y = alpha op(A)^-1 x, as the caller gave it
template <class T, class I>
struct call {
  const handle<I>* a;
  uint32_t op;
  orvo_sparse_descr descr;
  uint32_t layout;
  T alpha;
  const T* x_data;
  T beta;
  T* y_data;
  I n = 1, ldx = 0, ldy = 0;

  dense<const T> x() const { return operand(x_data, ldx); }
  dense<T> y() const { return operand(y_data, ldy); }

 private:
  template <class U>
  dense<U> operand(U* data, I ld) const {
    return layout == ORVO_SPARSE_VECTOR ? spblas::dense_vector(data) : dense_operand(data, layout, ld);
  }
};

template <class T, class I>
using hint_kernel = int(const hint<I>&, const call<T, I>&);

template <class T, class I>
int install(hint<I>& h, hint_kernel<T, I>* kernel) {
  h.kernel = reinterpret_cast<any_function*>(kernel);
  return ORVO_SPARSE_OK;
}

/// Whether the kernel of a hint computes what the call asks for. Kernels read the diagonal from the call.
template <class T, class I>
bool serves(const hint<I>& h, hint_list list, const call<T, I>& c) {
  if (!h.kernel || h.op != c.op || h.descr.type != c.descr.type) return false;
  if ((list == mm_hints || list == trsm_hints) && h.layout != c.layout) return false;
  const bool same_triangle = triangle_of(h.descr.fill) == triangle_of(c.descr.fill);
  const bool same_diagonal = h.descr.diag == c.descr.diag;
  switch (c.descr.type) {
    case ORVO_SPARSE_GENERAL:
    case ORVO_SPARSE_BLOCK_DIAGONAL:
      return list == mv_hints || list == mm_hints || same_triangle || !solves_triangle(c.a->format, c.descr.type);
    case ORVO_SPARSE_DIAGONAL: return same_diagonal;
    case ORVO_SPARSE_BLOCK_TRIANGULAR: return same_triangle;
  }
  return same_triangle && same_diagonal;
}

template <class T, class I>
int execute(hint_list list, const call<T, I>& c, int (*default_path)(const call<T, I>&)) {
  if (!c.a || !c.x_data || !c.y_data) return ORVO_SPARSE_NOT_INITIALIZED;
  if (!is_operation(c.op) || !is_descriptor(c.descr) || !has_types<T>(*c.a)) return ORVO_SPARSE_INVALID_VALUE;
  if ((list == mm_hints || list == trsm_hints) && (!is_layout(c.layout) || c.n < 1 || c.ldx < 0 || c.ldy < 0))
    return ORVO_SPARSE_INVALID_VALUE;
  if (list == trsv_hints || list == mm_hints) {
    // What the program has printed so far comes out before the work. Only these two streams are flushed: to flush all
    // of them would wait for any thread that is blocked in a read.
    fflush(stdout);
    fflush(stderr);
  }
  for (const hint<I>* h = c.a->hints[list]; h; h = h->next)
    if (serves(*h, list, c)) return reinterpret_cast<hint_kernel<T, I>*>(h->kernel)(*h, c);
  if (c.a->format > ORVO_SPARSE_BSR) return ORVO_SPARSE_NOT_SUPPORTED;
  return c.a->plain ? default_path(c) : ORVO_SPARSE_INTERNAL_ERROR;
}

/// The status of step(T(), handle, hint) for the handle's value type T
template <class I, class Step>
int optimize(orvo_sparse* handle_in, orvo_sparse_hint* hint_in, Step&& step) {
  if (!handle_in || !hint_in) return ORVO_SPARSE_NOT_INITIALIZED;
  if (index_bytes_of(handle_in) != sizeof(I)) return ORVO_SPARSE_INVALID_VALUE;
  handle<I>& a = *record_of<I>(handle_in);
  return with_value_type(a.value_type, [&](auto zero) { return step(zero, a, *reinterpret_cast<hint<I>*>(hint_in)); });
}

/// What a prepared operation works on. The transposed operation is the plain one on the transposed copy, where the
/// caller's triangle is the other one. Either pointer may be null.
template <class I>
struct working_pair {
  format_block<I>* block;
  prepared_data<I>* prepared;
  int64_t cols;
  bool transposed;

  working_pair(const handle<I>& a, uint32_t op)
      : block(op == ORVO_SPARSE_PLAIN ? a.plain : a.transposed),
        prepared(op == ORVO_SPARSE_PLAIN ? a.prepared_n : a.prepared_t),
        cols(op == ORVO_SPARSE_PLAIN ? a.cols : a.rows),
        transposed(op != ORVO_SPARSE_PLAIN) {}

  bool exists() const { return block && prepared; }
  spblas::triangle side(spblas::triangle of_caller) const { return transposed ? other(of_caller) : of_caller; }
  template <class T>
  block_rows<T, I> view() const {
    return view_of<T>(*block, cols);
  }
};

// --- the codes of a call in the terms of the classic routines

constexpr spblas::transposition transposition_of(uint32_t op) {
  using enum spblas::transposition;
  return op == ORVO_SPARSE_PLAIN ? n : op == ORVO_SPARSE_TRANSPOSED ? t : c;
}

constexpr spblas::description described_as(spblas::matrix_type type, orvo_sparse_descr d) {
  return {type, triangle_of(d.fill), diagonal_kind(d.diag)};
}

/// For a BSR matrix of one of the two block types, whose view must count whole diagonal blocks: a block diagonal is a
/// block triangle with nothing beside its diagonal.
constexpr spblas::description whole_blocks(orvo_sparse_descr d) {
  const bool diagonal_only = d.type == ORVO_SPARSE_BLOCK_DIAGONAL;
  return {spblas::matrix_type::t, diagonal_only ? spblas::triangle::none : triangle_of(d.fill), diagonal_kind(d.diag)};
}

/// The classic BSR routines for several columns take the dense layout that goes with the index base.
template <class T, class I>
bool layout_follows_base(const call<T, I>& c) {
  return (c.a->base == 0) == (c.layout == ORVO_SPARSE_BY_ROWS);
}

}  // namespace orvo::handles
