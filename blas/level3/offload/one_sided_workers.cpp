// The thread that drives a card in symm, trmm or trsm. A band that goes to the card at once is a pipeline of one piece.
#include <optional>

#include "blas/level3/offload/one_sided.hpp"
#include "blas/level3/offload/two_slots.hpp"
#include "core/blas/level3.hpp"
#include "core/offload/kernel_args.hpp"

namespace orvo::offload {
namespace {

/// The same operation on some of the right-hand sides
template <class T>
orvo_blas_ao_problem<T> part_of(orvo_blas_ao_problem<T> p, range some) {
  // Only the count of right-hand sides shrinks; A and its order stay whole, since each right-hand
  // side needs all of A.
  if (p.left())
    p.n = some.size();
  else
    p.m = some.size();
  // Right-hand sides are columns on the left, a leading dimension apart, and rows on the right,
  // one element apart. With A on the left, ldb = 1000 and some = 256-512, b moves on by 256000
  // elements. The triangular operations have no b to move.
  if (p.b) p.b += some.first * (p.left() ? p.ldb : 1);
  p.result += some.first * (p.left() ? p.ld_result : 1);
  return p;
}

/// Room on the card for one piece of the result, and for symm of B
template <class T>
struct slot {
  card_matrix<T> result;
  std::optional<card_matrix<T>> b;

  // B and the result get the same number of rows and so the same padded leading dimension, which
  // launch relies on.
  slot(int card, const orvo_blas_ao_problem<T>& piece) : result(card, piece.m, piece.n) {
    if (piece.b) b.emplace(card, piece.m, piece.n);
  }
  explicit operator bool() const { return result && (!b || *b); }
};

template <class T>
bool launch(int card, const orvo_blas_ao_problem<T>& p, const card_matrix<T>& a, const slot<T>& s) {
  // One leading dimension serves for both ldb and ldc: symm's two matrices share it, and the
  // triangular operations have just the one matrix, worked on in place.
  const orvo_blas_ao_kernel_args<T> arguments{.side = p.side,
                                              .transa = p.transa,
                                              .uplo = p.uplo,
                                              .diag = p.diag,
                                              .m = p.m,
                                              .n = p.n,
                                              .alpha = p.alpha,
                                              .beta = p.beta,
                                              .lda = a.ld,
                                              .ldb = s.result.ld,
                                              .ldc = s.result.ld};
  if (p.op == blas_op::symm)
    return launch_kernel<T>(card, "orvo_blas_", "symm_ao_worker", arguments,
                            {a.column(), s.b->column(), s.result.column()});
  const char* const kernel = p.op == blas_op::trmm ? "trmm_ao_worker" : "trsm_ao_worker";
  return launch_kernel<T>(card, "orvo_blas_", kernel, arguments, {a.column(), s.result.column()});
}

/// All whole pieces of `length` right-hand sides. Returns how many right-hand sides are final.
template <class T>
int64_t compute_on_card(int card, const orvo_blas_ao_problem<T>& band, int64_t length) {
  // Rounds down, so a remainder is left to the caller: 1000 right-hand sides in tiles of 256 make
  // 3 pieces, and at most 768 are reported final.
  const int64_t pieces = band.right_hand_sides() / length;
  if (pieces == 0) return 0;
  const auto piece = [&](int64_t t) { return part_of(band, {t * length, (t + 1) * length}); };
  const card_matrix<T> a(card, band.order(), band.order());
  // A is sent once and stays for all pieces. Returning 0 here is harmless to the result, as
  // nothing has been read back yet.
  if (!a || !a.write('N', band.order(), band.order(), band.a, band.lda)) return 0;
  // The second slot is made only when there is a second piece, so a band sent at once doesn't take
  // up twice the room.
  std::optional<slot<T>> slots[2];
  for (int64_t t = 0; t < std::min<int64_t>(pieces, 2); ++t)
    if (!slots[t].emplace(card, piece(t))) return 0;

  // The result travels to the card too, because it is an input: C for symm, the right-hand sides
  // for the others. Piece t reuses the slot of piece t - 2, which the pipeline has fetched one
  // round earlier.
  const auto send = [&](int64_t t) {
    const auto p = piece(t);
    const slot<T>& s = *slots[t % 2];
    if (p.b && !s.b->write('N', p.m, p.n, p.b, p.ldb)) return false;
    return s.result.write('N', p.m, p.n, p.result, p.ld_result);
  };
  const auto start = [&](int64_t t) { return launch(card, piece(t), a, *slots[t % 2]); };
  const auto fetch = [&](int64_t t) {
    const auto p = piece(t);
    // A beta of zero replaces the host's elements: the piece sent already contained the old
    // values, so adding them again would count them twice.
    return slots[t % 2]->result.read(p.m, p.n, T(0), p.result, p.ld_result);
  };
  // Pieces are fetched in order, so this counts right-hand sides from the start of the band
  // without gaps.
  return length * run_pipeline(card, pieces, send, start, fetch);
}

/// The same with the band's memory known to the card, which the many transfers of tiles repay
template <class T>
int64_t compute_in_tiles(int card, const orvo_blas_ao_problem<T>& p, int64_t tile) {
  // One past the last element, not n * ld: for 3 x 2 with ld = 5 it is x + 8. The rest of the last
  // column's stride need not belong to the caller.
  const auto end = [&](const T* x, int64_t ld) { return x + (p.n - 1) * ld + p.m; };
  // Both registrations stay in scope until compute_on_card has returned, and so outlast its
  // transfers.
  std::optional<card_registration> b;
  if (p.b) b.emplace(card, p.b, end(p.b, p.ldb));
  const card_registration result(card, p.result, end(p.result, p.ld_result));
  return compute_on_card(card, p, tile);
}

}  // namespace

template <class T>
void compute_on_host(const orvo_blas_ao_problem<T>& problem, range some) {
  // The usual case after a card has delivered its whole band.
  if (some.empty()) return;
  const auto p = part_of(problem, some);
  if (p.op == blas_op::symm)
    return orvo_blas_xsymm(p.side, p.uplo, p.m, p.n, p.alpha, p.a, p.lda, p.b, p.ldb, p.beta, p.result, p.ld_result);
  const auto kernel = p.op == blas_op::trmm ? orvo_blas_xtrmm<T> : orvo_blas_xtrsm<T>;
  kernel(p.side, p.uplo, p.transa, p.diag, p.m, p.n, p.alpha, p.a, p.lda, p.result, p.ld_result);
}

template <class T>
void orvo_blas_ao_card_worker(int card, const orvo_blas_ao_problem<T>& problem, range band, transfer_mode mode,
                              int64_t tile) {
  const auto own = part_of(problem, band);
  // Whole mode passes the band's own size as the length, which makes exactly one piece.
  const int64_t done =
      mode == transfer_mode::tiles ? compute_in_tiles(card, own, tile) : compute_on_card(card, own, band.size());
  // The range counts from the start of the whole problem, not of the band. For a band 512-1512
  // with 768 done, the host computes 1280-1512; if the card delivered nothing, it computes the
  // entire band.
  compute_on_host(problem, {band.first + done, band.last});
}

#define INSTANTIATE(p, T)                                               \
  template void compute_on_host(const orvo_blas_ao_problem<T>&, range); \
  template void orvo_blas_ao_card_worker(int, const orvo_blas_ao_problem<T>&, range, transfer_mode, int64_t);
ORVO_FOR_EACH_PRECISION(INSTANTIATE)

}  // namespace orvo::offload
