// The records in which the threaded matrix-matrix drivers describe a call to each other and to the core's kernel
// services. One set serves all of them: general, symmetric, triangular and rank-k operations. The byte offsets are an
// interface between the two libraries; the assertions hold those that matter.
//
// Records are copied by value into every thread, which then works on its own copies. A word that threads share is
// reached through a pointer in the record.
#pragma once

#include <cstddef>
#include <cstdint>

#include "core/types.hpp"

namespace orvo {
struct barrier_cell;  // core/serv/barrier.hpp
}

// --- option letters

enum class blas_op : int32_t { gemm, symm, hemm, syrk, herk, syr2k, her2k, trmm, trsm, gemmt, gemm3m };

/// 'N' 0, 'T' 1, 'C' 2, another letter -1, no letter 3
constexpr int32_t orvo_blas_trans_code(const char* letter) {
  if (!letter) return 3;
  const char c = orvo::upper(*letter);
  return c == 'N' ? 0 : c == 'T' ? 1 : c == 'C' ? 2 : -1;
}
/// 0 for `zero`, 1 for `one`, another letter -1, no letter 2:  side 'L' 'R', uplo 'U' 'L', diag 'U' 'N'
constexpr int32_t orvo_blas_letter_code(const char* letter, char zero, char one) {
  if (!letter) return 2;
  const char c = orvo::upper(*letter);
  return c == zero ? 0 : c == one ? 1 : -1;
}

/// Bits of a descriptor's kind: how the operand is taken, and which part of it counts
enum orvo_blas_kind : int32_t {
  kind_n = 1,
  kind_t = 2,
  kind_c = 4,
  kind_lower = 8,
  kind_upper = 16,
  kind_non_unit = 32,
  kind_unit = 64
};
constexpr int32_t orvo_blas_trans_kind(char letter) {
  const char c = orvo::upper(letter);
  return c == 'N' ? kind_n : c == 'T' ? kind_t : c == 'C' ? kind_c : 0;
}
constexpr int32_t orvo_blas_triangle_kind(char uplo) {
  const char c = orvo::upper(uplo);
  return c == 'U' ? kind_upper : c == 'L' ? kind_lower : 0;
}
constexpr int32_t orvo_blas_diag_kind(char diag) {
  const char c = orvo::upper(diag);
  return c == 'U' ? kind_unit : c == 'N' ? kind_non_unit : 0;
}

// --- operands

/// A block of op(X), whatever the storage order: `elem_addr` does the transposing. `base` is the storage address of
/// the block's element (0, 0), so that letter, base and ld go straight into a published routine.
template <class T>
struct orvo_blas_matrix_desc {
  T* base;
  int64_t rows, cols;  // of op(X)
  int64_t ld;
  int64_t row_off, col_off;  // 0
  int64_t full_rows;         // when the descriptor was built
  int32_t kind;
  T* (*elem_addr)(int64_t i, int64_t j, const orvo_blas_matrix_desc& desc);

  T* at(int64_t i, int64_t j) const { return elem_addr(i, j, *this); }
  /// The block of r x c elements that begins at (i, j)
  orvo_blas_matrix_desc view(int64_t i, int64_t j, int64_t r, int64_t c) const {
    orvo_blas_matrix_desc v = *this;
    v.base = at(i, j);
    v.rows = r;
    v.cols = c;
    return v;
  }
  /// Whether op(X) is the stored matrix transposed (any letter but N)
  bool transposed() const { return !(kind & kind_n); }
  /// The letter under which a published routine takes op(X) from `base`
  char trans() const { return kind & kind_n ? 'N' : kind & kind_c ? 'C' : 'T'; }
  /// Whether a triangular op(X) is the upper one; transposing the stored triangle turns it over.
  bool op_is_upper() const { return static_cast<bool>(kind & kind_upper) != transposed(); }

  static T* address(int64_t i, int64_t j, const orvo_blas_matrix_desc& d) { return d.base + i + j * d.ld; }
  static T* address_trans(int64_t i, int64_t j, const orvo_blas_matrix_desc& d) { return d.base + j + i * d.ld; }
  /// In a packed panel columns follow each other without a gap, at the height of the view itself.
  static T* address_packed(int64_t i, int64_t j, const orvo_blas_matrix_desc& d) { return d.base + i + j * d.rows; }
};
static_assert(sizeof(orvo_blas_matrix_desc<double>) == 72 && offsetof(orvo_blas_matrix_desc<double>, elem_addr) == 64);

/// op(X) of rows x cols elements; the letter decides how it is stored. Operands that are only read go through the same
/// record, so constness ends here.
template <class T>
orvo_blas_matrix_desc<T> orvo_blas_describe(const T* x, int64_t rows, int64_t cols, int64_t ld, char trans) {
  using desc = orvo_blas_matrix_desc<T>;
  return {const_cast<T*>(x),
          rows,
          cols,
          ld,
          0,
          0,
          rows,
          orvo_blas_trans_kind(trans),
          orvo::upper(trans) == 'N' ? desc::address : desc::address_trans};
}
/// A matrix as it is stored, with the given kind (0 for the result of a product)
template <class T>
orvo_blas_matrix_desc<T> orvo_blas_describe_plain(const T* x, int64_t rows, int64_t cols, int64_t ld, int32_t kind) {
  return {const_cast<T*>(x), rows, cols, ld, 0, 0, rows, kind, orvo_blas_matrix_desc<T>::address};
}

/// Letters and factors of a call
template <class T>
struct orvo_blas_call_params {
  const char *side, *uplo, *diag, *transa, *transb;  // null where the operation has no such letter
  T alpha, beta;                                     // a real factor as (x, 0)
  int32_t side_code, uplo_code, diag_code, transa_code, transb_code;
  blas_op op;

  orvo_blas_call_params(blas_op operation, const char* side_, const char* uplo_, const char* diag_, const char* transa_,
                        const char* transb_, T alpha_, T beta_)
      : side(side_),
        uplo(uplo_),
        diag(diag_),
        transa(transa_),
        transb(transb_),
        alpha(alpha_),
        beta(beta_),
        side_code(orvo_blas_letter_code(side_, 'L', 'R')),
        uplo_code(orvo_blas_letter_code(uplo_, 'U', 'L')),
        diag_code(orvo_blas_letter_code(diag_, 'U', 'N')),
        transa_code(orvo_blas_trans_code(transa_)),
        transb_code(orvo_blas_trans_code(transb_)),
        op(operation) {}
};
static_assert(offsetof(orvo_blas_call_params<double>, alpha) == 40 && sizeof(orvo_blas_call_params<double>) == 80);
static_assert(sizeof(orvo_blas_call_params<float>) == 72 && sizeof(orvo_blas_call_params<std::complex<double>>) == 96);

// --- the plan of a call, as each thread sees it

enum : int32_t {  // split_kind: what the region divides
  split_rows = 0,
  split_columns = 1,
  split_grid_by_columns = 2,
  split_grid_by_rows = 3,
  split_depth = 4,  // rows, columns and depth; partial products are added afterwards
  split_none = 6    // the compute mode divides the work itself
};
enum : int32_t {  // compute_mode
  mode_direct = 0,
  mode_shared_a = 1,   // a group packs its rows of A together
  mode_lookahead = 2,  // panels of A are packed ahead of their use
  mode_shared_ab = 4,  // groups along both dimensions
  mode_no_copy = 5     // small blocks straight from the operands
};
enum : int32_t {  // division_rule
  divide_even = 0,
  divide_remainder_first = 1,
  divide_granules = 2
};

/// What a thread knows of the plan of its call, in a copy of its own. It may belong to two groups: one with those that
/// have the same rows of C, in plans without a grid the whole team, and one with those that have the same columns.
/// Which members count follows from the plan:
///
///   every plan        thread_id, num_threads, split_kind, compute_mode
///   a grid            grid_rows, grid_cols, division_rule; split_depth: grid_depth too
///   mode_shared_a     the first group
///   mode_shared_ab    both groups, block_m
///   mode_lookahead    copy_ways, copy_map, buffer_ways, fast_memory, buffer_limit
///
/// The pointers lead to what the threads share. It belongs to the driver that opened the region (run_level3).
struct orvo_blas_thread_info {
  int32_t cpu_code;
  int32_t thread_id;    // in the region; after the grid split, within the first group
  int32_t max_threads;  // the budget
  int32_t num_threads;  // threads with a number below it work; after the grid split, those of the first group
  int32_t group_threads;
  int32_t thread_id2, reserved, num_threads2, group_threads2;  // the same in the second group, -1: none
  int32_t copy_ways;                                           // look-ahead: threads of a group, 2 or 4
  int32_t grid_rows, grid_cols, grid_depth;
  int32_t buffer_ways;  // look-ahead: packed blocks of B are so many times narrower
  int32_t fast_memory;  // look-ahead: 0: a panel of A has at most buffer_limit rows
  int32_t api_version;
  int64_t buffer_limit;
  int64_t remainder;
  int32_t split_kind, compute_mode, division_rule;
  int32_t copy_map;              // look-ahead: 1: neighbours belong to different groups
  int32_t num_groups, group_id;  // of both kinds together; the first group's place among them
  void* group_slot;              // the first group's orvo_blas_gemm_buffers<T>
  orvo::barrier_cell* group_cell;
  int32_t group_id2;  // the same of the second group
  void* group_slot2;
  orvo::barrier_cell* group_cell2;
  void* shared_word;  // 160 bytes for the whole team, zero at first
  int64_t reserved2[5];
  int64_t block_m;  // rows of the highest block of C in the grid
  int64_t reserved3[14];
  int32_t* fail_flag;  // of the whole team, 0 at first; reach it through std::atomic_ref
  int64_t reserved4;
  void* compute;
};
static_assert(sizeof(orvo_blas_thread_info) == 336 && offsetof(orvo_blas_thread_info, split_kind) == 80 &&
              offsetof(orvo_blas_thread_info, group_slot) == 104 &&
              offsetof(orvo_blas_thread_info, shared_word) == 144 && offsetof(orvo_blas_thread_info, block_m) == 192 &&
              offsetof(orvo_blas_thread_info, fail_flag) == 312 && offsetof(orvo_blas_thread_info, compute) == 328);

// --- what the core tells about its kernels: covers over the sequential routines of core/blas/level3.hpp, which
// core/blas/gemm/gemm_services.cpp chooses by the operation

struct orvo_blas_kernel_map {
  int64_t reserved[2];
  int64_t unit_m, unit_n;  // granules of a thread's block
  int64_t reserved2[5];
  int64_t group_limit;  // preset by a driver that forms groups; the core may lower it
  int64_t hints[3];
};

template <class T>
struct orvo_blas_gemm_buffers;

template <class T>
struct orvo_blas_kernel_info {
  using desc = orvo_blas_matrix_desc<T>;
  using params = orvo_blas_call_params<T>;
  using buffers = orvo_blas_gemm_buffers<T>;
  using copy_function = void(const desc& source, const desc& packed, const T& scale, const int64_t& offset);

  void* reserved[3];
  copy_function* copy_a;  // packed(l, i) = scale op(A)(i, l)
  copy_function* copy_b;  // packed(l, j) = scale op(B)(l, j)
  void* reserved2;
  /// C = A^T B + beta C on packed A (depth x rows) and B (depth x columns)
  void (*block_kernel)(const T& one, const desc& a, const desc& b, const T& beta, const desc& c, const int64_t* zero);
  /// The same in place for rows of a triangular A, of which the first crosses the diagonal at depth `offset`: C is what
  /// was packed into B from there on.
  void (*triangle_piece)(const T& one, const desc& a, const desc& b, const T& beta, const desc& c,
                         const int64_t& offset);
  void (*scale_c)(const desc& x, const T& factor);
  /// The whole operation on the views. With `packed`, A comes from there, alpha already in it.
  void (*kernel)(const params& p, const desc& a, const desc& b, const desc* c, const buffers* packed,
                 const orvo_blas_kernel_info* info);
  void (*fallback)(const params& p, const desc& a, const desc& b, const desc* c);
  void* reserved3;
  /// Rank-k operations: the part of Z on the side of the diagonal that its kind names, where the diagonal runs through
  /// j - i = offset. On the square that the diagonal crosses this is the whole operation, for syr2k and her2k both
  /// products; beside it Z = alpha X Y + beta Z. With op gemm the square is left alone. Returns 0.
  /// `kernel` is the same with offset 0.
  int32_t (*triangle_product)(const params& p, const desc& x, const desc& y, const desc& z, const int64_t& offset,
                              const buffers* packed, const orvo_blas_kernel_info* info);
  orvo_blas_kernel_map map;
};
static_assert(offsetof(orvo_blas_kernel_info<double>, kernel) == 72 &&
              offsetof(orvo_blas_kernel_info<double>, map) == 104 &&
              offsetof(orvo_blas_kernel_info<double>, map.group_limit) == 176);

enum : int32_t {  // panel_kind: what `allocate` provides
  panel_of_a = 1,
  panel_of_b = 2,
  panels_of_b = 4,  // panel_copies of them, one for each group or task
  panels_of_a = 5
};

/// Packed panels that a group shares. A panel is a plain matrix, depth first: depth x rows of A, depth x columns of B.
template <class T>
struct orvo_blas_gemm_buffers {
  void* memory;  // null until allocated, and after a failed allocation
  void* header;  // of a packed operand that lives on
  orvo_blas_matrix_desc<T> a_panel, b_panel;
  int32_t panel_kind;
  int64_t panel_m, panel_n, panel_k;  // extents; set them before allocating
  int64_t a_extra, a_align;
  int64_t panel_offset, panel_align, panel_copies;
  void (*allocate)(orvo_blas_gemm_buffers&);
  void (*attach)(void* storage, orvo_blas_gemm_buffers&);
  void (*release)(orvo_blas_gemm_buffers&);  // also after a failed allocation
};
static_assert(sizeof(orvo_blas_gemm_buffers<double>) == 256 &&
              offsetof(orvo_blas_gemm_buffers<double>, panel_kind) == 160 &&
              offsetof(orvo_blas_gemm_buffers<double>, allocate) == 232);
