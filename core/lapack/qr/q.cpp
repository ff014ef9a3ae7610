/*
 * Forms or applies the Q of a QR, LQ, QL or RQ factorization by handing the call to the archive
 * routine for that kind. The four functions differ in the signature they need, and of_kind picks
 * one of four routines that share it. Only orvo_lapack_xorm decides more: for few columns and many
 * reflectors it asks the blocked routine for its work size alone and lets orvo_lapack_orm2 do the
 * work.
 */
#include "core/lapack/qr/q.hpp"

#include <array>

#include "core/lapack/basics.hpp"
#include "core/lapack/routines.hpp"

template <class T>
using unblocked_generator = void(int64_t m, int64_t n, int64_t k, T* a, int64_t lda, const T* tau, T* work,
                                 int64_t* info);
template <class T>
using generator = void(int64_t m, int64_t n, int64_t k, T* a, int64_t lda, const T* tau, T* work, int64_t lwork,
                       int64_t* info);
// The reflectors in a are not const because they are changed and restored during the call, so two
// threads must not apply them from the same array at once.
template <class T>
using unblocked_applier = void(char side, char trans, int64_t m, int64_t n, int64_t k, T* a, int64_t lda, const T* tau,
                               T* c, int64_t ldc, T* work, int64_t* info);
template <class T>
using applier = void(char side, char trans, int64_t m, int64_t n, int64_t k, T* a, int64_t lda, const T* tau, T* c,
                     int64_t ldc, T* work, int64_t lwork, int64_t* info);

// Each pair is used below under its first name, for real and complex T alike. The signature must
// fit the group: the unblocked routines take no lwork, and the appliers also take side, trans and
// C.
ORVO_LAPACK_TWINS(org2r, ung2r, unblocked_generator<T>)
ORVO_LAPACK_TWINS(orgl2, ungl2, unblocked_generator<T>)
ORVO_LAPACK_TWINS(org2l, ung2l, unblocked_generator<T>)
ORVO_LAPACK_TWINS(orgr2, ungr2, unblocked_generator<T>)
ORVO_LAPACK_TWINS(orgqr, ungqr, generator<T>)
ORVO_LAPACK_TWINS(orglq, unglq, generator<T>)
ORVO_LAPACK_TWINS(orgql, ungql, generator<T>)
ORVO_LAPACK_TWINS(orgrq, ungrq, generator<T>)
ORVO_LAPACK_TWINS(orm2r, unm2r, unblocked_applier<T>)
ORVO_LAPACK_TWINS(orml2, unml2, unblocked_applier<T>)
ORVO_LAPACK_TWINS(orm2l, unm2l, unblocked_applier<T>)
ORVO_LAPACK_TWINS(ormr2, unmr2, unblocked_applier<T>)
ORVO_LAPACK_TWINS(ormqr, unmqr, applier<T>)
ORVO_LAPACK_TWINS(ormlq, unmlq, applier<T>)
ORVO_LAPACK_TWINS(ormql, unmql, applier<T>)
ORVO_LAPACK_TWINS(ormrq, unmrq, applier<T>)

using namespace orvo::archive;
using orvo::reflector_kind;
using orvo::upper, orvo::work_query;

// The kind is the index into the array, so the parameters must keep the order of the enumerators
// in reflector_kind: lq is 1 and picks the second. All four have one type, so the compiler would
// not notice a swap.
template <class Routine>
static Routine of_kind(reflector_kind kind, Routine qr, Routine lq, Routine ql, Routine rq) {
  return std::array{qr, lq, ql, rq}[static_cast<size_t>(kind)];
}

template <class T>
void orvo_lapack_org2(reflector_kind kind, int64_t m, int64_t n, int64_t k, T* a, int64_t lda, const T* tau, T* work) {
  // The archive routine writes info, but it is not passed on; the caller has to see to legal
  // arguments beforehand.
  int64_t info;
  of_kind(kind, org2r<T>, orgl2<T>, org2l<T>, orgr2<T>)(m, n, k, a, lda, tau, work, &info);
}

template <class T>
void orvo_lapack_xorg(reflector_kind kind, int64_t m, int64_t n, int64_t k, T* a, int64_t lda, const T* tau, T* work,
                      int64_t lwork) {
  int64_t info;
  of_kind(kind, orgqr<T>, orglq<T>, orgql<T>, orgrq<T>)(m, n, k, a, lda, tau, work, lwork, &info);
}

template <class T>
void orvo_lapack_orm2(reflector_kind kind, char side, char trans, int64_t m, int64_t n, int64_t k, T* a, int64_t lda,
                      const T* tau, T* c, int64_t ldc, T* work) {
  int64_t info;
  of_kind(kind, orm2r<T>, orml2<T>, orm2l<T>, ormr2<T>)(side, trans, m, n, k, a, lda, tau, c, ldc, work, &info);
}

template <class T>
void orvo_lapack_xorm(reflector_kind kind, char side, char trans, int64_t m, int64_t n, int64_t k, T* a, int64_t lda,
                      const T* tau, T* c, int64_t ldc, T* work, int64_t lwork) {
  constexpr int64_t archive_block = 32;  // as many reflectors never go by blocks
  int64_t info;
  const auto blocked = [&](int64_t length) {
    of_kind(kind, ormqr<T>, ormlq<T>, ormql<T>, ormrq<T>)(side, trans, m, n, k, a, lda, tau, c, ldc, work, length,
                                                          &info);
  };
  // From the left, n is the number of columns that Q is applied to. With n = 2 and k = 200 the
  // triangular factors would cost more than they save; with k = 20 the archive routine takes one
  // reflector after the other anyway.
  const bool few = upper(side) == 'L' && n <= orvo::few_vectors && k > archive_block;
  // For few columns this is only a query, which leaves C alone and puts the best size in work[0].
  // Otherwise it is the whole job, or the caller's own query.
  blocked(few ? work_query : lwork);
  if (!few || lwork == work_query) return;
  // orvo_lapack_orm2 uses work as scratch, so the size is kept aside and put back; the caller
  // finds the same answer in work[0] on either path.
  const T size = work[0];
  orvo_lapack_orm2(kind, side, trans, m, n, k, a, lda, tau, c, ldc, work);
  work[0] = size;
}

#define INSTANTIATE(p, T)                                                                                          \
  template void orvo_lapack_org2(reflector_kind, int64_t, int64_t, int64_t, T*, int64_t, const T*, T*);            \
  template void orvo_lapack_xorg(reflector_kind, int64_t, int64_t, int64_t, T*, int64_t, const T*, T*, int64_t);   \
  template void orvo_lapack_orm2(reflector_kind, char, char, int64_t, int64_t, int64_t, T*, int64_t, const T*, T*, \
                                 int64_t, T*);                                                                     \
  template void orvo_lapack_xorm(reflector_kind, char, char, int64_t, int64_t, int64_t, T*, int64_t, const T*, T*, \
                                 int64_t, T*, int64_t);
ORVO_FOR_EACH_PRECISION(INSTANTIATE)
