// The factorization by one queue. The panels are handed out in an order that has every one behind its sources, so a
// thread only ever waits for a panel that another one is working on.
//
// With a Schur block the first pass gives its panels the updates from outside the block and copies them out; a second
// pass, if they are to be factored too, gives them those from inside.
#include "direct_solver/factor/schemes.hpp"

namespace orvo::pds {
namespace {

enum class pass { first, second };

template <class T, class I>
class queue_scheme {
 public:
  queue_scheme(const factor_call<T, I>& call, const queue_options<T, I>& options)
      : call_(call),
        options_(options),
        layout_{call.job.structure, call.values},
        end_(call.job.structure.num_supernodes + 1),
        first_schur_(has_schur() ? call.job.structure.col_super[options.schur.first_col - 1] : end_),
        progress_(call.total_work, call.print_percent) {}

  factor_result run() {
    std::fill_n(call_.job.super_done, end_ - 1, I{0});
    if (has_schur()) std::fill_n(options_.schur.values, options_.schur.size * options_.schur.size, T(0));
    progress_.open();
    run_team(options_.threads, [&](int64_t thread, int64_t team) {
      worker me{panel_step<T, I>(call_.job, call_.work[thread]), team, thread == 0};
      take_panels(me, pass::first, 1, first_queue_);
      if (options_.schur_mode == schur_use::complement_and_factor) {
        team_barrier(team);
        take_panels(me, pass::second, first_schur_, second_queue_);
      }
      merge_counts(me.step.counts(), counts_);
    });
    progress_.close();
    return {status_.get(), counts_};
  }

 private:
  struct worker {
    panel_step<T, I> step;
    int64_t team;
    bool reports;
    bool asked_to_stop = false;  // takes effect after its next panel
    int64_t pending_work = 0;
  };

  bool has_schur() const { return options_.schur_mode != schur_use::none && options_.schur.size > 0; }

  void take_panels(worker& me, pass which, int64_t first, panel_counter& counter) {
    queue_reader queue(counter, {first, end_}, me.team);
    while (const int64_t position = queue.next()) {
      const int64_t s = options_.threads > 1 ? std::abs(options_.super_order[position - 1]) : position;
      const panel_view<T, I> panel = layout_(s);
      queue.met(panel.height);
      if (status_.failed() || !work_on(me, which, s, panel)) me.step.finish(s);
    }
  }

  /// False if the team has failed before the panel had all its updates
  bool work_on(worker& me, pass which, int64_t s, const panel_view<T, I>& panel) {
    if (which == pass::first) {
      if (options_.diag_out) orvo_pds_collect_diag(layout_.structure, call_.job.entries, panel, options_.diag_out);
      me.step.load(panel);
    }
    const auto rule_for = [&](int64_t source) {
      if ((source < first_schur_) != (which == pass::first)) return source_rule::skip;
      return options_.threads > 1 ? source_rule::await : source_rule::take;
    };
    if (!me.step.update(s, panel, layout_, rule_for, status_)) return false;

    if (which == pass::first && s >= first_schur_) {
      orvo_pds_schur_copy(call_.job.form, panel, options_.schur);
    } else {
      me.step.factor(panel, status_);
      if (me.asked_to_stop) status_.fail(status_failed);
      me.step.finish(s);
      if (options_.factor_diag_out) collect_pivots(call_.job.form, panel, options_.factor_diag_out);
    }

    if (which == pass::first) {
      progress_.add(panel, me.pending_work);
      if (me.reports && progress_.tell(me.pending_work)) me.asked_to_stop = true;
    }
    return true;
  }

  const factor_call<T, I>& call_;
  const queue_options<T, I>& options_;
  const panel_layout<T, I> layout_;
  const int64_t end_;          // behind the last panel
  const int64_t first_schur_;  // end_ without a Schur block
  panel_counter first_queue_, second_queue_;
  factor_status status_;
  progress_report progress_;
  pivot_counts counts_;
};

}  // namespace

template <class T, class I>
factor_result factor_by_queue(const factor_call<T, I>& call, const queue_options<T, I>& options) {
  const factor_structure<I>& f = call.job.structure;
  const bool scalars_only = options.schur_mode != schur_use::none || options.diag_out;
  if (scalars_only && first_scalar_of(f, f.n + 1) != f.n) return {status_failed, {}};
  return queue_scheme<T, I>(call, options).run();
}

#define INSTANTIATE(T, I) template factor_result factor_by_queue(const factor_call<T, I>&, const queue_options<T, I>&);
ORVO_PDS_FOR_EACH_TYPE(INSTANTIATE)

}  // namespace orvo::pds
