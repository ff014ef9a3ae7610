// Random sparse matrices in every storage format, and what the routines must make of them, computed in extended
// precision from the definition of each matrix type.
//
// A random matrix keeps entries on both sides of the diagonal and on it, whatever the routine is told to read: what
// doesn't count must not matter. The letters are those given to the routine; nothing here uses the library's decoding.
#pragma once

#include <numeric>

#include "core/types.hpp"
#include "tests/support/matrix.hpp"

namespace orvo::test {

using wide = std::complex<long double>;
struct element {
  int64_t row, col;
  wide value;
};

/// Stored entries, in any order, some of them repeated
template <class T>
struct sparse_matrix {
  struct entry {
    int64_t row, col;
    T value;
  };
  int64_t rows, cols;
  std::vector<entry> entries;

  /// About `fill` of all places hold an entry, some two; every seventh row is empty. The order within rows is random.
  static sparse_matrix random(int64_t rows, int64_t cols, unsigned seed = 1, double fill = 0.4) {
    sparse_matrix m{rows, cols, {}};
    random_numbers<T> next(seed);
    std::mt19937 engine(seed);
    std::uniform_real_distribution<double> chance;
    for (int64_t i = 0; i < rows; ++i)
      for (int64_t j = 0; i % 7 != 5 && j < cols; ++j)
        if (chance(engine) < fill)
          for (int twice = chance(engine) < 0.1; twice >= 0; --twice) m.entries.push_back({i, j, next()});
    std::shuffle(m.entries.begin(), m.entries.end(), engine);
    return m;
  }
  /// Bands beside the diagonal, for sizes where a full matrix would be too large
  static sparse_matrix banded(int64_t order, std::vector<int64_t> offsets, unsigned seed = 1) {
    sparse_matrix m{order, order, {}};
    random_numbers<T> next(seed);
    for (int64_t i = 0; i < order; ++i)
      for (const int64_t d : offsets)
        if (i + d >= 0 && i + d < order) m.entries.push_back({i, i + d, next()});
    return m;
  }
  /// Makes every diagonal entry of a triangular solve large: the solution stays near the right-hand side.
  void dominate_diagonal() {
    std::erase_if(entries, [](const entry& e) { return e.row == e.col; });
    for (entry& e : entries) e.value *= real_of<T>(1.0 / cols);
    random_numbers<T> next(99);
    for (int64_t i = 0; i < std::min(rows, cols); ++i) entries.push_back({i, i, T(2) + next()});
  }
  /// A Hermitian matrix has a real diagonal.
  void make_diagonal_real() {
    for (entry& e : entries)
      if (e.row == e.col) e.value = T(std::real(e.value));
  }
};

/// The letters of one call:   {"N", "SLNF"}
struct letters {
  char transa;
  std::string matdescra;

  int base() const { return upper(matdescra[3]) == 'C' ? 0 : 1; }
  bool by_rows() const { return base() == 0; }
};

/// All letters that name a matrix, some in lower case
template <class Body>
void for_each_letters(const char* types, Body&& body) {
  for (const char transa : {'N', 'T', 'C', 'n', 'x'})
    for (const char* type = types; *type; ++type)
      for (const char* rest : {"LNF", "LNC", "LUF", "LUC", "UNF", "UNC", "UUF", "UUC", "lnc", "xxx"})
        body(letters{transa, std::string(1, *type) + rest});
}

/// The elements of the matrix op(A) that `stored` stands for under the letters, by the definition of its type. Elements
/// at one place add up.
template <class T>
std::vector<element> elements(const sparse_matrix<T>& stored, const letters& l) {
  const char type = upper(l.matdescra[0]);
  const bool lower = upper(l.matdescra[1]) == 'L', unit = upper(l.matdescra[2]) != 'N';
  std::vector<element> a;
  for (const auto& e : stored.entries) {
    const wide v = e.value;
    if (type == 'G') {
      a.push_back({e.row, e.col, v});
    } else if (e.row == e.col) {
      if (!unit && type != 'A') a.push_back({e.row, e.col, v});
    } else if (type != 'D' && (e.row > e.col) == lower) {
      a.push_back({e.row, e.col, v});
      if (type == 'S') a.push_back({e.col, e.row, v});
      if (type == 'H') a.push_back({e.col, e.row, std::conj(v)});
      if (type == 'A') a.push_back({e.col, e.row, -v});
    }
  }
  if (unit && type != 'G' && type != 'A')
    for (int64_t i = 0; i < std::min(stored.rows, stored.cols); ++i) a.push_back({i, i, 1});

  const char transa = upper(l.transa);
  for (element& e : a) {
    if (transa != 'N') std::swap(e.row, e.col);
    if (transa != 'N' && transa != 'T') e.value = std::conj(e.value);
  }
  return a;
}

/// B or C: a dense matrix with a guarded margin, in the layout that goes with the index base
template <class T>
struct operand {
  bool by_rows;
  matrix<T> memory;

  operand(int64_t rows, int64_t cols, bool by_rows, int64_t padding = 2)
      : by_rows(by_rows), memory(by_rows ? cols : rows, by_rows ? rows : cols, padding) {}
  static operand random(int64_t rows, int64_t cols, bool by_rows, unsigned seed, int64_t padding = 2) {
    operand x(rows, cols, by_rows, padding);
    random_numbers<T> next(seed);
    for (int64_t j = 0; j < cols; ++j)
      for (int64_t i = 0; i < rows; ++i) x(i, j) = next();
    return x;
  }
  int64_t rows() const { return by_rows ? memory.cols : memory.rows; }
  int64_t cols() const { return by_rows ? memory.rows : memory.cols; }
  T& operator()(int64_t i, int64_t j) { return by_rows ? memory(j, i) : memory(i, j); }
  const T& operator()(int64_t i, int64_t j) const { return by_rows ? memory(j, i) : memory(i, j); }
  T* ptr() { return memory.ptr(); }
  const T* ptr() const { return memory.ptr(); }
};

inline long double magnitude(wide x) { return std::abs(x.real()) + std::abs(x.imag()); }

/// Whether c = alpha op(A) b + beta before, within the error of sums of that size, and nothing around c was written
template <class T>
::testing::AssertionResult is_product(const operand<T>& c, const sparse_matrix<T>& stored, const letters& l, T alpha,
                                      const operand<T>& b, T beta, const operand<T>& before) {
  if (!c.memory.padding_intact()) return ::testing::AssertionFailure() << "written beside the result";
  const std::vector<element> a = elements(stored, l);
  for (int64_t j = 0; j < c.cols(); ++j) {
    std::vector<wide> sum(c.rows());
    std::vector<double> size(c.rows(), 1);
    for (const element& e : a) {
      const wide product = wide(alpha) * e.value * wide(b(e.col, j));
      sum[e.row] += product;
      size[e.row] += magnitude(product);
    }
    for (int64_t i = 0; i < c.rows(); ++i) {
      if (beta != T(0)) {  // else what stood there, a NaN perhaps, plays no part
        const wide old = wide(beta) * wide(before(i, j));
        sum[i] += old;
        size[i] += magnitude(old);
      }
      if (!(magnitude(wide(c(i, j)) - sum[i]) <= 8 * epsilon<T> * size[i]))
        return ::testing::AssertionFailure() << "(" << i << ", " << j << "): " << c(i, j) << " is not " << sum[i];
    }
  }
  return ::testing::AssertionSuccess();
}

/// Whether op(A) c = alpha b. Compare with a matrix whose diagonal dominates.
template <class T>
::testing::AssertionResult is_solution(const operand<T>& c, const sparse_matrix<T>& stored, const letters& l, T alpha,
                                       const operand<T>& b) {
  if (!c.memory.padding_intact()) return ::testing::AssertionFailure() << "written beside the result";
  operand<T> right = b;
  for (int64_t j = 0; j < b.cols(); ++j)
    for (int64_t i = 0; i < b.rows(); ++i) right(i, j) = alpha * b(i, j);
  return is_product(right, stored, l, T(1), c, T(0), right);
}

// --- the same matrix in every format, with indices of type I counted from `base`

template <class T, class I>
struct csr_storage {
  std::vector<T> val;
  std::vector<I> indx, pntrb, ends;  // ends is empty when pntrb holds all pointers
  const I* pntre() const { return ends.empty() ? pntrb.data() + 1 : ends.data(); }
};

enum class row_ends { shared, separate, stray };

/// By rows; `separate` gives the rows ends of their own, puts them in reverse order and leaves other data between them,
/// as in a part of a larger matrix. With `stray` the pointers of empty rows lie before all entries, the end first.
template <class I, class T>
csr_storage<T, I> to_csr(const sparse_matrix<T>& m, int base, row_ends ends = row_ends::shared) {
  csr_storage<T, I> s;
  const int64_t gap = ends == row_ends::shared ? 0 : 2;
  std::vector<std::vector<typename sparse_matrix<T>::entry>> rows(m.rows);
  for (const auto& e : m.entries) rows[e.row].push_back(e);
  s.pntrb.resize(m.rows + (gap ? 0 : 1));
  if (gap) s.ends.resize(m.rows + 1);
  for (int64_t r = 0; r < m.rows; ++r) {
    const int64_t i = gap ? m.rows - 1 - r : r;
    s.val.insert(s.val.end(), gap, nan_value<T>());
    s.indx.insert(s.indx.end(), gap, I(base));
    s.pntrb[i] = static_cast<I>(s.val.size() + base);
    for (const auto& e : rows[i]) {
      s.val.push_back(e.value);
      s.indx.push_back(static_cast<I>(e.col + base));
    }
    (gap ? s.ends[i] : s.pntrb[i + 1]) = static_cast<I>(s.val.size() + base);
  }
  for (int64_t i = 0; ends == row_ends::stray && i < m.rows; ++i)
    if (rows[i].empty()) {
      s.pntrb[i] = static_cast<I>(base - 3);
      s.ends[i] = static_cast<I>(base - 7);
    }
  if (!gap && m.rows == 0) s.pntrb[0] = base;
  return s;
}

template <class T>
sparse_matrix<T> transpose(sparse_matrix<T> m) {
  std::swap(m.rows, m.cols);
  for (auto& e : m.entries) std::swap(e.row, e.col);
  return m;
}
/// By columns
template <class I, class T>
csr_storage<T, I> to_csc(const sparse_matrix<T>& m, int base, row_ends ends = row_ends::shared) {
  return to_csr<I>(transpose(m), base, ends);
}

template <class T, class I>
struct coo_storage {
  std::vector<T> val;
  std::vector<I> rowind, colind;
  I nnz;
};
template <class I, class T>
coo_storage<T, I> to_coo(const sparse_matrix<T>& m, int base) {
  coo_storage<T, I> s;
  for (const auto& e : m.entries) {
    s.val.push_back(e.value);
    s.rowind.push_back(static_cast<I>(e.row + base));
    s.colind.push_back(static_cast<I>(e.col + base));
  }
  s.nnz = static_cast<I>(m.entries.size());
  return s;
}

/// Diagonal d holds A(i, i + idiag[d]) at val[i + d lval]; places outside the matrix hold NaN.
template <class T, class I>
struct dia_storage {
  std::vector<T> val;
  std::vector<I> idiag;
  I lval, ndiag;
};
template <class I, class T>
dia_storage<T, I> to_dia(const sparse_matrix<T>& m, int64_t padding = 1) {
  dia_storage<T, I> s;
  for (const auto& e : m.entries)
    if (std::find(s.idiag.begin(), s.idiag.end(), I(e.col - e.row)) == s.idiag.end()) s.idiag.push_back(e.col - e.row);
  s.lval = static_cast<I>(m.rows + padding);
  s.ndiag = static_cast<I>(s.idiag.size());
  s.val.assign(int64_t{s.lval} * s.ndiag, nan_value<T>());
  for (int64_t d = 0; d < s.ndiag; ++d)
    for (int64_t i = 0; i < m.rows; ++i)
      if (i + s.idiag[d] >= 0 && i + s.idiag[d] < m.cols) s.val[i + d * s.lval] = T(0);
  for (const auto& e : m.entries) {
    const auto d = std::find(s.idiag.begin(), s.idiag.end(), I(e.col - e.row)) - s.idiag.begin();
    s.val[e.row + d * s.lval] += e.value;
  }
  return s;
}

/// Blocks of lb x lb, which must divide both sizes; with base 0 each block lies by rows, with base 1 by columns.
template <class I, class T>
csr_storage<T, I> to_bsr(const sparse_matrix<T>& m, int base, int64_t lb) {
  sparse_matrix<T> blocks{m.rows / lb, m.cols / lb, {}};
  for (const auto& e : m.entries) {
    const auto same = [&](const auto& b) { return b.row == e.row / lb && b.col == e.col / lb; };
    if (std::none_of(blocks.entries.begin(), blocks.entries.end(), same))
      blocks.entries.push_back({e.row / lb, e.col / lb, T(0)});
  }
  csr_storage<T, I> s = to_csr<I>(blocks, base);
  s.val.assign(s.indx.size() * lb * lb, T(0));
  for (const auto& e : m.entries)
    for (int64_t p = s.pntrb[e.row / lb] - base; p < s.pntrb[e.row / lb + 1] - base; ++p)
      if (s.indx[p] - base == e.col / lb) {
        const int64_t i = e.row % lb, j = e.col % lb;
        s.val[p * lb * lb + (base == 0 ? i * lb + j : i + j * lb)] += e.value;
      }
  return s;
}

/// The lower triangle by rows, each from its first entry to the diagonal, or the upper one by columns
template <class T, class I>
struct sky_storage {
  std::vector<T> val;
  std::vector<I> pntr;
};
template <class I, class T>
sky_storage<T, I> to_sky(const sparse_matrix<T>& m, int base, bool lower) {
  const int64_t lines = lower ? m.rows : m.cols;
  std::vector<int64_t> start(lines);
  std::iota(start.begin(), start.end(), 0);
  const auto line = [&](const auto& e) { return lower ? e.row : e.col; };
  const auto along = [&](const auto& e) { return lower ? e.col : e.row; };
  for (const auto& e : m.entries) start[line(e)] = std::min(start[line(e)], along(e));
  sky_storage<T, I> s;
  s.pntr.push_back(base);
  for (int64_t i = 0; i < lines; ++i) s.pntr.push_back(static_cast<I>(s.pntr.back() + i + 1 - start[i]));
  s.val.assign(s.pntr.back() - base, T(0));
  for (const auto& e : m.entries)
    if (along(e) <= line(e)) s.val[s.pntr[line(e)] - base + along(e) - start[line(e)]] += e.value;
  return s;
}

}  // namespace orvo::test
