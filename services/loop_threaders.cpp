// The loops of the statistics and data-fitting functions, and the names under which both reach them
#include "orvo/serv.h"
#include "orvo/threaders.h"
#include "services/split.hpp"
#include "services/team.hpp"

namespace {

// A positive max_threads can only lower the budget, while zero or a negative number sets no limit:
// with a budget of 8, 3 gives 3, and both 20 and 0 give 8.
int64_t team_size(int64_t max_threads) {
  const int64_t budget = orvo_serv_domain_get_max_threads(ORVO_DOMAIN_VML);
  return max_threads > 0 ? std::min(budget, max_threads) : budget;
}

void loop(int64_t n, int64_t max_threads, void* context, orvo_loop_fn fn) {
  orvo::run_foreign(team_size(max_threads), [=](int64_t thread, int64_t team) {
    // Each thread works out its own range from its number and the team's size, so the threads
    // share no counter. A negative n counts as an empty loop.
    const orvo::range items = orvo::split_remainder_first(std::max<int64_t>(0, n), team, thread);
    for (int64_t i = items.first; i < items.last; ++i) fn(i, thread, team, context);
  });
}

// The compiler's own loop: only it can put the ordered blocks of its iterations in a row.
void ordered_loop(int64_t n, int64_t max_threads, void* context, orvo_loop_fn fn) {
  // The loop construct divides the iterations itself, so the whole team has to reach it, and
  // thread and team are merely passed on to fn. Its ordered clause is what allows fn to call
  // ordered_block.
  orvo::run_foreign(team_size(max_threads), [=](int64_t thread, int64_t team) {
#pragma omp for ordered schedule(static)
    for (int64_t i = 0; i < n; ++i) fn(i, thread, team, context);
  });
}

// Must be called from the fn of an ordered_loop, at most once per iteration: the block of
// iteration i waits until all earlier iterations have finished theirs or ended without one.
void ordered_block(void* a1, void* a2, void* a3, void* a4, orvo_ordered_fn fn) {
#pragma omp ordered
  fn(a1, a2, a3, a4);
}

void sections(int64_t max_threads, void* context, orvo_loop_fn fn) {
  // The thread number doubles as the index, so a team of 4 makes the calls 0 to 3, and fn must
  // divide its work by the team it is given.
  orvo::run_foreign(team_size(max_threads), [=](int64_t thread, int64_t team) { fn(thread, thread, team, context); });
}

}  // namespace

#define EXPORT(domain)                                                                                             \
  void orvo_##domain##_serv_threader_for(int64_t n, int64_t max_threads, void* context, orvo_loop_fn fn) {         \
    loop(n, max_threads, context, fn);                                                                             \
  }                                                                                                                \
  void orvo_##domain##_serv_threader_for_ordered(int64_t n, int64_t max_threads, void* context, orvo_loop_fn fn) { \
    ordered_loop(n, max_threads, context, fn);                                                                     \
  }                                                                                                                \
  void orvo_##domain##_serv_threader_sections(int64_t max_threads, void* context, orvo_loop_fn fn) {               \
    sections(max_threads, context, fn);                                                                            \
  }                                                                                                                \
  void orvo_##domain##_serv_threader_ordered(void* a1, void* a2, void* a3, void* a4, orvo_ordered_fn fn) {         \
    ordered_block(a1, a2, a3, a4, fn);                                                                             \
  }                                                                                                                \
  int64_t orvo_##domain##_serv_threader_get_num_threads_limit() { return team_size(0); }
EXPORT(vsl)
EXPORT(df)
