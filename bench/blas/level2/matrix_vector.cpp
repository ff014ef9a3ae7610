// Matrix-vector operations beside the threaded OpenBLAS, in GB/s of matrix elements read, and written where they are.
// With arguments (dsyr2 8000) only the lines that contain them.
#include <cstring>
#include <string>

#include "bench/support/ratio.hpp"
#include "bench/support/rival.hpp"
#include "orvo/blas.h"

using namespace orvo::bench;

// Times each routine against its OpenBLAS namesake over a range of matrix sizes. The drivers
// general, symmetric and one_sided describe the operands of a size without allocating them and
// pass measure a lambda that calls whichever routine it is given; measure checks the line against
// the command line, fills the operands, finds the rival and reports. The operands of one size are
// shared by its variants and keep what earlier calls wrote, so the values are chosen to stay
// finite under repetition.
static std::vector<std::string> wanted;

/// A matrix and two vectors, filled when they are first asked for
template <class T>
struct operands {
  // These three are set by the drivers in braces, in this order, with the vectors left empty.
  int64_t elements, length;
  T value;  // so small that repeated updates stay finite
  std::vector<T> a, x, y;

  // An empty matrix is the sign that nothing has been filled yet. Sizes that the arguments exclude
  // therefore cost no memory, which matters at 8000 x 8000, where doubles take 512 MB.
  void fill() {
    if (!a.empty()) return;
    a.assign(elements, value);
    x.assign(length, T(1));
    y.assign(length, T(0));
  }
};

/// Ours beside the routine of the same name: call(routine) calls either; `bytes` of the matrix pass the memory bus.
template <class T, class Routine, class Call>
static void measure(const std::string& name, const std::string& size, double bytes, operands<T>& o, Routine* ours,
                    Call&& call) {
  constexpr double budget = 0.1, settle = 200e-6;  // the threads of the two sides have different parts in their caches
  // The space at the end lets the last word match as well. Since a space is added to each argument
  // too, dsyr finds "dsyr U 8000 " but not "dsyr2 U 8000 ". Only the end of a word is tied down:
  // 100 also finds 5100, and syr2 finds every precision. Without arguments all_of is true and each
  // line is measured.
  const std::string line = name + " " + size + " ";
  if (!std::all_of(wanted.begin(), wanted.end(), [&](auto& w) { return line.find(w + " ") != line.npos; })) return;
  o.fill();
  // The name up to its first space is the routine: "dgemv N" gives dgemv_. For a name without a
  // space, such as dger, find returns npos and substr keeps all of it.
  auto* theirs = rival<Routine>((name.substr(0, name.find(' ')) + "_").c_str());
  report(line.c_str(), bytes * 1e-9, "GB/s", compare([&] { call(ours); }, [&] { call(theirs); }, budget, settle));
}

static const int64_t one = 1;

template <class T, class Gemv, class Ger>
static void general(const std::string& p, Gemv* gemv, const char* ger_name, Ger* ger) {
  constexpr std::pair<int64_t, int64_t> shapes[] = {{100, 100},   {200, 200},    {300, 300},    {500, 500},
                                                    {1000, 1000}, {2000, 2000},  {8000, 8000},  {100, 5000},
                                                    {5000, 100},  {100'000, 10}, {200'000, 50}, {50, 200'000}};
  for (const auto& [m, n] : shapes) {
    // The longer side suffices for both vectors, whichever way the matrix is applied: 100 x 5000
    // reads 5000 of x and writes 100 of y for N, and the reverse for T.
    operands<T> o{m * n, std::max(m, n), T(1), {}, {}, {}};
    const T alpha(1), beta(0);
    const std::string size = std::to_string(m) + " x " + std::to_string(n);
    const double bytes = static_cast<double>(m * n * sizeof(T));
    for (const char trans : {'N', 'T'})
      measure(p + "gemv " + trans, size, bytes, o, gemv,
              [&](Gemv* f) { f(&trans, &m, &n, &alpha, o.a.data(), &m, o.x.data(), &one, &beta, o.y.data(), &one); });
    // gemv has left sums in y. With y at zero the updates by ger add nothing, so the matrix stays
    // at 1 however often they repeat. If gemv was filtered out, y is still empty here and this
    // does nothing; fill then supplies the zeros.
    std::fill(o.y.begin(), o.y.end(), T(0));
    measure(p + ger_name, size, 2 * bytes, o, ger,
            [&](Ger* f) { f(&m, &n, &alpha, o.x.data(), &one, o.y.data(), &one, o.a.data(), &m); });
  }
}

/// A triangle of order n
template <class T, class Call>
static void triangular(Call&& call) {
  for (const int64_t n : {100, 200, 300, 500, 1000, 2000, 8000}) {
    operands<T> o{n * n, n, T(1e-6), {}, {}, {}};
    // Only the triangle with its diagonal counts as read, 5050 elements for order 100, though the
    // storage is the full square.
    call(n, std::to_string(n), static_cast<double>(n * (n + 1) / 2 * sizeof(T)), o);
  }
}

template <class T, class Symv, class Syr, class Syr2>
static void symmetric(const std::string& p, Symv* symv, Syr* syr, Syr2* syr2) {
  triangular<T>([&](int64_t n, const std::string& size, double bytes, operands<T>& o) {
    // x is all ones, so each syr adds just 1e-6 to the elements of its triangle. symv overwrites y
    // because beta is 0, and syr2 then works with that small y, or with zeros where symv was not
    // measured.
    const T alpha(1e-6), beta(0);
    for (const char uplo : {'U', 'L'}) {
      measure(p + "symv " + uplo, size, bytes, o, symv,
              [&](Symv* f) { f(&uplo, &n, &alpha, o.a.data(), &n, o.x.data(), &one, &beta, o.y.data(), &one); });
      measure(p + "syr " + uplo, size, 2 * bytes, o, syr,
              [&](Syr* f) { f(&uplo, &n, &alpha, o.x.data(), &one, o.a.data(), &n); });
      measure(p + "syr2 " + uplo, size, 2 * bytes, o, syr2,
              [&](Syr2* f) { f(&uplo, &n, &alpha, o.x.data(), &one, o.y.data(), &one, o.a.data(), &n); });
    }
  });
}

// Also serves trsv, whose arguments are the same. The result replaces x and is the input of the
// next call. The diagonal counts as 1 without being read, and the rest is 1e-6, so even at order
// 8000 the first product changes an element of x by less than 1 percent.
template <class T, class Trmv>
static void one_sided(const std::string& name, Trmv* trmv) {
  triangular<T>([&](int64_t n, const std::string& size, double bytes, operands<T>& o) {
    for (const char uplo : {'U', 'L'})
      for (const char trans : {'N', 'T'})
        measure(name + " " + uplo + trans, size, bytes, o, trmv,
                [&](Trmv* f) { f(&uplo, &trans, "U", &n, o.a.data(), &n, o.x.data(), &one); });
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
