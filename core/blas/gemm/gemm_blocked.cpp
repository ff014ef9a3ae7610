// A block of op(B) is packed, and then block after block of op(A), which goes past all of it:
//
//   C(i, j) += A(i, l) B(l, j)      B(l, j) in the third cache, A(i, l) in the second, a strip of B in the first
#include "core/blas/gemm/gemm_blocked.hpp"

#include <algorithm>
#include <cassert>
#include <limits>

#include "core/blas/gemm/gemmger.hpp"
#include "core/blas/gemm/kernel/kernel.hpp"

extern "C" {  // OpenBLAS's work buffers, which each thread keeps (core/blas/openblas_buffers.cpp)
void* blas_memory_alloc(int position);
void blas_memory_free(void* buffer);
}

namespace orvo {

/// From how many multiply-adds on the kernel wins over OpenBLAS's. That has kernels for small real matrices with
/// AVX-512, and with AVX2 it is as good as ours but for `double`.
template <class T>
static double least_work(const gemm_kernel<T>& kernel, gemm_part part) {
  constexpr double never = std::numeric_limits<double>::infinity();
  constexpr char letter = scalar_traits<T>::letter;
  if (kernel.register_bytes < 64) return letter == 'd' ? 3e4 : never;
  if (part != gemm_part::all) return 3e4;
  return letter == 'c' ? 3e4 : letter == 'z' ? 4e3 : 1e6;
}
/// Below this no kernel wins, and nobody need ask which one there is.
template <class T>
inline constexpr double least_of_any = pick<T>(3e4, 3e4, 3e4, 4e3);

/// Packs a block of an operand that has one triangle stored. What lies in the other one is read from its mirror image:
///
///   depth      0 ...   e.first ... e.last     ...
///   strip e    below   | across the diagonal | above
template <class T, class Pack>
static void pack_symmetric(Pack* pack, int64_t strip, const gemm_operand<T>& x, range extent, range depth, T* packed) {
  gemm_source<T> mirrored = x.source;
  mirrored.along_depth = !mirrored.along_depth;
  mirrored.conjugated = x.hermitian;
  const auto& below = x.stored == gemm_part::lower ? x.source : mirrored;  // l < e
  const auto& above = x.stored == gemm_part::lower ? mirrored : x.source;
  if (depth.last <= extent.first || extent.last <= depth.first) {
    const auto& side = depth.last <= extent.first ? below : above;
    return pack(side.from(extent.first, depth.first), extent.size(), depth.size(), packed);
  }
  in_blocks(extent, strip, [&](range e) {
    const auto pack_steps = [&](const gemm_source<T>& from, range l) {
      if (!l.empty()) pack(from, e.size(), l.size(), packed + (l.first - depth.first) * strip);
    };
    const range before = overlap(depth, {0, e.first}), across = overlap(depth, e);
    const range behind = overlap(depth, {e.last, depth.last});
    pack_steps(below.from(e.first, before.first), before);
    T square[32 * 32];
    for (int64_t l = across.first; l < across.last; ++l)
      for (int64_t i = e.first; i < e.last; ++i) {
        const gemm_source<T> at = (l < i ? below : above).from(i, l);
        T& value = square[(i - e.first) + (l - across.first) * strip];
        value = at.conjugated ? conjugate(*at.x) : *at.x;
        if (x.hermitian && l == i) value = std::real(value);
      }
    pack_steps({square, strip, false, false}, across);
    pack_steps(above.from(e.first, behind.first), behind);
    packed += strip * depth.size();
  });
}

template <class T>
packed_blocks<T>::packed_blocks(const gemm_in_blocks<T>& product) : product_(product) {
  if (product.a.panels && product.b.panels) return;
  b_.memory = static_cast<T*>(blas_memory_alloc(0));
  b_.room = product.sizes.columns;
  a_.memory = b_.memory + product.sizes.depth * b_.room;
  a_.room = product.sizes.rows;
}

template <class T>
packed_blocks<T>::~packed_blocks() {
  if (b_.memory) blas_memory_free(b_.memory);
}

template <class T>
void packed_blocks<T>::multiply(range rows, range columns, range depth, const gemm_target<T>& c) {
  const auto pack = [&](const gemm_operand<T>& x, range extent, auto* pack_block, int64_t strip, block& held) {
    if (x.panels) return x.panel_at(depth, extent.first);
    assert(extent.size() <= held.room && depth.size() <= product_.sizes.depth);
    if (held.extent != extent || held.depth != depth) {
      if (x.stored == gemm_part::all)
        pack_block(x.source.from(extent.first, depth.first), extent.size(), depth.size(), held.memory);
      else
        pack_symmetric(pack_block, strip, x, extent, depth, held.memory);
      held.extent = extent;
      held.depth = depth;
    }
    return static_cast<const T*>(held.memory);
  };
  const gemm_kernel<T>& kernel = product_.kernel;
  const T* const b = pack(product_.b, columns, kernel.pack_b, kernel.columns, b_);
  const T* const a = pack(product_.a, rows, kernel.pack_a, kernel.rows, a_);
  kernel.multiply(rows.size(), columns.size(), depth.size(), product_.alpha, a, b, c);
}

template <class T>
void gemm_in_blocks<T>::multiply(range rows, range columns, range depth, T beta, T* c, int64_t ldc,
                                 gemm_part part) const {
  if (beta != T(0) && beta != T(1))
    for (int64_t j = 0; j < columns.size(); ++j) {
      const range scaled = rows_in(part, rows.size(), j);
      orvo_blas_gemm_mscale(scaled.size(), 1, beta, c + scaled.first + j * ldc, ldc);
    }

  packed_blocks<T> packed(*this);
  in_blocks(columns, sizes.columns, [&](range j) {
    in_blocks(depth, sizes.depth, [&](range l) {
      in_blocks(rows, sizes.rows, [&](range i) {
        const int64_t diagonal = (i.first - rows.first) - (j.first - columns.first);
        if (part == gemm_part::lower ? diagonal + i.size() <= 0 : part == gemm_part::upper && j.size() <= diagonal)
          return;
        packed.multiply(i, j, l,
                        {.c = c + (i.first - rows.first) + (j.first - columns.first) * ldc,
                         .ld = ldc,
                         .add = beta != T(0) || l.first > depth.first,
                         .part = part,
                         .diagonal = diagonal});
      });
    });
  });
}

template <class T>
std::optional<gemm_in_blocks<T>> choose_gemm_in_blocks(gemm_part part, char transa, char transb, int64_t m, int64_t n,
                                                       int64_t k, T alpha, const T* a, int64_t lda, const T* b,
                                                       int64_t ldb, T beta) {
  // C is written once here. OpenBLAS fills it with zeros first and then adds, which counts when the depth is small.
  const int64_t least_depth = part == gemm_part::all && beta == T(0) ? 2 : 8;
  const double work = static_cast<double>(m) * n * k / (part == gemm_part::all ? 1 : 2);
  if (std::min(m, n) < 8 || k < least_depth || alpha == T(0) || work < least_of_any<T>) return {};
  const gemm_kernel<T>* const kernel = choose_gemm_kernel<T>();
  if (!kernel || m < kernel->rows || work < least_work(*kernel, part)) return {};
  return gemm_in_blocks<T>{*kernel,
                           choose_gemm_blocks(*kernel, m, n, k),
                           {gemm_source<T>::rows_of(a, lda, transa)},
                           {gemm_source<T>::columns_of(b, ldb, transb)},
                           alpha};
}

template <class T>
bool gemm_blocked(gemm_part part, char transa, char transb, int64_t m, int64_t n, int64_t k, T alpha, const T* a,
                  int64_t lda, const T* b, int64_t ldb, T beta, T* c, int64_t ldc) {
  const auto product = choose_gemm_in_blocks(part, transa, transb, m, n, k, alpha, a, lda, b, ldb, beta);
  if (product) product->multiply({0, m}, {0, n}, {0, k}, beta, c, ldc, part);
  return product.has_value();
}

#define INSTANTIATE(p, T)                                                                                              \
  template struct gemm_in_blocks<T>;                                                                                   \
  template class packed_blocks<T>;                                                                                     \
  template std::optional<gemm_in_blocks<T>> choose_gemm_in_blocks(gemm_part, char, char, int64_t, int64_t, int64_t, T, \
                                                                  const T*, int64_t, const T*, int64_t, T);            \
  template bool gemm_blocked(gemm_part, char, char, int64_t, int64_t, int64_t, T, const T*, int64_t, const T*,         \
                             int64_t, T, T*, int64_t);
ORVO_FOR_EACH_PRECISION(INSTANTIATE)

}  // namespace orvo
