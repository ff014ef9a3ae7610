// With op(A) = Ar + i Ai and op(B) = Br + i Bi:
//
//   T1 = Ar Br,   T2 = Ai Bi,   T3 = (Ar + Ai) (Br + Bi),      op(A) op(B) = (T1 - T2) + i (T3 - T1 - T2)
//
// C goes in blocks of rows. For each block of the depth the caller packs the parts of A, which all threads share; each
// thread packs its own columns of B and adds to those columns of T1, T2 and T3. After the last one they become C.
#include "blas/level3/variants/gemm3m_blocked.hpp"

#include <atomic>

#include "blas/level3/shared_panel.hpp"
#include "core/blas/gemm/gemm3m_parts.hpp"
#include "core/blas/level3.hpp"
#include "core/serv/work_buffer.hpp"
#include "services/team.hpp"

using orvo::range;

namespace {

constexpr int64_t block_rows = 1000;
constexpr int64_t block_columns = 1000;
constexpr int64_t block_depth = 128;

/// Memory for three real matrices of `size` elements each. A failed allocation prints its warning.
template <class T>
class three_matrices {
 public:
  explicit three_matrices(int64_t size) : stride_(orvo::round_up(size, 128 / sizeof(real))), memory_(3 * stride_) {
    if (!memory_) orvo::warn_no_memory<T>("GEMM3M");
  }
  explicit operator bool() const { return static_cast<bool>(memory_); }
  orvo_blas_gemm3m_parts<T> from(int64_t element) const {
    real* const first = memory_.data() + element;
    return {first, first + stride_, first + 2 * stride_};
  }

 private:
  using real = orvo::real_of<T>;
  int64_t stride_;
  orvo::work_buffer<real> memory_;
};

/// Adds one block of the depth to the three products of a block of rows. False: a thread had no memory for its panels.
template <class T>
bool add_products(const gemm_call<T>& call, int64_t threads, range rows, range depth, const three_matrices<T>& a,
                  const three_matrices<T>& products) {
  using real = orvo::real_of<T>;
  const char transa = orvo::upper(call.transa);
  const char transb = orvo::upper(call.transb);
  orvo_blas_gemm3m_copy(call.a_at(rows.first, depth.first), call.lda, transa != 'N', transa == 'C', depth.size(),
                        rows.size(), a.from(0));
  const real beta = depth.first == 0 ? 0 : 1;
  std::atomic<bool> complete{true};
  orvo::run_team(threads, [&](int64_t thread, int64_t team) {
    const range own = orvo::split_even(call.n, team, thread);
    const three_matrices<T> b(depth.size() * std::min(own.size(), block_columns));
    if (!b) return complete.store(false);
    orvo::in_blocks(own, block_columns, [&](range columns) {
      orvo_blas_gemm3m_copy(call.b_at(depth.first, columns.first), call.ldb, transb == 'N', transb == 'C', depth.size(),
                            columns.size(), b.from(0));
      const auto t = products.from(columns.first * rows.size());
      for (const int q : {0, 1, 2})
        orvo_blas_xgemm_par<real>('N', 'N', rows.size(), columns.size(), depth.size(), 1, a.from(0)[q], depth.size(),
                                  b.from(0)[q], depth.size(), beta, t[q], rows.size(), packed_both);
    });
  });
  return complete;
}

/// C(rows, :) = alpha ((T1 - T2) + i (T3 - T1 - T2)) + beta C(rows, :)
template <class T>
void combine(const gemm_call<T>& call, int64_t threads, range rows, const three_matrices<T>& products) {
  orvo::run_team(threads, [&](int64_t thread, int64_t team) {
    const range own = orvo::split_remainder_first(call.n, team, thread);
    for (int64_t j = own.first; j < own.last; ++j)
      orvo_blas_gemm3m_combine(rows.size(), call.alpha, products.from(j * rows.size()), call.beta,
                               call.c + rows.first + j * call.ldc);
  });
}

/// The rows of C from `first` on, by the sequential kernel. Those above are final, and must not get beta again.
template <class T>
void finish_alone(const gemm_call<T>& call, int64_t first) {
  orvo_blas_xgemm3m(call.transa, call.transb, call.m - first, call.n, call.k, call.alpha, call.a_at(first, 0), call.lda,
                    call.b, call.ldb, call.beta, call.c + first, call.ldc);
}

}  // namespace

template <class T>
bool gemm3m_blocked(const gemm_call<T>& call, int64_t threads) {
  const int64_t height = std::min(call.m, block_rows);
  const three_matrices<T> a(height * block_depth);
  if (!a) return false;
  const three_matrices<T> products(height * call.n);
  if (!products) return false;

  for (int64_t i = 0; i < call.m; i += block_rows) {
    const range rows{i, std::min(i + block_rows, call.m)};
    for (int64_t l = 0; l < call.k; l += block_depth) {
      if (add_products(call, threads, rows, {l, std::min(l + block_depth, call.k)}, a, products)) continue;
      finish_alone(call, rows.first);
      return true;
    }
    combine(call, threads, rows, products);
  }
  return true;
}

#define INSTANTIATE(p, T) template bool gemm3m_blocked(const gemm_call<T>&, int64_t);
ORVO_FOR_EACH_COMPLEX(INSTANTIATE)
