/*
 * Builds a padded, interleaved copy of a CSR matrix and multiplies it by a vector. The build first
 * sizes each slice by its longest row, then scatters the entries and divides the slices into parts
 * of similar weight; the handle changes only once nothing can fail any more. The product runs down
 * a slice several rows at a time and relies on the build having filled every unused place with a
 * negative index.
 */
#include "core/sparse_handle/slices.hpp"

#include "core/prefetch.hpp"
#include "core/sparse_handle/handle.hpp"
#include "core/spblas/csr/csr.hpp"

namespace orvo::handles {
namespace {

/// Each part ends with the first slice that completes its share of the stored entries.
template <class I>
void balance(const I* start, int64_t slices, int64_t parts, partition_table<I>& table) {
  table.parts = static_cast<I>(parts);
  // Dividing before multiplying keeps the target below the total. With starts 0, 40, 80, 100 and
  // three parts the targets are 33 and 66, which give borders 1 and 2. One heavy slice can
  // complete several shares, and the parts between equal borders are then empty.
  for (int64_t t = 1; t < parts; ++t)
    table.border[t] = static_cast<I>(std::lower_bound(start, start + slices, start[slices] / parts * t) - start);
  table.border[parts] = static_cast<I>(slices);
}

/// `lanes` rows of a slice, from the one that begins at entries.first. Of the last slice only `rows` may exist.
template <int lanes, class T, class I>
void multiply_lanes(const sliced_matrix<I>& a, range entries, int64_t rows, T alpha, const T* x, T beta, T* y) {
  const T* values = static_cast<const T*>(a.values);
  T sum[lanes] = {};
  for (int64_t p = entries.first; p < entries.last; p += a.height) {
    prefetch(values + p + spblas::entries_ahead);
    prefetch(a.index + p + 2 * spblas::entries_ahead);
    // Padding is passed over, not multiplied: x may hold an infinity.
    for (int l = 0; l < lanes; ++l)
      if (const I column = a.index[p + l]; column >= 0) [[likely]]
        sum[l] += values[p + l] * x[column];
  }
  // Rows past the end of the matrix were summed from padding alone, and y has no place for them.
  for (int l = 0; l < lanes; ++l)
    if (l < rows) y[l] = alpha * sum[l] + scaled(beta, y[l]);
}

}  // namespace

template <class T, class I>
bool make_slices(handle<I>& h, int64_t height, int64_t parts) {
  const block_rows<T, I> a = plain_view<T>(h);
  const int64_t slices = ceil_div(a.rows, height);
  auto record = new_record<sliced_matrix<I>>();
  auto table = new_record<partition_table<I>>();
  work_buffer<I> start(slices + 1);
  if (!record || !table || !start) return false;

  start[0] = 0;
  for (int64_t s = 0; s < slices; ++s) {
    int64_t longest = 0;
    for (int64_t i = s * height; i < std::min((s + 1) * height, a.rows); ++i)
      longest = std::max(longest, a.row(i).size());
    // The test is turned round so that it can't overflow itself: start[s] + longest * height fits
    // exactly when this holds not.
    if (longest > (std::numeric_limits<I>::max() - start[s]) / height) return false;
    start[s + 1] = static_cast<I>(start[s] + longest * height);
  }
  work_buffer<I> index(start[slices]);
  work_buffer<T> values(start[slices]);
  if (!index || !values) return false;

  for (int64_t s = 0; s < slices; ++s) {
    std::fill(&index[start[s]], &index[start[s + 1]], sliced_matrix<I>::padding);
    std::fill(&values[start[s]], &values[start[s + 1]], T(0));
    // Entry k of row i goes to start[s] + i % height + k * height. With height 4, the third entry
    // of row 6 lies 2 + 8 = 10 places into slice 1.
    for (int64_t i = s * height; i < std::min((s + 1) * height, a.rows); ++i)
      for (int64_t p = a.begin(i), to = start[s] + i % height; p < a.end(i); ++p, to += height) {
        index[to] = static_cast<I>(a.column(p));
        values[to] = a.val[p];
      }
  }
  balance(start.data(), slices, parts, table[0]);

  // From here on the record owns the three arrays, and the buffers no longer free them.
  record[0] = {static_cast<I>(height), static_cast<I>(slices), start.release(), index.release(), values.release()};
  release_slices(h);
  h.sliced = record.release();
  h.slice_parts = table.release();
  return true;
}

template <class T, class I>
void multiply_slices(const sliced_matrix<I>& a, int64_t rows, range slices, T alpha, const T* x, T beta, T* y) {
  for (int64_t s = slices.first; s < slices.last; ++s) {
    const int64_t first = s * a.height, present = std::min<int64_t>(a.height, rows - first);
    int64_t l = 0;
    // A group may reach past the last existing row but not past the slice's height. With height 12
    // and 10 rows present, eight lanes are followed by four, of which two are written.
    const auto take = [&]<int lanes>() {
      for (; l < present && l + lanes <= a.height; l += lanes)
        multiply_lanes<lanes>(a, {a.start[s] + l, a.start[s + 1]}, present - l, alpha, x, beta, y + first + l);
    };
    take.template operator()<8>();
    take.template operator()<4>();
    take.template operator()<1>();
  }
}

#define ORVO_INSTANTIATE(T, I)                                   \
  template bool make_slices<T, I>(handle<I>&, int64_t, int64_t); \
  template void multiply_slices(const sliced_matrix<I>&, int64_t, range, T, const T*, T, T*);
ORVO_SPBLAS_FOR_EACH_MATRIX(ORVO_INSTANTIATE)

}  // namespace orvo::handles
