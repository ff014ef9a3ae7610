// For small results and a long depth: does the team finish earlier when every thread takes a part of the depth of the
// whole product? Regression trees fitted to measurements, one for each precision and for small and large teams.
//
// They were measured on the processors before those with AVX-512, and all plans but the many-core ones ask them. On
// the usual road no plan is made: layers_pay (layered_product.hpp) decides.
#pragma once

#include "core/types.hpp"

/// The answer is yes from 0.5 on. The sizes are doubles: the trees are linear forms of them.
template <class T>
double gemm_depth_model(bool large_team, double m, double n, double k);

template <>
inline double gemm_depth_model<float>(bool large_team, double m, double n, double k) {
  if (!large_team) {
    if (0.8 * (m - k) + 2.4 * n <= -193)
      return -3.8 * m - 2.1 * n - 1.8 * k <= -1354 ? 1 : 0.96361 + 0.00132 * m - 0.01133 * n + 0.00029 * k;
    if (6.2 * n + m > 321) return 0;
    return -15.1 * m - 0.06667 * n + 0.5 * k <= -173.33333 ? 0.04244 * m - 0.11327 - 0.01209 * n - 0.00044 * k : 1;
  }
  if (n <= 64)
    return -31.6 * m - 0.8 * n <= -538 ? 1.16536 + 0.00008 * m - 0.0158 * n + 0.00004 * k
                                       : -0.00135 - 0.0216 * m + 0.00636 * n + 0.00342 * k;
  if (-0.1 * m + 1.6 * n > 397) return 0.15784 - 0.00036 * m - 0.00088 * n + 0.00015 * k;
  return m <= 256 ? -0.34264 - 0.00144 * m + 0.00166 * n + 0.00026 * k
                  : -1.4051 + 0.00266 * m + 0.00384 * n + 0.0001 * k;
}

template <>
inline double gemm_depth_model<double>(bool large_team, double m, double n, double k) {
  if (!large_team) {
    if (n <= 32)
      return m - 1.8 * n <= 166 ? -0.00053 * m + 1.27696 - 0.0422 * n + 0.0002 * k
                                : -0.00167 * m + 1.41229 - 0.02621 * n + 0.00008 * k;
    if (3.7 * m + 3.5 * n - 0.8 * k <= -283) return n <= 48 ? -0.00087 * m + 2.29689 - 0.03915 * n + 0.00009 * k : 1;
    return 0.00053 * m - 0.0289 - 0.0006 * n + 0.0003 * k;
  }
  if (-0.2 * m + 2.2 * n <= 199)
    return -11.1 * m - 13.4 * n <= -747.5 ? -0.00095 * m + 1.04196 - 0.01598 * n + 0.00009 * k
                                          : 0.00881 * m - 0.44729 + 0.01897 * n + 0.00107 * k;
  if (0.1 * m + 2.9 * n - 0.8 * k > -2301) return 0;
  return 1.1 * m - 0.6 * n <= 153.5 ? -0.00074 * m - 0.18162 + 0.00218 * n + 0.0001 * k
                                    : 0.00025 * m - 0.22174 - 0.00101 * n + 0.00008 * k;
}

template <>
inline double gemm_depth_model<std::complex<float>>(bool large_team, double m, double n, double k) {
  if (!large_team) {
    if (0.2 * m + n > 58) return 0.01667 * m + 3.36095 * n - 0.8 * k <= -795.4 ? 1 : 0;
    if (-0.2 * m - 4.6 * n <= -173) return -0.00499 * m + 2.00876 - 0.0476 * n + 0.00067 * k;
    return -8.5 * m - 6.4 * n - 0.2 * k <= -451 ? -0.00116 * m + 1.20578 - 0.03168 * n + 0.00013 * k
                                                : -0.04459 * m + 1.89028 - 0.04045 * n + 0.0003 * k;
  }
  if (n > 36) return -0.00076 * m - 0.05141 + 0.00009 * n + 0.0001 * k;
  if (3.4 * m + 1.1 * n - 0.8 * k <= -558.33333) return 1;
  if (-1.7 * m - 4.8 * n <= -197) return -0.00851 * m - 0.05779 - 0.00176 * n + 0.00121 * k;
  return -2.6 * m + 15.6 * n - 0.8 * k <= -382 ? -0.02146 * m + 1.36949 - 0.03195 * n + 0.00055 * k
                                               : -0.0279 * m + 1.61746 - 0.00022 * n - 0.00041 * k;
}

template <>
inline double gemm_depth_model<std::complex<double>>(bool large_team, double m, double n, double k) {
  if (!large_team) {
    if (n <= 32)
      return -6.86667 * m - 19.4 * n - 0.6 * k <= -748.33333 ? 0.93857 + 0.00087 * m - 0.0248 * n + 0.00005 * k
                                                             : 1.76104 - 0.04956 * m - 0.03524 * n + 0.00083 * k;
    if (4.9 * m + 2.9 * n - 0.8 * k > -225) return 0;
    return 0.05 * m + 2.75 * n <= 139.91667 ? 2.20608 + 0.00064 * m - 0.03792 * n + 0.00002 * k
                                            : 1.01343 - 0.00336 * m - 0.00109 * n + 0.00015 * k;
  }
  if (n > 40) return 0;
  if (-0.8 * n - 1.6 * k > -417) return 2.43131 - 0.07247 * m - 0.02543 * n + 0.00047 * k;
  if (1.2 * m + n <= 51) return 1.14401 - 0.0082 * m - 0.05263 * n + 0.00021 * k;
  return 1.6 * m - 4.4 * n - 0.8 * k <= -2148 ? 1 : -0.20253 - 0.00381 * m + 0.00322 * n + 0.00063 * k;
}
