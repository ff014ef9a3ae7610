// The four-step transform's plan, twiddle factors and kernels.
#include "core/fft/four_step.hpp"

#include <numbers>

#include "core/fft/node.hpp"
#include "core/fft/panel.hpp"

namespace orvo::fft {
namespace {

using four_step_plan = orvo_dft_four_step_plan;

// The least n1 accepted. As n1 never exceeds n2, lengths below 256 don't qualify.
constexpr int64_t shortest_side = 16;

/// The factor of element k of column j is w^(j (k mod f)) w^(j (k - k mod f)). A column has its f fine factors in a
/// table and then its coarse ones: a part of the data's size, and one product for each element.
constexpr int64_t fine_factors(int64_t n1) { return n1 < 256 ? 8 : 32; }
// For n1 = 100 that is 8 fine and 13 coarse factors, 21 in place of 100; for n1 = 256 it is 32 + 8
// = 40.
constexpr int64_t factors_per_column(int64_t n1) { return fine_factors(n1) + ceil_div(n1, fine_factors(n1)); }

// Writes the columns one after another, factors_per_column(n1) entries each, the stride by which
// four_step_columns finds them. The product j k stays below n, as root_of_unity needs.
template <class T>
void fill_twiddles(int64_t n1, int64_t n2, T* table) {
  const int64_t n = n1 * n2, fine = fine_factors(n1);
  for (int64_t j = 0; j < n2; ++j) {
    for (int64_t k = 0; k < fine; ++k) *table++ = T(root_of_unity(j * k, n));
    for (int64_t k = 0; k < n1; k += fine) *table++ = T(root_of_unity(j * k, n));
  }
}

// Multiplies one column in place by its factors. With n1 = 64 there are 8 fine factors, so element
// 21 lies in the block from 16: its coarse factor is entry 8 + 2, w^(16 j), its fine one entry 5,
// w^(5 j), and together they give w^(21 j).
template <direction Way, class T>
void twiddle(int64_t n1, const T* factors, T* column) {
  // The table holds the forward factors; the backward ones are their conjugates, so one table
  // serves both directions.
  const auto directed = [](auto factor) { return Way == forward ? factor : conjugate(factor); };
  const int64_t fine = fine_factors(n1);
  in_blocks({0, n1}, fine, [&](range block) {
    const T coarse = factors[fine + block.first / fine];
    T* x = column + block.first;
    int64_t k = 0;
    for (; k + pack<T>::size <= block.size(); k += pack<T>::size)
      multiply_add(directed(coarse * pack<T>::load(factors + k)), pack<T>::load(x + k), pack<T>{}).store(x + k);
    // Takes what doesn't fill a whole pack, for instance in a short last block when n1 isn't a
    // multiple of the fine count.
    for (; k < block.size(); ++k) x[k] *= directed(coarse * factors[k]);
  });
}

// Also takes down a plan that was only partly filled, so either step may still be null. The node's
// pointer is cleared first and doesn't outlive the plan.
void release_plan(orvo_dft_descriptor* node) {
  four_step_plan* plan = std::exchange(node->four_step_plan, nullptr);
  for (orvo_dft_descriptor* step : {plan->first_step, plan->second_step})
    if (step) step->release(step);
  orvo_serv_deallocate(plan->twiddles);
  orvo_serv_deallocate(plan->cached_buffer);
  orvo_serv_deallocate(plan);
}

template <class R>
status make_step(orvo_dft_descriptor** step, int64_t length, int64_t lines) {
  const orvo_dft_dimension line{length, 1, 1};
  const int32_t created = orvo_dft_dfti_create_node(step, precision_of<R>, complex_domain, 1, &line);
  if (created != success) return static_cast<status>(created);
  (*step)->transform_counts->number_of_transforms = lines;
  // The number of lines must be set before this commit. If it fails, the step stays in the plan,
  // and release_plan frees it.
  return static_cast<status>(orvo_dft_commit_descriptor_core(*step));
}

/// Out of place the output serves as the work matrix. In place that takes a transposition, which only a square allows,
/// and it is the slower way.
template <class T>
status choose_mode(four_step_plan& plan, bool same_array) {
  // True out of place, or for a square in place: the cases that can do without a separate matrix.
  const bool needs_no_matrix = !same_array || plan.n1 == plan.n2;
  plan.mode = same_array ? four_step_plan::through_matrix : four_step_plan::through_output;
  // The override is ignored where the matrix is indispensable, in place with n1 != n2.
  if (seam.four_step_mode && needs_no_matrix) plan.mode = *seam.four_step_mode;
  if (plan.mode != four_step_plan::through_matrix) return success;
  plan.cached_buffer = work_buffer<T>(plan.n1 * plan.row_stride, 64).release();
  if (plan.cached_buffer) return success;
  // Without memory for the matrix a square falls back on transposition; an in-place transform that
  // isn't square has to fail.
  plan.mode = four_step_plan::transposed_first;
  return needs_no_matrix ? success : no_memory;
}

template <class R>
status fill_plan(four_step_plan& plan, bool same_array) {
  using T = std::complex<R>;
  if (const status made = make_step<R>(&plan.first_step, plan.n1, plan.n2); made != success) return made;
  if (const status made = make_step<R>(&plan.second_step, plan.n2, plan.n1); made != success) return made;
  plan.twiddles = work_buffer<T>(plan.n2 * factors_per_column(plan.n1)).release();
  if (!plan.twiddles) return no_memory;
  fill_twiddles(plan.n1, plan.n2, static_cast<T*>(plan.twiddles));
  // Must precede choose_mode, which sizes the matrix by it. The extra tile keeps the stride off a
  // power of two: with a tile side of 8, n2 = 64 gives 72, and the elements of a column don't
  // crowd into the same few cache sets.
  plan.row_stride = round_up(plan.n2, tile_side<T>) + tile_side<T>;
  return choose_mode<T>(plan, same_array);
}

}  // namespace

// Returns exp(-2 pi i k / n) for k from 0 to n. With k = 7 and n = 8, nearest is -1 and the angle
// pi / 4 instead of -7 pi / 4.
std::complex<double> root_of_unity(int64_t k, int64_t n) {
  const int64_t nearest = 2 * k > n ? k - n : k;  // a small angle has a small error
  return std::polar(1.0, -2 * std::numbers::pi * (static_cast<double>(nearest) / static_cast<double>(n)));
}

template <class R>
status init_data_1d_via_2d(orvo_dft_descriptor& node) {
  // Finds the largest divisor not above the square root: for 1000 the search starts at 31 and
  // stops at 25, so n2 is 40. A prime length ends at 1 and is refused below, before anything is
  // allocated.
  int64_t n1 = static_cast<int64_t>(std::sqrt(static_cast<double>(node.length)));
  while (node.length % n1 != 0) --n1;
  if (n1 < shortest_side) return not_supported;

  work_buffer<four_step_plan> plan(1);
  if (!plan) return no_memory;
  plan[0] = {};
  plan[0].n1 = n1;
  plan[0].n2 = node.length / n1;
  // The node gets the plan before it is filled, because release_plan finds it there if filling
  // fails.
  node.four_step_plan = plan.release();
  node.release_four_step_plan = release_plan;
  const status filled = fill_plan<R>(*node.four_step_plan, node.placement == in_place);
  if (filled != success) release_plan(&node);
  return filled;
}

template <class R>
void four_step_columns(const four_step_plan& plan, direction way, const lines<R>& from, const lines<R>& to,
                       range columns, void* scratch) {
  using T = std::complex<R>;
  // The twiddle factors belong between the two steps, so each column gets them as soon as it is
  // transformed. `line` counts from the start of the range; adding columns.first gives the
  // column's number in the table.
  const auto finish = [&](int64_t line, R* values) {
    const T* factors = static_cast<const T*>(plan.twiddles) + (columns.first + line) * factors_per_column(plan.n1);
    if (way == forward)
      twiddle<forward>(plan.n1, factors, reinterpret_cast<T*>(values));
    else
      twiddle<backward>(plan.n1, factors, reinterpret_cast<T*>(values));
  };
  transform_lines<R>(complex_plan(*plan.first_step, way), plain_side<2, R>{from.from_line(columns.first), plan.n1},
                     plain_side<2, R>{to.from_line(columns.first), plan.n1}, columns.size(), scratch, finish);
}

// The scale is applied only in this second step, so each element gets it once. A row of n2 complex
// values is scaled as 2 n2 reals.
template <class R>
void four_step_rows(const four_step_plan& plan, direction way, const lines<R>& from, const lines<R>& to, range rows,
                    R scale, void* scratch) {
  transform_lines<R>(complex_plan(*plan.second_step, way), plain_side<2, R>{from.from_line(rows.first), plan.n2},
                     plain_side<2, R>{to.from_line(rows.first), plan.n2}, rows.size(), scratch,
                     scaling(scale, 2 * plan.n2));
}

#define INSTANTIATE(p, R)                                                                                            \
  template status init_data_1d_via_2d<R>(orvo_dft_descriptor&);                                                      \
  template void four_step_columns(const four_step_plan&, direction, const lines<R>&, const lines<R>&, range, void*); \
  template void four_step_rows(const four_step_plan&, direction, const lines<R>&, const lines<R>&, range, R, void*);
ORVO_FOR_EACH_REAL(INSTANTIATE)

}  // namespace orvo::fft
