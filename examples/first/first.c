/*
 * Multiplies two matrices of order 2 with dgemm, whose sizes and scalars go by address.
 */
#include <orvo/blas.h>
#include <orvo/serv.h>
#include <stdio.h>

int main(void) {
  const int64_t n = 2;
  const double one = 1, zero = 0;
  const double a[] = {1, 3, 2, 4}; /* column by column */
  const double b[] = {5, 7, 6, 8};
  double c[4];
  orvo_blas_dgemm("N", "N", &n, &n, &n, &one, a, &n, b, &n, &zero, c, &n); /* C = A B */
  /* Stored by columns, printed by rows: [19 22; 43 50]. */
  printf("C = [%g %g; %g %g]\n", c[0], c[2], c[1], c[3]);
  printf("larger calls use up to %d threads\n", orvo_serv_get_max_threads());
  return 0;
}
