// A full symmetric matrix to a band, by the steps of core/offload/band_stage.hpp. The two-sided update of a step is
//
//     X = A_t Y,    W = X - V (Y^T X) / 2,    A_t -= V W^T + W V^T
//
// A card takes the first and the last of these on a copy of A of its own, and host and card take turns:
//
//     host   panel, send V Y |           | fetch X, send W |              | fetch the next panel | ...
//     card                   | X = A_t Y |                 | A_t and side |
//
// Meanwhile the host's trailing matrix is stale, and a card that has failed gives nothing back. So the host keeps a
// copy of its input, and after a failure begins again.
#include "lapack/offload/dense/syrdb_band.hpp"

#include "blas/level3/gemm/gemm.hpp"
#include "blas/level3/level3.hpp"
#include "core/lapack/band/band_panel.hpp"
#include "core/lapack/cholesky/packed.hpp"
#include "core/offload/card_buffer.hpp"
#include "core/offload/framework.hpp"
#include "lapack/auxiliary/auxiliary.hpp"
#include "lapack/frame.hpp"
#include "lapack/offload/services/flag_words.hpp"
#include "lapack/qr/factor.hpp"

namespace orvo {
namespace {

/// orvo_lapack_syrb2 on `threads` threads; scratch has one element for each column and thread.
template <class T>
void orvo_lapack_syrb2m(const band_panel<T>& panel, int64_t threads, T* scratch) {
  const matrix_view<T> a = panel.a, t = panel.t, y = panel.y;
  if (panel.upper)
    orvo_lapack_geqlf_pf(a.rows, a.cols, a.data, a.ld, panel.reflector_tau(), t.data, t.ld, scratch, threads * a.cols);
  else
    orvo_lapack_geqrf_pf(a.rows, a.cols, a.data, a.ld, panel.reflector_tau(), t.data, t.ld, scratch, T(0), threads);
  orvo_lapack_syrb2_vectors(panel);
  orvo_blas_trmm_host('R', panel.upper ? 'L' : 'U', 'N', 'N', y.rows, y.cols, T(1), t.data, t.ld, y.data, y.ld);
}

/// C = alpha op(A) op(B) + beta C
template <class T>
void multiply(T alpha, char transa, matrix_view<T> a, char transb, matrix_view<T> b, T beta, matrix_view<T> c) {
  const int64_t depth = transa == 'N' ? a.cols : a.rows;
  orvo_blas_gemm(transa, transb, c.rows, c.cols, depth, alpha, a.data, a.ld, b.data, b.ld, beta, c.data, c.ld);
}

/// The matrices of one step, in the work array: three blocks of n x nb, for V, Y and the products
template <class T>
struct step_blocks {
  matrix_view<T> v, y;
  matrix_view<T> products;  // n rows: a square on top, and X below it
  matrix_view<T> square, x;

  step_blocks(const band_stage& stage, const band_step& step, T* work) {
    const int64_t n = stage.n, nb = stage.nb;
    const int64_t m = step.trailing.size();
    const int64_t k = step.reflectors();
    v = {work, m, k, n};
    y = {work + n * nb, m, k, n};
    products = {work + 2 * n * nb, n, k, n};
    square = top(k);
    x = products.block({nb, nb + m}, {0, k});
  }

  matrix_view<T> top(int64_t rows) const { return products.block({0, rows}, {0, products.cols}); }

  /// W = X - V (Y^T X) / 2, in the place of X
  void form_w() const {
    multiply(T(1), 'T', y, 'N', x, T(0), square);
    multiply(T(-0.5), 'N', v, 'N', square, T(1), x);
  }
};

/// Applies a step to the side block and the trailing matrix.
template <class T>
void update_on_host(const band_stage& stage, const band_step& step, matrix_view<T> a, const step_blocks<T>& b) {
  if (!step.side.empty()) {
    // C -= V (C^T Y)^T
    const matrix_view<T> c = a.block(step.trailing, step.side);
    multiply(T(1), 'T', c, 'N', b.y, T(0), b.top(c.cols));
    multiply(T(-1), 'N', b.v, 'T', b.top(c.cols), T(1), c);
  }
  T* const trailing = a.block(step.trailing, step.trailing).data;
  const matrix_view<T> x = b.x;
  orvo_blas_symm('L', stage.uplo(), x.rows, x.cols, T(1), trailing, a.ld, b.y.data, b.y.ld, T(0), x.data, x.ld);
  b.form_w();
  orvo_blas_syr2k(stage.uplo(), 'N', x.rows, x.cols, T(-1), b.v.data, b.v.ld, x.data, x.ld, T(1), trailing, a.ld);
}

/// The card's buffer, and the talk with its kernel. Every step tells whether it worked.
template <class T>
class band_card {
 public:
  static constexpr int number = 1;

  band_card(const band_stage& stage, matrix_view<T> a)
      : stage_(stage), a_(a), buffer_(number, head + stage.n * (stage.lda + 3 * stage.nb)) {}
  explicit operator bool() const { return static_cast<bool>(buffer_); }

  bool launch() const {
    return write_flag(number, step_word(), stage_.no_request) && write(a_, element(0, 0)) &&
           launch_kernel<T>(number, "", "syrdb_worker", stage_,
                            {step_word(), element(0, 0), area(x_area), area(v_area), area(y_area)});
  }

  /// As update_on_host, but of A only the next panel comes back; after the last step all that is left.
  bool update(int64_t s, const step_blocks<T>& b) const {
    const band_step step = stage_.step(s);
    if (!write(b.v, area(v_area)) || !write(b.y, area(y_area)) || !ask(step) || !read(area(x_area), b.x)) return false;
    b.form_w();
    if (!write(b.x, area(x_area)) || !ask(step)) return false;
    const range columns = s + 1 < stage_.steps() ? stage_.step(s + 1).panel : step.rest;
    return read(element(step.rest.first, columns.first), a_.block(step.rest, columns));
  }

 private:
  static constexpr int64_t head = 64 / sizeof(T);  // elements before A; the step word lies there
  enum area_number { x_area, v_area, y_area };     // behind A, n x nb each

  card_address step_word() const { return buffer_.at(0); }
  card_address element(int64_t i, int64_t j) const { return buffer_.at(head + i + j * stage_.lda); }
  card_address area(area_number which) const { return buffer_.at(head + stage_.n * (stage_.lda + which * stage_.nb)); }

  // Every matrix has the same leading dimension on both sides.
  static bool write(matrix_view<T> from, card_address to) {
    return orvo_ueaa_write('N', from.rows, from.cols, from.data, from.ld, to, from.ld, number) == 0;
  }
  static bool read(card_address from, matrix_view<T> to) {
    return orvo_ueaa_read(to.rows, to.cols, from, to.ld, T(0), to.data, to.ld, number) == 0;
  }

  bool ask(const band_step& step) const {
    int64_t word;
    return write_flag(number, step_word(), step.request()) &&
           wait_for_answer(number, step_word(), {&word, 1}, [&] { return word == step.answer(); });
  }

  const band_stage stage_;
  const matrix_view<T> a_;
  const card_buffer<T> buffer_;
};

template <class T>
class band_reduction {
 public:
  band_reduction(const band_stage& stage, T* a, T* tau, matrix_view<T> z, T* work, int64_t threads)
      : stage_(stage), a_{a, stage.n, stage.n, stage.lda}, tau_(tau), z_(z), work_(work), threads_(threads) {}

  void on_host() const {
    for (int64_t s = 0; s < stage_.steps(); ++s) {
      const band_step step = stage_.step(s);
      update_on_host(stage_, step, a_, begin(step));
    }
  }

  /// False, with A and Z as they were, when there is no card for it or the card has failed
  bool with_card() const {
    const card_session session(card_session::wait);
    if (!session || orvo_aa_fw_get_workdivision(band_card<T>::number) == 0) return false;
    const band_card<T> card(stage_, a_);
    if (!card) return false;

    const int64_t n = stage_.n;
    const range all{0, n};
    const int64_t triangle = n * (n + 1) / 2;
    const work_buffer<T> copy(triangle + (z_.data ? n * n : 0));
    if (!copy || !card.launch()) return false;
    const packed_matrix<T> kept_a{stage_.upper, n, copy.data()};
    T* const kept_z = copy.data() + triangle;
    orvo_lapack_pppack(kept_a, all, all, a_.data, a_.ld);
    if (z_.data) orvo_lapack_lacpy('A', n, n, z_.data, z_.ld, kept_z, n);

    bool works = true;
    for (int64_t s = 0; works && s < stage_.steps(); ++s) works = card.update(s, begin(stage_.step(s)));
    if (works && orvo_ueaa_sync(card.number) == 0) return true;

    orvo_lapack_ppunpack<T>(kept_a, all, all, a_.data, a_.ld);
    if (z_.data) orvo_lapack_lacpy('A', n, n, kept_z, n, z_.data, z_.ld);
    return false;
  }

 private:
  /// What the host does of every step: it factors the panel and applies it to Z.
  step_blocks<T> begin(const band_step& step) const {
    const step_blocks<T> b(stage_, step, work_);
    const band_panel<T> panel{stage_.upper, a_.block(step.trailing, step.panel), tau_ + step.panel.first, b.v, b.y,
                              b.square};
    const bool worth_threads = panel.a.rows > threads_ * stage_.nb;
    if (scratch_ && worth_threads)
      orvo_lapack_syrb2m(panel, threads_, scratch_.data());
    else
      orvo_lapack_syrb2(panel);

    if (z_.data) {
      // Z -= (Z Y) V^T
      const matrix_view<T> z = z_.columns(step.trailing);
      multiply(T(1), 'N', z, 'N', b.y, T(0), b.products);
      multiply(T(-1), 'N', b.products, 'T', b.v, T(1), z);
    }
    return b;
  }

  const band_stage stage_;
  const matrix_view<T> a_;
  T* const tau_;
  const matrix_view<T> z_;
  T* const work_;
  const int64_t threads_;
  const work_buffer<T> scratch_{threads_ * stage_.nb};
};

}  // namespace

template <class T>
void reduce_to_band(const band_stage& stage, T* a, T* tau, matrix_view<T> z, T* work, int64_t threads) {
  std::fill_n(tau, stage.n, T(0));  // for the columns without a reflector
  if (stage.steps() == 0) return;
  const band_reduction<T> reduction(stage, a, tau, z, work, threads);
  if (!reduction.with_card()) reduction.on_host();
}

#define INSTANTIATE(p, T) template void reduce_to_band(const band_stage&, T*, T*, matrix_view<T>, T*, int64_t);
ORVO_FOR_EACH_REAL(INSTANTIATE)

}  // namespace orvo
