// A panel of the reduction to tridiagonal form. The calling thread makes the reflectors; for each of them a region
// computes A v, the one operation of order n^2. Every thread multiplies its folded pieces into a vector of its own, and
// these are added in the order of the threads.
#include "lapack/frame.hpp"
#include "lapack/tridiagonal/folded.hpp"
#include "lapack/tridiagonal/tridiagonal.hpp"

using namespace orvo;

namespace {

/// y = the share of one thread in A v
template <class T>
void orvo_lapack_latrd_compute_w(stored_triangle<T> active, const T* v, T* y, int64_t thread, int64_t team) {
  std::fill_n(y, active.n, T(0));
  for (const range piece : folded_pieces(active.upper, active.n, team, thread))
    orvo_lapack_ps_symv_nb(active, piece, T(1), v, y);
}

}  // namespace

template <class T>
void orvo::reduce_panel(stored_triangle<T> a, const tridiagonal_panel<T>& panel, real_of<T>* e, T* tau, int64_t threads,
                        T* slots) {
  const char uplo = a.uplo();
  // Otherwise the calling thread does all that follows the product.
  const bool shared =
      orvo_lapack_ilaenv(ispec::shares_work, routine_name<T>("LATRD"), {&uplo, 1}, a.n, threads, -1, -1) != 0;
  for (int64_t k = 0; k < panel.v.cols; ++k) {
    const column_step step = panel.step(k);
    panel.update_column(k, slots);
    if (step.active.empty()) break;
    generate_reflector(step, panel.v.at(0, panel.own(k)), e, tau);

    // Thread 0 multiplies straight into W, which leaves its slot to one of the two projections.
    const T* v = panel.v.at(step.active.first, panel.own(k));
    T* y = panel.w.at(step.active.first, panel.own(k));
    T* of_v = panel.spare(k);
    T* of_w = slots;
    if (shared && a.upper) std::swap(of_v, of_w);  // callers see which one stays behind in W
    constexpr int64_t tasks = 3;
    const auto run_tasks = [&](range own, int64_t team) {
      if (own.holds(0)) add_partial_vectors(step.active.size(), team - 1, slots + a.n, a.n, y);
      if (own.holds(1)) panel.project(k, panel.w, of_w);
      if (own.holds(2)) panel.project(k, panel.v, of_v);
    };
    lapack_region(threads, [&](int64_t thread, int64_t team) {
      if (thread == 0) threads = team;
      orvo_lapack_latrd_compute_w(a.rest(k + 1), v, thread == 0 ? y : slots + thread * a.n, thread, team);
      if (!shared) return;
      team_barrier(team);
      run_tasks(split_remainder_first(tasks, team, thread), team);
    });
    if (!shared) run_tasks({0, tasks}, threads);
    panel.finish_w(k, tau[step.index], of_v, of_w);
  }
}

template <class T>
bool orvo::panel_takes_threads(char uplo, int64_t n) {
  // The answer is the largest order that does.
  return n <= orvo_lapack_ilaenv(ispec::crossover, routine_name<T>("LATRD"), {&uplo, 1}, n, -1, -1, -1);
}

template <class T>
void orvo_lapack_latrd(char uplo, int64_t n, int64_t nb, T* a, int64_t lda, real_of<T>* e, T* tau, T* w, int64_t ldw,
                       int64_t threads) {
  if (n < 1) return;
  work_buffer<T> slots;
  if (threads > 1 && panel_takes_threads<T>(uplo, n)) slots = work_buffer<T>(threads * n);
  if (!slots) return orvo_lapack_xlatrd(uplo, n, nb, a, lda, e, tau, w, ldw);

  const stored_triangle<T> triangle{upper(uplo) == 'U', n, a, lda};
  const tridiagonal_panel<T> panel{
      triangle.upper, {triangle.at(0, triangle.upper ? n - nb : 0), n, nb, lda}, {w, n, nb, ldw}};
  reduce_panel(triangle, panel, e, tau, threads, slots.data());
}

#define EXPORT(p, h, he, T, R)                                                                                       \
  template void orvo::reduce_panel(stored_triangle<T>, const tridiagonal_panel<T>&, R*, T*, int64_t, T*);            \
  template bool orvo::panel_takes_threads<T>(char, int64_t);                                                         \
  template void orvo_lapack_latrd(char, int64_t, int64_t, T*, int64_t, R*, T*, T*, int64_t, int64_t);                \
  void orvo_lapack_##p##latrd(const char* uplo, const int64_t* n, const int64_t* nb, T* a, const int64_t* lda, R* e, \
                              T* tau, T* w, const int64_t* ldw) {                                                    \
    orvo_lapack_latrd(*uplo, *n, *nb, a, *lda, e, tau, w, *ldw, lapack_budget());                                    \
  }
ORVO_FOR_EACH_HERMITIAN(EXPORT)
