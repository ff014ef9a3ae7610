// Updates of one triangle beside the threaded OpenBLAS and, in syrk's second ratio, beside our full product of the same
// size:   rank_k [N K]...
#include <random>
#include <string>

#include "bench/support/ratio.hpp"
#include "bench/support/rival.hpp"
#include "core/types.hpp"
#include "orvo/blas.h"

using namespace orvo::bench;

// Times syrk and syr2k against OpenBLAS, and syrk also against our own gemm. For each shape and
// precision, rank_k prepares one set of matrices and small factories that bind a routine to its
// arguments; line then compares two such bound calls. All of them write to the same C with beta
// zero, so no call depends on the result of another.
template <class T>
using syrk_type = void(const char*, const char*, const int64_t*, const int64_t*, const T*, const T*, const int64_t*,
                       const T*, T*, const int64_t*);
template <class T>
using syr2k_type = void(const char*, const char*, const int64_t*, const int64_t*, const T*, const T*, const int64_t*,
                        const T*, const int64_t*, const T*, T*, const int64_t*);
template <class T>
using gemm_type = void(const char*, const char*, const int64_t*, const int64_t*, const int64_t*, const T*, const T*,
                       const int64_t*, const T*, const int64_t*, const T*, T*, const int64_t*);

template <class T>
static void rank_k(int64_t n, int64_t k, syrk_type<T>* syrk, syr2k_type<T>* syr2k, gemm_type<T>* gemm) {
  constexpr char letter = orvo::scalar_traits<T>::letter;
  const auto other = [](const char* name) { return letter + std::string(name) + "_"; };
  std::vector<T> a(n * k), b(n * k), c(n * n);
  std::mt19937 random(1);
  for (T& x : a) x = T(orvo::real_of<T>(random() % 1000 / 500.0 - 1));
  // B is A in reverse order: different numbers of the same range, without drawing more.
  b.assign(a.rbegin(), a.rend());
  const T one(1), zero(0);
  // One triangle takes half the operations of the full product: with real numbers and n = k = 1000
  // that is 1 GF instead of 2.
  const double work = (orvo::is_complex<T> ? 4e-9 : 1e-9) * n * n * k;
  const auto line = [&](const char* name, const char* options, double flops, auto&& ours, auto&& theirs) {
    char what[80];
    snprintf(what, sizeof what, "%c%s %s %ld, %ld", letter, name, options, n, k);
    report(what, flops, "GF/s", compare(ours, theirs, 0.15));
  };
  for (const char* options : {"LN", "UT"}) {
    // A is n x k for N and k x n for T, so the leading dimension follows the number of rows. For n
    // = 100 and k = 3000 it is 100, then 3000.
    const int64_t ld = options[1] == 'N' ? n : k;
    const auto rank_1 = [&](syrk_type<T>* f) {
      // f is captured by value because it is a parameter of the factory and is gone when the
      // returned lambda runs. What is captured by reference lives until the end of the loop body.
      return [&, f] { f(options, options + 1, &n, &k, &one, a.data(), &ld, &zero, c.data(), &n); };
    };
    const auto rank_2 = [&](syr2k_type<T>* f) {
      return [&, f] { f(options, options + 1, &n, &k, &one, a.data(), &ld, b.data(), &ld, &zero, c.data(), &n); };
    };
    // The second factor is A again with the opposite transposition, which gives A A^T for N and
    // A^T A for T, both n x n like the result of syrk.
    const auto product = [&] {
      gemm(options + 1, options[1] == 'N' ? "T" : "N", &n, &n, &k, &one, a.data(), &ld, a.data(), &ld, &zero, c.data(),
           &n);
    };
    line("syrk", options, work, rank_1(syrk), rank_1(rival<syrk_type<T>>(other("syrk").c_str())));
    // The full product is credited with the work of one triangle, though it does twice as much.
    // The line thus compares the times for the same result, and a syrk as efficient as gemm would
    // need half the time.
    line("syrk (gemm)", options, work, rank_1(syrk), product);
    line("syr2k", options, 2 * work, rank_2(syr2k), rank_2(rival<syr2k_type<T>>(other("syr2k").c_str())));
  }
}

int main(int argc, char** argv) {
  std::vector<std::pair<int64_t, int64_t>> shapes;
  // Numbers are taken in pairs, and a last one without a partner is ignored.
  for (int i = 1; i + 1 < argc; i += 2) shapes.push_back({atoll(argv[i]), atoll(argv[i + 1])});
  if (shapes.empty()) shapes = {{100, 100}, {300, 300}, {1000, 1000}, {100, 3000}};
  for (const auto& [n, k] : shapes) {
#define MEASURE(p, T) rank_k<T>(n, k, orvo_blas_##p##syrk, orvo_blas_##p##syr2k, orvo_blas_##p##gemm);
    ORVO_FOR_EACH_PRECISION(MEASURE)
  }
}
