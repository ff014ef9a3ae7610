// How many threads factor a panel. Each is to have about as long a part of the reflectors as there are reflectors; if
// the budget is too large for that, dynamic mode may lower it, and otherwise one thread does the work.
#pragma once

#include "core/range.hpp"
#include "core/types.hpp"

namespace orvo {

struct panel_budget {
  int64_t threads;
  bool dynamic;

  constexpr int64_t lowered_to(int64_t fewer) const { return dynamic && fewer > 1 && fewer < threads ? fewer : 1; }
};

constexpr int64_t geqrf_pf_threads(int64_t m, int64_t n, panel_budget budget) {
  return n < m / budget.threads ? budget.threads : budget.lowered_to(ceil_div(m, n) - 1);
}

constexpr int64_t geqrf_pfnr_threads(int64_t m, int64_t n, int64_t lwork, int64_t budget) {
  return m / budget > std::min(m, n) && budget * n <= lwork ? budget : 1;
}

constexpr int64_t geqlf_pf_threads(int64_t m, int64_t n, int64_t lwork, panel_budget budget) {
  budget.threads = std::clamp<int64_t>((lwork + 1) / n, 1, budget.threads);
  return n <= m / budget.threads ? budget.threads : budget.lowered_to(m / n);
}

template <class T>
constexpr int64_t gelqf_pf_threads(int64_t m, int64_t n, int64_t lwork, panel_budget budget) {
  budget.threads = std::clamp<int64_t>((lwork - n) / m, 1, budget.threads);
  if (m >= n) return 1;
  if constexpr (is_complex<T>) {
    const int64_t rows = std::min<int64_t>(m, 32);
    return rows < n / budget.threads ? budget.threads : budget.lowered_to(n / rows);
  } else {
    constexpr int64_t too_few_columns = 16;
    if (m < n / budget.threads) return budget.threads;
    const int64_t fewer = budget.lowered_to(ceil_div(n, m) - 1);
    return n / fewer > too_few_columns ? fewer : 1;
  }
}

}  // namespace orvo
