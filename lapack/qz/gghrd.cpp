// The reduction of a pair to Hessenberg-triangular form, with the rotations of the published routine in their order.
// Every block of steps is one region: thread 0 finds the rotations, and the others apply them to their rows and columns
// outside the block as they appear.
#include "lapack/qz/qz.hpp"

using namespace orvo;

namespace {

// Reduces a complex pair column by column, with Q and Z updated from recorded rotations. The entry
// point checks arguments, prepares Q, Z and the lower part of B, and calls reduce, which picks the
// team and falls back to the sequential routine if threads or storage are lacking. Otherwise
// reduce cuts the steps of each column into blocks for run_block, where a shared counter tells the
// workers which rotations are ready.
template <class T>
void run_block(const reduction_block<T>& block, int64_t threads) {
  constexpr int64_t steps_per_report = 8;
  step_counter found;
  lapack_region(threads, [&](int64_t thread, int64_t team) {
    if (thread == 0)
      in_blocks_backwards(block.steps, steps_per_report, [&](range some) {
        block.generate(some);
        // The counter holds the steps done from the end: 16 steps publish 8, then 16. Publishing
        // must follow generate, or workers would read unfinished rotations.
        found.publish(block.steps.last - some.first);
      });

    // Only in a small team is thread 0 worth waiting for with a share of its own.
    const int64_t first_worker = team > 2 ? 1 : 0;
    if (thread < first_worker) return;
    const range lines = split_remainder_last(block.lines(), team - first_worker, thread - first_worker);
    in_blocks_backwards(block.steps, steps_per_report, [&](range some) {
      found.wait_for(block.steps.last - some.first);
      block.apply(some, lines);
    });
  });
}

/// The team for a pair of order n
template <class T>
int64_t gghrd_threads(int64_t n) {
  constexpr int64_t least_order = 7;
  if (n < least_order) return 1;
  const int64_t budget = lapack_budget();
  const int64_t suggested = std::min(budget, tuned<T>(ispec::threads, "GGHRD", n, budget));
  if (suggested < 2) return 1;
  // A suggestion below 2 has already meant sequential work; a larger one sets the team only in
  // dynamic mode. With a budget of 16 and a suggestion of 4, the team is 4 or 16.
  const int64_t threads = orvo_serv_get_dynamic() ? suggested : budget;
  return n < tuned<T>(ispec::crossover, "GGHRD", n, threads) ? 1 : threads;
}

template <class T>
int64_t refused_by_gghrd(char compq, char compz, int64_t ilo, int64_t ihi, const pencil<T>& pair) {
  const int64_t n = pair.order();
  const auto too_short = [](const matrix_view<T>& x) { return x.ld < std::max<int64_t>(1, x.rows); };
  if (!is_vector_option(compq)) return 1;
  if (!is_vector_option(compz)) return 2;
  if (n < 0) return 3;
  if (ilo < 1) return 4;
  // An empty range with ihi = ilo - 1 is valid, as in n = 0, ilo = 1, ihi = 0.
  if (ihi > n || ihi < ilo - 1) return 5;
  if (too_short(pair.a)) return 7;
  if (too_short(pair.b)) return 9;
  if (too_short(pair.q)) return 11;
  if (too_short(pair.z)) return 13;
  return 0;
}

template <class T>
void reduce(const pencil<T>& pair, range active) {
  const int64_t threads = gghrd_threads<T>(pair.order());
  if (threads < 2) return orvo_lapack_xgghrd(pair, active);
  // Blocks take nb - 1 steps, so nb must be at least 2 for them to hold any.
  const int64_t nb = std::max<int64_t>(2, tuned<T>(ispec::block_size, "GGHRD", pair.order(), threads));
  rotation_recorder<T> sets(reduction_stage, pair, nb, threads);
  if (!sets) return orvo_lapack_xgghrd(pair, active);

  // For active rows 0 to 4 the columns are 0, 1 and 2, and column 0 runs steps 3, 2, 1. Fewer than
  // three active rows leave nothing to do.
  for (int64_t column = active.first; column < active.last - 2; ++column) {
    const range steps{column + 1, active.last - 1};
    in_blocks_backwards(steps, nb - 1, [&](range some) {
      run_block<T>({pair, column, active.last, some, sets.left(), sets.right()}, threads);
    });
    sets.close(steps);
  }
  // Sets still waiting in the recorder must reach Q and Z before the return.
  sets.apply();
}

template <class T>
int64_t orvo_lapack_gghrd(char compq, char compz, int64_t n, int64_t ilo, int64_t ihi, T* a, int64_t lda, T* b,
                          int64_t ldb, T* q, int64_t ldq, T* z, int64_t ldz) {
  const pencil<T> pair{
      {a, n, n, lda}, {b, n, n, ldb}, vectors_if_wanted(compq, q, n, ldq), vectors_if_wanted(compz, z, n, ldz)};
  if (const int64_t position = refused_by_gghrd(compq, compz, ilo, ihi, pair)) return refuse<T>("GGHRD", position);
  // This precedes the early return, so that Q and Z are also set up for n = 1.
  start_vectors(compq, pair.q);
  start_vectors(compz, pair.z);
  if (n <= 1) return 0;
  orvo_lapack_laset('L', n - 1, n - 1, T(0), T(0), b + 1, ldb);
  // One-based inclusive bounds become a zero-based half-open range: ilo = 2, ihi = 6 gives {1, 6}.
  reduce(pair, {ilo - 1, ihi});
  return 0;
}

}  // namespace

#define EXPORT(p, T)                                                                                        \
  void orvo_lapack_##p##gghrd(const char* compq, const char* compz, const int64_t* n, const int64_t* ilo,   \
                              const int64_t* ihi, T* a, const int64_t* lda, T* b, const int64_t* ldb, T* q, \
                              const int64_t* ldq, T* z, const int64_t* ldz, int64_t* info) {                \
    *info = orvo_lapack_gghrd(*compq, *compz, *n, *ilo, *ihi, a, *lda, b, *ldb, q, *ldq, z, *ldz);          \
  }
ORVO_FOR_EACH_COMPLEX(EXPORT)
