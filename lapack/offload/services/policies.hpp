// The two ways in which a card takes part. In LU and QR it holds columns of the matrix and updates them. In Cholesky
// and the packed fronts it never sees the matrix: it adds up the updates of its panels from zero, and the host adds the
// sum.
#pragma once

#include "core/offload/lapack_args.hpp"
#include "lapack/offload/services/column_schedule.hpp"
#include "lapack/offload/services/hybrid.hpp"
#include "lapack/offload/services/tile_schedule.hpp"

namespace orvo {

template <class T>
bool write_vector(const hybrid_card& card, const T* from, int64_t count, card_address to) {
  return orvo_ueaa_write('N', count, 1, from, count, to, count, card.id) == 0;
}

/// The panels cover the first min(m, n) columns of A.
template <class T>
class column_policy {
 public:
  using schedule = column_schedule;

  int64_t panels() const { return grid_.panels(); }
  int64_t drop_end() const { return panels(); }

  bool load(const hybrid_card& card) const {
    int64_t place = 0;
    for (int64_t i = card.cursor; i < card.started; ++i) {
      if (!write(card, a_.columns(grid_.columns(card.block(i))), layout_.held(card, place, 0))) return false;
      place += card.block(i).size();
    }
    return true;
  }

  bool take_back(const hybrid_card& card) const {
    const matrix_view<T> block = a_.columns(grid_.columns(card.current_block()));
    return orvo_ueaa_read(block.rows, block.cols, layout_.held(card, 0, 0), layout_.ld, T(0), block.data, block.ld,
                          card.id) == 0;
  }

 protected:
  column_policy(matrix_view<T> a, int64_t nb) : a_(a), grid_{std::min(a.rows, a.cols), nb}, layout_{nb, a.ld} {}

  /// A panel from its diagonal down
  matrix_view<T> lower_part(int64_t panel) const {
    const range columns = grid_.columns(panel);
    return a_.block({columns.first, a_.rows}, columns);
  }
  bool drop_columns(const hybrid_card& card, int64_t panel, int64_t slot) const {
    return write(card, lower_part(panel), layout_.slot(card, slot, panel * grid_.nb));
  }

  /// apply(step, columns, thread) for all steps, in the columns of a wide matrix that lie beyond the panels
  template <class Apply>
  void update_the_rest(int64_t threads, Apply&& apply) const {
    const int64_t order = grid_.order, nb = grid_.nb;
    lapack_region(std::min(threads, ceil_div(a_.cols - order, nb)), [&](int64_t thread, int64_t team) {
      for (int64_t first = order + thread * nb; first < a_.cols; first += team * nb)
        for (int64_t step = 0; step < panels(); ++step)
          apply(step, range{first, std::min(first + nb, a_.cols)}, thread);
    });
  }

  const matrix_view<T> a_;
  const panel_grid grid_;
  const card_layout<T> layout_;

 private:
  bool write(const hybrid_card& card, matrix_view<T> block, card_address to) const {
    return orvo_ueaa_write<T>('N', block.rows, block.cols, block.data, block.ld, to, layout_.ld, card.id) == 0;
  }
};

/// The card always works on a lower triangle. Behind its panels lie `vector_length` elements that the kernel may need,
/// then the first panels of its blocks, then their sizes.
template <class T>
class accumulating_policy {
 public:
  using schedule = tile_schedule;
  static constexpr bool loads_in_region = false;

  int64_t panels() const { return grid_.panels(); }

  bool load(const hybrid_card& card) const {
    return write_vector(card, card.block_first, card.started, block_firsts(card)) &&
           write_vector(card, card.block_count, card.started, block_counts(card));
  }

 protected:
  accumulating_policy(int64_t n, int64_t nb, int64_t ld, int64_t vector_length)
      : grid_{n, nb}, layout_{nb, ld}, vector_bytes_(round_up(layout_.bytes(vector_length), 8)) {}

  int64_t list_bytes() const { return panels() * static_cast<int64_t>(sizeof(int64_t)); }
  int64_t lists_end(int64_t capacity) const { return layout_.panels_end(capacity) + vector_bytes_ + 2 * list_bytes(); }
  card_address block_firsts(const hybrid_card& card) const { return layout_.behind_panels(card) + vector_bytes_; }
  card_address block_counts(const hybrid_card& card) const { return block_firsts(card) + list_bytes(); }

  int64_t first_row(const hybrid_card& card) const { return card.current_block().first * grid_.nb; }
  hybrid_accumulate_args<T> arguments(const hybrid_card& card, int64_t factor_ld) const {
    return {.cursor = card.cursor,
            .started = card.started,
            .nb = grid_.nb,
            .rows = grid_.order - first_row(card),
            .factor_ld = factor_ld,
            .sum_ld = layout_.ld,
            .beta = card.steps == 0 ? T(0) : T(1)};
  }

  bool allocate_returned_panel() {
    returned_ = work_buffer<T>(grid_.order * grid_.nb);
    return static_cast<bool>(returned_);
  }

  /// Reads the sums of the card's current block, and adds each from its diagonal down to element_of(panel)(i, j), with
  /// i and j counted from the panel's diagonal.
  template <class ElementOf>
  bool add_current_block(const hybrid_card& card, ElementOf&& element_of) const {
    constexpr int64_t strip = 64;  // rows; the matrix may be stored by rows
    const range block = card.current_block();
    for (int64_t panel = block.first; panel < block.last; ++panel) {
      const int64_t top = panel * grid_.nb, rows = grid_.order - top;
      const matrix_view<T> sum{returned_.data(), rows, grid_.nb, rows};
      const card_address source = layout_.held(card, panel - block.first, top);
      if (orvo_ueaa_read(sum.rows, sum.cols, source, layout_.ld, T(0), sum.data, sum.ld, card.id) != 0) return false;
      const auto element = element_of(panel);
      in_blocks({0, rows}, strip, [&](range some) {
        for (int64_t j = 0; j < sum.cols; ++j)
          for (int64_t i = std::max(j, some.first); i < some.last; ++i) element(i, j) += sum(i, j);
      });
    }
    return true;
  }

  const panel_grid grid_;
  const card_layout<T> layout_;

 private:
  const int64_t vector_bytes_;
  work_buffer<T> returned_;  // one block comes back at a time
};

}  // namespace orvo
