// One step of a symmetric factorization, added to the sums of updates that a card keeps for its panels.
#include "core/blas/level3.hpp"
#include "core/offload/kernels/table.hpp"
#include "core/offload/lapack_args.hpp"

namespace orvo::offload {
namespace {

/// update(rows, F, S) for each panel, both from that panel's diagonal down
template <class T, class Update>
bool for_each_panel(const soft_card& card, const hybrid_accumulate_args<T>& p, const card_address* buffers,
                    Update&& update) {
  const T* const factor = card.block<T>(buffers[0], p.rows, p.nb, p.factor_ld);
  const int64_t* const firsts = card.block<int64_t>(buffers[2], p.started, 1, p.started);
  const int64_t* const counts = card.block<int64_t>(buffers[3], p.started, 1, p.started);
  if (!factor || !firsts || !counts || p.cursor < 0) return false;
  int64_t place = 0;
  // place runs on across the blocks, since the sums lie one after another in their buffer, nb
  // columns for each panel, while firsts says at which panel a block begins.
  for (int64_t block = p.cursor; block < p.started; ++block) {
    if (counts[block] < 1) return false;
    for (int64_t k = 0; k < counts[block]; ++k, ++place) {
      // The distance in rows from the cursor's first panel to this one. With nb = 64,
      // firsts[cursor] = 5, firsts[block] = 7 and k = 1, lower is (7 + 1 - 5) * 64 = 192.
      const int64_t lower = (firsts[block] + k - firsts[p.cursor]) * p.nb, rows = p.rows - lower;
      const card_address address = buffers[1] + (place * p.nb * p.sum_ld + lower) * static_cast<int64_t>(sizeof(T));
      T* const sum = card.block<T>(address, rows, p.nb, p.sum_ld);
      // With fewer than nb rows the panel would not hold its diagonal block, which both updates
      // read in full from the top of F.
      if (!sum || lower < 0 || rows < p.nb) return false;
      update(rows, factor + lower, sum);
    }
  }
  return true;
}

template <class T>
bool potrf(soft_card& card, const hybrid_accumulate_args<T>& p, const card_address* buffers) {
  return for_each_panel(card, p, buffers, [&](int64_t rows, const T* f, T* sum) {
    // S = beta S - F F_1^H, where F_1 is the first nb rows of F, those level with the panel's
    // diagonal block.
    orvo_blas_xgemm('N', 'C', rows, p.nb, p.nb, T(-1), f, p.factor_ld, f, p.factor_ld, p.beta, sum, p.sum_ld);
  });
}

/// A complex front is symmetric: nothing is conjugated.
template <class T>
bool spffrt(soft_card& card, const hybrid_accumulate_args<T>& p, const card_address* buffers) {
  const T* const d = card.block<T>(buffers[4], p.nb, 1, p.nb);
  T* const gd = card.block<T>(buffers[5], p.nb, p.nb, p.nb);
  if (!d || !gd) return false;
  return for_each_panel(card, p, buffers, [&](int64_t rows, const T* f, T* sum) {
    // gd = F_1 D, made anew for each panel because F_1 begins at another row each time. The
    // product below then gives S = beta S - F D F_1^T.
    for (int64_t k = 0; k < p.nb; ++k)
      for (int64_t j = 0; j < p.nb; ++j) gd[j + k * p.nb] = d[k] * f[j + k * p.factor_ld];
    orvo_blas_xgemm('N', 'T', rows, p.nb, p.nb, T(-1), f, p.factor_ld, gd, p.nb, p.beta, sum, p.sum_ld);
  });
}

#define KERNELS(p, T)                                                     \
  make_kernel<hybrid_accumulate_args<T>, potrf<T>, 4>(#p "potrf_worker"), \
      make_kernel<hybrid_accumulate_args<T>, spffrt<T>, 6>(#p "spffrt_worker"),
constexpr card_kernel kernels[] = {ORVO_FOR_EACH_PRECISION(KERNELS)};

}  // namespace

std::span<const card_kernel> accumulating_kernels() { return kernels; }

}  // namespace orvo::offload
