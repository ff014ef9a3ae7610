// The blocked reduction to tridiagonal form in full storage: latrd reduces a panel, one region updates the rest of the
// matrix by folded pieces, and sytd3 reduces the block that the panels leave.
#include "lapack/frame.hpp"
#include "lapack/tridiagonal/folded.hpp"
#include "lapack/tridiagonal/tridiagonal.hpp"

using namespace orvo;

namespace {

// The result is the position of the first bad argument of the exported routine, where lda is the
// fourth and lwork the ninth, or 0 if none is bad.
constexpr int64_t refused_by_sytrd(char uplo, int64_t n, int64_t lda, int64_t lwork) {
  if (!is_uplo(uplo)) return 1;
  if (n < 0) return 2;
  if (is_short(lda, n)) return 4;
  return lwork < 1 && lwork != work_query ? 9 : 0;
}

// With 0 panels nb has no effect, and reduce_blocked hands the whole matrix to sytd3.
struct panel_plan {
  int64_t nb, panels;
};

/// Panels are reduced until at most max(nb, crossover) columns are left; W takes n nb elements of work.
///   n 100, nb 8, crossover 40 -> 8 panels; with lwork 350 -> 20 panels of 3; with lwork 150 -> none
constexpr panel_plan plan_panels(int64_t n, int64_t nb, int64_t crossover, int64_t least_nb, int64_t lwork) {
  const int64_t nx = std::max(nb, crossover);
  if (nb <= 1 || nx >= n) return {1, 0};
  if (lwork < n * nb) {
    // A short work narrows the panels until W fits: 350 / 100 gives 3. nx keeps the value made
    // from the wider nb.
    nb = lwork / n;
    // The bound of 1 also catches lwork < n, where nb is 0 and ceil_div would divide by it.
    if (nb < std::max<int64_t>(least_nb, 1)) return {1, 0};
  }
  // Rounding up goes less than nb columns past n - nx, and nx is no smaller than nb, so sytd3 gets
  // at least one column: 60 / 8 gives 8 panels, or 64 columns of 100, and leaves 36.
  return {nb, ceil_div(n - nx, nb)};
}

template <class T>
void reduce_blocked(stored_triangle<T> a, panel_plan plan, real_of<T>* d, real_of<T>* e, T* tau, T* work,
                    int64_t threads) {
  const int64_t nb = plan.nb;
  const int64_t blocked = plan.panels * nb;
  for (int64_t done = 0; done < blocked; done += nb) {
    const stored_triangle<T> block = a.rest(done);
    const int64_t first = a.unreduced(done).first;
    orvo_lapack_latrd(a.uplo(), block.n, nb, block.a, a.ld, e + first, tau + first, work, a.n, threads);

    // A -= V W^H + W V^H
    const range rows = block.unreduced(nb);
    const stored_triangle<T> rest = block.rest(nb);
    // V is no copy but lies in the panel's columns of A, the last nb of the block for upper and
    // the first nb for lower. With order 100 and nb 8, upper V starts at column 92.
    const matrix_view<T> v{block.at(rows.first, a.upper ? rest.n : 0), rest.n, nb, a.ld};
    const matrix_view<T> w{work + rows.first, rest.n, nb, a.n};
    lapack_region(threads, [&](int64_t thread, int64_t team) {
      for (const range piece : folded_pieces(a.upper, rest.n, team, thread))
        orvo_lapack_ps_syr2k_nb(a.upper, piece, v, w, rest.at(0, piece.first), a.ld);
    });
    // Only now may e overwrite the 1 of each reflector, since the update has read V from these
    // places.
    restore_tridiagonal(a, {done, done + nb}, d, e);
  }
  const int64_t first = a.unreduced(blocked).first;
  orvo_lapack_sytd3(a.rest(blocked), d + first, e + first, tau + first, threads);
}

template <class T>
int64_t orvo_lapack_sytrd(char uplo, int64_t n, T* a, int64_t lda, real_of<T>* d, real_of<T>* e, T* tau, T* work,
                          int64_t lwork) {
  constexpr std::string_view stem = is_complex<T> ? "HETRD" : "SYTRD";
  if (const int64_t position = refused_by_sytrd(uplo, n, lda, lwork)) return refuse<T>(stem, position);
  const auto query = [&](int64_t question, int64_t n1, int64_t n2) {
    return orvo_lapack_ilaenv(question, routine_name<T>(stem), {&uplo, 1}, n1, n2, -1, -1);
  };
  const double microseconds = 2.0 / 3 * n * n * n / tridiagonal_speed.of<T>();
  const int64_t threads = n < query(ispec::crossover, -1, -1) ? 1 : lapack_budget_or_size(lwork, microseconds);
  if (threads == 1) {
    orvo_lapack_xsytrd(uplo, n, a, lda, d, e, tau, work, lwork);
    if (n == 0) store_work_size(work, 1);
    return 0;
  }

  const int64_t nb = query(ispec::block_size, n, threads);
  if (lwork != work_query && n > 0) {
    const panel_plan plan =
        plan_panels(n, nb, query(ispec::crossover, n, threads), query(ispec::least_block_size, n, -1), lwork);
    reduce_blocked<T>({upper(uplo) == 'U', n, a, lda}, plan, d, e, tau, work, threads);
  }
  // This comes last because W has lain in work until now. The size is for the full nb, even if the
  // plan had to take narrower panels.
  store_work_size(work, n * nb);
  return 0;
}

}  // namespace

#define EXPORT(p, h, he, T, R)                                                                                    \
  void orvo_lapack_##p##he##trd(const char* uplo, const int64_t* n, T* a, const int64_t* lda, R* d, R* e, T* tau, \
                                T* work, const int64_t* lwork, int64_t* info) {                                   \
    *info = orvo_lapack_sytrd(*uplo, *n, a, *lda, d, e, tau, work, *lwork);                                       \
  }
ORVO_FOR_EACH_HERMITIAN(EXPORT)
