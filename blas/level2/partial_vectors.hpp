// Products whose threads each find a part of every element of the result.
#pragma once

#include "core/serv/work_buffer.hpp"
#include "core/types.hpp"
#include "core/vector_part.hpp"
#include "services/team.hpp"

namespace orvo::level2 {

/// y = beta y + the sum of what part(t, team, target) adds on each thread to the `length` zeros of its target, in the
/// order of the threads. Runs whole() instead for a team of one, or when there is no memory.
template <class T, class Part, class Whole>
void sum_partial_vectors(int64_t threads, int64_t length, T beta, T* y, int64_t incy, Part&& part, Whole&& whole) {
  const int64_t stride = round_up(length, 64);  // no cache line of two threads
  const work_buffer<T> partial(threads * stride);
  if (!partial) return whole();

  int64_t members = 0;  // that left a partial vector
  run_team(threads, [&](int64_t t, int64_t team) {
    if (team == 1) return whole();
    if (t == 0) members = team;
    T* target = &partial[t * stride];
    std::fill_n(target, length, T(0));
    part(t, team, target);
  });
  if (members == 0) return;
  y = orvo_blas_l1_part_base(y, 0, 1, length, incy);
  for (int64_t i = 0; i < length; ++i, y += incy) {
    T sum = partial[i];
    for (int64_t t = 1; t < members; ++t) sum += partial[t * stride + i];
    *y = scaled(beta, *y) + sum;
  }
}

}  // namespace orvo::level2
