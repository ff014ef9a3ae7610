// The symbolic factorization, after Ng and Peyton. The rows of a supernode are those of its children below their own
// columns, and those of its columns in the matrix. Its height is the count of its first column, and the search ends
// when that many are found: after the first column, unless the supernode stores zeros and the count includes them.
#include "cluster_solver/steps.hpp"

namespace orvo::cluster {
namespace {

/// Every column is as tall as the first one of its supernode.
template <class I>
void lay_out_factor(structure<I>& s) {
  s.xlnz[0] = s.xlindx[0] = 1;
  if (s.full_rows) s.xunz[0] = 1;
  s.max_first_colcnt = 1;
  for (I k = 0; k < s.nsuper; ++k) {
    const I first = s.xsuper[k] - 1, end = s.xsuper[k + 1] - 1, height = s.colcnt[first];
    for (I c = first; c < end; ++c) {
      s.xlnz[c + 1] = s.xlnz[c] + height;
      if (s.full_rows) s.xunz[c + 1] = s.xunz[c] + s.colcnt[end - 1] - 1;
    }
    s.xlindx[k + 1] = s.xlindx[k] + height;
    s.max_first_colcnt = std::max(s.max_first_colcnt, height);
  }
  s.lindx_size = s.xlindx[s.nsuper];
  s.l_end = s.xlnz[s.n];
  s.u_end = s.full_rows ? s.xunz[s.n] : 1;
}

template <class I>
void fill_row_lists(structure<I>& s) {
  I* const seen_in = s.counters;  // by row, from 1: the last supernode that took it
  I* const rows = s.count_buf;
  I* const link = s.index_buf;  // a supernode's latest child until it is done, then its sibling before it
  std::fill_n(seen_in, int64_t{s.n} + 1, -1);
  std::fill_n(link, s.nsuper, -1);
  const auto below_block = [&](I k) {
    return range{s.xlindx[k] - 1 + s.xsuper[k + 1] - s.xsuper[k], s.xlindx[k + 1] - 1};
  };

  for (I k = 0; k < s.nsuper; ++k) {
    const I first = s.xsuper[k];
    const int64_t height = s.xlindx[k + 1] - s.xlindx[k];
    int64_t count = 0, in_order = 0;  // the rows of the first child ascend as they come
    const auto take = [&](I row) {
      if (std::exchange(seen_in[row], k) != k) rows[count++] = row;
    };
    for (I child = link[k]; child >= 0 && count < height; child = link[child]) {
      std::for_each(s.lindx + below_block(child).first, s.lindx + below_block(child).last, take);
      if (child == link[k]) in_order = count;
    }
    for (I column = first; column < s.xsuper[k + 1] && count < height; ++column) {
      take(column);
      for (I p = s.perm_offd_ptr[column - 1]; p < s.perm_offd_ptr[column]; ++p)
        if (const I row = s.iperm[s.perm_offd_col[p]] + 1; row > column) take(row);
    }
    std::sort(rows + in_order, rows + count);
    std::merge(rows, rows + in_order, rows + in_order, rows + count, s.lindx + s.xlindx[k] - 1);

    if (below_block(k).empty()) continue;
    const I parent = s.snode[s.lindx[below_block(k).first] - 1] - 1;
    link[k] = std::exchange(link[parent], k);
  }
}

template <class I>
int32_t orvo_cpds_symfct_omp(structure<I>& s) {
  std::fill_n(s.symb_work, int64_t{s.n} + 1, 0);
  lay_out_factor(s);
  if (orvo_cpds_f_alloc_data(s, allocation::row_lists) != 0) return status_no_memory;
  fill_row_lists(s);
  s.symb_flag_a = s.symb_flag_b = 1;
  s.symb_clear = 0;
  return 0;
}

}  // namespace

#define EXPORT(infix, R, C, I) ORVO_CPDS_EXPORT_STEP(infix, symfct_omp, I)
ORVO_PDS_FOR_EACH_COPY(EXPORT)

}  // namespace orvo::cluster
