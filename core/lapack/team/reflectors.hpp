// Householder factorizations of panels, and their application, by a whole team or a team of one. The members divide the
// length of the reflectors; their partial products are summed in the order of their ranks. All members make the same
// call, and it ends with a barrier.
#pragma once

#include "core/lapack/qr/reflectors.hpp"
#include "core/lapack/schedule/team_context.hpp"

namespace orvo {

enum class panel_kind { qr, ql, lq };

/// A panel to be factored one reflector at a time. Its vectors are its columns; of an LQ panel, its rows.
template <class T>
struct reflector_panel {
  panel_kind kind;
  matrix_view<T> a;  // for QL no more columns than rows
  T* tau;
  T* t;  // the triangular factor, or null
  int64_t ldt;
  T* sums;   // one element for each vector; null: the columns of t serve, which are then that long
  T* slots;  // as many for each member but the leader
  real_of<T> tol = least_safe_product<T>;  // of checkvec
};

}  // namespace orvo

/// One pass over the panel for each reflector gives its norm, its effect on the later vectors and its column of T.
template <class T>
ORVO_CORE_API void orvo_lapack_factor_panel_team(const orvo::team_member& member,
                                                 const orvo::reflector_panel<T>& panel);

/// A = Q R with Q = I - V T V^H, by recursive halving; a wide panel has as many reflectors as rows. Only the upper
/// triangle of t is written. A team needs work for n^2 elements a member, one thread none. `spare` is a cell for the
/// members that work.
template <class T>
ORVO_CORE_API void orvo_lapack_laqrf_team(const orvo::team_member& member, orvo::barrier_cell& spare,
                                          orvo::matrix_view<T> a, T* tau, T* t, int64_t ldt, T* work);

/// C = Q^H C for the k reflectors of a panel. work holds k elements for each column of C and member.
template <class T>
ORVO_CORE_API void orvo_lapack_larfb_team(const orvo::team_member& member, orvo::matrix_view<const T> v, const T* t,
                                          int64_t ldt, orvo::matrix_view<T> c, T* work);
