// Y = A X by all ranks, for the residuals of refinement. Every rank has all of A; X and Y are rank 0's.
#include "cluster_solver/io/piece.hpp"
#include "cluster_solver/io/product_plan.hpp"
#include "cluster_solver/io/sparse_blas.hpp"
#include "core/cluster/part_table.hpp"
#include "orvo/cpds.h"

namespace orvo::cluster {
namespace {

/// Compressed rows, from 1
template <class T, class I>
struct compressed_matrix {
  I n, mtype;
  const I *starts, *columns;
  const T* values;

  // Even matrix types store the upper triangle alone. Type 6 is complex but symmetric, so its
  // mirrored entries are not conjugated.
  bool one_triangle() const { return mtype % 2 == 0; }
  bool hermitian() const { return is_complex<T> && one_triangle() && mtype != 6; }
};

/// y += (the strict upper triangle of some rows)^T x, or ^H
template <class T, class I>
void add_mirrored(const compressed_matrix<T, I>& a, range rows, const T* x, T* y) {
  // An entry 5 in row 0, column 1 with x[0] = 2 adds 10 to y[1]. The diagonal is left out, as the
  // product of the rows has it already.
  const bool hermitian = a.hermitian();
  for (int64_t i = rows.first; i < rows.last; ++i) {
    for (int64_t k = a.starts[i] - 1; k < a.starts[i + 1] - 1; ++k) {
      const int64_t j = a.columns[k] - 1;
      if (j != i) y[j] += (hermitian ? conjugate(a.values[k]) : a.values[k]) * x[i];
    }
  }
}

template <class T, class I>
bool multiply_by_rows(const communicator& comm, const compressed_matrix<T, I>& a, T* x, T* y) {
  const int ranks = comm.size(), me = comm.rank();
  work_buffer<int64_t> bounds(ranks + 1);
  part_table blocks(ranks);
  if (bounds) product_row_bounds(a.starts, a.n, ranks, bounds.data());
  // Without bounds the range is empty, so that this rank still reaches agree() and the others
  // aren't left waiting.
  const range rows = bounds ? range{bounds[me], bounds[me + 1]} : range{0, 0};
  work_buffer<I> starts(rows.size() + 1);
  if (comm.agree(!bounds || !blocks || !starts)) return false;

  // The block's row starts are shifted to begin at 1: from 1, 4, 6, 9, rows 1 and 2 get before = 3
  // and 1, 3, 6. Columns keep their numbers, so each rank needs all of x.
  const I before = a.starts[rows.first] - 1, height = static_cast<I>(rows.size());
  for (int64_t i = 0; i <= height; ++i) starts[i] = a.starts[rows.first + i] - before;
  const auto multiply_block = [&](T* out) {
    const T one = 1, zero = 0;
    sparse_blas<T, I>::csrmv("N", &height, &a.n, &one, "GUNF", a.values + before, a.columns + before, &starts[0],
                             &starts[1], x, &zero, out);
  };
  comm.bcast(x, a.n);
  if (a.one_triangle()) {
    std::fill_n(y, a.n, T(0));
    // This overwrites its rows of y, so it has to precede the mirrored additions. Those reach rows
    // of other ranks too, hence a full y on each rank and a sum at the end.
    multiply_block(y + rows.first);
    add_mirrored(a, rows, x, y);
    comm.reduce(y, y, a.n);
  } else {
    multiply_block(y);
    // Rank 0's rows come first, so its result is already in place and it contributes nothing to
    // the gathering.
    for (int r = 1; r < ranks; ++r) blocks.set(r, {bounds[r], bounds[r + 1]});
    comm.gatherv(y, me == 0 ? 0 : height, y, blocks);
  }
  return true;
}

template <class T, class I>
void multiply_by_columns(const communicator& comm, const compressed_matrix<T, I>& a, int64_t nrhs, T* x, T* y) {
  const int64_t n = a.n;
  const column_share mine = product_columns(nrhs, comm.size(), comm.rank());
  // Calls move(first value, count, partner) for each message between rank 0 and another one.
  const auto for_each_message = [&](auto&& move) {
    // Other ranks pack their two column ranges one behind the other: with n = 10, a run of 3
    // columns and 1 extra begin at 0 and 30. Rank 0 uses the true positions. Both sides take the
    // run first, so that the messages match.
    if (comm.rank() != 0) {
      move(0, mine.run.size() * n, 0);
      move(mine.run.size() * n, mine.extra.size() * n, 0);
      return;
    }
    for (int r = 1; r < comm.size(); ++r) {
      const column_share theirs = product_columns(nrhs, comm.size(), r);
      for (const range some : {theirs.run, theirs.extra}) move(some.first * n, some.size() * n, r);
    }
  };

  for_each_message([&](int64_t first, int64_t count, int partner) {
    if (partner == 0) return comm.recv(x + first, count, 0, tag::entries);
    comm.send(x + first, count, partner, tag::entries);
  });
  // Each rank multiplies by the whole matrix here, so the library can mirror the triangle itself.
  // Rank 0 works in place, which needs its columns to be the first ones.
  if (const I count = static_cast<I>(mine.size()); count > 0) {
    const char* symmetry = a.hermitian() ? "HUNF" : "SUNF";
    const T one = 1, zero = 0;
    sparse_blas<T, I>::csrmm("N", &a.n, &count, &a.n, &one, a.one_triangle() ? symmetry : "GUNF", a.values, a.columns,
                             a.starts, a.starts + 1, x, &a.n, &zero, y, &a.n);
  }
  for_each_message([&](int64_t first, int64_t count, int partner) {
    if (partner == 0) return comm.send(y + first, count, 0, tag::entries);
    comm.recv(y + first, count, partner, tag::entries);
  });
}

template <class T, class I>
I orvo_pds_amuxy_czovuvod(const communicator& comm, const compressed_matrix<T, I>& a, int64_t nrhs, T* x, T* y) {
  // Rank 0 alone calls this broadcast here, so the other ranks have to meet it before they enter.
  // It goes out even if there is nothing to multiply.
  I announcement = 1;
  if (comm.rank() == 0) comm.bcast(&announcement, 1);
  if (a.n < 1 || nrhs < 1) return 0;
  if (nrhs == 1) return multiply_by_rows(comm, a, x, y) ? 0 : status_no_memory;
  multiply_by_columns(comm, a, nrhs, x, y);
  return 0;
}

}  // namespace

#define EXPORT(name, T, I)                                                                                          \
  extern "C" ORVO_API void name(I* error, const I* n, const I* nrhs, const I* mtype, const I*, const void*,         \
                                const I* ia, const I* ja, const T* a, T* x, T* y, T*, const int32_t* comm) {        \
    *error = orvo_pds_amuxy_czovuvod<T, I>(communicator::from_number(*comm), {*n, *mtype, ia, ja, a}, *nrhs, x, y); \
  }
// The value type follows from the name called; mtype decides only about the triangle and the
// conjugation.
#define EXPORT_COPY(infix, R, C, I)              \
  EXPORT(orvo_pds_##infix##amuxy_czovuvod, R, I) \
  EXPORT(orvo_pds_##infix##c_amuxy_czovuvod, C, I)
ORVO_PDS_FOR_EACH_COPY(EXPORT_COPY)

}  // namespace orvo::cluster
