// How many threads a sparse product or solve deserves, and how rows are divided by their work: pure functions.
#pragma once

#include "core/spblas/kernel_code.hpp"
#include "core/spblas/views.hpp"
#include "orvo/serv.h"
#include "services/budget.hpp"
#include "services/split.hpp"

namespace orvo::spblas {

/// What the caller allows: a dynamic budget may be lowered to what the work deserves, a fixed one is taken as it is.
struct call_budget {
  int64_t threads;
  bool dynamic;
  int64_t cores = 1;  // of one processor

  /// For a call that takes one thread so long, and costs a team so many regions
  static call_budget now(double microseconds, int regions = 1) {
    const int64_t threads = thread_budget(0, microseconds, regions);
    if (threads == 1) return {1, true};
    return {threads, orvo_serv_get_dynamic() != 0, orvo_serv_get_ncorespercpu()};
  }
};

/// The entries of a matrix, or its rows if there are more: a product takes at least as long for an empty row as for an
/// entry.
template <class T, class I>
int64_t entries_or_rows(const orvo_spblas_csr_arrays<T, I>& a) {
  return std::max(a.entries(), a.rows);
}
/// The same in elements
template <class T, class I>
double elements_or_rows(const orvo_spblas_bsr_arrays<T, I>& a) {
  const auto blocks = static_cast<double>(a.entries()), order = static_cast<double>(a.lb);
  return order * std::max(order * blocks, static_cast<double>(a.rows));
}

/// How long one thread takes for a product, in microseconds: measured. `entries` are those of the matrix.
constexpr double product_time(double entries, int64_t n, double an_entry, double a_multiplication) {
  return 1e-3 * entries * (an_entry + a_multiplication * static_cast<double>(n));
}
/// Whether an entry of a triangle counts is a branch that the processor can't foresee.
constexpr double csr_product_time(orvo_spblas_kernel_code code, double entries, int64_t n) {
  return product_time(entries, n, code.type == matrix_type::t ? 1.2 : 0.3, 0.3);
}
/// So many columns repay that a matrix of blocks is written out as a general one, unless it is read by rows anyway.
inline constexpr int64_t bsr_columns_worth_a_copy = 4;
/// Except in general products by rows, few columns are multiplied block by block, where a small block costs more than
/// its elements.
template <class T, class I>
double bsr_product_time(orvo_spblas_kernel_code code, const orvo_spblas_bsr_arrays<T, I>& a, int64_t n) {
  const double blocks = static_cast<double>(a.entries()), elements = elements_or_rows(a);
  if (code.type == matrix_type::g && row_local(code)) return product_time(elements, n, 0.17, 0.1);
  if (n < bsr_columns_worth_a_copy) return product_time(blocks, n, 0, 6) + product_time(elements, n, 0, 0.25);
  return product_time(elements, n, 0.5, 0.35);
}
/// Regions that a product costs whose threads add into each other's elements. Several columns are divided first, each
/// of which finds anew what counts of a triangle.
constexpr int shared_row_regions(orvo_spblas_kernel_code code, int64_t n) {
  if (n == 1) return 3;
  return code.type == matrix_type::t ? 13 : 2;
}

/// Products whose threads may add into the same elements, and so need outputs of their own
struct private_output_rule {
  int64_t per_thread;  // rows, block rows or entries
  int64_t most;        // threads
  int64_t chunk;       // rows, block rows or entries that are added at a time
};
inline constexpr private_output_rule csr_private_outputs{100, 8, 256}, coo_private_outputs{500, 16, 2048};

constexpr int64_t private_output_team(call_budget budget, int64_t things, private_output_rule rule) {
  const int64_t deserved = budget.dynamic ? std::min(things / rule.per_thread, rule.most) : things;
  return std::max<int64_t>(1, std::min(budget.threads, deserved));
}

/// Products whose threads never meet: `work` counts multiplications. Up to one processor's cores a thread needs little
/// to do. Threads on another processor, whose memory is further away, come in only when each has much more.
constexpr int64_t product_team(call_budget budget, double work, int64_t parts) {
  constexpr double little = 400, much = 5000, second_processor_from = 2 * much;  // multiplications a thread
  const double cores = static_cast<double>(budget.cores);
  double deserved = budget.threads;
  if (budget.dynamic) {
    if (work < little * cores)
      deserved = work / little;
    else
      deserved = work < second_processor_from * cores ? cores : work / much;
  }
  return std::max<int64_t>(1, std::min({budget.threads, parts, static_cast<int64_t>(std::min(deserved, 1e9))}));
}

inline constexpr int64_t most_pieces_each = 24;

/// In how many pieces a team shares that work. Equal work doesn't take equal time: rows differ in how far they reach
/// into B, and cores in speed.
constexpr int64_t product_pieces(int64_t team, double work) {
  return team == 1 ? 1
                   : team * static_cast<int64_t>(std::clamp(work / (32768.0 * team), 1.0, double{most_pieces_each}));
}

/// Solves with n right-hand sides, divided by columns: each thread reads the whole matrix, which only many columns
/// repay.
inline constexpr int64_t solve_columns_a_thread = 500;
constexpr int64_t solve_team(call_budget budget, int64_t n) {
  return n > solve_columns_a_thread * budget.threads ? budget.threads : 1;
}

/// The row at which part t of `parts` begins when every part gets about the same work. work(i) is the work before row
/// i, never decreasing: with work(i) = pntrb[i] - pntrb[0] + i a row costs as much as an entry. Parts may be empty.
template <class Work>
int64_t boundary(int64_t t, int64_t parts, int64_t rows, Work&& work) {
  if (t <= 0 || rows < 1) return 0;
  if (t >= parts) return rows;
  const int64_t before = work(0);
  const int64_t target = before + split_even(work(rows) - before, parts, t).first;
  // 0 <= low < high <= rows, work(low) <= target < work(high)
  int64_t low = 0, high = rows;
  while (high - low > 1) {
    const int64_t middle = low + (high - low) / 2;
    if (work(middle) <= target)
      low = middle;
    else
      high = middle;
  }
  // the row that holds the target goes to the side where most of it lies
  return target - work(low) <= work(high) - target ? low : high;
}

/// Where the rows of part t begin: by work when one array holds all row pointers, else by number
template <class T, class I>
int64_t balanced_border(const orvo_spblas_csr_arrays<T, I>& a, int64_t parts, int64_t t) {
  if (!a.three_arrays()) return split_even(a.rows, parts, t).first;
  return boundary(t, parts, a.rows, [&](int64_t i) { return int64_t{a.pntrb[i]} + i; });
}
template <class T, class I>
range balanced_rows(const orvo_spblas_csr_arrays<T, I>& a, int64_t parts, int64_t t) {
  return {balanced_border(a, parts, t), balanced_border(a, parts, t + 1)};
}

/// How long one thread takes for the sparse product A B, or A^T B, in microseconds, going by a sample of the rows of A
template <class T, class I>
double sparse_product_time(const orvo_spblas_csr_arrays<T, I>& a, const orvo_spblas_csr_arrays<T, I>& b,
                           bool transposed = false) {
  constexpr double a_multiplication = 1.9e-3;
  constexpr int64_t samples = 32;
  double multiplications = 0;
  for (int64_t k = 0; a.rows > 0 && k < samples; ++k) {
    const int64_t i = a.rows * k / samples;
    const range row = a.row(i);
    if (row.empty()) continue;
    const int64_t met = transposed ? i : a.column(row.first + row.size() / 2);
    multiplications += static_cast<double>(row.size()) * static_cast<double>(b.row(met).size());
  }
  return a_multiplication * multiplications * static_cast<double>(a.rows) / samples;
}

/// Whether these rows, one of `pieces` from balanced_rows, hold a row that outweighs several pieces
template <class T, class I>
bool heavy_piece(const orvo_spblas_csr_arrays<T, I>& a, range rows, int64_t pieces) {
  return a.three_arrays() && !rows.empty() &&
         a.end(rows.last - 1) - a.begin(rows.first) > 2 * ((a.entries() + a.rows) / pieces);
}

}  // namespace orvo::spblas
