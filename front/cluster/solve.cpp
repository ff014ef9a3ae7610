// The substitution on both roads: the way into the order of the factor and back, and the call of the layer's driver.
#include "cluster_solver/solve/arguments.hpp"
#include "front/cluster/led_solve.hpp"
#include "front/cluster/store_road.hpp"
#include "front/cluster/structure_road.hpp"
#include "front/solver/options.hpp"
#include "front/solver/solve_request.hpp"
#include "services/team.hpp"

namespace orvo::cluster {
namespace {

// Feeds the store road's solve to led_solve. Only rank 0 gets a request_ in prepare(), so gather()
// and scatter() may be called there alone and only after it. solve() is for every rank and differs
// between them just in where the call's tables come from.
template <class T, class I>
class store_substitution {
 public:
  store_substitution(const job& agreed, store_road<T, I>& road, const orvo_solve_options& options)
      : job_(agreed), road_(road), options_(options) {}

  // The marks get one word for each supernode on every rank. The count comes from sizes, which the
  // first factorization fills, so a solve has to follow one.
  void prepare() {
    together(job_.comm, [&] {
      road_.solves.marks.resize(road_.sizes.num_supernodes);
      if (job_.is_root()) request_.emplace(road_.plan, road_.scales, job_.mtype, job_.options, options_);
    });
  }
  void gather(int64_t nrhs, const T* b, T* columns) const { request_->gather(nrhs, b, columns); }
  void scatter(int64_t nrhs, T* columns, T* x) const { request_->scatter(nrhs, columns, x); }

  void solve(int64_t nrhs, T* columns) const {
    // Threads speed one column up only where each has a leaf of its own.
    const bool threads_help = nrhs > 1 || (job_.comm.size() == 2 && road_.leaves == 8);
    // One column on four ranks gets a budget of 1; one column on two ranks with eight leaves, or
    // two columns anywhere, gets the job's threads. The budget lives until the function returns
    // and so covers the driver's call.
    const solver::scoped_budget budget(threads_help ? job_.options.threads : 1);
    // Rank 0 reads the plan and its own buffers, the others what the factorization left in their
    // store. The fields set below are filled alike on both.
    solve_call<T, I> call = job_.is_root() ? of_root() : of_store();
    call.form = pds::form_of_matrix_type(job_.mtype, job_.has_u(), job_.options.single_pivots);
    call.leaves = road_.leaves;
    call.phase = options_.step;
    call.transpose_mode = options_.operation;
    call.nrhs = nrhs;
    call.x = columns;
    call.marks = road_.solves.marks.data();
    call.comm_number = job_.comm.number();
    // The driver's status is only tested for zero; whatever else it returns is reported as a lack
    // of memory.
    require(call_solve<solve_calls<T, I>>(call) == 0, ORVO_SOLVER_NO_MEMORY);
  }

 private:
  // The tables are lent from the plan and the road's buffers. Share info, panel bounds and tree
  // ranks stay as solve_call sets them up; only of_store() fills them.
  solve_call<T, I> of_root() const {
    solve_call<T, I> call;
    call.structure = road_.plan.structure();
    call.values = {road_.l_values.data(), road_.u_values.data(), road_.col_factor_data.data(),
                   road_.col_fct_data.data()};
    call.tree = road_.plan.snode_range.data();
    return call;
  }

  solve_call<T, I> of_store() const {
    const rank_store<T, I>& store = road_.store;
    // If the store has no vbsr, a value-initialised record takes its place, so that the three
    // block tables below need no test of their own. If it has one, the block size becomes 1.
    const orvo_pds_vbsr_record blocks = store.vbsr ? *store.vbsr : orvo_pds_vbsr_record{};
    solve_call<T, I> call;
    call.structure = {.n = road_.sizes.n,
                      .num_supernodes = road_.sizes.num_supernodes,
                      .block_size = store.vbsr ? 1 : road_.sizes.block_size,
                      .super_first_col = store.super_first_col,
                      .super_rows_start = store.super_rows_start,
                      .super_rows = store.super_rows,
                      .l_col_start = store.l_col_start,
                      .u_col_start = store.u_col_start,
                      .col_value_start = blocks.col_value_start,
                      .row_offset = blocks.row_offset,
                      .col_scalar_start = blocks.col_scalar_start};
    call.values = {road_.l_factor, road_.u_factor, store.col_factor_data, store.col_fct_data};
    call.tree = store.tree;
    call.share_info = store.share_info;
    call.panel_bounds = store.panel_bounds;
    call.tree_ranks = store.tree_ranks;
    return call;
  }

  // These three are references, so the object must not outlive the call of solve() that made it.
  const job& job_;
  store_road<T, I>& road_;
  const orvo_solve_options& options_;
  std::optional<solver::solve_request<T, I>> request_;  // on rank 0
};

// Does the same for the structure road, on copies of its record. The scales are kept by the
// caller's numbers and looked up through the order, which fits only columns in the order of the
// factor: gather() therefore scales after it permutes, and scatter() before.
template <class T, class I>
class structure_substitution {
 public:
  structure_substitution(const job& agreed, const structure_road<T, I>& road, const orvo_solve_options& options)
      : job_(agreed), road_(road), options_(options) {}

  // Nothing to set up: each step makes its own record, and the marks are not used on this road.
  void prepare() {}
  void gather(int64_t nrhs, const T* b, T* columns) const {
    structure<I> record = record_for(nrhs, columns);
    record.rhs = const_cast<T*>(b);
    permute(calls::to_factor_order, record);
    // The right-hand side is scaled where a solve begins and the solution where it ends. A solve
    // done in separate steps thus gets each scaling once, and a step that is neither first nor
    // last gets none.
    if (options_.step == ORVO_SOLVER_WHOLE || options_.step == ORVO_SOLVER_FORWARD)
      scale(nrhs, columns, transposed() ? road_.column_scales() : road_.row_scales());
  }
  void scatter(int64_t nrhs, T* columns, T* x) const {
    if (options_.step == ORVO_SOLVER_WHOLE || options_.step == ORVO_SOLVER_BACKWARD)
      scale(nrhs, columns, transposed() ? road_.row_scales() : road_.column_scales());
    structure<I> record = record_for(nrhs, columns);
    record.solution = x;
    permute(calls::to_given_order, record);
  }

  void solve(int64_t nrhs, T* columns) const {
    const structure<I> record = record_for(nrhs, columns);
    // On several ranks the threads would share one leaf for one column, which is slower than one thread.
    const solver::scoped_budget budget(nrhs == 1 && job_.comm.size() > 1 ? 1 : job_.options.threads);
    // A single column has a routine of its own; two or more go through the other one.
    const int64_t status = nrhs == 1 ? calls::one_in_record(&record) : calls::many_in_record(&record);
    require(status == 0, ORVO_SOLVER_NO_MEMORY);
  }

 private:
  using calls = solve_calls<T, I>;

  structure<I> record_for(int64_t nrhs, T* columns) const {
    structure<I> record = road_.record;  // a copy, which owns nothing
    record.solve_part = options_.step;
    record.transpose_mode = options_.operation;
    record.nrhs = static_cast<I>(nrhs);
    record.perm_rhs = columns;
    return record;
  }

  // With A^T the factor stands for C A^T R, so that A^T x = b becomes (C A^T R) (R^-1 x) = C b:
  // the two scales change places. They are real, so one test does for all operations but the plain
  // one.
  bool transposed() const { return options_.operation != ORVO_SOLVER_PLAIN; }

  /// The factor is that of R A C, so that A x = b becomes (R A C) (C^-1 x) = R b.
  void scale(int64_t nrhs, T* columns, std::span<const real_of<T>> scales) const {
    // The spans are empty when nothing is scaled, and the columns then stay as they are.
    if (scales.empty()) return;
    // The scales have n entries, so the columns must lie n apart without a gap: with n = 3 the
    // second begins at columns[3]. If order[0] is 2, columns[0] is multiplied by scales[2].
    for (int64_t k = 0; k < nrhs; ++k, columns += scales.size())
      for (size_t i = 0; i < scales.size(); ++i) columns[i] *= scales[road_.order[i]];
  }

  /// Rank 0 permutes as a process alone, with all its threads: the driver broadcasts b itself, and only rank 0 needs x.
  template <class Routine>
  void permute(Routine routine, structure<I>& record) const {
    // This changes only the copy from record_for(); the road's record keeps its communicator.
    record.comm = no_mpi;
    // The product is taken in 64 bits, as 100,000 rows by 30,000 columns would overflow a 32-bit
    // I.
    const bool large = int64_t{record.n} * record.nrhs >= pds::threaded_solve_entries;
    run_foreign(large ? job_.options.threads : 1, [&](int64_t, int64_t) { routine(&record); });
  }

  const job& job_;
  const structure_road<T, I>& road_;  // another factor changes its record and scales
  const orvo_solve_options& options_;
};

}  // namespace

template <class T, class I>
void store_road<T, I>::solve(int64_t nrhs, const T* b, T* x, const orvo_solve_options& options) {
  store_substitution<T, I> substitution(job_, *this, options);
  led_solve(job_, *this, substitution, options).run(nrhs, b, x);
}

template <class T, class I>
void structure_road<T, I>::solve(int64_t nrhs, const T* b, T* x, const orvo_solve_options& options) {
  structure_substitution<T, I> substitution(job_, *this, options);
  led_solve(job_, *this, substitution, options).run(nrhs, b, x);
}

#define INSTANTIATE(T, I)                                                                  \
  template void store_road<T, I>::solve(int64_t, const T*, T*, const orvo_solve_options&); \
  template void structure_road<T, I>::solve(int64_t, const T*, T*, const orvo_solve_options&);
ORVO_PDS_FOR_EACH_TYPE(INSTANTIATE)

}  // namespace orvo::cluster
