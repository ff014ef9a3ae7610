// The C interface of the cluster solver: the ranks agree on what is asked of them, the pieces come together on rank 0,
// and a road does the rest.
#include "front/cluster/input.hpp"
#include "front/cluster/single_road.hpp"
#include "front/cluster/store_road.hpp"
#include "front/cluster/structure_road.hpp"
#include "front/solver/options.hpp"

// What the C handle points to. The value and index types are hidden behind the virtual functions,
// so the C functions need not know them.
struct orvo_cluster {
  virtual ~orvo_cluster() = default;

  virtual void analyse(const orvo_solver_matrix* a, orvo::range rows, orvo_cluster_analysis how) = 0;
  virtual void factor(const void* values) = 0;
  virtual void solve(int64_t nrhs, const void* b, void* x, const orvo_solve_options* options) = 0;
  virtual void get_order(int64_t* rows) const = 0;
  virtual orvo_cluster_statistics statistics() const = 0;

  orvo::cluster::owned_communicator ranks;  // the solver's own, so that its messages can't meet the caller's
  orvo::cluster::job agreed;
  bool spread = false;  // b and x come in pieces
};

namespace orvo::cluster {
namespace {

// Keeps the input's distribution and the chosen road between calls: `analyse` sets both up,
// `factor` and `solve` reuse them.
template <class T, class I>
class typed_cluster final : public orvo_cluster {
 public:
  void analyse(const orvo_solver_matrix* a, range rows, orvo_cluster_analysis how) override {
    const solver::scoped_budget budget(agreed.options.threads);
    input_.emplace(agreed, a, rows);
    together(ranks, [&] { road_ = choose_road(how); });
    // The values are read only on a rank that has rows. With a central matrix the other ranks' `a`
    // is never examined and may be null.
    if (agreed.shape.n > 0)
      road_->analyse(input_->assemble(rows.empty() ? nullptr : static_cast<const T*>(a->values)).description);
  }

  void factor(const void* values) override {
    const solver::scoped_budget budget(agreed.options.threads);
    // Cleared first, so that after a failed factorisation `solve` refuses instead of using what is
    // left of the factors.
    factored_ = false;
    together(ranks, [&] { require_argument(values || !input_->has_entries(), "values must not be null"); });
    // An empty matrix never reaches the road but still counts as factored, so a later `solve`
    // succeeds.
    if (agreed.shape.n > 0) {
      const whole_matrix whole = input_->assemble(static_cast<const T*>(values));
      road_->factor(static_cast<const T*>(whole.description.values));
    }
    factored_ = true;
  }

  void solve(int64_t nrhs, const void* b, void* x, const orvo_solve_options* given) override {
    const solver::scoped_budget budget(agreed.options.threads);
    orvo_solve_options options = {};
    // Only rank 0's `nrhs` and options count; the broadcasts below replace those of the other
    // ranks.
    on_root(ranks, [&] {
      options = solver::checked_options(given);
      require_argument(nrhs >= 0, "nrhs must be 0 or positive");
      // The count has to fit the index type: at most 2147483647 with 32-bit indices.
      require(nrhs <= std::numeric_limits<I>::max(), ORVO_SOLVER_TOO_LARGE);
      require(!options.b_in_last_rows && !options.x_in_last_rows && !options.changed_values, ORVO_SOLVER_NOT_SUPPORTED);
    });
    // Must precede the check of b and x, which lets null pass when `nrhs` is 0 and so needs the
    // common value on each rank.
    ranks.bcast(&nrhs, 1);
    ranks.bcast_record(options);
    together(ranks,
             [&] { require_argument((b && x) || nrhs == 0 || !input_->has_rows(), "b and x must not be null"); });
    // Tested before the early return, so even a solve with no right-hand sides needs a
    // factorisation.
    require(factored_, ORVO_SOLVER_NOT_FACTORED);
    if (nrhs == 0 || agreed.shape.n == 0) return;
    if (!spread) return road_->solve(nrhs, static_cast<const T*>(b), static_cast<T*>(x), options);

    const layer_array<T> whole = input_->gather(nrhs, static_cast<const T*>(b));
    // The gathered array serves as both b and x. The status is caught rather than thrown on,
    // because an inaccurate solution is still handed out before the last line reports it.
    const orvo_solver_status status = solver::status_of([&] { road_->solve(nrhs, whole.get(), whole.get(), options); });
    if (status == ORVO_SOLVER_OK || status == ORVO_SOLVER_INACCURATE)
      input_->scatter(nrhs, whole.get(), static_cast<T*>(x));
    require(status == ORVO_SOLVER_OK, status);
  }

  void get_order(int64_t* rows) const override {
    if (agreed.shape.n == 0) return;
    require_argument(rows != nullptr, "order must not be null");
    road_->get_order(rows);
  }
  // `road_` is set by then, as a caller gets the handle only after `analyse` has succeeded.
  orvo_cluster_statistics statistics() const override { return road_->statistics; }

 private:
  // A distributed analysis takes its own road even on one rank; only a central one distinguishes
  // one rank from several.
  std::unique_ptr<road<T>> choose_road(orvo_cluster_analysis how) const {
    if (how == ORVO_CLUSTER_DISTRIBUTED) return std::make_unique<structure_road<T, I>>(agreed);
    if (ranks.size() == 1) return std::make_unique<single_road<T, I>>(agreed);
    return std::make_unique<store_road<T, I>>(agreed);
  }

  std::optional<input<T, I>> input_;
  std::unique_ptr<road<T>> road_;
  bool factored_ = false;
};

/// What rank 0 was asked for, without its pointers
struct order_of_work {
  // Broadcast as a plain record, so an address in it would mean nothing on the receiving ranks.
  orvo_solver_matrix shape;
  orvo_cluster_options options;
  int32_t spread;
};

orvo_solver_matrix shape_of(const orvo_solver_matrix* a) {
  require_argument(a != nullptr, "the matrix must not be null");
  solver::check_description(*a);
  orvo_solver_matrix shape = *a;
  shape.row_start = shape.columns = shape.values = nullptr;
  // Sizes 0 and 1 both mean no blocks, and the order within blocks is then dropped. A rank that
  // gives 0 with `blocks_by_rows` set thus still agrees with one that gives 1 without it.
  shape.block_size = std::max(a->block_size, 1);
  shape.blocks_by_rows = a->block_size > 1 && a->blocks_by_rows;
  return shape;
}

bool same_shape(const orvo_solver_matrix& a, const orvo_solver_matrix& b) {
  return a.kind == b.kind && a.value_type == b.value_type && a.index_type == b.index_type && a.n == b.n &&
         a.index_base == b.index_base && a.block_size == b.block_size && a.blocks_by_rows == b.blocks_by_rows;
}

/// `threads` stays 0 if it is.
orvo_cluster_options checked_options(const orvo_solver_matrix& shape, const orvo_cluster_options* given) {
  orvo_cluster_options o = given ? *given : orvo_cluster_options{};
  require_argument(solver::known(o.analysis, ORVO_CLUSTER_DISTRIBUTED),
                   "analysis must be ORVO_CLUSTER_CENTRAL or _DISTRIBUTED");
  // Whatever scheme the caller chose is replaced before the checks.
  o.solver.scheme = ORVO_SOLVER_QUEUE;
  // Called for its checks alone. The completed options it returns are dropped, so that each rank
  // can later resolve a thread count of 0 for itself.
  solver::checked_options(shape, &o.solver);
  require(o.solver.last_count == 0 && !o.solver.keep_diagonals && !o.solver.directory, ORVO_SOLVER_NOT_SUPPORTED);
  if (o.analysis == ORVO_CLUSTER_DISTRIBUTED)
    require(shape.block_size == 1 && o.solver.merge_percent == 0, ORVO_SOLVER_NOT_SUPPORTED);
  o.solver.last_rows = nullptr;
  return o;
}

// Gives the rows this rank holds, as a half-open range. Without `rows`, rank 0 holds the whole
// matrix and the others nothing.
range checked_rows(const communicator& comm, const order_of_work& work, const orvo_solver_matrix* a,
                   const orvo_cluster_rows* rows) {
  const int64_t n = work.shape.n;
  require_argument((rows != nullptr) == (work.spread != 0), "rows must be null on every rank or on none");
  if (!rows) return {0, comm.rank() == 0 ? n : 0};
  require_argument(same_shape(shape_of(a), work.shape), "the ranks must agree in all of the matrix but its arrays");
  // Returns before `first` is looked at, so a rank without rows may leave any number there.
  if (rows->count == 0) return {0, 0};
  // Comparing with n - first avoids the sum first + count, which could overflow. For n = 10 and
  // first = 8, a count of 3 fails because only 2 rows remain.
  require_argument(rows->first >= 0 && rows->count > 0 && rows->count <= n - rows->first,
                   "rows must lie within the matrix");
  return {rows->first, rows->first + rows->count};
}

std::unique_ptr<orvo_cluster> analyse(owned_communicator ranks, const orvo_solver_matrix* a,
                                      const orvo_cluster_rows* rows, const orvo_cluster_options* options) {
  // This copy stays usable after `ranks` has been moved into the new solver.
  const communicator comm = ranks;
  order_of_work work = {};
  on_root(comm, [&] { work = {shape_of(a), checked_options(shape_of(a), options), rows != nullptr}; });
  comm.bcast_record(work);
  orvo_solver_options& settings = work.options.solver;
  // The callback and its context are addresses in rank 0's process, so only that rank keeps them.
  if (comm.rank() != 0) {
    settings.progress = nullptr;
    settings.context = nullptr;
  }
  // Each rank works out its own thread count and the smallest wins: 8, 8 and 4 give 4 everywhere.
  settings.threads = static_cast<int>(comm.least(solver::checked_options(work.shape, &settings).threads));

  range own_rows;
  std::unique_ptr<orvo_cluster> made;
  // Checking and allocation happen in one common step, so that no rank goes on to the analysis
  // while another has failed here.
  together(comm, [&] {
    own_rows = checked_rows(comm, work, a, rows);
    solver::with_types(work.shape, [&]<class T, class I>(T, I) {
      made = std::make_unique<typed_cluster<T, I>>();
      made->agreed = {comm, work.shape, settings, solver::matrix_type(work.shape.kind, is_complex<T>)};
    });
  });
  made->ranks = std::move(ranks);
  made->spread = work.spread != 0;
  // Comes after `ranks` is in place, since the analysis already communicates through it. If it
  // throws, `made` frees the half-built solver.
  made->analyse(a, own_rows, work.options.analysis);
  return made;
}

// Keeps exceptions from crossing the C interface: what the step throws comes back as a status, as
// does a null solver.
template <class Step>
orvo_solver_status with_solver(const orvo_cluster* solver, Step&& step) {
  return solver::status_of([&] {
    require_argument(solver != nullptr, "solver must not be null");
    step();
  });
}

}  // namespace
}  // namespace orvo::cluster

using namespace orvo::cluster;
using orvo::solver::status_of;

orvo_solver_status orvo_cluster_analyse(int32_t number, const orvo_solver_matrix* a, const orvo_cluster_rows* rows,
                                        const orvo_cluster_options* options, orvo_cluster** solver) {
  // Cleared before anything can fail, so the caller never keeps a stale handle after an error.
  if (solver) *solver = nullptr;
  return status_of([&] {
    // Must come before the communicator is touched, as MPI calls are valid only while MPI is
    // running. The number for no MPI skips the test.
    require(number == ORVO_CLUSTER_NO_MPI || orvo_serv_get_mpi_wrappers()->running(), ORVO_SOLVER_NO_MPI);
    owned_communicator ranks = communicator::from_number(number).split(0);
    // A null `solver` on one rank has to stop all of them, and this needs the communicator made
    // just above.
    together(ranks, [&] { require_argument(solver != nullptr, "solver must not be null"); });
    *solver = analyse(std::move(ranks), a, rows, options).release();
  });
}

orvo_solver_status orvo_cluster_factor(orvo_cluster* solver, const void* values) {
  return with_solver(solver, [&] { solver->factor(values); });
}

orvo_solver_status orvo_cluster_solve(orvo_cluster* solver, int64_t nrhs, const void* b, void* x,
                                      const orvo_solve_options* options) {
  return with_solver(solver, [&] { solver->solve(nrhs, b, x, options); });
}

// Null is allowed. The road and the input are destroyed before the communicator, which belongs to
// the base class.
void orvo_cluster_release(orvo_cluster* solver) { delete solver; }

orvo_solver_status orvo_cluster_get_order(const orvo_cluster* solver, int64_t* order) {
  return with_solver(solver, [&] { solver->get_order(order); });
}

// Has no status to return, so a null solver yields the empty statistics.
orvo_cluster_statistics orvo_cluster_get_statistics(const orvo_cluster* solver) {
  return solver ? solver->statistics() : no_statistics();
}
