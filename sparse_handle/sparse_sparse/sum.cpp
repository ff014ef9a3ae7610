// C = alpha op(A) + B: count the rows, allocate, fill.
#include "core/sparse_handle/codes.hpp"
#include "core/sparse_handle/sparse_sparse.hpp"
#include "core/spblas/sparse_rows.hpp"
#include "sparse_blas/team.hpp"
#include "sparse_blas/transpose.hpp"
#include "sparse_handle/team.hpp"

namespace orvo::handles {
namespace {

/// False without memory
template <class T, class I>
bool add_rows(T alpha, const block_rows<T, I>& a, const block_rows<T, I>& b, new_rows<T, I>& c) {
  constexpr double an_entry = 2.1e-3;  // microseconds on one thread
  // An entry is a block of a.lb x a.lb numbers, so the estimate grows with the square of the block
  // size: 1000 entries with blocks of 3 count as 9000.
  const double entries = static_cast<double>(stored_entries(a) + stored_entries(b)) * a.lb * a.lb;
  // The 2 stands for the counting and the filling, which each open a parallel region.
  const int64_t threads = std::min(openmp_team(an_entry * entries, 2), c.rows);
  const auto rows_of = [&](int64_t t, int64_t team) {
    // First row of part k. One part ends at the very border where the next begins, so the parts
    // meet without gap or overlap. In the weighted case a row counts as its entries in both
    // operands plus one for the + i, so that long runs of empty rows are shared out too.
    const auto border = [&](int64_t k) {
      if (!a.three_arrays() || !b.three_arrays()) return split_even(c.rows, team, k).first;
      return spblas::boundary(k, team, c.rows, [&](int64_t i) { return a.begin(i) + b.begin(i) + i; });
    };
    return range{border(t), border(t + 1)};
  };

  // Atomic because several threads may clear it. Nobody sets it again, so a single part that
  // reports false decides for the whole matrix.
  std::atomic<bool> sorted{true};
  const auto count = [&](int64_t t, int64_t team, I* marks) {
    // The counts go in from the second element on, so that counts_to_pointers can sum them up in
    // place: counts of 2, 0, 3 become the starts 0, 2, 2, 5 for base 0.
    if (!count_sum_rows(a, b, rows_of(t, team), marks, c.start.data() + 1)) sorted = false;
  };
  if (!c.allocate_starts() || !run_with_marks<I>(threads, c.cols, count)) return false;
  if (!spblas::counts_to_pointers(c.start.data(), c.rows, c.base) || !c.allocate_entries(c.entries())) return false;

  const auto fill = [&](int64_t t, int64_t team, I* marks) { fill_sum_rows(alpha, a, b, rows_of(t, team), marks, c); };
  // Filling gets freshly zeroed marks here, which can fail for want of memory just as in the
  // counting. The sorted case below passes null instead and needs no memory.
  if (!sorted) return run_with_marks<I>(threads, c.cols, fill);
  run_team(threads, [&](int64_t t, int64_t team) { fill(t, team, nullptr); });
  return true;
}

template <class T, class I>
int check_sum(uint32_t op, const handle<I>& a, const handle<I>& b) {
  if (!is_operation(op) || !has_types<T>(a) || !has_types<T>(b)) return ORVO_SPARSE_INVALID_VALUE;
  if (a.format != b.format || (a.format != ORVO_SPARSE_CSR && a.format != ORVO_SPARSE_BSR))
    return ORVO_SPARSE_NOT_SUPPORTED;
  if (!a.plain || !b.plain) return ORVO_SPARSE_INTERNAL_ERROR;
  if (a.plain->block_size != b.plain->block_size) return ORVO_SPARSE_NOT_SUPPORTED;
  const bool plain = op == ORVO_SPARSE_PLAIN;
  // op(A) must have the shape of B: a transposed A of 2 x 3 needs a B of 3 x 2.
  if ((plain ? a.rows : a.cols) != b.rows || (plain ? a.cols : a.rows) != b.cols) return ORVO_SPARSE_INVALID_VALUE;
  return back_to_back(plain_view<T>(a)) && back_to_back(plain_view<T>(b)) ? ORVO_SPARSE_OK : ORVO_SPARSE_NOT_SUPPORTED;
}

template <class T, class I>
int add(uint32_t op, const handle<I>* a, T alpha, const handle<I>* b, orvo_sparse** made) {
  // Cleared before the first check, so that the caller finds null after a refusal.
  if (made) *made = nullptr;
  if (!a || !b || !made) return ORVO_SPARSE_NOT_INITIALIZED;
  if (const int status = check_sum<T>(op, *a, *b)) return status;

  // A view of A, or further down of its transposed copy. The copy is declared out here because it
  // has to live until add_rows is done with the view.
  block_rows<T, I> left = plain_view<T>(*a);
  new_rows<T, I> copy;
  if (op != ORVO_SPARSE_PLAIN) {
    const bool conjugated = op == ORVO_SPARSE_CONJUGATE_TRANSPOSED;
    if (const int status = spblas::transposed_copy(openmp_team(), left, conjugated, copy, true)) return status;
    left = copy.view();
  }
  new_rows<T, I> c({b->rows, b->cols, 0, left.lb});
  if (!add_rows(alpha, left, plain_view<T>(*b), c)) return ORVO_SPARSE_ALLOCATION_FAILED;
  return c.hand_over(a->format, made);
}

}  // namespace

#define ORVO_EXPORT(p, T, w, I)                                                                                       \
  extern "C" ORVO_API int orvo_sparse_##p##_add_##w(uint32_t op, const orvo_sparse* a, T alpha, const orvo_sparse* b, \
                                                    orvo_sparse** made) {                                             \
    return add(op, record_of<I>(a), alpha, record_of<I>(b), made);                                                    \
  }
ORVO_SPARSE_FOR_EACH_TYPE(ORVO_EXPORT)

}  // namespace orvo::handles
