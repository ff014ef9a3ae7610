// The general product on host and cards. Each strategy finishes its block of C, on the host where the card doesn't.
#pragma once

#include <optional>

#include "blas/level3/gemm/gemm_call.hpp"
#include "blas/level3/offload/gemm_plan.hpp"
#include "blas/level3/offload/two_slots.hpp"
#include "core/offload/kernel_args.hpp"

namespace orvo::offload {

/// The whole product, for a caller that has the cards. False, with nothing done, when they get no share of it.
template <class T>
bool share_gemm(const gemm_call<T>& call, const orvo_blas_ao_gemm_plan& plan);

template <class T>
void orvo_blas_gemm_ao_one_pass(int card, const gemm_call<T>& call);
/// For transb N
template <class T>
void orvo_blas_gemm_ao_col_chunks(int card, int64_t nb, const gemm_call<T>& call);
/// By row or column panels, as the plan says
template <class T>
void orvo_blas_gemm_ao_panels(int card, const orvo_blas_ao_gemm_plan& plan, const gemm_call<T>& call);

// --- what the strategies share

/// By the host driver
template <class T>
void multiply_on_host(const gemm_call<T>& call);

/// Queues C = alpha op(A) B for m x n x k elements. The read that fetches C brings beta.
template <class T>
bool launch_gemm(int card, char transa, int64_t m, int64_t n, int64_t k, T alpha, const card_matrix<T>& a,
                 int64_t a_column, const card_matrix<T>& b, int64_t b_column, const card_matrix<T>& c) {
  const orvo_blas_ao_gemm_kernel_args<T> arguments{transa, 'N', m, n, k, alpha, a.ld, b.ld, T(0), c.ld};
  return launch_kernel<T>(card, "orvo_blas_", "gemm_ao_worker", arguments,
                          {a.column(a_column), b.column(b_column), c.column()});
}

/// A and B, known to a card for its transfers: as one range where they overlap
class pinned_operands {
 public:
  template <class T>
  pinned_operands(int card, const gemm_call<T>& call) {
    const T* const a_end = call.a_at(call.m - 1, call.k - 1) + 1;
    const T* const b_end = call.b_at(call.k - 1, call.n - 1) + 1;
    constexpr std::less<const T*> before;
    if (before(call.a, b_end) && before(call.b, a_end)) {
      first_.emplace(card, std::min(call.a, call.b, before), std::max(a_end, b_end, before));
    } else {
      first_.emplace(card, call.a, a_end);
      second_.emplace(card, call.b, b_end);
    }
  }

 private:
  std::optional<card_registration> first_, second_;
};

}  // namespace orvo::offload
