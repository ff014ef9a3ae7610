// Tuning answers of the reductions to tridiagonal and bidiagonal form. n1 is the order, or the number of rows.
#include <limits>

#include "core/lapack/tuning.hpp"

namespace orvo {
namespace {

/// Below this order a product with the matrix is too short for a region of its own.
constexpr int64_t least_threaded_order = 400;
constexpr int64_t unblocked_order = 128;

/// Without an order, the crossover is the least order that takes threads. Panels are narrow, since the calling thread's
/// share of a step grows with their width.
tuning_answer sytrd_answer(const tuning_query& q) {
  if (q.ispec == ispec::crossover) return q.n1 < 0 ? least_threaded_order : unblocked_order;
  if (q.ispec == ispec::block_size) return 16;
  if (q.ispec == ispec::least_block_size) return 2;
  return std::nullopt;
}
const tuning_row sytrd_row("SYTRD", sytrd_answer);

/// The crossover is an upper limit: the largest order that takes threads.
tuning_answer latrd_answer(const tuning_query& q) {
  if (q.ispec == ispec::crossover) return q.n1 < least_threaded_order ? 0 : std::numeric_limits<int64_t>::max();
  if (q.ispec == ispec::shares_work) return 1;
  return std::nullopt;
}
const tuning_row latrd_row("LATRD", latrd_answer);

tuning_answer sytd2_answer(const tuning_query& q) {
  if (q.ispec == ispec::crossover) return unblocked_order;
  return std::nullopt;
}
const tuning_row sytd2_row("SYTD2", sytd2_answer);

tuning_answer sptrd_answer(const tuning_query& q) {
  if (q.ispec == ispec::block_size) return 32;
  return std::nullopt;
}
const tuning_row sptrd_row("SPTRD", sptrd_answer);

/// By way of a band: the block size is the number of its off-diagonals.
tuning_answer syrdb_answer(const tuning_query& q) {
  if (q.ispec == ispec::block_size) return 64;
  return std::nullopt;
}
const tuning_row syrdb_row("SYRDB", syrdb_answer);

/// n2 is the number of off-diagonals; the crossover is the least number of steps of a sweep that takes threads. Columns
/// of 16 bytes are chased faster than threads can follow each other.
tuning_answer sbrdb_answer(const tuning_query& q) {
  constexpr by_precision least_steps{.s = 18, .d = 15, .c = 16, .z = 20};
  if (q.ispec != ispec::crossover) return std::nullopt;
  return q.precision == 'S' && q.n2 <= 4 ? std::numeric_limits<int64_t>::max() : least_steps.of(q);
}
const tuning_row sbrdb_row("SBRDB", sbrdb_answer);

/// The crossover counts columns. The block size is the number of them in one product of a thread.
tuning_answer labrd_answer(const tuning_query& q) {
  if (q.ispec == ispec::crossover) return 200;
  if (q.ispec == ispec::block_size) return 64;
  if (q.ispec == ispec::shares_work) return 1;
  return std::nullopt;
}
const tuning_row labrd_row("LABRD", labrd_answer);

/// The number of sweeps whose reflectors are applied together
tuning_answer gbbrdm_answer(const tuning_query& q) {
  if (q.ispec == ispec::least_block_size) return 32;
  return std::nullopt;
}
const tuning_row gbbrdm_row("GBBRDM", gbbrdm_answer);

}  // namespace
}  // namespace orvo
