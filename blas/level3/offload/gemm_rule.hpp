// When a general matrix product asks for coprocessor cards
#pragma once

#include "core/types.hpp"

/// What ORVO_ZEP_THRESHOLDS_<P>GEMM says: off, no, false, never; on, yes, true, always; or three numbers M,N,K that the
/// sizes of a product must all exceed. Unset or anything else: large products ask.
struct gemm_offload_rule {
  enum { by_size, by_threshold, never, always } mode = by_size;
  int64_t m = 0, n = 0, k = 0;

  static gemm_offload_rule parse(const char* text);

  template <class T>
  bool wants_cards(char transa, int64_t m, int64_t n, int64_t k) const;
};
