// Which calls would one thread finish sooner than the team? A sweep over orders of 1 to 300 for the dense families, and
// over 100 to 100,000 entries for vectors, sparse matrices and grids. It prints each call that keeps less than 0.8 of
// its speed on one thread.
//
//   bench.services.alone [PART OF A NAME]...     alone dtrsm;     alone "dgemm 100"
#include "bench/services/alone/blas.hpp"
#include "bench/services/alone/grids.hpp"
#include "bench/services/alone/lapack.hpp"
#include "bench/services/alone/sparse.hpp"

using namespace orvo::bench;

int main(int argc, char** argv) {
  const selection chosen(argc, argv);
  sweep all(chosen);
  look_at_vectors(all);
  look_at_matrix_vector(all);
  look_at_products(all);
  look_at_transpositions(all);
  look_at_factorizations(all);
  look_at_orthogonal(all);
  look_at_eigenvalues(all);
  look_at_solves(all);
  look_at_auxiliaries(all);
  look_at_sparse(all);
  look_at_transforms(all);
  look_at_poisson(all);
  look_at_direct_solver(all);
  all.print_sum();
}
