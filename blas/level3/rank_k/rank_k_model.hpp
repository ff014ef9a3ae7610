// For small results and a long depth: does the team finish an update of one triangle earlier when every thread takes a
// part of the depth? Regression trees fitted to measurements of each operation.
//
// They were measured on the processors before those with AVX-512. All plans but the many-core ones ask them; with this
// core's own kernels the depth is also divided where layers_pay (layered_product.hpp) says so.
#pragma once

#include "blas/level3/rank_k/rank_k_plan.hpp"

/// The answer is yes from 0.5 on. The sizes are doubles: the trees are linear forms of them.
template <class T>
double rank_k_depth_model(blas_op op, double n, double k);

template <>
inline double rank_k_depth_model<float>(blas_op op, double n, double k) {
  if (!rank_k_has_two_products(op)) return -0.5 * n - 0.5 * k <= -3707 ? 1 : -0.00073 * n + 0.4479 + 0.00014 * k;
  if (0.98189 * n - 0.18944 * k > -75.74316) return 0;
  if (-2 * n - 1.5 * k <= -1856 || n <= 45) return 1;
  return n <= 103 ? 0.01233 * n + 2.80089 - 0.00346 * k : 0.22301 * n + 0.00021 - 0.02159 * k;
}

template <>
inline double rank_k_depth_model<double>(blas_op op, double n, double k) {
  if (!rank_k_has_two_products(op)) {
    if (2 * n - 0.5 * k <= -386) return n <= 346 ? 1 : 0;
    if (k <= 1096) return n <= 34 ? 0.02795 * n - 0.80329 + 0.00091 * k : 0;
    return -0.00323 * n + 1.11849 + 0.00007 * k;
  }
  if (2 * n - 0.5 * k <= -529) return n <= 319 ? 1 : 3.19208 - 0.00777 * n;
  if (-0.5 * n - 0.5 * k <= -786) return 0.99217 - 0.00317 * n + 0.00013 * k;
  return n <= 45 ? 0.01567 * n - 0.66186 + 0.00083 * k : 0;
}

template <>
inline double rank_k_depth_model<std::complex<float>>(blas_op op, double n, double k) {
  if (rank_k_has_two_products(op)) {
    if (2 * n - 0.5 * k <= -504) return k <= 1332 ? 2.60787 - 0.01334 * n - 0.00103 * k : 1.2642 - 0.00221 * n;
    return n <= 45 ? 0.00955 * n - 0.53425 + 0.00097 * k : 0;
  }
  if (op == blas_op::herk && 2 * n - 0.5 * k <= -388) {
    if (2.5 * n - 2 * k <= -2292) return -0.00223 * n + 1.2601;
    return n <= 45 ? 0.02958 * n + 0.6168 - 0.00065 * k : 0.10896 * n - 11.28921 + 0.00368 * k;
  }
  if (op != blas_op::herk && 2 * n - 0.5 * k <= -386) return n <= 346 ? 1 : 0;
  if (2.5 * n - 0.5 * k > -205) return 0;
  return op == blas_op::herk ? 0.00011 * n - 0.23719 + 0.00066 * k : 0.00305 * n + 0.14172 - 0.00005 * k;
}

template <>
inline double rank_k_depth_model<std::complex<double>>(blas_op op, double n, double k) {
  if (rank_k_has_two_products(op)) {
    if (-1.5 * n - k <= -2001) return n <= 244 || k > 9209 ? 1 : 0;
    return -2.5 * n - 0.5 * k <= -491 ? -0.00138 * n + 0.2295 + 0.00038 * k : -0.00031 * n - 0.15678 + 0.0009 * k;
  }
  if (op == blas_op::herk) {
    if (2 * n - 0.5 * k > -191) return 0;
    return n <= 244 ? 1 : k <= 8475 ? 0 : 0.00008 * n - 8.48098 + 0.00097 * k;
  }
  if (1.5 * n - 0.5 * k > -241) return 0;
  if (n <= 244) return -1.5 * n - 2 * k <= -1724 ? 1 : 0.01962 * n + 0.34116;
  return k <= 6961 ? 0 : -0.00007 * n - 2.72947 + 0.00035 * k;
}
