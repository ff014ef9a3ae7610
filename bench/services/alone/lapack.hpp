// The calls of the LAPACK.
#pragma once

#include "bench/services/alone/dense.hpp"
#include "orvo/lapack.h"

namespace orvo::bench {

// Names the LAPACK calls to be timed and says how they take their arguments. Each function binds a
// dense_calls to the sweep and hands it a name suffix, a generic lambda and lists of routines. The
// lambda receives a routine f and the operands o, so one lambda serves all routines with the same
// argument order. Calls passed to anew also name a storage and overwrite operands, so that a plain
// repeat would start from the last result; those passed to again can run on what they left.
// ORVO_REAL and ORVO_COMPLEX take the names that exist for one kind of number, such as orgqr and
// ungqr.
inline void look_at_factorizations(sweep& s) {
  dense_calls calls(s);
  constexpr auto full = storage::full;
  constexpr struct {
    const char* suffix;
    extent rows, columns;
  } shapes[] = {{"", extent::whole, extent::whole},
                {" few columns", extent::whole, extent::few},
                {" several columns", extent::whole, extent::several},
                {" few rows", extent::few, extent::whole}};
  for (const auto& p : shapes) {
    // The capture copies p, so the lambda keeps its own shape. The leading dimension stays n for
    // each shape: a matrix with few rows lies at the top of columns that are n apart.
    const auto lu = [=](auto* f, auto& o) {
      f(o.size(p.rows), o.size(p.columns), o.c.data(), &o.n, o.pivots.data(), &o.info);
    };
    calls.anew(full, p.suffix, lu, ORVO_ALL(lapack, getrf));
    const auto qr = [=](auto* f, auto& o) {
      f(o.size(p.rows), o.size(p.columns), o.c.data(), &o.n, o.tau.data(), o.work.data(), &o.lwork, &o.info);
    };
    calls.anew(full, p.suffix, qr, ORVO_ALL(lapack, geqrf), ORVO_ALL(lapack, gelqf));
  }
  // Without interchanges there is no pivots array. The third n is the number of steps, which makes
  // the factorization a complete one.
  calls.anew(
      full, "", [](auto* f, auto& o) { f(&o.n, &o.n, &o.n, o.c.data(), &o.n, &o.info); }, ORVO_ALL(lapack, getrfnpi));
  // Both bandwidths are kd. Interchanges widen the upper part to 2 kd, so ldab must be at least 3
  // kd + 1.
  calls.anew(
      storage::band, "",
      [](auto* f, auto& o) { f(&o.n, &o.n, &o.kd, &o.kd, o.c.data(), &o.ldab, o.pivots.data(), &o.info); },
      ORVO_ALL(lapack, gbtrf));
  for (const char* uplo : {"L", "U"}) {
    const std::string suffix = std::string(" ") + uplo;
    // Packed columns have different lengths in the two triangles, so the storage has to agree with
    // the uplo that the routine gets.
    const storage packed = *uplo == 'L' ? storage::packed_lower : storage::packed_upper;
    calls.anew(
        full, suffix, [=](auto* f, auto& o) { f(uplo, &o.n, o.c.data(), &o.n, &o.info); }, ORVO_ALL(lapack, potrf));
    calls.anew(
        packed, suffix, [=](auto* f, auto& o) { f(uplo, &o.n, o.c.data(), &o.info); }, ORVO_ALL(lapack, pptrf));
    // Factors one panel of at most nb columns. The routine writes the number of columns it
    // finished to done, which nobody reads here. work serves as a matrix with leading dimension n
    // and so needs n * nb elements.
    const auto indefinite = [=](auto* f, auto& o) {
      int64_t done;
      f(uplo, &o.n, &o.nb, &done, o.c.data(), &o.n, o.pivots.data(), o.work.data(), &o.n, &o.info);
    };
    // For real numbers Hermitian and symmetric are the same, hence lahef for the complex types
    // alone.
    calls.anew(full, suffix, indefinite, ORVO_ALL(lapack, lasyf), ORVO_COMPLEX(lapack, lahef));
    const auto indefinite_packed = [=](auto* f, auto& o) {
      int64_t done;
      f(uplo, &o.n, &o.nb, &done, o.c.data(), o.pivots.data(), o.work.data(), &o.n, &o.info);
    };
    calls.anew(packed, suffix, indefinite_packed, ORVO_ALL(lapack, laspf), ORVO_COMPLEX(lapack, lahpf));
  }
  // There is no uplo argument, so the storage must be the lower packed one. nb limits the
  // factorization to the leading columns, both workspaces are null, and no info comes back.
  const auto front = [](auto* f, auto& o) { f(o.c.data(), &o.n, &o.nb, nullptr, nullptr); };
  calls.anew(storage::packed_lower, "", front, ORVO_ALL(lapack, spffrt2), ORVO_ALL(lapack, spffrtx));
}

inline void look_at_orthogonal(sweep& s) {
  dense_calls calls(s);
  using enum extent;
  for (const extent columns : {whole, few, several}) {
    const std::string suffix = columns == whole ? "" : columns == few ? " few columns" : " several columns";
    // The number of reflectors equals that of the columns, the most that orgqr allows: it wants
    // reflectors <= columns <= rows. tau_in is input here, unlike the tau that geqrf fills.
    const auto generate = [=](auto* f, auto& o) {
      f(&o.n, o.size(columns), o.size(columns), o.c.data(), &o.n, o.tau_in.data(), o.work.data(), &o.lwork, &o.info);
    };
    calls.anew(storage::full, suffix, generate, ORVO_REAL(lapack, orgqr), ORVO_COMPLEX(lapack, ungqr),
               ORVO_REAL(lapack, orgql), ORVO_COMPLEX(lapack, ungql));
    // orglq and orgrq want at least as many columns as rows. As generate always passes n rows, the
    // square shape is the one that fits; with few columns they would reject their arguments.
    if (columns == whole)
      calls.anew(storage::full, suffix, generate, ORVO_REAL(lapack, orglq), ORVO_COMPLEX(lapack, unglq),
                 ORVO_REAL(lapack, orgrq), ORVO_COMPLEX(lapack, ungrq));
  }
  for (const auto& p : one_sided) {
    // Q is as large as the side of C that it multiplies, and size(p.square()) stands where the
    // routine expects the number of reflectors. "N" is valid for real and complex routines alike,
    // while a transposed Q would need "T" for ormqr but "C" for unmqr.
    const auto apply = [=](auto* f, auto& o) {
      f(p.side, "N", o.size(p.rows), o.size(p.columns), o.size(p.square()), o.a.data(), &o.n, o.tau_in.data(),
        o.c.data(), &o.n, o.work.data(), &o.lwork, &o.info);
    };
    calls.anew(storage::full, p.suffix, apply, ORVO_REAL(lapack, ormqr), ORVO_COMPLEX(lapack, unmqr),
               ORVO_REAL(lapack, ormlq), ORVO_COMPLEX(lapack, unmlq), ORVO_REAL(lapack, ormql),
               ORVO_COMPLEX(lapack, unmql), ORVO_REAL(lapack, ormrq), ORVO_COMPLEX(lapack, unmrq));
  }
  // A panel of n rows and nb columns. Beside tau it takes t, with leading dimension n, and it has
  // tol in the place where geqrf has lwork.
  const auto panel = [](auto* f, auto& o) {
    f(&o.n, &o.nb, o.c.data(), &o.n, o.tau.data(), o.t.data(), &o.n, o.work.data(), &o.tol, &o.info);
  };
  calls.anew(storage::full, "", panel, ORVO_ALL(lapack, geqrf_pf));
  // Neither t nor info is passed, so this call reports no status.
  const auto panel_without_t = [](auto* f, auto& o) {
    f(&o.n, &o.nb, o.c.data(), &o.n, o.tau.data(), o.work.data(), &o.lwork);
  };
  calls.anew(storage::full, "", panel_without_t, ORVO_ALL(lapack, geqrf_pfnr));
}

// Times the building blocks of eigenvalue computations one by one: reductions to condensed form,
// divide and conquer, rotations, and the QZ iteration.
inline void look_at_eigenvalues(sweep& s) {
  dense_calls calls(s);
  constexpr auto full = storage::full;
  for (const char* uplo : {"L", "U"}) {
    const std::string suffix = std::string(" ") + uplo;
    const auto reduce = [=](auto* f, auto& o) {
      f(uplo, &o.n, o.c.data(), &o.n, o.d.data(), o.e.data(), o.tau.data(), o.work.data(), &o.lwork, &o.info);
    };
    calls.anew(full, suffix, reduce, ORVO_REAL(lapack, sytrd), ORVO_COMPLEX(lapack, hetrd));
    // Reduces nb columns and leaves the update of the rest to its caller, so it has neither d nor
    // info. work is the matrix W of that update, n by nb with leading dimension n.
    const auto panel = [=](auto* f, auto& o) {
      f(uplo, &o.n, &o.nb, o.c.data(), &o.n, o.e.data(), o.tau.data(), o.work.data(), &o.n);
    };
    calls.anew(full, suffix, panel, ORVO_ALL(lapack, latrd));
    const auto reduce_packed = [=](auto* f, auto& o) {
      f(uplo, &o.n, o.c.data(), o.d.data(), o.e.data(), o.tau.data(), &o.info);
    };
    calls.anew(*uplo == 'L' ? storage::packed_lower : storage::packed_upper, suffix, reduce_packed,
               ORVO_REAL(lapack, sptrd), ORVO_COMPLEX(lapack, hptrd));
    const auto band = [=](auto* f, auto& o) {
      f(uplo, &o.n, &o.kd, o.c.data(), &o.ldab, o.d.data(), o.e.data(), o.work.data(), &o.lwork, &o.info);
    };
    calls.anew(storage::band, suffix, band, ORVO_REAL(lapack, sbrdbn), ORVO_COMPLEX(lapack, hbrdbn));
  }
  // "V" asks for Q as well, which goes to q; the variant above computes d and e without it.
  const auto band_with_q = [](auto* f, auto& o) {
    f("V", "L", &o.n, &o.kd, o.c.data(), &o.ldab, o.d.data(), o.e.data(), o.q.data(), &o.n, o.work.data(), &o.lwork,
      &o.info);
  };
  calls.anew(storage::band, "", band_with_q, ORVO_REAL(lapack, sbrdbm), ORVO_COMPLEX(lapack, hbrdbm));
  // q and z aren't orthogonal matrices here. They take X and Y, the n by nb matrices with which a
  // caller would update the rest of the matrix.
  const auto bidiagonal = [](auto* f, auto& o) {
    f(&o.n, &o.n, &o.nb, o.c.data(), &o.n, o.d.data(), o.e.data(), o.tau.data(), o.taup.data(), o.q.data(), &o.n,
      o.z.data(), &o.n);
  };
  calls.anew(full, "", bidiagonal, ORVO_ALL(lapack, labrd));

  // 0 asks for eigenvalues alone, 2 also for the eigenvectors of the tridiagonal matrix. Mode 1 is
  // the one that uses the extra store for vectors, so a null pointer will do for these two.
  for (const int64_t vectors : {0, 2}) {
    const auto divide = [=](auto* f, auto& o) {
      f(&vectors, &o.n, &o.n, o.d.data(), o.e.data(), o.q.data(), &o.n, nullptr, &o.n, o.work.data(), o.iwork.data(),
        &o.info);
    };
    calls.anew(full, vectors == 0 ? " values" : "", divide, ORVO_REAL(lapack, laed0));
  }
  // The complex routine has no mode argument: it multiplies the vectors into the unitary matrix in
  // its fifth argument, here c, and uses q as the extra store.
  const auto divide_complex = [](auto* f, auto& o) {
    f(&o.n, &o.n, o.d.data(), o.e.data(), o.c.data(), &o.n, o.q.data(), &o.n, o.rwork.data(), o.iwork.data(), &o.info);
  };
  calls.anew(full, "", divide_complex, ORVO_COMPLEX(lapack, laed0));
  for (const char* side : {"L", "R"}) {
    // "V" and "F" are the letters of lasr: planes of neighbouring rows or columns, from the first
    // to the last. c is square, so n fits both sides.
    const auto rotate = [=](auto* f, auto& o) {
      f(side, "V", "F", &o.n, &o.n, &o.few, o.rotations.data(), &o.n, o.c.data(), &o.n, o.work.data(), nullptr,
        nullptr);
    };
    calls.anew(full, std::string(" ") + side, rotate, ORVO_REAL(lapack, lasr3));
  }
  const auto reflect = [](auto* f, auto& o) {
    f(&o.n, &o.n, &o.nb, o.tau_in.data(), o.a.data(), &o.n, o.c.data(), &o.n, o.work.data());
  };
  calls.anew(full, "", reflect, ORVO_ALL(lapack, laeh2));

  // With 1 and n as the limits the whole matrix takes part, as if no balancing had split anything
  // off. The lambdas copy this value and pass the address of their copy.
  const int64_t first = 1;
  // Both "I" make the routine start q and z from the identity, so their former contents don't
  // matter.
  const auto hessenberg = [=](auto* f, auto& o) {
    f("I", "I", &o.n, &first, &o.n, o.c.data(), &o.n, o.b.data(), &o.n, o.q.data(), &o.n, o.z.data(), &o.n, &o.info);
  };
  calls.anew(full, "", hessenberg, ORVO_COMPLEX(lapack, gghrd));
  // "S" asks for the full Schur form, not for eigenvalues alone. tau and taup are borrowed for
  // alpha and beta, whose quotients are the eigenvalues. The real hgeqz splits alpha into two
  // arrays and has no rwork, so this argument list fits the complex types.
  const auto qz = [=](auto* f, auto& o) {
    f("S", "I", "I", &o.n, &first, &o.n, o.c.data(), &o.n, o.b.data(), &o.n, o.tau.data(), o.taup.data(), o.q.data(),
      &o.n, o.z.data(), &o.n, o.work.data(), &o.lwork, o.rwork.data(), &o.info);
  };
  calls.anew(full, "", qz, ORVO_COMPLEX(lapack, hgeqz));
}

/// With factors close to multiples of the identity, for as many right-hand sides as rows and for few
inline void look_at_solves(sweep& s) {
  dense_calls calls(s);
  for (const bool few : {false, true}) {
    const std::string suffix = few ? " few" : "";
    // Returns an address within o, not that of a local copy, so it's valid as long as the operands
    // are.
    const auto sides = [=](auto& o) { return few ? &o.few : &o.n; };
    const auto band = [=](auto* f, auto& o) {
      f("N", &o.n, &o.kd, &o.kd, sides(o), o.a.data(), &o.ldab, o.pivots_in.data(), o.c.data(), &o.n, &o.info);
    };
    // Skips the 2 kd rows above the diagonal, because with "L" the diagonal must come first. With
    // kd = 2 a column holds 2 rows for fill-in, 2 above the diagonal, the diagonal in row 4
    // counted from 0, and 2 below; a + 4 starts at the diagonal. ldab stays the same, as the
    // columns are no closer together.
    const auto definite_band = [=](auto* f, auto& o) {
      f("L", &o.n, &o.kd, sides(o), o.a.data() + 2 * o.kd, &o.ldab, o.c.data(), &o.n, &o.info);
    };
    const auto triangular_band = [=](auto* f, auto& o) {
      f("L", "N", "N", &o.n, &o.kd, sides(o), o.a.data() + 2 * o.kd, &o.ldab, o.c.data(), &o.n, &o.info);
    };
    calls.anew(storage::band, suffix, band, ORVO_ALL(lapack, gbtrs));
    calls.anew(storage::band, suffix, definite_band, ORVO_ALL(lapack, pbtrs));
    calls.anew(storage::band, suffix, triangular_band, ORVO_ALL(lapack, tbtrs));
    const auto indefinite = [=](auto* f, auto& o) {
      f("L", &o.n, sides(o), o.a.data(), &o.n, o.pivots_in.data(), o.c.data(), &o.n, &o.info);
    };
    calls.anew(storage::full, suffix, indefinite, ORVO_ALL(lapack, sytrs), ORVO_COMPLEX(lapack, hetrs));
    const auto indefinite_packed = [=](auto* f, auto& o) {
      f("L", &o.n, sides(o), o.a.data(), o.pivots_in.data(), o.c.data(), &o.n, &o.info);
    };
    calls.anew(storage::packed_lower, suffix, indefinite_packed, ORVO_ALL(lapack, sptrs), ORVO_COMPLEX(lapack, hptrs));
    const auto definite_packed = [=](auto* f, auto& o) {
      f("L", &o.n, sides(o), o.a.data(), o.c.data(), &o.n, &o.info);
    };
    calls.anew(storage::packed_lower, suffix, definite_packed, ORVO_ALL(lapack, pptrs));
    const auto triangular_packed = [=](auto* f, auto& o) {
      f("L", "N", "N", &o.n, sides(o), o.a.data(), o.c.data(), &o.n, &o.info);
    };
    calls.anew(storage::packed_lower, suffix, triangular_packed, ORVO_ALL(lapack, tptrs));
    // One array serves as the lower, the upper and the second upper diagonal. That works because
    // the solve just reads them.
    const auto tridiagonal = [=](auto* f, auto& o) {
      f("N", &o.n, sides(o), o.tau_in.data(), o.ones.data(), o.tau_in.data(), o.tau_in.data(), o.pivots_in.data(),
        o.c.data(), &o.n, &o.info);
    };
    calls.anew(storage::full, suffix, tridiagonal, ORVO_ALL(lapack, gttrs));
    // Without interchanges no second upper diagonal fills in, so that array and the pivots are
    // missing.
    const auto without_pivots = [=](auto* f, auto& o) {
      f("N", &o.n, sides(o), o.tau_in.data(), o.ones.data(), o.tau_in.data(), o.c.data(), &o.n, &o.info);
    };
    calls.anew(storage::full, suffix, without_pivots, ORVO_ALL(lapack, dttrsb));
  }
}

inline void look_at_auxiliaries(sweep& s) {
  dense_calls calls(s);
  const int64_t first = 1;
  // Applies the interchanges of rows 1 to n in place. Repeats permute the rows further, but the
  // amount of work stays the same.
  calls.again(
      "", [=](auto* f, auto& o) { f(&o.n, o.c.data(), &o.n, &first, &o.n, o.pivots_in.data(), &o.step); },
      ORVO_ALL(lapack, laswp));
  for (const char* part : {"A", "L"}) {
    const std::string suffix = std::string(" ") + part;
    calls.again(
        suffix, [=](auto* f, auto& o) { f(part, &o.n, &o.n, o.a.data(), &o.n, o.c.data(), &o.n); },
        ORVO_ALL(lapack, lacpy));
    // Zero goes beside the diagonal and one onto it, so "A" writes the identity and "L" its lower
    // triangle.
    calls.again(
        suffix, [=](auto* f, auto& o) { f(part, &o.n, &o.n, &o.zero, &o.one, o.c.data(), &o.n); },
        ORVO_ALL(lapack, laset));
  }
  // Largest element, one norm, infinity norm and Frobenius norm. lange needs the workspace for "I"
  // alone, but gets it each time; it is real for complex matrices too.
  for (const char* norm : {"M", "1", "I", "F"}) {
    const std::string suffix = std::string(" ") + norm;
    calls.again(
        suffix, [=](auto* f, auto& o) { f(norm, &o.n, &o.n, o.a.data(), &o.n, o.rwork.data()); },
        ORVO_ALL(lapack, lange));
    calls.again(
        suffix, [=](auto* f, auto& o) { f(norm, "L", &o.n, o.a.data(), &o.n, o.rwork.data()); },
        ORVO_ALL(lapack, lansy), ORVO_COMPLEX(lapack, lanhe));
  }
  // The block starts at row 1 and column 1 and spans n by n, so the whole triangle is converted.
  // Both directions take the same arguments.
  const auto unpack = [=](auto* f, auto& o) {
    f("L", "N", &o.n, o.a.data(), &first, &first, &o.n, &o.n, o.c.data(), &o.n, &o.info);
  };
  calls.again("", unpack, ORVO_ALL(lapack, tppack), ORVO_ALL(lapack, tpunpack));
}

}  // namespace orvo::bench
