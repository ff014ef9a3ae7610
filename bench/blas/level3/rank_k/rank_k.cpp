// Updates of one triangle beside the threaded OpenBLAS and, in the lines with (gemm), beside our full product of the
// same size:   rank_k [N K]...
#include <random>
#include <string>

#include "bench/support/ratio.hpp"
#include "bench/support/rival.hpp"
#include "core/types.hpp"
#include "orvo/blas.h"

using namespace orvo::bench;

// R: the type of the factors, of which rank-2k updates have only beta in it
template <class T, class R>
using rank_k_type = void(const char*, const char*, const int64_t*, const int64_t*, const R*, const T*, const int64_t*,
                         const R*, T*, const int64_t*);
// her2k has a complex alpha but a real beta, hence the two types. With R equal to T this is also
// the type of syr2k.
template <class T, class R>
using rank_2k_type = void(const char*, const char*, const int64_t*, const int64_t*, const T*, const T*, const int64_t*,
                          const T*, const int64_t*, const R*, T*, const int64_t*);
template <class T>
using gemm_type = void(const char*, const char*, const int64_t*, const int64_t*, const int64_t*, const T*, const T*,
                       const int64_t*, const T*, const int64_t*, const T*, T*, const int64_t*);

/// `names` are those of the two updates; `transposed` is "T" or "C".
template <class T, class R>
static void measure(int64_t n, int64_t k, rank_k_type<T, R>* rank_k, rank_2k_type<T, R>* rank_2k, gemm_type<T>* gemm,
                    const char* const (&names)[2], const std::string& transposed) {
  constexpr char letter = orvo::scalar_traits<T>::letter;
  const auto other = [](const char* name) { return letter + std::string(name) + "_"; };
  std::vector<T> a(n * k), b(n * k), c(n * n);
  std::mt19937 random(1);
  // Complex elements get a zero imaginary part, as only a real number is drawn.
  for (T& x : a) x = T(orvo::real_of<T>(random() % 1000 / 500.0 - 1));
  b.assign(a.rbegin(), a.rend());
  const T one(1), zero(0);
  // herk takes both factors as real numbers, her2k only beta. For the symmetric updates R is T,
  // and these equal one and zero.
  const R real_one(1), real_zero(0);
  // Counts one triangle: n * n * k multiplications and additions together for real numbers, 4
  // times that for complex ones.
  const double work = (orvo::is_complex<T> ? 4e-9 : 1e-9) * n * n * k;
  const auto line = [&](const std::string& name, const std::string& options, double flops, auto&& ours, auto&& theirs) {
    char what[80];
    snprintf(what, sizeof what, "%c%s %s %ld, %ld", letter, name.c_str(), options.c_str(), n, k);
    report(what, flops, "GF/s", compare(ours, theirs, 0.15));
  };
  // The options become "LN" and then "UT" or "UC". The strings belong to the list, which lives as
  // long as the loop, so the pointers taken into them below stay valid for each timed call.
  for (const std::string& options : {std::string("LN"), "U" + transposed}) {
    const char *uplo = options.data(), *trans = uplo + 1;
    const bool plain = *trans == 'N';
    // The stored A has n rows when it is used plainly and k otherwise. For n = 350 and k = 20000
    // this gives 350, then 20000.
    const int64_t ld = plain ? n : k;
    const auto update = [&](rank_k_type<T, R>* f) {
      // The routine is held by value, since the parameter f ends with the call of update while the
      // returned lambda is run later by compare.
      return [&, f] { f(uplo, trans, &n, &k, &real_one, a.data(), &ld, &real_zero, c.data(), &n); };
    };
    const auto update_2 = [&](rank_2k_type<T, R>* f) {
      return [&, f] { f(uplo, trans, &n, &k, &one, a.data(), &ld, b.data(), &ld, &real_zero, c.data(), &n); };
    };
    const auto product = [&] {
      // The second factor is the same A with the opposite option: A A^T or A A^H in the plain
      // case, otherwise A^T A or A^H A. The conjugated form is needed beside herk so that both
      // sides compute the same matrix.
      gemm(trans, plain ? transposed.data() : "N", &n, &n, &k, &one, a.data(), &ld, a.data(), &ld, &zero, c.data(), &n);
    };
    line(names[0], options, work, update(rank_k), update(rival<rank_k_type<T, R>>(other(names[0]).c_str())));
    // Both sides are credited with the work of a triangle, so this compares times for the same
    // result. gemm also computes the other half, and an update of equal efficiency would take
    // about half as long.
    line(names[0] + std::string(" (gemm)"), options, work, update(rank_k), product);
    line(names[1], options, 2 * work, update_2(rank_2k), update_2(rival<rank_2k_type<T, R>>(other(names[1]).c_str())));
  }
}

int main(int argc, char** argv) {
  std::vector<std::pair<int64_t, int64_t>> shapes;
  for (int i = 1; i + 1 < argc; i += 2) shapes.push_back({atoll(argv[i]), atoll(argv[i + 1])});
  if (shapes.empty())
    shapes = {{100, 100}, {300, 300}, {1000, 1000}, {100, 3000}, {350, 20000}, {1000, 20000}, {3000, 30}};
  for (const auto& [n, k] : shapes) {
// syrk and syr2k exist in all precisions and take factors of the element type, hence T twice.
#define SYMMETRIC(p, T) \
  measure<T, T>(n, k, orvo_blas_##p##syrk, orvo_blas_##p##syr2k, orvo_blas_##p##gemm, {"syrk", "syr2k"}, "T");
// Only the complex precisions have these updates. R is the real type that belongs to T, and "C"
// asks for the conjugate transpose.
#define HERMITIAN(p, T)                                                                              \
  measure<T, orvo::real_of<T>>(n, k, orvo_blas_##p##herk, orvo_blas_##p##her2k, orvo_blas_##p##gemm, \
                               {"herk", "her2k"}, "C");
    ORVO_FOR_EACH_PRECISION(SYMMETRIC)
    ORVO_FOR_EACH_COMPLEX(HERMITIAN)
  }
}
