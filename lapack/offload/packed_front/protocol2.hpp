// Protocol 2 of the packed fronts, as the entry of protocol 1 calls it.
#pragma once

#include "core/lapack/cholesky/packed_front.hpp"

namespace orvo {

/// How both protocols tell a failure in the course of the elimination from one in their set-up:   -106 -> -1060
constexpr int64_t failure_while_running(int64_t status) { return 10 * status; }

}  // namespace orvo

/// Eliminates the first ncolm columns with the whole front on one card, in panels of nb columns; 0 < ncolm <= n and
/// 1 < nb < n. The caller holds the card_session. Returns a status of orvo/offload.h.
template <class T>
int64_t orvo_lapack_ao_spffrt_v2(orvo::front_form form, int card, T* ap, int64_t n, int64_t ncolm, int64_t nb);
