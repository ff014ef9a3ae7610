// The variants of the matrix products beside what they stand for; a ratio above 1 says that the variant pays.
//   variants [batch] [3m] [pack] [mixed] [ptrmm]      (default: all)
#include <algorithm>
#include <string>

#include "bench/support/ratio.hpp"
#include "bench/support/rival.hpp"
#include "core/types.hpp"
#include "orvo/blas.h"
#include "orvo/serv.h"

using namespace orvo::bench;

// Measures whether special forms of the matrix product are worth using: batches, the 3m product,
// packed operands, a real factor with a complex one, and packed triangles. Each function builds
// its matrices, binds the variant and its plain equivalent as two lambdas and gives the comparison
// to line, with the variant first. Both sides are credited with the same work even where they
// compute differently, so the ratio is one of times. main runs the parts named on the command
// line, independently of one another.
template <class T>
using gemm_routine = void(const char*, const char*, const int64_t*, const int64_t*, const int64_t*, const T*, const T*,
                          const int64_t*, const T*, const int64_t*, const T*, T*, const int64_t*);

/// `what` is a format for the sizes.
template <class... Sizes>
static void line(const char* what, double work, const comparison& c, Sizes... sizes) {
  // The sizes go to snprintf as they are, so their number and types must fit the format; batch and
  // others pass the routine's name among them. Text beyond 99 characters is cut off.
  char text[100];
  snprintf(text, sizeof text, what, sizes...);
  report(text, 1e-9 * work, "GF/s", c);
}

/// 10,000 small products: the whole team beside one thread
template <class T, class Batch>
static void batch(const char* name, Batch* routine, int64_t n) {
  const int64_t groups = 1, count = 10000;
  // One block holds all A, then all B, then all C. For n = 4 a matrix has 16 elements, so b[0]
  // begins at element 160000 and c[0] at 320000. Each product has a C of its own, so the products
  // can run side by side.
  std::vector<T> memory(3 * count * n * n, T(0.5));
  std::vector<T*> a(count), b(count), c(count);
  for (int64_t i = 0; i < count; ++i) {
    a[i] = &memory[i * n * n];
    b[i] = a[i] + count * n * n;
    c[i] = b[i] + count * n * n;
  }
  const T one = 1, zero = 0;
  constexpr int calls = 5;  // in a row, so that a team stays awake
  const auto run = [&](int threads) {
    // 0 stands for the whole team and 1 for the calling thread alone. The setting is made within
    // the timed call because compare runs the two sides in its own order.
    orvo_serv_set_num_threads_local(threads);
    for (int i = 0; i < calls; ++i)
      routine("N", "N", &n, &n, &n, &one, a.data(), &n, b.data(), &n, &zero, c.data(), &n, &groups, &count, 0);
  };
  // Counts all 5 calls: for real matrices of order 4, 5 * 10000 * 2 * 64 = 6.4 million operations.
  line("%s of 10000 x %ld, team / one thread", (orvo::is_complex<T> ? 8.0 : 2.0) * calls * count * n * n * n,
       compare([&] { run(0); }, [&] { run(1); }), name, n);
  // The last run may have been the one with a single thread, and that setting would carry over to
  // the measurements that follow.
  orvo_serv_set_num_threads_local(0);
}

/// 200 products with one B, beside the same with a copy of it for each
template <class T, class Batch>
static void one_b(const char* name, Batch* routine, int64_t n) {
  const int64_t groups = 1, count = 200, size = n * n;
  std::vector<T> memory(3 * count * size, T(0.5));
  std::vector<T*> a(count), copies(count), c(count);
  for (int64_t i = 0; i < count; ++i) {
    a[i] = &memory[i * size];
    copies[i] = a[i] + count * size;
    c[i] = copies[i] + count * size;
  }
  // All 200 pointers lead to the first B. Both sides make the same call with equal numbers, so
  // they differ only in whether the pointers coincide.
  const std::vector<T*> one(count, copies[0]);
  const T alpha = 1, beta = 0;
  const auto run = [&](const std::vector<T*>& b) {
    // b refers to one of the two pointer vectors of the enclosing function, which outlive the
    // lambda. A temporary vector must not be passed here.
    return [&] {
      routine("N", "N", &n, &n, &n, &alpha, a.data(), &n, b.data(), &n, &beta, c.data(), &n, &groups, &count, 0);
    };
  };
  line("%s of 200 x %ld, one B / a B each", (orvo::is_complex<T> ? 8.0 : 2.0) * count * size * n,
       compare(run(one), run(copies)), name, n);
}

template <class T>
static void three_products(const char* name, gemm_routine<T>* gemm3m, gemm_routine<T>* gemm, int64_t n) {
  std::vector<T> a(n * n, T(0.5, 0.25)), b(a), c(n * n);
  const T one = 1, zero = 0;
  const auto run = [&](gemm_routine<T>* routine) {
    return [&, routine] { routine("N", "N", &n, &n, &n, &one, a.data(), &n, b.data(), &n, &zero, c.data(), &n); };
  };
  // Both sides count the 8 operations per step of the ordinary complex product. The 3m method
  // needs three real products instead of four, about 6 per step besides its additions, so its
  // figure is a rate for the result and not for the arithmetic done.
  line("%s / gemm %ld", 8.0 * n * n * n, compare(run(gemm3m), run(gemm)), name, n);
}

// Overloads chosen by the type of an unused argument: letter_of(double()) gives 'd', and
// gemm_of(double()) the matching routine. This lets the template packed reach functions whose
// names contain the precision. They exist for the real types only, so packed cannot be used with
// complex ones.
#define NAME(p, T)                                                 \
  constexpr char letter_of(T) { return #p[0]; }                    \
  constexpr auto gemm_of(T) { return orvo_blas_##p##gemm; }        \
  constexpr auto alloc_of(T) { return orvo_blas_##p##gemm_alloc; } \
  constexpr auto free_of(T) { return orvo_blas_##p##gemm_free; }   \
  constexpr auto pack_of(T) { return orvo_blas_##p##gemm_pack; }   \
  constexpr auto compute_of(T) { return orvo_blas_##p##gemm_compute; }
ORVO_FOR_EACH_REAL(NAME)

/// Each side packed once and used with the other one as it is, beside the plain product and that of OpenBLAS
template <class T>
static void packed(const char* letters, int64_t m, int64_t n, int64_t k, int64_t padding) {
  // The leading dimension is the number of stored rows plus the padding: with NN, m = 1000 and a
  // padding of 24 it is 1024. For T the stored rows are k for A and n for B. The larger of the two
  // sizes as the number of columns below covers both cases.
  const int64_t lda = (letters[0] == 'N' ? m : k) + padding, ldb = (letters[1] == 'N' ? k : n) + padding;
  std::vector<T> a(lda * std::max(m, k), T(0.5)), b(ldb * std::max(k, n), T(0.25)), c(m * n);
  const T one = 1, zero = 0;
  const auto plain = [&](gemm_routine<T>* gemm) {
    return [&, gemm] {
      gemm(letters, letters + 1, &m, &n, &k, &one, a.data(), &lda, b.data(), &ldb, &zero, c.data(), &m);
    };
  };
  const char type = letter_of(T());
  auto* const openblas = rival<gemm_routine<T>>((std::string(1, type) + "gemm_").c_str());
  for (const char side : {'A', 'B'}) {
    T* const kept = alloc_of(T())(&side, &m, &n, &k);
    const bool is_a = side == 'A';
    // letters + !is_a points to the letter of the side being packed, the first for A and the
    // second for B. The factor is given here because the later compute call has no argument for
    // it. Packing lies outside the timed lambda, so its cost is not in the figures.
    pack_of(T())(&side, letters + !is_a, &m, &n, &k, &one, is_a ? a.data() : b.data(), is_a ? &lda : &ldb, kept);
    const auto compute = [&] {
      // "P" marks the side that is already packed; the other one keeps its own letter and is read
      // from the plain matrix.
      compute_of(T())(is_a ? "P" : letters, is_a ? letters + 1 : "P", &m, &n, &k, is_a ? kept : a.data(), &lda,
                      is_a ? b.data() : kept, &ldb, &zero, c.data(), &m);
    };
    const char* const text = "%cgemm packed %c / %s %s %ld x %ld x %ld";
    line(text, 2.0 * m * n * k, compare(compute, plain(gemm_of(T())), 0.1), type, side, "plain", letters, m, n, k);
    line(text, 2.0 * m * n * k, compare(compute, plain(openblas), 0.1), type, side, "OpenBLAS", letters, m, n, k);
    // The buffer came from the library's own alloc routine and goes back to its counterpart, after
    // both comparisons have used it.
    free_of(T())(kept);
  }
}

template <class T>
static void packed_all() {
  for (const char* letters : {"NN", "TT"}) {
    for (const int64_t few : {8, 16, 64}) {
      packed<T>(letters, 1000, few, 1000, 24);
      packed<T>(letters, few, 1000, 1000, 24);
    }
    packed<T>(letters, 1000, 1000, 1000, 24);
    packed<T>(letters, 2048, 2048, 2048, 0);
  }
}

/// A real A beside the same numbers as a complex one
static void mixed(int64_t n) {
  std::vector<double> real(n * n, 0.5);
  std::vector<orvo_complex16> a(n * n, 0.5), b(a), c(a);
  const orvo_complex16 one = 1, zero = 0;
  // A real number times a complex one, added up, takes 4 operations. zgemm is credited with the
  // same, though it does 8 per step on the same values.
  line(
      "dzgemm / zgemm %ld", 4.0 * n * n * n,
      compare([&] { orvo_blas_dzgemm("N", "N", &n, &n, &n, &one, real.data(), &n, b.data(), &n, &zero, c.data(), &n); },
              [&] { orvo_blas_zgemm("N", "N", &n, &n, &n, &one, a.data(), &n, b.data(), &n, &zero, c.data(), &n); }),
      n);
}

static void packed_triangle(int64_t n, int64_t count) {
  // The square holds more than the n * (n + 1) / 2 elements of the packed form, so one array
  // serves both calls. It is all zeros and the diagonal counts as 1, so the product leaves B as it
  // is and repetitions cannot make it grow.
  std::vector<double> a(n * n), b(n * count, 0.5);
  const double one = 1;
  line("dptrmm / dtrmm %ld, %ld", 1.0 * n * n * count,
       compare([&] { orvo_blas_dptrmm("L", "L", "N", "U", &n, &count, &one, a.data(), b.data(), &n); },
               [&] { orvo_blas_dtrmm("L", "L", "N", "U", &n, &count, &one, a.data(), &n, b.data(), &n); }),
       n, count);
}

int main(int argc, char** argv) {
  const auto wanted = [&](const char* part) {
    // An argument must equal the name of a part entirely. The std::string makes find compare the
    // text and not the pointers.
    return argc == 1 || std::find(argv + 1, argv + argc, std::string(part)) != argv + argc;
  };
  if (wanted("batch")) {
    for (const int64_t n : {4, 16, 50}) batch<double>("dgemm_batch", orvo_blas_dgemm_batch, n);
    batch<float>("sgemm_batch", orvo_blas_sgemm_batch, 16);
    batch<orvo_complex8>("cgemm_batch", orvo_blas_cgemm_batch, 16);
    batch<orvo_complex16>("zgemm_batch", orvo_blas_zgemm_batch, 16);
    for (const int64_t n : {32, 100, 200}) {
      one_b<double>("dgemm_batch", orvo_blas_dgemm_batch, n);
      one_b<orvo_complex8>("cgemm_batch", orvo_blas_cgemm_batch, n);
    }
  }
  if (wanted("3m"))
    for (const int64_t n : {100, 300, 500, 1000, 2000, 3000}) {
      three_products("cgemm3m", orvo_blas_cgemm3m, orvo_blas_cgemm, n);
      three_products("zgemm3m", orvo_blas_zgemm3m, orvo_blas_zgemm, n);
    }
  if (wanted("pack")) {
    packed_all<float>();
    packed_all<double>();
  }
  if (wanted("mixed"))
    for (const int64_t n : {50, 300, 1000}) mixed(n);
  if (wanted("ptrmm"))
    for (const int64_t count : {4, 16, 100, 1000}) packed_triangle(1000, count);
}
