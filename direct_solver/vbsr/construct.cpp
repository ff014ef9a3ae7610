// Finds the variable blocks of a matrix and fills them, in three passes of a team: which rows begin a block, how many
// blocks and values each block row has, and the blocks themselves.
#include <algorithm>
#include <limits>
#include <numeric>

#include "direct_solver/vbsr/vbsr.hpp"
#include "orvo/pds_copies.h"

namespace orvo::pds {
namespace {

/// An array of the result: the caller's, or else a new one that is released unless it is handed over
template <class T>
class result_array {
 public:
  result_array(T* given, int64_t count) : data_(given) {
    if (given) return;
    own_ = work_buffer<T>(count);
    data_ = own_.data();
  }
  explicit operator bool() const { return data_ != nullptr; }
  T* data() const { return data_; }
  T& operator[](int64_t i) const { return data_[i]; }
  T* hand_over() {
    own_.release();
    return data_;
  }

 private:
  work_buffer<T> own_;
  T* data_;
};

/// Whether row i joins the row above it. All three differences are measured by that row's length.
template <class I>
bool joins(const symmetric_pattern<I>& full, int64_t i, double allowed) {
  const I* const above = full.columns.data() + full.start[i - 1];
  const I* const row = full.columns.data() + full.start[i];
  const I* const end = full.columns.data() + full.start[i + 1];
  const auto p = static_cast<double>(row - above), q = static_cast<double>(end - row);
  if (p == 0 || q == 0 || allowed < std::abs(p - q) / p) return false;
  return allowed >= (p - static_cast<double>(shared_columns(above, row, row, end))) / p;
}

/// The matrix with its cuts
template <class I>
struct cut_matrix {
  sorted_rows<I> a;
  const I* block_start;
  const I* block_of;  // each row and column, from 0

  range rows_of(int64_t b) const { return {block_start[b] - 1, block_start[b + 1] - 1}; }

  /// Calls visit(c) once for each block column that block row b touches; seen_in[c] must not be b before.
  template <class Visit>
  void for_each_block(int64_t b, int64_t* seen_in, Visit&& visit) const {
    for (const I* column = a.begin(rows_of(b).first); column < a.begin(rows_of(b).last); ++column) {
      const I c = block_of[*column - 1];
      if (std::exchange(seen_in[c], b) != b) visit(c);
    }
  }
};

/// Lists the block columns of block row b and copies its entries. offset_of is scratch, one for each block column.
template <class R, class I>
void fill_block_row(const cut_matrix<I>& m, int64_t b, const R* values, int64_t reals, int64_t* seen_in,
                    int64_t* offset_of, I* columns, R* out) {
  const range rows = m.rows_of(b);
  I* end = columns;
  m.for_each_block(b, seen_in, [&](I c) { *end++ = c + 1; });
  std::sort(columns, end);
  int64_t size = 0;
  for (const I* c = columns; c < end; ++c) {
    offset_of[*c - 1] = size;
    size += rows.size() * m.rows_of(*c - 1).size();
  }

  std::fill_n(out, size * reals, R{0});
  for (int64_t i = rows.first; i < rows.last; ++i) {
    for (int64_t p = m.a.row_ptr[i] - 1; p < m.a.row_ptr[i + 1] - 1; ++p) {
      const int64_t j = m.a.col_idx[p] - 1, c = m.block_of[j];
      const int64_t place = offset_of[c] + (j - m.rows_of(c).first) * rows.size() + (i - rows.first);
      for (int64_t part = 0; part < reals; ++part) out[place * reals + part] = values[p * reals + part];
    }
  }
}

}  // namespace

template <class R, class I>
bool orvo_pds_vbsr_construct(sorted_rows<I> a, const R* values, int64_t reals_per_value,
                             const symmetric_pattern<I>& full, R threshold, int64_t threads,
                             orvo_pds_vbsr<R, I>& blocks) {
  const int64_t n = a.n;
  work_buffer<I> block_of(n);
  if (!block_of) return false;
  const R allowed = 1 - threshold;
  shared_loop(n, threads, [&](int64_t i) { block_of[i] = i == 0 || joins(full, i, allowed) ? 0 : 1; });
  std::partial_sum(block_of.data(), block_of.data() + n, block_of.data());

  const int64_t count = block_of[n - 1] + 1;
  result_array<I> block_start(blocks.block_start, count + 1), row_ptr(blocks.block_row_ptr, count + 1);
  work_buffer<int64_t> value_start(count + 1), scratch(2 * count * threads);
  if (!block_start || !row_ptr || !value_start || !scratch) return false;
  block_start[0] = 1;
  for (int64_t i = 0; i < n; ++i) block_start[block_of[i] + 1] = static_cast<I>(i + 2);
  const cut_matrix<I> m{a, block_start.data(), block_of.data()};

  // The caller's arrays may be those of an earlier call: until nothing can fail, they only get what they hold already.
  work_buffer<I> block_count(count);
  if (!block_count) return false;
  const auto for_each_block_row = [&](auto&& visit) {
    run_team(threads, [&](int64_t t, int64_t team) {
      int64_t* const seen_in = &scratch[2 * count * t];
      std::fill_n(seen_in, count, -1);
      const range mine = split_even(count, team, t);
      for (int64_t b = mine.first; b < mine.last; ++b) visit(b, seen_in);
    });
  };
  for_each_block_row([&](int64_t b, int64_t* seen_in) {
    block_count[b] = 0;
    value_start[b + 1] = 0;
    m.for_each_block(b, seen_in, [&](I c) {
      ++block_count[b];
      value_start[b + 1] += m.rows_of(b).size() * m.rows_of(c).size();
    });
  });
  int64_t largest = 1;
  row_ptr[0] = 1;
  value_start[0] = 0;
  for (int64_t b = 0; b < count; ++b) {
    row_ptr[b + 1] = row_ptr[b] + block_count[b];
    value_start[b + 1] += value_start[b];
    largest = std::max(largest, m.rows_of(b).size());
  }
  if (value_start[count] > std::numeric_limits<I>::max()) {
    blocks.value_count = too_many_values;
    return false;
  }

  const int64_t reals = reals_per_value == 1 ? 1 : 2;
  result_array<I> columns(blocks.block_col_idx, row_ptr[count] - 1);
  result_array<R> out(blocks.block_values, value_start[count] * reals);
  if (!columns || !out) return false;
  for_each_block_row([&](int64_t b, int64_t* seen_in) {
    fill_block_row(m, b, values, reals, seen_in, seen_in + count, columns.data() + row_ptr[b] - 1,
                   out.data() + value_start[b] * reals);
  });

  blocks = {block_start.hand_over(),
            row_ptr.hand_over(),
            columns.hand_over(),
            out.hand_over(),
            static_cast<I>(count),
            static_cast<I>(largest),
            static_cast<I>(value_start[count])};
  return true;
}

#define INSTANTIATE(copy, R, C, I)                                                                                  \
  template bool orvo_pds_vbsr_construct(sorted_rows<I>, const R*, int64_t, const symmetric_pattern<I>&, R, int64_t, \
                                        orvo_pds_vbsr<R, I>&);
ORVO_PDS_FOR_EACH_COPY(INSTANTIATE)

}  // namespace orvo::pds
