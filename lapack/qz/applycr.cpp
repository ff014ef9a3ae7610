// Recorded sets of rotations go to Q and Z. A rotation of two columns treats every row by itself, so each thread takes
// some rows, and a chunk of them stays in the cache while it receives all sets.
#include "core/blas/level1.hpp"
#include "lapack/qz/qz.hpp"

namespace orvo {

template <class T>
void orvo_lapack_applycr(const qz_stage& stage, const rotation_sets<T>& sets, matrix_view<T> q, matrix_view<T> z,
                         int64_t threads) {
  if (sets.count <= 0 || (q.rows == 0 && z.rows == 0)) return;
  constexpr int64_t granule = 128 / sizeof(T);  // two cache lines
  const int64_t chunk = std::max<int64_t>(1, tuned<T>(ispec::block_size, stage.name, sets.n, threads));

  const auto run_of = [&](int64_t set, const real_of<T>* c, const T* s) {
    const range steps{sets.ifirst[set] - 1, sets.ilast[set] - 1};
    const int64_t start = set * sets.n + steps.first - stage.origin;
    return rotation_run<T>{c + start, s + start, steps, stage.order};
  };
  // A thread is worth waking for two chunks.
  const int64_t useful_threads = ceil_div(sets.n, std::max(granule, 2 * chunk));
  lapack_region(std::min(threads, useful_threads), [&](int64_t thread, int64_t team) {
    in_blocks(split_granules(q.rows, granule, team, thread), chunk, [&](range rows) {
      for (int64_t set = 0; set < sets.count; ++set) rotate_left_vectors(run_of(set, sets.cq, sets.sq), q, rows);
    });
    in_blocks(split_granules(z.rows, granule, team, thread), chunk, [&](range rows) {
      for (int64_t set = 0; set < sets.count; ++set) {
        if (sets.dz[set] != T(1)) orvo_blas_xscal(rows.size(), sets.dz[set], z.at(rows.first, sets.ilast[set] - 1), 1);
        rotate_columns(run_of(set, sets.cz, sets.sz), z, rows);
      }
    });
  });
  std::fill_n(sets.dz, sets.count, T(1));
}

#define INSTANTIATE(p, T) \
  template void orvo_lapack_applycr(const qz_stage&, const rotation_sets<T>&, matrix_view<T>, matrix_view<T>, int64_t);
ORVO_FOR_EACH_COMPLEX(INSTANTIATE)

}  // namespace orvo

using namespace orvo;

#define EXPORT(name, stage, T)                                                                                       \
  void orvo_lapack_##name(int64_t* nsets, const int64_t* n, const int64_t* ilq, T* q, const int64_t* ldq,            \
                          const int64_t* ilz, T* z, const int64_t* ldz, const int64_t* ifirst, const int64_t* ilast, \
                          const real_of<T>* cq, const real_of<T>* cz, const T* sq, const T* sz, T* dz) {             \
    orvo_lapack_applycr<T>(stage, {std::exchange(*nsets, 0), *n, ifirst, ilast, cq, cz, sq, sz, dz},                 \
                           {q, *ilq ? *n : 0, *n, *ldq}, {z, *ilz ? *n : 0, *n, *ldz}, lapack_budget());             \
  }
#define EXPORT_BOTH(p, T) EXPORT(p##gghrd_applycr, reduction_stage, T) EXPORT(p##hgeqz_applycr, iteration_stage, T)
ORVO_FOR_EACH_COMPLEX(EXPORT_BOTH)
