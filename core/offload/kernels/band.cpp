// The card's share of the reduction to a band: one kernel that holds A through all steps and makes the two large
// products of each when the host asks for them.
#include "core/blas/level3.hpp"
#include "core/lapack/basics.hpp"
#include "core/offload/band_stage.hpp"
#include "core/offload/kernels/table.hpp"

namespace orvo::offload {
namespace {

template <class T>
bool syrdb_worker(soft_card& card, const band_stage& stage, const card_address* buffers) {
  const int64_t n = stage.n;
  const card_address step_word = buffers[0];
  const matrix_view<T> a{card.block<T>(buffers[1], n, n, stage.lda), n, n, stage.lda};
  T* const x = card.block<T>(buffers[2], n, stage.nb, n);
  const T* const v = card.block<T>(buffers[3], n, stage.nb, n);
  const T* const y = card.block<T>(buffers[4], n, stage.nb, n);
  if (!a.data || !x || !v || !y) return false;

  for (int64_t s = 0; s < stage.steps(); ++s) {
    const band_step step = stage.step(s);
    const auto is_request = [&](int64_t word) { return word == step.request(); };
    const int64_t m = step.trailing.size();
    const int64_t k = step.reflectors();
    const matrix_view<T> trailing = a.block(step.trailing, step.trailing);

    // X = A_t Y
    if (!card.wait_for_flag<int64_t>(step_word, is_request)) return false;
    orvo_blas_xsymm('L', stage.uplo(), m, k, T(1), trailing.data, a.ld, y, n, T(0), x, n);
    if (!card.store_flag(step_word, step.answer())) return false;

    // A_t -= V W^T + W V^T, with the host's W in the place of X
    if (!card.wait_for_flag<int64_t>(step_word, is_request)) return false;
    orvo_blas_xsyr2k(stage.uplo(), 'N', m, k, T(-1), v, n, x, n, T(1), trailing.data, a.ld);
    if (!step.side.empty()) {
      // C -= V (C^T Y)^T; W is spent, and its place serves as scratch
      const matrix_view<T> c = a.block(step.trailing, step.side);
      orvo_blas_xgemm('T', 'N', c.cols, k, m, T(1), c.data, c.ld, y, n, T(0), x, n);
      orvo_blas_xgemm('N', 'T', m, c.cols, k, T(-1), v, n, x, n, T(1), c.data, c.ld);
    }
    if (!card.store_flag(step_word, step.answer())) return false;
  }
  return true;
}

#define KERNEL(p, T) make_kernel<band_stage, syrdb_worker<T>, 5>(#p "syrdb_worker"),
constexpr card_kernel kernels[] = {ORVO_FOR_EACH_REAL(KERNEL)};

}  // namespace

std::span<const card_kernel> band_kernels() { return kernels; }

}  // namespace orvo::offload
