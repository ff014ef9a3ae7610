// Protocol 2 of the packed fronts: the whole front goes to one card, where one kernel eliminates it. The calling thread
// serves that kernel: it factors each diagonal block when asked, and fetches the panels as they become final.
//
//     host   load all, block 0 |                 | block 1, fetch 0 |                 | block 2, fetch 1 | ...
//     card                     | solve, update 0 |        | solve, update 1           |        | ...
//
// core/offload/resident_front.hpp has the layout of the panels and the values of the flag words.
#include "lapack/offload/packed_front/protocol2.hpp"

#include "blas/level3/gemm/gemm.hpp"
#include "core/offload/card_buffer.hpp"
#include "core/offload/framework.hpp"
#include "lapack/cholesky/cholesky.hpp"
#include "lapack/frame.hpp"
#include "lapack/offload/services/flag_words.hpp"
#include "lapack/offload/services/tuner.hpp"
#include "orvo/offload.h"

using namespace orvo;

namespace {

/// The host's side of one call. Its steps return a status.
template <class T>
class front_service {
 public:
  /// `image` has room for a panel and `square` for a diagonal block; `words` has a zero for each panel.
  front_service(const resident_front& front, T* ap, const card_buffer<std::byte>& buffer, T* image, T* square,
                int64_t* words)
      : front_(front),
        packed_{false, front.n, ap},
        buffer_(buffer),
        card_(buffer.card()),
        areas_(areas_of<T>(front, front.padded_order())),
        image_(image),
        square_(square),
        words_(words, front.panels()) {}

  int64_t launch() const {
    if (!write_flags(card_, progress(0), words_) || !write_flags(card_, arrival(0), words_))
      return ORVO_AO_WRITE_FAILED;
    const bool queued = launch_kernel<T>(card_, "", resident_front_kernel<T>, front_,
                                         {panel(0), progress(0), arrival(0), buffer_.at(areas_.work)});
    return queued ? 0 : ORVO_AO_LAUNCH_FAILED;
  }

  int64_t run() const {
    // A load that fails leaves an arrival word unset, and is reported as that.
    for (int64_t p = 0; p < front_.panels(); ++p)
      if (!load(p)) break;
    if (!all_have_arrived()) return ORVO_AO_READ_FAILED;

    int64_t next_block = 1, next_back = 0;
    const auto block_is_ready = [&] {
      return next_block < front_.panels_with_pivots() && words_[next_block] == front_.block_ready(next_block);
    };
    const auto panel_is_final = [&] {
      return next_back < front_.panels() && words_[next_back] == front_.finished(next_back);
    };
    while (next_back < front_.panels()) {
      if (!wait_for_answer(card_, progress(0), words_, [&] { return block_is_ready() || panel_is_final(); }))
        return ORVO_AO_READ_FAILED;
      if (block_is_ready())
        if (const int64_t status = serve_block(next_block++)) return status;
      while (panel_is_final())
        if (const int64_t status = fetch(next_back++)) return status;
    }
    return 0;
  }

 private:
  card_address panel(int64_t p) const { return buffer_.at(front_.offset(p) * static_cast<int64_t>(sizeof(T))); }
  card_address progress(int64_t p) const { return buffer_.at(areas_.progress + p * flag_bytes); }
  card_address arrival(int64_t p) const { return buffer_.at(areas_.arrival + p * flag_bytes); }

  /// The host's copy of a panel, and of its diagonal block
  matrix_view<T> image(int64_t p) const { return {image_, front_.rows(p).size(), front_.columns(p).size(), front_.n}; }
  matrix_view<T> diagonal_block(int64_t p) const {
    const range all{0, front_.columns(p).size()};
    return image(p).block(all, all);
  }

  /// The top rows of panel p, as many as `a` has
  bool write(int64_t p, matrix_view<T> a) const {
    return orvo_ueaa_write('N', a.rows, a.cols, a.data, a.ld, panel(p), front_.ld(p), card_) == 0;
  }
  bool read(int64_t p, matrix_view<T> a) const {
    return orvo_ueaa_read(a.rows, a.cols, panel(p), front_.ld(p), T(0), a.data, a.ld, card_) == 0;
  }

  /// The diagonal block in the image is a front of its own.
  void factor_block(int64_t p) const {
    const matrix_view<T> block = diagonal_block(p);
    const range all{0, block.cols};
    const packed_matrix<T> small_front{false, block.cols, square_};
    orvo_lapack_pppack(small_front, all, all, block.data, block.ld);
    orvo_lapack_spffrt(front_.form, small_front.ap, small_front.n, front_.pivots(p));
    orvo_lapack_ppunpack<T>(small_front, all, all, block.data, block.ld);
  }

  bool load(int64_t p) const {
    const matrix_view<T> a = image(p);
    orvo_lapack_ppunpack<T>(packed_, front_.rows(p), front_.columns(p), a.data, a.ld);
    if (p == 0) factor_block(p);
    if (!write(p, a) || !write_flag(card_, arrival(p), front_.arrived)) return false;
    return p > 0 || write_flag(card_, progress(p), front_.block_factored(p));
  }

  bool all_have_arrived() const {
    const int64_t count = front_.panels();
    return orvo_ueaa_read<int64_t>(count, 1, arrival(0), count, 0, words_.data(), count, card_) == 0 &&
           std::count(words_.begin(), words_.end(), front_.arrived) == count;
  }

  int64_t serve_block(int64_t p) const {
    if (!read(p, diagonal_block(p))) return ORVO_AO_READ_FAILED;
    factor_block(p);
    const bool sent = write(p, diagonal_block(p)) && write_flag(card_, progress(p), front_.block_factored(p));
    return sent ? 0 : ORVO_AO_WRITE_FAILED;
  }

  int64_t fetch(int64_t p) const {
    const matrix_view<T> a = image(p);
    if (!read(p, a)) return ORVO_AO_READ_FAILED;
    if (p < front_.panels_with_pivots()) update_within(a, front_.pivots(p));
    orvo_lapack_pppack(packed_, front_.rows(p), front_.columns(p), a.data, a.ld);
    return 0;
  }

  /// The card applies no panel to itself: below the diagonal block, the columns beyond the last pivot still lack that.
  void update_within(matrix_view<T> a, int64_t pivots) const {
    const range others{pivots, a.cols};
    const matrix_view<T> target = a.block({a.cols, a.rows}, others);
    if (target.rows == 0 || target.cols == 0) return;
    form_multipliers(a.columns({0, pivots}), others, square_);
    orvo_blas_gemm('N', 'T', target.rows, target.cols, pivots, T(1), a.at(a.cols, 0), a.ld, square_, target.cols, T(1),
                   target.data, a.ld);
  }

  const resident_front front_;
  const packed_matrix<T> packed_;
  const card_buffer<std::byte>& buffer_;
  const int card_;
  const card_areas areas_;
  T* const image_;
  T* const square_;
  const std::span<int64_t> words_;  // the flags as last read
};

/// What the exported names do
template <class T>
int64_t spffrt_on_card(front_form form, int card, T* ap, int64_t n, int64_t ncolm) {
  if (ncolm <= 0 || ncolm > n) return 0;
  const routine_name<T> name(form == front_form::scaled ? "SPFFRT2" : "SPFFRTX");
  const int64_t nb = hybrid_answer(hybrid_mode::panel_width, name, n, ncolm, lapack_budget(), cards_not_counted);
  if (nb <= 1 || nb >= n) {
    orvo_lapack_xspffrt(form, ap, n, ncolm);
    return 0;
  }
  const card_session session(card_session::wait);
  if (!session) return ORVO_AO_NO_CARD_MEMORY;
  return orvo_lapack_ao_spffrt_v2(form, card, ap, n, ncolm, nb);
}

}  // namespace

template <class T>
int64_t orvo_lapack_ao_spffrt_v2(front_form form, int card, T* ap, int64_t n, int64_t ncolm, int64_t nb) {
  const resident_front front{form, n, ncolm, nb};
  const auto image = work_buffer<T>::zeroed(n * nb);  // what lies above the diagonal travels and is computed with
  const work_buffer<T> square(nb * nb);
  const auto words = work_buffer<int64_t>::zeroed(front.panels());
  if (!image || !square || !words) return ORVO_AO_NO_MEMORY;
  // Giving it back ends a kernel that still waits.
  const card_buffer<std::byte> buffer(card, areas_of<T>(front, front.padded_order()).size);
  if (!buffer) return ORVO_AO_NO_CARD_MEMORY;

  const front_service<T> service(front, ap, buffer, image.data(), square.data(), words.data());
  if (const int64_t status = service.launch()) return status;
  if (const int64_t status = service.run()) return failure_while_running(status);
  return orvo_ueaa_sync(card);
}

#define EXPORT(p, T)                                                                                                \
  template int64_t orvo_lapack_ao_spffrt_v2(front_form, int, T*, int64_t, int64_t, int64_t);                        \
  int64_t orvo_lapack_ao_##p##spffrt2_hao_v2(int64_t card, T* ap, const int64_t* n, const int64_t* ncolm, T*, T*) { \
    return spffrt_on_card(front_form::scaled, static_cast<int>(card), ap, *n, *ncolm);                              \
  }                                                                                                                 \
  int64_t orvo_lapack_ao_##p##spffrtx_hao_v2(int64_t card, T* ap, const int64_t* n, const int64_t* ncolm, T*, T*) { \
    return spffrt_on_card(front_form::unit, static_cast<int>(card), ap, *n, *ncolm);                                \
  }
ORVO_FOR_EACH_PRECISION(EXPORT)
