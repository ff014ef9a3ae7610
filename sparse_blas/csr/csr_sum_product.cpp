// The sum of two matrices in compressed rows and their product, again in compressed rows or dense.
#include <atomic>

#include "core/serv/reproducibility.hpp"
#include "core/sparse_handle/sort.hpp"
#include "core/spblas/dense_block.hpp"
#include "core/spblas/sparse_rows.hpp"
#include "orvo/serv.h"
#include "services/split.hpp"
#include "services/team.hpp"
#include "sparse_blas/exports.hpp"
#include "sparse_blas/team.hpp"
#include "sparse_blas/transpose.hpp"

using namespace orvo::spblas;
using orvo::range;

namespace {

template <class T, class I>
using csr = orvo_spblas_csr_arrays<T, I>;

template <class T, class I>
csr<T, I> from_one(int64_t rows, int64_t cols, const T* val, const I* indx, const I* pointers) {
  return {std::max<int64_t>(rows, 0), std::max<int64_t>(cols, 0), 1, val, indx, pointers, pointers + 1};
}

enum : int { count_and_fill = 0, count_only = 1 };     // request; 2 only fills
enum : int { too_many_entries = -1, no_memory = -2 };  // info

/// The arrays of the result C, and where the call's status goes
template <class T, class I>
struct result {
  int64_t rows, cols;
  T* c;
  I *jc, *ic;
  int64_t nzmax;
  bool sorted;
  I* info;
};

/// Puts A^T or A^H in the place of A, in arrays that `copy` owns. False without memory
template <class T, class I>
bool transpose(int64_t threads, char op, csr<T, I>& a, orvo::handles::new_rows<T, I>& copy) {
  if (transposed_copy<T, I>(threads, {a, 1, true}, op == 'C', copy, true) != ORVO_SPARSE_OK) return false;
  a = copy.view();
  return true;
}

/// Runs make(row, marks) for all rows. They are dealt out in short runs, because rows differ in length and threads in
/// speed, and the marks of a short run stay in the cache.
template <class Make>
void for_each_row(int64_t threads, int64_t rows, int64_t cols, Make&& make) {
  const int64_t length = std::clamp<int64_t>(rows / (8 * std::max<int64_t>(threads, 1)), 1, 16384);
  std::atomic<int64_t> next{0};
  orvo::run_team(threads, [&](int64_t, int64_t) {
    column_marks marks(cols);
    for (int64_t first; (first = next.fetch_add(length, std::memory_order_relaxed)) < rows;)
      for (int64_t row = first; row < std::min(first + length, rows); ++row) make(row, marks);
  });
}

/// terms(row, add) names the rows that add up to a row of C, as add_rows takes them.
template <class T, class I, class Terms>
void compute(int64_t request, int64_t threads, const result<T, I>& r, Terms&& terms) {
  const auto of_row = [&](int64_t row) { return [&terms, row](auto&& add) { terms(row, add); }; };
  *r.info = 0;
  if (request == count_and_fill || request == count_only) {
    for_each_row(threads, r.rows, r.cols, [&](int64_t row, column_marks& marks) {
      const int64_t first = marks.next;
      marks.next = add_rows<true, T, I>(marks, first, nullptr, nullptr, of_row(row));
      r.ic[row + 1] = static_cast<I>(marks.next - first);
    });
    if (!counts_to_pointers(r.ic, r.rows)) {
      *r.info = too_many_entries;
      return;
    }
    if (request == count_only) return;
    for (int64_t row = 0; row < r.rows; ++row)
      if (r.ic[row + 1] - 1 > r.nzmax) {
        *r.info = static_cast<I>(row + 1);
        return;
      }
  }
  for_each_row(threads, r.rows, r.cols, [&](int64_t row, const column_marks& marks) {
    const int64_t first = r.ic[row] - 1;
    const int64_t end = add_rows<false>(marks, first, r.c, r.jc, of_row(row));
    if (r.sorted) orvo::handles::sort_row(r.jc + first, r.c + first, end - first, 1);
  });
}

/// Sorts the rows in the caller's arrays. Rows in order are only read: other threads may work with the matrix.
template <class T, class I>
void sort_rows(int64_t rows, const I* pointers, I* columns, T* values) {
  constexpr double an_entry = 4e-3;  // microseconds on one thread
  const double microseconds = rows < 1 ? 0 : an_entry * (pointers[rows] - pointers[0]);
  orvo::run_team(std::min(orvo::thread_budget(0, microseconds), rows - 1), [&](int64_t t, int64_t team) {
    for (int64_t i = t; i < rows; i += team)  // dealt out singly: rows that need it tend to lie together
      orvo::handles::sort_row(columns + pointers[i] - 1, values + pointers[i] - 1, pointers[i + 1] - pointers[i], 1);
  });
}

/// C(i, :) = row i of A B
template <class T, class I>
void dense_rows(const csr<T, I>& a, const csr<T, I>& b, range rows, dense<T> c) {
  scale(T(0), c, rows, b.cols);
  for (int64_t i = rows.first; i < rows.last; ++i)
    for (int64_t p = a.begin(i); p < a.end(i); ++p) {
      const int64_t l = int64_t{a.indx[p]} - a.base;
      for (int64_t q = b.begin(l); q < b.end(l); ++q) c(i, int64_t{b.indx[q]} - b.base) += a.val[p] * b.val[q];
    }
}

template <class T>
void add_atomically(T& x, T value) {
  if constexpr (orvo::is_complex<T>) {
    auto& parts = reinterpret_cast<orvo::real_of<T>(&)[2]>(x);
    add_atomically(parts[0], value.real());
    add_atomically(parts[1], value.imag());
  } else {
    std::atomic_ref(x).fetch_add(value, std::memory_order_relaxed);
  }
}

/// C = A^T B or A^H B without a transposed copy: each row of A adds to the rows of C that its columns name.
template <class T, class I>
void dense_transposed(int64_t threads, bool conjugated, const csr<T, I>& a, const csr<T, I>& b, dense<T> c) {
  orvo::run_team(threads, [&](int64_t t, int64_t team) {
    const range columns = orvo::split_even(b.cols, team, t), rows = orvo::split_even(a.rows, team, t);
    for (int64_t j = columns.first; j < columns.last; ++j) std::fill_n(c.at(0, j), a.cols, T(0));
    orvo::team_barrier(team);
    for (int64_t i = rows.first; i < rows.last; ++i)
      for (int64_t p = a.begin(i); p < a.end(i); ++p) {
        const T value = conjugated ? orvo::conjugate(a.val[p]) : a.val[p];
        for (int64_t q = b.begin(i); q < b.end(i); ++q) {
          T& out = c(int64_t{a.indx[p]} - a.base, int64_t{b.indx[q]} - b.base);
          if (team > 1)
            add_atomically(out, value * b.val[q]);
          else
            out += value * b.val[q];
        }
      }
  });
}

}  // namespace

template <class T, class I>
void orvo_spblas_orvo_csradd(const char* trans, const I* request, const I* /*sort*/, const I* m, const I* n, const T* a,
                             const I* ja, const I* ia, const T* beta, const T* b, const I* jb, const I* ib, T* c, I* jc,
                             I* ic, const I* nzmax, I* info) {
  const char op = orvo::upper(*trans);
  const csr<T, I> left = from_one(*m, *n, a, ja, ia);
  csr<T, I> right = op == 'N' ? from_one(*m, *n, b, jb, ib) : from_one(*n, *m, b, jb, ib);
  // A sum in one call stays on the calling thread.
  constexpr double an_entry = 2e-3;  // microseconds
  const double microseconds = an_entry * static_cast<double>(left.entries() + right.entries());
  const int64_t threads = *request == count_and_fill ? 1 : std::min<int64_t>(orvo::thread_budget(0, microseconds), *m);
  orvo::handles::new_rows<T, I> copy;
  if (op != 'N' && !transpose(threads, op, right, copy)) {
    *info = no_memory;
    return;
  }
  compute(*request, threads, result<T, I>{*m, *n, c, jc, ic, *nzmax, true, info}, [&](int64_t row, auto&& add) {
    add(left, row, [](T value) { return value; });
    add(right, row, [&](T value) { return *beta * value; });
  });
}

template <class T, class I>
void orvo_spblas_orvo_csrmultcsr(const char* trans, const I* request, const I* sort, const I* m, const I* n, const I* k,
                                 T* a, I* ja, I* ia, T* b, I* jb, I* ib, T* c, I* jc, I* ic, const I* nzmax, I* info) {
  const char op = orvo::upper(*trans);
  const bool plain = op == 'N', sorted = *sort < 4 || *sort > 7;
  const int64_t rows = plain ? *m : *n;
  if (*request <= count_only) std::fill_n(ic, std::max<int64_t>(rows + 1, 0), I(0));
  if (*request < 0) return;
  if (*sort == 1 || *sort == 3 || *sort == 4 || *sort == 6) sort_rows(*m, ia, ja, a);
  if (*sort == 2 || *sort == 3 || *sort == 5 || *sort == 6) sort_rows(plain ? *n : *m, ib, jb, b);

  csr<T, I> left = from_one(*m, *n, a, ja, ia);
  const csr<T, I> right = from_one(plain ? *n : *m, *k, b, jb, ib);
  int64_t threads = std::min(orvo::thread_budget(0, sparse_product_time(left, right, !plain)), rows);
  if (*request == count_and_fill && threads >= 3 && rows <= 5000 && orvo_serv_get_dynamic()) threads = 1;
  orvo::handles::new_rows<T, I> copy;
  if (!plain && !transpose(threads, op, left, copy)) {
    *info = no_memory;
    return;
  }
  compute(*request, threads, result<T, I>{rows, *k, c, jc, ic, *nzmax, sorted, info}, [&](int64_t row, auto&& add) {
    for (int64_t p = left.begin(row); p < left.end(row); ++p)
      add(right, int64_t{left.indx[p]} - 1, [factor = left.val[p]](T value) { return factor * value; });
  });
}

template <class T, class I>
void orvo_spblas_orvo_csrmultd(const char* trans, const I* m, const I* n, const I* k, const T* a, const I* ja,
                               const I* ia, const T* b, const I* jb, const I* ib, T* c, const I* ldc) {
  const char op = orvo::upper(*trans);
  const bool plain = op == 'N';
  csr<T, I> left = from_one(*m, *n, a, ja, ia);
  const csr<T, I> right = from_one(plain ? *n : *m, *k, b, jb, ib);
  const dense<T> out{c, 1, *ldc};
  int64_t threads = std::min<int64_t>(orvo::thread_budget(0, sparse_product_time(left, right, !plain)), *m);
  if (std::max(*m, *n) <= 500 && orvo_serv_get_dynamic()) threads = 1;

  orvo::handles::new_rows<T, I> copy;
  if (plain || (threads > 1 && *m == *n && transpose(threads, op, left, copy)))
    return orvo::run_team(
        threads, [&](int64_t t, int64_t team) { dense_rows(left, right, orvo::split_even(*m, team, t), out); });
  // Threads that add as they come round in an order of their own: only where nobody asked for repeatable results
  dense_transposed(orvo::must_reproduce() ? 1 : threads, op == 'C', left, right, out);
}

ORVO_SPBLAS_CSR_SUMS(ORVO_SPBLAS_EXPORT_FORM)
