// The LU factorization by teams on a panel graph, with or without pivoting.
//
//   1. A few threads factor the first panel.
//   2. Teams take tasks. The panels behind it form groups:
//
//        0 | 1 2 | 3 4 | 5 6 | 7 8 | ...
//                  3 > 4                  Within its group a panel is applied as soon as it is factored, for the next
//                                         factorization waits for it.
//                  3 4 > 5 6 7 8 ...      Then the group is packed, once for all threads, and goes to all panels behind
//                                         it as one: one solve, and one deep product.
//
//   3. The calling thread factors the last panel; all threads apply it to the columns beyond, if there are any.
//   4. Every panel receives the interchanges of the groups after its own.
#include "core/lapack/schedule/panel_widths.hpp"
#include "core/lapack/team/lu_panel.hpp"
#include "core/lapack/team/packed_multipliers.hpp"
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
        multipliers_(a.rows, group_panels(a.cols, k, plan.nb, plan.threads).size * plan.nb),
        groups_(multipliers_ ? group_panels(a.cols, k, plan.nb, plan.threads) : source_groups{}),
        teams_(plan.threads, plan.team_size),
        graph_(orvo_lapack_dag1d_init(teams_.teams(), panels_.count(), sources_, answer(ispec::look_ahead),
                                      answer(ispec::widest_run), groups_)) {}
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
    const int64_t starters = plan_.first_panel_by_team ? first_panel_team(threads) : 1;
    if (thread < starters) factor_panel(0, {thread, starters, &first_panel_cell_}, thread);
    team_barrier(threads);

    const team_worker worker = teams_.join(thread, threads);
    for (panel_task task = worker.next_task(graph_); task.is_work(); task = worker.next_task(graph_)) {
      const range sources = panels_.columns_of(task.sources), targets = panels_.columns_of(task.targets);
      if (task.kind == task_kind::pack)
        pack(task.sources.first, worker.share(sources));
      else
        update(task.sources, worker.share(targets));
      if (task.kind != task_kind::factor) continue;
      worker.barrier();
      factor_panel(task.targets.first, worker, thread);
    }
  }

  void update(range panels, range targets) {
    const range sources = panels_.columns_of(panels), below = rows_below(sources);
    solve_rows_of_u(a_, ipiv_, sources, targets);
    if (panels.size() == 1)
      update_trailing(a_, below, sources, targets);
    else if (!targets.empty())
      multipliers_.subtract_product(groups_.slot_of(panels), a_.block(sources, targets), a_.block(below, targets));
  }

  /// The columns, which belong to one panel, first receive the interchanges of the panels after it in its group.
  void pack(int64_t panel, range columns) {
    const range group = groups_.of(panel), group_columns = panels_.columns_of(group);
    interchange_rows(a_, ipiv_, {panels_.offset(panel + 1), group_columns.last}, columns);
    multipliers_.pack(groups_.slot_of(group), columns.first - group_columns.first,
                      a_.block(rows_below(group_columns), columns));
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
      const int64_t received = panels_.offset(groups_.of(panel).last);
      interchange_rows(a_, ipiv_, {received, k_}, panels_.columns_of(panel));
    });
  }

  const lu_plan plan_;
  const matrix_view<T> a_;
  const int64_t k_;
  int64_t* const ipiv_;
  const orvo_lapack_nb_dist panels_;
  const int64_t sources_;  // the panels before the last one

  packed_multipliers<T> multipliers_;
  const source_groups groups_;  // none without memory for their multipliers
  orvo_lapack_thread_team_ctxt teams_;
  panel_graph graph_;
  orvo_lapack_panel_team_block<T> block_;
  barrier_cell first_panel_cell_;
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
