// A QZ sweep as a pipeline. Every thread owns consecutive steps and their columns: it gives those columns the row
// rotations of the threads before it as they appear, and then takes the bulge through them. What no later step reads is
// left to six tasks, three in each of H and T, that trail the bulge:
//
//        . a a a a a a . .
//          x b b b b b r r      0 1 2  columns of the threads, for the row rotations
//          0 x b b b b r r      b      column rotations above the bulge
//            . . . . . r r      a      column rotations above the sweep
//          0 0 1 1 2 2          r      row rotations to the right of the sweep
#include "lapack/qz/qz.hpp"

namespace orvo {

template <class T>
void run_on_team(const qz_sweep<T>& sweep, int64_t threads) {
  const range steps = sweep.steps;
  step_counter found;
  const auto trail = [&](range all, auto&& apply) {
    in_blocks(all, sweep.window, [&](range some) {
      found.wait_for(some.last);
      apply(some);
    });
  };

  lapack_region(threads, [&](int64_t thread, int64_t team) {
    const range own = split_remainder_first(steps.size(), team, thread).moved_by(steps.first);
    if (!own.empty()) {
      trail({steps.first, own.first}, [&](range some) { sweep.apply_left(some, {own.first + 1, own.last + 1}); });
      in_blocks(own, sweep.window, [&](range some) {
        sweep.chase(some);
        found.publish(some.last);
        sweep.apply_left(some, {some.last + 1, own.last + 1});
      });
    }

    enum { above_bulge, right_of_sweep, above_sweep, kinds };
    const range tasks = split_remainder_first(2 * kinds, team, thread);
    for (int64_t task = tasks.first; task < tasks.last; ++task) {
      const matrix_view<T>& x = task % 2 == 0 ? sweep.h : sweep.t;
      trail(steps, [&](range some) {
        if (task / 2 == above_bulge)
          sweep.apply_right(some, x, steps.first);
        else if (task / 2 == right_of_sweep)
          rotate_rows(sweep.left.run(some), x, {steps.last + 1, sweep.columns_end});
        else
          rotate_columns(sweep.right.run(some), x, {sweep.first_row, steps.first});
      });
    }
  });
}

#define INSTANTIATE(p, T) template void run_on_team(const qz_sweep<T>&, int64_t);
ORVO_FOR_EACH_COMPLEX(INSTANTIATE)

}  // namespace orvo
