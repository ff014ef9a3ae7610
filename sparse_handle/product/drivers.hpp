// Threaded products on parts of the rows. All return a status.
#pragma once

#include "sparse_blas/drivers.hpp"
#include "sparse_handle/executor.hpp"

namespace orvo::handles {

/// The product with several columns takes no more parts than this, and it shares its table with the others.
inline constexpr int64_t most_mm_parts = 248;

/// The parts of a table, or without one as many equal runs of rows as the budget has threads
template <class I>
struct row_parts {
  const partition_table<I>* table;
  int64_t rows;
  spblas::call_budget budget;
  int64_t count = table ? table->parts : std::min<int64_t>(budget.threads, most_parts);

  range operator[](int64_t t) const { return table ? table->part(t) : split_even(rows, count, t); }
  /// `work` counts multiplications.
  int64_t team(double work) const { return spblas::product_team(budget, work, count); }
};

/// Calls compute(some rows) until all parts are done. A thread that kept to its part would wait for the slowest one, so
/// each part is cut into equal runs of rows, with which threads help each other.
template <class I, class Compute>
void run_parts(const row_parts<I>& parts, double work, Compute&& compute) {
  shared_pieces shared;
  run_team(parts.team(work), [&](int64_t t, int64_t team) {
    const int64_t each = spblas::product_pieces(team, work) / team;
    shared.work_off(parts.count * each, t, team, [&](int64_t piece) {
      const range part = parts[piece / each], run = split_even(part.size(), each, piece % each);
      if (!run.empty()) compute(run.moved_by(part.first));
    });
  });
}

/// The general product with one vector
template <class T, class I>
int multiply_csr_parts(const orvo_spblas_csr_arrays<T, I>& a, const partition_table<I>& table, const call<T, I>& c);

/// A BSR product in which a block row of y depends on one of A alone; `table` may be null.
template <class T, class I>
int multiply_bsr_parts(orvo_spblas_kernel_code code, const block_rows<T, I>& a, const partition_table<I>* table,
                       const call<T, I>& c);

/// A square BSR matrix times one vector, where rows add to each other's elements; `table` may be null. Without memory
/// y is untouched.
template <class T, class I>
int multiply_with_private_outputs(orvo_spblas_kernel_code code, const block_rows<T, I>& a,
                                  const partition_table<I>* table, const call<T, I>& c);

/// The plain general product of the handle's slices with one vector
template <class T, class I>
int multiply_sliced(const call<T, I>& c);

/// The matrix that a product takes the descriptor for; the two block types count as general here.
constexpr spblas::description product_description(orvo_sparse_descr descr) {
  using enum spblas::matrix_type;
  switch (descr.type) {
    case ORVO_SPARSE_SYMMETRIC: return described_as(s, descr);
    case ORVO_SPARSE_HERMITIAN: return described_as(h, descr);
    case ORVO_SPARSE_TRIANGULAR: return described_as(t, descr);
    case ORVO_SPARSE_DIAGONAL: return described_as(d, descr);
  }
  return {g};
}

}  // namespace orvo::handles
