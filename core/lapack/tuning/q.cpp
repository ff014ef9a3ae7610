// Tuning answers of the routines that form and apply Q. n1 and n2 are the sizes of the result, n3 is the number of
// reflectors. They use threads only with a block size that is at least 2 and below that number.
#include <algorithm>

#include "core/lapack/qr/q.hpp"
#include "core/lapack/tuning.hpp"

namespace orvo {
namespace {

double work(const tuning_query& q) { return static_cast<double>(q.n1) * q.n2 * q.n3; }

/// At least two blocks
int64_t below(int64_t reflectors, int64_t nb) { return nb < reflectors ? nb : ceil_div(reflectors, 2); }

tuning_answer with_block_size(const tuning_query& q, int64_t nb) {
  switch (q.ispec) {
    case ispec::block_size: return std::max<int64_t>(nb, 1);
    case ispec::least_block_size: return 2;
    case ispec::crossover: return 0;
    default: return std::nullopt;
  }
}

/// n4 is the thread count.
tuning_answer generation_answer(const tuning_query& q) {
  constexpr double worth_threads = 1e6;  // every block opens two regions
  if (work(q) < worth_threads) return with_block_size(q, 1);
  const int64_t share = std::min(q.n1, q.n2) / (4 * std::max<int64_t>(q.n4, 1));
  return with_block_size(q, below(q.n3, std::clamp<int64_t>(round_up(share, 8), 16, 96)));
}
const tuning_row orgqr_row("ORGQR", generation_answer);
const tuning_row orglq_row("ORGLQ", generation_answer);
const tuning_row orgql_row("ORGQL", generation_answer);
const tuning_row orgrq_row("ORGRQ", generation_answer);

/// The options begin with the side.
tuning_answer application_answer(const tuning_query& q) {
  const int64_t vectors = !q.opts.empty() && upper(q.opts[0]) == 'L' ? q.n2 : q.n1;
  constexpr double worth_threads = 1e5;
  // For few vectors the triangular factors would cost more than they save.
  if (work(q) < worth_threads || vectors <= few_vectors) return with_block_size(q, q.n3);
  return with_block_size(q, below(q.n3, vectors < 512 ? 32 : 64));
}
const tuning_row ormqr_row("ORMQR", application_answer);
const tuning_row ormlq_row("ORMLQ", application_answer);
const tuning_row ormql_row("ORMQL", application_answer);
const tuning_row ormrq_row("ORMRQ", application_answer);

}  // namespace
}  // namespace orvo
