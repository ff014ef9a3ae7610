// The LU factorization that needs no memory: right-looking, one region a panel. All threads apply the last panel to
// their share of the remaining columns; thread 0, whose share is shorter and begins with the next panel, then factors
// that. A panel too wide for its share is factored after the region, by the same scheme with narrower panels.
#include "lapack/frame.hpp"
#include "lapack/lu/lookahead_plan.hpp"
#include "lapack/lu/lu.hpp"

using namespace orvo;

namespace {

/// Double precision takes its sizes from the tuning query and its team from the budget; the others from a ladder and
/// from the OpenMP runtime.
template <class T>
constexpr bool is_tuned = std::is_same_v<T, double>;

template <class T>
int64_t answer(int64_t question, int64_t m, int64_t n) {
  return orvo_lapack_ilaenv(question, routine_name<T>("GETRF"), "P", m, n, -1, -1);
}

/// 0: the matrix is one panel for one thread.
template <class T>
int64_t panel_width(int64_t m, int64_t n) {
  if (!is_tuned<T>) return ladder_width(n);
  if (answer<T>(ispec::crossover, m, n) >= n) return 0;
  const int64_t nb = answer<T>(ispec::block_size, m, n);
  return nb > 1 && nb < std::min(m, n) ? nb : 0;
}

template <class T>
class lookahead_lu {
 public:
  lookahead_lu(matrix_view<T> a, int64_t* ipiv, int64_t offset, int64_t nb, int64_t threads)
      : a_(a), ipiv_(ipiv), offset_(offset), nb_(nb), k_(std::min(a.rows, a.cols)), threads_(threads) {}

  lu_result run() {
    range panel = {0, std::min(nb_, k_)};
    factor_with_all_threads(panel);
    while (panel.last < k_ && !result_.stopped) {
      const range source = panel;
      panel = {source.last, std::min(source.last + nb_, k_)};
      if (!update_and_look_ahead(source, panel)) factor_with_all_threads(panel);
    }
    if (result_.stopped) return result_;

    // The columns beyond the square still lack the last panel, and every panel the interchanges after it.
    lapack_region(threads_, [&](int64_t thread, int64_t team) {
      const range beyond = split_tail(a_.cols - k_, team, thread).moved_by(k_), own = split_tail(nb_, team, thread);
      solve_rows_of_u(a_, ipiv_, panel, beyond);
      for (int64_t j = 0; j + nb_ < k_; j += nb_) interchange_rows(a_, ipiv_, {j + nb_, k_}, own.moved_by(j));
    });
    return result_;
  }

 private:
  matrix_view<T> block_of(range panel) const { return a_.block({panel.first, a_.rows}, panel); }

  void take_result(range panel, const lu_result& result) {
    result_.append(result, panel.first);
    if (!result.stopped) make_pivots_global(ipiv_, panel);
  }

  void factor_with_all_threads(range panel) {
    take_result(panel, orvo_lapack_getrf_ib(block_of(panel), ipiv_ + panel.first, threads_, offset_ + panel.first));
  }

  /// Returns whether `panel` has been factored.
  bool update_and_look_ahead(range source, range panel) {
    const range columns = {panel.first, a_.cols}, rows = {panel.first, a_.rows};
    const int64_t relief =
        is_tuned<T> ? nb_ * std::max<int64_t>(answer<T>(ispec::panel_weight, rows.size(), columns.size()), 0) / 32
                    : nb_ / 4;
    constexpr auto share = is_tuned<T> ? share_columns_in_fours : share_columns;

    bool factored = false;
    lapack_region(threads_, [&](int64_t thread, int64_t team) {
      const lookahead_shares shares = share(columns.size(), panel.size(), relief, team);
      const range own = shares.of(thread, team, columns);
      solve_rows_of_u(a_, ipiv_, source, own);
      update_trailing(a_, rows, source, own);
      if (thread != 0 || !shares.factors_panel) return;
      take_result(panel, orvo_lapack_getrf_local(block_of(panel), ipiv_ + panel.first, 0, offset_ + panel.first));
      factored = true;
    });
    return factored;
  }

  const matrix_view<T> a_;
  int64_t* const ipiv_;
  const int64_t offset_, nb_, k_, threads_;
  lu_result result_;
};

}  // namespace

template <class T>
lu_result orvo_lapack_getrf_ib(matrix_view<T> a, int64_t* ipiv, int64_t threads, int64_t offset) {
  const int64_t nb = threads == 1 ? 0 : panel_width<T>(a.rows, a.cols);
  if (nb == 0) return orvo_lapack_getrf_local(a, ipiv, 0, offset);
  return lookahead_lu<T>(a, ipiv, offset, nb, is_tuned<T> ? threads : omp_get_max_threads()).run();
}

#define INSTANTIATE(p, T) template lu_result orvo_lapack_getrf_ib(matrix_view<T>, int64_t*, int64_t, int64_t);
ORVO_FOR_EACH_PRECISION(INSTANTIATE)
