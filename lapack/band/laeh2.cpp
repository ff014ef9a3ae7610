// A matrix times a staircase of reflectors. Its rows are independent: either each thread takes a slab of them through
// all reflectors, or the team first turns the groups of reflectors into blocks and then takes bands of rows through
// those, by matrix products.
#include "core/lapack/band/laeh2.hpp"

#include "lapack/frame.hpp"

using namespace orvo;

namespace {

template <class T>
void by_reflectors(const staircase<T>& stairs, matrix_view<T> c, T* work, int64_t threads) {
  lapack_region(threads, [&](int64_t thread, int64_t team) {
    const range rows = split_remainder_first(c.rows, team, thread);
    if (!rows.empty()) orvo_lapack_xlaeh2(stairs, c.block(rows, {0, c.cols}), work + rows.first);
  });
}

/// False if there is no memory for the blocks
template <class T>
bool by_blocks(const staircase<T>& stairs, matrix_view<T> c, int64_t threads) {
  constexpr int64_t tallest_band = 128;
  const int64_t bands_each = ceil_div(c.rows, threads * tallest_band);
  const int64_t height = round_up(ceil_div(c.rows, threads * bands_each), 8);
  const work_buffer<T> slots(stairs.blocks() * stairs.slot_size()), products(threads * height * stairs.nb);
  if (!slots || !products) return false;

  const auto slot = [&](int64_t block) { return &slots[block * stairs.slot_size()]; };
  lapack_dynamic_loop(threads, stairs.blocks(), [&](int64_t block) { orvo_lapack_laewyc(stairs, block, slot(block)); });
  lapack_dynamic_loop(threads, ceil_div(c.rows, height), [&](int64_t band, int64_t thread) {
    const matrix_view<T> rows = c.block({band * height, std::min((band + 1) * height, c.rows)}, {0, c.cols});
    for (int64_t block = stairs.blocks() - 1; block >= 0; --block)
      orvo_lapack_laewyi(stairs, block, slot(block), rows, &products[thread * height * stairs.nb]);
  });
  return true;
}

template <class T>
void orvo_lapack_laeh2(int64_t nb, const T* tau, const T* v, int64_t ldv, matrix_view<T> c, T* work) {
  constexpr int64_t shortest_reflector = is_complex<T> ? 1 : 2;
  const staircase<T> stairs{c.cols, std::min(nb, c.cols), v, ldv, tau};
  if (c.rows < 1 || stairs.nb < shortest_reflector) return;
  const int64_t threads = lapack_budget();
  if constexpr (!is_complex<T>)
    if (threads > 1 && c.rows >= tuned<T>(ispec::crossover, "LAEH2", c.cols, threads) && by_blocks(stairs, c, threads))
      return;
  by_reflectors(stairs, c, work, threads);
}

}  // namespace

#define EXPORT(p, T)                                                                                           \
  void orvo_lapack_##p##laeh2(const int64_t* m, const int64_t* n, const int64_t* nb, const T* tau, const T* v, \
                              const int64_t* ldv, T* c, const int64_t* ldc, T* work) {                         \
    orvo_lapack_laeh2<T>(*nb, tau, v, *ldv, {c, *m, *n, *ldc}, work);                                          \
  }
ORVO_FOR_EACH_PRECISION(EXPORT)
