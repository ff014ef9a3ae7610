// The sparse calls, on the grid of a cube with couplings to 6 neighbours: the classic names, and those of the handle.
#pragma once

#include "bench/services/alone/sweep.hpp"
#include "bench/sparse_handle/support.hpp"
#include "orvo/spblas.h"

namespace orvo::bench {

/// One matrix in all formats, with indices from 1. Its large diagonal keeps solutions within bounds.
struct stored_matrix {
  // Rows of a block, columns of a few-column operand, and the most entries left of the diagonal in
  // a skyline row. The calls take the addresses of block and few.
  static constexpr int32_t block = 3, few = 4, width = 4;

  explicit stored_matrix(int32_t side) : csr(laplacian(side, 7)), n(csr.rows), count(csr.column.size()) {
    // Expands the row starts to one row index per entry, as the coordinate format needs, and sets
    // the diagonal. The starts count from 1, hence the - 1 in both bounds.
    for (int32_t i = 0; i < n; ++i)
      for (int32_t p = csr.start[i] - 1; p < csr.start[i + 1] - 1; ++p) {
        row.push_back(i + 1);
        if (csr.column[p] == i + 1) csr.value[p] = 30;
      }
    // Must follow the loop above, since it copies the new diagonal. Each entry becomes a 3 by 3
    // block with its value at k = 0, 4 and 8, the block's diagonal, and 0.1 elsewhere.
    for (int32_t p = 0; p < count; ++p)
      for (int32_t k = 0; k < block * block; ++k) blocks.push_back(k % (block + 1) == 0 ? csr.value[p] : 0.1);
    // In ascending order, with the main diagonal at place 3. For side 3 they are -9, -3, -1, 0, 1,
    // 3, 9.
    offsets = {-side * side, -side, -1, 0, 1, side, side * side};
    diagonals = std::ssize(offsets);
    bands.assign(int64_t{n} * diagonals, 0.5);
    // Each diagonal takes n places, so the main one begins at 3 n: with n = 27 it fills places 81
    // to 107 of 189.
    std::fill_n(bands.begin() + int64_t{3} * n, n, 30);
    // Row i stores up to 4 entries left of the diagonal and then the diagonal itself. The step of
    // the loop appends where the next row starts, counted from 1; together with the initial 1 this
    // gives 1, 2, 4, 7, 11, 16, 21 and so on, n + 1 starts in all.
    for (int32_t i = 0; i < n; ++i, skyline_start.push_back(skyline.size() + 1)) {
      skyline.resize(skyline.size() + std::min(i, width), 0.5);
      skyline.push_back(30);
    }
    // Sized for the largest use, blocks with few columns: n * 3 rows times 4 columns. The other
    // formats use the front part.
    x.assign(int64_t{n} * block * few, 1);
    y = x;
  }

  // Has to stay before n and count, which the constructor initializes from it; members are
  // initialized in the order of their declaration.
  sparse csr;
  int32_t n, count, diagonals = 0;
  std::vector<int32_t> row, offsets, skyline_start{1};
  std::vector<double> blocks, bands, skyline, x, y;
  // Members, because the calls take scalars by address and the lambdas keep a reference to the
  // matrix. It must outlive them.
  const double one = 1, zero = 0;
};

/// Products and solves with one vector and with few columns. `matrix` is what stands between matdescra and x.
template <class Look, class Mv, class Sv, class Mm, class Sm, class... Matrix>
void look_at_format(const Look& look, const std::string& format, stored_matrix& m, int32_t ld, Mv mv, Sv sv, Mm mm,
                    Sm sm, Matrix... matrix) {
  // Plain pointers, so that the lambdas below copy addresses and not whole vectors.
  const double* const x = m.x.data();
  double* const y = m.y.data();
  // The letters of kind are general, symmetric or triangular, then lower triangle, non-unit
  // diagonal, and Fortran indexing from 1.
  for (const char* trans : {"N", "T"})
    for (const char* kind : {"GLNF", "SLNF", "TLNF"}) {
      const std::string which = std::string(" ") + trans + " " + kind[0];
      // The pack is copied into the lambda and unfolds between kind and x. With zero as beta, y is
      // overwritten and doesn't grow from call to call.
      look(format + "mv" + which, [=, &m] { mv(trans, &m.n, &m.n, &m.one, kind, matrix..., x, &m.zero, y); });
      // Indexing from 1 goes with dense operands stored by columns, so ld must be at least the
      // number of their rows.
      look(format + "mm" + which,
           [=, &m] { mm(trans, &m.n, &m.few, &m.n, &m.one, kind, matrix..., x, &ld, &m.zero, y, &ld); });
      // Solves need a triangular matrix. They read x and write y, so each repeat solves the same
      // system.
      if (*kind != 'T') continue;
      look(format + "sv" + which, [=, &m] { sv(trans, &m.n, &m.one, kind, matrix..., x, y); });
      look(format + "sm" + which, [=, &m] { sm(trans, &m.n, &m.few, &m.one, kind, matrix..., x, &ld, y, &ld); });
    }
}

/// The classic names
template <class Look>
void look_at_classic_sparse(const Look& look, stored_matrix& m) {
  const auto n = &m.n;
  double* const value = m.csr.value.data();
  // The classic calls take separate arrays for the start and the end of rows. As rows follow each
  // other without gaps, the end of one is the start of the next, and one array shifted by one
  // serves for both.
  int32_t *const column = m.csr.column.data(), *const start = m.csr.start.data(), *const end = start + 1;
// Expands to the four routines in the order in which look_at_format takes them: mv, sv, mm, sm.
#define ORVO_FOUR(format)                                                                                        \
  orvo_spblas_lp64_orvo_d##format##mv, orvo_spblas_lp64_orvo_d##format##sv, orvo_spblas_lp64_orvo_d##format##mm, \
      orvo_spblas_lp64_orvo_d##format##sm
  look_at_format(look, "dcsr", m, *n, ORVO_FOUR(csr), value, column, start, end);
  // The same arrays read as columns describe the transposed matrix, with as many entries.
  look_at_format(look, "dcsc", m, *n, ORVO_FOUR(csc), value, column, start, end);
  look_at_format(look, "dcoo", m, *n, ORVO_FOUR(coo), value, m.row.data(), column, &m.count);
  look_at_format(look, "ddia", m, *n, ORVO_FOUR(dia), m.bands.data(), n, m.offsets.data(), &m.diagonals);
  look_at_format(look, "dsky", m, *n, ORVO_FOUR(sky), m.skyline.data(), m.skyline_start.data());
#undef ORVO_FOUR
  // The order of the blocks follows the sizes.
  const int32_t* const lb = &m.block;
  // These lambdas slip the block size in behind the sizes, and the remaining arguments pass
  // through unchanged. The sizes count blocks, but the leading dimension counts elements, hence n
  // times the block size.
  look_at_format(
      look, "dbsr", m, *n * *lb,
      [=](auto trans, auto rows, auto columns, auto... rest) {
        orvo_spblas_lp64_orvo_dbsrmv(trans, rows, columns, lb, rest...);
      },
      [=](auto trans, auto rows, auto... rest) { orvo_spblas_lp64_orvo_dbsrsv(trans, rows, lb, rest...); },
      [=](auto trans, auto rows, auto sides, auto columns, auto... rest) {
        orvo_spblas_lp64_orvo_dbsrmm(trans, rows, sides, columns, lb, rest...);
      },
      [=](auto trans, auto rows, auto sides, auto... rest) {
        orvo_spblas_lp64_orvo_dbsrsm(trans, rows, sides, lb, rest...);
      },
      m.blocks.data(), column, start, end);

  // A + A, A A, and A A as a dense matrix
  static constexpr int32_t at_once = 0, unsorted = 7, sorted = 0;
  // Enough for both results: a row of A + A has at most 7 entries. A row of A A reaches the points
  // within two steps on the grid, which are 1 + 6 + 6 + 12 = 25.
  const int32_t room = 40 * *n;
  std::vector<int32_t> rows(*n + 1), columns(room);
  std::vector<double> values(room);
  int32_t info = 0;
  look("dcsradd", [&] {
    orvo_spblas_lp64_orvo_dcsradd("N", &at_once, &sorted, n, n, value, column, start, &m.one, value, column, start,
                                  values.data(), columns.data(), rows.data(), &room, &info);
  });
  // Loops over addresses, because the routine takes its option by address; the comparison below
  // tells the two apart by address too.
  for (const int32_t* const sort : {&unsorted, &sorted})
    look(sort == &sorted ? "dcsrmultcsr sorted" : "dcsrmultcsr", [&] {
      orvo_spblas_lp64_orvo_dcsrmultcsr("N", &at_once, sort, n, n, n, value, column, start, value, column, start,
                                        values.data(), columns.data(), rows.data(), &room, &info);
    });
  // Sees the status of the last call that ran. It's still 0 where the selection has skipped them
  // all.
  check(info);
  // The dense result takes n * n doubles. Side 10 with 1000 rows, 8 MB, is still measured; side 12
  // with 1728 rows isn't.
  if (*n > 1000) return;
  std::vector<double> dense(int64_t{*n} * *n);
  look("dcsrmultd", [&] {
    orvo_spblas_lp64_orvo_dcsrmultd("N", n, n, n, value, column, start, value, column, start, dense.data(), n);
  });
}

/// The handle's products and solves, as they come and prepared, and the calls that make new matrices
template <class Prepared>
void look_at_handles(const Prepared& look, stored_matrix& m) {
  struct use {
    const char* name;
    orvo_sparse_use how;
    bool solves;
  };
  constexpr orvo_sparse_descr general{ORVO_SPARSE_GENERAL, 0, 0};
  constexpr orvo_sparse_descr symmetric{ORVO_SPARSE_SYMMETRIC, ORVO_SPARSE_LOWER, ORVO_SPARSE_NON_UNIT};
  constexpr orvo_sparse_descr lower{ORVO_SPARSE_TRIANGULAR, ORVO_SPARSE_LOWER, ORVO_SPARSE_NON_UNIT};
  constexpr use uses[] = {
      {"product", {ORVO_SPARSE_PLAIN, general, ORVO_SPARSE_VECTOR}, false},
      {"product transposed", {ORVO_SPARSE_TRANSPOSED, general, ORVO_SPARSE_VECTOR}, false},
      {"product symmetric", {ORVO_SPARSE_PLAIN, symmetric, ORVO_SPARSE_VECTOR}, false},
      {"product few columns", {ORVO_SPARSE_PLAIN, general, ORVO_SPARSE_BY_ROWS}, false},
      {"solve", {ORVO_SPARSE_PLAIN, lower, ORVO_SPARSE_VECTOR}, true},
      {"solve transposed", {ORVO_SPARSE_TRANSPOSED, lower, ORVO_SPARSE_VECTOR}, true},
      {"solve few columns", {ORVO_SPARSE_PLAIN, lower, ORVO_SPARSE_BY_ROWS}, true},
  };
  // Stored by rows, 4 columns take 4 places a row, so both numbers are few.
  const orvo_sparse_dense x{m.x.data(), m.few, m.few}, y{m.y.data(), m.few, m.few};
  for (const bool prepared : {false, true})
    for (const use& u : uses)
      look(std::string("handle: ") + u.name + (prepared ? " prepared" : ""), [&, prepared] {
        // A new handle for each make(), so nothing that was prepared for another use or another
        // thread budget carries over.
        const std::shared_ptr<orvo_sparse> a = wrap(arrays_of(m.csr));
        if (prepared) {
          // The announcement has to precede the preparation, which can then work for this use.
          check((u.solves ? orvo_sparse_expect_solve : orvo_sparse_expect_product)(a.get(), u.how));
          check(orvo_sparse_prepare(a.get()));
        }
        // Making and preparing the handle stay outside the measured time. The lambda copies the
        // shared_ptr and so keeps the handle alive for as long as it may be called.
        return timed([=, &m] {
          check(u.solves ? orvo_sparse_solve(a.get(), u.how, &m.one, x, y)
                         : orvo_sparse_multiply(a.get(), u.how, &m.one, x, &m.zero, y));
        });
      });

  const std::shared_ptr<orvo_sparse> csr = wrap(arrays_of(m.csr));
  const auto stored_as = [](const std::shared_ptr<orvo_sparse>& a, uint32_t format, int64_t block) {
    return made_by([&](orvo_sparse** made) { return orvo_sparse_store_as(a.get(), format, block, made); });
  };
  // Starts from the row format and replaces the row starts by one row index per entry. Without
  // starts the number of entries has to be given.
  orvo_sparse_arrays coordinates = arrays_of(m.csr);
  coordinates.format = ORVO_SPARSE_COO;
  coordinates.start = nullptr;
  coordinates.entries = m.count;
  coordinates.row = m.row.data();
  const std::shared_ptr<orvo_sparse> coo = wrap(coordinates), csc = stored_as(csr, ORVO_SPARSE_CSC, 0);
  // Blocks of 1 by 1 keep the pattern of the entries, so the conversions compare with those of the
  // row format.
  const std::shared_ptr<orvo_sparse> bsr = stored_as(csr, ORVO_SPARSE_BSR, 1);
  const auto making = [&](const char* name, auto make) {
    // The new matrix is dropped within the measured call, so the time includes its release.
    look(std::string("handle: ") + name, [=] { return timed([=] { made_by(make); }); });
  };
  // A pointer of its own, since a [=] lambda that named m would copy the whole stored matrix.
  const double* const one = &m.one;
  making("copy", [=](orvo_sparse** made) { return orvo_sparse_duplicate(csr.get(), made); });
  making("coo to csr", [=](orvo_sparse** made) { return orvo_sparse_store_as(coo.get(), ORVO_SPARSE_CSR, 0, made); });
  making("csr to csc", [=](orvo_sparse** made) { return orvo_sparse_store_as(csr.get(), ORVO_SPARSE_CSC, 0, made); });
  making("csc to csr", [=](orvo_sparse** made) { return orvo_sparse_store_as(csc.get(), ORVO_SPARSE_CSR, 0, made); });
  making("csr to bsr", [=](orvo_sparse** made) { return orvo_sparse_store_as(csr.get(), ORVO_SPARSE_BSR, 1, made); });
  making("bsr to csr", [=](orvo_sparse** made) { return orvo_sparse_store_as(bsr.get(), ORVO_SPARSE_CSR, 0, made); });
  for (const auto& [name, a] : {std::pair{"csr ", csr}, std::pair{"bsr ", bsr}}) {
    const std::string format = name;
    // The temporary string lives until making returns, and making has copied the name by then.
    making((format + "transposed").c_str(),
           [=, a = a](orvo_sparse** made) { return orvo_sparse_transposed(a.get(), ORVO_SPARSE_TRANSPOSED, made); });
    making((format + "A + A").c_str(),
           [=, a = a](orvo_sparse** made) { return orvo_sparse_sum(a.get(), ORVO_SPARSE_PLAIN, one, a.get(), made); });
    making((format + "A A").c_str(),
           [=, a = a](orvo_sparse** made) { return orvo_sparse_product(a.get(), ORVO_SPARSE_PLAIN, a.get(), made); });
  }
}

// Walks through cubes from 27 to 13824 rows, to cover sizes where a team may not pay off and sizes
// where it may.
inline void look_at_sparse(sweep& s) {
  for (const int32_t side : {3, 4, 5, 6, 7, 8, 10, 12, 14, 16, 20, 24}) {
    stored_matrix m(side);
    // Part of each name, so that the selection can tell the sizes apart.
    const std::string size = ", " + std::to_string(m.count) + " entries";
    look_at_classic_sparse([&](const std::string& name, auto call) { s.look(name + size, timed(call)); }, m);
    // Handles go through look_at_prepared, which calls make once with one thread and once with the
    // whole team, so that each side is timed on what was prepared for it.
    look_at_handles([&](const std::string& name, auto make) { s.look_at_prepared(name + size, make); }, m);
  }
}

}  // namespace orvo::bench
