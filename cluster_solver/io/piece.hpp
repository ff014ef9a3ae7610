// The rows that one rank holds of a matrix or of some vectors, and how the routines on such pieces report a failure.
#pragma once

#include "core/cluster/communicator.hpp"
#include "core/cluster/structure.hpp"
#include "core/range.hpp"

namespace orvo::cluster {

constexpr bool has_complex_values(int64_t mtype) {
  return mtype == 3 || mtype == 4 || mtype == -4 || mtype == 6 || mtype == 13;
}

/// Calls run(value) with a value of the type that the matrix type stands for.
template <class Real, class Run>
void with_value_type(int64_t mtype, Run&& run) {
  if (has_complex_values(mtype))
    run(std::complex<Real>{});
  else
    run(Real{});
}

/// The entries of a rank's parameter array that describe its piece
enum piece_parameter : int {
  counts_from_zero = 34,  // 1 if the indices do
  order_of_blocks = 36,
  first_row = 40,  // from 1
  last_row = 41
};

/// What these four say
struct piece {
  range rows;  // (block) rows, from 0; {0, 0} if there are none
  int64_t block_size;
  int64_t base;  // of a matrix piece's indices

  template <class I>
  static piece of(const I* iparm) {
    const range rows{int64_t{iparm[first_row]} - 1, iparm[last_row]};
    return {rows.empty() ? range{0, 0} : rows, std::max<int64_t>(iparm[order_of_blocks], 1),
            iparm[counts_from_zero] == 1 ? 0 : 1};
  }
  range scalar_rows() const { return {rows.first * block_size, rows.last * block_size}; }
};

/// Whether the rows of every rank lie in a matrix of order n. `error` becomes 0, or else -1 on all.
template <class I>
bool all_in_range(const communicator& comm, const piece& mine, int64_t n, I* error) {
  *error = comm.agree(!range{0, n}.holds(mine.rows)) ? -1 : 0;
  return *error == 0;
}

/// Whether every rank got its memory. If not, `error` is the number of those that didn't on them, and -2 on the others.
template <class I>
bool all_have_memory(const communicator& comm, bool got, I* error) {
  const int64_t lacking = comm.agree(!got);
  *error = static_cast<I>(lacking > 0 && got ? status_no_memory : lacking);
  return lacking == 0;
}

}  // namespace orvo::cluster
