// Triangular solve and multiply and the symmetric product beside the threaded OpenBLAS, with A on the left and on the
// right:   one_sided [NAME] [ORDER RIGHT_HAND_SIDES]...     one_sided zsymm 1000 1000 3000 3000
#include <cstring>
#include <random>
#include <string>

#include "bench/support/ratio.hpp"
#include "bench/support/rival.hpp"
#include "core/types.hpp"
#include "orvo/blas.h"

using namespace orvo::bench;

// Times trsm, trmm and symm on random matrices for each pair of order and right-hand sides. main
// reads an optional name and the pairs, then calls one_sided once per precision with our three
// routines; there a lambda binds the arguments for a side and an option, and the inner measure
// applies it to our routine and to the rival. The solves and multiplies overwrite B, which both
// libraries and all later lines keep using, so A has to be near the identity. symm writes to a
// matrix of its own.
template <class T>
using triangular_type = void(const char*, const char*, const char*, const char*, const int64_t*, const int64_t*,
                             const T*, const T*, const int64_t*, T*, const int64_t*);
template <class T>
using symm_type = void(const char*, const char*, const int64_t*, const int64_t*, const T*, const T*, const int64_t*,
                       const T*, const int64_t*, const T*, T*, const int64_t*);

static std::string only;  // measure what has this in its name

template <class T>
static void one_sided(int64_t order, int64_t rhs, triangular_type<T>* trsm, triangular_type<T>* trmm,
                      symm_type<T>* symm) {
  constexpr char letter = orvo::scalar_traits<T>::letter;
  const auto other = [](const char* name) { return letter + std::string(name) + "_"; };
  // Close to the identity, so that neither repeated products nor repeated solves grow
  std::vector<T> a(order * order), b(order * rhs), c(order * rhs);
  // The fixed seed gives the same numbers in each run. Before scaling they lie between -1 and
  // 0.998.
  std::mt19937 random(1);
  const auto next = [&](double scale) { return T(orvo::real_of<T>(scale * (random() % 1000 / 500.0 - 1))); };
  // With entries of at most 1e-3 / order, the real off-diagonal part of a row sums to at most
  // 1e-3, so one product changes B by about a thousandth at most. The diagonal is set afterwards
  // because this loop fills it too; its indices are 0, 4, 8 for order 3.
  for (T& x : a) x = next(1e-3 / order);
  for (int64_t i = 0; i < order; ++i) a[i * (order + 1)] = T(1);
  for (T& x : b) x = next(1);

  const T one(1), zero(0);
  // Half of a full real product's 2 * order * order * rhs, as only a triangle of A takes part.
  // symm uses all of A and is given twice this.
  const double work = (orvo::is_complex<T> ? 4e-9 : 1e-9) * order * order * rhs;
  const auto measure = [&](const char* name, const char* options, double flops, auto&& call, auto* ours, auto* theirs) {
    char what[80];
    snprintf(what, sizeof what, "%c%s %s %ld, %ld", letter, name, options, order, rhs);
    // The name is sought in the whole text, as in "dtrsm LLN 100, 100", so options and sizes can
    // match as well.
    if (!strstr(what, only.c_str())) return;
    report(what, flops, "GF/s", compare([&] { call(ours); }, [&] { call(theirs); }, 0.05));
  };
  for (const char side : {'L', 'R'}) {
    // A is always square with the given order; B changes its shape with the side. For 2000 and 50
    // it is 2000 x 50 on the left and 50 x 2000 on the right, with the same number of elements.
    const int64_t m = side == 'L' ? order : rhs, n = side == 'L' ? rhs : order;
    for (const char* options : {"LN", "LT"}) {
      const auto call = [&](triangular_type<T>* f) {
        // BLAS reads one character from each option, so options supplies the triangle and options
        // + 1 the transposition. The "N" has the diagonal read from A.
        f(&side, options, options + 1, "N", &m, &n, &one, a.data(), &order, b.data(), &m);
      };
      const std::string all = side + std::string(options);
      measure("trsm", all.c_str(), work, call, trsm, rival<triangular_type<T>>(other("trsm").c_str()));
      measure("trmm", all.c_str(), work, call, trmm, rival<triangular_type<T>>(other("trmm").c_str()));
    }
    const auto call = [&](symm_type<T>* f) {
      f(&side, "L", &m, &n, &one, a.data(), &order, b.data(), &m, &zero, c.data(), &m);
    };
    measure("symm", side == 'L' ? "L " : "R ", 2 * work, call, symm, rival<symm_type<T>>(other("symm").c_str()));
  }
}

int main(int argc, char** argv) {
  std::vector<std::pair<int64_t, int64_t>> shapes;
  int next = 1;
  // A first argument that does not begin with a digit is the name, and the pairs start after it.
  // An odd number at the end is ignored, and with no complete pair the default shapes apply.
  if (argc > 1 && !isdigit(*argv[1])) only = argv[next++];
  for (int i = next; i + 1 < argc; i += 2) shapes.push_back({atoll(argv[i]), atoll(argv[i + 1])});
  if (shapes.empty()) shapes = {{50, 50}, {100, 100}, {160, 160}, {300, 300}, {500, 500}, {1000, 1000}, {2000, 50}};
  for (const auto& [order, rhs] : shapes) {
#define MEASURE(p, T) one_sided<T>(order, rhs, orvo_blas_##p##trsm, orvo_blas_##p##trmm, orvo_blas_##p##symm);
    ORVO_FOR_EACH_PRECISION(MEASURE)
  }
}
