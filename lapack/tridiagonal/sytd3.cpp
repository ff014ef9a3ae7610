// The unblocked reduction to tridiagonal form with threads, one region a column. The update of a step, A -= v w^H +
// w v^H, is left pending: the calling thread applies it to the one column that the next reflector is made of, and in
// the next region every thread applies it to its folded pieces just before it multiplies them by that reflector.
#include "core/blas/level2.hpp"
#include "lapack/frame.hpp"
#include "lapack/tridiagonal/folded.hpp"
#include "lapack/tridiagonal/tridiagonal.hpp"

using namespace orvo;

template <class T>
void orvo_lapack_sytd3(stored_triangle<T> a, real_of<T>* d, real_of<T>* e, T* tau, int64_t threads) {
  const char uplo = a.uplo();
  const int64_t n = a.n;
  const int64_t nx =
      std::max<int64_t>(1, orvo_lapack_ilaenv(ispec::crossover, routine_name<T>(is_complex<T> ? "HETD2" : "SYTD2"),
                                              {&uplo, 1}, n, -1, -1, -1));
  work_buffer<T> slots;
  if (threads > 1 && n > nx) slots = work_buffer<T>((threads + 1) * n);
  if (!slots) return orvo_lapack_sytd2(a, 0, d, e, tau);

  // Both vectors of the pending update are indexed by the rows of A.
  T* w = slots.data() + threads * n;
  const T* pending = nullptr;
  // Applies it to some columns of what is left after `count` steps.
  const auto update = [&](int64_t count, range columns) {
    if (!pending) return;
    const range rows = a.unreduced(count);
    orvo_blas_xsyr2_in_thread(uplo, rows.size(), columns, T(-1), pending + rows.first, 1, w + rows.first, 1,
                              a.rest(count).a, a.ld);
  };

  const int64_t steps = n - nx;
  for (int64_t k = 0; k < steps; ++k) {
    const column_step step(a.upper, n, k);
    const int64_t m = step.active.size();
    update(k, a.upper ? range{m, m + 1} : range{0, 1});
    T* column = a.at(0, step.column);
    column[step.column] = std::real(column[step.column]);
    generate_reflector(step, column, e, tau);

    const T factor = tau[step.index];
    const T* v = column + step.active.first;
    lapack_region(threads, [&](int64_t thread, int64_t team) {
      if (thread == 0) threads = team;
      T* partial = slots.data() + thread * n;
      std::fill_n(partial, m, T(0));
      for (const range piece : folded_pieces(a.upper, m, team, thread)) {
        update(k + 1, piece);
        if (factor != T(0)) orvo_lapack_ps_symv_nb(a.rest(k + 1), piece, factor, v, partial);
      }
    });
    pending = nullptr;
    if (factor == T(0)) continue;
    T* y = w + step.active.first;
    std::copy_n(slots.data(), m, y);
    add_partial_vectors(m, threads - 1, slots.data() + n, n, y);
    complete_w(m, factor, v, y);
    pending = column;
  }

  if (pending)
    lapack_region(threads, [&](int64_t thread, int64_t team) {
      for (const range piece : folded_pieces(a.upper, nx, team, thread)) update(steps, piece);
    });
  restore_tridiagonal(a, {0, steps}, d, e);
  orvo_lapack_sytd2(a, steps, d, e, tau);
}

#define INSTANTIATE(p, T) template void orvo_lapack_sytd3(stored_triangle<T>, real_of<T>*, real_of<T>*, T*, int64_t);
ORVO_FOR_EACH_PRECISION(INSTANTIATE)
