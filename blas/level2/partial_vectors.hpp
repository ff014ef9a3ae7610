// Products whose threads each find a part of every element of the result.
#pragma once

#include <atomic>

#include "core/serv/work_buffer.hpp"
#include "core/types.hpp"
#include "core/vector_part.hpp"
#include "services/split.hpp"
#include "services/team.hpp"

namespace orvo::level2 {

/// y = beta y + the sum of what part(p, parts, target) adds to the `length` zeros of its target, in the order of the
/// parts. Each thread takes one; of a large matrix, those that are done early take more of them. Runs whole() instead
/// for a team of one, or when there is no memory.
template <class T, class Part, class Whole>
void sum_partial_vectors(int64_t threads, int64_t elements, int64_t length, T beta, T* y, int64_t incy, Part&& part,
                         Whole&& whole) {
  const int64_t each = elements < 256 * threads * length ? 1 : 4;  // parts a thread: few vectors beside the matrix
  constexpr int64_t granule = 64;                                  // no cache line of two threads
  const int64_t stride = round_up(length, granule);
  const work_buffer<T> partial(threads * each * stride);
  if (!partial) return whole();

  T* first = first_element(y, length, incy);
  std::atomic<int64_t> taken{0};  // beyond the first of each thread
  run_team(threads, [&](int64_t t, int64_t team) {
    if (team == 1) return whole();
    const int64_t parts = team * each;
    for (int64_t p = t; p < parts; p = team + taken++) {
      T* target = &partial[p * stride];
      std::fill_n(target, length, T(0));
      part(p, parts, target);
    }
    team_barrier(team);
    const range own = split_granules(length, granule, team, t);
    for (int64_t i = own.first; i < own.last; ++i) {
      T sum = partial[i];
      for (int64_t p = 1; p < parts; ++p) sum += partial[p * stride + i];
      first[i * incy] = scaled(beta, first[i * incy]) + sum;
    }
  });
}

}  // namespace orvo::level2
