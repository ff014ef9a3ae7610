// A sub-band tile by tile. For each block of the depth, one operand stays on the card as a panel while tiles of the
// other one and of C pass through two slots each. The tiles along the panel come first:
//
//   row panels: A stays   0 3        column panels: B stays   0 1 2
//                         1 4                                 3 4 5
//                         2 5
//
// A piece of the panel goes with the first tile that needs it. Each tile of C comes back once a block, and is added.
#include "blas/level3/offload/gemm.hpp"

namespace orvo::offload {
namespace {

/// The tiles of one block of the depth, in their order
class tile_order {
 public:
  tile_order(const orvo_blas_ao_gemm_plan& plan, int64_t m, int64_t n)
      : a_stays(plan.strategy == gemm_strategy::row_panels),
        height(std::min(plan.tile_m, m)),
        width(std::min(plan.tile_n, n)),
        m_(m),
        n_(n) {}

  const bool a_stays;
  const int64_t height, width;  // of the largest tile

  int64_t count() const { return ceil_div(m_, height) * ceil_div(n_, width); }
  /// Which piece of the panel, and which tile of the passing operand, tile t multiplies
  int64_t piece(int64_t t) const { return t % pieces(); }
  int64_t passing(int64_t t) const { return t / pieces(); }
  range rows(int64_t t) const { return nth_block(m_, height, a_stays ? piece(t) : passing(t)); }
  range columns(int64_t t) const { return nth_block(n_, width, a_stays ? passing(t) : piece(t)); }

 private:
  int64_t pieces() const { return a_stays ? ceil_div(m_, height) : ceil_div(n_, width); }

  int64_t m_, n_;
};

/// What the strategy holds on the card. A panel lies depth first: that of A holds op(A)^T, or for the letter C op(A)^H.
template <class T>
class panel_pipeline {
 public:
  panel_pipeline(int card, const gemm_call<T>& call, const tile_order& tiles, int64_t depth)
      : card_(card),
        tiles_(tiles),
        pinned_(card, call),
        panel_(card, depth, tiles.a_stays ? call.m : call.n),
        passing_(card, tiles.a_stays ? depth : tiles.height, tiles.a_stays ? tiles.width : depth),
        c_(card, tiles.height, tiles.width) {}

  /// One block of the depth, as a product of its own. Returns how many of its tiles are final.
  int64_t multiply(const gemm_call<T>& block) const {
    if (!panel_ || !passing_ || !c_) return 0;
    const auto fetch = [&](int64_t t) {
      const gemm_call<T> tile = block.block(tiles_.rows(t), tiles_.columns(t), {0, block.k});
      return c_[t].read(tile.m, tile.n, tile.beta, tile.c, tile.ldc);
    };
    return run_pipeline(
        card_, tiles_.count(), [&](int64_t t) { return send(block, t); }, [&](int64_t t) { return launch(block, t); },
        fetch);
  }

 private:
  bool send(const gemm_call<T>& block, int64_t t) const {
    const range rows = tiles_.rows(t), columns = tiles_.columns(t);
    const gemm_call<T> p = block.block(rows, columns, {0, block.k});
    const card_matrix<T>& slot = passing_[tiles_.passing(t)];
    const bool new_passing = tiles_.piece(t) == 0;
    const bool new_piece = tiles_.passing(t) == 0;
    if (tiles_.a_stays) {
      if (new_passing && !slot.write(p.transb, p.k, p.n, p.b, p.ldb)) return false;
      return !new_piece || panel_.write(upper(p.transa) == 'N' ? 'T' : 'N', p.k, p.m, p.a, p.lda, rows.first);
    }
    if (new_passing && !slot.write(p.transa, p.m, p.k, p.a, p.lda)) return false;
    return !new_piece || panel_.write(p.transb, p.k, p.n, p.b, p.ldb, columns.first);
  }

  bool launch(const gemm_call<T>& block, int64_t t) const {
    const range rows = tiles_.rows(t), columns = tiles_.columns(t);
    const card_matrix<T>& slot = passing_[tiles_.passing(t)];
    if (!tiles_.a_stays)
      return launch_gemm(card_, 'N', rows.size(), columns.size(), block.k, block.alpha, slot, 0, panel_, columns.first,
                         c_[t]);
    const char transa = upper(block.transa) == 'C' ? 'C' : 'T';
    return launch_gemm(card_, transa, rows.size(), columns.size(), block.k, block.alpha, panel_, rows.first, slot, 0,
                       c_[t]);
  }

  int card_;
  const tile_order& tiles_;
  pinned_operands pinned_;
  card_matrix<T> panel_;
  two_slots<T> passing_, c_;
};

}  // namespace

template <class T>
void orvo_blas_gemm_ao_panels(int card, const orvo_blas_ao_gemm_plan& plan, const gemm_call<T>& call) {
  const range rows{0, call.m}, columns{0, call.n};
  const tile_order tiles(plan, call.m, call.n);
  range depth{0, 0};  // the block that the card has come to
  int64_t delivered = tiles.count();
  {
    const panel_pipeline<T> pipeline(card, call, tiles, std::min(plan.tile_k, call.k));
    for (int64_t b = 0; depth.last < call.k && delivered == tiles.count(); ++b) {
      depth = depth_block<T>(call.k, plan.tile_k, b);
      delivered = pipeline.multiply(call.block(rows, columns, depth));
    }
  }
  // After a failure the host adds the other tiles of that block, and then the rest of the depth.
  if (delivered == 0) return multiply_on_host(call.block(rows, columns, {depth.first, call.k}));
  for (int64_t t = delivered; t < tiles.count(); ++t)
    multiply_on_host(call.block(tiles.rows(t), tiles.columns(t), depth));
  if (depth.last < call.k) multiply_on_host(call.block(rows, columns, {depth.last, call.k}));
}

#define INSTANTIATE(p, T) \
  template void orvo_blas_gemm_ao_panels(int, const orvo_blas_ao_gemm_plan&, const gemm_call<T>&);
ORVO_FOR_EACH_PRECISION(INSTANTIATE)

}  // namespace orvo::offload
