// The LU factorization by teams on a panel graph, with or without pivoting.
//
//   1. A few threads factor the first panel.
//   2. Teams take tasks: they apply a factored panel to later ones, and factor each panel as soon as it is up to date,
//      while the other teams go on with the updates.
//   3. The calling thread factors the last panel; all threads apply it to the columns beyond, if there are any.
//   4. Every panel receives the interchanges of the panels after it.
#include "core/lapack/schedule/panel_widths.hpp"
#include "core/lapack/team/lu_panel.hpp"
#include "core/lapack/team/product.hpp"
#include "lapack/frame.hpp"
#include "lapack/lu/lu.hpp"

namespace orvo {
namespace {

template <class T>
class team_lu {
 public:
  team_lu(const lu_plan& plan, matrix_view<T> a, int64_t k, int64_t* ipiv)
      : plan_(plan),
        a_(a),
        k_(k),
        ipiv_(ipiv),
        panels_{a.cols, plan.nb, plan.nb},
        sources_(panels_.panel_of(k - 1)),
        teams_(plan.threads, plan.team_size),
        graph_(orvo_lapack_dag1d_init(teams_.teams(), panels_.count(), sources_, answer(ispec::look_ahead),
                                      answer(ispec::widest_run))),
        product_(sources_) {}
  explicit operator bool() const { return teams_ && graph_; }

  lu_result run() {
    lapack_region(plan_.threads, [this](int64_t thread, int64_t threads) { work(thread, threads); });
    if (!result_.stopped) factor_last_panel();
    if (!result_.stopped && ipiv_) interchange_earlier_panels();
    return result_;
  }

 private:
  int64_t answer(int64_t question) const { return tuned<T>(question, "GETRF", a_.rows, a_.cols, plan_.threads); }
  range rows_below(range columns) const { return {columns.last, a_.rows}; }

  void work(int64_t thread, int64_t threads) {
    if (plan_.light && thread == threads - 1) product_.prepare();
    const int64_t starters = plan_.first_panel_by_team ? first_panel_team(threads) : 1;
    if (thread < starters) factor_panel(0, {thread, starters, &first_panel_cell_}, thread);
    team_barrier(threads);
    if (plan_.light) {
      take_in(0, {thread, threads, &region_cell_});
      team_barrier(threads);  // from here on the product stays on or off
    }

    const team_worker worker = teams_.join(thread, threads);
    for (panel_task task = worker.next_task(graph_); task.is_work(); task = worker.next_task(graph_)) {
      if (worker.leads() && product_.is_on()) product_.retire(graph_.finished_sources());
      update(task.source, panels_.columns_of(task.targets), worker);
      if (task.kind != task_kind::factor) continue;
      worker.barrier();
      factor_panel(task.targets.first, worker, thread);
      take_in(task.targets.first, worker);
    }
  }

  void update(int64_t panel, range targets, const team_member& member) {
    const range source = panels_.columns_of(panel), below = rows_below(source), own = member.share(targets);
    solve_rows_of_u(a_, ipiv_, source, own);
    if (!product_.is_on()) return update_trailing(a_, below, source, own);
    member.barrier();
    product_.multiply(panel, member, a_.block(below, source), a_.block(source, targets), a_.block(below, targets));
  }

  /// Ends with a barrier. The graph hands out the panels one at a time and in order.
  void factor_panel(int64_t panel, const team_member& member, int64_t thread) {
    const range columns = panels_.columns_of(panel);
    const matrix_view<T> block = a_.block({columns.first, a_.rows}, columns);
    const lu_result result =
        ipiv_ ? orvo_lapack_getrf_local_team(block_, member, block, ipiv_ + columns.first, thread, columns.first)
              : factor_without_pivots(block, member);
    if (!member.leads()) return;
    if (ipiv_) make_pivots_global(ipiv_, columns);
    result_.append(result, columns.first);
    if (result.stopped) graph_.stop();
  }

  /// The leader factors the diagonal block, and has the result; then L21 = A21 U11^-1 by rows.
  static lu_result factor_without_pivots(matrix_view<T> panel, const team_member& member) {
    const int64_t width = panel.cols, rows = member.size == 1 ? panel.rows : width;
    lu_result result;
    if (member.leads()) result.zero_pivot = orvo_lapack_xgetrfnpi(rows, width, width, panel.data, panel.ld);
    member.barrier();
    const range own = member.share({rows, panel.rows});
    if (!own.empty())
      orvo_blas_xtrsm('R', 'U', 'N', 'N', own.size(), width, T(1), panel.data, panel.ld, panel.at(own.first, 0),
                      panel.ld);
    member.barrier();
    return result;
  }

  void take_in(int64_t panel, const team_member& member) {
    const range columns = panels_.columns_of(panel);
    product_.take_in(panel, member, a_.block(rows_below(columns), columns));
  }

  void factor_last_panel() {
    const range columns = {panels_.offset(sources_), k_};
    const matrix_view<T> block = a_.block({columns.first, a_.rows}, columns);
    if (ipiv_) {
      result_.append(orvo_lapack_getrf_local(block, ipiv_ + columns.first, 0, columns.first), columns.first);
      make_pivots_global(ipiv_, columns);
    } else {
      result_.append(factor_without_pivots(block, {}), columns.first);
    }
    if (result_.stopped || k_ == a_.cols) return;
    lapack_region(plan_.threads, [&](int64_t thread, int64_t threads) {
      const range own = team_member{thread, threads}.share({k_, a_.cols});
      solve_rows_of_u(a_, ipiv_, columns, own);
      update_trailing(a_, rows_below(columns), columns, own);
    });
  }

  /// The leftmost panel has the most to receive, and goes first.
  void interchange_earlier_panels() {
    lapack_dynamic_loop(plan_.threads, sources_, [this](int64_t panel) {
      const range columns = panels_.columns_of(panel);
      interchange_rows(a_, ipiv_, {columns.last, k_}, columns);
    });
  }

  const lu_plan plan_;
  const matrix_view<T> a_;
  const int64_t k_;
  int64_t* const ipiv_;
  const orvo_lapack_nb_dist panels_;
  const int64_t sources_;  // the panels before the last one

  orvo_lapack_thread_team_ctxt teams_;
  panel_graph graph_;
  team_product<T> product_;
  orvo_lapack_panel_team_block<T> block_;
  barrier_cell first_panel_cell_, region_cell_;
  lu_result result_;
};

}  // namespace

template <class T>
std::optional<lu_result> factor_in_teams(const lu_plan& plan, matrix_view<T> a, int64_t k, int64_t* ipiv) {
  team_lu<T> lu(plan, a, k, ipiv);
  if (!lu) return {};
  return lu.run();
}

#define INSTANTIATE(p, T) \
  template std::optional<lu_result> factor_in_teams(const lu_plan&, matrix_view<T>, int64_t, int64_t*);
ORVO_FOR_EACH_PRECISION(INSTANTIATE)

}  // namespace orvo
