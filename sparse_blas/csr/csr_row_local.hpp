// Products in which a row of C depends on one row of A alone: what their drivers share.
#pragma once

#include "core/spblas/csr/csr.hpp"
#include "core/spblas/turned_blocks.hpp"
#include "sparse_blas/team.hpp"

namespace orvo::spblas {

/// As many columns as one pass over the matrix serves: two cache lines of a row
template <class T>
inline constexpr int64_t group_width = 128 / sizeof(T);

/// C = alpha op(A) B + beta C for n columns, where row_local(code). B may lie by rows though C lies by columns.
template <class T, class I>
struct row_local_product {
  orvo_spblas_kernel_code code;
  orvo_spblas_csr_arrays<T, I> a;
  T alpha;
  dense<const T> b;
  T beta;
  dense<T> c;
  int64_t n;
  bool stream = false;  // C is written past the caches

  static constexpr int64_t block_height = 128, block_size = block_height * group_width<T>;
  static constexpr int64_t widest_block = 16 * group_width<T>;

  row_local_product columns(range some) const {
    return {code, a, alpha, b.from_column(some.first), beta, c.from_column(some.first), some.size(), stream};
  }
  row_local_product from(dense<const T> copy_of_b) const { return {code, a, alpha, copy_of_b, beta, c, n, stream}; }
  double work() const { return static_cast<double>(entries()) * n; }
  double microseconds() const { return csr_product_time(code, entries(), n); }  // of one thread

  /// Some rows on this thread. Where B lies by columns, each is a stream of its own: only a group of them at a time.
  void compute(range rows) const {
    const bool b_by_rows = b.column_step == 1;
    const bool direct = b_by_rows == (c.column_step == 1) && (!stream || kernel_streams<T>(code, b_by_rows, n));
    const int64_t width = !b_by_rows ? group_width<T> : direct ? n : widest_block;
    in_blocks({0, n}, width, [&](range some) {
      const row_local_product part = columns(some);
      if (!direct) return part.through_block(rows);
      orvo_spblas_csr_mmout_par(code, a, rows, alpha, part.b, beta, part.c, part.n, stream);
    });
  }

 private:
  int64_t entries() const { return code.type == matrix_type::d ? a.rows : entries_or_rows(a); }

  /// Where the kernel can't write C itself, it writes a block that lies as B does.
  void through_block(range rows) const {
    uninitialized<T, block_size> memory;
    const int64_t height = block_size / std::max(n, group_width<T>);
    const dense<T> block = b.column_step == 1 ? dense<T>{memory.data(), n, 1} : dense<T>{memory.data(), 1, height};
    in_blocks(rows, height, [&](range some) {
      orvo_spblas_csr_mmout_par(code, a, some, alpha, b, T(0), block.from_row(-some.first), n);
      orvo_spblas_store_block<T>(block, some.size(), n, beta, c.from_row(some.first), stream);
    });
  }
};

/// The whole product, on threads
template <class T, class I>
void multiply_row_local(row_local_product<T, I> product, call_budget budget);

/// The same for a general matrix and a large B, in one sweep along B. With `window` threads turn round the part of B
/// that they pass. False, and nothing done, when neither that nor long rows call for a sweep, or memory is missing.
template <class T, class I>
bool multiply_in_sweep(const row_local_product<T, I>& product, bool window);

}  // namespace orvo::spblas
