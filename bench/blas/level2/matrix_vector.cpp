// Matrix-vector operations beside the threaded OpenBLAS, in GB/s of matrix elements read and written.
#include "bench/support/ratio.hpp"
#include "bench/support/rival.hpp"
#include "orvo/blas.h"

using namespace orvo::bench;

template <class T>
using gemv_type = void(const char*, const int64_t*, const int64_t*, const T*, const T*, const int64_t*, const T*,
                       const int64_t*, const T*, T*, const int64_t*);

template <class T>
static void gemv(const char* name, gemv_type<T>* ours) {
  gemv_type<T>* theirs = rival<gemv_type<T>>((name + std::string("_")).c_str());
  for (const auto& [m, n] :
       {std::pair<int64_t, int64_t>{200, 200}, {1000, 1000}, {8000, 8000}, {200000, 50}, {50, 200000}}) {
    std::vector<T> a(m * n, T(1)), x(std::max(m, n), T(1)), y(std::max(m, n));
    const int64_t one = 1;
    const T alpha(1), beta(0);
    for (const char trans : {'N', 'T'}) {
      const auto call = [&](gemv_type<T>* f) {
        f(&trans, &m, &n, &alpha, a.data(), &m, x.data(), &one, &beta, y.data(), &one);
      };
      char what[80];
      snprintf(what, sizeof what, "%s %c %ld x %ld", name, trans, m, n);
      report(what, m * n * sizeof(T) * 1e-9, "GB/s", compare([&] { call(ours); }, [&] { call(theirs); }, 0.4));
    }
  }
}

int main() {
  gemv<float>("sgemv", orvo_blas_sgemv);
  gemv<double>("dgemv", orvo_blas_dgemv);
  gemv<std::complex<float>>("cgemv", orvo_blas_cgemv);
  gemv<std::complex<double>>("zgemv", orvo_blas_zgemv);
}
