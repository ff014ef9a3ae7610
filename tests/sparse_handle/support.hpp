// Test matrices behind handles, and what a descriptor makes of them by its definition.
#pragma once

#include <omp.h>

#include <functional>
#include <map>

#include "front/sparse/layer.hpp"
#include "tests/sparse_blas/dense_reference.hpp"
#include "tests/support/settings.hpp"

namespace orvo::test {

using namespace handles;

// Turns matrices given as lists of entries into library handles and turns results back into such
// lists, so that tests can compare them with simple references. wrapped lays the entries out as a
// storage asks and keeps the arrays next to the handle that points to them. computes runs a
// product or solve on a wrapped matrix and has the reference judge it by the matrix and letters
// from meaning. For matrices the library makes, made_by takes ownership and read_back lists the
// stored elements.
template <class Value, class Index>
struct variant {
  using T = Value;
  using I = Index;
};
using all_variants =
    ::testing::Types<variant<float, int32_t>, variant<double, int32_t>, variant<orvo_complex8, int32_t>,
                     variant<orvo_complex16, int32_t>, variant<float, int64_t>, variant<double, int64_t>,
                     variant<orvo_complex8, int64_t>, variant<orvo_complex16, int64_t>>;

constexpr uint32_t operations[] = {ORVO_SPARSE_PLAIN, ORVO_SPARSE_TRANSPOSED, ORVO_SPARSE_CONJUGATE_TRANSPOSED};
constexpr orvo_sparse_descr general{ORVO_SPARSE_GENERAL, ORVO_SPARSE_LOWER, ORVO_SPARSE_NON_UNIT};
constexpr orvo_sparse_descr lower_triangle{ORVO_SPARSE_TRIANGULAR, ORVO_SPARSE_LOWER, ORVO_SPARSE_NON_UNIT};
constexpr orvo_sparse_descr upper_triangle{ORVO_SPARSE_TRIANGULAR, ORVO_SPARSE_UPPER, ORVO_SPARSE_NON_UNIT};

constexpr orvo_sparse_use on_vector(orvo_sparse_descr part, uint32_t op = ORVO_SPARSE_PLAIN) {
  return {op, part, ORVO_SPARSE_VECTOR};
}

/// Both settings by which the regions go
class with_team {
 public:
  explicit with_team(int threads) : budget_(threads) { omp_set_num_threads(threads); }
  ~with_team() { omp_set_num_threads(before_); }

 private:
  // Initialised before the constructor's body runs, so it holds the setting from before this team.
  int before_ = omp_get_max_threads();
  with_threads budget_;
};

struct storage {
  uint32_t format = ORVO_SPARSE_CSR;
  int base = 0;
  // Must divide both dimensions, and must stay 1 for the other formats, because wrapped divides
  // the dimensions by it whatever the format is.
  int64_t block = 1;
  bool blocks_by_rows = true;
  bool repeated_blocks = true;  // some blocks are stored as the sum of two
  // Has an effect for CSR and CSC only.
  row_ends ends = row_ends::shared;
};

/// A matrix in arrays of its own, and a handle around them
template <class T, class I>
struct wrapped {
  // The entries as given, repeated places included; the references are computed from these and not
  // from the arrays.
  sparse_matrix<T> matrix;
  storage form;
  // Holds the arrays of every format: column starts for CSC, values and column indices for COO,
  // whole blocks for BSR.
  csr_storage<T, I> rows;
  std::vector<I> coordinate_rows;
  // Points into rows and coordinate_rows, so neither may be resized while the handle is in use.
  orvo_sparse_arrays arrays{};
  // Declared last and therefore destroyed first, while the arrays still exist.
  owned_handle owner;

  explicit wrapped(const sparse_matrix<T>& m, storage s = {}) : matrix(m), form(s) {
    if (s.format == ORVO_SPARSE_COO) {
      const auto coo = to_coo<I>(m, s.base);
      rows.val = coo.val;
      rows.indx = coo.colind;
      coordinate_rows = coo.rowind;
    } else if (s.format == ORVO_SPARSE_BSR) {
      store_blocks();
    } else {
      rows = s.format == ORVO_SPARSE_CSR ? to_csr<I>(m, s.base, s.ends) : to_csc<I>(m, s.base, s.ends);
    }
    if (s.format != ORVO_SPARSE_COO) rows.pntrb.reserve(1);  // an address, also for no rows
    // Dimensions count blocks: 18 x 30 with blocks of 3 is passed as 6 x 10. The number of entries
    // is that of the list, so repeated places count each time. Without separate ends the end
    // pointer is null.
    arrays = {value_type_of<T>,
              s.format,
              sizeof(I),
              s.base,
              m.rows / s.block,
              m.cols / s.block,
              std::ssize(m.entries),
              s.block,
              s.blocks_by_rows ? ORVO_SPARSE_BY_ROWS : ORVO_SPARSE_BY_COLUMNS,
              rows.pntrb.data(),
              rows.ends.empty() ? nullptr : rows.ends.data(),
              coordinate_rows.data(),
              rows.indx.data(),
              rows.val.data()};
    orvo_sparse* made;
    EXPECT_EQ(orvo_sparse_wrap(&arrays, &made), ORVO_SPARSE_OK);
    owner.reset(made);
  }
  // Lets a wrapped matrix stand where the library takes a handle; ownership stays here.
  operator orvo_sparse*() const { return owner.get(); }
  handle<I>& record() const { return *record_of<I>(owner.get()); }

  /// Calls the layer's step for a new hint of a solve with one vector, so that narrow levels are kept too.
  int analyse(orvo_sparse_use use) {
    handle<I>& a = record();
    // Must come first, as last_hint below picks up the hint that this call adds.
    EXPECT_TRUE(add_hint(a, trsv_hints, use.op, use.part, use.layout));
    // Made on the first call and kept for later ones; release() leaves the ownership with the
    // record.
    if (!a.prepared_n) a.prepared_n = new_record<prepared_data<I>>().release();
    if (!a.prepared_t) a.prepared_t = new_record<prepared_data<I>>().release();
    if (!a.cache) a.cache = new_record<transpose_cache<I>>().release();
    // Only the plain transpose needs this, and only once. The block is moved out of t and replaced
    // by null, so releasing t does not take it along.
    if (orvo_sparse * t;
        use.op == ORVO_SPARSE_TRANSPOSED && !a.transposed && orvo_sparse_transposed(*this, use.op, &t) == 0) {
      a.transposed = std::exchange(record_of<I>(t)->plain, nullptr);
      orvo_sparse_release(t);
    }
    auto* cache = reinterpret_cast<orvo_sparse_transpose_cache*>(a.cache);
    const auto step = a.format == ORVO_SPARSE_BSR ? layer<T, I>::optimize_bsr_trsv : layer<T, I>::optimize_csr_trsv;
    return step(*this, opaque(&last_hint(trsv_hints)), &cache);
  }
  hint<I>& last_hint(hint_list list) const {
    // The list must not be empty, since its head is followed without a test.
    hint<I>* h = record().hints[list];
    while (h->next) h = h->next;
    return *h;
  }

 private:
  // Numbers the blocks in the order in which entries first touch them, and stores each number as
  // the value of a pattern entry. to_csr then puts the pattern in order, and the numbers it
  // carries along tell which block of values to copy next.
  void store_blocks() {
    const int64_t b = form.block;
    // The pattern of the blocks, with their numbers for values
    sparse_matrix<double> pattern{matrix.rows / b, matrix.cols / b, {}};
    std::map<std::array<int64_t, 3>, int64_t> number;
    std::vector<T> values;
    int64_t count = 0;
    for (const auto& e : matrix.entries) {
      // With repeated_blocks, entries 5, 10, 15 and so on go to a second block at the same place,
      // so the block's true value is the sum of both.
      const int64_t twin = form.repeated_blocks && ++count % 5 == 0 ? 1 : 0;
      // The number offered is the index that the new pattern entry is about to get, so a fresh key
      // must be followed by the push_back.
      const auto [at, fresh] = number.try_emplace({e.row / b, e.col / b, twin}, std::ssize(pattern.entries));
      if (fresh) pattern.entries.push_back({e.row / b, e.col / b, static_cast<double>(at->second)});
      // New elements start as zero, which is what places without an entry keep.
      values.resize(pattern.entries.size() * b * b);
      // With b = 3, entry (7, 5) lies in block (2, 1) at (1, 2): offset 1 * 3 + 2 = 5 by rows, 2 *
      // 3 + 1 = 7 by columns. Repeated entries add up.
      values[at->second * b * b + (form.blocks_by_rows ? e.row % b * b + e.col % b : e.col % b * b + e.row % b)] +=
          e.value;
    }
    const auto blocks = to_csr<I>(pattern, form.base);
    rows.pntrb = blocks.pntrb;
    rows.indx = blocks.indx;
    for (const double k : blocks.val) {
      const auto first = values.begin() + static_cast<int64_t>(k) * b * b;
      rows.val.insert(rows.val.end(), first, first + b * b);
    }
  }
};

/// The matrix and the letters that the reference takes for a use
template <class T>
std::pair<sparse_matrix<T>, letters> meaning(sparse_matrix<T> m, storage s, orvo_sparse_use use, bool solve) {
  const orvo_sparse_descr d = use.part;
  const bool lower = d.fill == ORVO_SPARSE_LOWER, unit = d.diag == ORVO_SPARSE_UNIT;
  // Indexed by the distance from ORVO_SPARSE_GENERAL, so the type constants must stay consecutive
  // and in this order. A general matrix becomes T in a solve and G in a product.
  const char* types = solve ? "TTTTDTT" : use.layout == ORVO_SPARSE_VECTOR ? "GSHTDTG" : "GSHTDGG";
  letters l{"NTC" [use.op - ORVO_SPARSE_PLAIN],
            { types[d.type - ORVO_SPARSE_GENERAL], lower ? 'L' : 'U', unit ? 'U' : 'N', 'C' }};
  if (s.format != ORVO_SPARSE_BSR || !is_block_type(d.type)) return {m, l};

  // Decides by whole blocks. With blocks of 2 and the lower part, entry (0, 1) stays because it is
  // in diagonal block (0, 0), while (1, 2) in block (0, 1) goes.
  std::erase_if(m.entries, [&](const auto& e) {
    const int64_t i = e.row / s.block, j = e.col / s.block;
    return i == j ? unit : d.type == ORVO_SPARSE_BLOCK_DIAGONAL || (i > j) != lower;
  });
  // For a unit diagonal the diagonal blocks were erased above as a whole, and the identity takes
  // their place.
  for (int64_t i = 0; unit && i < m.rows; ++i) m.entries.push_back({i, i, T(1)});
  // The entries now spell out the selected part, so the reference must take them all.
  l.matdescra[0] = 'G';
  return {m, l};
}

template <class T>
orvo_sparse_dense dense_of(operand<T>& x) {
  // A view of x's own memory, so x must outlive the call that uses it.
  return {x.ptr(), x.cols(), x.memory.ld};
}

template <class T>
T scalar(double re, double im) {
  // Real types drop the imaginary part: scalar(0.75, -0.5) is 0.75 for float. The branch must be
  // constexpr, as a real type has no constructor from two numbers.
  if constexpr (is_complex<T>)
    return T(re, im);
  else
    return T(re);
}

/// Whether a product or a solve through the front gives this status, and with success the right numbers. `special`
/// takes beta = 0 and NaN in y for a product, and y = x for a solve.
template <class T, class I>
::testing::AssertionResult computes(const wrapped<T, I>& a, orvo_sparse_use use, bool solve, bool special = false,
                                    int expected = ORVO_SPARSE_OK) {
  const bool plain = use.op == ORVO_SPARSE_PLAIN, by_rows = use.layout == ORVO_SPARSE_BY_ROWS;
  const int64_t n = use.layout == ORVO_SPARSE_VECTOR ? 1 : 3;
  auto x = operand<T>::random(plain ? a.matrix.cols : a.matrix.rows, n, by_rows, 2);
  // For a special solve y begins as a copy of x and serves as right side and solution at once; x
  // keeps the right side for the check.
  auto y = solve && special ? x : operand<T>::random(plain ? a.matrix.rows : a.matrix.cols, n, by_rows, 3, 1);
  // With beta = 0 the old y must not be read at all, since 0 * NaN is NaN and would show in the
  // result.
  if (!solve && special) y.memory.fill(nan_value<T>());
  const operand<T> before = y;
  const T alpha = scalar<T>(0.75, -0.5), beta = special ? T(0) : scalar<T>(-0.5, 0.25);

  const int status = solve ? orvo_sparse_solve(a, use, &alpha, dense_of(special ? y : x), dense_of(y))
                           : orvo_sparse_multiply(a, use, &alpha, dense_of(x), &beta, dense_of(y));
  if (status != expected) return ::testing::AssertionFailure() << "status " << status << ", not " << expected;
  // After an expected failure y must be untouched. Bytes are compared because NaN does not equal
  // itself.
  if (status != ORVO_SPARSE_OK)
    return ::testing::AssertionResult(memcmp(y.ptr(), before.ptr(), y.memory.data.size() * sizeof(T)) == 0)
           << "y changed";
  const auto [m, l] = meaning(a.matrix, a.form, use, solve);
  return solve ? is_solution(y, m, l, alpha, x) : is_product(y, m, l, alpha, x, beta, before);
}

/// With a dominant diagonal, part of which is stored twice
template <class T>
sparse_matrix<T> solvable(int64_t n, double fill = 0.3) {
  auto m = sparse_matrix<T>::random(n, n, 1, fill);
  m.dominate_diagonal();
  // Added after dominate_diagonal as extra entries: for n = 7 at places 0, 3 and 6.
  for (int64_t i = 0; i < n; i += 3) m.entries.push_back({i, i, T(0.5)});
  return m;
}

/// Stable
template <class Item, class Key>
void sort_by(std::vector<Item>& items, Key key) {
  // A multimap inserts an equal key behind those already there, which keeps the order of ties.
  std::multimap<int64_t, Item> ordered;
  for (const Item& item : items) ordered.emplace(std::invoke(key, item), item);
  items.clear();
  for (const auto& keyed : ordered) items.push_back(keyed.second);
}

// --- matrices that the library has made

template <class T>
using element_map = std::map<std::pair<int64_t, int64_t>, T>;

/// Entries at one place added in their order; no zeros
template <class T>
element_map<T> nonzeros(const sparse_matrix<T>& m) {
  element_map<T> map;
  for (const auto& e : m.entries) map[{e.row, e.col}] += e.value;
  // Comes after all additions, so that 1 and -1 at one place vanish together.
  std::erase_if(map, [](const auto& element) { return element.second == T(0); });
  return map;
}

/// All stored elements of a compressed matrix, in the order of its arrays
template <class T, class I>
sparse_matrix<T> read_back(const orvo_sparse* handle_in) {
  orvo_sparse_arrays a;
  EXPECT_EQ(orvo_sparse_look(handle_in, &a), ORVO_SPARSE_OK);
  const bool by_columns = a.format == ORVO_SPARSE_CSC;
  // The compressed lines are columns for CSC. The loop treats them as rows, and the transpose at
  // the end puts that right.
  const int64_t b = a.block, lines = by_columns ? a.cols : a.rows;
  const I *start = static_cast<I*>(a.start), *end = static_cast<I*>(a.end), *index = static_cast<I*>(a.index);
  sparse_matrix<T> m{lines * b, (by_columns ? a.rows : a.cols) * b, {}};
  for (int64_t i = 0; i < lines; ++i)
    for (int64_t p = start[i] - a.base; p < end[i] - a.base; ++p)
      for (int64_t e = 0; e < b * b; ++e) {
        const bool by_rows = a.block_layout == ORVO_SPARSE_BY_ROWS;
        // With b = 3, element 5 of a block is at (1, 2) by rows and (2, 1) by columns. Zeros
        // stored in a block become entries too.
        m.entries.push_back({i * b + (by_rows ? e / b : e % b), (index[p] - a.base) * b + (by_rows ? e % b : e / b),
                             static_cast<T*>(a.values)[p * b * b + e]});
      }
  return by_columns ? transpose(m) : m;
}

template <class I>
bool rows_sorted(const orvo_sparse* a) {
  const format_block<I>& f = *record_of<I>(a)->plain;
  // Equal neighbours pass, so this does not rule out repeated columns.
  for (int64_t i = 0; i < f.rows; ++i)
    if (!std::is_sorted(f.index + f.start[i] - f.base, f.index + f.end[i] - f.base)) return false;
  return true;
}

/// The result of make(&made), which must succeed
template <class Make>
owned_handle made_by(Make&& make) {
  orvo_sparse* made = nullptr;
  // Not an ASSERT, which cannot be used in a function that returns a value. If make leaves made
  // null, the handle returned is empty.
  EXPECT_EQ(make(&made), ORVO_SPARSE_OK);
  return owned_handle(made);
}

// Swaps the dimensions unless op is plain. The argument is a copy, so the caller's matrix keeps
// its values.
template <class T>
sparse_matrix<T> with_op(uint32_t op, sparse_matrix<T> m) {
  if (op == ORVO_SPARSE_CONJUGATE_TRANSPOSED)
    for (auto& e : m.entries) e.value = conjugate(e.value);
  return op == ORVO_SPARSE_PLAIN ? m : transpose(m);
}

}  // namespace orvo::test
