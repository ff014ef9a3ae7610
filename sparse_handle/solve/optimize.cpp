// The optimize steps of solves. Each record is built once and enters its slot only when it is complete:
//
//   sorted rows -> positions of the diagonal -> levels, for a triangle -> factors, where whole diagonal blocks count
#include "sparse_blas/transpose.hpp"
#include "sparse_handle/solve/kernels.hpp"
#include "sparse_handle/solve/levels.hpp"
#include "sparse_handle/solve/steps.hpp"
#include "sparse_handle/sort_rows.hpp"

namespace orvo::handles {
namespace {

// Stores for each row the first entry whose column is not below the row, counted in the matrix's
// base. With base 1, a row 2 that begins at offset 5 with columns 0, 2, 3 stops at offset 6 and
// stores 7. Without a diagonal entry this is the first entry above it, or the end of the row.
template <class T, class I>
int find_diagonal(const handle<I>& a, const working_pair<I>& work) {
  if (work.prepared->diagonal_positions) return ORVO_SPARSE_OK;
  ensure_rows_sorted<T>(a, *work.block);
  // Sorting returns no status here, so the flag is what tells whether it worked. In unsorted rows
  // the scan below could stop ahead of entries that belong to the lower triangle.
  if (!work.block->sorted) return ORVO_SPARSE_NOT_SUPPORTED;
  const block_rows<T, I> rows = work.template view<T>();
  work_buffer<I> positions(rows.rows + 1);
  if (!positions) return ORVO_SPARSE_INTERNAL_ERROR;
  // Each thread writes the positions of its own rows alone, so no lock is needed.
  share_rows(library_team(), rows.rows, [&](range some) {
    for (int64_t i = some.first; i < some.last; ++i) {
      int64_t p = rows.begin(i);
      while (p < rows.end(i) && rows.column(p) < i) ++p;
      positions[i] = static_cast<I>(p + rows.base);
    }
  });
  work.prepared->diagonal_positions = positions.release();
  return ORVO_SPARSE_OK;
}

// Builds the transposed pattern without values, for which the null pointer stands. A cache that is
// already filled is used as it is, so it must belong to this same matrix. On failure the buffers
// free themselves and the cache is unchanged.
template <class T, class I>
int fill_cache(const handle<I>& a, transpose_cache<I>& cache) {
  if (cache.start && cache.index) return ORVO_SPARSE_OK;
  const block_rows<T, I> rows = plain_view<T>(a);
  work_buffer<I> start(rows.cols + 1), index(rows.entries());
  if (!start || !index) return ORVO_SPARSE_ALLOCATION_FAILED;
  const int status =
      spblas::transpose_into<T, I>(library_team(), rows, false, {rows.base, start.data(), index.data(), nullptr});
  if (status != ORVO_SPARSE_OK) return status;
  cache.start = start.release();
  cache.index = index.release();
  return ORVO_SPARSE_OK;
}

/// Whether levels hold enough work to repay the barriers between them
template <class I>
bool levels_are_wide(const solve_pattern<I>& pattern, int64_t levels) {
  constexpr int64_t values_a_barrier = 1000;  // that are read in the time of one
  const format_block<I>& a = pattern.rows;
  int64_t entries = 0;
  // The diagonal counts in both cases: the lower side adds one for it, while on the upper side the
  // stored position already includes it.
  for (int64_t i = 0; i < a.rows; ++i)
    entries +=
        pattern.side == spblas::triangle::l ? pattern.positions[i] - a.start[i] + 1 : a.end[i] - pattern.positions[i];
  // 100 levels need 100,000 values: that many entries of a CSR matrix, or 6,250 blocks of order 4
  // with 16 values each. The seam makes the answer true for any amount of work.
  return entries * a.block_size * a.block_size >= levels * values_a_barrier || orvo_core_seam.teams_for_any_work;
}

/// The transposed pattern comes from the handle's other block, or if it has none from the cache.
template <class T, class I>
int find_levels(const handle<I>& a, const working_pair<I>& work, uint32_t fill, transpose_cache<I>& cache) {
  // A filled slot ends the step here, so the plan of steps isn't made again either.
  level_analysis<I>*& slot = work.prepared->levels(fill);
  if (slot) return ORVO_SPARSE_OK;
  // The transpose of the block in use is the handle's other block. check_pair has made sure of the
  // plain one, so only an untransposed solve can lack it, and then the cache transposes the very
  // block in use.
  const format_block<I>* other = work.transposed ? a.plain : a.transposed;
  if (!other)
    if (const int status = fill_cache<T>(a, cache)) return status;
  const spblas::triangle side = work.side(triangle_of(fill));
  // The positions must exist by now: they separate the strict triangle, whose entries are what a
  // row waits for.
  const solve_pattern<I> pattern{*work.block, work.prepared->diagonal_positions, side};
  const int status =
      analyse_levels<I>({pattern, other ? other->start : cache.start, other ? other->index : cache.index}, slot);
  if (status != ORVO_SPARSE_OK) return status;
  // The plan outlives this call: however busy the machine is now, it gets all the runs.
  plan_steps<I>(pattern, std::min(largest_budget(), shared_levels::largest_team),
                levels_are_wide(pattern, slot->levels), work.prepared->steps(fill));
  return ORVO_SPARSE_OK;
}

/// `missing` is the status for a row without its diagonal block.
template <class T, class I>
int factor_diagonal(const working_pair<I>& work, int missing) {
  // The factors don't depend on the fill mode or the number of columns, so trsv and trsm share
  // them.
  if (work.prepared->factors) return ORVO_SPARSE_OK;
  const block_rows<T, I> a = work.template view<T>();
  auto record = new_record<diagonal_factors>();
  // Room for one full block and one run of pivots for each block row: 3 block rows of order 2 take
  // 12 values and 6 pivots.
  work_buffer<T> lu(a.rows * a.lb * a.lb);
  work_buffer<int64_t> pivots(a.rows * a.lb);
  if (!record || !lu || !pivots) return ORVO_SPARSE_ALLOCATION_FAILED;
  // Threads only ever clear the flag, so a failure in any run of rows survives until the team is
  // done.
  std::atomic<bool> complete{true};
  share_rows(library_team(), a.rows, [&](range rows) {
    if (!factor_diagonal_blocks(a, rows, {lu.data(), pivots.data()})) complete = false;
  });
  // Leaves before anything is released: the buffers are freed and the slot stays empty, so a later
  // call starts afresh.
  if (!complete) return missing;
  record[0] = {lu.release(), pivots.release()};
  work.prepared->factors = record.release();
  return ORVO_SPARSE_OK;
}

/// All that is done for the conjugate transpose
template <class T, class I>
int only_sort(const handle<I>& a) {
  if (!a.plain) return ORVO_SPARSE_INTERNAL_ERROR;
  // No kernel is installed, so solves stay on the default path, though with sorted rows.
  ensure_rows_sorted<T>(a, *a.plain);
  return ORVO_SPARSE_OK;
}

template <class I>
bool is_analysed(const hint<I>& h) {
  // Any other operation value, not just the conjugate transpose, leads the callers to only_sort.
  return h.op == ORVO_SPARSE_PLAIN || h.op == ORVO_SPARSE_TRANSPOSED;
}

template <class I>
int check_pair(const handle<I>& a, const working_pair<I>& work) {
  // Must pass before the block of the pair is read, since the steps after it use that block
  // without a test.
  if (!a.plain || !work.exists() || a.format == ORVO_SPARSE_COO) return ORVO_SPARSE_NOT_SUPPORTED;
  return a.rows == a.cols ? ORVO_SPARSE_OK : ORVO_SPARSE_INVALID_VALUE;
}

template <class T, class I>
int optimize_trsv(T, handle<I>& a, hint<I>& h, orvo_sparse_transpose_cache** cache) {
  // With a budget of one thread nothing is sorted, allocated or built.
  if (largest_budget() <= 1) return ORVO_SPARSE_NOT_SUPPORTED;
  // Required even where a transposed block or a diagonal makes the cache unnecessary.
  if (!cache || !*cache) return ORVO_SPARSE_NOT_INITIALIZED;
  const orvo_sparse_descr descr = h.descr;
  // Transposing a diagonal changes nothing, so only the conjugation is left. The kernel code takes
  // care of that on the plain block, and the conjugate transpose needs no further copy.
  const bool conjugated_diagonal = is_complex<T> && h.op == ORVO_SPARSE_CONJUGATE_TRANSPOSED &&
                                   a.format == ORVO_SPARSE_CSR && descr.type == ORVO_SPARSE_DIAGONAL;
  if (!is_analysed(h) && !conjugated_diagonal) return only_sort<T>(a);

  const working_pair<I> work = solve_pair(a, h.op);
  if (const int status = check_pair(a, work)) return status;
  if (descr.type != ORVO_SPARSE_DIAGONAL && !is_triangle(descr.fill)) return ORVO_SPARSE_ALLOCATION_FAILED;
  const bool by_levels = solves_triangle(a.format, descr.type);
  // The level analysis takes the end of a row from the start of the next one, which only three
  // arrays allow.
  if (by_levels && !(a.plain->three_arrays() && work.block->three_arrays())) return ORVO_SPARSE_NOT_SUPPORTED;

  // Comes first because it also sorts the rows, and both the levels and the factors build on its
  // result.
  if (const int status = find_diagonal<T>(a, work)) return status;
  // The cache arrives as an opaque pointer, so it must have been created for the same index width
  // as this entry.
  if (by_levels)
    if (const int status = find_levels<T>(a, work, descr.fill, *reinterpret_cast<transpose_cache<I>*>(*cache)))
      return status;
  if (has_whole_blocks(a.format, descr.type))
    if (const int status = factor_diagonal<T>(work, ORVO_SPARSE_ALLOCATION_FAILED)) return status;
  // Rows of a diagonal don't wait for each other, so neither levels nor steps exist for it.
  if (!by_levels) return install(h, solve_by_rows<T, I>);
  // plan_steps may leave its slot empty; the levels, which are there in any case, then serve the
  // solve.
  return install(h, work.prepared->steps(descr.fill) ? solve_by_steps<T, I> : solve_by_levels<T, I>);
}

template <class T, class I>
int optimize_trsm(T, handle<I>& a, hint<I>& h) {
  if (!is_analysed(h)) return only_sort<T>(a);
  // Other types succeed with nothing prepared and keep to the default path.
  if (h.descr.type != ORVO_SPARSE_BLOCK_DIAGONAL) return ORVO_SPARSE_OK;
  if (a.format != ORVO_SPARSE_BSR) return ORVO_SPARSE_NOT_SUPPORTED;
  const working_pair<I> work = solve_pair(a, h.op);
  if (const int status = check_pair(a, work)) return status;
  // The same order as in trsv without the levels: blocks on the diagonal are independent, so
  // positions and factors are all that solve_by_rows needs.
  if (const int status = find_diagonal<T>(a, work)) return status;
  if (const int status = factor_diagonal<T>(work, ORVO_SPARSE_INTERNAL_ERROR)) return status;
  return h.layout == ORVO_SPARSE_BY_ROWS ? ORVO_SPARSE_OK : install(h, solve_by_rows<T, I>);
}

}  // namespace

// The step takes the cache as an extra last argument, which the lambda adds to those from
// optimize. The format is only part of the entry's name: CSR and BSR run the same step, which
// reads the format from the handle.
#define ORVO_EXPORT_TRSV(format, w, I)                                                                    \
  extern "C" ORVO_API int orvo_sparse_optimize_##format##_trsv_##w(orvo_sparse* a, orvo_sparse_hint* h,   \
                                                                   orvo_sparse_transpose_cache** cache) { \
    return optimize<I>(a, h, [&](auto&&... arguments) { return optimize_trsv(arguments..., cache); });    \
  }
#define ORVO_EXPORT(w, I)                                                                          \
  ORVO_EXPORT_TRSV(csr, w, I)                                                                      \
  ORVO_EXPORT_TRSV(bsr, w, I)                                                                      \
  extern "C" ORVO_API int orvo_sparse_optimize_bsr_trsm_##w(orvo_sparse* a, orvo_sparse_hint* h) { \
    return optimize<I>(a, h, [](auto&&... arguments) { return optimize_trsm(arguments...); });     \
  }
ORVO_SPARSE_FOR_EACH_WIDTH(ORVO_EXPORT)

}  // namespace orvo::handles
