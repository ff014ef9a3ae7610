/*
 * Adapts the routines steqr, stedc, laed2 and laed3 to matrix views and returned results. The
 * first two solve a whole tridiagonal problem; the other two are the halves of one merge, where
 * laed3 continues from the arrays and the k that laed2 leaves.
 */
#include "core/lapack/divide_conquer/published.hpp"

#include "core/lapack/routines.hpp"

using namespace orvo;

ORVO_LAPACK_REAL_ROUTINE(steqr, void(char compz, int64_t n, T* d, T* e, T* z, int64_t ldz, T* work, int64_t* info))
ORVO_LAPACK_REAL_ROUTINE(stedc, void(char compz, int64_t n, T* d, T* e, T* z, int64_t ldz, T* work, int64_t lwork,
                                     int64_t* iwork, int64_t liwork, int64_t* info))
ORVO_LAPACK_REAL_ROUTINE(laed2, void(int64_t* k, int64_t n, int64_t n1, T* d, T* q, int64_t ldq, int64_t* indxq, T* rho,
                                     T* z, T* dlamda, T* w, T* q2, int64_t* indx, int64_t* indxc, int64_t* indxp,
                                     int64_t* coltyp, int64_t* info))
ORVO_LAPACK_REAL_ROUTINE(laed3, void(int64_t k, int64_t n, int64_t n1, T* d, T* q, int64_t ldq, T rho, T* dlamda,
                                     const T* q2, const int64_t* indx, const int64_t* ctot, T* w, T* s, int64_t* info))

template <class R>
int64_t orvo_lapack_steqr(R* d, R* e, matrix_view<R> z, R* work) {
  int64_t info;
  // 'I' makes the routine start z from the identity, so its former contents do not matter and the
  // vectors are those of the tridiagonal matrix itself. d is replaced by the eigenvalues and e is
  // destroyed.
  archive::steqr<R>('I', z.cols, d, e, z.data, z.ld, work, &info);
  return info;
}

template <class R>
int64_t orvo_lapack_stedc(R* d, R* e, matrix_view<R> z, R* work, int64_t* iwork) {
  int64_t info;
  // The lengths are passed on unchecked against the buffers, which must be as large as the two
  // functions say: for order 10, 141 elements of work and 53 of iwork.
  archive::stedc<R>('I', z.cols, d, e, z.data, z.ld, work, stedc_work(z.cols), iwork, stedc_iwork(z.cols), &info);
  return info;
}

// The result is k and not info, which is dropped. Though m is const, the arrays and the rho it
// points to are overwritten.
template <class R>
int64_t orvo_lapack_xlaed2(const merge_problem<R>& m) {
  int64_t k = 0, info;
  archive::laed2<R>(&k, m.n, m.n1, m.d, m.q.data, m.q.ld, m.indxq, m.rho, m.z, m.dlamda, m.w, m.q2, m.indx, m.indxc,
                    m.indxp, m.coltyp, &info);
  return k;
}

// Takes rho by value, so it must be read after laed2 has changed it. indx is what laed2 left in
// indxc, and ctot the four counts from coltyp. The order n is taken from q.rows.
template <class R>
int64_t orvo_lapack_xlaed3(int64_t k, int64_t n1, R* d, matrix_view<R> q, R rho, R* dlamda, const R* q2,
                           const int64_t* indx, const int64_t* ctot, R* w, R* s) {
  int64_t info;
  archive::laed3<R>(k, q.rows, n1, d, q.data, q.ld, rho, dlamda, q2, indx, ctot, w, s, &info);
  return info;
}

#define INSTANTIATE(p, R)                                                                                    \
  template int64_t orvo_lapack_steqr(R*, R*, matrix_view<R>, R*);                                            \
  template int64_t orvo_lapack_stedc(R*, R*, matrix_view<R>, R*, int64_t*);                                  \
  template int64_t orvo_lapack_xlaed2(const merge_problem<R>&);                                              \
  template int64_t orvo_lapack_xlaed3(int64_t, int64_t, R*, matrix_view<R>, R, R*, const R*, const int64_t*, \
                                      const int64_t*, R*, R*);
ORVO_FOR_EACH_REAL(INSTANTIATE)
