// Sparse products, sums, transposition and building from coordinates, beside SuiteSparse:GraphBLAS.
#include <unistd.h>

#include "bench/sparse_handle/support.hpp"

#ifdef ORVO_HAVE_GRAPHBLAS
extern "C" {
#include <GraphBLAS.h>
}

using namespace orvo::bench;

namespace {

/// A new matrix of order n that fill(matrix) computes; its rows may stay unsorted
template <class Fill>
GrB_Matrix peer_matrix(GrB_Index n, Fill&& fill) {
  // Belongs to the caller, who must free it.
  GrB_Matrix c;
  GrB_Matrix_new(&c, GrB_FP64, n, n);
  check(fill(c));
  return c;
}

// Both libraries build their own A from the same shuffled coordinates, and B as its transpose.
// Those matrices are the operands of the timed products and sums.
void measure(const std::string& name, sparse m) {
  const GrB_Index n = m.rows, entries = m.column.size();
  std::vector<int32_t> row(entries), column = m.column;
  // Spells out the row of each entry, from 1, since coordinates have no row starts.
  for (int32_t i = 0; i < m.rows; ++i) std::fill(row.begin() + m.start[i] - 1, row.begin() + m.start[i + 1] - 1, i + 1);
  // Two generators with the same seed permute two arrays of equal length alike, so each row stays
  // with its column. The values aren't moved, so they land on other entries, but on the same ones
  // for both libraries.
  std::shuffle(row.begin(), row.end(), std::mt19937(1));
  std::shuffle(column.begin(), column.end(), std::mt19937(1));
  std::vector<GrB_Index> peer_row(entries), peer_column(entries);
  for (GrB_Index p = 0; p < entries; ++p) {
    // GraphBLAS counts from 0.
    peer_row[p] = row[p] - 1;
    peer_column[p] = column[p] - 1;
  }
  // Starts from the description of m by compressed rows, whose values it keeps, and replaces the
  // structure. The arrays row and column must outlive its use.
  orvo_sparse_arrays coordinates = arrays_of(m);
  coordinates.format = ORVO_SPARSE_COO;
  coordinates.start = nullptr;
  coordinates.entries = entries;
  coordinates.row = row.data();
  coordinates.index = column.data();

  const auto build = [&](orvo_sparse** made) {
    // The temporary handle lives until the call has returned.
    return orvo_sparse_store_as(wrap(coordinates).get(), ORVO_SPARSE_CSR, 0, made);
  };
  const auto peer_build = [&](GrB_Matrix c) {
    return GrB_Matrix_build_FP64(c, peer_row.data(), peer_column.data(), m.value.data(), entries, GrB_PLUS_FP64);
  };
  const handle a = made_by(build);
  GrB_Matrix peer_a = peer_matrix(n, peer_build);
  const auto transpose = [&](orvo_sparse** made) {
    return orvo_sparse_transposed(a.get(), ORVO_SPARSE_TRANSPOSED, made);
  };
  const auto peer_transpose = [&](GrB_Matrix c) { return GrB_transpose(c, nullptr, nullptr, peer_a, nullptr); };
  const handle b = made_by(transpose);
  GrB_Matrix peer_b = peer_matrix(n, peer_transpose);
  // In nonblocking mode GraphBLAS may put work off. Finishing B here keeps its transposition out
  // of the timed sums.
  GrB_Matrix_wait(peer_b, GrB_MATERIALIZE);

  const auto line = [&](const char* what, auto&& ours, auto&& theirs) {
    // Makes and frees a result in each run, as made_by does on our side when its handle is
    // dropped.
    const auto peer = [&] {
      GrB_Matrix c = peer_matrix(n, theirs);
      GrB_Matrix_free(&c);
    };
    report((name + what).c_str(), 1e-6 * entries, "M/s", compare([&] { made_by(ours); }, peer, 0.3));
  };
  const double one = 1;
  line(
      " A A", [&](orvo_sparse** made) { return orvo_sparse_product(a.get(), ORVO_SPARSE_PLAIN, a.get(), made); },
      [&](GrB_Matrix c) {
        return GrB_mxm(c, nullptr, nullptr, GrB_PLUS_TIMES_SEMIRING_FP64, peer_a, peer_a, nullptr);
      });
  line(
      " A + B", [&](orvo_sparse** made) { return orvo_sparse_sum(a.get(), ORVO_SPARSE_PLAIN, &one, b.get(), made); },
      [&](GrB_Matrix c) {
        return GrB_Matrix_eWiseAdd_BinaryOp(c, nullptr, nullptr, GrB_PLUS_FP64, peer_a, peer_b, nullptr);
      });
  line(" transposed", transpose, peer_transpose);
  line(" from shuffled coordinates", build, peer_build);
  GrB_Matrix_free(&peer_a);
  GrB_Matrix_free(&peer_b);
}

}  // namespace

int main(int, char** argv) {
  // Our allocator asks for huge pages; without them the peer would lose to page faults alone.
  if (!getenv("GLIBC_TUNABLES")) {
    // glibc reads its tunables when a process starts, so the program sets them and runs itself
    // again. The second time the variable exists and this is skipped. If the call fails, the
    // benchmark goes on without them.
    setenv("GLIBC_TUNABLES", "glibc.malloc.hugetlb=1", 1);
    execv("/proc/self/exe", argv);
  }
  GrB_init(GrB_NONBLOCKING);
  measure("7 points", laplacian(100, 7));
  measure("27 points", laplacian(64, 27));
  measure("random", random_columns(500000, 7));
  GrB_finalize();
}
#else
int main() { puts("sparse_handle/sparse_sparse: GraphBLAS is not installed"); }
#endif
