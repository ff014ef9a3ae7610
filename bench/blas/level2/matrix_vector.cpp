// Matrix-vector operations beside the threaded OpenBLAS, in GB/s of matrix elements read, and written where they are.
// With arguments (dsyr2 8000) only the lines that contain them.
#include <cstring>
#include <string>

#include "bench/support/ratio.hpp"
#include "bench/support/rival.hpp"
#include "orvo/blas.h"

using namespace orvo::bench;

static std::vector<std::string> wanted;

/// Ours beside the routine of the same name: call(routine) calls either; `bytes` of the matrix pass the memory bus.
template <class Routine, class Call>
static void measure(const std::string& name, const std::string& size, double bytes, Routine* ours, Call&& call) {
  const std::string line = name + " " + size + " ";
  if (!std::all_of(wanted.begin(), wanted.end(), [&](auto& w) { return line.find(w + " ") != line.npos; })) return;
  auto* theirs = rival<Routine>((name.substr(0, name.find(' ')) + "_").c_str());
  report(line.c_str(), bytes * 1e-9, "GB/s", compare([&] { call(ours); }, [&] { call(theirs); }, 0.3));
}

static const int64_t one = 1;

template <class T, class Gemv, class Ger>
static void general(const std::string& p, Gemv* gemv, const char* ger_name, Ger* ger) {
  for (const auto& [m, n] :
       {std::pair<int64_t, int64_t>{200, 200}, {1000, 1000}, {8000, 8000}, {200000, 50}, {50, 200000}}) {
    std::vector<T> a(m * n, T(1)), x(std::max(m, n), T(1)), y(std::max(m, n));
    const T alpha(1), beta(0);
    const std::string size = std::to_string(m) + " x " + std::to_string(n);
    const double bytes = static_cast<double>(m * n * sizeof(T));
    for (const char trans : {'N', 'T'})
      measure(p + "gemv " + trans, size, bytes, gemv,
              [&](Gemv* f) { f(&trans, &m, &n, &alpha, a.data(), &m, x.data(), &one, &beta, y.data(), &one); });
    std::fill(y.begin(), y.end(), T(0));
    measure(p + ger_name, size, 2 * bytes, ger,
            [&](Ger* f) { f(&m, &n, &alpha, x.data(), &one, y.data(), &one, a.data(), &m); });
  }
}

/// A triangle of order n
template <class T, class Call>
static void triangular(Call&& call) {
  for (const int64_t n : {200, 1000, 2000, 8000}) {
    // small enough that repeated products and updates stay finite
    std::vector<T> a(n * n, T(1e-6)), x(n, T(1)), y(n, T(1));
    call(n, std::to_string(n), static_cast<double>(n * (n + 1) / 2 * sizeof(T)), a.data(), x.data(), y.data());
  }
}

template <class T, class Symv, class Syr, class Syr2>
static void symmetric(const std::string& p, Symv* symv, Syr* syr, Syr2* syr2) {
  triangular<T>([&](int64_t n, const std::string& size, double bytes, T* a, T* x, T* y) {
    const T alpha(1e-6), beta(0);
    for (const char uplo : {'U', 'L'}) {
      measure(p + "symv " + uplo, size, bytes, symv,
              [&](Symv* f) { f(&uplo, &n, &alpha, a, &n, x, &one, &beta, y, &one); });
      measure(p + "syr " + uplo, size, 2 * bytes, syr, [&](Syr* f) { f(&uplo, &n, &alpha, x, &one, a, &n); });
      measure(p + "syr2 " + uplo, size, 2 * bytes, syr2,
              [&](Syr2* f) { f(&uplo, &n, &alpha, x, &one, y, &one, a, &n); });
    }
  });
}

template <class T, class Trmv>
static void one_sided(const std::string& name, Trmv* trmv) {
  triangular<T>([&](int64_t n, const std::string& size, double bytes, T* a, T* x, T*) {
    for (const char uplo : {'U', 'L'})
      for (const char trans : {'N', 'T'})
        measure(name + " " + uplo + trans, size, bytes, trmv,
                [&](Trmv* f) { f(&uplo, &trans, "U", &n, a, &n, x, &one); });
  });
}

int main(int count, char** arguments) {
  wanted.assign(arguments + 1, arguments + count);
  general<float>("s", orvo_blas_sgemv, "ger", orvo_blas_sger);
  general<double>("d", orvo_blas_dgemv, "ger", orvo_blas_dger);
  general<orvo_complex8>("c", orvo_blas_cgemv, "geru", orvo_blas_cgeru);
  general<orvo_complex16>("z", orvo_blas_zgemv, "gerc", orvo_blas_zgerc);
  symmetric<float>("s", orvo_blas_ssymv, orvo_blas_ssyr, orvo_blas_ssyr2);
  symmetric<double>("d", orvo_blas_dsymv, orvo_blas_dsyr, orvo_blas_dsyr2);
  one_sided<float>("strmv", orvo_blas_strmv);
  one_sided<double>("dtrmv", orvo_blas_dtrmv);
  one_sided<orvo_complex8>("ctrmv", orvo_blas_ctrmv);
  one_sided<orvo_complex16>("ztrmv", orvo_blas_ztrmv);
  one_sided<double>("dtrsv", orvo_blas_dtrsv);
}
