// lacpy and laset: a matrix, or one of its trapezoids, is copied or filled. The threads divide the columns.
#include "core/lapack/auxiliary.hpp"
#include "lapack/auxiliary/auxiliary.hpp"
#include "lapack/auxiliary/mirrored_split.hpp"
#include "lapack/frame.hpp"

using namespace orvo;

namespace {

/// Up to so many elements one thread does it.
constexpr int64_t few_elements = 10000;

/// Runs move(j, rows) for the columns of the trapezoid or of the whole matrix.
template <class Move>
void on_all_columns(int64_t threads, char uplo, int64_t m, int64_t n, bool with_diagonal, Move&& move) {
  // A thread calls this once or twice, since the trapezoids come in two pieces each and the whole
  // matrix in one.
  const auto move_columns = [&](range columns) {
    for (int64_t j = columns.first; j < columns.last; ++j) move(j, trapezoid_rows(uplo, m, j, with_diagonal));
  };
  // Columns without elements are cut off before the split, so that the parts are balanced over
  // real work. Above the diagonal, column 0 is empty; below it, so are the columns from m on: with
  // m = 3 and n = 5, 'L' keeps columns 0 to 2.
  range columns = {0, n};
  if (upper(uplo) == 'U' && !with_diagonal) columns.first = 1;
  if (upper(uplo) == 'L') columns.last = std::min(m, n);

  // Columns of a whole matrix cost the same, so one contiguous piece each will do. In a trapezoid
  // their length varies, and a short piece is paired with a long one: for the upper triangle of
  // order 8 and two parts, columns 0, 1, 6, 7 hold 1 + 2 + 7 + 8 = 18 elements, and columns 2 to 5
  // also 18.
  run_team(threads, [&](int64_t thread, int64_t team) {
    if (!is_uplo(uplo)) return move_columns(split_remainder_first(n, team, thread));
    for (const range piece : orvo_lapack_mirrored_split(columns, team, orvo_lapack_part_index(thread, team)))
      move_columns(piece);
  });
}

template <class T>
int64_t copy_threads(char uplo, int64_t m, int64_t n) {
  // The product is formed in double, so large m and n can't overflow. A trapezoid counts as half
  // the rectangle, but the threshold below looks at the whole one: 100 x 100 stays on one thread
  // for any uplo.
  const double whole = static_cast<double>(m) * n, elements = is_uplo(uplo) ? whole / 2 : whole;
  if (whole <= few_elements) return 1;
  return lapack_budget(elements / copy_speed.of<T>() + microseconds_from_memory(2 * elements * sizeof(T)));
}

// The sizes are in elements and span whole columns of length ld, gaps included. Two matrices
// interleaved in one array therefore count as overlapping, even if they share no element. Integers
// are compared because the order of pointers into different arrays is unspecified.
template <class T>
bool lie_apart(const T* a, int64_t a_size, const T* b, int64_t b_size) {
  const auto a_begin = reinterpret_cast<uintptr_t>(a), b_begin = reinterpret_cast<uintptr_t>(b);
  return b_begin >= a_begin + sizeof(T) * a_size || a_begin >= b_begin + sizeof(T) * b_size;
}

}  // namespace

template <class T>
void orvo_lapack_lacpy(char uplo, int64_t m, int64_t n, const T* a, int64_t lda, T* b, int64_t ldb) {
  if (m <= 0 || n <= 0) return;
  const int64_t threads = copy_threads<T>(uplo, m, n);
  // With overlapping arrays one thread could overwrite what another has yet to read, so that case
  // stays sequential whatever its size.
  if (threads == 1 || !lie_apart(a, lda * n, b, ldb * n)) return orvo_lapack_xlacpy(uplo, m, n, a, lda, b, ldb);
  on_all_columns(threads, uplo, m, n, true, [&](int64_t j, range rows) {
    std::copy_n(a + rows.first + j * lda, rows.size(), b + rows.first + j * ldb);
  });
}

template <class T>
void orvo_lapack_laset(char uplo, int64_t m, int64_t n, T alpha, T beta, T* a, int64_t lda) {
  if (m <= 0 || n <= 0) return;
  const int64_t threads = copy_threads<T>(uplo, m, n);
  const auto answer = [&](int64_t question) {
    return orvo_lapack_ilaenv(question, routine_name<T>("LASET"), {&uplo, 1}, m, n, threads, -1);
  };
  // The tuning questions are asked only if more than one thread is worthwhile; the crossover is a
  // number of columns.
  if (threads == 1 || answer(ispec::shares_work) == 0 || answer(ispec::crossover) > n)
    return orvo_lapack_xlaset(uplo, m, n, alpha, beta, a, lda);

  // In a trapezoid the diagonal is left out here and gets beta below. That loop has to come
  // second: in a whole matrix this fill puts alpha on the diagonal too.
  on_all_columns(threads, uplo, m, n, false,
                 [&](int64_t j, range rows) { std::fill_n(a + rows.first + j * lda, rows.size(), alpha); });
  // Only a whole matrix can stop here. In a trapezoid the diagonal is still unwritten, even if
  // alpha equals beta.
  if (!is_uplo(uplo) && alpha == beta) return;
  for (int64_t i = 0; i < std::min(m, n); ++i) a[i + i * lda] = beta;
}

// The templates are defined in this source file and only declared in the header, so they are
// instantiated explicitly for callers elsewhere.
#define EXPORT(p, T)                                                                                                \
  template void orvo_lapack_lacpy(char, int64_t, int64_t, const T*, int64_t, T*, int64_t);                          \
  template void orvo_lapack_laset(char, int64_t, int64_t, T, T, T*, int64_t);                                       \
  void orvo_lapack_##p##lacpy(const char* uplo, const int64_t* m, const int64_t* n, const T* a, const int64_t* lda, \
                              T* b, const int64_t* ldb) {                                                           \
    orvo_lapack_lacpy(*uplo, *m, *n, a, *lda, b, *ldb);                                                             \
  }                                                                                                                 \
  void orvo_lapack_##p##laset(const char* uplo, const int64_t* m, const int64_t* n, const T* alpha, const T* beta,  \
                              T* a, const int64_t* lda) {                                                           \
    orvo_lapack_laset(*uplo, *m, *n, *alpha, *beta, a, *lda);                                                       \
  }
ORVO_FOR_EACH_PRECISION(EXPORT)
