// lange, lansy and lanhe: norms of general, symmetric and Hermitian matrices. Each thread takes some columns, or rows
// for the row sums; the result is the largest of their values, or the sum of their squares in the order of the parts.
#include "core/lapack/norms.hpp"

#include "lapack/auxiliary/mirrored_split.hpp"
#include "lapack/frame.hpp"

using namespace orvo;

namespace {

/// A thread adds up so many rows at a time in memory of its own: in `work`, neighbours would write to the same cache
/// line for every column.
constexpr int64_t sums_at_once = 512;

/// sum(block, sums) adds up a block of `rows` and returns the largest sum; all are kept in `work`.
template <class R, class Sum>
R largest_sum(range rows, R* work, Sum&& sum) {
  R largest = 0;
  in_blocks(rows, sums_at_once, [&](range block) {
    R sums[sums_at_once];
    largest = larger(largest, sum(block, sums));
    std::copy_n(sums, block.size(), work + block.first);
  });
  return largest;
}

template <class T>
int64_t norm_threads(norm_kind norm, int64_t n, double elements) {
  constexpr int64_t least_columns = 128;
  if (n < least_columns) return 1;
  if (norm == norm_kind::frobenius) return lapack_budget<T>(square_sum_speed, elements);
  if (norm == norm_kind::largest) return lapack_budget<T>(largest_element_speed, elements);
  const double regions = norm == norm_kind::infinity ? 4 : 1;  // short pieces of the columns take far longer
  return lapack_budget<T>(column_sums_speed, elements, regions);
}

/// The largest value(part, parts) over a team; a NaN wins.
template <class R, class Value>
R largest_of_parts(int64_t threads, Value&& value) {
  std::atomic<R> largest{0};
  lapack_region(threads, [&](int64_t thread, int64_t team) {
    const R own = value(orvo_lapack_part_index(thread, team), team);
    R seen = largest;
    while (!largest.compare_exchange_weak(seen, larger(seen, own))) continue;
  });
  return largest;
}

/// The sum of squares(part, parts) over a team, or over one part without memory
template <class R, class Squares>
orvo_lapack_ssq_pair<R> squares_of_parts(int64_t threads, Squares&& squares) {
  using pair = orvo_lapack_ssq_pair<R>;
  const auto partials = threads > 1 ? work_buffer<pair>(threads) : work_buffer<pair>();
  if (!partials) return squares(0, 1);

  std::fill_n(partials.data(), threads, pair{});
  lapack_region(threads, [&](int64_t thread, int64_t team) {
    const int64_t part = orvo_lapack_part_index(thread, team);
    partials[part] = squares(part, team);
  });
  pair sum;
  for (int64_t part = 0; part < threads; ++part) sum.add(partials[part]);
  return sum;
}

template <class T, class R = real_of<T>>
R orvo_lapack_lange(norm_kind norm, matrix_view<const T> a, R* work) {
  if (a.rows <= 0 || a.cols <= 0 || norm == norm_kind::unknown) return 0;
  const int64_t threads = norm_threads<T>(norm, a.cols, static_cast<double>(a.rows) * a.cols);
  if (threads == 1) return orvo_lapack_ps_xlange(norm, a, work);

  if (norm == norm_kind::frobenius) {
    const auto squares = [&](int64_t part, int64_t parts) {
      const range columns = split_remainder_first(a.cols, parts, part);
      orvo_lapack_ssq_pair<R> sum;
      for (int64_t j = columns.first; j < columns.last; ++j) orvo_lapack_lassq(a.rows, a.at(0, j), 1, sum);
      return sum;
    };
    return squares_of_parts<R>(threads, squares).root();
  }
  return largest_of_parts<R>(threads, [&](int64_t part, int64_t parts) {
    if (norm != norm_kind::infinity)
      return orvo_lapack_ps_xlange(norm, a.columns(split_remainder_first(a.cols, parts, part)), work);
    return largest_sum(split_remainder_first(a.rows, parts, part), work, [&](range rows, R* row_sums) {
      return orvo_lapack_ps_xlange(norm, a.block(rows, {0, a.cols}), row_sums);
    });
  });
}

template <class T, class R = real_of<T>>
R frobenius_norm(const symmetric_view<T>& s, int64_t threads) {
  const int64_t n = s.a.cols;
  orvo_lapack_ssq_pair<R> sum = squares_of_parts<R>(threads, [&](int64_t part, int64_t parts) {
    orvo_lapack_ssq_pair<R> own;
    for (const range columns : orvo_lapack_mirrored_split(s.is_upper ? range{1, n} : range{0, n - 1}, parts, part))
      for (int64_t j = columns.first; j < columns.last; ++j) {
        const range rows = s.strict_rows(j);
        orvo_lapack_lassq(rows.size(), s.a.at(rows.first, j), 1, own);
      }
    return own;
  });
  sum.sumsq *= 2;  // the other triangle
  if (s.hermitian)
    orvo_lapack_lassq(n, reinterpret_cast<const R*>(s.a.data), 2 * (s.a.ld + 1), sum);
  else
    orvo_lapack_lassq(n, s.a.data, s.a.ld + 1, sum);
  return sum.root();
}

template <class T, class R = real_of<T>>
R orvo_lapack_lansy(norm_kind norm, const symmetric_view<T>& s, R* work) {
  const int64_t n = s.a.cols;
  if (n <= 0 || norm == norm_kind::unknown) return 0;
  const bool sums = norm != norm_kind::largest && norm != norm_kind::frobenius;  // of the columns, as of the rows
  const double whole = static_cast<double>(n) * n;
  const int64_t threads = norm_threads<T>(norm, n, sums ? whole : whole / 2);
  if (norm == norm_kind::frobenius) return frobenius_norm(s, threads);
  const auto sums_of = [&](range columns, R* column_sums) { return orvo_lapack_lansy_sums(s, columns, column_sums); };
  return largest_of_parts<R>(threads, [&](int64_t part, int64_t parts) {
    R value = 0;
    for (const range columns : orvo_lapack_mirrored_split({0, n}, parts, part))
      value = larger(value, sums ? largest_sum(columns, work, sums_of) : orvo_lapack_lansy_largest(s, columns));
    return value;
  });
}

}  // namespace

#define EXPORT_TRIANGLE(name, T, hermitian)                                                                           \
  real_of<T> orvo_lapack_##name(const char* norm, const char* uplo, const int64_t* n, const T* a, const int64_t* lda, \
                                real_of<T>* work) {                                                                   \
    return orvo_lapack_lansy<T>(norm_named(*norm), {{a, *n, *n, *lda}, upper(*uplo) == 'U', hermitian}, work);        \
  }
#define EXPORT(p, T)                                                                                  \
  real_of<T> orvo_lapack_##p##lange(const char* norm, const int64_t* m, const int64_t* n, const T* a, \
                                    const int64_t* lda, real_of<T>* work) {                           \
    return orvo_lapack_lange<T>(norm_named(*norm), {a, *m, *n, *lda}, work);                          \
  }                                                                                                   \
  EXPORT_TRIANGLE(p##lansy, T, false)
#define EXPORT_HERMITIAN(p, T) EXPORT_TRIANGLE(p##lanhe, T, true)
ORVO_FOR_EACH_PRECISION(EXPORT)
ORVO_FOR_EACH_COMPLEX(EXPORT_HERMITIAN)
