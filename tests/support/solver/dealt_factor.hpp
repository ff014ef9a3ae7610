// A made-up factor, dealt out to the ranks by a map, and the exported solves on it. Each rank gets arrays of exactly
// its share, so that a wrong origin reads outside them; the pivots of other ranks are out of range.
#pragma once

#include "cluster_solver/factor/level_plan.hpp"
#include "core/cluster/rank_store.hpp"
#include "front/cluster/layer_calls.hpp"
#include "tests/support/ranks.hpp"
#include "tests/support/solver/made_up_factor.hpp"

namespace orvo::test {

/// How the factor reaches the driver; a record has no variable blocks.
enum class border { arguments, record };

struct solve_call {
  border through = border::arguments;
  int64_t nrhs = 1;
  int64_t mode = pds::not_transposed, phase = pds::whole_solve;
  // Follows nrhs, which therefore has to be declared before it: {.nrhs = 3} takes the drivers for
  // many columns, {.nrhs = 1} those for one. Set it to false to send a single column through the
  // drivers for many.
  bool first_only = nrhs == 1;  // the drivers for one column

  std::string text() const {
    return std::string(through == border::record ? "record" : "arguments") + ", nrhs " + std::to_string(nrhs) +
           ", mode " + std::to_string(mode) + ", phase " + std::to_string(phase);
  }
};

template <class T, class I>
class dealt_factor {
 public:
  /// edit(panel_bounds) may change the map before it is used.
  dealt_factor(const cluster::communicator& comm, const made_up_factor<T, I>& whole,
               const std::function<void(I*)>& edit = {})
      : comm_(comm), whole_(whole), f_(whole.for_solve(0).layout.structure), leaves_(whole.recipe.leaves) {
    const int64_t levels = pds::level_count(leaves_);
    // One process has a thread for each leaf.
    const int64_t members = comm.size() == 1 ? leaves_ : comm.size();
    // A pair of bounds for each member at each level: 4 members and 3 levels take 24 numbers.
    panel_bounds.resize(2 * members * levels);
    tree_ranks_.resize(4 * leaves_);
    pds::orvo_pds_new_pdist_calc(whole.tree.data(), leaves_, members, whole.first_col.data(), whole.l_start.data(),
                                 panel_bounds.data(), tree_ranks_.data());
    // Comes before the values are taken, so that several ranks are dealt their pieces by the
    // edited map.
    if (edit) edit(panel_bounds.data());
    const cluster::rank_map<I> map = {members, leaves_, panel_bounds.data(), tree_ranks_.data()};

    // Pivots keep their places in the whole matrix, so these arrays have full length, unlike l_
    // and u_. take_values() replaces the entries of this rank's panels; the others stay at
    // 268435456, so that a driver which reads them goes visibly wrong.
    pivots_.assign(whole.scalar_rows, 1 << 28);
    col_pivots_ = pivots_;
    if (comm.size() == 1) {
      take_values({1, whole.nsuper + 1});
    } else {
      // The pieces end up one behind the other in l_ and u_, by ascending level.
      for (int64_t level = 0; level < levels; ++level) take_values(map.piece(comm.rank(), level));
      level_comms_.resize(levels);
      cluster::split_levels(comm, tree_ranks_.data(), leaves_, level_comms_.data());
    }
    // Appending can leave spare capacity behind the last value, where a read past the share could
    // go unnoticed.
    l_.shrink_to_fit();
    if (!u_.empty()) u_.shrink_to_fit();
    take_row_lists(map.leaves_of(comm.rank()));
  }
  ~dealt_factor() { cluster::free_levels(level_comms_.data(), std::ssize(level_comms_)); }
  dealt_factor(const dealt_factor&) = delete;

  /// Returns the status. The x of the ranks other than 0 is filled with NaN first.
  int64_t solve(const solve_call& call, std::vector<T>& x) const {
    // The right-hand sides count on rank 0 alone. A driver that reads the x of another rank before
    // writing it carries NaN into the result.
    if (comm_.rank() != 0) std::ranges::fill(x, nan_value<T>());
    return call.through == border::record ? solve_in_record(call, x.data()) : solve_with_arguments(call, x.data());
  }

  // A change after the constructor reaches later solves, but the values are not dealt again.
  std::vector<I> panel_bounds;

 private:
  using calls = cluster::solve_calls<T, I>;

  template <class V>
  static void append(std::vector<V>& to, const std::vector<V>& from, range some) {
    to.insert(to.end(), from.begin() + some.first, from.begin() + some.last);
  }

  void take_values(range piece) {
    if (piece.empty()) return;
    const bool has_u = whole_.recipe.form.has_u();
    // Panels count from 1, and piece.last is one past the end. The values of a piece lie together
    // in the whole arrays, so two starts bound them.
    const auto first = cluster::start_of(f_, has_u, piece.first), last = cluster::start_of(f_, has_u, piece.last);
    append(l_, whole_.l, {first.l, last.l});
    append(u_, whole_.u, {first.u, last.u});
    for (int64_t i = whole_.first_row(piece.first); i < whole_.first_row(piece.last); ++i) {
      pivots_[i] = whole_.pivots[i];
      col_pivots_[i] = whole_.col_pivots[i];
    }
  }

  /// Rank 0 gets all, the others those of their leaves and of all separators.
  void take_row_lists(range own_leaves) {
    range low = {1, 1}, top = pds::load_pair(whole_.tree.data(), leaves_);
    // Without separators `top` is an empty range behind the last panel. Rank 0 then still takes
    // every panel as `low`.
    if (top.empty()) top = {whole_.nsuper + 1, whole_.nsuper + 1};
    for (int64_t leaf = own_leaves.first; leaf < own_leaves.last; ++leaf)
      if (const range panels = pds::load_pair(whole_.tree.data(), leaf); !panels.empty()) low = hull(low, panels);
    if (comm_.rank() == 0) low = {1, top.first};
    const auto start = [&](int64_t s) { return whole_.rows_start[s - 1] - 1; };
    for (const range panels : {low, top}) {
      append(rows_, whole_.rows, {start(panels.first), start(panels.last)});
      append(row_offset_, whole_.row_offset, {start(panels.first), start(panels.last)});
    }
    share_info_.leaf_row_start = start(low.first) + 1;
    share_info_.leaf_row_count = start(low.last) - start(low.first);
    // rows_ holds the rows of the leaves and right behind them those of the separators, so each
    // part has its own origin: offset p of the whole is found at p + 1 - origin. If the leaves
    // have offsets 20 to 29 and the separators begin at 50, the leaf origin is 21, the count 10
    // and this origin 41. Offset 50 lands on 10, just behind the leaves. Rank 0 leaves nothing
    // out, so both its origins are 1.
    top_origin_ = start(top.first) + 1 - share_info_.leaf_row_count;
  }

  int64_t solve_with_arguments(const solve_call& call, T* x) const {
    const pds::factor_form form = whole_.recipe.form;
    const I unsymmetric = form.has_u(), kind = form.shape == pds::factor_shape::cholesky ? 0 : 2;
    const I sign = form.hermitian ? -1 : 1, single_pivots = form.shape != pds::factor_shape::bunch_kaufman;
    const I nrhs = call.nrhs, leaves = leaves_, phase = call.phase, mode = call.mode;
    const int32_t number = comm_.number();
    const bool root = comm_.rank() == 0;
    std::vector<I> marks(whole_.nsuper);
    // Not zero, so that a driver that never writes its status does not look successful.
    I status = 99;
    const auto run = [&](auto fixed, auto variable, auto... more) {
      const auto run_driver = [&](auto driver, auto... blocks) {
        // Rank 0 passes null for its share and for both arrays of the map, the other ranks pass
        // their own. The extra argument for one column (`more`) goes before the leaves, the arrays
        // of variable blocks go last.
        return driver(root ? nullptr : &share_info_, &whole_.n, nullptr, &nrhs, nullptr, &whole_.nsuper,
                      whole_.first_col.data(), whole_.rows_start.data(), rows_.data(), whole_.l_start.data(), l_.data(),
                      whole_.u_start.data(), u_.data(), pivots_.data(), col_pivots_.data(), x, &single_pivots, more...,
                      &leaves, whole_.tree.data(), root ? nullptr : panel_bounds.data(),
                      root ? nullptr : tree_ranks_.data(), &unsymmetric, &kind, &sign, &phase, &mode,
                      &whole_.block_size, &status, &number, blocks...);
      };
      if (!whole_.variable()) return run_driver(fixed);
      return run_driver(variable, whole_.value_start.data(), row_offset_.data(), whole_.scalar_start.data());
    };
    // The drivers for one column also return their status, which has to agree with the one they
    // write.
    if (call.first_only) {
      const I returned = run(calls::one, calls::one_vbsr, marks.data());
      EXPECT_EQ(returned, status);
    } else {
      run(calls::many, calls::many_vbsr);
    }
    return status;
  }

  I matrix_type() const {
    const pds::factor_form form = whole_.recipe.form;
    // U is asked for first: after that, a factor without D can only be that of Cholesky.
    if (form.has_u()) return is_complex<T> ? pds::complex_general : pds::real_general;
    if (!form.has_d()) return is_complex<T> ? pds::complex_definite : pds::real_definite;
    if (!is_complex<T>) return pds::real_indefinite;
    return form.hermitian ? pds::complex_hermitian : pds::complex_symmetric;
  }

  int64_t solve_in_record(const solve_call& call, T* x) const {
    const auto lend = []<class V>(const std::vector<V>& array) { return const_cast<V*>(array.data()); };
    cluster::structure<I> s = {};
    s.comm = comm_.handle();
    s.nrhs = call.nrhs;
    s.full_rows = whole_.recipe.form.has_u();
    s.complex_values = is_complex<T>;
    s.block_size = whole_.block_size;
    s.pivot_kind = whole_.recipe.form.shape != pds::factor_shape::bunch_kaufman;
    s.solve_part = call.phase;
    s.transpose_mode = call.mode;
    // Empty on a single process, where nothing was split.
    s.level_comms = lend(level_comms_);
    s.mtype = matrix_type();
    s.num_domains = leaves_;
    s.num_levels = pds::level_count(leaves_);
    s.perm_rhs = x;
    s.n = whole_.n;
    s.domain_bounds = lend(whole_.tree);
    s.panel_bounds = lend(panel_bounds);
    s.tree_rank_ranges = lend(tree_ranks_);
    s.xsuper = lend(whole_.first_col);
    s.nsuper = whole_.nsuper;
    s.xlnz = lend(whole_.l_start);
    s.xunz = lend(whole_.u_start);
    s.xlindx = lend(whole_.rows_start);
    s.lindx = lend(rows_);
    // The record carries the two origins in these fields instead of share_info_. Rank 0 fills them
    // in too, as it does the map.
    s.symb_flag_a = share_info_.leaf_row_start;
    s.symb_flag_b = top_origin_;
    s.l_values = lend(l_);
    s.u_values = lend(u_);
    s.pivots = lend(pivots_);
    s.pivots2 = lend(col_pivots_);
    return call.first_only ? calls::one_in_record(&s) : calls::many_in_record(&s);
  }

  cluster::communicator comm_;
  // Held by reference and read in each solve, so it must outlive this object.
  const made_up_factor<T, I>& whole_;
  pds::factor_structure<I> f_;
  int64_t leaves_;
  std::vector<I> tree_ranks_, rows_, pivots_, col_pivots_;
  std::vector<int64_t> row_offset_, level_comms_;
  std::vector<T> l_, u_;
  orvo_pds_share_info share_info_ = {};
  int64_t top_origin_ = 1;
};

}  // namespace orvo::test
