// geqrf: A = Q R. A tiny matrix is factored one reflector at a time, a small one by the sequential kernel, any other by
// teams on a panel graph (geqrf_region.cpp). gelqf, A = L Q, has no threads.
#include <numeric>

#include "core/lapack/qr/qr.hpp"
#include "core/serv/reproducibility.hpp"
#include "lapack/frame.hpp"
#include "lapack/qr/factor.hpp"

using namespace orvo;

namespace {

/// The size of the work array counts so many bytes a thread for the records of the teams. They aren't laid there, since
/// a caller's array need not be aligned for them.
constexpr int64_t record_bytes = 768;

template <class T>
int64_t orvo_lapack_ilaenv_lut(int64_t code, int64_t m, int64_t n, int64_t threads) {
  return tuned<T>(code, "GEQRF_LUT", m, n, threads);
}

template <class T>
int64_t team_size(int64_t m, int64_t n, int64_t threads) {
  int64_t common = threads;
  for (const int64_t code : geqrf_code::team_sizes)
    common = std::gcd(common, std::min(orvo_lapack_ilaenv_lut<T>(code, m, n, threads), threads));
  for (const int64_t size : {32, 24, 18, 16, 12, 8, 6, 4, 2})
    if (common % size == 0) return size;
  return 1;
}

template <class T>
qr_plan plan_geqrf(int64_t m, int64_t n, int64_t threads) {
  const bool older_processor = processor_class() < team_processor_class;
  const bool very_tall = m >= 10000 && 20 * n <= m;
  qr_plan plan = {};
  plan.threads = threads;
  plan.widest_run = older_processor && !must_reproduce() ? 2 : 1;
  if (older_processor && !very_tall) {
    plan.width = std::max<int64_t>(tuned<T>(ispec::block_size, "GEQRF", m, n, threads), 1);
    plan.first_width = plan.width;
    plan.team_size = 1;
  } else {
    plan.width = std::max<int64_t>(orvo_lapack_ilaenv_lut<T>(geqrf_code::widest_panel, m, n, threads), 1);
    plan.first_width =
        std::clamp<int64_t>(orvo_lapack_ilaenv_lut<T>(geqrf_code::first_panel, m, n, threads), 1, plan.width);
    plan.team_size = team_size<T>(m, n, threads);
  }
  return plan;
}

enum class road {
  nothing,     // an empty matrix
  tiny,        // one reflector at a time
  small,       // the sequential kernel, below the crossover
  sequential,  // the same kernel, as there is nothing to share out
  wide,        // a few long rows
  teams
};

struct road_plan {
  road taken;
  int64_t threads = 1;
  qr_plan teams = {};
};

/// A = [A1 A2] with A1 square: Q and R1 come from A1, and the threads share the columns of R2 = Q^H A2. The panel graph
/// would have thousands of panels, each narrower than A1.
struct wide_plan {
  static constexpr int64_t at_once = 256;  // columns

  static constexpr bool fits(int64_t m, int64_t n) { return m <= 64 && n >= 50 * m; }
  static constexpr int64_t work(int64_t m, int64_t threads) { return m * (m + threads * at_once); }
};

/// A matrix that one thread factors anyway doesn't ask for the budget.
template <class T>
road_plan choose_road(int64_t m, int64_t n, int64_t lwork) {
  const int64_t k = std::min(m, n), most = largest_budget();
  if (k == 0) return {road::nothing};
  if (k <= 32 && std::max(m, n) <= 50) return {road::tiny, most};
  if (tuned<T>(ispec::crossover, "GEQRF", m, n, most) > k) return {road::small, most};
  const int64_t threads = lapack_budget_or_size(lwork, qr_beside_lu * lu_microseconds<T>(m, n, k));
  if (threads > 1 && wide_plan::fits(m, n)) return {road::wide, threads};
  const qr_plan teams = plan_geqrf<T>(m, n, threads);
  const bool shared = threads > 1 && teams.ldt() > 1 && k > teams.first_width;
  return {shared ? road::teams : road::sequential, threads, teams};
}

/// The length of the work array that the road would like
template <class T>
int64_t work_size(const road_plan& plan, int64_t m, int64_t n) {
  constexpr int64_t narrow = 10;        // reflectors that never get threads
  constexpr int64_t largest_team = 16;  // for a tall matrix below the crossover
  const int64_t k = std::min(m, n), threads = plan.threads;
  switch (plan.taken) {
    case road::nothing: return 1;
    case road::tiny: return k > narrow ? n * threads : n;
    case road::small:
      return std::max(orvo_lapack_xgeqrf_work(m, n), threads > 1 && m > n ? std::min(threads, largest_team) * n : 0);
    case road::sequential: return orvo_lapack_xgeqrf_work(m, n);
    case road::wide: return std::max(n, wide_plan::work(m, threads));
    case road::teams: break;
  }
  return std::max(plan.teams.work(k) + record_bytes * threads / int64_t{sizeof(T)} + 1, n);
}

template <class T>
void factor_tiny(matrix_view<T> a, T* tau, T* work) {
  if (a.rows > a.cols)
    orvo_lapack_geqrf_pfnr(a.rows, a.cols, a.data, a.ld, tau, work, a.cols);  // room for one thread
  else
    orvo_lapack_geqr2(a, tau, work);
}

template <class T>
qr_outcome factor_wide(int64_t threads, matrix_view<T> a, T* tau, T* work) {
  const int64_t m = a.rows;
  const matrix_view<T> square = a.columns({0, m}), rest = a.from(0, m);
  T* const triangle = work;
  orvo_lapack_xgeqrf_pf(square, tau, triangle, m);
  lapack_dynamic_loop(threads, ceil_div(rest.cols, wide_plan::at_once), [&](int64_t i, int64_t thread) {
    T* const scratch = work + m * (m + thread * wide_plan::at_once);
    orvo_lapack_larfb_team<T>({}, square, triangle, m, rest.columns(nth_block(rest.cols, wide_plan::at_once, i)),
                              scratch);
  });
  return qr_outcome::done;
}

/// In memory of its own if the caller's is too short, and on one thread without any
template <class T, class Factor>
qr_outcome factor_in_memory(int64_t needed, matrix_view<T> a, T* tau, T* work, int64_t lwork, Factor&& factor) {
  const auto allocated = lwork < needed ? work_buffer<T>(needed) : work_buffer<T>();
  T* const areas = lwork < needed ? allocated.data() : work;
  const qr_outcome outcome = areas ? factor(areas) : qr_outcome::no_memory;
  if (outcome == qr_outcome::no_memory) orvo_lapack_xgeqrf(a, tau, work, lwork);
  return outcome;
}

}  // namespace

template <class T>
int64_t orvo_lapack_geqrf(int64_t m, int64_t n, T* a, int64_t lda, T* tau, T* work, int64_t lwork) {
  if (const int64_t position = refused_by_geqrf(m, n, lda, lwork)) return refuse<T>("GEQRF", position);
  const road_plan plan = choose_road<T>(m, n, lwork);
  const int64_t size = work_size<T>(plan, m, n);
  const matrix_view<T> matrix = {a, m, n, lda};
  qr_outcome outcome = qr_outcome::done;
  if (lwork != work_query) {
    switch (plan.taken) {
      case road::nothing: break;
      case road::tiny: factor_tiny(matrix, tau, work); break;
      case road::small:
      case road::sequential: orvo_lapack_xgeqrf(matrix, tau, work, lwork); break;
      case road::wide:
        outcome = factor_in_memory(wide_plan::work(m, plan.threads), matrix, tau, work, lwork,
                                   [&](T* areas) { return factor_wide(plan.threads, matrix, tau, areas); });
        break;
      case road::teams:
        outcome = factor_in_memory(plan.teams.work(std::min(m, n)), matrix, tau, work, lwork,
                                   [&](T* areas) { return factor_qr_in_teams(plan.teams, matrix, tau, areas); });
        break;
    }
  }
  store_work_size(work, size);
  return outcome == qr_outcome::stopped ? ORVO_LAPACK_STOPPED : 0;
}

#define EXPORT(p, T)                                                                                         \
  template int64_t orvo_lapack_geqrf(int64_t, int64_t, T*, int64_t, T*, T*, int64_t);                        \
  void orvo_lapack_##p##geqrf(const int64_t* m, const int64_t* n, T* a, const int64_t* lda, T* tau, T* work, \
                              const int64_t* lwork, int64_t* info) {                                         \
    *info = orvo_lapack_geqrf(*m, *n, a, *lda, tau, work, *lwork);                                           \
  }                                                                                                          \
  void orvo_lapack_##p##gelqf(const int64_t* m, const int64_t* n, T* a, const int64_t* lda, T* tau, T* work, \
                              const int64_t* lwork, int64_t* info) {                                         \
    *info = orvo_lapack_xgelqf(*m, *n, a, *lda, tau, work, *lwork);                                          \
  }
ORVO_FOR_EACH_PRECISION(EXPORT)
