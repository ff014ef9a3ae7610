// Transforms, Poisson's equation and the direct solver, on lines and squares.
#pragma once

#include <memory>

#include "bench/services/alone/sweep.hpp"
#include "orvo/fft.h"
#include "orvo/poisson.h"
#include "tests/support/solver/grid_matrix.hpp"

namespace orvo::bench {

// Ends the whole program on a failure, since a time taken from a failed call would say nothing.
inline void insist(bool succeeded, const char* what) {
  if (succeeded) return;
  fprintf(stderr, "%s failed\n", what);
  exit(1);
}

inline void look_at_transforms(sweep& s) {
  constexpr struct {
    const char* name;
    orvo_fft_kind kind;
    bool single;
  } kinds[] = {
      {"complex", ORVO_FFT_COMPLEX, false}, {"complex single", ORVO_FFT_COMPLEX, true}, {"real", ORVO_FFT_REAL, false}};
  const auto look = [&](const std::string& shape, int rank, int64_t n, int64_t count) {
    // What the lambda does before it returns is preparation; the closure given to timed holds the
    // work to be measured.
    for (const auto& k : kinds)
      s.look_at_prepared(std::string("transform ") + k.name + " " + shape, [&] {
        orvo_fft_problem problem = {};
        problem.kind = k.kind;
        problem.single = k.single;
        problem.rank = rank;
        // Fills the first `rank` lengths; the rest stay zero from the initialization above.
        std::fill_n(problem.length, rank, n);
        problem.count = count;
        orvo_fft* made;
        insist(orvo_fft_prepare(&problem, &made) == ORVO_FFT_OK, "preparing a transform");
        // The closure below keeps a copy of this pointer, so the plan lives as long as the timed
        // call and is freed with the last copy.
        const std::shared_ptr<orvo_fft> fft(made, orvo_fft_free);
        // A real line of n gives n / 2 + 1 complex values, or n + 2 reals for even n, which is why
        // each axis gets 2 extra. Twice the points in doubles then holds complex data as well: 200
        // doubles for 8^2.
        const auto points = static_cast<int64_t>(std::pow(n + 2, rank)) * count;
        // Zeros take as long as any data.
        return timed([=, in = std::vector<double>(2 * points), out = std::vector<double>(2 * points)]() mutable {
          orvo_fft_run(fft.get(), in.data(), out.data());
        });
      });
  };
  for (const int64_t n : {128, 256, 500, 512, 1000, 1024, 2048, 4096, 8192, 10'000, 16384, 32768, 65536, 100'000})
    look(std::to_string(n), 1, n, 1);
  // The same n^2 points twice: as one transform in two dimensions, and as n separate lines.
  for (const int64_t n : {8, 16, 24, 32, 48, 64, 80, 100, 128, 160, 200, 256, 300}) {
    look(std::to_string(n) + "^2", 2, n, 1);
    look(std::to_string(n) + " lines of " + std::to_string(n), 1, n, n);
  }
  for (const int64_t n : {4, 8, 12, 16, 20, 24, 32, 40}) look(std::to_string(n) + "^3", 3, n, 1);
}

inline void look_at_poisson(sweep& s) {
  const auto look = [&](int rank, int64_t intervals) {
    for (const orvo_poisson_end end : {ORVO_END_VALUE, ORVO_END_PERIODIC})
      s.look_at_prepared(std::string("Poisson ") + (end == ORVO_END_VALUE ? "" : "periodic ") +
                             std::to_string(intervals) + "^" + std::to_string(rank),
                         [&] {
                           // Three axes are filled in even for a square, where rank 2 leaves the
                           // last unused.
                           const orvo_poisson_axis axis{intervals, 0, 1, end, end};
                           const orvo_poisson_problem problem{false, false, rank, {axis, axis, axis}, 0};
                           orvo_poisson* made;
                           insist(orvo_poisson_prepare(&problem, &made) == ORVO_POISSON_OK, "preparing Poisson");
                           const std::shared_ptr<orvo_poisson> solver(made, orvo_poisson_free);
                           // Both ends of an axis have a place in the grid, so 8 intervals on a
                           // square take 81 values.
                           const auto points = static_cast<int64_t>(std::pow(intervals + 1, rank));
                           // The closure is mutable because the solve works in place on the grid
                           // it owns.
                           return timed([=, grid = std::vector<double>(points)]() mutable {
                             orvo_poisson_solve(solver.get(), grid.data(), nullptr);
                           });
                         });
  };
  for (const int64_t n : {8, 16, 32, 50, 64, 80, 100, 128, 160, 200, 256, 300}) look(2, n);
  for (const int64_t n : {4, 8, 12, 16, 20, 24, 32, 40}) look(3, n);
}

inline void look_at_direct_solver(sweep& s) {
  using matrix = test::grid_matrix<double>;
  constexpr struct {
    const char* name;
    orvo_solver_kind kind;
  } kinds[] = {{"definite", ORVO_SOLVER_POSITIVE_DEFINITE},
               {"symmetric", ORVO_SOLVER_SYMMETRIC},
               {"general", ORVO_SOLVER_GENERAL}};
  for (const int64_t side : {5, 7, 10, 14, 20, 30, 40, 50, 70, 100})
    for (const auto& k : kinds) {
      const std::string size = std::string(" ") + k.name + " " + std::to_string(side) + "^2";
      // The closures copy this pointer rather than the matrix.
      const auto a = std::make_shared<matrix>(k.kind, test::grid{side, side});
      // Gives a new solver at each call, so the measurements below don't share any state.
      const auto analyse = [=] {
        const orvo_solver_matrix description = a->description();
        orvo_solver* made;
        insist(orvo_solver_analyse(&description, nullptr, &made) == ORVO_SOLVER_OK, "the analysis");
        return std::shared_ptr<orvo_solver>(made, orvo_solver_release);
      };
      const auto factor = [=](const std::shared_ptr<orvo_solver>& solver) {
        insist(orvo_solver_factor(solver.get(), a->values.data()) == ORVO_SOLVER_OK, "the factorization");
      };
      s.look("solver: analysis" + size, timed(analyse));
      // The analysis runs while the closure is being made. The timed part then factors the same
      // values into the same solver again and again.
      s.look_at_prepared("solver: factor" + size, [&] { return timed([=, solver = analyse()] { factor(solver); }); });
      for (const int64_t columns : {1, 8})
        s.look_at_prepared("solver: solve" + size + " x " + std::to_string(columns), [&] {
          // The order is fixed: analysis, factorization, then solves. The first two are done here,
          // outside the timed call.
          const std::shared_ptr<orvo_solver> solver = analyse();
          factor(solver);
          // x starts as a second set of right-hand sides to get the right size; the solve writes
          // its result there and reads b.
          return timed([=, b = a->right_hand_sides(columns), x = a->right_hand_sides(columns)]() mutable {
            insist(orvo_solver_solve(solver.get(), columns, b.data(), x.data(), nullptr) == ORVO_SOLVER_OK,
                   "the solve");
          });
        });
    }
}

}  // namespace orvo::bench
