/*
 * Reads a setting's text into a rule and then answers from it, for one product at a time, whether
 * the sizes justify the cards. Limits must be strictly exceeded.
 */
#include "blas/level3/offload/gemm_rule.hpp"

#include <strings.h>

#include <cstdio>

gemm_offload_rule gemm_offload_rule::parse(const char* text) {
  for (const char* word : {"off", "no", "false", "never"})
    if (strcasecmp(text, word) == 0) return {never};
  for (const char* word : {"on", "yes", "true", "always"})
    if (strcasecmp(text, word) == 0) return {always};
  long long m, n, k;
  // Fewer than three numbers fall through to the default rule.
  if (sscanf(text, "%lld,%lld,%lld", &m, &n, &k) == 3) return {by_threshold, m, n, k};
  return {};
}

template <class T>
bool gemm_offload_rule::wants_cards(char transa, int64_t m_, int64_t n_, int64_t k_) const {
  switch (mode) {
    case never: return false;
    case always: return true;
    case by_threshold: return m_ > m && n_ > n && k_ > k;
    default: break;
  }
  // Double precision with A untransposed asks from 1281 x 1281 with k = 257; exactly 1280 stays on
  // the host.
  const int64_t least = std::is_same_v<T, double> && orvo::upper(transa) == 'N' ? 1280 : 2048;
  return m_ > least && n_ > least && k_ > 256;
}

#define INSTANTIATE(p, T) template bool gemm_offload_rule::wants_cards<T>(char, int64_t, int64_t, int64_t) const;
ORVO_FOR_EACH_PRECISION(INSTANTIATE)
