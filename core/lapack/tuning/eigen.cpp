// Tuning answers of the eigenvalue kernels
#include "core/lapack/tuning.hpp"

namespace orvo {
namespace {

tuning_answer laed0_answer(const tuning_query& q) {
  if (q.ispec == ispec::leaf_size) return 25;
  return {};
}
const tuning_row laed0_row("LAED0", laed0_answer);

/// n1 is the order, n2 the budget. The block is the rotations of one region, the sets kept and the rows of a chunk.
/// One thread is three times as fast as two at order 250, and a team only draws level with it at 500.
tuning_answer gghrd_answer(const tuning_query& q) {
  if (q.ispec == ispec::threads) return q.n1 < 500 ? 1 : q.n2;
  if (q.ispec == ispec::crossover) return 64;
  if (q.ispec == ispec::block_size) return 64;
  return {};
}
const tuning_row gghrd_row("GGHRD", gghrd_answer);

/// The same; the crossover is the least width of a sweep on threads.
tuning_answer hgeqz_answer(const tuning_query& q) {
  if (q.ispec == ispec::threads) return q.n1 < 64 ? 1 : q.n2;
  if (q.ispec == ispec::crossover) return 768;
  if (q.ispec == ispec::block_size) return 32;
  return {};
}
const tuning_row hgeqz_row("HGEQZ", hgeqz_answer);

/// The crossovers of lasr3, in the length of the rotated rows (BDSQR) or columns (STEQR); n1 says which.
tuning_answer lasr3_answer(const tuning_query& q) {
  if (q.ispec == ispec::crossover && q.n1 == lasr3_crossover::to_threads) return 64;
  if (q.ispec == ispec::crossover && q.n1 == lasr3_crossover::to_blocks) return q.routine == "STEQR" ? 600 : 128;
  return {};
}
const tuning_row steqr_row("STEQR", lasr3_answer);
const tuning_row bdsqr_row("BDSQR", lasr3_answer);

/// The least number of rows for block reflectors: they always win on a team.
tuning_answer laeh2_answer(const tuning_query& q) {
  if (q.ispec == ispec::crossover) return 1;
  return {};
}
const tuning_row laeh2_row("LAEH2", laeh2_answer);

}  // namespace
}  // namespace orvo
