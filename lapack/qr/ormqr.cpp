// C = op(Q) C or C op(Q), for the Q of all four factorizations.
//
// The team forms the triangular factors of all blocks of reflectors. After one barrier every thread applies all blocks
// to its own slice of C: columns when Q stands on the left, rows when it stands on the right.
#include "lapack/frame.hpp"
#include "lapack/qr/q.hpp"
#include "lapack/qr/reflector_kind.hpp"

using namespace orvo;

namespace {

/// A thread goes through its slice in pieces of at most so many columns or rows, which bounds its scratch.
constexpr int64_t widest_piece = 256;
/// Single reflectors pass over each piece twice, and should find it in the cache the second time.
constexpr int64_t cached_piece = 16;
/// One or two reflectors pay for a team only on more columns or rows than this.
constexpr int64_t few_for_team = 32;

template <class T>
constexpr int64_t refused_by_ormqr(reflector_kind kind, char side, char trans, int64_t m, int64_t n, int64_t k,
                                   int64_t lda, int64_t ldc, int64_t lwork) {
  const bool left = upper(side) == 'L';
  const int64_t order = left ? m : n;
  if (!left && upper(side) != 'R') return 1;
  if (upper(trans) != 'N' && upper(trans) != adjoint_letter<T>) return 2;
  if (m < 0) return 3;
  if (n < 0) return 4;
  if (k < 0 || k > order) return 5;
  if (is_short(lda, in_rows(kind) ? k : order)) return 7;
  if (is_short(ldc, m)) return 10;
  return lwork != work_query && is_short(lwork, left ? n : m) ? 12 : 0;
}

/// `triangles` holds nb x k elements, `work` widest_piece x nb for each thread; or one for each column or row that they
/// share, when nb is 1.
template <class T>
void apply_by_blocks(const reflectors<T>& q, bool left, bool adjoint, matrix_view<T> c, int64_t nb, T* triangles,
                     T* work, int64_t threads) {
  // With the blocks B as larfb has them, B(0) B(1) ... is Q for reflectors in columns, and Q^H for those in rows.
  const bool adjoint_blocks = adjoint != in_rows(q.kind);
  const bool first_block_first = left == adjoint_blocks;
  const int64_t blocks = ceil_div(q.k, nb);

  const auto apply_all = [&](range piece, T* scratch) {
    for (int64_t step = 0; step < blocks; ++step) {
      const range block = nth_block(q.k, nb, first_block_first ? step : blocks - 1 - step);
      const range reach = stored(q.kind, q.reach(block), q.length());
      const matrix_view<T> part = left ? c.block(reach, piece) : c.block(piece, reach);
      orvo_lapack_larfb(left ? 'L' : 'R', adjoint_blocks ? 'C' : 'N', direction_letter(q.kind), storage_letter(q.kind),
                        part.rows, part.cols, block.size(), q.v(block).data, q.a.ld, triangles + block.first * nb, nb,
                        part.data, c.ld, scratch, widest_piece);
    }
  };

  std::atomic<int64_t> next_block{0};
  lapack_region(threads, [&](int64_t thread, int64_t team) {
    for (int64_t b = next_block++; b < blocks; b = next_block++) q.form_triangle(nth_block(q.k, nb, b), triangles, nb);
    team_barrier(team);
    const range slice = split_ceil(left ? c.cols : c.rows, team, thread);
    T* const scratch = work + (nb == 1 ? slice.first : thread * widest_piece * nb);
    in_blocks(slice, nb == 1 ? cached_piece : widest_piece, [&](range piece) { apply_all(piece, scratch); });
  });
}

}  // namespace

template <class T>
int64_t orvo_lapack_orm(reflector_kind kind, char side, char trans, int64_t m, int64_t n, int64_t k, T* a, int64_t lda,
                        const T* tau, T* c, int64_t ldc, T* work, int64_t lwork) {
  const q_routine<T> name('M', kind);
  if (const int64_t position = refused_by_ormqr<T>(kind, side, trans, m, n, k, lda, ldc, lwork))
    return refuse<T>(name, position);
  const bool left = upper(side) == 'L';
  const int64_t least = left ? n : m;
  if (m == 0 || n == 0 || k == 0) {
    store_work_size(work, lwork == work_query ? least : 1);
    return 0;
  }
  constexpr double regions = 4;  // the triangular factors are work that one thread does without
  const double microseconds = static_cast<double>(m) * n * k / q_application_speed.of<T>();
  const int64_t threads = lapack_budget_or_size(lwork, microseconds, regions);
  if (threads == 1) {
    orvo_lapack_xorm(kind, side, trans, m, n, k, a, lda, tau, c, ldc, work, lwork);
    return 0;
  }

  const char options[] = {side, trans};
  const auto query = [&](int64_t question) {
    return orvo_lapack_ilaenv(question, routine_name<T>(name), {options, sizeof options}, m, n, k, -1);
  };
  const int64_t nb = query(ispec::block_size);
  const int64_t wanted = nb >= k ? least : std::max(least, (threads * widest_piece + k) * nb);
  if (lwork == work_query) {
    store_work_size(work, wanted);
    return 0;
  }

  const int64_t order = left ? m : n;
  const reflectors<T> q{kind, in_rows(kind) ? matrix_view<T>{a, k, order, lda} : matrix_view<T>{a, order, k, lda}, k,
                        tau};
  const auto on_team = [&](int64_t width, T* triangles, T* scratch) {
    apply_by_blocks(q, left, upper(trans) != 'N', {c, m, n, ldc}, width, triangles, scratch, threads);
  };
  work_buffer<T> own;
  bool by_blocks = nb < k && nb >= std::max<int64_t>(2, query(ispec::least_block_size));
  if (by_blocks && lwork < wanted) {
    own = work_buffer<T>(wanted);
    by_blocks = static_cast<bool>(own);
  }
  if (by_blocks) {
    T* const areas = own ? own.data() : work;
    on_team(nb, areas, areas + k * nb);
  } else if (T factors[2]; k <= 2 && least > few_for_team) {
    on_team(1, factors, work);  // too few for two blocks
  } else {
    orvo_lapack_orm2(kind, side, trans, m, n, k, a, lda, tau, c, ldc, work);
  }
  store_work_size(work, wanted);
  return 0;
}

#define INSTANTIATE(p, T)                                                                                            \
  template int64_t orvo_lapack_orm(reflector_kind, char, char, int64_t, int64_t, int64_t, T*, int64_t, const T*, T*, \
                                   int64_t, T*, int64_t);
ORVO_FOR_EACH_PRECISION(INSTANTIATE)

#define EXPORT(p, kind, T)                                                                                          \
  void orvo_lapack_##p##m##kind(const char* side, const char* trans, const int64_t* m, const int64_t* n,            \
                                const int64_t* k, T* a, const int64_t* lda, const T* tau, T* c, const int64_t* ldc, \
                                T* work, const int64_t* lwork, int64_t* info) {                                     \
    *info = orvo_lapack_orm(reflector_kind::kind, *side, *trans, *m, *n, *k, a, *lda, tau, c, *ldc, work, *lwork);  \
  }
ORVO_FOR_EACH_Q(EXPORT)
