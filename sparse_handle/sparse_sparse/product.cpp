// C = op(A) B for sparse A and B. A sparse C is counted, allocated and filled; a dense one is only filled.
#include "core/sparse_handle/codes.hpp"
#include "core/sparse_handle/sparse_sparse.hpp"
#include "core/spblas/sparse_rows.hpp"
#include "sparse_blas/team.hpp"
#include "sparse_blas/transpose.hpp"
#include "sparse_handle/sparse_sparse/row_chunks.hpp"
#include "sparse_handle/team.hpp"

namespace orvo::handles {
namespace {

/// An operand as the entries get it
template <class T, class I>
block_rows<T, I> operand(int64_t rows, int64_t cols, int64_t block, int64_t base, int64_t layout, const T* values,
                         const I* index, const I* start, const I* end) {
  // Only CSR callers pass a literal 0 here, with blocks of 1 by 1, where the order inside a block
  // makes no difference. Any other value than these two means by columns. Likewise a negative
  // number of rows counts as none, and any base but 0 counts as 1.
  const bool by_rows = layout == 0 || layout == ORVO_SPARSE_BY_ROWS;
  return {{std::max<int64_t>(rows, 0), cols, base == 0 ? 0 : 1, values, index, start, end}, block, by_rows};
}

// `regions` is how many parallel regions the caller will open with this team: two for a sparse C,
// which is counted and then filled, one for a dense C.
template <class T, class I>
int64_t product_team(const block_rows<T, I>& a, const block_rows<T, I>& b, int regions) {
  // Multiplying two blocks takes lb * lb * lb multiplications, so the estimate for single entries
  // grows by that factor: 27 for blocks of 3 by 3. The size is read from A alone, as both operands
  // are given the same one.
  return openmp_team(spblas::sparse_product_time<T, I>(a, b) * static_cast<double>(a.lb * a.lb * a.lb), regions);
}

// Needs the finished row pointers of C, from which the chunks are cut. Threads draw chunks from a
// shared counter, so one that meets costly rows simply draws fewer. Chunks have no rows in common.
template <class T, class I>
bool fill_in_chunks(int64_t threads, const block_rows<T, I>& a, const block_rows<T, I>& b, const new_rows<T, I>& c) {
  const int64_t chunks = chunks_a_thread * threads;
  // Chunk k runs from border[k] to border[k + 1], so the last one needs a border of its own.
  const work_buffer<I> border(chunks + 1);
  if (!border) return false;
  // A row longer than a chunk's share uses up later chunks too, which leaves empty ones at the
  // end, from c.rows to c.rows.
  row_chunks(c.rows, c.start.data(), chunks, border.data());
  std::atomic<int64_t> next{0};
  return run_with_marks<I>(threads, c.cols, [&](int64_t, int64_t, I* marks) {
    // Relaxed order is enough: fetch_add gives each number out once, and the borders were written
    // before the region began. The numbers a thread draws only rise, so it meets its rows in
    // rising order with the same marks.
    for (int64_t k; (k = next.fetch_add(1, std::memory_order_relaxed)) < chunks;)
      fill_product_rows(a, b, {border[k], border[k + 1]}, marks, c);
  });
}

/// False without memory. The arrays of C are first touched by the threads that fill them.
template <class T, class I>
bool multiply_rows(const block_rows<T, I>& a, const block_rows<T, I>& b, new_rows<T, I>& c) {
  const int64_t threads = product_team(a, b, 2);
  // The count of row i goes to start[i + 1], so that the counts can become pointers in place: 2 0
  // 3 with base 1 turn into 1 3 3 6.
  const auto count = [&](range rows, I* marks) { count_product_rows(a, b, rows, marks, c.start.data() + 1); };
  if (!c.allocate_starts() || !share_rows_with_marks<I>(threads, c.rows, c.cols, count)) return false;
  // The order matters: c.entries() is known only once the counts have become pointers, and ||
  // evaluates it after that.
  if (!spblas::counts_to_pointers(c.start.data(), c.rows, c.base) || !c.allocate_entries(c.entries())) return false;

  // The average is a whole number: 1000 rows with 150999 entries give 150 and are shared out
  // evenly, with 151000 they go in chunks.
  if (fills_in_chunks(c.rows, c.entries())) return fill_in_chunks(threads, a, b, c);
  return share_rows_with_marks<I>(threads, c.rows, c.cols,
                                  [&](range rows, I* marks) { fill_product_rows(a, b, rows, marks, c); });
}

/// The rows of B are reached through the columns of op(A): their number isn't read.
template <class T, class I>
int sparse_product(uint32_t op, block_rows<T, I> a, const block_rows<T, I>& b, int base, T** values, I** index,
                   I** start) {
  *start = *index = nullptr;
  *values = nullptr;
  // Declared out here because `a` becomes a view of its arrays and is read until C is filled.
  new_rows<T, I> copy;
  if (op != ORVO_SPARSE_PLAIN) {
    const bool conjugated = op == ORVO_SPARSE_CONJUGATE_TRANSPOSED;
    if (const int status = spblas::transposed_copy(openmp_team(), a, conjugated, copy, true)) return status;
    // From here on a.rows is the number of rows of op(A), and so of C.
    a = copy.view();
  }
  new_rows<T, I> c({a.rows, b.cols, base == 0 ? 0 : 1, a.lb, base == 0});
  if (!multiply_rows(a, b, c)) return ORVO_SPARSE_ALLOCATION_FAILED;
  // The caller's pointers are set only here, so after any failure above they are still null.
  c.hand_over(start, index, values);
  return ORVO_SPARSE_OK;
}

// C is the caller's memory and nothing is allocated here, so there is no failure to report.
template <class T, class I>
int dense_product(const block_rows<T, I>& a, const block_rows<T, I>& b, dense<T> c) {
  const int64_t threads = product_team(a, b, 1);
  share_rows(threads, a.rows, [&](range rows) { dense_product_rows(a, b, rows, c); });
  return ORVO_SPARSE_OK;
}

}  // namespace

// B's number of rows isn't among the arguments and is passed as 0, so code below must not loop
// over b.rows or size anything by it. The CSR functions forward to the BSR ones with blocks of one
// entry.
#define ORVO_EXPORT_SPARSE(p, T, w, I)                                                                                 \
  extern "C" ORVO_API int orvo_sparse_##p##_bsr__g_n_spmm_##w(                                                         \
      uint32_t op, I a_rows, I a_cols, I b_cols, I block, int a_base, I a_layout, const T* a_values, const I* a_index, \
      const I* a_start, const I* a_end, int b_base, I b_layout, const T* b_values, const I* b_index, const I* b_start, \
      const I* b_end, int c_base, T** c_values, I** c_index, I** c_start) {                                            \
    return sparse_product(op, operand(a_rows, a_cols, block, a_base, a_layout, a_values, a_index, a_start, a_end),     \
                          operand(0, b_cols, block, b_base, b_layout, b_values, b_index, b_start, b_end), c_base,      \
                          c_values, c_index, c_start);                                                                 \
  }                                                                                                                    \
  extern "C" ORVO_API int orvo_sparse_##p##_csr__g_n_spmm_##w(                                                         \
      uint32_t op, I a_rows, I a_cols, I b_cols, int a_base, const T* a_values, const I* a_index, const I* a_start,    \
      const I* a_end, int b_base, const T* b_values, const I* b_index, const I* b_start, const I* b_end, int c_base,   \
      T** c_values, I** c_index, I** c_start) {                                                                        \
    return orvo_sparse_##p##_bsr__g_n_spmm_##w(op, a_rows, a_cols, b_cols, 1, a_base, 0, a_values, a_index, a_start,   \
                                               a_end, b_base, 0, b_values, b_index, b_start, b_end, c_base, c_values,  \
                                               c_index, c_start);                                                      \
  }
ORVO_SPARSE_FOR_EACH_TYPE(ORVO_EXPORT_SPARSE)

#define ORVO_EXPORT_DENSE(p, T, w, I)                                                                                 \
  extern "C" ORVO_API int orvo_sparse_##p##_bsr_ng_n_spmmd_##w(                                                       \
      I a_rows, I a_base, I block, I a_layout, const T* a_values, const I* a_index, const I* a_start, const I* a_end, \
      I b_cols, I b_base, I b_layout, const T* b_values, const I* b_index, const I* b_start, const I* b_end, T* c,    \
      uint32_t layout, I ldc) {                                                                                       \
    return dense_product(operand(a_rows, 0, block, a_base, a_layout, a_values, a_index, a_start, a_end),              \
                         operand(0, b_cols, block, b_base, b_layout, b_values, b_index, b_start, b_end),              \
                         dense_operand(c, layout, ldc));                                                              \
  }                                                                                                                   \
  extern "C" ORVO_API int orvo_sparse_##p##_csr_ng_n_spmmd_##w(                                                       \
      I a_rows, I a_base, const T* a_values, const I* a_index, const I* a_start, const I* a_end, I b_cols, I b_base,  \
      const T* b_values, const I* b_index, const I* b_start, const I* b_end, T* c, uint32_t layout, I ldc) {          \
    return orvo_sparse_##p##_bsr_ng_n_spmmd_##w(a_rows, a_base, 1, 0, a_values, a_index, a_start, a_end, b_cols,      \
                                                b_base, 0, b_values, b_index, b_start, b_end, c, layout, ldc);        \
  }
ORVO_SPARSE_FOR_EACH_TYPE(ORVO_EXPORT_DENSE)

}  // namespace orvo::handles
