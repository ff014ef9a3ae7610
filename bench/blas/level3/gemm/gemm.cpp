// General matrix products beside the threaded OpenBLAS:   gemm [letters, default sdcz] [largest order, default 2000]
#include <string>

#include "bench/support/ratio.hpp"
#include "bench/support/rival.hpp"
#include "core/types.hpp"
#include "orvo/blas.h"
#include "orvo/serv.h"

using namespace orvo::bench;

// Times full products for each requested precision over squares, thin and flat shapes, deep
// products with a small result, and very shallow ones. main picks the precisions by letter and
// gives measure_all our routine, which calls measure for each shape; measure allocates the
// matrices, looks up the rival and runs both routines through one lambda. The shared type
// gemm_routine is what lets that lambda take either side. Since beta is zero, each call overwrites
// C and repetitions don't build on each other.
template <class T>
using gemm_routine = void(const char*, const char*, const int64_t*, const int64_t*, const int64_t*, const T*, const T*,
                          const int64_t*, const T*, const int64_t*, const T*, T*, const int64_t*);

/// C = op(A) B, where op(A) is A, or A^T for 'T'
template <class T>
static void measure(char letter, gemm_routine<T>* ours, int64_t m, int64_t n, int64_t k, char transa = 'N') {
  const std::vector<T> a(m * k, T(0.5)), b(k * n, T(0.25));
  std::vector<T> c(m * n);
  const T one = 1, zero = 0;
  // The stored A has m rows, or k rows when it is used transposed: for 10 x 10 x 20000 with T it
  // is 20000 x 10 and lda is 20000. The number of elements is m * k either way.
  const int64_t lda = transa == 'N' ? m : k;
  const auto run = [&](gemm_routine<T>* gemm) {
    gemm(&transa, "N", &m, &n, &k, &one, a.data(), &lda, b.data(), &k, &zero, c.data(), &m);
  };
  auto* theirs = rival<gemm_routine<T>>((std::string(1, letter) + "gemm_").c_str());
  const std::string name = std::string(1, letter) + "gemm " + (transa == 'N' ? "" : "A^T B ") + std::to_string(m) +
                           " x " + std::to_string(n) + " x " + std::to_string(k);
  // A real step is one multiplication and one addition, 2 operations; a complex one is 8. A real
  // product of order 1000 thus counts as 2 GF.
  report(name.c_str(), (orvo::is_complex<T> ? 8e-9 : 2e-9) * m * n * k, "GF/s",
         compare([&] { run(ours); }, [&] { run(theirs); }, 0.3));
}

template <class T>
static void measure_all(char letter, gemm_routine<T>* ours, int64_t largest) {
  // The limit applies to the squares only; the shapes below are measured whatever it is. With the
  // default of 2000 the last order is skipped.
  for (const int64_t n : {64, 100, 150, 200, 300, 500, 1000, 2000, 4000})
    if (n <= largest) measure(letter, ours, n, n, n);
  measure(letter, ours, 4000, 40, 4000);
  measure(letter, ours, 40, 4000, 4000);
  for (const int64_t rows : {2, 16, 100}) measure(letter, ours, rows, 3000, 3000);
  measure(letter, ours, 300, 300, 20000);
  for (const int64_t n : {10, 100, 700}) measure(letter, ours, n, n, 20000, 'T');
  for (const int64_t depth : {2, 4, 7})
    for (const int64_t n : {200, 2000}) measure(letter, ours, n, n, depth);
}

int main(int argc, char** argv) {
  const std::string letters = argc > 1 ? argv[1] : "sdcz";
  // atoll gives 0 for text that is no number, which would leave out all squares.
  const int64_t largest = argc > 2 ? atoll(argv[2]) : 2000;
// The letters are a set: their order does not matter, and the sequence of the lines is that of the
// precision list.
#define MEASURE(p, T) \
  if (letters.find(#p) != std::string::npos) measure_all<T>(#p[0], orvo_blas_##p##gemm, largest);
  ORVO_FOR_EACH_PRECISION(MEASURE)
}
