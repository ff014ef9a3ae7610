// The table of products with matrices in compressed rows that are called by address.
#include <utility>

#include "sparse_blas/csr/csr.hpp"
#include "sparse_blas/descriptor.hpp"

namespace orvo::spblas {

namespace {

// Base and layout are template parameters because the stored signature has no place for them; a
// caller has to pick the address that matches its arrays.
template <class T, class I, orvo_spblas_kernel_code code, int base, layout lay>
void kernel(const I* m, const I* n, const I* k, const T* alpha, const T* val, const I* indx, const I* pntrb,
            const I* pntre, const T* b, const I* ldb, T* c, const I* ldc, const T* beta) {
  orvo_spblas_csr_mmout_omp<T, I>(code, {*m, *k, base, val, indx, pntrb, pntre}, *alpha, dense_matrix(b, *ldb, lay),
                                  *beta, dense_matrix(c, *ldc, lay), *n);
}

/// Every code has a number, whether it means anything or not.
constexpr size_t numbers = 4 * 6 * 3 * 3;
// Mixed radix: op counts 54, type 9, tri 3 and diag 1. Fields 1, 2, 1, 0 give 54 + 18 + 3 + 0 =
// 75, and code_of(75) gets them back. Both must change together, along with `numbers`.
constexpr size_t number_of(orvo_spblas_kernel_code c) {
  return ((size_t(c.op) * 6 + size_t(c.type)) * 3 + size_t(c.tri)) * 3 + size_t(c.diag);
}
constexpr orvo_spblas_kernel_code code_of(size_t number) {
  return {operation(number / 54), matrix_type(number / 9 % 6), triangle(number / 3 % 3), diagonal(number % 3)};
}

/// The numbers of the codes that the decoder gives
template <class T>
constexpr std::array<bool, numbers> in_use = [] {
  std::array<bool, numbers> used{};
  // Several descriptions may decode to the same code; they then set the same flag again.
  for (const transposition trans : {transposition::n, transposition::t, transposition::c})
    for (const matrix_type type : {matrix_type::g, matrix_type::s, matrix_type::h, matrix_type::t, matrix_type::d})
      for (const triangle tri : {triangle::l, triangle::u})
        for (const diagonal diag : {diagonal::n, diagonal::u})
          used[number_of(decode<T>(trans, {type, tri, diag}).code)] = true;
  return used;
}();

template <class T, class I, int base, layout lay>
constexpr auto table = []<size_t... number>(std::index_sequence<number...>) {
  // The explicit return type gives null entries the type of the others, which std::array needs to
  // deduce its element.
  const auto entry = []<size_t i>() -> csr_mm_kernel<T, I>* {
    // `if constexpr` keeps kernels from being instantiated for numbers that aren't in use.
    if constexpr (in_use<T>[i]) return kernel<T, I, code_of(i), base, lay>;
    return nullptr;
  };
  return std::array{entry.template operator()<number>()...};
}
(std::make_index_sequence<numbers>());

}  // namespace

template <class T, class I>
csr_mm_kernel<T, I>* find_csr_mm_kernel(orvo_spblas_kernel_code code, int base, layout lay) {
  // Any base but 0 gets the kernels for base 1.
  const auto& kernels = base == 0
                            ? (lay == layout::rows ? table<T, I, 0, layout::rows> : table<T, I, 0, layout::columns>)
                            : (lay == layout::rows ? table<T, I, 1, layout::rows> : table<T, I, 1, layout::columns>);
  // The index isn't checked, so each field of the code must be within its radix.
  return kernels[number_of(code)];
}

#define ORVO_INSTANTIATE(T, I) \
  template csr_mm_kernel<T, I>* find_csr_mm_kernel<T, I>(orvo_spblas_kernel_code, int, layout);
ORVO_SPBLAS_FOR_EACH_MATRIX(ORVO_INSTANTIATE)

}  // namespace orvo::spblas
