// Checks a caller's matrix and copies its pattern and its values.
#include "front/solver/matrix.hpp"

#include <algorithm>
#include <limits>
#include <memory>
#include <utility>

#include "core/direct_solver/factor.hpp"
#include "core/direct_solver/records.hpp"
#include "front/solver/analysis/layer_calls.hpp"
#include "front/solver/options.hpp"

namespace orvo::solver {
namespace {

// Divides the limit, since count * times could itself overflow. The strict comparison leaves room
// for counting from 1: with int32_t and times 2, count is at most 1073741822, and its double
// 2147483644.
template <class I>
void require_to_fit(int64_t count, int64_t times = 1) {
  require(count < std::numeric_limits<I>::max() / times, ORVO_SOLVER_TOO_LARGE);
}

// Copies the pattern, counted from 1, in two passes: the first lists the rows whose diagonal entry
// is absent, so that the arrays get their final size at once; the second puts these entries in.
// Needs rows that check_rows has passed, where an upper triangle's diagonal entry can only be the
// first of its row. With base 0, a row 1 that holds just column 2 becomes 2, 3.
template <class I>
void copy_pattern(const orvo_solver_matrix& a, matrix_pattern<I>& copy) {
  const auto* start = static_cast<const I*>(a.row_start);
  const auto* columns = static_cast<const I*>(a.columns);
  const I base = a.index_base;
  // For kinds that store all entries the condition fails at once, and nothing is added.
  for (I i = 0; copy.one_triangle() && i < a.n; ++i)
    if (start[i] == start[i + 1] || columns[start[i] - base] - base != i) copy.added_diagonals.push_back(i);

  // With n = 0 row_start may be null, as check_rows returns before it looks at it.
  const int64_t entries = (a.n == 0 ? 0 : start[a.n] - base) + std::ssize(copy.added_diagonals);
  // Adding n / 2 before doubling accounts for the diagonal: 10 entries and n = 4 need 2 * (10 + 2
  // + 1) = 26 to fit, which is 20 + 4 and 2 to spare.
  require_to_fit<I>(entries + a.n / 2 + 1, 2);  // the pattern of A + A^T + I
  copy.rows.start.resize(a.n + 1);
  copy.rows.index.resize(entries);
  copy.rows.start[0] = 1;
  I copied = 0;
  auto added = copy.added_diagonals.begin();
  for (I i = 0; i < a.n; ++i) {
    // The added entry goes before the others, whose columns are all greater, so the row still
    // ascends. As added_diagonals ascends too, one iterator is enough.
    if (added != copy.added_diagonals.end() && *added == i) {
      copy.rows.index[copied++] = i + 1;
      ++added;
    }
    for (I p = start[i] - base; p < start[i + 1] - base; ++p) copy.rows.index[copied++] = columns[p] - base + 1;
    copy.rows.start[i + 1] = copied + 1;
  }
}

/// Makes the diagonal blocks of an upper triangle whole, and a Hermitian diagonal real.
template <class T, class I>
void complete_diagonal(checked_matrix<T, I>& a) {
  const int64_t size = a.block_size;
  // Only called for kinds that store one triangle, so all but SYMMETRIC are Hermitian here. Real
  // matrices are among them, but for these the conjugate is the value itself.
  const bool hermitian = a.kind != ORVO_SOLVER_SYMMETRIC;
  // Scalar entries have no lower half to fill; then only complex Hermitian ones need work, to lose
  // the imaginary part of the diagonal.
  if (size == 1 && !(is_complex<T> && hermitian)) return;
  // Entry (i, j) of a block is at i * row_step + j * column_step. With size 3 and blocks by rows,
  // (0, 2) is at 2 and its mirror (2, 0) at 6; by columns the two places swap. The diagonal is at
  // j * (size + 1) either way.
  const int64_t row_step = a.blocks_by_rows ? size : 1;
  const int64_t column_step = a.blocks_by_rows ? 1 : size;
  for (int64_t b = 0; b < a.n; ++b) {
    // The diagonal block is the first of its row, which copy_pattern has ensured.
    T* const block = a.values.data() + a.rows.row(b).first * size * size;
    for (int64_t j = 0; j < size; ++j) {
      if (hermitian) block[j * (size + 1)] = std::real(block[j * (size + 1)]);
      for (int64_t i = 0; i < j; ++i) {
        // The upper half decides; whatever the caller put into the lower half is overwritten.
        const T upper = block[i * row_step + j * column_step];
        block[j * row_step + i * column_step] = hermitian ? conjugate(upper) : upper;
      }
    }
  }
}

// Takes complex values as pairs of reals, the layout that std::complex guarantees. The comparison
// is false for NaN as well as for infinity, so one test finds both.
template <class T>
bool all_finite(const T* values, int64_t count) {
  const auto* reals = reinterpret_cast<const real_of<T>*>(values);
  int not_finite = 0;
  // Gathers the result without leaving the loop early, which allows the compiler to vectorize it.
  for (int64_t i = 0; i < (is_complex<T> ? 2 * count : count); ++i)
    not_finite |= std::abs(reals[i]) <= std::numeric_limits<real_of<T>>::max() ? 0 : 1;
  return not_finite == 0;
}

// Scans everything in one go, and searches row by row only after a failure, to name the first bad
// row.
template <class T, class I>
void check_values(const checked_matrix<T, I>& a) {
  if (all_finite(a.values.data(), std::ssize(a.values))) return;
  const int64_t area = a.block_size * a.block_size;
  for (int64_t i = 0; i < a.n; ++i) {
    const range row = a.rows.row(i);
    require_row(all_finite(&a.values[row.first * area], row.size() * area), i, "has a value that is not finite");
  }
}

// Zeros are skipped, among them the diagonal entries that were added. Without any other value the
// result is infinity.
template <class T>
real_of<T> least_entry_of(const array<T>& values) {
  real_of<T> least = std::numeric_limits<real_of<T>>::infinity();
  for (const T value : values)
    if (value != T(0)) least = std::min(least, magnitude(value));
  return least;
}

/// The arrays of a conversion to variable blocks: it fills those that are given and allocates the others.
template <class T, class I>
struct conversion {
  // Null asks the conversion to allocate the array; merge_rows starts with all four null,
  // set_values gives all four.
  real_of<T>* values = nullptr;
  I* row_start = nullptr;
  I* columns = nullptr;
  I* block_start = nullptr;
  I blocks = 0, value_count = 0;

  void run(const checked_matrix<T, I>& a, int percent) {
    const I n = static_cast<I>(a.n);
    I largest;
    // The routine works on reals, so the last argument says how many of them make one value.
    block_calls<real_of<T>, I>::convert(&n, reinterpret_cast<const real_of<T>*>(a.values.data()), a.rows.start.data(),
                                        a.rows.index.data(), &blocks, &values, &row_start, &columns, &block_start,
                                        &largest, percent, &value_count, is_complex<T> ? 2 : 1);
    // Failures show in the counts. A blocks of 0 can mean one, because only matrices with n > 0
    // are converted.
    require(value_count >= 0, ORVO_SOLVER_TOO_LARGE);
    require(blocks > 0, ORVO_SOLVER_NO_MEMORY);
  }
};

template <class T, class I>
void merge_rows(checked_matrix<T, I>& a, int percent) {
  // The conversion takes an array of values even if the caller gave none yet. has_values stays
  // false, so these zeros don't pass for a matrix.
  if (!a.has_values) a.values.assign(a.value_count(), T(0));
  conversion<T, I> made;
  made.run(a, percent);
  using owner = std::unique_ptr<void, decltype(&orvo_serv_free)>;
  // Takes ownership before the first assign below, which may throw.
  const owner owners[] = {{made.values, orvo_serv_free},
                          {made.row_start, orvo_serv_free},
                          {made.columns, orvo_serv_free},
                          {made.block_start, orvo_serv_free}};

  variable_blocks<I>& merged = a.merged.emplace();
  merged.percent = percent;
  merged.value_count = made.value_count;
  merged.block_start.assign(made.block_start, made.block_start + made.blocks + 1);
  merged.rows.start.assign(made.row_start, made.row_start + made.blocks + 1);
  // entries() reads the end of rows.start, which must therefore be filled first.
  merged.rows.index.assign(made.columns, made.columns + merged.rows.entries());
  const T* const values = reinterpret_cast<const T*>(made.values);
  // For the other kinds block_values stays empty, so factor_input() hands out `values` and
  // set_values skips the second conversion.
  if (a.one_triangle()) a.block_values.assign(values, values + made.value_count);
}

}  // namespace

void check_description(const orvo_solver_matrix& a) {
  require_argument(known(a.kind, ORVO_SOLVER_SYMMETRIC), "kind must be ORVO_SOLVER_GENERAL or another kind of matrix");
  require_argument(known(a.value_type, ORVO_SOLVER_COMPLEX8),
                   "value_type must be ORVO_SOLVER_DOUBLE, _FLOAT, _COMPLEX16 or _COMPLEX8");
  require_argument(known(a.index_type, ORVO_SOLVER_INT64), "index_type must be ORVO_SOLVER_INT32 or _INT64");
  require_argument(a.n >= 0, "n must be 0 or positive");
  require_argument(a.index_base == 0 || a.index_base == 1, "index_base must be 0 or 1");
  // 0 counts as 1, both in check_rows and in the constructor.
  require_argument(a.block_size >= 0, "block_size must be 0 or positive");
}

// The arrays belong to the given rows alone: row_start begins at the base even if rows.first is
// 100. Only the diagonal's place and the row named in a refusal depend on rows.first.
template <class I>
void check_rows(const orvo_solver_matrix& a, range rows) {
  require_to_fit<I>(a.n, std::max(a.block_size, 1));
  if (rows.empty()) return;
  const auto* start = static_cast<const I*>(a.row_start);
  const auto* columns = static_cast<const I*>(a.columns);
  const int64_t base = a.index_base;
  require_argument(start != nullptr, "row_start must not be null");
  require_row(start[0] == base, rows.first, "doesn't start at the index base");
  // The first position that lies below its predecessor. For {0, 3, 2} it is 2, which isn't above
  // the 2 rows, so row 1 is named; if none decreases it is size() + 1.
  const int64_t decreasing = std::is_sorted_until(start, start + rows.size() + 1) - start;
  require_row(decreasing > rows.size(), rows.first + decreasing - 1, "ends before it starts");
  // Null columns are fine as long as no row has entries.
  require_argument(columns != nullptr || start[rows.size()] == base, "columns must not be null");

  for (int64_t i = 0; i < rows.size(); ++i) {
    const int64_t row = rows.first + i;
    const int64_t first = base + (is_one_triangle(a.kind) ? row : 0);
    // The smallest column that the next entry may have. It starts at the diagonal for one
    // triangle, else at the base.
    int64_t least = first;
    for (int64_t p = start[i] - base; p < start[i + 1] - base; ++p) {
      const int64_t column = columns[p];
      // One test passes every good entry; the cause is sought only when it fails. In row 2 of an
      // upper triangle with base 0, columns 2, 5, 5 move `least` to 3 and then 6, and the second 5
      // is refused as a repeat.
      if (least <= column && column < a.n + base) {
        least = column + 1;
        continue;
      }
      require_row(base <= column && column < a.n + base, row, "has a column that is out of range");
      require_row(first <= column, row, "has an entry below the diagonal, but only the upper triangle is wanted");
      require_row(false, row, "has a column twice, or columns that don't ascend");
    }
  }
}

// The order matters: the checks come before any array is copied, the pattern before the values
// that are laid out by it, and the values before the merging that converts them.
template <class T, class I>
checked_matrix<T, I>::checked_matrix(const orvo_solver_matrix& a, int merge_percent) {
  check_description(a);
  check_rows<I>(a, {0, a.n});
  // For real values the two kinds are the same matrix, and the rest of the code then has one case
  // less.
  this->kind = !is_complex<T> && a.kind == ORVO_SOLVER_SYMMETRIC ? ORVO_SOLVER_HERMITIAN : a.kind;
  this->n = a.n;
  this->block_size = std::max(a.block_size, 1);
  this->blocks_by_rows = a.block_size > 1 && a.blocks_by_rows != 0;
  copy_pattern(a, *this);
  // value_count() multiplies by the block's area, so the product is checked before `values` is
  // sized by it.
  require_to_fit<int64_t>(this->rows.entries(), this->block_size * this->block_size);
  if (a.values) set_values(static_cast<const T*>(a.values));
  if (merge_percent > 0 && a.n > 0) merge_rows(*this, merge_percent);
}

template <class T, class I>
bool checked_matrix<T, I>::set_values(const T* given) {
  // Stays false until the end, so that a throw from check_values leaves the matrix without values.
  // If it had none before, the new ones count as different.
  bool differ = !std::exchange(has_values, false);
  values.resize(this->value_count());
  // The caller's values, run by run between the diagonal entries that they lack
  const int64_t area = this->block_size * this->block_size;
  T* next = values.data();
  // Copies up to the given entry and moves both pointers on, while the zeros put in below move
  // only `next`. If row 0 lacks its diagonal entry, given {5, 7} becomes {0, 5, 7}. The old values
  // are compared before they are overwritten, and no longer once a difference is known.
  const auto copy_until = [&](int64_t entry) {
    const int64_t count = values.data() + entry * area - next;
    differ = differ || !std::equal(next, next + count, given);
    next = std::copy_n(given, count, next);
    given += count;
  };
  for (const I row : this->added_diagonals) {
    copy_until(this->rows.row(row).first);
    next = std::fill_n(next, area, T(0));
  }
  copy_until(this->rows.entries());
  if (this->one_triangle()) complete_diagonal(*this);
  check_values(*this);
  least_entry = least_entry_of(values);

  // Writes the new values straight into block_values, by the arrays that merge_rows kept.
  if (!block_values.empty()) {
    variable_blocks<I>& merged = *this->merged;
    conversion<T, I> refill{reinterpret_cast<real_of<T>*>(block_values.data()), merged.rows.start.data(),
                            merged.rows.index.data(), merged.block_start.data()};
    refill.run(*this, merged.percent);
  }
  has_values = true;
  return differ;
}

// The default takes GENERAL and SYMMETRIC_PATTERN, which both store all their entries.
int64_t matrix_type(orvo_solver_kind kind, bool complex) {
  switch (kind) {
    case ORVO_SOLVER_POSITIVE_DEFINITE: return complex ? pds::complex_definite : pds::real_definite;
    case ORVO_SOLVER_HERMITIAN: return complex ? pds::complex_hermitian : pds::real_indefinite;
    case ORVO_SOLVER_SYMMETRIC: return complex ? pds::complex_symmetric : pds::real_indefinite;
    default: return complex ? pds::complex_general : pds::real_general;
  }
}

// The templates are defined here and not in the header, so what other files link to has to be
// instantiated here.
template void check_rows<int32_t>(const orvo_solver_matrix&, range);
template void check_rows<int64_t>(const orvo_solver_matrix&, range);
#define INSTANTIATE(T, I) template struct checked_matrix<T, I>;
ORVO_PDS_FOR_EACH_TYPE(INSTANTIATE)

}  // namespace orvo::solver
