// The calls of the BLAS, and transpositions.
#pragma once

#include "bench/services/alone/dense.hpp"
#include "orvo/blas.h"
#include "orvo/trans.h"

namespace orvo::bench {

/// The operands of vector calls. A tiny alpha keeps the values within bounds.
template <class T>
struct vectors {
  // n is declared before x and y and so is set by the time they are filled; moving it below them
  // would size them from an unset value.
  explicit vectors(int64_t length) : n(length), x(random_array<T>(n)), y(x) {}

  int64_t n;
  const int64_t step = 1;
  const T one = 1, tiny = T(real_of<T>(1e-12));
  // 0.6^2 + 0.8^2 = 1, so rotating the same vectors again and again doesn't let them grow. A
  // leading -1 in rotm says that all four entries of the matrix follow, column by column, and they
  // spell out the same rotation.
  const real_of<T> real_one = 1, cosine = 0.6, sine = 0.8, rotm[5] = {-1, 0.6, -0.8, 0.8, 0.6};
  T result = 0;
  std::vector<T> x, y;
};

inline void look_at_vectors(sweep& s) {
  constexpr int64_t lengths[] = {100,  300,    1000,   2000,   3000,   5000,   7000,
                                 8000, 10'000, 15'000, 20'000, 30'000, 50'000, 100'000};
  // Takes one way of calling and the members that share it, and runs through the lengths for each.
  // The element type comes from the member, since the routine's own signature can't tell it apart
  // from others.
  const auto look = [&](auto call, auto... members) {
    const auto at_lengths = [&]<class T, class Routine>(member<T, Routine> m) {
      for (const int64_t n : lengths) {
        const std::string name = std::string(m.name) + " " + std::to_string(n);
        if (!s.holds(name)) continue;
        // Made outside the timed call, so that filling the vectors doesn't count. The repeated
        // calls then work on the same x and y.
        vectors<T> v(n);
        s.look(name, [&] { return seconds([&] { call(m.routine, v, v.x.data(), v.y.data()); }); });
      }
    };
    (at_lengths(members), ...);
  };
  const auto two = [](auto* f, auto& v, auto* x, auto* y) { f(&v.n, x, &v.step, y, &v.step); };
  // The complex dot products hand their result back through the first argument; the real ones in
  // `two` return it.
  const auto dot = [](auto* f, auto& v, auto* x, auto* y) { f(&v.result, &v.n, x, &v.step, y, &v.step); };
  const auto one = [](auto* f, auto& v, auto* x, auto*) { f(&v.n, x, &v.step); };
  look([](auto* f, auto& v, auto* x, auto* y) { f(&v.n, &v.tiny, x, &v.step, y, &v.step); }, ORVO_ALL(blas, axpy));
  look([](auto* f, auto& v, auto* x, auto* y) { f(&v.n, &v.tiny, x, &v.step, &v.one, y, &v.step); },
       ORVO_ALL(blas, axpby));
  // Scaling by one keeps the values as they are over any number of calls.
  look([](auto* f, auto& v, auto* x, auto*) { f(&v.n, &v.one, x, &v.step); }, ORVO_ALL(blas, scal));
  look([](auto* f, auto& v, auto* x, auto*) { f(&v.n, &v.real_one, x, &v.step); },
       ORVO_MEMBER(orvo_complex8, blas, csscal), ORVO_MEMBER(orvo_complex16, blas, zdscal));
  look(two, ORVO_ALL(blas, copy), ORVO_ALL(blas, swap), ORVO_REAL(blas, dot), ORVO_MEMBER(float, blas, dsdot));
  look(dot, ORVO_COMPLEX(blas, dotu), ORVO_COMPLEX(blas, dotc));
  look([](auto* f, auto& v, auto* x, auto* y) { f(&v.n, x, &v.step, y, &v.step, &v.cosine, &v.sine); },
       ORVO_REAL(blas, rot), ORVO_MEMBER(orvo_complex8, blas, csrot), ORVO_MEMBER(orvo_complex16, blas, zdrot));
  look([](auto* f, auto& v, auto* x, auto* y) { f(&v.n, x, &v.step, y, &v.step, v.rotm); }, ORVO_REAL(blas, rotm));
  look(one, ORVO_REAL(blas, asum), ORVO_MEMBER(orvo_complex8, blas, scasum), ORVO_MEMBER(orvo_complex16, blas, dzasum));
  look(one, ORVO_REAL(blas, nrm2), ORVO_MEMBER(orvo_complex8, blas, scnrm2), ORVO_MEMBER(orvo_complex16, blas, dznrm2));
  look(one, ORVO_MEMBER(float, blas, isamax), ORVO_MEMBER(double, blas, idamax),
       ORVO_MEMBER(orvo_complex8, blas, icamax), ORVO_MEMBER(orvo_complex16, blas, izamax));
  look(one, ORVO_MEMBER(float, blas, isamin), ORVO_MEMBER(double, blas, idamin),
       ORVO_MEMBER(orvo_complex8, blas, icamin), ORVO_MEMBER(orvo_complex16, blas, izamin));
}

inline void look_at_matrix_vector(sweep& s) {
  dense_calls calls(s);
  for (const char* trans : {"N", "T"}) {
    // With beta zero, c is overwritten from a and b, which stay unchanged, so a call can follow
    // another without restoring anything.
    calls.again(
        std::string(" ") + trans,
        [=](auto* f, auto& o) {
          f(trans, &o.n, &o.n, &o.one, o.a.data(), &o.n, o.b.data(), &o.step, &o.zero, o.c.data(), &o.step);
        },
        ORVO_ALL(blas, gemv));
    // trmv works in place, and the diagonal is 2 n. For n = 300 repeated calls would multiply by
    // about 600 each time, and 600^14 is already beyond the range of float; hence the fresh input.
    calls.anew(
        storage::full, std::string(" ") + trans,
        [=](auto* f, auto& o) { f("L", trans, "N", &o.n, o.a.data(), &o.n, o.c.data(), &o.step); },
        ORVO_ALL(blas, trmv));
  }
  // The first columns of a and b serve as the vectors. The update adds to c, and the tiny alpha
  // keeps it from drifting over many calls.
  const auto rank_one = [](auto* f, auto& o) {
    f(&o.n, &o.n, &o.tiny, o.a.data(), &o.step, o.b.data(), &o.step, o.c.data(), &o.n);
  };
  calls.again("", rank_one, ORVO_REAL(blas, ger), ORVO_COMPLEX(blas, geru), ORVO_COMPLEX(blas, gerc));
  calls.again(
      "",
      [](auto* f, auto& o) {
        f("L", &o.n, &o.one, o.a.data(), &o.n, o.b.data(), &o.step, &o.zero, o.c.data(), &o.step);
      },
      ORVO_REAL(blas, symv));
  calls.again(
      "", [](auto* f, auto& o) { f("L", &o.n, &o.tiny, o.a.data(), &o.step, o.c.data(), &o.n); }, ORVO_REAL(blas, syr));
  calls.again(
      "", [](auto* f, auto& o) { f("L", &o.n, &o.tiny, o.a.data(), &o.step, o.b.data(), &o.step, o.c.data(), &o.n); },
      ORVO_REAL(blas, syr2));
}

inline void look_at_products(sweep& s) {
  using enum extent;
  dense_calls calls(s);
  // The two letters are the transpositions of A and B. They are passed as pointers into one
  // string, which works because a routine reads just the first character at each.
  constexpr struct {
    const char *suffix, *letters;
    extent rows, columns, depth;
  } products[] = {{" NN", "NN", whole, whole, whole},        {" TN", "TN", whole, whole, whole},
                  {" NT", "NT", whole, whole, whole},        {" few rows", "NN", few, whole, whole},
                  {" few columns", "NN", whole, few, whole}, {" several columns", "NN", whole, several, whole},
                  {" shallow", "NN", whole, whole, few}};
  for (const auto& p : products) {
    const auto gemm = [=](auto* f, auto& o) {
      // The leading dimensions stay n for the narrow shapes too, so these use a corner of the full
      // arrays. Up to order 4 `few` equals n, and the narrow shapes coincide with the whole ones.
      f(p.letters, p.letters + 1, o.size(p.rows), o.size(p.columns), o.size(p.depth), &o.one, o.a.data(), &o.n,
        o.b.data(), &o.n, &o.zero, o.c.data(), &o.n);
    };
    calls.again(p.suffix, gemm, ORVO_ALL(blas, gemm), ORVO_COMPLEX(blas, gemm3m));
  }
  const auto mixed = [](auto* f, auto& o) {
    f("N", "N", &o.n, &o.n, &o.n, &o.one, o.real_a.data(), &o.n, o.b.data(), &o.n, &o.zero, o.c.data(), &o.n);
  };
  calls.again("", mixed, ORVO_MEMBER(orvo_complex8, blas, scgemm), ORVO_MEMBER(orvo_complex16, blas, dzgemm));
  // One group of two products. They can share their inputs, but each needs an output of its own,
  // so the second goes to q.
  const auto batch = []<class T>(auto* f, operands<T>& o) {
    constexpr int64_t groups = 1, count = 2;
    const T *const a[] = {o.a.data(), o.a.data()}, *const b[] = {o.b.data(), o.b.data()};
    T* const c[] = {o.c.data(), o.q.data()};
    f("N", "N", &o.n, &o.n, &o.n, &o.one, a, &o.n, b, &o.n, &o.zero, c, &o.n, &groups, &count, 0);
  };
  calls.again(" two", batch, ORVO_ALL(blas, gemm_batch));

  for (const auto& p : one_sided) {
    // The symmetric matrix takes the order of the side it stands on: for " L few rows" that is the
    // leading 4 x 4 of a, from order 4 on.
    const auto symm = [=](auto* f, auto& o) {
      f(p.side, "L", o.size(p.rows), o.size(p.columns), &o.one, o.a.data(), &o.n, o.b.data(), &o.n, &o.zero, o.c.data(),
        &o.n);
    };
    calls.again(p.suffix, symm, ORVO_ALL(blas, symm), ORVO_COMPLEX(blas, hemm));
    // Both overwrite c: repeated trmm would make it grow and repeated trsm would shrink it, so
    // each run starts from restored data.
    const auto triangular = [=](auto* f, auto& o) {
      f(p.side, "L", "N", "N", o.size(p.rows), o.size(p.columns), &o.one, o.a.data(), &o.n, o.c.data(), &o.n);
    };
    calls.anew(storage::full, p.suffix, triangular, ORVO_ALL(blas, trsm), ORVO_ALL(blas, trmm));
    const auto packed = [=](auto* f, auto& o) {
      f(p.side, "L", "N", "N", o.size(p.rows), o.size(p.columns), &o.one, o.a.data(), o.c.data(), &o.n);
    };
    // Packed storage moves the heavy diagonal to i (2 n - i + 1) / 2, for n = 3 to 0, 3 and 5, and
    // the operands have to be filled accordingly.
    calls.anew(storage::packed_lower, p.suffix, packed, ORVO_REAL(blas, ptrmm));
  }

  for (const extent depth : {whole, few}) {
    const char* const suffix = depth == few ? " shallow" : "";
    // "N" and "T" make both factors n x depth, so the product has order n at either depth, and its
    // lower triangle is what gets written.
    const auto gemmt = [=](auto* f, auto& o) {
      f("L", "N", "T", &o.n, o.size(depth), &o.one, o.a.data(), &o.n, o.b.data(), &o.n, &o.zero, o.c.data(), &o.n);
    };
    const auto syrk = [=](auto* f, auto& o) {
      f("L", "N", &o.n, o.size(depth), &o.one, o.a.data(), &o.n, &o.zero, o.c.data(), &o.n);
    };
    // A Hermitian update needs real scalars to keep the diagonal real. her2k below takes a complex
    // alpha, since it adds the conjugate term, but a real beta.
    const auto herk = [=](auto* f, auto& o) {
      f("L", "N", &o.n, o.size(depth), &o.real_one, o.a.data(), &o.n, &o.real_zero, o.c.data(), &o.n);
    };
    const auto syr2k = [=](auto* f, auto& o) {
      f("L", "N", &o.n, o.size(depth), &o.one, o.a.data(), &o.n, o.b.data(), &o.n, &o.zero, o.c.data(), &o.n);
    };
    const auto her2k = [=](auto* f, auto& o) {
      f("L", "N", &o.n, o.size(depth), &o.one, o.a.data(), &o.n, o.b.data(), &o.n, &o.real_zero, o.c.data(), &o.n);
    };
    calls.again(suffix, gemmt, ORVO_ALL(blas, gemmt));
    calls.again(suffix, syrk, ORVO_ALL(blas, syrk));
    calls.again(suffix, herk, ORVO_COMPLEX(blas, herk));
    calls.again(suffix, syr2k, ORVO_ALL(blas, syr2k));
    calls.again(suffix, her2k, ORVO_COMPLEX(blas, her2k));
  }
}

/// Of squares
inline void look_at_transpositions(sweep& s) {
  dense_calls calls(s);
  for (const char trans : {'N', 'T'}) {
    // Sizes, scalars and letters go by value here, unlike in the BLAS calls. 'C' stands for
    // storage by columns, and the ones after n are the steps between elements.
    const auto copy = [=](auto* f, auto& o) { f('C', trans, o.n, o.n, o.one, o.a.data(), o.n, 1, o.c.data(), o.n, 1); };
    calls.again(std::string(" ") + trans, copy, ORVO_ALL(trans_orvo, omatcopy2_par));
  }
}

}  // namespace orvo::bench
