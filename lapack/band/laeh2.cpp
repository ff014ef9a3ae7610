// A matrix times a staircase of reflectors. Its rows are independent: either each thread takes a slab of them through
// all reflectors one by one, or the team first forms blocks of reflectors.
#include "lapack/band/staircase_product.hpp"
#include "lapack/frame.hpp"
#include "lapack/row_slabs.hpp"

using namespace orvo;

namespace {

template <class T>
void by_reflectors(const staircase<T>& stairs, matrix_view<T> c, T* work, int64_t threads) {
  in_row_slabs(threads, c, [&](matrix_view<T> slab, int64_t first) { orvo_lapack_xlaeh2(stairs, slab, work + first); });
}

/// False if there is no memory for the blocks
template <class T>
bool by_blocks(const staircase<T>& stairs, matrix_view<T> c, int64_t threads) {
  constexpr int64_t tallest_band = 128;
  const int64_t bands_each = ceil_div(c.rows, threads * tallest_band);
  const int64_t height = round_up(ceil_div(c.rows, threads * bands_each), 8);
  const work_buffer<T> slots(stairs.blocks() * stairs.slot_size()), products(c.rows * stairs.nb);
  if (!slots || !products) return false;
  staircase_product<T> product{slots.data(), products.data()};
  lapack_region(threads, [&](int64_t thread, int64_t team) { product.run(stairs, c, height, thread, team); });
  return true;
}

template <class T>
void orvo_lapack_laeh2(int64_t nb, const T* tau, const T* v, int64_t ldv, matrix_view<T> c, T* work) {
  constexpr int64_t shortest_reflector = is_complex<T> ? 1 : 2;
  const staircase<T> stairs{c.cols, std::min(nb, c.cols), v, ldv, tau};
  if (c.rows < 1 || stairs.nb < shortest_reflector) return;
  const double multiply_adds = 2.0 * c.rows * c.cols * stairs.nb;
  constexpr double regions = is_complex<T> ? 50 : 4;  // complex data goes by reflectors, on ever fewer rows
  const int64_t threads = lapack_budget<T>(staircase_speed, multiply_adds, regions);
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
