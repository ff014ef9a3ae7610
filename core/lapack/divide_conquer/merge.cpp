/*
 * Joins the eigenvalues of two solved halves of a tridiagonal problem into those of the whole. In
 * a merge_problem, prepare scales and sorts, and deflate then sets aside the columns that need no
 * more work. The rest form a secular_equation, where all roots must be found before the weights
 * are corrected, and all weights corrected before vectors are formed, because each step overwrites
 * or reads what the one before it left. A recorded_merge gets its equation from laeda and laed8
 * instead and keeps the running offsets of the history. sort_merged gives the final order.
 */
#include "core/lapack/divide_conquer/merge.hpp"

#include <numeric>

#include "core/blas/level1.hpp"
#include "core/lapack/routines.hpp"

ORVO_LAPACK_REAL_ROUTINE(lamrg, void(int64_t n1, int64_t n2, const T* a, int64_t step1, int64_t step2, int64_t* index))
ORVO_LAPACK_REAL_ROUTINE(laed4,
                         void(int64_t n, int64_t i, const T* d, const T* z, T* delta, T rho, T* root, int64_t* info))
ORVO_LAPACK_REAL_ROUTINE(laeda, void(int64_t n, int64_t levels, int64_t level, int64_t index, const int64_t* prmptr,
                                     const int64_t* perm, const int64_t* givptr, const int64_t* givcol, const T* givnum,
                                     const T* q, const int64_t* qptr, T* z, T* scratch, int64_t* info))
ORVO_LAPACK_REAL_ROUTINE(laed8, void(int64_t icompq, int64_t* k, int64_t n, int64_t qsiz, T* d, T* q, int64_t ldq,
                                     int64_t* indxq, T* rho, int64_t n1, T* z, T* dlamda, T* q2, int64_t ldq2, T* w,
                                     int64_t* perm, int64_t* rotations, int64_t* givcol, T* givnum, int64_t* indxp,
                                     int64_t* indx, int64_t* info))
ORVO_LAPACK_COMPLEX_VARIANT(laed8, void(int64_t* k, int64_t n, int64_t qsiz, T* q, int64_t ldq, orvo::real_of<T>* d,
                                        orvo::real_of<T>* rho, int64_t n1, orvo::real_of<T>* z,
                                        orvo::real_of<T>* dlamda, T* q2, int64_t ldq2, orvo::real_of<T>* w,
                                        int64_t* indxp, int64_t* indx, int64_t* indxq, int64_t* perm,
                                        int64_t* rotations, int64_t* givcol, orvo::real_of<T>* givnum, int64_t* info))

namespace orvo {
namespace {

// Needs n of at least 1, since xiamax counts from 1 and its result is lowered by 1 to index x.
template <class R>
R largest_magnitude(int64_t n, const R* x) {
  return std::abs(x[orvo_blas_xiamax(n, x, 1) - 1]);
}

}  // namespace

// With a negative rho the lower part of z changes sign, so that rho times an upper and a lower
// element stays the same once rho is made positive.
template <class R>
R merge_problem<R>::prepare() const {
  // z is two unit vectors end to end.
  if (*rho < 0) orvo_blas_xscal(n - n1, R(-1), z + n1, 1);
  // The length of z is sqrt 2 here. Dividing by it halves z z^T, which the doubled rho makes up
  // for: -3 becomes 6.
  orvo_blas_xscal(n, 1 / std::sqrt(R(2)), z, 1);
  *rho = std::abs(2 * *rho);

  // Each half was sorted with numbers of its own. With n1 = 3, entry 1 of the lower half becomes
  // column 4.
  for (int64_t i = n1; i < n; ++i) indxq[i] += n1;
  // dlamda is only scratch for the merge of the two sorted runs; deflate fills it anew with the
  // poles.
  for (int64_t i = 0; i < n; ++i) dlamda[i] = d[indxq[i] - 1];
  archive::lamrg<R>(n1, n - n1, dlamda, 1, 1, indxc);
  for (int64_t i = 0; i < n; ++i) indx[i] = indxq[indxc[i] - 1];
  return 8 * unit_roundoff<R> * std::max(largest_magnitude(n, d), largest_magnitude(n, z));
}

// Uses rho and z as prepare leaves them. If even the largest element of z adds nothing above the
// tolerance, the eigenvalues in d stand as they are.
template <class R>
bool merge_problem<R>::is_negligible(R tolerance) const {
  return *rho * largest_magnitude(n, z) <= tolerance;
}

template <class R>
void merge_problem<R>::deflate(R tolerance) const {
  std::fill_n(coltyp, n1, upper_column);
  std::fill_n(coltyp + n1, n - n1, lower_column);

  // indxp fills from both ends: the columns that go on ascend from the front, the deflated ones from the back.
  int64_t k = 0, tail = n;
  // Reads d and z only when called, so a column that has absorbed others goes on with its rotated
  // values.
  const auto keep = [&](int64_t column) {
    dlamda[k] = d[column];
    w[k] = z[column];
    indxp[k++] = column + 1;
  };
  const auto finish = [&](int64_t column) {
    coltyp[column] = deflated_column;
    indxp[--tail] = column + 1;
  };
  // If two eigenvalues are close enough, a rotation of their vectors moves all of z to the second.
  const auto absorbs = [&](int64_t column, int64_t before) {
    // For z = 0.3 in `before` and 0.4 in `column`, the norm is 0.5, c = 0.8 and s = -0.6;
    // afterwards the two elements are 0 and 0.5.
    const R norm = std::hypot(z[column], z[before]);
    const R c = z[column] / norm, s = -z[before] / norm;
    // The rotation would put this product off the diagonal of D, and it may be dropped only within
    // the tolerance. Written as a negation, the test also refuses a NaN.
    if (!(std::abs((d[column] - d[before]) * c * s) <= tolerance)) return false;
    z[column] = norm;
    z[before] = 0;
    // A mix of an upper and a lower column has no zero half left.
    if (coltyp[column] != coltyp[before]) coltyp[column] = full_column;
    orvo_blas_xrot(n, q.at(0, before), 1, q.at(0, column), 1, c, s);
    const R finished = d[before] * (c * c) + d[column] * (s * s);
    d[column] = d[before] * (s * s) + d[column] * (c * c);
    d[before] = finished;
    finish(before);
    // The deflated eigenvalues must descend from tail on. Columns with a negligible z may have
    // been finished since `before` was visited, and with larger eigenvalues, so the new entry
    // moves back behind those.
    for (int64_t i = tail; i + 1 < n && finished < d[indxp[i + 1] - 1]; ++i) std::swap(indxp[i], indxp[i + 1]);
    return true;
  };

  constexpr int64_t none = -1;
  // The last column with a z that counts waits here, because the next such column may still absorb
  // it. It is kept only when that fails or the columns run out.
  int64_t pending = none;
  for (int64_t j = 0; j < n; ++j) {
    const int64_t column = indx[j] - 1;
    if (*rho * std::abs(z[column]) <= tolerance) {
      finish(column);
      continue;
    }
    if (pending != none && !absorbs(column, pending)) keep(pending);
    pending = column;
  }
  if (pending != none) keep(pending);

  // A counting sort by type
  int64_t counts[deflated_column] = {}, next[deflated_column];
  for (int64_t j = 0; j < n; ++j) ++counts[coltyp[j] - 1];
  std::exclusive_scan(counts, counts + deflated_column, next, int64_t{0});
  // The sort is stable, so poles stay ascending within a type and deflated columns descending.
  // indx receives the column of q, indxc its position in indxp, which for a kept column is also
  // that of its pole.
  for (int64_t j = 0; j < n; ++j) {
    const int64_t place = next[coltyp[indxp[j] - 1] - 1]++;
    indx[place] = indxp[j];
    indxc[place] = j + 1;
  }
  // The types of single columns are lost here. The number of poles is not returned, but is n less
  // the fourth count.
  std::copy_n(counts, deflated_column, coltyp);
}

// Writes only column j and root j, so different roots can be found independently.
template <class R>
int64_t secular_equation<R>::find_root(int64_t j) const {
  int64_t info;
  archive::laed4<R>(k, j + 1, poles, w, vectors.at(0, j), rho, roots + j, &info);
  return info;
}

// For one or two poles laed4 gives the eigenvector itself in place of the differences.

/// w(i)^2 = -prod_j (poles(i) - root(j)) / prod_(j != i) (poles(i) - poles(j)), up to a common factor
template <class R>
void secular_equation<R>::correct_weights(range rows) const {
  if (k <= 2) return;
  // The diagonal difference is the factor without a divisor. For poles 1, 2, 4 and roots 1.5, 3,
  // 5, row 0 gives -0.5 * (-2 / -1) * (-4 / -3) = -1.33, and w(0) becomes 1.15 with its old sign.
  for (int64_t i = rows.first; i < rows.last; ++i) products[i] = vectors(i, i);
  for (int64_t j = 0; j < k; ++j) {
    const R* differences = vectors.at(0, j);
    const R pole = poles[j];
    // Row j is left out, as its divisor would be zero.
    for (const range part : {overlap(rows, {0, j}), overlap(rows, {j + 1, k})})
      for (int64_t i = part.first; i < part.last; ++i) products[i] *= differences[i] / (poles[i] - pole);
  }
  for (int64_t i = rows.first; i < rows.last; ++i) w[i] = std::copysign(std::sqrt(-products[i]), w[i]);
}

// Turns the differences in each column into w(i) / difference, scaled to length 1. The differences
// are gone afterwards, so correct_weights must have finished for all rows.
template <class R>
void secular_equation<R>::form_vectors(range columns, R* scratch) const {
  for (int64_t j = columns.first; j < columns.last; ++j) {
    R* vector = vectors.at(0, j);
    if (k > 2) {
      for (int64_t i = 0; i < k; ++i) vector[i] = w[i] / vector[i];
      const R norm = orvo_blas_xnrm2(k, vector, 1);
      for (int64_t i = 0; i < k; ++i) vector[i] /= norm;
    }
    if (!order) continue;
    // The reordering reads elements already overwritten in the vector, hence the copy.
    std::copy_n(vector, k, scratch);
    for (int64_t i = 0; i < k; ++i) vector[i] = scratch[order[i] - 1];
  }
}

// laeda has to read the history before the offsets are reset or extended. The equation returned
// points into work, d and the history; its roots go to d, and z, no longer needed, serves as its
// scratch.
template <class T>
secular_equation<real_of<T>> recorded_merge<T>::deflate() const {
  const auto& [levels, prmptr, perm, qptr, givptr, givcol, givnum, q] = history;
  R *z = work, *poles = work + n, *w = work + 2 * n;
  int64_t *indx = iwork, *indxp = iwork + n;
  int64_t info;  // only bad arguments would set it
  archive::laeda<R>(n, levels, level, index, prmptr, perm, givptr, givcol, givnum, q, qptr, z, poles, &info);

  // Nothing will ask for the history after the last merge, which may therefore overwrite it.
  const int64_t me = history.number(level, index);
  // Offsets count from 1. Each entry me + 1 set below is where the next merge starts.
  if (level == levels) qptr[me] = prmptr[me] = givptr[me] = 1;

  // With levels = 2 the leaves are 0 to 3, the first merges 4 and 5, and the last 6. Each rotation
  // takes two entries in givcol and givnum, hence the factor 2.
  int64_t* my_perm = perm + prmptr[me] - 1;
  int64_t* my_columns = givcol + 2 * (givptr[me] - 1);
  R* my_angles = givnum + 2 * (givptr[me] - 1);
  int64_t k, rotations;
  R weight = rho;
  if constexpr (is_complex<T>)
    archive::complex_laed8<T>(&k, n, vectors.rows, vectors.data, vectors.ld, d, &weight, n / 2, z, poles, copy.data,
                              copy.ld, w, indxp, indx, indxq, my_perm, &rotations, my_columns, my_angles, &info);
  else
    archive::laed8<T>(vectors.rows > 0 ? 1 : 0, &k, n, vectors.rows, d, vectors.data, vectors.ld, indxq, &weight, n / 2,
                      z, poles, copy.data, copy.ld, w, my_perm, &rotations, my_columns, my_angles, indxp, indx, &info);
  prmptr[me + 1] = prmptr[me] + n;
  givptr[me + 1] = givptr[me] + rotations;
  qptr[me + 1] = qptr[me] + k * k;
  return {k, weight, poles, w, d, history.vectors(me, k), nullptr, z};
}

// The second run is read backwards. For k = 3 and d = 1, 4, 6, 5, 2 the order is 1, 5, 2, 4, 3.
template <class R>
void sort_merged(int64_t n, int64_t k, const R* d, int64_t* indxq) {
  if (k == 0)  // then the deflation has sorted them all
    std::iota(indxq, indxq + n, 1);
  else
    archive::lamrg<R>(k, n - k, d, 1, -1, indxq);
}

#define INSTANTIATE_REAL(p, R)         \
  template struct merge_problem<R>;    \
  template struct secular_equation<R>; \
  template void sort_merged(int64_t, int64_t, const R*, int64_t*);
ORVO_FOR_EACH_REAL(INSTANTIATE_REAL)
#define INSTANTIATE(p, T) template struct recorded_merge<T>;
ORVO_FOR_EACH_PRECISION(INSTANTIATE)

}  // namespace orvo
