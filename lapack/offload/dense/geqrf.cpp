// A = Q R on the host and the cards, right-looking by panels. The host factors every panel and forms the triangular
// factor T of its block reflector I - V T V^H, which travels with it.
#include "core/lapack/qr/qr.hpp"
#include "core/lapack/qr/reflectors.hpp"
#include "lapack/offload/hybrids.hpp"
#include "lapack/offload/services/policies.hpp"
#include "lapack/qr/factor.hpp"

using namespace orvo;

namespace {

/// A leading dimension of at least `rows`, in whole cache lines, that is no multiple of 512:
///   in double precision   64 -> 96   480 -> 832
template <class T>
constexpr int64_t padded(int64_t rows) {
  // Elements of T in a cache line: 16 for 4-byte types, 8 for double, 4 for 16-byte types. The 320
  // added below is a whole number of lines for each of these, so the result stays in whole lines.
  constexpr int64_t line = 64 / sizeof(T);
  // Rounding down loses less than one line and four are added, so at least three lines of slack
  // remain: in double precision 100 rows give 96 + 32 = 128.
  const int64_t ld = rows / line * line + 4 * line;
  return ld % 512 == 0 ? ld + 320 : ld;
}

/// The work array holds a square of order nb for each panel, its T, and one for each thread.
int64_t squares_needed(panel_grid grid, int64_t threads) { return (grid.panels() + threads) * grid.nb * grid.nb; }

/// Behind its panels a card has the area of the T, then the kernel's scratch.
template <class T>
class hybrid_qr : public column_policy<T> {
  using column_policy<T>::a_, column_policy<T>::grid_, column_policy<T>::layout_;

 public:
  static constexpr bool loads_in_region = false;

  hybrid_qr(matrix_view<T> a, int64_t nb, T* tau, T* work) : column_policy<T>(a, nb), tau_(tau), work_(work) {}

  int64_t room(int64_t memory) const {
    // In elements, like the two areas it is added to. It is withheld here but not requested in
    // buffer_bytes(), so this much of the memory stays outside the buffer.
    const int64_t kept_free = (2 + padded<T>(grid_.nb)) * a_.cols + 4096;
    return layout_.room(memory - layout_.bytes(t_area() + scratch_area() + kept_free));
  }
  // The order is panels, then the T, then scratch. t_on() and launch() compute addresses from the
  // same areas, so a change to one of them must be made in all.
  int64_t buffer_bytes(int64_t capacity) const {
    return layout_.panels_end(capacity) + layout_.bytes(t_area() + scratch_area());
  }
  bool allocate(int64_t) { return true; }

  // All threads share this panel, and the scratch passed is the start of the run of per-thread
  // squares. The answer is true in every case, since a QR panel has no zero pivot to stop at.
  bool factor_first_panel(int64_t threads) {
    constexpr real_of<T> least_product = 1e-30;
    orvo_lapack_geqrf_pf(a_.rows, grid_.nb, a_.data, a_.ld, tau_, t_of(0), grid_.nb, scratch_of(0), least_product,
                         threads);
    return true;
  }

  // Brings one panel forward by one step. Panel 3 receives steps 0, 1 and 2, and right after step
  // 2 it is complete and gets factored, so the steps of a panel must arrive in ascending order.
  std::optional<int64_t> work(const hybrid_task& task, int64_t thread) {
    const range columns = grid_.columns(task.panel);
    apply(task.step, columns, thread);
    if (task.step + 1 == task.panel)
      orvo_lapack_xgeqrf_pf(this->lower_part(task.panel), tau_ + columns.first, t_of(task.panel), grid_.nb);
    return std::nullopt;
  }

  // A card can apply a panel only with its T, so both are sent; if the columns fail, the T isn't
  // tried. It lands where launch() looks for it when `step` is this panel.
  bool drop(const hybrid_card& card, int64_t panel, int64_t slot, int64_t) const {
    return this->drop_columns(card, panel, slot) && write_vector(card, t_of(panel), square(), t_on(card, panel));
  }

  // Applies the reflectors of `step` to all panels the card holds, from the diagonal row of the
  // step down, as the rows above are finished. ldwork times k is exactly scratch_area(), so the
  // two must change together.
  bool launch(const hybrid_card& card, int64_t step, int64_t slot) const {
    const int64_t nb = grid_.nb, top = step * nb;
    const hybrid_larfb_args arguments{.m = a_.rows - top,
                                      .n = nb * card.panels_held(),
                                      .k = nb,
                                      .ldv = layout_.ld,
                                      .ldt = nb,
                                      .ldc = layout_.ld,
                                      .ldwork = padded<T>(layout_.ld)};
    return launch_kernel<T>(card.id, "orvo_lapack_", "larfb_worker", arguments,
                            {layout_.slot(card, slot, top), t_on(card, step), layout_.held(card, 0, top),
                             layout_.behind_panels(card) + layout_.bytes(t_area())});
  }

  // The thread number is passed on because it selects the scratch square; two threads with the
  // same number would overwrite each other's products.
  void finish(int64_t threads) const {
    this->update_the_rest(threads, [&](int64_t step, range columns, int64_t thread) { apply(step, columns, thread); });
  }

 private:
  int64_t square() const { return grid_.nb * grid_.nb; }
  // The T of panel p begins p * nb * nb elements behind the panels: with nb = 64, panel 3 at
  // 12288. Another 2n elements separate the last T from the scratch.
  int64_t t_area() const { return grid_.panels() * square() + 2 * a_.cols; }
  int64_t scratch_area() const { return padded<T>(layout_.ld) * grid_.nb; }
  T* t_of(int64_t panel) const { return work_ + panel * square(); }
  // With 10 panels and 4 threads, squares 0 to 9 hold the T and thread 2 works in square 12.
  T* scratch_of(int64_t thread) const { return t_of(grid_.panels() + thread); }
  card_address t_on(const hybrid_card& card, int64_t panel) const {
    return layout_.behind_panels(card) + layout_.bytes(panel * square());
  }

  /// A(:, columns) = H(step)^H A(:, columns), for at most nb columns
  void apply(int64_t step, range columns, int64_t thread) const {
    // The product in scratch has a row for each column updated and a column for each reflector.
    // With a leading dimension of nb it fits the square only up to nb columns, hence the limit.
    const matrix_view<T> v = this->lower_part(step);
    orvo_lapack_larfb<T>('L', 'C', 'F', 'C', v.rows, columns.size(), v.cols, v.data, v.ld, t_of(step), grid_.nb,
                         a_.at(step * grid_.nb, columns.first), a_.ld, scratch_of(thread), grid_.nb);
  }

  T* const tau_;
  // Borrowed from the caller or from the buffer in on_cards, which must outlive this object.
  T* const work_;
};

template <class T>
int64_t on_cards(const hybrid_question<T>& question, matrix_view<T> a, T* tau, T* work, int64_t lwork) {
  const panel_grid grid{std::min(a.rows, a.cols), question.panel_width()};
  if (grid.nb >= grid.order) return hybrid_undivided;
  work_buffer<T> own;
  // The caller's array is used if it is large enough. For nb = 256, 10 panels and 4 threads that
  // takes 14 * 65536 = 917504 elements. When our own buffer can't be had, the matrix is still
  // untouched, so the host routine can start from it.
  if (const int64_t needed = squares_needed(grid, question.threads); lwork < needed) {
    own = work_buffer<T>(needed);
    if (!own) return hybrid_undivided;
  }
  hybrid_qr<T> qr(a, grid.nb, tau, own ? own.data() : work);
  const int64_t status = hybrid_frame<T>(question).run(qr).dense_status();
  // The columns beyond the panels are updated on the host, which needs all reflectors and their T,
  // so only after a successful run.
  if (status == 0) qr.finish(question.threads);
  return status;
}

/// The host routine would refuse less than n elements of work, which is no fault of our caller's. Returns the status.
template <class T>
int64_t on_host(matrix_view<T> a, T* tau, T* work, int64_t lwork, int64_t& info) {
  work_buffer<T> own;
  if (lwork < a.cols) {
    own = work_buffer<T>(a.cols);
    // info is left as it was, 0, so this failure shows in the status alone.
    if (!own) return ORVO_AO_NO_MEMORY;
    work = own.data();
    lwork = a.cols;
  }
  info = orvo_lapack_geqrf(a.rows, a.cols, a.data, a.ld, tau, work, lwork);
  return info;
}

}  // namespace

template <class T>
int64_t orvo_lapack_ao_geqrf_hao(int64_t m, int64_t n, T* a, int64_t lda, T* tau, T* work, int64_t lwork, int64_t& info,
                                 const hybrid_tuning* fixed) {
  constexpr int64_t answered_query = -1;
  if (const int64_t position = refused_by_panel(m, n, lda)) {
    info = refuse<T>("GEQRF", position);
    return info;
  }
  info = 0;
  // With lwork = 0 the array may have no element to write to.
  const auto tell_size = [&](int64_t size) {
    if (lwork != 0) store_work_size(work, size);
  };
  // Comes before the query is looked at, so a query for an empty matrix returns 0, not
  // answered_query.
  if (m == 0 || n == 0) {
    tell_size(1);
    return 0;
  }
  const hybrid_question<T> question{routine_name<T>("GEQRF"), m, n, fixed};
  int64_t status = answered_query;
  if (lwork != work_query) {
    status = on_cards(question, {a, m, n, lda}, tau, work, lwork);
    if (status == hybrid_undivided) status = on_host<T>({a, m, n, lda}, tau, work, lwork, info);
  }
  // Written last, because the factorization uses the same array as workspace and would overwrite
  // it. Width 256, 4 threads and n = 1000 give (256 * 5 + 4) * 1000 + 1 = 1284001.
  tell_size((question.panel_width() * (question.threads + 1) + 4) * n + 1);
  return status;
}

#define EXPORT(p, T)                                                                                                   \
  template int64_t orvo_lapack_ao_geqrf_hao(int64_t, int64_t, T*, int64_t, T*, T*, int64_t, int64_t&,                  \
                                            const hybrid_tuning*);                                                     \
  int64_t orvo_lapack_ao_##p##geqrf_hao(const int64_t* m, const int64_t* n, T* a, const int64_t* lda, T* tau, T* work, \
                                        const int64_t* lwork, int64_t* info) {                                         \
    return orvo_lapack_ao_geqrf_hao(*m, *n, a, *lda, tau, work, *lwork, *info);                                        \
  }
ORVO_FOR_EACH_PRECISION(EXPORT)
