// Factorizations and solves on disk on their way through the layer's border. On both sides the call is a record:
//
//   the front       ooc_problem, ooc_solve   ->  arguments_of     ->  the list of arguments of the kind's routine
//   the routine     the list                 ->  problem_from,
//                                                solve_from       ->  the same record
//
// The lists stand in orvo/pds_disk.h.
#pragma once

#include "direct_solver/argument_record.hpp"
#include "direct_solver/ooc/problem.hpp"
#include "orvo/pds_disk.h"

namespace orvo::pds {

// ---- Factorizations

ORVO_PDS_ARGUMENT_RECORD(disk_cholesky_arguments, ORVO_PDS_DISK_CHOLESKY_ARGUMENTS)
ORVO_PDS_ARGUMENT_RECORD(disk_ldl_arguments, ORVO_PDS_DISK_LDL_ARGUMENTS)
ORVO_PDS_ARGUMENT_RECORD(disk_lu_arguments, ORVO_PDS_DISK_LU_ARGUMENTS)
ORVO_PDS_ARGUMENT_RECORD(disk_unsym_arguments, ORVO_PDS_DISK_UNSYM_ARGUMENTS)

/// The scalars of a call in the width of its indices, and what comes back. The arguments point here.
template <class I>
struct ooc_scalars {
  I n, num_supernodes, threads, upd_buf_len, print, mtype, nrhs, value_bytes, pivot_kind, scaling;
  // Initialized from num_supernodes, which therefore has to be declared earlier. The update lists'
  // starts count from 1: starts 1, 3, 3, 6 for three supernodes mean 5 updates.
  int64_t want_diag, updates;
  // Written by the routine through pointers. A kind whose list lacks one of the counts leaves it
  // at 0.
  I status = 0, perturbed = 0, positive = 0, negative = 0;

  template <class T>
  explicit ooc_scalars(const ooc_problem<T, I>& p)
      : n(static_cast<I>(p.factor.structure.n)),
        num_supernodes(static_cast<I>(p.factor.structure.num_supernodes)),
        threads(static_cast<I>(p.nthreads)),
        upd_buf_len(static_cast<I>(p.upd_buf_len)),
        print(p.print ? 1 : 0),
        mtype(static_cast<I>(p.mtype)),
        nrhs(static_cast<I>(p.nrhs)),
        value_bytes(sizeof(T)),
        pivot_kind(form_switches<I>(p.factor.form).pivot_mode),
        scaling(p.scale ? 1 : 0),
        want_diag(p.diag_l ? 1 : 0),
        updates(p.lists.upd_start[num_supernodes] - 1) {}

  ooc_outcome outcome() const { return {status, {perturbed, positive, negative}}; }
};

/// The arguments that all lists have
template <class Arguments, class T, class I>
Arguments arguments_of(const ooc_problem<T, I>& p, ooc_scalars<I>& scalars) {
  // The result points into p and scalars, as with &p.nnz_l and &scalars.n, and is usable only
  // while both live. What a single kind needs besides is set afterwards by add_u, add_pivoting or
  // the caller.
  const stored_factor<T, I>& f = p.factor;
  Arguments a;
  a.n = &scalars.n;
  a.nsuper = &scalars.num_supernodes;
  a.nnz_l = &p.nnz_l;
  a.col_global_index = f.structure.col_global_index;
  a.super_first_col = f.structure.super_first_col;
  a.col_super = f.structure.col_super;
  a.l_col_start = f.structure.l_col_start;
  a.solver = f.control;
  a.panel_rows = f.panel_rows;
  a.panel_values = f.panel_values;
  a.ipiv = f.ipiv;

  a.nthreads = &scalars.threads;
  a.msglvl = &scalars.print;
  a.mtype = &scalars.mtype;
  a.a_values = p.a_values;
  a.a_colptr = p.a_colptr;
  a.a_scale_idx = p.a_scale_idx;
  a.nupd = p.lists.nupd;
  // Read off the last entry of upd_start, so those starts must be complete before the call.
  a.upd_list_len = &scalars.updates;
  a.upd_start = p.lists.upd_start;
  a.upd_fill = p.lists.upd_fill;
  a.upd_src_col = p.lists.upd_src_col;
  a.upd_src_nrows = p.lists.upd_src_nrows;
  a.xtgt = p.xtgt;
  a.part_panels = p.part_panels;

  a.relind_work = p.relind_work;
  a.kmod_iwork = p.kmod_iwork;
  a.upd_buf = p.upd_buf;
  a.upd_buf_len = &scalars.upd_buf_len;
  a.a_pos_buf = p.a_pos_buf;
  a.a_map_buf = p.a_map_buf;
  a.tgt_cols_buf = p.tgt_cols_buf;
  a.tgt_nrows_buf = p.tgt_nrows_buf;

  // The flag follows diag_l alone. If that is null, problem_from also drops diag_a, even if one
  // was given.
  a.want_diag = &scalars.want_diag;
  a.diag_a = p.diag_a;
  a.diag_l = p.diag_l;
  a.nrhs = &scalars.nrhs;
  a.rhs = p.rhs;
  // The size of one value, such as 8 for double.
  a.fwd_elem_bytes = &scalars.value_bytes;
  a.trans_mode = p.trans_mode;
  a.status = &scalars.status;
  return a;
}

/// What only an LU has
template <class Arguments, class T, class I>
void add_u(Arguments& a, const ooc_problem<T, I>& p) {
  // For both LU kinds; take_u is the way back and has to name the same four arguments.
  a.u_col_start = p.factor.structure.u_col_start;
  a.u_values = p.factor.u_values;
  a.u_colptr = p.u_colptr;
  a.u_pos_buf = p.u_pos_buf;
}

/// What only the kinds have that scale and raise pivots
template <class Arguments, class T, class I>
void add_pivoting(Arguments& a, const ooc_problem<T, I>& p, ooc_scalars<I>& scalars) {
  a.threshold = &p.threshold;
  a.perturbed = &scalars.perturbed;
  // The flag is 0 when p.scale is null, and take_pivoting turns it into a null pointer again.
  a.scaling = &scalars.scaling;
  a.scale = p.scale;
  a.a_scale_buf = p.a_scale_buf;
}

/// Calls the routine of `Routines` that suits the form.
template <class Routines, class T, class I>
ooc_outcome call_factorization(const ooc_problem<T, I>& p) {
  // The order of the tests matters: what is neither Cholesky nor has a D is taken for an LU, and
  // only then does rows_only tell the two LU routines apart.
  const factor_form form = p.factor.form;
  // Lives until the return, because the routine reads its arguments from here and leaves its
  // results here.
  ooc_scalars<I> scalars(p);
  if (form.shape == factor_shape::cholesky) {
    // The second argument of call is the extra one that a solve uses for ldrhs; factorizations
    // pass null.
    arguments_of<disk_cholesky_arguments<T, I>>(p, scalars).call(Routines::cholesky, nullptr);
    // The Cholesky list returns no counts. Success means that every pivot was positive, so n = 100
    // gives 100 positive ones; after a failure the count stays 0.
    if (scalars.status == 0) scalars.positive = scalars.n;
  } else if (form.has_d()) {
    auto a = arguments_of<disk_ldl_arguments<T, I>>(p, scalars);
    add_pivoting(a, p, scalars);
    a.pivot_kind = &scalars.pivot_kind;
    a.positive = &scalars.positive;
    a.negative = &scalars.negative;
    a.call(form.hermitian ? Routines::hermitian_ldl : Routines::symmetric_ldl, nullptr);
  } else if (p.factor.rows_only) {
    // This kind gets no add_pivoting, so its count of perturbed pivots is 0.
    auto a = arguments_of<disk_lu_arguments<T, I>>(p, scalars);
    add_u(a, p);
    a.call(Routines::lu, nullptr);
  } else {
    auto a = arguments_of<disk_unsym_arguments<T, I>>(p, scalars);
    add_u(a, p);
    add_pivoting(a, p, scalars);
    // Only this kind passes a second pivot array beside ipiv.
    a.jpiv = p.factor.jpiv;
    a.call(Routines::unsymmetric_lu, nullptr);
  }
  return scalars.outcome();
}

/// Back again, what all lists have
template <class T, class I, class Arguments>
ooc_problem<T, I> problem_from(const Arguments& a, factor_form form) {
  // The arrays may be set even when nobody wants them, so the flag decides, and only the value 1
  // counts as yes.
  const bool keeps = *a.want_diag == 1;
  // The scalars are read through their pointers, none of which may be null. A negative nsuper
  // becomes 0, and any msglvl other than 0 turns printing on. U, threshold and scale keep their
  // defaults until take_u and take_pivoting fill them in. Designated initializers must follow the
  // order in which the members are declared.
  return {.factor = {.form = form,
                     .structure = {.n = *a.n,
                                   .num_supernodes = std::max<I>(*a.nsuper, 0),
                                   .col_global_index = a.col_global_index,
                                   .super_first_col = a.super_first_col,
                                   .col_super = a.col_super,
                                   .l_col_start = a.l_col_start},
                     .control = a.solver,
                     .panel_rows = a.panel_rows,
                     .panel_values = a.panel_values,
                     .ipiv = a.ipiv},
          .mtype = *a.mtype,
          .nthreads = *a.nthreads,
          .nnz_l = *a.nnz_l,
          .print = *a.msglvl != 0,
          .a_values = a.a_values,
          .a_colptr = a.a_colptr,
          .a_scale_idx = a.a_scale_idx,
          .lists = {a.nupd, a.upd_start, a.upd_fill, a.upd_src_col, a.upd_src_nrows},
          .xtgt = a.xtgt,
          .part_panels = a.part_panels,
          .relind_work = a.relind_work,
          .kmod_iwork = a.kmod_iwork,
          .upd_buf = a.upd_buf,
          .upd_buf_len = *a.upd_buf_len,
          .a_pos_buf = a.a_pos_buf,
          .a_map_buf = a.a_map_buf,
          .tgt_cols_buf = a.tgt_cols_buf,
          .tgt_nrows_buf = a.tgt_nrows_buf,
          .diag_a = keeps && !form.has_u() ? a.diag_a : nullptr,
          .diag_l = keeps ? a.diag_l : nullptr,
          .nrhs = *a.nrhs,
          .rhs = a.rhs,
          .trans_mode = a.trans_mode};
}

template <class T, class I, class Arguments>
void take_u(const Arguments& a, ooc_problem<T, I>& p) {
  // Run on the result of problem_from, which leaves these members unset.
  p.factor.structure.u_col_start = a.u_col_start;
  p.factor.u_values = a.u_values;
  p.u_colptr = a.u_colptr;
  p.u_pos_buf = a.u_pos_buf;
}

template <class T, class I, class Arguments>
void take_pivoting(const Arguments& a, ooc_problem<T, I>& p) {
  p.threshold = *a.threshold;
  // A null scale is how the record says "not scaled", so the pointer is dropped unless the flag is
  // positive.
  p.scale = *a.scaling > 0 ? a.scale : nullptr;
  p.a_scale_buf = a.a_scale_buf;
}

// ---- Solves

ORVO_PDS_ARGUMENT_RECORD(disk_cholesky_solve_arguments, ORVO_PDS_DISK_CHOLESKY_SOLVE_ARGUMENTS)
ORVO_PDS_ARGUMENT_RECORD(disk_ldl_solve_arguments, ORVO_PDS_DISK_LDL_SOLVE_ARGUMENTS)
ORVO_PDS_ARGUMENT_RECORD(disk_lu_solve_arguments, ORVO_PDS_DISK_LU_SOLVE_ARGUMENTS)
ORVO_PDS_ARGUMENT_RECORD(disk_unsym_solve_arguments, ORVO_PDS_DISK_UNSYM_SOLVE_ARGUMENTS)

/// Calls the routine of `Routines` that suits the form.
template <class Routines, class T, class I>
void call_solve(const ooc_solve<T, I>& s) {
  const stored_factor<T, I>& f = s.factor;
  // Locals rather than temporaries, since the list takes their addresses and they must last until
  // the routine returns.
  const I ldrhs = static_cast<I>(s.x.ldx), nrhs = static_cast<I>(s.x.nrhs), ldwork = static_cast<I>(s.ldwork);
  const I threads = static_cast<I>(s.nthreads), num_supernodes = static_cast<I>(f.structure.num_supernodes);
  const I pivot_kind = form_switches<I>(f.form).pivot_mode;
  // Takes the record by value, with the kind's own arguments already in it, adds the common ones
  // and calls the routine. Each branch below therefore has to set its extras first.
  const auto call = [&](auto routine, auto a) {
    a.nrhs = &nrhs;
    a.ldwork = &ldwork;
    a.nthreads = &threads;
    a.nsuper = &num_supernodes;
    a.super_first_col = f.structure.super_first_col;
    a.l_col_start = f.structure.l_col_start;
    a.panel_rows = f.panel_rows;
    a.panel_values = f.panel_values;
    a.trans_mode = s.trans_mode;
    a.rhs = s.x.x;
    a.work = s.work;
    // Points into s itself, unlike the counts above, which are converted copies.
    a.solve_part = &s.phase;
    a.solver = f.control;
    // The leading dimension of the right-hand sides travels beside the record, which is why
    // solve_from takes it as a parameter of its own.
    a.call(routine, &ldrhs);
  };
  // The same order of tests as in call_factorization, so a factor is solved by the routines of the
  // kind that made it. Cholesky has no pivots to add and starts from an empty record.
  if (f.form.shape == factor_shape::cholesky) {
    call(Routines::cholesky_solve, disk_cholesky_solve_arguments<T, I>{});
  } else if (f.form.has_d()) {
    disk_ldl_solve_arguments<T, I> a;
    a.ipiv = f.ipiv;
    // Tells the routine how to read ipiv, and comes from the form just as it did for the
    // factorization.
    a.pivot_kind = &pivot_kind;
    call(f.form.hermitian ? Routines::hermitian_ldl_solve : Routines::symmetric_ldl_solve, a);
  } else if (f.rows_only) {
    disk_lu_solve_arguments<T, I> a;
    // The solve lists get U's values but not u_col_start.
    a.u_values = f.u_values;
    a.ipiv = f.ipiv;
    call(Routines::lu_solve, a);
  } else {
    disk_unsym_solve_arguments<T, I> a;
    a.u_values = f.u_values;
    a.ipiv = f.ipiv;
    a.jpiv = f.jpiv;
    call(Routines::unsymmetric_lu_solve, a);
  }
}

/// Back again, what all lists have
template <class T, class I, class Arguments>
ooc_solve<T, I> solve_from(const Arguments& a, int64_t ldrhs, factor_form form) {
  // Holds only what all solve lists share: n keeps its default, and U's values, the pivot arrays
  // and the pivot kind are not taken over here.
  return {.factor = {.form = form,
                     .structure = {.num_supernodes = *a.nsuper,
                                   .super_first_col = a.super_first_col,
                                   .l_col_start = a.l_col_start},
                     .control = a.solver,
                     .panel_rows = a.panel_rows,
                     .panel_values = a.panel_values},
          .nthreads = *a.nthreads,
          .phase = *a.solve_part,
          .trans_mode = a.trans_mode,
          .x = {a.rhs, ldrhs, *a.nrhs},
          .work = a.work,
          .ldwork = *a.ldwork};
}

}  // namespace orvo::pds
