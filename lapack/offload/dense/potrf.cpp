// A = L L^H or U^H U on the host and the cards, right-looking by tiles. The cards know only L: a block row of U goes
// to them transposed, without conjugation, and its updates come back the same way.
#include "blas/level3/level3.hpp"
#include "lapack/cholesky/cholesky.hpp"
#include "lapack/cholesky/tiled_matrix.hpp"
#include "lapack/offload/hybrids.hpp"
#include "lapack/offload/services/policies.hpp"

using namespace orvo;

namespace {

// The policy through which hybrid_frame factors: it supplies the tile work for the host threads
// and the transfers and kernel launches for the cards. Sums from a card are added to the host's
// tiles in take_back, so a tile's updates may come from both sides.
template <class T>
class hybrid_cholesky : public accumulating_policy<T> {
  using accumulating_policy<T>::grid_, accumulating_policy<T>::layout_;

 public:
  hybrid_cholesky(const tiled_matrix<T>& tiles, int64_t& info)
      : accumulating_policy<T>(tiles.a.rows, tiles.side, tiles.a.ld, 0), tiles_(tiles), info_(info) {}

  int64_t drop_end() const { return grid_.panels(); }
  int64_t room(int64_t memory) const { return layout_.room(memory - 2 * this->list_bytes()); }
  int64_t buffer_bytes(int64_t capacity) const { return this->lists_end(capacity); }
  bool allocate(int64_t) { return this->allocate_returned_panel(); }

  // The caller ensures nb < n, so the first tile is a full nb x nb square and there is something
  // to solve beside it. On a failure the solve is skipped, as the triangle is incomplete.
  bool factor_first_panel(int64_t) {
    const bool upper = tiles_.upper;
    const matrix_view<T> a = tiles_.a, rest = below_diagonal(0);
    info_ = orvo_lapack_xpotrf(upper ? 'U' : 'L', grid_.nb, a.data, a.ld);
    if (info_ != 0) return false;
    // Solves X L^H = A21 for the lower triangle and U^H X = A12 for the upper.
    orvo_blas_trsm<T>(upper ? 'L' : 'R', upper ? 'U' : 'L', 'C', 'N', rest.rows, rest.cols, T(1), a.data, a.ld,
                      rest.data, a.ld);
    return true;
  }

  std::optional<int64_t> work(const hybrid_task& task, int64_t thread) {
    const tile_task tile{.row = task.tile, .column = task.panel, .step = task.step};
    if (task.step == task.panel) {
      tiles_.solve(tile);
      return std::nullopt;
    }
    tiles_.update(tile);
    // A diagonal tile is factored right after its last update: tile (3, 3) takes steps 0, 1 and 2,
    // and is factored with step 2. Tile (0, 0) has no such step, hence factor_first_panel.
    if (task.tile != task.panel || task.step + 1 != task.panel) return std::nullopt;
    // The diagonal tiles are factored one after the other, and none after one that fails.
    const int64_t info = tiles_.factor(task.panel, thread);
    if (info == 0) return std::nullopt;
    // A stop says nothing about the matrix, so info_ stays as it is. A failed factorization is the
    // reverse: status 0, with the result in info_.
    if (info == ORVO_LAPACK_STOPPED) return ORVO_AO_STOPPED;
    info_ = info;
    return 0;
  }

  bool drop(const hybrid_card& card, int64_t panel, int64_t slot, int64_t) const {
    const matrix_view<T> part = below_diagonal(panel);
    // Rows keep their matrix index within a slot: with nb = 4, panel 1 is written from row 8 on.
    return orvo_ueaa_write<T>(tiles_.upper ? 'T' : 'N', part.rows, part.cols, part.data, part.ld,
                              layout_.slot(card, slot, grid_.columns(panel).last), layout_.ld, card.id) == 0;
  }

  bool launch(const hybrid_card& card, int64_t, int64_t slot) const {
    const int64_t top = this->first_row(card);
    return launch_kernel<T>(card.id, "", "potrf_worker", this->arguments(card, layout_.ld),
                            {layout_.slot(card, slot, top), layout_.held(card, 0, top), this->block_firsts(card),
                             this->block_counts(card)});
  }

  bool take_back(const hybrid_card& card) const {
    // The strides transpose for U: with ld = 10, element (5, 2) of a block lies at offset 25 for L
    // and 52 for U.
    const int64_t down = tiles_.upper ? tiles_.a.ld : 1, across = tiles_.upper ? 1 : tiles_.a.ld;
    return this->add_current_block(card, [&](int64_t panel) {
      T* const diagonal = tiles_.square(panel, panel).data;
      // Captures by value, since diagonal is gone once the outer lambda returns.
      return [=](int64_t i, int64_t j) -> T& { return diagonal[i * down + j * across]; };
    });
  }

 private:
  /// Of U, what lies on the right of the diagonal tile
  matrix_view<T> below_diagonal(int64_t panel) const {
    const range own = grid_.columns(panel), later{own.last, grid_.order};
    return tiles_.upper ? tiles_.a.block(own, later) : tiles_.a.block(later, own);
  }

  const tiled_matrix<T> tiles_;
  int64_t& info_;
};

}  // namespace

template <class T>
int64_t orvo_lapack_ao_potrf_hao(char uplo, int64_t n, T* a, int64_t lda, int64_t& info, const hybrid_tuning* fixed) {
  info = 0;
  const hybrid_question<T> question{routine_name<T>("POTRF"), n, n, fixed};
  const int64_t nb = question.panel_width();
  // Refused arguments and matrices of a single panel fall through to the host routine, which sets
  // info itself.
  if (!refused_by_potrf(uplo, n, lda) && nb < n) {
    hybrid_cholesky<T> cholesky({upper(uplo) == 'U', {a, n, n, lda}, nb}, info);
    const int64_t status = hybrid_frame<T>(question).run(cholesky).dense_status();
    // Undivided work is done below from the start, which relies on A still holding its input.
    if (status != hybrid_undivided) return status;
  }
  info = orvo_lapack_potrf(uplo, n, a, lda);
  return info;
}

#define EXPORT(p, T)                                                                                                   \
  template int64_t orvo_lapack_ao_potrf_hao(char, int64_t, T*, int64_t, int64_t&, const hybrid_tuning*);               \
  int64_t orvo_lapack_ao_##p##potrf_hao(const char* uplo, const int64_t* n, T* a, const int64_t* lda, int64_t* info) { \
    return orvo_lapack_ao_potrf_hao(*uplo, *n, a, *lda, *info);                                                        \
  }
ORVO_FOR_EACH_PRECISION(EXPORT)
