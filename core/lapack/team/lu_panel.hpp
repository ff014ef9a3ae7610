// The LU factorization of a panel by a whole team. It is the recursive one of core/lapack/lu.cpp.
#pragma once

#include "core/lapack/lu.hpp"
#include "core/lapack/schedule/team_context.hpp"

namespace orvo {

/// Where the members of a team meet while they factor a panel. It serves one panel at a time, for teams of any size.
template <class T>
struct orvo_lapack_panel_team_block {
  static constexpr int64_t most_members = 288;  // further ones only wait

  // each member's candidate for the pivot
  int64_t row[most_members];
  real_of<T> magnitude[most_members];
  barrier_cell cell;  // of the members that work
  lu_result result;
};

}  // namespace orvo

/// orvo_lapack_getrf_local, called by all members of a team. It ends with a barrier, and all get the same result.
template <class T>
ORVO_CORE_API orvo::lu_result orvo_lapack_getrf_local_team(orvo::orvo_lapack_panel_team_block<T>& block,
                                                           const orvo::team_member& member, orvo::matrix_view<T> a,
                                                           int64_t* ipiv, int64_t thread, int64_t offset);
