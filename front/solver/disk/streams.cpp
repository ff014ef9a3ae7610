/*
 * Lays out the streams of a factor's file and writes the lists that the analysis already knows.
 * describe must run first: it gives each stream in use an element size and a table of starts, and
 * create then opens the file and writes by them. The store only points to these tables, some in
 * factor_file and one in the analysis, so they must neither move nor change while it is in use.
 * Starts count from 1, with one entry more than there are panels.
 */
#include "front/solver/disk/streams.hpp"

#include <numeric>

namespace orvo::solver {
namespace {

using namespace pds;

/// From a table by columns to one by panels
template <class I, class Position>
array<int64_t> by_panels(const analysis<I>& plan, const array<Position>& col_start) {
  // The last entry is the end of the last panel.
  array<int64_t> start(plan.num_supernodes + 1);
  for (int64_t s = 0; s <= plan.num_supernodes; ++s) start[s] = col_start[plan.super_first_col[s] - 1];
  return start;
}

/// Whom each panel updates, read off its rows, a few panels at a time
template <class I>
void write_targets(const analysis<I>& plan, panel_store& store) {
  const int64_t batch = store.block_bytes / int64_t{sizeof(I)};
  array<I> first_rows, row_counts;
  // The batch is tested only after a whole panel, so it can overshoot by up to one panel's
  // targets.
  first_rows.reserve(batch + plan.tallest_panel);
  row_counts.reserve(batch + plan.tallest_panel);
  int64_t unwritten = 1;
  for (int64_t s = 1; s <= plan.num_supernodes; ++s) {
    const int64_t end = plan.super_rows_start[s] - 1;
    // Starting with the panel itself skips its own rows. Each later change of panel in the row
    // list is a new target, stored with its first row and the number of rows from there to the
    // end. If panel 1 has rows 1 2 5 6 9, with 5 and 6 in panel 3 and 9 in panel 4, it stores rows
    // 5 and 9 with counts 3 and 1.
    int64_t target = s;
    for (int64_t q = plan.super_rows_start[s - 1] - 1; q < end; ++q) {
      const I row = plan.super_rows[q];
      if (plan.col_super[row - 1] == target) continue;
      target = plan.col_super[row - 1];
      first_rows.push_back(row);
      row_counts.push_back(static_cast<I>(end - q));
    }
    // The last panel writes whatever is left.
    if (std::ssize(first_rows) < batch && s < plan.num_supernodes) continue;
    write_panels(store, target_stream, {unwritten, s + 1}, first_rows.data());
    write_panels(store, target_rows_stream, {unwritten, s + 1}, row_counts.data());
    first_rows.clear();
    row_counts.clear();
    unwritten = s + 1;
  }
}

}  // namespace

template <class I>
void factor_file::describe(const analysis<I>& plan, int64_t value_bytes, const memory_plan& memory) {
  store.panels = plan.num_supernodes;
  store.block_bytes = memory.block_bytes;
  store.readers = memory.threads;
  const auto add = [&](stream_code code, int64_t element_bytes, const array<int64_t>& start) {
    store.streams[code].element_bytes = element_bytes;
    store.streams[code].start = start.data();
  };
  const bool may_be_scaled = !plan.entry_scale_row.empty();

  l_start = by_panels(plan, plan.l_col_start);
  l_entry_start = by_panels(plan, plan.entry_col_start);
  add(row_stream, sizeof(I), plan.super_rows_start);
  add(l_stream, value_bytes, l_start);
  add(l_position_stream, sizeof(int64_t), l_entry_start);
  add(l_value_index_stream, sizeof(I), l_entry_start);
  if (may_be_scaled) add(l_scale_index_stream, sizeof(I), l_entry_start);
  if (plan.unsymmetric) {
    u_start = by_panels(plan, plan.u_col_start);
    u_entry_start = by_panels(plan, plan.u_entry_col_start);
    add(u_stream, value_bytes, u_start);
    add(u_position_stream, sizeof(int64_t), u_entry_start);
    add(u_value_index_stream, sizeof(I), u_entry_start);
    if (may_be_scaled) add(u_scale_index_stream, sizeof(I), u_entry_start);
  }

  // Counts each panel's targets one place late, so that the sums become starts. For three panels
  // and update_super {1, 1, 2}, the counts {1, 2, 1, 0} become {1, 3, 4, 4}: panel 3 has none.
  target_start.assign(plan.num_supernodes + 1, 0);
  target_start[0] = 1;
  for (const I source : plan.update_super) ++target_start[source];
  std::partial_sum(target_start.begin(), target_start.end(), target_start.begin());
  add(target_stream, sizeof(I), target_start);
  add(target_rows_stream, sizeof(I), target_start);
  require(allocate_store(store), ORVO_SOLVER_NO_MEMORY);
}

template <class I>
bool factor_file::create(const analysis<I>& plan, const char* directory) {
  if (!open_store(store, directory)) return false;
  const auto write = [&](stream_code code, const auto& list, int64_t from = 0) {
    // Streams that describe left out have no element size and are skipped.
    if (store.streams[code].element_bytes > 0) write_panels(store, code, {1, store.panels + 1}, list.data() + from);
  };
  // The analysis lists U's value positions and scale rows behind those of L, so U's begin after
  // this many.
  const int64_t in_l = l_entry_start.back() - 1;
  write(row_stream, plan.super_rows);
  write(l_position_stream, plan.entry_target);
  write(u_position_stream, plan.u_entry_target);
  write(l_value_index_stream, plan.entry_value_pos);
  write(u_value_index_stream, plan.entry_value_pos, in_l);
  write(l_scale_index_stream, plan.entry_scale_row);
  write(u_scale_index_stream, plan.entry_scale_row, in_l);
  write_targets(plan, store);
  return !store.failed();
}

#define INSTANTIATE(I)                                                                  \
  template void factor_file::describe(const analysis<I>&, int64_t, const memory_plan&); \
  template bool factor_file::create(const analysis<I>&, const char*);
INSTANTIATE(int32_t)
INSTANTIATE(int64_t)

}  // namespace orvo::solver
