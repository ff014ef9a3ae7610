// The elimination of a front that lies whole on the card: one kernel that does all but the diagonal blocks, for which
// it asks the host.
#include "core/blas/level3.hpp"
#include "core/offload/kernels/table.hpp"
#include "core/offload/resident_front.hpp"

namespace orvo::offload {
namespace {

// The steps of one elimination on panels that each begin at their own diagonal. solve and update
// share the scratch square w, so nothing in it may be relied on from one call to the next.
template <class T>
struct front_elimination {
  const resident_front& front;
  T* panels;
  T* w;      // a square of order nb
  T* block;  // another

  matrix_view<T> panel(int64_t p) const {
    return {panels + front.offset(p), front.rows(p).size(), front.columns(p).size(), front.ld(p)};
  }
  matrix_view<T> eliminated(int64_t p) const { return panel(p).columns({0, front.pivots(p)}); }

  /// Brings the eliminated columns to their final values below the factored diagonal block.
  void solve(int64_t p) const {
    const matrix_view<T> a = eliminated(p);
    const range pivots{0, a.cols};
    const front_panel<T> factored(block, a.cols, pivots);
    orvo_lapack_pppack(factored.block, pivots, pivots, a.data, a.ld);
    orvo_lapack_spffrw(factored, w, front.nb);
    // The rows begin below the panel's full width, not below its pivots, which may be fewer. w
    // comes from the call before.
    orvo_lapack_sppffrk(front.form, factored.block, a.from(front.columns(p).size(), 0), w, front.nb);
  }

  /// Panel q += A w^T, for the eliminated columns A of panel p
  void update(int64_t q, int64_t p) const {
    const matrix_view<T> a = eliminated(p), target = panel(q);
    // The row of panel p that is level with the diagonal of panel q: for nb = 64, p = 1 and q = 3
    // it is 128. The target.cols rows from there on give the multipliers, and everything from
    // there down is the left factor.
    const int64_t first_row = (q - p) * front.nb;
    form_multipliers(a, {first_row, first_row + target.cols}, w);
    orvo_blas_xgemm('N', 'T', target.rows, target.cols, a.cols, T(1), a.at(first_row, 0), a.ld, w, target.cols, T(1),
                    target.data, target.ld);
  }
};

template <class T>
bool spffrt_worker_v2(soft_card& card, const resident_front& front, const card_address* buffers) {
  const int64_t panels = front.panels();
  // The offset one past the last panel is the length of them all.
  const int64_t elements = front.offset(panels);
  const int64_t square = front.nb * front.nb;
  T* const first_panel = card.block<T>(buffers[0], elements, 1, elements);
  T* const work = card.block<T>(buffers[3], square, 2, square);
  if (!first_panel || !work) return false;
  const front_elimination<T> elimination{front, first_panel, work, work + square};

  constexpr int64_t word_bytes = sizeof(int64_t);
  const auto progress = [&](int64_t p) { return buffers[1] + p * word_bytes; };
  const auto arrival = [&](int64_t p) { return buffers[2] + p * word_bytes; };
  const auto wait_for = [&](card_address flag, int64_t value) {
    return card.wait_for_flag<int64_t>(flag, [=](int64_t word) { return word == value; });
  };

  // Every panel must have arrived before the first elimination, since panel 0 already updates all
  // the later ones.
  for (int64_t p = 0; p < panels; ++p)
    if (!wait_for(arrival(p), front.arrived)) return false;
  for (int64_t p = 0; p < front.panels_with_pivots(); ++p) {
    // One word for each panel carries the exchange with the host: ready, factored, finished. A
    // block is ready once all earlier panels have updated it; panel 0 has none before it, so
    // nothing is announced.
    if (p > 0 && !card.store_flag(progress(p), front.block_ready(p))) return false;
    if (!wait_for(progress(p), front.block_factored(p))) return false;
    elimination.solve(p);
    for (int64_t q = p + 1; q < panels; ++q) elimination.update(q, p);
    // Stored after the updates, which still read panel p; later steps don't touch it again.
    if (!card.store_flag(progress(p), front.finished(p))) return false;
  }
  // Panels without pivots just receive updates, so they are final when the last panel with pivots
  // is done.
  for (int64_t q = front.panels_with_pivots(); q < panels; ++q)
    if (!card.store_flag(progress(q), front.finished(q))) return false;
  return true;
}

template <class T>
constexpr card_kernel named(const char* name) {
  return make_kernel<resident_front, spffrt_worker_v2<T>, 4>(name);
}
// The names are written out because the one for float differs by more than its letter.
constexpr card_kernel kernels[] = {named<float>("sspffrt2_worker_v2"), named<double>("dspffrt_worker_v2"),
                                   named<orvo_complex8>("cspffrt_worker_v2"),
                                   named<orvo_complex16>("zspffrt_worker_v2")};

}  // namespace

std::span<const card_kernel> front_kernels() { return kernels; }

}  // namespace orvo::offload
