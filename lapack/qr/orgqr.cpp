// Forms Q in the place of its reflectors, for all four factorizations; told for QR.
//
// The triangular factors of all blocks come first, side by side on the team. Then, from the last block to the first,
// the block's reflectors move to a copy and unit vectors take their place, so that one application of the block, on all
// threads, yields its own columns of Q and brings those on their right one block further.
#include "lapack/frame.hpp"
#include "lapack/qr/q.hpp"
#include "lapack/qr/reflector_kind.hpp"
#include "lapack/qr/sliced_larfb.hpp"

using namespace orvo;

namespace {

constexpr int64_t refused_by_orgqr(reflector_kind kind, int64_t m, int64_t n, int64_t k, int64_t lda, int64_t lwork) {
  const int64_t vectors = in_rows(kind) ? m : n;
  if (m < 0) return 1;
  if (in_rows(kind) ? n < m : n < 0 || n > m) return 2;
  if (k < 0 || k > vectors) return 3;
  if (is_short(lda, m)) return 5;
  return lwork != work_query && is_short(lwork, vectors) ? 8 : 0;
}

/// Zeros in some columns of an array
template <class T>
void clear(matrix_view<T> a, range columns) {
  for (int64_t j = columns.first; j < columns.last; ++j) std::fill_n(a.at(0, j), a.rows, T(0));
}

/// The work array holds nb columns each for the triangular factors, the scratch of a block's application, and the copy
/// of its reflectors.
template <class T>
class generation {
 public:
  generation(const reflectors<T>& q, int64_t nb, T* work, int64_t threads)
      : q_(q),
        nb_(nb),
        triangles_(work),
        scratch_(triangles_ + q.k * nb),
        copy_(scratch_ + q.vectors() * nb),
        threads_(threads) {}

  /// The first `blocked` reflectors go by blocks, the others one by one.
  void run(int64_t blocked) {
    form_tail(blocked);
    const int64_t blocks = ceil_div(blocked, nb_);
    lapack_dynamic_loop(threads_, blocks,
                        [&](int64_t b) { q_.form_triangle(nth_block(blocked, nb_, b), triangles_, nb_); });
    for (int64_t b = blocks - 1; b >= 0; --b) apply(nth_block(blocked, nb_, b));
  }

 private:
  /// The vectors from `first` on, as the reflectors from `first` on make them
  void form_tail(int64_t first) const {
    const range tail{first, q_.vectors()};
    if (tail.empty()) return;
    if (first == q_.k) return make_units(tail, nullptr);
    const matrix_view<T> before = q_.part({0, first}, tail);
    run_team(threads_, [&](int64_t thread, int64_t team) { clear(before, split_even(before.cols, team, thread)); });
    const matrix_view<T> corner = q_.v(tail);
    orvo_lapack_org2(q_.kind, corner.rows, corner.cols, q_.k - first, corner.data, corner.ld, q_.factors({first, q_.k}),
                     scratch_);
  }

  /// Turns some vectors into those of the identity; their reflectors go to `copy`, without gaps, unless that is null.
  void make_units(range vectors, T* copy) const {
    const matrix_view<T> before = q_.part({0, vectors.first}, vectors);
    const matrix_view<T> v = q_.v(vectors);
    run_team(threads_, [&](int64_t thread, int64_t team) {
      clear(before, split_even(before.cols, team, thread));
      const range own = split_even(v.cols, team, thread);
      for (int64_t j = own.first; j < own.last; ++j) {
        if (copy) std::copy_n(v.at(0, j), v.rows, copy + j * v.rows);
        clear(v, {j, j + 1});
      }
    });
    const matrix_view<T> square = q_.part(vectors, vectors);
    for (int64_t j = 0; j < square.cols; ++j) square(j, j) = T(1);
  }

  void apply(range block) const {
    make_units(block, copy_);
    const bool rows = in_rows(q_.kind);
    sliced_larfb(threads_, rows ? 'R' : 'L', rows ? 'C' : 'N', direction_letter(q_.kind), storage_letter(q_.kind),
                 block.size(), copy_, q_.v(block).rows, triangles_ + block.first * nb_, nb_,
                 q_.part(q_.reach(block), {block.first, q_.vectors()}), scratch_, q_.vectors());
  }

  const reflectors<T> q_;
  const int64_t nb_;
  T* const triangles_;
  T* const scratch_;
  T* const copy_;
  const int64_t threads_;
};

}  // namespace

template <class T>
int64_t orvo_lapack_org(reflector_kind kind, int64_t m, int64_t n, int64_t k, T* a, int64_t lda, const T* tau, T* work,
                        int64_t lwork) {
  const q_routine<T> name('G', kind);
  if (const int64_t position = refused_by_orgqr(kind, m, n, k, lda, lwork)) return refuse<T>(name, position);
  const auto sequential = [&] {
    orvo_lapack_xorg(kind, m, n, k, a, lda, tau, work, lwork);
    return 0;
  };
  constexpr double tiny_product = 400;
  constexpr int64_t small_qr = 50;
  const double multiply_adds = static_cast<double>(m) * n * k;
  const double regions = k / 8.0 + 2;  // two a block, of 16 reflectors where that matters
  const int64_t threads = lapack_budget_or_size(lwork, multiply_adds / q_generation_speed.of<T>(), regions);
  if (threads == 1 || multiply_adds <= tiny_product) return sequential();
  if (kind == reflector_kind::qr && m <= small_qr) {
    if (lwork != work_query) orvo_lapack_org2(kind, m, n, k, a, lda, tau, work);
    store_work_size(work, n);
    return 0;
  }

  const auto query = [&](int64_t question) { return tuned<T>(question, name, m, n, k, threads); };
  int64_t nb = query(ispec::block_size);
  const int64_t wanted = (m + n + k) * nb;
  store_work_size(work, wanted);
  if (lwork == work_query) return 0;

  const int64_t unblocked = 1 < nb && nb < k ? std::max<int64_t>(0, query(ispec::crossover)) : k;
  bool by_blocks = unblocked < k;
  work_buffer<T> own;
  if (by_blocks && lwork < wanted) {
    own = work_buffer<T>(wanted);
    if (!own && lwork < m + n + k) return sequential();
    if (!own) {  // narrower blocks, in the caller's array
      nb = lwork / (m + n + k);
      by_blocks = nb >= std::max<int64_t>(2, query(ispec::least_block_size));
    }
  }
  if (by_blocks)
    generation<T>({kind, {a, m, n, lda}, k, tau}, nb, own ? own.data() : work, threads)
        .run(std::min(k, round_up(k - unblocked, nb)));
  else
    orvo_lapack_org2(kind, m, n, k, a, lda, tau, work);
  store_work_size(work, wanted);
  return 0;
}

#define INSTANTIATE(p, T) \
  template int64_t orvo_lapack_org(reflector_kind, int64_t, int64_t, int64_t, T*, int64_t, const T*, T*, int64_t);
ORVO_FOR_EACH_PRECISION(INSTANTIATE)

#define EXPORT(p, kind, T)                                                                                      \
  void orvo_lapack_##p##g##kind(const int64_t* m, const int64_t* n, const int64_t* k, T* a, const int64_t* lda, \
                                const T* tau, T* work, const int64_t* lwork, int64_t* info) {                   \
    *info = orvo_lapack_org(reflector_kind::kind, *m, *n, *k, a, *lda, tau, work, *lwork);                      \
  }
ORVO_FOR_EACH_Q(EXPORT)
