// The QR factorization by teams on a panel graph. The calling thread factors the first panel. Then teams take tasks:
// they apply the reflectors of a factored panel to later ones, and factor each panel as soon as it is up to date, while
// the other teams go on with the updates. The members of a team divide the rows.
#include "core/lapack/qr/qr.hpp"
#include "core/lapack/schedule/panel_widths.hpp"
#include "lapack/frame.hpp"
#include "lapack/qr/factor.hpp"

namespace orvo {
namespace {

template <class T>
class team_qr {
 public:
  team_qr(const qr_plan& plan, matrix_view<T> a, T* tau, T* work)
      : plan_(plan),
        a_(a),
        tau_(tau),
        panel_work_(work),
        update_work_(work + plan.panel_work()),
        triangles_(update_work_ + plan.threads * plan.update_work_of_thread()),
        panels_{a.cols, plan.first_width, plan.width},
        last_(panels_.panel_of(std::min(a.rows, a.cols) - 1)),
        teams_(plan.threads, plan.team_size),
        graph_(orvo_lapack_cdag1d_team_init(panels_.count(), last_, teams_.teams(), plan.widest_run)) {}
  explicit operator bool() const { return teams_ && graph_; }

  qr_outcome run() {
    factor(0, {});
    lapack_region(plan_.threads, [this](int64_t thread, int64_t threads) { work(thread, threads); });
    return graph_.stopped() ? qr_outcome::stopped : qr_outcome::done;
  }

 private:
  /// From its diagonal down
  matrix_view<T> block_of(int64_t panel) const {
    return a_.block({panels_.offset(panel), a_.rows}, panels_.columns_of(panel));
  }
  /// The last panel of a wide matrix has fewer reflectors than columns.
  matrix_view<T> reflectors_of(int64_t panel) const {
    const matrix_view<T> block = block_of(panel);
    return block.columns({0, std::min(block.rows, block.cols)});
  }
  T* triangle_of(int64_t panel) const { return triangles_ + panels_.offset(panel) * plan_.ldt(); }

  void work(int64_t thread, int64_t threads) {
    const team_worker worker = teams_.join(thread, threads);
    T* const scratch = update_work_ + (thread - worker.rank) * plan_.update_work_of_thread();

    for (panel_task task = worker.next_task(graph_); task.is_work(); task = worker.next_task(graph_)) {
      const matrix_view<T> targets =
          a_.block({panels_.offset(task.sources.first), a_.rows}, panels_.columns_of(task.targets));
      orvo_lapack_larfb_team<T>(worker, reflectors_of(task.sources.first), triangle_of(task.sources.first), plan_.ldt(),
                                targets, scratch);
      if (task.kind != task_kind::factor) continue;

      const int64_t panel = task.targets.first;
      factor(panel, worker);
      if (worker.leads() && asked_to_stop<T>("GEQRF", thread, panels_.offset(panel) + 1)) graph_.stop();
    }
  }

  /// The graph hands out one panel at a time, so that all share one work area.
  void factor(int64_t panel, const team_member& member) {
    orvo_lapack_laqrf_team(member, panel_cell_, block_of(panel), tau_ + panels_.offset(panel), triangle_of(panel),
                           plan_.ldt(), panel_work_);
  }

  const qr_plan plan_;
  const matrix_view<T> a_;
  T *const tau_, *const panel_work_, *const update_work_, *const triangles_;
  const orvo_lapack_nb_dist panels_;
  const int64_t last_;  // panel with reflectors

  orvo_lapack_thread_team_ctxt teams_;
  panel_graph graph_;
  barrier_cell panel_cell_;
};

}  // namespace

template <class T>
qr_outcome factor_qr_in_teams(const qr_plan& plan, matrix_view<T> a, T* tau, T* work) {
  team_qr<T> qr(plan, a, tau, work);
  return qr ? qr.run() : qr_outcome::no_memory;
}

#define INSTANTIATE(p, T) template qr_outcome factor_qr_in_teams(const qr_plan&, matrix_view<T>, T*, T*);
ORVO_FOR_EACH_PRECISION(INSTANTIATE)

}  // namespace orvo
