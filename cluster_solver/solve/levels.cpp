// A node of one rank is a sweep of the single machine. A node of several is a pipeline; x[j] are the rows of piece j,
// and time runs to the right:
//
//              up                                          down
//   member 0   sum0  solve  send>1  send>2                 .      x2  sub    x1  solve  x0>
//   member 1   sum0  sum1   recv<0  solve   send>2         .      x2  solve  x1>        x0
//   member 2   sum0  sum1           recv<0  recv<1  solve  solve  x2>        x1         x0
//
// Piece j gets what the members from j on hold of it through the chain of sums, and what the earlier ones hold, with
// their new updates, through the pipeline. Each message is one column of one piece, straight from x.
#include "cluster_solver/solve/levels.hpp"

#include "core/direct_solver/solve/panel_steps.hpp"

namespace orvo::cluster {
namespace {

template <class T, class I>
class shared_level {
 public:
  shared_level(const solve_context<T, I>& context, const solve_node<I>& node, const level_worker<T>& worker)
      : context_(context),
        node_(node),
        worker_(worker),
        factor_(context.factor_at(node.level())),
        piece_(node.piece(node.me())) {
    if (worker.thread == 0) comm_ = communicator(context.level_comms[node.level()]);
  }

  void orvo_pds_fwd_omp() const {
    const int64_t me = node_.me();
    messages([&] {
      // On a shared leaf only its owner holds anything of a piece.
      if (node_.form() == level_form::exchange) orvo_pds_reduce_rhs_czovuvod();
      for (int source = 0; source < me; ++source) add_from(source);
    });
    int64_t done = piece_.first;
    for (int64_t target = me + 1; target < node_.members(); ++target) {
      const range theirs = node_.piece(target);
      forward_pass({done, theirs.last}, target == me + 1);
      done = theirs.last;
      messages([&] { send_to(static_cast<int>(target)); });
    }
    // The rows above the node stay here until their level.
    forward_pass({done, factor_.panels().last}, me == node_.members() - 1);
  }

  void orvo_pds_bwd_omp() const {
    const int64_t me = node_.me(), last = node_.members() - 1;
    backward_pass({node_.supernodes().last, factor_.panels().last}, me == last);
    for (int64_t root = last; root >= 0; --root) {
      messages([&] {
        for_each_column(root, [&](T* rows, int64_t count) { comm_.bcast(rows, count, static_cast<int>(root)); });
      });
      if (root > me) backward_pass(node_.piece(root), root == me + 1);
    }
  }

 private:
  // ---- Arithmetic, by every thread on its columns

  /// The rows of a panel that lie in some supernodes; with `and_before` also all rows before those
  pds::row_run<I> rows_in(const pds::panel_view<const T, I>& panel, range supernodes, bool and_before) const {
    const pds::row_run<I> below = factor_.rows_below(panel);
    const pds::row_run<I> run = below.before(below.entries_less_than(factor_.list_entry_of(supernodes.last)));
    return and_before ? run : run.after(run.entries_less_than(factor_.list_entry_of(supernodes.first)));
  }

  /// x(targets) -= L(targets, piece) x(piece). The first pass is `solving`: it also takes the piece's own rows.
  void forward_pass(range targets, bool solving) const {
    for (int64_t s = piece_.first; s < piece_.last; ++s) {
      const auto panel = factor_.layout(s);
      if (solving) pds::forward_triangle(factor_.form, panel, worker_.mine);
      pds::forward_update(factor_.form, panel, rows_in(panel, targets, solving), worker_.mine, worker_.mine.x,
                          worker_.work);
    }
  }

  /// x(piece) -= U(piece, sources) x(sources). The last pass is `solving`.
  void backward_pass(range sources, bool solving) const {
    for (int64_t s = piece_.last - 1; s >= piece_.first; --s) {
      const auto panel = factor_.layout(s);
      pds::backward_update(factor_.form, panel, rows_in(panel, sources, solving), worker_.mine, worker_.work);
      if (solving) pds::backward_triangle(factor_.form, panel, worker_.mine);
    }
  }

  // ---- Messages, by thread 0 for all columns

  template <class Calls>
  void messages(Calls&& calls) const {
    team_barrier(worker_.team);
    if (worker_.thread == 0) calls();
    team_barrier(worker_.team);
  }

  /// Calls move(first row, count) for every column of a member's piece.
  template <class Move>
  void for_each_column(int64_t member, Move&& move) const {
    const range rows = context_.rows_of(node_.piece(member));
    for (int64_t j = 0; j < worker_.all.nrhs; ++j) move(worker_.all.column(j) + rows.first, rows.size());
  }

  /// The chain: x[j] of the members j, j + 1, ... is summed onto j, which then drops out.
  void orvo_pds_reduce_rhs_czovuvod() const {
    const int64_t me = node_.me(), last_stage = node_.members() - 2;
    communicator stage = comm_;
    owned_communicator rest;
    for (int64_t j = 0; j <= std::min(me, last_stage); ++j) {
      for_each_column(j, [&](T* rows, int64_t count) { stage.reduce(rows, rows, count); });
      if (j == last_stage) return;
      rest = stage.split(me == j ? 0 : 1);
      stage = rest;
    }
  }

  void add_from(int source) const {
    T* const received = worker_.work;
    for_each_column(node_.me(), [&](T* rows, int64_t count) {
      comm_.recv(received, count, source, tag::right_hand_side);
      for (int64_t i = 0; i < count; ++i) rows[i] += received[i];
    });
  }

  void send_to(int target) const {
    for_each_column(target,
                    [&](const T* rows, int64_t count) { comm_.send(rows, count, target, tag::right_hand_side); });
  }

  const solve_context<T, I>& context_;
  const solve_node<I>& node_;
  const level_worker<T>& worker_;
  pds::solve_factor<T, I> factor_;
  range piece_;
  communicator comm_;  // of the node, on thread 0
};

}  // namespace

template <class T, class I>
void forward_level(const solve_context<T, I>& context, int64_t level, const level_worker<T>& worker) {
  const solve_node<I> node = context.node(level);
  if (node.form() == level_form::local)
    pds::orvo_pds_ll_fwd(context.factor_at(level), node.supernodes(), worker.mine, worker.work);
  else if (node.form() != level_form::skipped)
    shared_level<T, I>(context, node, worker).orvo_pds_fwd_omp();
}

template <class T, class I>
void backward_level(const solve_context<T, I>& context, int64_t level, const level_worker<T>& worker) {
  const solve_node<I> node = context.node(level);
  if (node.form() == level_form::local)
    pds::orvo_pds_ll_bwd(context.factor_at(level), node.supernodes(), worker.mine, worker.work);
  else if (node.form() != level_form::skipped)
    shared_level<T, I>(context, node, worker).orvo_pds_bwd_omp();
}

#define INSTANTIATE(T, I)                                                                   \
  template void forward_level(const solve_context<T, I>&, int64_t, const level_worker<T>&); \
  template void backward_level(const solve_context<T, I>&, int64_t, const level_worker<T>&);
ORVO_PDS_FOR_EACH_TYPE(INSTANTIATE)

}  // namespace orvo::cluster
