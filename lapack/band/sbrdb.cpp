// A symmetric or Hermitian band to tridiagonal form, by a pipeline of sweeps.
//
// For Q the sweeps go in groups of kd. A group leaves a staircase of reflectors, which is formed into blocks; these are
// applied to Q by bands of rows, while the next group is under way:
//
//     sweeps of group 0 | form 0 | apply 0, sweeps of group 1 | form 1 | apply 1, ...           | is a barrier
//
// Forming empties the staircase and applying empties the blocks, so one of each is enough.
#include "lapack/band/sbrdb.hpp"

#include "core/lapack/band/symmetric_chase.hpp"
#include "lapack/auxiliary/auxiliary.hpp"
#include "lapack/band/staircase_product.hpp"
#include "lapack/band/sweep_pipeline.hpp"
#include "lapack/frame.hpp"

using namespace orvo;

namespace {

/// `vectors` has `stride` elements for each thread.
template <class T>
void reduce_without_q(const symmetric_band<T>& a, sweep_pipeline& pipeline, int64_t threads, T* vectors,
                      int64_t stride) {
  const int64_t steps = a.steps(0);  // with too few of them the pipeline takes longer than one thread
  const bool short_sweeps = steps < tuned<T>(ispec::crossover, "SBRDB", a.n, a.kd);
  const int64_t useful = short_sweeps ? 1 : sweep_pipeline::useful_threads(steps);
  lapack_region(std::min(threads, useful), [&](int64_t thread, int64_t) {
    pipeline.run(
        a.sweeps(), [&](int64_t sweep) { return a.steps(sweep); },
        [&](int64_t sweep, int64_t step) { chase_step<T>(a, sweep, step, vectors + thread * stride, nullptr); });
  });
}

/// The work array of sbrdbm, as offsets. It begins with a vector of n elements for each thread.
struct work_layout {
  int64_t tau, v, products, slots, size;

  constexpr work_layout(bool with_q, int64_t n, int64_t kd, int64_t threads)
      : tau(threads * n),
        v(tau + n),
        products(v + n * kd),
        slots(products + n * kd),
        size(with_q ? slots + 4 * kd * (n + kd) : tau) {}
};

/// The rows of Q in one task: enough for fast products, and two tasks a thread where there are that many rows
constexpr int64_t band_height(int64_t n, int64_t team) {
  return std::clamp<int64_t>(round_up(ceil_div(n, 2 * team), 8), 32, 256);
}

template <class T>
void reduce_with_q(const symmetric_band<T>& a, matrix_view<T> q, sweep_pipeline& pipeline, int64_t threads, T* work) {
  const int64_t n = a.n;
  const int64_t kd = a.kd;
  const work_layout layout(true, n, kd, threads);
  T* tau = work + layout.tau;
  const matrix_view<T> v{work + layout.v, n, kd, n};
  staircase_product<T> product{work + layout.slots, work + layout.products};

  lapack_region(threads, [&](int64_t thread, int64_t team) {
    const int64_t height = band_height(n, team);
    in_blocks({0, a.sweeps()}, kd, [&](range group) {
      const int64_t first_column = group.first + 1;  // of Q; it is index 0 of the staircase
      // The threads that the pipeline has no use for are left to the bands of the last group.
      if (thread < sweep_pipeline::useful_threads(a.steps(group.first)))
        pipeline.run(
            group.last, [&](int64_t sweep) { return a.steps(sweep); },
            [&](int64_t sweep, int64_t step) {
              const int64_t j = a.span(sweep, step).first - first_column;
              tau[j] = chase_step(a, sweep, step, work + thread * n, v.at(j, sweep - group.first));
            });
      team_barrier(team);

      const staircase<T> stairs{n - first_column, kd, v.data, v.ld, tau};
      product.run(stairs, q.columns({first_column, n}), height, thread, team);
    });
  });
}

constexpr bool wants_q(char vect) { return upper(vect) == 'V' || upper(vect) == 'U'; }

/// The shortest work array that sbrdbm takes, and the one that it asks for. The latter has room for two groups of
/// reflectors, which is more than work_layout needs.
constexpr int64_t least_work(char vect, int64_t n, int64_t kd) { return wants_q(vect) ? n : kd; }
constexpr int64_t best_work(char vect, int64_t n, int64_t kd, int64_t threads) {
  const int64_t group_size = (kd + 2) * n + 5 * kd * (n + kd);
  return std::max(least_work(vect, n, kd), threads * n + (wants_q(vect) ? 2 * group_size : 0));
}

constexpr int64_t refused_by_sbrdbm(char vect, char uplo, int64_t n, int64_t kd, int64_t ldab, int64_t ldq,
                                    int64_t lwork) {
  if (!wants_q(vect) && upper(vect) != 'N') return 1;
  if (!is_uplo(uplo)) return 2;
  if (n < 0) return 3;
  if (kd < 0) return 4;
  if (is_short(ldab, 2 * kd)) return 6;
  if (wants_q(vect) && is_short(ldq, n)) return 10;
  return lwork != work_query && is_short(lwork, least_work(vect, n, kd)) ? 12 : 0;
}

constexpr int64_t refused_by_sbrdbn(char uplo, int64_t n, int64_t kd, int64_t ldab, int64_t lwork, int64_t threads) {
  if (!is_uplo(uplo)) return 1;
  if (n < 0) return 2;
  if (kd < 0) return 3;
  if (is_short(ldab, 2 * kd)) return 5;
  return lwork != work_query && is_short(lwork, threads * kd) ? 9 : 0;
}

/// Whether there is any bulge to chase
template <class T>
bool needs_pipeline(const symmetric_band<T>& a) {
  return a.kd >= 2 && a.sweeps() > 0;
}

/// q is null if it isn't wanted. Returns the info.
template <class T>
int64_t reduce(const symmetric_band<T>& a, T* q, int64_t ldq, int64_t threads, T* work, int64_t lwork) {
  const bool pipelined = !a.upper && needs_pipeline(a);
  const int64_t needed = work_layout(q != nullptr, a.n, a.kd, threads).size;
  work_buffer<T> own;
  if (pipelined && lwork < needed) own = work_buffer<T>(needed);
  if (!pipelined || (lwork < needed && !own)) {
    orvo_lapack_sbrdb(a, q, ldq, work);
    return 0;
  }
  if (own) work = own.data();

  sweep_pipeline pipeline(a.sweeps());
  if (!pipeline) return ORVO_LAPACK_NO_MEMORY;
  clear_fill_rows(a);
  if (q)
    reduce_with_q(a, {q, a.n, a.n, ldq}, pipeline, threads, work);
  else
    reduce_without_q(a, pipeline, threads, work, a.n);
  copy_last_elements(a);
  return 0;
}

}  // namespace

template <class T>
int64_t orvo_lapack_sbrdbm(char vect, char uplo, int64_t n, int64_t kd, T* ab, int64_t ldab, real_of<T>* d,
                           real_of<T>* e, T* q, int64_t ldq, T* work, int64_t lwork) {
  if (const int64_t position = refused_by_sbrdbm(vect, uplo, n, kd, ldab, ldq, lwork))
    return refuse<T>(is_complex<T> ? "HBRDB" : "SBRDB", position);
  // the sweeps of each group, and its update of Q
  const double regions = std::max(2.0 * n / std::max<int64_t>(kd, 1), 1.0);
  const int64_t threads =
      wants_q(vect) ? lapack_budget<T>(band_with_q_speed, static_cast<double>(n) * n, regions) : lapack_budget();
  int64_t info = 0;
  if (lwork != work_query && n > 0) {
    if (upper(vect) == 'V') orvo_lapack_laset('A', n, n, T(0), T(1), q, ldq);
    const symmetric_band<T> a{upper(uplo) == 'U', n, kd, ab, ldab, d, e};
    info = reduce(a, wants_q(vect) ? q : nullptr, ldq, threads, work, lwork);
  }
  store_work_size(work, best_work(vect, n, kd, threads));
  return info;
}

template <class T>
int64_t orvo_lapack_sbrdbn(char uplo, int64_t n, int64_t kd, T* ab, int64_t ldab, real_of<T>* d, real_of<T>* e, T* work,
                           int64_t lwork) {
  const int64_t most_threads = largest_budget();
  if (const int64_t position = refused_by_sbrdbn(uplo, n, kd, ldab, lwork, most_threads)) return -position;
  store_work_size(work, most_threads * kd);
  if (lwork == work_query || n == 0) return 0;

  const symmetric_band<T> a{upper(uplo) == 'U', n, kd, ab, ldab, d, e};
  if (needs_pipeline(a)) {
    sweep_pipeline pipeline(a.sweeps());
    if (!pipeline) return ORVO_LAPACK_NO_MEMORY;
    clear_fill_rows(a);
    reduce_without_q(a, pipeline, lapack_budget(), work, kd);
    copy_last_elements(a);
  } else {
    orvo_lapack_sbrdb<T>(a, nullptr, 1, work);
  }
  store_work_size(work, most_threads * kd);
  return 0;
}

#define EXPORT(p, h, he, T, R)                                                                                      \
  template int64_t orvo_lapack_sbrdbm(char, char, int64_t, int64_t, T*, int64_t, R*, R*, T*, int64_t, T*, int64_t); \
  template int64_t orvo_lapack_sbrdbn(char, int64_t, int64_t, T*, int64_t, R*, R*, T*, int64_t);                    \
  void orvo_lapack_##p##h##brdbm(const char* vect, const char* uplo, const int64_t* n, const int64_t* kd, T* ab,    \
                                 const int64_t* ldab, R* d, R* e, T* q, const int64_t* ldq, T* work,                \
                                 const int64_t* lwork, int64_t* info) {                                             \
    *info = orvo_lapack_sbrdbm(*vect, *uplo, *n, *kd, ab, *ldab, d, e, q, *ldq, work, *lwork);                      \
  }                                                                                                                 \
  void orvo_lapack_##p##h##brdbn(const char* uplo, const int64_t* n, const int64_t* kd, T* ab, const int64_t* ldab, \
                                 R* d, R* e, T* work, const int64_t* lwork, int64_t* info) {                        \
    *info = orvo_lapack_sbrdbn(*uplo, *n, *kd, ab, *ldab, d, e, work, *lwork);                                      \
  }
ORVO_FOR_EACH_HERMITIAN(EXPORT)
