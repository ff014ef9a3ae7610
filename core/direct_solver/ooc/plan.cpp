#include "core/direct_solver/ooc/plan.hpp"

#include <bit>
#include <cmath>

#include "core/direct_solver/ooc/seam.hpp"
#include "core/direct_solver/ooc/store.hpp"

namespace orvo::pds {
namespace {

constexpr int64_t word = sizeof(int64_t);

int64_t sides(const ooc_sizes& z) { return z.has_u ? 2 : 1; }
int64_t streams(const ooc_sizes& z) { return 3 + 4 * sides(z); }

int64_t block_bytes_within(int64_t budget) { return std::clamp<int64_t>(budget / 512, 256, 64 << 10); }

/// All that depends neither on the team nor on the buffers
int64_t fixed_bytes(const ooc_sizes& z, int64_t block_bytes) {
  const int64_t store = sizeof(panel_store) + 2 * streams(z) * block_bytes + sides(z) * z.panels;
  const int64_t stream_tables = (1 + 2 * sides(z)) * word * (z.panels + 1);
  const int64_t columns = z.n * (sides(z) * z.index_bytes + z.values_per_column * z.value_bytes);
  const int64_t update_lists = 2 * z.updates * z.index_bytes + 2 * word * (z.panels + 1);
  const int64_t marks = static_cast<int64_t>(sizeof(bool) + sizeof(uint32_t)) * (z.panels + 1);  // assembled, visited
  const int64_t forward_step = z.tallest * z.value_bytes + z.widest * z.index_bytes;
  return store + stream_tables + columns + update_lists + marks + forward_step;
}

int64_t thread_bytes(const ooc_sizes& z) {
  const int64_t maps = word * (z.n + z.tallest);
  const int64_t targets = 2 * z.tallest * z.index_bytes;
  const int64_t entries = sides(z) * z.most_matrix_entries * (word + 2 * z.index_bytes);
  const int64_t block_numbers = 2 * streams(z) * word;
  return maps + targets + entries + block_numbers + z.work_values() * z.value_bytes;
}

int64_t buffer_bytes(const ooc_sizes& z, const memory_plan& plan) {
  return plan.row_capacity * z.index_bytes + sides(z) * plan.value_capacity * z.value_bytes;
}

/// A sixteenth goes to the row lists. Branches leave an eighth of each buffer to the window, and room for any panel.
void divide_among_buffers(const ooc_sizes& z, int64_t bytes, memory_plan& plan) {
  plan.row_capacity = std::max(bytes / 16 / z.index_bytes, 4 * z.tallest);
  plan.value_capacity = (bytes - plan.row_capacity * z.index_bytes) / (sides(z) * z.value_bytes);
  plan.branch_rows = plan.row_capacity - std::max(plan.row_capacity / 8, z.tallest);
  plan.branch_values = plan.value_capacity - std::max(plan.value_capacity / 8, z.largest);
}

/// The schedule's tables, should the buffers shrink to half of this. With a branch for each run of panels that fits,
/// every one but the last fills half of a buffer.
int64_t schedule_bytes(const ooc_sizes& z, const memory_plan& plan) {
  const int64_t runs = 4 * z.l_entries / plan.value_capacity + 4 * z.row_entries / plan.row_capacity + 2;
  const uint64_t positions = std::bit_ceil(static_cast<uint64_t>(std::min(runs, z.panels)));
  const int64_t levels = std::bit_width(positions);
  return (2 * levels + 12) * static_cast<int64_t>(positions) * z.index_bytes;
}

/// With fewer than two of the largest panels a thread in the buffers, the team would mostly wait.
std::optional<memory_plan> plan_team(const ooc_sizes& z, int64_t budget, int64_t threads, bool forced) {
  memory_plan plan = {forced ? whole_team_scheme : team_scheme, threads, block_bytes_within(budget)};
  plan.bytes = fixed_bytes(z, plan.block_bytes) + threads * thread_bytes(z);
  const int64_t least_values = z.largest * (forced ? 4 : std::max<int64_t>(4, 2 * threads));
  const int64_t rest = budget - plan.bytes;
  divide_among_buffers(z, rest, plan);
  if (plan.value_capacity < least_values) return std::nullopt;

  const int64_t schedule = schedule_bytes(z, plan);
  const int64_t before = plan.value_capacity;
  divide_among_buffers(z, rest - schedule, plan);
  if (plan.value_capacity < std::max(least_values, before / 2) || schedule > rest / 2) return std::nullopt;
  // Slab and window never hold the same panel.
  plan.row_capacity = std::min(plan.row_capacity, z.row_entries);
  plan.value_capacity = std::min(plan.value_capacity, z.l_entries);
  plan.schedule_bytes = schedule;
  plan.bytes += schedule + buffer_bytes(z, plan);
  return plan;
}

std::optional<memory_plan> plan_one_thread(const ooc_sizes& z, int64_t budget) {
  memory_plan plan = {one_thread_scheme, 1, block_bytes_within(budget), 2 * z.tallest, 2 * z.largest};
  plan.bytes = fixed_bytes(z, plan.block_bytes) + thread_bytes(z) + buffer_bytes(z, plan);
  if (plan.bytes > budget) return std::nullopt;
  return plan;
}

/// Bounds for the sizes after an analysis with a larger budget
ooc_sizes cut_for(ooc_sizes z, int64_t budget) {
  constexpr int64_t widest_cut = 128, narrowest_cut = 8;
  z.largest = std::max(z.largest, std::min(panel_values_within(budget, z.value_bytes), z.tallest * widest_cut));
  z.widest = std::max(z.widest, std::min(widest_cut, static_cast<int64_t>(std::sqrt(z.largest))));
  z.most_matrix_entries = std::min(z.largest, z.most_matrix_entries * (z.widest / narrowest_cut + 2));
  z.updates += z.updates / 16;  // there are fewer panels, but other borders between them
  return z;
}

}  // namespace

std::optional<memory_plan> plan_memory(const ooc_sizes& sizes, int64_t budget, int64_t threads) {
  const int forced = orvo_pds_ooc_seam.scheme;
  for (int64_t team = threads; team >= 1 && forced != one_thread_scheme; team /= 2)
    if (const auto plan = plan_team(sizes, budget, team, forced == whole_team_scheme)) return plan;
  return plan_one_thread(sizes, budget);
}

int64_t least_budget(const ooc_sizes& sizes, int64_t refused) {
  int64_t budget = refused;
  do {
    budget += budget / 64 + 1024;
  } while (!plan_one_thread(cut_for(sizes, budget), budget));
  return budget;
}

}  // namespace orvo::pds
