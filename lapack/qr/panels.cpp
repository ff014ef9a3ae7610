// The QR, QL and LQ factorizations of panels: few reflectors, whose length the threads divide. All four routines run
// the same steps (core/lapack/team/reflector_steps.cpp), with other teams and other places for the partial products.
#include "core/lapack/qr/qr.hpp"
#include "lapack/frame.hpp"
#include "lapack/qr/factor.hpp"
#include "lapack/qr/panel_plan.hpp"

using namespace orvo;

namespace {

// Each entry point settles how many threads a panel gets and how the work array is divided, then
// passes the panel to factor_on_threads or, in three of the four, to a sequential routine when one
// thread is enough. Those three combine a cost estimate with the dynamic setting through
// limited_to before they choose the team. The LQ and QL entries first check their arguments and
// answer work queries, while the two QR entries simply return when m or n is not positive. Macros
// at the end wrap the templates as exported routines with arguments by pointer.
panel_budget limited_to(int64_t threads) { return {threads, orvo_serv_get_dynamic() != 0}; }

/// For `count` reflectors of some length; the team waits three times for each.
template <class T>
int64_t budget_for_panel(int64_t length, int64_t count) {
  // Counted in vectors, this weighs most in narrow panels: length 1000 with 4 reflectors gives
  // 1000 * 4 * 12 = 48000 for the work and 12 waits.
  constexpr double overhead = 8;  // a reflector takes as long as its products with so many vectors more
  // The cast comes first, so the whole product is formed in double and cannot overflow int64_t.
  return lapack_budget<T>(panel_speed, static_cast<double>(length) * count * (count + overhead), 3.0 * count);
}

template <class T>
void factor_on_threads(int64_t threads, const reflector_panel<T>& panel) {
  // One cell serves the whole team, so it lives outside the region and each thread gets its
  // address.
  barrier_cell cell;
  lapack_region(threads, [&](int64_t thread, int64_t team) {
    orvo_lapack_factor_panel_team({thread, team, &cell}, panel);
  });
}

template <class T>
int64_t orvo_lapack_gelqf_pf(int64_t m, int64_t n, T* a, int64_t lda, T* tau, T* t, int64_t ldt, T* work,
                             int64_t lwork) {
  if (const int64_t position = refused_by_panel(m, n, lda)) return -position;
  if (m == 0 || n == 0) return 0;
  // The reflectors of LQ are rows, so n is their length and m their count, the reverse of the QR
  // and QL calls.
  const panel_budget budget = limited_to(budget_for_panel<T>(n, m));
  // A query leaves the matrix alone and asks for m elements per possible thread: m = 32 and a
  // largest budget of 8 give 256, and complex types add n more.
  if (lwork == work_query)
    store_work_size(work, m * largest_budget() + (is_complex<T> ? n : 0));
  else if (const int64_t threads = gelqf_pf_threads<T>(m, n, lwork, budget); threads > 1)
    factor_on_threads<T>(threads, {panel_kind::lq, {a, m, n, lda}, tau, t, ldt, work, work + m});
  else
    orvo_lapack_xgelqf_pf<T>({a, m, n, lda}, tau, t, ldt, work);
  return 0;
}

}  // namespace

template <class T>
void orvo_lapack_geqrf_pf(int64_t m, int64_t n, T* a, int64_t lda, T* tau, T* t, int64_t ldt, T* work, real_of<T> tol,
                          int64_t budget) {
  if (m <= 0 || n <= 0) return;
  const int64_t threads = geqrf_pf_threads(m, n, limited_to(budget));
  // The sequential routine takes neither work nor tol; the lower bound on tol matters to the team
  // alone.
  if (threads == 1) return orvo_lapack_xgeqrf_pf<T>({a, m, n, lda}, tau, t, ldt);
  factor_on_threads<T>(
      threads, {panel_kind::qr, {a, m, n, lda}, tau, t, ldt, nullptr, work, std::max(tol, least_safe_product<T>)});
}

// No triangular factor is formed, hence the null t. Even a team of one goes through
// factor_on_threads, with the first n elements of work kept apart from the rest.
template <class T>
void orvo_lapack_geqrf_pfnr(int64_t m, int64_t n, T* a, int64_t lda, T* tau, T* work, int64_t lwork) {
  if (m <= 0 || n <= 0) return;
  factor_on_threads<T>(geqrf_pfnr_threads(m, n, lwork, budget_for_panel<T>(m, n)),
                       {panel_kind::qr, {a, m, n, lda}, tau, nullptr, 0, work, work + n});
}

template <class T>
int64_t orvo_lapack_geqlf_pf(int64_t m, int64_t n, T* a, int64_t lda, T* tau, T* t, int64_t ldt, T* work,
                             int64_t lwork) {
  if (const int64_t position = refused_by_panel(m, n, lda)) return -position;
  if (m == 0 || n == 0) return 0;
  const panel_budget budget = limited_to(budget_for_panel<T>(m, n));
  // Here n elements per possible thread suffice for real and complex types alike, since nothing is
  // set aside in front of them.
  if (lwork == work_query)
    store_work_size(work, n * largest_budget());
  else if (const int64_t threads = geqlf_pf_threads(m, n, lwork, budget); threads > 1)
    factor_on_threads<T>(threads, {panel_kind::ql, {a, m, n, lda}, tau, t, ldt, nullptr, work});
  else
    orvo_lapack_xgeqlf_pf<T>({a, m, n, lda}, tau, t, ldt);
  return 0;
}

#define EXPORT_WITH_QUERY(name, T, routine)                                                           \
  void orvo_lapack_##name(const int64_t* m, const int64_t* n, T* a, const int64_t* lda, T* tau, T* t, \
                          const int64_t* ldt, T* work, const int64_t* lwork, int64_t* info) {         \
    *info = routine(*m, *n, a, *lda, tau, t, *ldt, work, *lwork);                                     \
  }
// The three templates with external linkage are instantiated explicitly because their bodies are
// visible only here; gelqf_pf sits in the unnamed namespace and is reached through its export.
#define EXPORT(p, T)                                                                                              \
  template void orvo_lapack_geqrf_pf(int64_t, int64_t, T*, int64_t, T*, T*, int64_t, T*, real_of<T>, int64_t);    \
  template void orvo_lapack_geqrf_pfnr(int64_t, int64_t, T*, int64_t, T*, T*, int64_t);                           \
  template int64_t orvo_lapack_geqlf_pf(int64_t, int64_t, T*, int64_t, T*, T*, int64_t, T*, int64_t);             \
  void orvo_lapack_##p##geqrf_pf(const int64_t* m, const int64_t* n, T* a, const int64_t* lda, T* tau, T* t,      \
                                 const int64_t* ldt, T* work, const real_of<T>* tol, int64_t* info) {             \
    orvo_lapack_geqrf_pf(*m, *n, a, *lda, tau, t, *ldt, work, *tol, budget_for_panel<T>(*m, *n));                 \
    if (*m != 0 && *n != 0) *info = 0;                                                                            \
  }                                                                                                               \
  void orvo_lapack_##p##geqrf_pfnr(const int64_t* m, const int64_t* n, T* a, const int64_t* lda, T* tau, T* work, \
                                   const int64_t* lwork) {                                                        \
    orvo_lapack_geqrf_pfnr(*m, *n, a, *lda, tau, work, *lwork);                                                   \
  }                                                                                                               \
  EXPORT_WITH_QUERY(p##gelqf_pf, T, orvo_lapack_gelqf_pf)                                                         \
  EXPORT_WITH_QUERY(p##geqlf_pf, T, orvo_lapack_geqlf_pf)
ORVO_FOR_EACH_PRECISION(EXPORT)
