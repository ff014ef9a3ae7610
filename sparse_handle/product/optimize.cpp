// The optimize steps of products, each below the kernels that it stores.
#include "sparse_blas/csr/csr.hpp"
#include "sparse_handle/product/partition.hpp"
#include "sparse_handle/sort_rows.hpp"

namespace orvo::handles {
namespace {

// The slot belongs to the block that the operation works on and is shared by the CSR and BSR steps
// here. A table that is already there is kept, so a second hint costs nothing.
template <class I>
bool make_general_table(const working_pair<I>& work) {
  return make_table(work.prepared->general_parts, openmp_team(), work.block->rows, work.block->start);
}

// --- CSR times a vector

template <class T, class I>
int csr_mv_on_parts(const hint<I>&, const call<T, I>& c) {
  // Must choose the same pair as optimize_csr_mv, which filled this slot before it installed the
  // kernel; that is why the table is used without a test. For a transposed product the pair holds
  // the transposed block, so this is again a product by rows.
  const working_pair<I> work(*c.a, c.op);
  return multiply_csr_parts<T, I>(work.template view<T>(), *work.prepared->general_parts, c);
}

// Runs on the plain arrays with the code that the optimize step left in the hint; the code carries
// the conjugate transposition, so neither the transposed block nor the table is read.
template <class T, class I>
int csr_mv_classic(const hint<I>& h, const call<T, I>& c) {
  orvo_spblas_csr_mmout_omp<T, I>(h.code, plain_view<T>(*c.a), c.alpha, c.x(), c.beta, c.y(), 1);
  return ORVO_SPARSE_OK;
}

// The unnamed first argument only carries the value type. Nothing is installed unless the table
// exists.
template <class T, class I>
int optimize_csr_mv(T, handle<I>& a, hint<I>& h) {
  if (!a.plain) return ORVO_SPARSE_INTERNAL_ERROR;
  const working_pair<I> work(a, h.op);
  // The table takes start[i] for the number of entries before row i. That holds with three arrays,
  // where each row begins at the end of the former one.
  if (!work.exists() || !a.plain->three_arrays() || !work.block->three_arrays() || h.descr.type != ORVO_SPARSE_GENERAL)
    return ORVO_SPARSE_NOT_SUPPORTED;
  if (!make_general_table(work)) return ORVO_SPARSE_ALLOCATION_FAILED;
  if (h.op != ORVO_SPARSE_CONJUGATE_TRANSPOSED) return install(h, csr_mv_on_parts<T, I>);
  // The kernel receives nothing but the hint and the call, so the code has to be in the hint.
  h.code = spblas::decode<T>(spblas::transposition::c, {spblas::matrix_type::g}).code;
  return install(h, csr_mv_classic<T, I>);
}

// --- BSR times a vector, and times a dense matrix

template <class I>
partition_table<I>*& bsr_table(const working_pair<I>& work, orvo_sparse_descr descr) {
  // Returns the slot itself, which optimize_bsr_mv fills and bsr_on_parts reads, so both agree on
  // the choice. A transposed block holds the lower triangle of A as its upper one, hence the turn
  // through side(): fill lower then leads to upper_parts.
  prepared_data<I>& slots = *work.prepared;
  if (descr.type == ORVO_SPARSE_GENERAL) return slots.general_parts;
  if (descr.type == ORVO_SPARSE_SYMMETRIC) return slots.symmetric_parts;
  return work.side(triangle_of(descr.fill)) == spblas::triangle::l ? slots.lower_parts : slots.upper_parts;
}

// Serves the hints of mv and mm alike. The operation is already in the chosen block, so the code
// is decoded without transposition and only the triangle has to be turned to match.
template <class T, class I>
int bsr_on_parts(const hint<I>&, const call<T, I>& c) {
  const working_pair<I> work(*c.a, c.op);
  block_rows<T, I> a = work.template view<T>();
  a.whole_diagonal_blocks = is_block_type(c.descr.type);
  const bool symmetric = c.descr.type == ORVO_SPARSE_SYMMETRIC;
  if ((symmetric || a.whole_diagonal_blocks) && a.rows != a.cols) return ORVO_SPARSE_INVALID_VALUE;

  spblas::description kind = a.whole_diagonal_blocks ? whole_blocks(c.descr) : product_description(c.descr);
  kind.tri = work.side(kind.tri);
  const orvo_spblas_kernel_code code = spblas::decode<T>(spblas::transposition::n, kind).code;
  const partition_table<I>* table = bsr_table(work, c.descr);
  // In a symmetric product one stored block adds to two block rows of y, which needs private
  // copies; the other types write to their own block row alone.
  return symmetric ? multiply_with_private_outputs(code, a, table, c) : multiply_bsr_parts(code, a, table, c);
}

template <class T, class I>
int optimize_bsr_mv(T, handle<I>& a, hint<I>& h) {
  // Success without an installed kernel: the rows are sorted, and the product stays on the default
  // path.
  if (h.op == ORVO_SPARSE_CONJUGATE_TRANSPOSED) {
    if (!a.plain) return ORVO_SPARSE_NOT_SUPPORTED;
    ensure_rows_sorted<T>(a, *a.plain);
    return ORVO_SPARSE_OK;
  }
  const working_pair<I> work(a, h.op);
  if (!work.exists() || !work.block->three_arrays()) return ORVO_SPARSE_NOT_SUPPORTED;
  if (!work.block->start) return ORVO_SPARSE_INTERNAL_ERROR;
  const block_rows<T, I> rows = work.template view<T>();
  const bool stored_diagonal = h.descr.diag == ORVO_SPARSE_NON_UNIT;
  partition_table<I>*& slot = bsr_table(work, h.descr);

  bool made;
  switch (h.descr.type) {
    case ORVO_SPARSE_GENERAL: made = make_general_table(work); break;
    case ORVO_SPARSE_SYMMETRIC:
      if (!stored_diagonal) return ORVO_SPARSE_NOT_SUPPORTED;
      // The weights count whole rows. With a budget of 64, a matrix of 1,000,000 rows and
      // 25,000,000 blocks gets 64 parts, as 25 blocks a row exceed 20; one of 500,000 rows gets
      // 16. make_table caps either at most_mm_parts.
      made = make_table(slot, symmetric_part_count(largest_budget(), rows.rows, rows.entries()), rows.rows, rows.pntrb);
      break;
    case ORVO_SPARSE_TRIANGULAR:
    case ORVO_SPARSE_BLOCK_TRIANGULAR:
      // Only entries in the triangle and on the diagonal are work here, so counting whole rows
      // could give very uneven parts.
      made = make_triangle_table(slot, rows, work.side(triangle_of(h.descr.fill)));
      break;
    default: return ORVO_SPARSE_NOT_SUPPORTED;
  }
  if (!made) return ORVO_SPARSE_ALLOCATION_FAILED;
  // A unit triangle keeps its table in the slot but gets no kernel.
  if (h.descr.type == ORVO_SPARSE_TRIANGULAR && !stored_diagonal) return ORVO_SPARSE_OK;
  return install(h, bsr_on_parts<T, I>);
}

template <class T, class I>
int optimize_bsr_mm(T, handle<I>& a, hint<I>& h) {
  // Uses the same slot as the general mv step, so whichever runs first builds the table for both.
  if (h.op != ORVO_SPARSE_PLAIN || h.descr.type != ORVO_SPARSE_GENERAL) return ORVO_SPARSE_NOT_SUPPORTED;
  const working_pair<I> work(a, h.op);
  if (!work.exists() || !work.block->three_arrays()) return ORVO_SPARSE_NOT_SUPPORTED;
  return make_general_table(work) ? install(h, bsr_on_parts<T, I>) : ORVO_SPARSE_ALLOCATION_FAILED;
}

// --- CSR times a dense matrix

template <class T, class I>
int csr_mm_classic(const hint<I>& h, const call<T, I>& c) {
  // The hint keeps both kernels under one neutral function type. They must be cast back to exactly
  // the type they were found with, since a call through another one is undefined. The layout is
  // chosen for each call.
  const auto product = reinterpret_cast<spblas::csr_mm_kernel<T, I>*>(
      c.layout == ORVO_SPARSE_BY_ROWS ? h.classic_by_rows : h.classic_by_columns);
  const block_rows<T, I> a = plain_view<T>(*c.a);
  product(&c.a->rows, &c.n, &c.a->cols, &c.alpha, a.val, a.indx, a.pntrb, a.pntre, c.x_data, &c.ldx, c.y_data, &c.ldy,
          &c.beta);
  return ORVO_SPARSE_OK;
}

/// A hint that no classic product serves as it stands is left to the default path.
template <class T, class I>
int optimize_csr_mm(T, handle<I>& a, hint<I>& h) {
  const uint32_t type = h.descr.type;
  // Success with nothing installed. The range test relies on the numeric order of the type
  // constants.
  if (!a.plain || !is_operation(h.op) || type < ORVO_SPARSE_GENERAL || type > ORVO_SPARSE_DIAGONAL)
    return ORVO_SPARSE_OK;
  if (type != ORVO_SPARSE_GENERAL && a.rows != a.cols) return ORVO_SPARSE_OK;
  // The operation goes into the code, so the kernel reads the plain block and no transposed one is
  // needed.
  const orvo_spblas_kernel_code code = spblas::decode<T>(transposition_of(h.op), product_description(h.descr)).code;
  const auto find = [&](spblas::layout lay) {
    return reinterpret_cast<any_function*>(spblas::find_csr_mm_kernel<T, I>(code, a.base == 0 ? 0 : 1, lay));
  };
  h.classic_by_rows = find(spblas::layout::rows);
  h.classic_by_columns = find(spblas::layout::columns);
  // Both layouts must have a kernel, because csr_mm_classic calls the chosen one without testing
  // it for null.
  return h.classic_by_rows && h.classic_by_columns ? install(h, csr_mm_classic<T, I>) : ORVO_SPARSE_OK;
}

}  // namespace

// The step deduces its value type from the first argument that optimize passes, so one entry for
// each index width covers the value types.
#define ORVO_EXPORT_STEP(step, w, I)                                                               \
  extern "C" ORVO_API int orvo_sparse_optimize_##step##_##w(orvo_sparse* a, orvo_sparse_hint* h) { \
    return optimize<I>(a, h, [](auto&&... arguments) { return optimize_##step(arguments...); });   \
  }
#define ORVO_EXPORT(w, I)        \
  ORVO_EXPORT_STEP(csr_mv, w, I) \
  ORVO_EXPORT_STEP(bsr_mv, w, I) \
  ORVO_EXPORT_STEP(csr_mm, w, I) \
  ORVO_EXPORT_STEP(bsr_mm, w, I)
ORVO_SPARSE_FOR_EACH_WIDTH(ORVO_EXPORT)

}  // namespace orvo::handles
