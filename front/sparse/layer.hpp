// From a handle to its types, and from the types to the layer's entries for them.
#pragma once

#include <memory>

#include "core/sparse_handle/codes.hpp"
#include "core/sparse_handle/handle.hpp"
#include "front/refusal.hpp"
#include "orvo/sparse.h"

namespace orvo::handles {

template <class T, class I>
struct layer;

inline constexpr char wrong_op[] = "op must be ORVO_SPARSE_PLAIN, _TRANSPOSED or _CONJUGATE_TRANSPOSED";
inline constexpr char wrong_format[] = "format must be ORVO_SPARSE_COO, _CSR, _CSC or _BSR";

/// The status of a call with a value that is refused
inline int refuse(const char* reason, const char* place = nullptr, int64_t number = 0) {
  refusal<orvo_sparse>::check(false, reason, place, number);
  return ORVO_SPARSE_INVALID_VALUE;
}

#define ORVO_LAYER_ENTRIES(p, T, w, I)                                              \
  template <>                                                                       \
  struct layer<T, I> {                                                              \
    static constexpr auto mv = orvo_sparse_##p##_mv_##w;                            \
    static constexpr auto mm = orvo_sparse_##p##_mm_##w;                            \
    static constexpr auto trsv = orvo_sparse_##p##_trsv_##w;                        \
    static constexpr auto trsm = orvo_sparse_##p##_trsm_##w;                        \
    static constexpr auto optimize_csr_mv = orvo_sparse_optimize_csr_mv_##w;        \
    static constexpr auto optimize_bsr_mv = orvo_sparse_optimize_bsr_mv_##w;        \
    static constexpr auto optimize_csr_mm = orvo_sparse_optimize_csr_mm_##w;        \
    static constexpr auto optimize_bsr_mm = orvo_sparse_optimize_bsr_mm_##w;        \
    static constexpr auto optimize_csr_trsv = orvo_sparse_optimize_csr_trsv_##w;    \
    static constexpr auto optimize_bsr_trsv = orvo_sparse_optimize_bsr_trsv_##w;    \
    static constexpr auto optimize_bsr_trsm = orvo_sparse_optimize_bsr_trsm_##w;    \
    static constexpr auto copy = orvo_sparse_copy_sparse_matrix_##w;                \
    static constexpr auto coo_to_csr = orvo_sparse_##p##_convert_coo_to_csr_##w;    \
    static constexpr auto csc_csr = orvo_sparse_##p##_convert_csc_to_csr_omp_##w;   \
    static constexpr auto csr_bsr = orvo_sparse_##p##_csrbsr_##w;                   \
    static constexpr auto transpose = orvo_sparse_##p##_convert_bsr_transpose_##w;  \
    static constexpr auto reblock = orvo_sparse_##p##_bsrbsr_##w;                   \
    static constexpr auto add = orvo_sparse_##p##_add_##w;                          \
    static constexpr auto csr_product = orvo_sparse_##p##_csr__g_n_spmm_##w;        \
    static constexpr auto bsr_product = orvo_sparse_##p##_bsr__g_n_spmm_##w;        \
    static constexpr auto csr_dense_product = orvo_sparse_##p##_csr_ng_n_spmmd_##w; \
    static constexpr auto bsr_dense_product = orvo_sparse_##p##_bsr_ng_n_spmmd_##w; \
  };
ORVO_SPARSE_FOR_EACH_TYPE(ORVO_LAYER_ENTRIES)
#undef ORVO_LAYER_ENTRIES

/// The status of body(T(), the handle's record) for its value type T. `Handle` is orvo_sparse, const or not.
template <class Handle, class Body>
int with_types(Handle* a, Body&& body) {
  refusal<orvo_sparse>::forget();
  if (!a) return ORVO_SPARSE_NOT_INITIALIZED;
  const auto with_record = [&](auto& record) {
    return with_value_type(record.value_type, [&](auto zero) -> int { return body(zero, record); });
  };
  return index_bytes_of(a) == sizeof(int32_t) ? with_record(*record_of<int32_t>(a))
                                              : with_record(*record_of<int64_t>(a));
}

struct handle_release {
  void operator()(orvo_sparse* a) const { orvo_sparse_release(a); }
};
using owned_handle = std::unique_ptr<orvo_sparse, handle_release>;

template <class I>
bool has_rows(const handle<I>& a) {
  return a.format == ORVO_SPARSE_CSR || a.format == ORVO_SPARSE_BSR;
}

/// Real values have no conjugates, and the plain transpose can be prepared.
template <class T>
constexpr uint32_t simplest(uint32_t op) {
  return !is_complex<T> && op == ORVO_SPARSE_CONJUGATE_TRANSPOSED ? uint32_t{ORVO_SPARSE_TRANSPOSED} : op;
}

/// Which member makes a use invalid; null if none does. A forgotten one is 0, which is no code.
constexpr const char* invalid_member(orvo_sparse_use use, bool solve) {
  orvo_sparse_descr part = use.part;
  if (solve && part.type == ORVO_SPARSE_GENERAL) part.type = ORVO_SPARSE_TRIANGULAR;  // one triangle is read
  if (!is_operation(use.op)) return wrong_op;
  if (use.layout != ORVO_SPARSE_VECTOR && !is_layout(use.layout))
    return "layout must be ORVO_SPARSE_VECTOR, _BY_ROWS or _BY_COLUMNS";
  if (is_descriptor(part)) return nullptr;
  if (!is_matrix_type(part.type)) return "part.type must be ORVO_SPARSE_GENERAL or another type of matrix";
  if (!is_diagonal(part.diag)) return "part.diag must be ORVO_SPARSE_NON_UNIT or _UNIT";
  return "part.fill must be ORVO_SPARSE_LOWER or _UPPER";
}

/// Whether a use has valid codes and suits the shape of the matrix
template <class I>
bool suits(const handle<I>& a, orvo_sparse_use use, bool solve) {
  const char* reason = invalid_member(use, solve);
  const bool any_shape = !solve && use.part.type == ORVO_SPARSE_GENERAL;
  if (!reason && a.rows != a.cols && !any_shape) reason = "the matrix isn't square, and this isn't a general product";
  if (reason) refuse(reason);
  return !reason;
}

/// Whether a dense matrix has room for so many rows, and sizes that fit the index type I
template <class I>
bool holds_rows(orvo_sparse_dense x, uint32_t layout, int64_t rows) {
  return x.columns >= 0 && x.ld >= (layout == ORVO_SPARSE_BY_ROWS ? x.columns : rows) && fits<I>(x.columns) &&
         fits<I>(x.ld);
}

}  // namespace orvo::handles
