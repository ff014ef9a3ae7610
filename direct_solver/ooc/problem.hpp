// A factorization or a solve on disk, whatever its kind, as the front hands it over (arguments.hpp). What the arrays
// hold, and how long they are, stands in orvo/pds_disk.h under the same names.
#pragma once

#include "direct_solver/ooc/stored_factor.hpp"

namespace orvo::pds {

/// For each panel the sources that have announced themselves so far, in the order in which they did
template <class I>
struct update_lists {
  const I* nupd = nullptr;  // how many there will be
  const int64_t* upd_start = nullptr;
  int64_t* upd_fill = nullptr;  // the next free position
  I* upd_src_col = nullptr;     // a source's first column,
  I* upd_src_nrows = nullptr;   // and how many of its last rows reach the target
};

/// One thread's buffers for the streams that tell where the entries of the matrix go, in L or in U
template <class I>
struct entry_buffers {
  int64_t* position = nullptr;
  I* value_index = nullptr;
  I* scale_index = nullptr;  // null unless the entries are scaled
};

template <class T, class I>
struct ooc_problem {
  stored_factor<T, I> factor;
  int64_t mtype = 0;
  int64_t nthreads = 1;
  int64_t nnz_l = 0;
  bool print = false;
  real_of<T> threshold = 0;

  // The matrix
  const T* a_values = nullptr;
  const I* a_colptr = nullptr;
  const I* u_colptr = nullptr;
  const real_of<T>* scale = nullptr;  // null: not scaled
  const I* a_scale_idx = nullptr;

  update_lists<I> lists = {};
  const int64_t* xtgt = nullptr;
  const I* part_panels = nullptr;

  // A slice for each thread
  int64_t* relind_work = nullptr;
  int64_t* kmod_iwork = nullptr;
  T* upd_buf = nullptr;
  int64_t upd_buf_len = 0;
  int64_t* a_pos_buf = nullptr;
  int64_t* u_pos_buf = nullptr;
  I* a_map_buf = nullptr;
  I* a_scale_buf = nullptr;
  I* tgt_cols_buf = nullptr;
  I* tgt_nrows_buf = nullptr;

  // The diagonals that the caller wants, or null
  T* diag_a = nullptr;
  T* diag_l = nullptr;

  // The forward sweep, where it is fused
  int64_t nrhs = 0;
  T* rhs = nullptr;
  const I* trans_mode = nullptr;

  bool square_diag_l() const { return mtype == real_definite || mtype == complex_definite; }
  /// A word of the record, as this copy reads it
  int64_t word(int64_t orvo_pds_ooc_control::*field) const { return static_cast<I>(factor.control->*field); }
  int64_t max_panel_rows() const { return word(&orvo_pds_ooc_control::max_panel_rows); }

  panel_work<T> work_of(int64_t thread) const {
    return {relind_work + thread * factor.structure.n, kmod_iwork + thread * max_panel_rows(),
            upd_buf + thread * upd_buf_len};
  }

  /// With U, a slice of a_map_buf and of a_scale_buf has two halves.
  entry_buffers<I> entries_of(int64_t thread, bool of_u) const {
    const int64_t length = word(&orvo_pds_ooc_control::max_panel_a_entries);
    const int64_t half = factor.form.has_u() ? 2 * thread + (of_u ? 1 : 0) : thread;
    return {(of_u ? u_pos_buf : a_pos_buf) + thread * length, a_map_buf + half * length,
            scale ? a_scale_buf + half * length : nullptr};
  }
};

struct ooc_outcome {
  int64_t status = 0;
  pivot_counts pivots;
};

/// Factors all panels into the store, and sets the record's solver_error if store or memory fail.
template <class T, class I>
ooc_outcome factor_on_disk(ooc_problem<T, I>& problem);

template <class T, class I>
struct ooc_solve {
  stored_factor<T, I> factor;
  int64_t nthreads = 1;
  int64_t phase = whole_solve;
  const I* trans_mode = nullptr;

  rhs_block<T> x;  // in the factor's order, solved in place
  T* work = nullptr;
  int64_t ldwork = 0;  // its rows for each column of x
};

/// Sets the record's solver_error if store or memory fail.
template <class T, class I>
void solve_on_disk(ooc_solve<T, I>& solve);

}  // namespace orvo::pds
