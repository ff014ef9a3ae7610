// A real symmetric matrix to tridiagonal form in two stages: to a band, with the help of a card (syrdb_band.cpp), and
// from there by the sweeps of sbrdbm on the host.
#include "core/lapack/band/symmetric_chase.hpp"
#include "lapack/band/sbrdb.hpp"
#include "lapack/frame.hpp"
#include "lapack/offload/dense/syrdb_band.hpp"
#include "lapack/qr/q.hpp"
#include "orvo/offload.h"

using namespace orvo;

namespace {

/// The kd that leaves the choice to the tuning table
constexpr int64_t tuned_kd = -1;

constexpr int64_t refused_by_syrdb(char jobz, int64_t n, int64_t kd, int64_t lda, int64_t ldz) {
  if (n < 0) return 3;
  if (kd != tuned_kd && kd < (n > 1 ? 1 : 0)) return 4;
  if (is_short(lda, n)) return 6;
  return jobz == 'U' && is_short(ldz, n) ? 11 : 0;
}

/// The work with which the panels are as wide as the band
constexpr int64_t full_width_work(int64_t n, int64_t kd) { return (3 * kd + 3) * n; }

/// For n = 10, kd = 2 and one thread: 100, and 420 with Q
constexpr int64_t best_work(char jobz, int64_t n, int64_t kd, int64_t threads) {
  const int64_t for_q = 2 * ((kd + 2) * n + 5 * kd * (n + kd));
  return full_width_work(n, kd) + threads * n + (jobz == 'N' ? 0 : for_q);
}

constexpr int64_t panel_width(int64_t n, int64_t kd, int64_t lwork) {
  return std::max<int64_t>(lwork >= full_width_work(n, kd) ? kd : lwork / n / 3 - 1, 1);
}

/// Either triangle gives the lower band.
template <class T>
void copy_band(bool upper, matrix_view<T> a, const symmetric_band<T>& band) {
  for (int64_t j = 0; j < band.n; ++j)
    for (int64_t i = j; i <= std::min(j + band.kd, band.n - 1); ++i) *band.at(i, j) = upper ? a(j, i) : a(i, j);
}

/// A = the Q of the first stage. No reflector touches the first kd rows and columns (upper: the last); moved by kd
/// columns, the reflectors are those of a Q R (upper: Q L) factorization of the other rows and columns.
template <class T>
void form_q(const band_stage& stage, matrix_view<T> a, const T* tau, T* work, int64_t lwork) {
  const int64_t n = stage.n, kd = stage.kd;
  const range touched = stage.upper ? range{0, n - kd} : range{kd, n};
  for (int64_t turn = 0; turn < n; ++turn) {
    const int64_t j = stage.upper ? turn : n - 1 - turn;  // so that no reflector is overwritten before it has moved
    std::fill_n(a.at(0, j), n, T(0));
    if (!touched.holds(j))
      a(j, j) = T(1);
    else if (stage.upper)
      std::copy_n(a.at(0, j + kd), j, a.at(0, j));
    else
      std::copy_n(a.at(j + 1, j - kd), n - j - 1, a.at(j + 1, j));
  }
  const int64_t order = touched.size();
  orvo_lapack_org(stage.upper ? reflector_kind::ql : reflector_kind::qr, order, order, order,
                  a.block(touched, touched).data, a.ld, stage.upper ? tau + kd : tau, work, lwork);
}

/// Both stages. q is A itself for the Q that is to replace it, Z, or nothing. Returns the info.
template <class T>
int64_t reduce(const band_stage& stage, matrix_view<T> a, T* d, T* e, T* tau, matrix_view<T> q, bool q_replaces_a,
               T* work, int64_t lwork, int64_t threads) {
  // The stages have the work array one after the other. The second needs the band and one more vector.
  const int64_t n = stage.n;
  const int64_t ldab = 2 * stage.kd + 1;
  const int64_t needed = std::max(3 * stage.nb, ldab + 1) * n;
  work_buffer<T> own;
  if (lwork < needed) {
    own = work_buffer<T>(needed);
    if (!own) return ORVO_AO_NO_MEMORY;
    work = own.data();
    lwork = needed;
  }

  reduce_to_band(stage, a.data, tau, q_replaces_a ? matrix_view<T>{} : q, work, threads);

  const symmetric_band<T> band{false, n, stage.kd, work, ldab, d, e};
  T* const rest = work + ldab * n;
  const int64_t rest_length = lwork - ldab * n;
  copy_band(stage.upper, a, band);
  if (q_replaces_a) form_q(stage, a, tau, rest, rest_length);

  // Where that work is too short for its threads, sbrdbm allocates.
  const int64_t info =
      orvo_lapack_sbrdbm(q.data ? 'U' : 'N', 'L', n, band.kd, band.ab, ldab, d, e, q.data, q.ld, rest, rest_length);
  if (info != ORVO_LAPACK_NO_MEMORY) return info;
  orvo_lapack_sbrdb(band, q.data, q.ld, rest);
  return 0;
}

/// jobz is a capital. Returns the info.
template <class T>
int64_t orvo_lapack_ao_syrdb(char jobz, char uplo, int64_t n, int64_t kd, T* a, int64_t lda, T* d, T* e, T* tau, T* z,
                             int64_t ldz, T* work, int64_t lwork) {
  if (const int64_t position = refused_by_syrdb(jobz, n, kd, lda, ldz)) return -position;
  const int64_t threads = lapack_budget();
  if (kd == tuned_kd)
    kd = orvo_lapack_ilaenv(ispec::block_size, routine_name<T>("SYRDB"), {&jobz, 1}, n, threads, 1, -1);
  kd = std::min(kd, std::max<int64_t>(n - 1, 0));

  int64_t info = 0;
  if (lwork != work_query && n > 0) {
    const matrix_view<T> whole{a, n, n, lda};
    matrix_view<T> q{};
    if (jobz == 'V') q = whole;
    if (jobz == 'U') q = {z, n, n, ldz};
    const band_stage stage{upper(uplo) == 'U', n, kd, panel_width(n, kd, lwork), lda};
    info = reduce(stage, whole, d, e, tau, q, jobz == 'V', work, lwork, threads);
  }
  if (lwork == work_query || lwork > 0) store_work_size(work, best_work(jobz, n, kd, threads));
  return info;
}

}  // namespace

// A query that is answered leaves info as it is.
#define EXPORT(p, T)                                                                                                   \
  int32_t orvo_lapack_ao_##p##syrdb_hao(const char* jobz, const char* uplo, const int64_t* n, const int64_t* kd, T* a, \
                                        const int64_t* lda, T* d, T* e, T* tau, T* z, const int64_t* ldz, T* work,     \
                                        const int64_t* lwork, int64_t* info) {                                         \
    const int64_t result =                                                                                             \
        orvo_lapack_ao_syrdb(upper(*jobz), *uplo, *n, *kd, a, *lda, d, e, tau, z, *ldz, work, *lwork);                 \
    if (*lwork != work_query || result != 0) *info = result;                                                           \
    return static_cast<int32_t>(*info);                                                                                \
  }
ORVO_FOR_EACH_REAL(EXPORT)
