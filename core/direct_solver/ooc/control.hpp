// The record that the factorizations and solves on disk are handed. Its offsets are an interface.
#pragma once

#include <cstddef>
#include <cstdint>

namespace orvo::pds {

struct panel_store;

/// The values of `ooc_scheme`; with any other nothing is factored.
enum ooc_scheme : int64_t { team_scheme = 0, one_thread_scheme = 2, whole_team_scheme = 3 };

/// The values of `phase`. In the first two a solve follows the factorization, which may do its forward sweep.
enum ooc_phase : int64_t { all_phases = 13, factor_and_solve_phase = 23, factor_phase = 22, solve_only_phase = 33 };

/// The values of `solver_error`
enum ooc_solver_error : int64_t { ooc_no_memory = -2, ooc_store_failed = -11 };

/// What stands in `status` beside ooc_store_failed. All are negative, so none is taken for a column.
enum ooc_failure : int {
  write_failed = -21,
  read_failed = -22,
  never_written = -23,
  target_rows_missing = -35,
  target_l_missing = -36,
  target_u_missing = -37,
  source_rows_missing = -37,
  source_values_missing = -38,
  window_empty = -44,
};

/// The codes of orvo_pds_get_from_c_structure; direct_solver/ooc/branches.hpp tells what the first five hold.
enum ooc_table : int {
  stage_level_table = 50,
  level_part_table = 51,
  level_owner_table = 52,
  src_first_part_table = 53,
  src_depth_table = 54,
  diag_rec_table = 58,
};

class ooc_tables {
 public:
  void*& operator[](ooc_table code) { return tables_[code - stage_level_table]; }

 private:
  void* tables_[diag_rec_table - stage_level_table + 1] = {};
};

template <class E>
E* orvo_pds_get_from_c_structure(ooc_table code, ooc_tables* c_handle) {
  return static_cast<E*>((*c_handle)[code]);
}

}  // namespace orvo::pds

struct orvo_pds_ooc_panel_state {
  orvo::pds::panel_store* store = nullptr;
};

/// Every word has 64 bits, whatever the width of the indices.
struct orvo_pds_ooc_control {
  int64_t spare_0[4] = {};
  int64_t max_panel_size = 0;  // values of the largest L panel
  int64_t max_panel_rows = 0;  // the longest row list
  int64_t spare_6[4] = {};
  int64_t solver_error = 0;  // an ooc_solver_error; the layer never clears it
  int64_t spare_11[13] = {};
  int64_t tree_levels = 0;
  int64_t spare_25[9] = {};
  int64_t phase = 0;
  int64_t fwd_fuse_off = 0;  // not 0: the forward sweep stays in the solve
  int64_t spare_36 = 0;
  orvo_pds_ooc_panel_state state;
  int64_t spare_38[3] = {};
  int64_t fwd_vec_rows = 0;  // the most rows below a diagonal block, or more
  int64_t spare_42[2] = {};
  int64_t max_panel_a_entries = 0;  // the most entries of the matrix in an L or a U panel
  int64_t spare_45 = 0;
  int64_t ooc_scheme = 0;
  int64_t spare_47[2] = {};
  int64_t nstages = 0;
  int64_t spare_50[18] = {};
  orvo::pds::ooc_tables* c_handle = nullptr;

  /// Whether the factorization does the forward sweep, and the solve leaves it out. Of `phase` the bits of an I count.
  template <class I>
  bool fuses_forward(int64_t nrhs) const {
    const I code = static_cast<I>(phase);
    return (code == orvo::pds::all_phases || code == orvo::pds::factor_and_solve_phase) && fwd_fuse_off == 0 &&
           nrhs == 1;
  }
};

static_assert(offsetof(orvo_pds_ooc_control, max_panel_size) == 8 * 4);
static_assert(offsetof(orvo_pds_ooc_control, max_panel_rows) == 8 * 5);
static_assert(offsetof(orvo_pds_ooc_control, solver_error) == 8 * 10);
static_assert(offsetof(orvo_pds_ooc_control, tree_levels) == 8 * 24);
static_assert(offsetof(orvo_pds_ooc_control, phase) == 8 * 34);
static_assert(offsetof(orvo_pds_ooc_control, fwd_fuse_off) == 8 * 35);
static_assert(offsetof(orvo_pds_ooc_control, state) == 8 * 37);
static_assert(offsetof(orvo_pds_ooc_control, fwd_vec_rows) == 8 * 41);
static_assert(offsetof(orvo_pds_ooc_control, max_panel_a_entries) == 8 * 44);
static_assert(offsetof(orvo_pds_ooc_control, ooc_scheme) == 8 * 46);
static_assert(offsetof(orvo_pds_ooc_control, nstages) == 8 * 49);
static_assert(offsetof(orvo_pds_ooc_control, c_handle) == 8 * 68);
