#include "cluster_solver/solve/context.hpp"

namespace orvo::cluster {

template <class T, class I>
work_lengths work_lengths_of(const solve_context<T, I>& context) {
  work_lengths lengths;
  for (int64_t level = 0; level < context.factor.levels; ++level) {
    const range piece = context.factor.pieces[level];
    lengths.update = std::max(lengths.update, most_rows_below(context.factor.structure, piece));
    if (context.node(level).me() > 0) lengths.message = std::max(lengths.message, context.rows_of(piece).size());
  }
  return lengths;
}

template <class T, class I>
void keep_own_rows(const solve_context<T, I>& context, pds::rhs_block<T> columns) {
  const int64_t levels = context.factor.levels;
  range own[rank_pieces::most_levels];
  for (int64_t level = 0; level < levels; ++level) own[level] = context.rows_of(context.factor.pieces[level]);
  std::ranges::sort(own, own + levels, {}, &range::last);

  int64_t gap = 0;
  const auto zero_gap_until = [&](int64_t row) {
    for (int64_t j = 0; j < columns.nrhs; ++j) std::fill(columns.column(j) + gap, columns.column(j) + row, T(0));
  };
  for (int64_t k = 0; k < levels; ++k) {
    zero_gap_until(own[k].first);
    pds::conjugate_rows(context.form, own[k], columns);
    gap = own[k].last;
  }
  zero_gap_until(columns.ldx);
}

#define INSTANTIATE(T, I)                                            \
  template work_lengths work_lengths_of(const solve_context<T, I>&); \
  template void keep_own_rows(const solve_context<T, I>&, pds::rhs_block<T>);
ORVO_PDS_FOR_EACH_TYPE(INSTANTIATE)

}  // namespace orvo::cluster
