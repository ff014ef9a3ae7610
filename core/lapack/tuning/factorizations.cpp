// Tuning answers of LU and QR. The matrix is n1 x n2, and n3 is the thread budget unless said otherwise.
#include <cmath>

#include "core/lapack/tuning.hpp"

namespace orvo {
namespace {

/// The order of a square matrix with as much work
double equal_order(const tuning_query& q) {
  return std::cbrt(static_cast<double>(q.n1) * static_cast<double>(q.n2) * static_cast<double>(std::min(q.n1, q.n2)));
}

/// Where the budget isn't told
int64_t threads_of(const tuning_query& q) { return q.n3 < 1 ? 8 : q.n3; }

/// The chain of panels and their last updates is serial, and hides behind the other updates only while there are
/// several panels a thread. Measured with 8 threads.
int64_t panel_width(const tuning_query& q, int64_t panels_of_thread, int64_t widest) {
  const int64_t width = (q.n2 / (panels_of_thread * threads_of(q)) + 4) / 8 * 8, narrowest = q.is_complex() ? 16 : 24;
  return std::min(std::clamp(width, narrowest, widest), std::min(q.n1, q.n2) / 2);
}

/// n = 1000 -> 24, 2000 -> 40, 4000 -> 64. It applies two panels at a time, which makes up for their width.
int64_t getrf_panel_width(const tuning_query& q) { return panel_width(q, 6, q.precision == 'Z' ? 32 : 64); }

/// n = 1000 -> 32, 2000 -> 64, from 3000 on -> 96
int64_t geqrf_panel_width(const tuning_query& q) { return panel_width(q, 4, 96); }

/// Up to this order one thread is as fast as eight (measured, with kernels for AVX-512).
constexpr by_precision getrf_alone = {.s = 310, .d = 280, .c = 160, .z = 120};
constexpr by_precision geqrf_alone = {.s = 210, .d = 120, .c = 80, .z = 60};
/// So many rows keep a team busy on few columns too.
constexpr int64_t rows_for_team = 4000, order_for_team = 170;

bool getrf_wants_one_thread(const tuning_query& q) {
  const int64_t alone = getrf_alone.of(q);
  return equal_order(q) <= (q.n1 >= rows_for_team ? std::min(alone, order_for_team) : alone);
}

tuning_answer getrf_answer(const tuning_query& q) {
  switch (q.ispec) {
    // Without a budget: the most columns for one thread. With one: for the look-ahead scheme, which never wins.
    case ispec::crossover: return q.n3 < 1 && getrf_wants_one_thread(q) ? q.n2 : 0;
    case ispec::block_size: return getrf_panel_width(q);
    case ispec::panel_weight: return 8;
    case ispec::look_ahead: return 2;
    // A wide matrix has very many narrow panels.
    case ispec::widest_run:
      return std::max<int64_t>(4, q.n2 / (16 * threads_of(q) * std::max<int64_t>(getrf_panel_width(q), 1)));
    case ispec::team_size: return 1;
    default: return {};
  }
}
const tuning_row getrf_row("GETRF", getrf_answer);

/// n3 is the number of subdiagonals.
tuning_answer gbtrf_answer(const tuning_query& q) {
  if (q.ispec != ispec::block_size) return {};
  if (q.n3 < 10) return 1;
  return std::clamp<int64_t>(q.n3 / 10 / 8 * 8, 8, 32);  // the panels are serial, and half zeros in a narrow band
}
const tuning_row gbtrf_row("GBTRF", gbtrf_answer);

tuning_answer geqrf_answer(const tuning_query& q) {
  if (q.ispec == ispec::crossover) return equal_order(q) <= geqrf_alone.of(q) ? std::numeric_limits<int64_t>::max() : 0;
  if (q.ispec == ispec::block_size) return geqrf_panel_width(q);
  return {};
}
const tuning_row geqrf_row("GEQRF", geqrf_answer);

/// A tall matrix has too few panels for the threads: they form one team and divide the rows.
tuning_answer geqrf_table_answer(const tuning_query& q) {
  const bool tall = q.n1 >= 4000 && q.n2 < 40 * q.n3;
  if (q.ispec == geqrf_code::widest_panel) return tall ? std::min<int64_t>(32, q.n2 / 2) : geqrf_panel_width(q);
  if (q.ispec == geqrf_code::first_panel) return tall ? 8 : 16;
  return tall ? q.n3 : 1;
}
const tuning_row geqrf_table_row("GEQRF_LUT", geqrf_table_answer);

}  // namespace
}  // namespace orvo
