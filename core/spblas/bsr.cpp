#include "core/spblas/bsr.hpp"

#include "core/prefetch.hpp"
#include "core/registers.hpp"
#include "core/spblas/bsr_general.hpp"
#include "core/spblas/csr/csr.hpp"
#include "core/spblas/dense_block.hpp"
#include "core/spblas/panels.hpp"

namespace orvo::spblas {

/// A piece of a block, or its transpose: a(i, j) = data[i row_step + j column_step]
template <class T>
struct piece {
  const T* data;
  int64_t rows, columns, row_step, column_step;

  piece transposed() const { return {data, columns, rows, column_step, row_step}; }
  /// What row i holds on one side of the diagonal
  piece beside_diagonal(int64_t i, triangle side) const {
    const int64_t first = side == triangle::l ? 0 : i + 1, last = side == triangle::l ? i : columns;
    return {data + i * row_step + first * column_step, 1, last - first, row_step, column_step};
  }
};

/// y += alpha a x for a panel of columns, `height` rows from row i on
template <panel cols, int height, class T>
void add_strip(const piece<T>& a, int64_t i, bool conj, T alpha, const T* x, ptrdiff_t ldx, T* y, ptrdiff_t ldy) {
  T sum[height][cols.width] = {};
  for (int64_t j = 0; j < a.columns; ++j)
    for (int h = 0; h < height; ++h) {
      T value = a.data[(i + h) * a.row_step + j * a.column_step];
      if (conj) value = conjugate(value);
      if constexpr (!is_complex<T>) asm("" : "+x"(value));  // or GCC turns the sums over j into slow vectors
      for (int q = 0; q < cols.width; ++q) sum[h][q] += value * x[cols.at(j, q, ldx)];
    }
  for (int h = 0; h < height; ++h)
    for (int q = 0; q < cols.width; ++q) y[cols.at(i + h, q, ldy)] += alpha * sum[h][q];
}

/// The same where the rows of a and of y lie next to each other: a register full of rows at a time
template <panel cols, class T>
void add_pack(const piece<T>& a, int64_t i, bool conj, T alpha, const T* x, ptrdiff_t ldx, T* y, ptrdiff_t ldy) {
  pack<T> sum[cols.width] = {};
  for (int64_t j = 0; j < a.columns; ++j) {
    const auto column = pack<T>::load(a.data + i + j * a.column_step);
    for (int q = 0; q < cols.width; ++q) {
      const T factor = x[j + q * ldx];
      sum[q] = multiply_add(conj ? conjugate(factor) : factor, column, sum[q]);
    }
  }
  for (int q = 0; q < cols.width; ++q) {
    T* out = y + i + q * ldy;
    if (conj) {  // the sum of conj(a) x is the conjugate of the sum of a conj(x)
      T parts[pack<T>::size];
      sum[q].store(parts);
      for (int64_t h = 0; h < pack<T>::size; ++h) out[h] += alpha * conjugate(parts[h]);
    } else {
      multiply_add(alpha, sum[q], pack<T>::load(out)).store(out);
    }
  }
}

/// y += alpha a x for a panel of columns
template <panel cols, class T>
void add_product(const piece<T>& a, bool conj, T alpha, const T* x, ptrdiff_t ldx, T* y, ptrdiff_t ldy) {
  int64_t i = 0;
  if constexpr (!cols.neighbours)
    if (a.row_step == 1)
      for (; i + pack<T>::size <= a.rows; i += pack<T>::size) add_pack<cols>(a, i, conj, alpha, x, ldx, y, ldy);
  constexpr int tall = cols.width * sizeof(T) > 32 ? 2 : 4;  // sums that fit the registers
  for (; i + tall <= a.rows; i += tall) add_strip<cols, tall>(a, i, conj, alpha, x, ldx, y, ldy);
  for (; i < a.rows; ++i) add_strip<cols, 1>(a, i, conj, alpha, x, ldx, y, ldy);
}

/// One panel of C and B, and the matrix
template <panel cols, class T, class I>
class bsr_panel {
 public:
  bsr_panel(orvo_spblas_kernel_code code, const orvo_spblas_bsr_arrays<T, I>& a, const T* b, ptrdiff_t ldb, T* c,
            ptrdiff_t ldc)
      : code_(code), rule_(rule_of(code)), a_(a), b_(b), c_(c), ldb_(ldb), ldc_(ldc) {}

  void multiply(range rows, T alpha) const {
    const T mirrored = rule_.negate_scatter ? -alpha : alpha;
    const auto add = [&](const piece<T>& p, int64_t row, int64_t column) {
      // several columns are more streams than the processor follows by itself
      for (int q = 0; !cols.neighbours && cols.width > 1 && q < cols.width; ++q)
        prefetch(b_ + cols.at(column + 64, q, ldb_));
      if (rule_.gather) add_at(p, rule_.conj_gather, alpha, row, column);
      if (rule_.scatter) add_at(p.transposed(), rule_.conj_scatter, mirrored, column, row);
    };
    const int64_t order = std::min(a_.rows, a_.cols);
    for (int64_t row = rows.first; row < rows.last; ++row) {
      const bool unit = code_.diag == diagonal::u && row < order;
      for_each_block(row, [&](const piece<T>& block, int64_t column) {
        if (code_.type == matrix_type::g || counts(row, column)) return add(block, row * a_.lb, column * a_.lb);
        if (row != column) return;
        if (a_.whole_diagonal_blocks) {
          if (!unit) add(block, row * a_.lb, row * a_.lb);
          return;
        }
        for (int64_t i = 0, at = row * a_.lb; i < a_.lb; ++i) {
          if (code_.type != matrix_type::a && !unit)
            add_diagonal(alpha * diagonal_of(code_, block.data[i * (block.row_step + block.column_step)]), at + i);
          if (code_.type == matrix_type::d) continue;
          const piece<T> rest = block.beside_diagonal(i, code_.tri);
          add(rest, at + i, code_.tri == triangle::l ? at : at + i + 1);
        }
      });
      for (int64_t i = 0; unit && i < a_.lb; ++i) add_diagonal(alpha, row * a_.lb + i);
    }
  }

  /// Substitution in place (b is c). A row first subtracts the solved rows that it names; transposed, it is solved
  /// first and then subtracted from them.
  void solve(range rows, bool transposed, bool backwards) const {
    const bool conj = code_.op == operation::c || code_.op == operation::s;
    const auto subtract = [&](const piece<T>& p, int64_t row, int64_t column) {
      if (transposed)
        add_at(p.transposed(), conj, T(-1), column, row);
      else
        add_at(p, conj, T(-1), row, column);
    };
    const auto from_end = [backwards](int64_t step, range r) { return backwards ? r.last - 1 - step : r.first + step; };
    for (int64_t step = 0; step < rows.size(); ++step) {
      const int64_t row = from_end(step, rows), at = row * a_.lb;
      const range diagonal = diagonal_blocks(row);
      const auto off_diagonal = [&] {
        for_each_block(row, [&](const piece<T>& block, int64_t column) {
          if (counts(row, column)) subtract(block, at, column * a_.lb);
        });
      };
      if (!transposed) off_diagonal();
      for (int64_t inner = 0; inner < a_.lb; ++inner) {
        const int64_t i = from_end(inner, {0, a_.lb});
        const auto beside = [&] {
          for (int64_t p = diagonal.first; code_.type == matrix_type::t && p < diagonal.last; ++p)
            if (a_.column(p) == row)
              subtract(block_at(p).beside_diagonal(i, code_.tri), at + i, code_.tri == triangle::l ? at : at + i + 1);
        };
        if (!transposed) beside();
        if (code_.diag == diagonal::n) {
          T on_diagonal = T(0);
          for (int64_t p = diagonal.first; p < diagonal.last; ++p)
            if (a_.column(p) == row) on_diagonal += a_.block(p)[i * (a_.lb + 1)];
          if (conj) on_diagonal = conjugate(on_diagonal);
          for (int q = 0; q < cols.width; ++q) c_[cols.at(at + i, q, ldc_)] /= on_diagonal;
        }
        if (transposed) beside();
      }
      if (transposed) off_diagonal();
    }
  }

 private:
  template <class Body>
  void for_each_block(int64_t row, Body&& body) const {
    for (int64_t p = a_.begin(row); p < a_.end(row); ++p) {
      // by itself the processor reads ahead only up to the end of a page
      for (int64_t line = 0; line < a_.lb * a_.lb; line += 64 / sizeof(T)) prefetch(a_.block(p) + line + 256);
      prefetch(a_.indx + p + 64);
      body(block_at(p), a_.column(p));
    }
  }
  piece<T> block_at(int64_t p) const { return {a_.block(p), a_.lb, a_.lb, a_.row_step(), a_.column_step()}; }
  /// From the first block on the diagonal to the last one: most rows have a single one.
  range diagonal_blocks(int64_t row) const {
    range found{0, 0};
    for (int64_t p = a_.begin(row); p < a_.end(row); ++p)
      if (a_.column(p) == row) found = hull(found, {p, p + 1});
    return found;
  }
  /// Whether a block off the diagonal lies in the triangle that is read
  bool counts(int64_t row, int64_t column) const {
    return code_.type != matrix_type::d && column != row && code_.tri == (column < row ? triangle::l : triangle::u);
  }
  void add_at(const piece<T>& p, bool conj, T alpha, int64_t row, int64_t column) const {
    add_product<cols>(p, conj, alpha, b_ + cols.at(column, 0, ldb_), ldb_, c_ + cols.at(row, 0, ldc_), ldc_);
  }
  void add_diagonal(T factor, int64_t i) const {
    for (int q = 0; q < cols.width; ++q) c_[cols.at(i, q, ldc_)] += factor * b_[cols.at(i, q, ldb_)];
  }

  const orvo_spblas_kernel_code code_;
  const entry_rule rule_;
  const orvo_spblas_bsr_arrays<T, I> a_;
  const T* const b_;
  T* const c_;
  const ptrdiff_t ldb_, ldc_;
};

/// Calls run(panel, some block rows) until n columns of B and C are served.
template <class T, class I, class Run>
void for_each_bsr_panel(orvo_spblas_kernel_code code, const orvo_spblas_bsr_arrays<T, I>& a, range rows, bool backwards,
                        dense<const T> b, dense<T> c, int64_t n, Run&& run) {
  const bool neighbours = b.column_step == 1 && c.column_step == 1;
  const ptrdiff_t ldb = neighbours ? b.row_step : b.column_step, ldc = neighbours ? c.row_step : c.column_step;
  for_each_panel<T>(
      rows, backwards, n, neighbours, [&](int64_t i) { return (a.end(i) - a.begin(i)) * a.lb * a.lb; },
      [&]<int index>(range some, int64_t column) {
        run(bsr_panel<panels<T>[index], T, I>(code, a, b.at(0, column), ldb, c.at(0, column), ldc), some);
      });
}

/// y = alpha A x + beta y for a general A of small blocks, whose order is known here: the sums of a block row stay in
/// registers.
template <int lb, bool by_rows, class T, class I>
void multiply_small_blocks(const orvo_spblas_bsr_arrays<T, I> a, range rows, T alpha, const T* x, T beta, T* y) {
  for (int64_t row = rows.first; row < rows.last; ++row) {
    T sum[lb] = {};
    for (int64_t p = a.begin(row), end = a.end(row); p < end; ++p) {
      const T *block = a.val + p * lb * lb, *along = x + a.column(p) * lb;
      for (size_t line = 0; line < lb * lb; line += 64 / sizeof(T)) prefetch(block + line + 256);
      prefetch(a.indx + p + 64);
      for (int i = 0; i < lb; ++i) {
        T term = block[by_rows ? i * lb : i] * along[0];
        for (int j = 1; j < lb; ++j) term += block[by_rows ? i * lb + j : i + j * lb] * along[j];
        sum[i] += term;
      }
    }
    for (int i = 0; i < lb; ++i) {
      T& out = y[row * lb + i];
      out = beta == T(0) ? alpha * sum[i] : alpha * sum[i] + beta * out;
    }
  }
}

/// False, and nothing done, for blocks of another order
template <int lb, class T, class I>
bool multiply_blocks_of_order(const orvo_spblas_bsr_arrays<T, I>& a, range rows, T alpha, const T* x, T beta, T* y) {
  if (a.lb != lb) return false;
  const auto multiply =
      a.blocks_by_rows ? multiply_small_blocks<lb, true, T, I> : multiply_small_blocks<lb, false, T, I>;
  multiply(a, rows, alpha, x, beta, y);
  return true;
}

}  // namespace orvo::spblas

using namespace orvo::spblas;

template <class T, class I>
void orvo_spblas_bsr_mmout_par(orvo_spblas_kernel_code code, const orvo_spblas_bsr_arrays<T, I>& a, orvo::range rows,
                               T alpha, dense<const T> b, T beta, dense<T> c, int64_t n, bool stream) {
  if (code.type == matrix_type::g && row_local(code)) {
    const bool conj = rule_of(code).conj_gather;
    const auto one_vector = [&]<int lb> { return multiply_blocks_of_order<lb>(a, rows, alpha, b.data, beta, c.data); };
    if (n > 1) return multiply_general_blocks(a, conj, rows, alpha, b, beta, c, n, stream);
    if (!conj && b.row_step == 1 && c.row_step == 1 &&
        (one_vector.template operator()<2>() || one_vector.template operator()<3>() ||
         one_vector.template operator()<4>()))
      return;
  }
  if (row_local(code)) scale(beta, c, {rows.first * a.lb, rows.last * a.lb}, n);
  for_each_bsr_panel(code, a, rows, false, b, c, n,
                     [alpha](const auto& panel, orvo::range some) { panel.multiply(some, alpha); });
}

template <class T, class I>
void orvo_spblas_bsr_smout_par(orvo_spblas_kernel_code code, const orvo_spblas_bsr_arrays<T, I>& a, dense<T> c,
                               int64_t n) {
  if (is_identity(code)) return;
  if (a.lb == 1) return orvo_spblas_csr_smout_par<T, I>(code, a, c, n);
  const bool transposed = !row_local(code), backwards = (code.tri == triangle::u) != transposed;
  for_each_bsr_panel<T, I>(code, a, {0, a.rows}, backwards, c, c, n,
                           [=](const auto& panel, orvo::range some) { panel.solve(some, transposed, backwards); });
}

#define ORVO_INSTANTIATE(T, I)                                                                                       \
  template void orvo_spblas_bsr_mmout_par(orvo_spblas_kernel_code, const orvo_spblas_bsr_arrays<T, I>&, orvo::range, \
                                          T, dense<const T>, T, dense<T>, int64_t, bool);                            \
  template void orvo_spblas_bsr_smout_par(orvo_spblas_kernel_code, const orvo_spblas_bsr_arrays<T, I>&, dense<T>,    \
                                          int64_t);
ORVO_SPBLAS_FOR_EACH_MATRIX(ORVO_INSTANTIATE)
