// A factor without a factorization, for testing solves: a random forest under a tree table, real interchanges, small
// entries off the diagonal, and NaN wherever a solve may not read. Beside the panels it keeps A = L D U as lists of
// scalar entries, which share nothing with the views under test.
#pragma once

#include <numeric>
#include <string>

#include "core/direct_solver/panel_map.hpp"
#include "core/direct_solver/solve/sweeps.hpp"
#include "tests/support/matrix.hpp"

namespace orvo::test {

// Builds a random factor together with the results that a solve with it must reproduce. The
// constructor of the class draws the columns and the tree table, then the panels in ascending
// order, and each value goes both into the panel arrays and into lists of scalar entries. The
// products read the entry lists alone, while for_solve hands out pointers into the panel arrays,
// so the object has to outlive the solves that use them. The same recipe draws the same factor
// again.
template <class T, class I>
struct solver_types {
  using value = T;
  using index = I;
};
using all_solver_types = ::testing::Types<solver_types<float, int32_t>, solver_types<float, int64_t>,
                                          solver_types<double, int32_t>, solver_types<double, int64_t>,
                                          solver_types<orvo_complex8, int32_t>, solver_types<orvo_complex8, int64_t>,
                                          solver_types<orvo_complex16, int32_t>, solver_types<orvo_complex16, int64_t>>;

// Decides how many scalars a column holds: one, a block of three, or one to three drawn for each
// column.
enum class storage { scalars, blocks, variable_blocks };
inline constexpr storage all_storages[] = {storage::scalars, storage::blocks, storage::variable_blocks};

template <class T>
std::vector<pds::factor_form> all_factor_forms() {
  using enum pds::factor_shape;
  std::vector<pds::factor_form> forms = {
      {cholesky, is_complex<T>}, {single_pivots, false}, {bunch_kaufman, false}, {lu, false}};
  if (is_complex<T>) forms.insert(forms.end(), {{single_pivots, true}, {bunch_kaufman, true}});
  return forms;
}

struct factor_recipe {
  pds::factor_form form;
  storage kept = storage::scalars;
  int64_t leaves = 1;
  int64_t leaf_panels = 5, separator_panels = 4;
  std::vector<int> widths = {1, 2, 4, 5, 19, 3, 20, 33};  // in scalars, in turn; blocks round them up
  int empty_percent = 0;                                  // of the leaves and separators
  unsigned seed = 1;

  std::string text() const {
    return "shape " + std::to_string(int(form.shape)) + (form.hermitian ? " Hermitian" : "") + ", storage " +
           std::to_string(int(kept)) + ", leaves " + std::to_string(leaves) + ", seed " + std::to_string(seed);
  }
};

/// Whether x is `expected` within 100 eps of its largest entry; false for any NaN
template <class T>
::testing::AssertionResult same_vector(const std::vector<T>& x, const std::vector<T>& expected) {
  real_of<T> largest = 0;
  for (const T value : expected) largest = std::max(largest, magnitude(value));
  // Written as a negation because a comparison with NaN is false and must count as a failure.
  for (size_t i = 0; i < expected.size(); ++i)
    if (!(magnitude(x[i] - expected[i]) <= 100 * epsilon<T> * largest))
      return ::testing::AssertionFailure() << "entry " << i << ": " << x[i] << " is not " << expected[i];
  return ::testing::AssertionSuccess();
}

template <class T, class I>
class made_up_factor {
 public:
  explicit made_up_factor(const factor_recipe& given) : recipe(given), dice_(given.seed), next_(given.seed) {
    // The order matters: make_panel needs the column tables, the tree and the paths from here, and
    // map_leaves is given l_start, which is complete only after the last panel.
    make_columns();
    for (int64_t s = 1; s <= nsuper; ++s) make_panel(s);
    map_leaves();
  }

  factor_recipe recipe;
  I n = 0, nsuper = 0, block_size = 1, tallest = 0;  // as the exported routines count them
  int64_t scalar_rows = 0;
  // Indices count from 1, and each start table opens with 1, so that panel s runs from entry s - 1
  // to entry s. The list rows holds block rows alone; mixed_rows holds a panel's own columns as
  // block columns but the rows below it as scalar rows.
  std::vector<I> first_col = {1}, col_super, rows, mixed_rows, pivots, col_pivots, tree;
  std::vector<int64_t> rows_start = {1}, mixed_start = {1}, l_start = {1}, u_start = {1};
  std::vector<int64_t> value_start = {1}, row_offset, scalar_start = {1};
  std::vector<T> l, u;

  bool variable() const { return recipe.kept == storage::variable_blocks; }
  /// The first scalar row, from 0, of panel s
  int64_t first_row(int64_t s) const { return scalar_start[first_col[s - 1] - 1] - 1; }

  /// With mixed lists, as the solve driver hands it on
  pds::solve_factor<T, I> for_solve(int64_t mode) const {
    const pds::factor_structure<I> structure = {.n = n,
                                                .num_supernodes = nsuper,
                                                .block_size = block_size,
                                                .super_first_col = first_col.data(),
                                                .super_rows_start = mixed_start.data(),
                                                .super_rows = mixed_rows.data(),
                                                .l_col_start = l_start.data(),
                                                .u_col_start = u_start.data(),
                                                .col_value_start = variable() ? value_start.data() : nullptr,
                                                .col_scalar_start = variable() ? scalar_start.data() : nullptr};
    return {pds::solve_form_of(recipe.form, mode),
            {structure, {l.data(), u.data(), pivots.data(), col_pivots.data()}},
            tallest * block_size,
            true};
  }

  std::vector<T> random_columns(int64_t nrhs) const {
    std::vector<T> x(scalar_rows * nrhs);
    std::generate(x.begin(), x.end(), random_numbers<T>(7));
    return x;
  }
  /// op(A) x; or the same with the Schur complement that starts at scalar row `from`, and zeros above
  std::vector<T> times(int64_t mode, const std::vector<T>& x, int64_t from = 0) const {
    // For mode 0 this is L (D (U x)); the other modes apply the transposed factors in reverse.
    // Interchanges stay within a panel, so `from` has to be the first row of a panel.
    return narrowed(product(mode == 0 ? lower_ : upper_, mode, from, after_forward(mode, x, from)));
  }
  /// What the forward phase alone makes of op(A) x. With a D its interchanges are undone.
  std::vector<T> forward_result(int64_t mode, const std::vector<T>& x) const {
    const std::vector<T> pivoted = narrowed(after_forward(mode, x, 0));
    if (!recipe.form.has_d()) return pivoted;
    std::vector<T> y(pivoted.size());
    // The first part of the index is the start of the column: with 10 scalar rows, i = 13 lies in
    // the column that starts at 10, and its position 3 goes to row unpivoted_[3] of it.
    for (size_t i = 0; i < y.size(); ++i) y[i - i % scalar_rows + unpivoted_[i % scalar_rows]] = pivoted[i];
    return y;
  }

 private:
  using wide = std::conditional_t<is_complex<T>, std::complex<long double>, long double>;
  struct entry {
    int64_t row, column;
    T value;
  };

  static std::vector<T> narrowed(const std::vector<wide>& x) { return std::vector<T>(x.begin(), x.end()); }

  std::vector<wide> product(const std::vector<entry>& a, int64_t mode, int64_t from, const std::vector<wide>& x) const {
    std::vector<wide> y(x.size());
    for (size_t at = 0; at < x.size(); at += scalar_rows)
      for (const entry& e : a) {
        if (e.row < from || e.column < from) continue;
        // The transposed modes swap the roles of row and column; mode 2 also conjugates.
        if (mode == 0)
          y[at + e.row] += wide(e.value) * x[at + e.column];
        else
          y[at + e.column] += wide(mode == 2 ? conjugate(e.value) : e.value) * x[at + e.row];
      }
    return y;
  }
  std::vector<wide> after_forward(int64_t mode, const std::vector<T>& x, int64_t from) const {
    const std::vector<wide> z = product(mode == 0 ? upper_ : lower_, mode, from, {x.begin(), x.end()});
    return recipe.form.has_d() ? product(diagonal_, mode, from, z) : z;
  }

  int64_t roll(int64_t sides) { return dice_() % sides; }
  T mirror(T x) const { return recipe.form.hermitian ? conjugate(x) : x; }

  // --- the structure

  void add_domain(int64_t pair, int64_t panels) {
    if (roll(100) < recipe.empty_percent && nsuper > 0) panels = 0;
    // A half-open range counted from 1, stored before nsuper moves on: with 5 panels so far, 4
    // more give {6, 10}, and an empty domain gives {6, 6}.
    pds::store_pair(tree.data(), pair, {nsuper + 1, nsuper + 1 + panels});
    for (; panels > 0; --panels) {
      const int64_t last = scalar_rows + recipe.widths[nsuper % recipe.widths.size()];
      ++nsuper;
      // Whole columns are added until the width is reached, so a width of 4 in blocks of 3 becomes
      // two columns and 6 scalars.
      for (; scalar_rows < last; ++n) {
        scalar_rows += variable() ? 1 + roll(3) : block_size;
        scalar_start.push_back(scalar_rows + 1);
        col_super.push_back(nsuper);
      }
      first_col.push_back(n + 1);
    }
  }

  /// The leaves, then the separators in postorder. Each panel learns which domains lie above it.
  void make_columns() {
    const int64_t leaves = recipe.leaves, levels = pds::level_count(leaves);
    block_size = recipe.kept == storage::blocks ? 3 : 1;
    tree.assign(pds::tree_table_length(leaves), 0);
    // The resize gives the path to the new panels alone; those of earlier domains keep theirs, and
    // an empty domain adds none.
    const auto add = [&](int64_t leaf, int64_t level, int64_t panels) {
      add_domain(pds::pair_above(leaves, leaf, level), panels);
      std::vector<int64_t> path;
      for (int64_t up = level; up < levels; ++up) path.push_back(pds::pair_above(leaves, leaf, up));
      paths_.resize(nsuper, path);
    };
    for (int64_t leaf = 0; leaf < leaves; ++leaf) add(leaf, 0, recipe.leaf_panels);
    const int64_t first_separator = nsuper + 1;
    // A separator follows once the last leaf below it is passed. With 4 leaves, leaf 1 brings the
    // one over leaves 0 and 1, and leaf 3 brings the one over 2 and 3 and then the top one.
    for (int64_t leaf = 0; leaf < leaves; ++leaf)
      for (int64_t level = 1; (leaf + 1) % (int64_t{1} << level) == 0; ++level)
        add(leaf, level, recipe.separator_panels);
    pds::store_pair(tree.data(), leaves, {first_separator, nsuper + 1});
  }

  void map_leaves() {
    pds::orvo_pds_new_pdist_calc(tree.data(), recipe.leaves, first_col.data(), l_start.data(),
                                 tree.data() + pds::panel_bounds_offset);
  }

  /// A few later columns of its own domain and of each one above. Now and then a panel is a root.
  std::vector<I> draw_rows_below(int64_t s) {
    std::vector<I> below;
    if (s % 11 == 3) return below;
    for (const int64_t pair : paths_[s - 1]) {
      // Starting at panel s + 1 keeps the rows below the panel. Domains beside the path are left
      // out, so separate subtrees stay independent.
      const range panels = overlap(pds::load_pair(tree.data(), pair), {s + 1, nsuper + 1});
      if (panels.empty()) continue;
      const range columns = {first_col[panels.first - 1], first_col[panels.last - 1]};
      for (int64_t count = roll(8); count > 0; --count) below.push_back(columns.first + roll(columns.size()));
    }
    std::sort(below.begin(), below.end());
    below.erase(std::unique(below.begin(), below.end()), below.end());
    return below;
  }

  /// Appends the panel to all index arrays, and returns its scalar rows below, from 0.
  std::vector<int64_t> make_lists(int64_t s) {
    const range own = {first_col[s - 1], first_col[s]};
    std::vector<I> list(own.size());
    std::iota(list.begin(), list.end(), own.first);
    mixed_rows.insert(mixed_rows.end(), list.begin(), list.end());
    for (const I row : draw_rows_below(s)) list.push_back(row);
    std::vector<int64_t> below;
    int64_t height = 0;
    for (const I row : list) {
      rows.push_back(row);
      row_offset.push_back(height);
      // The own rows are skipped but still add to the height. In blocks of 3 with own columns 1
      // and 2 and row 5 below, the offsets are 0, 3 and 6, the height is 9, mixed_rows gets 1, 2,
      // 13, 14, 15 and below gets 12, 13, 14.
      for (int64_t i = scalar_start[row - 1]; i < scalar_start[row]; ++i, ++height) {
        if (own.holds(row)) continue;
        below.push_back(i - 1);
        mixed_rows.push_back(i);
      }
    }
    rows_start.push_back(rows.size() + 1);
    mixed_start.push_back(mixed_rows.size() + 1);
    for (int64_t c = own.first; c < own.last; ++c) {
      const int64_t size = scalar_start[c] - scalar_start[c - 1];
      // The units differ: l_start counts list rows, u_start blocks of block_size squared, and
      // value_start scalars. In blocks of 3, a column with 6 scalar rows below advances u_start by
      // 3 * 6 / 9 = 2.
      l_start.push_back(l_start.back() + list.size());
      u_start.push_back(u_start.back() + size * below.size() / (block_size * block_size));
      value_start.push_back(value_start.back() + size * height);
    }
    tallest = std::max<I>(tallest, height / block_size);
    return below;
  }

  // --- the values

  /// Appends w interchanges, and returns the rows in their pivoted order. With `pairs` the last two rows are one.
  std::vector<int64_t> draw_pivots(int64_t w, bool any, bool pairs, std::vector<I>& record) {
    std::vector<int64_t> order(w);
    std::iota(order.begin(), order.end(), 0);
    for (int64_t k = 0; k < w; ++k) {
      // A random pair must leave at least two rows, or else the last two could not form a pair
      // themselves. With w = 5 a pair at k = 0 is allowed, at k = 2 it is not, and at k = 3 it is
      // forced.
      const bool pair = pairs && (k + 2 == w || (k + 3 < w && roll(3) == 0));
      if (pair) ++k;
      const int64_t other = any ? k + roll(w - k) : k;
      std::swap(order[k], order[other]);
      // The record counts from 1 within the panel, and a pair writes the negative number twice:
      // exchanging its second row with row 4, counted from 0, gives -5, -5.
      record.insert(record.end(), pair ? 2 : 1, pair ? -(other + 1) : other + 1);
    }
    return order;
  }

  /// Of modulus 1 to 2 or so
  T draw_pivot() {
    const T random = next_();
    const T value = random / real_of<T>(4) + T(1.5);
    if (recipe.form.shape == pds::factor_shape::cholesky) return std::real(value);
    return (recipe.form.hermitian ? T(std::real(value)) : value) * T(roll(2) ? 1 : -1);
  }

  void make_panel(int64_t s) {
    const std::vector<int64_t> below = make_lists(s);
    const int64_t first = first_row(s), w = first_row(s + 1) - first, m = below.size(), h = w + m;
    const pds::factor_shape shape = recipe.form.shape;
    const bool lu = recipe.form.has_u(), cholesky = shape == pds::factor_shape::cholesky;
    const auto order = draw_pivots(w, !cholesky, shape == pds::factor_shape::bunch_kaufman, pivots);
    const auto col_order = draw_pivots(w, lu, false, col_pivots);
    for (const int64_t row : order) unpivoted_.push_back(first + row);
    // Each panel appends w records, so its own begin at its first scalar row. The pointer is taken
    // after the append, which may move the array.
    const I* pivot = pivots.data() + first;
    // Without a U the part above the diagonal stays NaN, so a solve that reads it spoils its
    // result.
    l.resize(l.size() + h * w, nan_value<T>());
    T* a = l.data() + l.size() - h * w;

    const auto small = [&] { return next_() / real_of<T>(2 * w + 2); };
    const auto add_lower = [&](int64_t row, int64_t j, T value) {
      lower_.push_back({row, first + j, value});
      if (!lu) upper_.push_back({first + j, row, mirror(value)});
    };
    // Both columns of a 2 x 2 pivot have negative records, so the second is told apart by
    // following pair_start. That starts at -2 because -1 would make column 0 look like a second
    // one.
    for (int64_t j = 0, pair_start = -2; j < w; ++j) {
      if (pivot[j] < 0 && j != pair_start + 1) pair_start = j;
      T* column = a + j * h;
      // A pair gets a small diagonal beside an off-diagonal entry around 1.5, which keeps its
      // determinant away from zero.
      column[j] = pivot[j] < 0 ? draw_pivot() / real_of<T>(8) : draw_pivot();
      add_lower(first + order[j], j, cholesky ? column[j] : T(1));
      diagonal_.push_back({first + j, first + j, column[j]});
      for (int64_t i = j + 1; i < h; ++i) {
        // This slot holds the off-diagonal entry of D; L is zero there, so lower_ gets nothing.
        if (j == pair_start && i == j + 1) {
          column[i] = T(1.5) + next_() / real_of<T>(2);
          diagonal_.push_back({first + i, first + j, column[i]});
          diagonal_.push_back({first + j, first + i, mirror(column[i])});
        } else {
          column[i] = small();
          add_lower(i < w ? first + order[i] : below[i - w], j, column[i]);
        }
      }
      if (!lu) continue;
      for (int64_t i = 0; i <= j; ++i) {
        if (i < j) column[i] = small();
        upper_.push_back({first + i, first + col_order[j], column[i]});
      }
      for (const int64_t row : below) {
        u.push_back(small());
        upper_.push_back({first + j, row, u.back()});
      }
    }
    if (shape == pds::factor_shape::bunch_kaufman) take_back_later_interchanges(w, a, h, pivot);
  }

  /// In the format of sytf2 no interchange has moved the columns before its pivot.
  static void take_back_later_interchanges(int64_t w, T* a, int64_t lda, const I* pivot) {
    // Undone from the last pivot to the first, as the exchanges may overlap. For a pair, k is its
    // second row, and its own two columns stay as they are: a pair in rows 3 and 4 exchanges in
    // columns 0 to 2.
    for (int64_t k = w - 1; k >= 0; k -= pivot[k] < 0 ? 2 : 1)
      for (int64_t j = 0; j < (pivot[k] < 0 ? k - 1 : k); ++j)
        std::swap(a[k + j * lda], a[std::abs(pivot[k]) - 1 + j * lda]);
  }

  std::mt19937 dice_;
  random_numbers<T> next_;
  std::vector<std::vector<int64_t>> paths_;  // of each panel: the pairs of its domain and of those above
  std::vector<entry> lower_, diagonal_, upper_;
  // For each scalar position after the interchanges, the row of A that it came from
  std::vector<int64_t> unpivoted_;
};

}  // namespace orvo::test
