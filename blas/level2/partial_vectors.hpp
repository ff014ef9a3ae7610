// Products whose threads each find a part of every element of the result.
#pragma once

#include "core/serv/work_buffer.hpp"
#include "core/types.hpp"
#include "core/vector_part.hpp"
#include "services/split.hpp"
#include "services/team.hpp"

namespace orvo::level2 {

/// y = beta y + the sum of what part(t, team, target) adds on each thread to the `length` zeros of its target, in the
/// order of the threads. Runs whole() instead for a team of one, or when there is no memory.
template <class T, class Part, class Whole>
void sum_partial_vectors(int64_t threads, int64_t length, T beta, T* y, int64_t incy, Part&& part, Whole&& whole) {
  constexpr int64_t granule = 64;  // no cache line of two threads
  const int64_t stride = round_up(length, granule);
  const work_buffer<T> partial(threads * stride);
  if (!partial) return whole();

  T* first = orvo_blas_l1_part_base(y, 0, 1, length, incy);
  run_team(threads, [&](int64_t t, int64_t team) {
    if (team == 1) return whole();
    T* target = &partial[t * stride];
    std::fill_n(target, length, T(0));
    part(t, team, target);
    team_barrier(team);
    const range own = split_granules(length, granule, team, t);
    for (int64_t i = own.first; i < own.last; ++i) {
      T sum = partial[i];
      for (int64_t member = 1; member < team; ++member) sum += partial[member * stride + i];
      first[i * incy] = scaled(beta, first[i * incy]) + sum;
    }
  });
}

}  // namespace orvo::level2
