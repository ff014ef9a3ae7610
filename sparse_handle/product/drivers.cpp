/*
 * Multiplies a CSR, BSR or sliced matrix by a dense operand, with the rows or slices cut into
 * parts that a team shares. Each driver estimates the time of the product, makes a call budget
 * from it and hands that to row_parts along with the partition. Where a part writes only to its
 * own rows, the kernel works on the caller's y directly. Otherwise each part gets a private
 * stretch of output, and the stretches are added to y after a barrier. The CSR and BSR drivers
 * check the number of parts first, so that a refusal leaves y as it was.
 */
#include "sparse_handle/product/drivers.hpp"

#include "core/sparse_handle/slices.hpp"
#include "core/spblas/bsr.hpp"
#include "core/spblas/csr/csr.hpp"

namespace orvo::handles {
namespace {

// Blocks 2 to 5 with lb = 3 are elements 6 to 15; the end is exclusive in both.
template <class T, class I>
range elements(const block_rows<T, I>& a, range blocks) {
  return {blocks.first * a.lb, blocks.last * a.lb};
}

}  // namespace

// For the general, untransposed product with one column, whatever c.n says.
template <class T, class I>
int multiply_csr_parts(const orvo_spblas_csr_arrays<T, I>& a, const partition_table<I>& table, const call<T, I>& c) {
  if (table.parts > most_parts) return ORVO_SPARSE_EXECUTION_FAILED;
  constexpr orvo_spblas_kernel_code general{spblas::operation::n, spblas::matrix_type::g};
  const int64_t entries = spblas::entries_or_rows(a);
  const auto budget = spblas::call_budget::now(spblas::csr_product_time(general, entries, 1));
  run_parts(row_parts<I>{&table, a.rows, budget}, entries,
            [&](range rows) { orvo_spblas_csr_mmout_par(general, a, rows, c.alpha, c.x(), c.beta, c.y(), 1); });
  return ORVO_SPARSE_OK;
}

template <class T, class I>
int multiply_bsr_parts(orvo_spblas_kernel_code code, const block_rows<T, I>& a, const partition_table<I>* table,
                       const call<T, I>& c) {
  const double work = spblas::elements_or_rows(a) * c.n;
  const row_parts<I> parts{table, a.rows, spblas::call_budget::now(spblas::bsr_product_time(code, a, c.n))};
  // A single vector may have more parts than a product with several columns, which has a limit of
  // its own.
  if (parts.count > (c.layout == ORVO_SPARSE_VECTOR ? most_parts : most_mm_parts)) return ORVO_SPARSE_EXECUTION_FAILED;
  run_parts(parts, work,
            [&](range rows) { orvo_spblas_bsr_mmout_par(code, a, rows, c.alpha, c.x(), c.beta, c.y(), c.n); });
  return ORVO_SPARSE_OK;
}

// For products in which a part also writes to rows of y that belong to others. In a first phase
// the threads fill the copies, in a second each thread adds all copies to its own stretch of y.
// Handles one column.
template <class T, class I>
int multiply_with_private_outputs(orvo_spblas_kernel_code code, const block_rows<T, I>& a,
                                  const partition_table<I>* table, const call<T, I>& c) {
  const double work = spblas::elements_or_rows(a);
  const auto budget =
      spblas::call_budget::now(spblas::bsr_product_time(code, a, 1), spblas::shared_row_regions(code, 1));
  const row_parts<I> parts{table, a.rows, budget};
  if (parts.count > most_parts) return ORVO_SPARSE_EXECUTION_FAILED;

  // Each part adds to a copy of just the stretch of y that it touches.
  struct output {
    // The view is shifted so that the kernel can use the row numbers of the whole y: if touched is
    // 100 to 140, row 100 is the first element of memory.
    range touched;
    work_buffer<T> memory;
    dense<T> as_y() const { return spblas::dense_vector(memory.data()).from_row(-touched.first); }
  };
  // A fixed array with a slot for each part, which is why the number of parts has to be checked
  // above.
  output outputs[most_parts];
  std::atomic<bool> failed{false};

  run_team(parts.team(work), [&](int64_t t, int64_t team) {
    const range mine = split_even(parts.count, team, t);
    for (int64_t part = mine.first; part < mine.last; ++part) {
      output& out = outputs[part];
      // Covers the rows of the part and the columns of its entries, since the kernel may write to
      // either.
      out.touched = elements(a, hull(parts[part], spblas::column_window(a, parts[part])));
      out.memory = work_buffer<T>(out.touched.size());
      if (!out.memory) {
        failed = true;
        // Leaves the loop but not the function: the other threads wait at the barrier for this one
        // too.
        break;
      }
      // The copy starts from zero; the old content of y comes in once, when y itself is scaled
      // below.
      spblas::scale(T(0), out.as_y(), out.touched, 1);
      orvo_spblas_bsr_mmout_par(code, a, parts[part], c.alpha, c.x(), c.beta, out.as_y(), 1);
    }
    // A thread adds copies that others have filled, so all of them must be complete. The flag is
    // read only after this point, so every thread sees the same answer and a failure leaves y
    // untouched.
    team_barrier(team);
    if (failed) return;

    // y = beta y + the copies, in the order of the parts
    const range stretch = split_even(a.rows * a.lb, team, t);
    // The stretches do not overlap, so no two threads write to the same element of y. Scaling
    // comes before adding, and each thread adds the copies in the order of the parts, so the sums
    // do not depend on which thread finishes first.
    spblas::scale(c.beta, c.y(), stretch, 1);
    for (int64_t part = 0; part < parts.count; ++part)
      spblas::add<T>(outputs[part].as_y(), c.y(), overlap(stretch, outputs[part].touched), 1);
  });
  return failed ? ORVO_SPARSE_ALLOCATION_FAILED : ORVO_SPARSE_OK;
}

// The parts are ranges of slices here, not of rows. The last element of start gives the work:
// 1,000,000 multiplications count as 500 microseconds.
template <class T, class I>
int multiply_sliced(const call<T, I>& c) {
  const sliced_matrix<I>& a = *c.a->sliced;
  const int64_t work = a.start[a.slices];
  constexpr double multiplications_a_microsecond = 2000;  // on one thread
  const auto budget = spblas::call_budget::now(work / multiplications_a_microsecond);
  run_parts(row_parts<I>{c.a->slice_parts, a.slices, budget}, work,
            [&](range slices) { multiply_slices(a, c.a->rows, slices, c.alpha, c.x_data, c.beta, c.y_data); });
  return ORVO_SPARSE_OK;
}

// The templates are defined in this source, so each pair of types that other sources use has to be
// instantiated here.
#define ORVO_INSTANTIATE(T, I)                                                                                        \
  template int multiply_csr_parts(const orvo_spblas_csr_arrays<T, I>&, const partition_table<I>&, const call<T, I>&); \
  template int multiply_bsr_parts(orvo_spblas_kernel_code, const block_rows<T, I>&, const partition_table<I>*,        \
                                  const call<T, I>&);                                                                 \
  template int multiply_with_private_outputs(orvo_spblas_kernel_code, const block_rows<T, I>&,                        \
                                             const partition_table<I>*, const call<T, I>&);                           \
  template int multiply_sliced(const call<T, I>&);
ORVO_SPBLAS_FOR_EACH_MATRIX(ORVO_INSTANTIATE)

}  // namespace orvo::handles
