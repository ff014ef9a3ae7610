// A packed front on the host and all cards, by tiles: the policy for hybrid_frame.
//
// All n columns are cut into panels of nb, which lie in panel form while the schedule runs. The last panel with columns
// to eliminate may have others too; it never goes to a card. The steps after it compute nothing, but are counted.
#pragma once

#include "core/blas/level3.hpp"
#include "core/lapack/cholesky/packed_front.hpp"
#include "lapack/offload/services/policies.hpp"

namespace orvo {

/// nb <= ncolm. Behind its panels a card has the diagonal of the eliminated columns, the lists of its blocks, and a
/// square of scratch.
template <class T>
class hybrid_front : public accumulating_policy<T> {
  using accumulating_policy<T>::grid_, accumulating_policy<T>::layout_;

 public:
  hybrid_front(front_form form, T* ap, int64_t n, int64_t ncolm, int64_t nb)
      : accumulating_policy<T>(n, nb, n % 128 == 0 ? n + 32 : n, n), form_(form), ap_(ap), ncolm_(ncolm) {}

  /// Of the panels that are eliminated whole, the last stays on the host too.
  int64_t drop_end() const { return ncolm_ / grid_.nb - 1; }
  int64_t room(int64_t memory) const {
    const int64_t n = grid_.order, side = round_up(grid_.nb, 256);
    const int64_t reserved = 33 * n + (n + 32) * grid_.nb + 16 * side * side + 1024;
    return layout_.room(memory - layout_.bytes(reserved) - 2 * this->list_bytes());
  }
  int64_t buffer_bytes(int64_t capacity) const { return this->lists_end(capacity) + layout_.bytes(square()); }
  bool allocate(int64_t threads) {
    squares_ = work_buffer<T>(threads * square());
    return squares_ && this->allocate_returned_panel();
  }

  bool factor_first_panel(int64_t threads) {
    in_panel_form_ = true;
    for_each_panel(threads, orvo_lapack_sppiunp<T>);
    const front_panel<T> first = panel(0);
    orvo_lapack_xspffrt(form_, first.block.ap, grid_.nb, grid_.nb);
    orvo_lapack_spffrw(first, scratch_of(0), grid_.nb);
    lapack_region(threads, [&](int64_t thread, int64_t team) {
      orvo_lapack_sppffrk(form_, first, split_remainder_first(first.height, team, thread), scratch_of(0), grid_.nb);
    });
    return true;
  }

  std::optional<int64_t> work(const hybrid_task& task, int64_t thread) const {
    if (eliminated(task.step) == 0) return std::nullopt;
    const front_panel<T> target = panel(task.panel);
    const range rows = grid_.columns(task.tile);
    if (task.step == task.panel) {
      solve(target, eliminated(task.panel), rows, scratch_of(thread));
      return std::nullopt;
    }
    orvo_lapack_spffrk2(target, rows, panel(task.step), eliminated(task.step), scratch_of(thread), grid_.nb);
    if (task.tile == task.panel && task.step + 1 == task.panel && eliminated(task.panel) > 0)
      orvo_lapack_xspffrt(form_, target.block.ap, target.width(), eliminated(task.panel));
    return std::nullopt;
  }

  /// The rectangle keeps its leading dimension, and its first column the rows that it has in the front.
  bool drop(const hybrid_card& card, int64_t number, int64_t slot, int64_t thread) const {
    const front_panel<T> factored = panel(number);
    T* const diagonal = scratch_of(thread);
    for (int64_t k = 0; k < grid_.nb; ++k) diagonal[k] = factored.block(k, k);
    return write_vector(card, factored.rectangle(), factored.height * grid_.nb,
                        slot_row(card, slot, factored.columns.last)) &&
           write_vector(card, diagonal, grid_.nb, diagonal_on(card, number));
  }

  bool launch(const hybrid_card& card, int64_t step, int64_t slot) const {
    const int64_t top = this->first_row(card);
    return launch_kernel<T>(
        card.id, "", "spffrt_worker", this->arguments(card, panel(step).height),
        {slot_row(card, slot, top), layout_.held(card, 0, top), this->block_firsts(card), this->block_counts(card),
         diagonal_on(card, step), card.buffer + this->lists_end(card.capacity)});
  }

  bool take_back(const hybrid_card& card) const {
    return this->add_current_block(card, [&](int64_t number) {
      return [target = panel(number)](int64_t i, int64_t j) -> T& {
        return i < target.width() ? target.block(i, j) : target.rectangle()[i - target.width() + j * target.height];
      };
    });
  }

  /// Packs the front again, after a failure too.
  void finish(int64_t threads) const {
    if (in_panel_form_) for_each_panel(threads, orvo_lapack_sppip<T>);
  }

 private:
  int64_t square() const { return grid_.nb * grid_.nb; }
  T* scratch_of(int64_t thread) const { return squares_.data() + thread * square(); }
  front_panel<T> panel(int64_t number) const { return {ap_, grid_.order, grid_.columns(number)}; }
  /// How many of a panel's columns
  int64_t eliminated(int64_t number) const { return std::clamp<int64_t>(ncolm_ - number * grid_.nb, 0, grid_.nb); }

  /// A slot has n nb elements here, whatever the leading dimension of the sums.
  card_address slot_row(const hybrid_card& card, int64_t slot, int64_t row) const {
    return card.buffer + layout_.bytes(slot * grid_.order * grid_.nb + row);
  }
  card_address diagonal_on(const hybrid_card& card, int64_t number) const {
    return layout_.behind_panels(card) + layout_.bytes(number * grid_.nb);
  }

  void for_each_panel(int64_t threads, void (*rearrange)(const front_panel<T>&, T*)) const {
    lapack_region(threads, [&](int64_t thread, int64_t team) {
      for (int64_t number = thread; number < grid_.panels(); number += team)
        rearrange(panel(number), scratch_of(thread));
    });
  }

  /// Some rows below a factored diagonal block: its first e columns are solved, and then update the others.
  void solve(const front_panel<T>& target, int64_t e, range rows, T* w) const {
    const int64_t nb = grid_.nb;
    const matrix_view<T> tile{target.from_row(rows.first), rows.size(), nb, target.height};
    orvo_lapack_spffrw(target, w, nb);
    orvo_lapack_sppffrk(form_, target.block, tile.columns({0, e}), w, nb);
    if (e < nb)
      orvo_blas_xgemm('N', 'N', tile.rows, nb - e, e, T(1), tile.data, tile.ld, w + e * nb, nb, T(1), tile.at(0, e),
                      tile.ld);
  }

  const front_form form_;
  T* const ap_;
  const int64_t ncolm_;
  work_buffer<T> squares_;  // one for each thread
  bool in_panel_form_ = false;
};

}  // namespace orvo
