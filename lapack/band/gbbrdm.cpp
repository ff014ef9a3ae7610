// A general band to upper bidiagonal form: a pipeline of sweeps, whose reflectors are then applied to Q and P^H in
// groups.
#include "lapack/band/lasinc.hpp"
#include "lapack/band/sweep_pipeline.hpp"
#include "lapack/frame.hpp"

using namespace orvo;

namespace {

// The factor must be given as a capital letter; only vect is folded to upper case.
constexpr bool wants(char vect, char factor) { return upper(vect) == factor || upper(vect) == 'B'; }

/// The positions don't count `mode`.
constexpr int64_t refused_by_gbbrdm(char vect, int64_t m, int64_t n, int64_t ncc, int64_t kl, int64_t ku, int64_t lda,
                                    int64_t ldq, int64_t ldpt, int64_t ldc, int64_t lwork) {
  // The gaps in the numbers are the arrays, which aren't checked: a is 7, q 9, pt 11, c 13 and
  // work 15.
  if (!wants(vect, 'Q') && !wants(vect, 'P') && upper(vect) != 'N') return 1;
  if (m < 0) return 2;
  if (n < 0) return 3;
  if (ncc < 0) return 4;
  if (kl < 0) return 5;
  if (ku < 0) return 6;
  if (lda < m) return 8;
  if (is_short(ldq, wants(vect, 'Q') ? m : 1)) return 10;
  if (is_short(ldpt, wants(vect, 'P') ? n : 1)) return 12;
  if (ldc < 1) return 14;
  // The minimum covers two arrays of tau and the scratch of a single sweeping thread: for m = 100,
  // n = 80, kl = 3, ku = 4 it is 2 (100 + 7) = 214. A work size query passes with any buffer.
  return lwork != work_query && lwork < 2 * (std::max(m, n) + kl + ku) ? 16 : 0;
}

/// From which on the sweeps take so many threads. They use 2 kd elements each and two arrays of tau.
template <class T>
constexpr int64_t threaded_work_size(int64_t longer_side, int64_t kd, int64_t threads) {
  // For order 100, kd = 7 and 4 threads, real data needs 4 * 14 + 200 + 1 = 257 elements, complex
  // data 4 * (14 + 100) + 201 = 657.
  return threads * (2 * kd + (is_complex<T> ? longer_side : 0)) + 2 * longer_side + 1;
}

/// One of the two matrices that the reflectors are applied to
template <class T>
struct factor {
  // If set, the reflectors act on the columns and extent counts rows; otherwise it is the other
  // way round.
  bool from_right;
  int64_t extent;  // its size in the direction that the reflectors don't act on
  T* data;
  int64_t ld;
  int64_t group_width;
};

/// `all` holds the reflectors of every sweep; its index 0 is index `shift` of the factor.
template <class T>
void apply_in_groups(const sweep_group<T>& all, int64_t shift, const factor<T>& c, matrix_view<T> e, T* w,
                     int64_t threads) {
  in_blocks({0, all.sweeps}, c.group_width, [&](range sweeps) {
    sweep_group<T> group = all;
    // Each sweep starts one index after the one before. A group that begins at sweep 32 thus has
    // its reflectors 32 steps down the diagonal of v, is 32 shorter, and meets the factor 32
    // columns (from the right) or rows (from the left) further on.
    group.length -= sweeps.first;
    group.sweeps = sweeps.size();
    group.v += sweeps.first * (1 + all.ldv);
    group.tau += sweeps.first;
    T* first = c.data + (shift + sweeps.first) * (c.from_right ? c.ld : 1);
    // W takes the shape of the piece being multiplied: extent rows from the right, at most e.cols
    // rows from the left.
    orvo_lapack_lasinc(group, c.from_right, c.extent, first, c.ld, e, w, c.from_right ? c.extent : e.cols, threads);
  });
}

/// `scratch` has room for the sweeps of so many threads. Returns the info.
template <class T>
int64_t reduce(const general_band<T>& band, const factor<T>& q, const factor<T>& pt, int64_t threads,
               int64_t sweep_threads, T* scratch) {
  const matrix_view<T>& a = band.a;
  const int64_t kd = band.kd();
  // The order of the largest block: g reflectors of size s, each shifted by one, span s + g - 1
  // indices, so 4 of size 8 span 11. The larger of both group widths is used because the two
  // factors share e and w.
  const int64_t nbw = std::max(kd, band.kl + 1) + std::max(q.group_width, pt.group_width) - 1;
  // One square of order nbw per thread, stacked on top of each other; lasinc gets the size of its
  // batches from this shape.
  const int64_t lde = threads * nbw;
  work_buffer<T> e, w;
  // All memory is obtained before the first sweep, so a failure here leaves the band as it was.
  // Without a wanted factor neither buffer is needed.
  if (band.keeps_left || band.keeps_right) {
    e = work_buffer<T>(lde * nbw);
    w = work_buffer<T>(std::max(q.extent, pt.extent) * nbw);
    if (!e || !w) return ORVO_LAPACK_NO_MEMORY;
  }
  sweep_pipeline pipeline(band.sweeps());
  if (!pipeline) return ORVO_LAPACK_NO_MEMORY;

  // The region ends before the reflectors are applied below, which needs the finished sweeps. Each
  // thread has its own 2 kd elements of scratch.
  lapack_region(std::min(sweep_threads, sweep_pipeline::useful_threads(band.steps(0))), [&](int64_t thread, int64_t) {
    pipeline.run(
        band.sweeps(), [&](int64_t sweep) { return band.steps(sweep); },
        [&](int64_t sweep, int64_t step) { chase_step(band, sweep, step, scratch + thread * 2 * kd); });
  });

  const matrix_view<T> squares{e.data(), lde, nbw, lde};
  // The left reflectors lie in the columns of a, starting at row 0. The right ones lie in its rows
  // from column 1 on, hence the start at a(0, 1), the length less one and the shift of 1.
  if (band.keeps_left)
    apply_in_groups<T>({true, a.rows, band.sweeps(), band.kl + 1, kd, a.data, a.ld, band.tauq}, 0, q, squares, w.data(),
                       threads);
  if (band.keeps_right)  // the last two rows of a square matrix have no reflector
    apply_in_groups<T>({false, a.cols - 1, std::min(a.rows, a.cols - 2), kd, kd, a.at(0, 1), a.ld, band.taup}, 1, pt,
                       squares, w.data(), threads);
  return 0;
}

template <class T>
int64_t orvo_lapack_gbbrdm(char vect, int64_t mode, int64_t m, int64_t n, int64_t ncc, int64_t kl, int64_t ku, T* a,
                           int64_t lda, T* q, int64_t ldq, T* pt, int64_t ldpt, int64_t ldc, T* work, int64_t lwork) {
  // The result is the info: 0, what refuse makes of the position, or the code for lack of memory.
  if (const int64_t position = refused_by_gbbrdm(vect, m, n, ncc, kl, ku, lda, ldq, ldpt, ldc, lwork))
    return refuse<T>("GBBRDM", position);
  if (m == 0 || n == 0) return 0;
  const int64_t threads = lapack_budget();
  const int64_t longer_side = std::max(m, n);
  if (lwork == work_query) {
    store_work_size(work, threaded_work_size<T>(longer_side, kl + ku, largest_budget()));
    return 0;
  }

  // Layout of work: tauq, then taup, each of the longer side, then the scratch of the sweeps.
  const general_band<T> band{{a, m, n, lda}, kl, ku, work, work + longer_side, wants(vect, 'Q'), wants(vect, 'P')};
  if (band.sweeps() > 0) {
    const auto group_width = [&](std::string_view side, int64_t order) {
      const int64_t answer =
          orvo_lapack_ilaenv(ispec::least_block_size, routine_name<T>("GBBRDM"), side, order, threads, -1, -1);
      // The clamp needs order >= 1, which holds because empty matrices have returned by now.
      return std::clamp<int64_t>(answer, 1, order);
    };
    const factor<T> left{mode > 0, m > n && ncc > 0 ? ncc : m, q, ldq, group_width("L", m)};
    const factor<T> right{mode <= 0, n, pt, ldpt, group_width("R", n)};
    // A short work array only reduces the sweeps to one thread; applying the reflectors still uses
    // the full budget.
    const bool has_room = lwork >= threaded_work_size<T>(longer_side, kl + ku, threads);
    if (const int64_t info = reduce(band, left, right, threads, has_room ? threads : 1, work + 2 * longer_side))
      return info;
  }
  // The diagonal goes to work[0] onwards and the superdiagonal to work[n] onwards: for m = 3 and n
  // = 5, to 0 .. 2 and 5 .. 7. This overwrites the arrays of tau, so it must follow reduce. It
  // also runs if no sweep was needed.
  for (int64_t k = 0; k < std::min(m, n); ++k) {
    work[k] = band.a(k, k);
    if (k + 1 < n) work[n + k] = band.a(k, k + 1);
  }
  return 0;
}

}  // namespace

// The matrix C has no name here because it is neither read nor changed; of its arguments, ncc and
// ldc are checked, and ncc can set the extent of Q.
#define EXPORT(p, T)                                                                                                   \
  void orvo_lapack_##p##gbbrdm(const char* vect, const int64_t* mode, const int64_t* m, const int64_t* n,              \
                               const int64_t* ncc, const int64_t* kl, const int64_t* ku, T* a, const int64_t* lda,     \
                               T* q, const int64_t* ldq, T* pt, const int64_t* ldpt, T*, const int64_t* ldc, T* work,  \
                               const int64_t* lwork, int64_t* info) {                                                  \
    *info = orvo_lapack_gbbrdm(*vect, *mode, *m, *n, *ncc, *kl, *ku, a, *lda, q, *ldq, pt, *ldpt, *ldc, work, *lwork); \
  }
ORVO_FOR_EACH_PRECISION(EXPORT)
