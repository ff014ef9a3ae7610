// The conversion of compressed rows to variable blocks.
#include <algorithm>

#include "direct_solver/vbsr/vbsr.hpp"
#include "orvo/pds_analysis.h"
#include "services/budget.hpp"

namespace orvo::pds {
namespace {

// Turns a matrix in compressed rows into one in variable blocks behind a C interface. Each
// exported function passes its arguments to one template, which first builds the pattern of A +
// A^T and then hands it with the matrix to the block construction. The result travels in a single
// struct, which starts with the caller's array pointers and is copied back to the output arguments
// only after success.
template <class R, class I>
bool convert(sorted_rows<I> a, const R* values, int64_t reals_per_value, I percent, orvo_pds_vbsr<R, I>& blocks) {
  // With 10 rows this gives 10 / 3 = 3 threads, if the budget allows them; with 2 rows the
  // quotient is 0 and the clamp raises it to 1.
  constexpr int64_t least_rows_a_thread = 3;
  // An empty matrix fails before value_count is touched, so the exported function returns with all
  // its outputs unchanged.
  if (a.n < 1) return false;
  const int64_t threads = std::clamp<int64_t>(a.n / least_rows_a_thread, 1, thread_budget());
  const R threshold = static_cast<R>(percent) / 100;  // in this precision: 90 per cent is less in single than in double
  symmetric_pattern<I> full;
  // The && keeps the order: the construction reads `full`, so it runs only once the pattern is
  // complete.
  return prepare_full_pattern(a, threads, full) &&
         orvo_pds_vbsr_construct(a, values, reals_per_value, full, threshold, threads, blocks);
}

}  // namespace

// The braces follow the member order of the struct, not the parameter order. The index arrays
// share one type, so a swap would compile without a warning. On failure at most value_count is
// written, and only to report that the index type can't count the values.
#define EXPORT(copy, R, C, I)                                                                                         \
  extern "C" ORVO_API void orvo_pds_##copy##convert_to_vbsr(                                                          \
      const I* n, const R* values, const I* row_ptr, const I* col_idx, I* nblocks, R** block_values,                  \
      I** block_row_ptr, I** block_col_idx, I** block_start, I* max_block_size, I similarity_percent, I* value_count, \
      I reals_per_value) {                                                                                            \
    orvo_pds_vbsr<R, I> blocks{*block_start, *block_row_ptr, *block_col_idx, *block_values};                          \
    if (!convert<R, I>({*n, row_ptr, col_idx}, values, reals_per_value, similarity_percent, blocks)) {                \
      if (blocks.value_count == too_many_values) *value_count = too_many_values;                                      \
      return;                                                                                                         \
    }                                                                                                                 \
    *nblocks = blocks.nblocks;                                                                                        \
    *block_values = blocks.block_values;                                                                              \
    *block_row_ptr = blocks.block_row_ptr;                                                                            \
    *block_col_idx = blocks.block_col_idx;                                                                            \
    *block_start = blocks.block_start;                                                                                \
    *max_block_size = blocks.max_block_size;                                                                          \
    *value_count = blocks.value_count;                                                                                \
  }
ORVO_PDS_FOR_EACH_COPY(EXPORT)

}  // namespace orvo::pds
