// A panel of the reduction to bidiagonal form. The calling thread makes the reflectors, and two regions a step make the
// columns of Y and X. In both the threads divide the columns of A: for Y each gets its own elements of the result, for
// X a partial vector, and these are added in the order of the threads.
#include "core/lapack/reduction/bidiagonal.hpp"
#include "lapack/frame.hpp"

using namespace orvo;

namespace {

/// Runs the two small products of a step on the first two threads.
template <class Section>
void run_sections(int64_t thread, int64_t team, Section&& section) {
  const range own = split_remainder_first(2, team, thread);
  for (int64_t s = own.first; s < own.last; ++s) section(s);
}

/// Where part k of `parts` leaves its partial vector for X: the last one in X itself
template <class T>
T* partial_vector(const bidiagonal_panel<T>& panel, int64_t i, T* partials, int64_t k, int64_t parts) {
  return k == parts - 1 ? panel.x.at(0, i) : partials + k * panel.a.rows;
}

/// Adds `count` of the others to some rows of it.
template <class T>
void add_to_x(const bidiagonal_panel<T>& panel, int64_t i, range rows, const T* partials, int64_t count) {
  add_partial_vectors(rows.size(), count, partials + rows.first, panel.a.rows, panel.x.at(rows.first, i));
}

// In both schemes form_y also brings the working row up to date if the row's reflector comes next, and form_x stores
// the row and brings the column up to date if that comes next.

/// The working row is a copy, and the threads also finish what they have multiplied. Each walks its columns backwards
/// for Y and forwards for X, so that a product begins with what the last one has left in the cache.
template <class T>
struct copy_scheme {
  int64_t threads, nbc;
  T* partials;

  void begin_step(bidiagonal_panel<T>&, int64_t) const {}

  void form_y(const bidiagonal_panel<T>& panel, int64_t i) {
    lapack_region(threads, [&](int64_t thread, int64_t team) {
      if (thread == 0) threads = team;
      const range own = split_remainder_first(panel.a.cols - i - 1, team, thread).moved_by(i + 1);
      for (int64_t block = ceil_div(own.size(), nbc) - 1; block >= 0; --block) {
        const range columns = overlap(own, range{0, nbc}.moved_by(own.first + block * nbc));
        panel.multiply_for_y(i, columns);
        if (panel.upper()) panel.load_row(i, columns);
      }
      run_sections(thread, team, [&](int64_t s) { panel.section_for_y(i, s); });
      team_barrier(team);
      panel.finish_y(i, own);
      if (panel.upper()) panel.update_row(i, own);
    });
  }

  void form_x(const bidiagonal_panel<T>& panel, int64_t i) {
    const range columns = panel.u_columns(i);
    const int64_t m = panel.a.rows;
    lapack_region(threads, [&](int64_t thread, int64_t team) {
      if (thread == 0) threads = team;
      const range own = split_remainder_first(columns.size(), team, thread).moved_by(columns.first);
      T* target = partial_vector(panel, i, partials, thread, team);
      std::fill(target + i + 1, target + m, T(0));
      in_blocks(own, nbc, [&](range block) {
        panel.multiply_for_x(i, block, T(1), target);
        panel.store_row(i, block);
      });
      run_sections(thread, team, [&](int64_t s) { panel.section_for_x(i, s); });
      team_barrier(team);
      const range rows = split_remainder_first(m - i - 1, team, thread).moved_by(i + 1);
      add_to_x(panel, i, rows, partials, std::min(columns.size(), team - 1));
      panel.finish_x(i, rows);
      if (!panel.upper()) panel.update_column(i, rows);
    });
  }
};

/// The working row is row i itself. The regions only multiply, in as many parts as there are threads in the budget, and
/// have no barrier; the calling thread does the rest.
template <class T>
struct in_place_scheme {
  int64_t parts;
  T* partials;

  void begin_step(bidiagonal_panel<T>& panel, int64_t i) const {
    panel.row = panel.a.at(i, 0);
    panel.row_inc = panel.a.ld;
  }

  template <class Part, class Section>
  void multiply(range columns, Part&& part, Section&& section) const {
    lapack_region(parts, [&](int64_t thread, int64_t team) {
      const range own = split_remainder_first(parts, team, thread);
      for (int64_t k = own.first; k < own.last; ++k)
        part(k, split_tail(columns.size(), parts, k).moved_by(columns.first));
      run_sections(thread, team, section);
    });
  }

  void form_y(const bidiagonal_panel<T>& panel, int64_t i) const {
    const range columns{i + 1, panel.a.cols};
    multiply(
        columns, [&](int64_t, range part) { panel.multiply_for_y(i, part); },
        [&](int64_t s) { panel.section_for_y(i, s); });
    panel.finish_y(i, columns);
    if (!panel.upper()) return;
    panel.load_row(i, columns);
    panel.update_row(i, columns);
  }

  void form_x(const bidiagonal_panel<T>& panel, int64_t i) const {
    const range columns = panel.u_columns(i);
    const range rows{i + 1, panel.a.rows};
    multiply(
        columns,
        [&](int64_t k, range part) {
          panel.multiply_for_x(i, part, T(0), partial_vector(panel, i, partials, k, parts));
        },
        [&](int64_t s) { panel.section_for_x(i, s); });
    if (columns.size() >= parts) add_to_x(panel, i, rows, partials, parts - 1);  // else the last part is all
    panel.finish_x(i, rows);
    panel.store_row(i, columns);
    if (!panel.upper()) panel.update_column(i, rows);
  }
};

template <class T, class Scheme>
void reduce_panel(bidiagonal_panel<T> panel, Scheme scheme) {
  for (int64_t i = 0; i < panel.x.cols; ++i) {
    scheme.begin_step(panel, i);
    if (panel.upper()) {
      panel.prepare_column_update(i);
      panel.update_column(i, panel.v_rows(i));
      panel.reflect_column(i);
      if (i + 1 == panel.a.cols) return;
      panel.prepare_row_update(i);
      scheme.form_y(panel, i);
      panel.reflect_row(i);
      scheme.form_x(panel, i);
    } else {
      panel.prepare_row_update(i);
      panel.load_row(i, panel.u_columns(i));
      panel.update_row(i, panel.u_columns(i));
      panel.reflect_row(i);
      if (i + 1 == panel.a.rows) return panel.store_row(i, panel.u_columns(i));
      panel.prepare_column_update(i);
      scheme.form_x(panel, i);
      panel.reflect_column(i);
      scheme.form_y(panel, i);
    }
  }
}

template <class T>
void orvo_lapack_labrd(int64_t m, int64_t n, int64_t nb, T* a, int64_t lda, real_of<T>* d, real_of<T>* e, T* tauq,
                       T* taup, T* x, int64_t ldx, T* y, int64_t ldy) {
  if (m < 1 || n < 1 || nb < 1) return;
  constexpr double regions_a_step = 4;  // two with a barrier each
  const double multiply_adds = 2.0 * m * n * nb;
  const int64_t threads = lapack_budget<T>(bidiagonal_panel_speed, multiply_adds, regions_a_step * nb);
  work_buffer<T> work;
  if (threads > 1 && n >= tuned<T>(ispec::crossover, "LABRD", m, n, threads))
    work = work_buffer<T>((threads - 1) * m + n + bidiagonal_panel<T>::scratch_vectors * nb);
  if (!work) return orvo_lapack_xlabrd(m, n, nb, a, lda, d, e, tauq, taup, x, ldx, y, ldy);

  T* partials = work.data();
  T* row = partials + (threads - 1) * m;
  const bidiagonal_panel<T> panel{{a, m, n, lda}, {x, m, nb, ldx}, {y, n, nb, ldy}, d, e, tauq, taup, row, 1, row + n};
  if constexpr (is_complex<T>)
    if (tuned<T>(ispec::shares_work, "LABRD", m, n) == 0)
      return reduce_panel(panel, in_place_scheme<T>{threads, partials});
  const int64_t nbc = std::clamp<int64_t>(tuned<T>(ispec::block_size, "LABRD", m, n, threads), 1, n);
  reduce_panel(panel, copy_scheme<T>{threads, nbc, partials});
}

}  // namespace

#define EXPORT(p, T)                                                                                           \
  void orvo_lapack_##p##labrd(const int64_t* m, const int64_t* n, const int64_t* nb, T* a, const int64_t* lda, \
                              real_of<T>* d, real_of<T>* e, T* tauq, T* taup, T* x, const int64_t* ldx, T* y,  \
                              const int64_t* ldy) {                                                            \
    orvo_lapack_labrd(*m, *n, *nb, a, *lda, d, e, tauq, taup, x, *ldx, y, *ldy);                               \
  }
ORVO_FOR_EACH_PRECISION(EXPORT)
