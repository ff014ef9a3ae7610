// The records behind a sparse handle. They are templates on the index type alone; values are untyped.
//
//   handle --- plain block, transposed block      the matrix, and a copy of its transpose where a hint needs one
//          --- prepared data N and T              tables, levels and factors for those two blocks, each built once
//          --- slices                             another copy, for plain products
//          --- four lists of hints                what will be called, and the kernel that serves it
//
// All that hangs on a handle goes with it, and so do the plain arrays if it owns them.
#pragma once

#include <cstring>
#include <limits>

#include "core/serv/work_buffer.hpp"
#include "core/spblas/kernel_code.hpp"
#include "core/spblas/views.hpp"
#include "orvo/sparse_handle.h"

namespace orvo::handles {

using spblas::dense;

/// The one view that the kernels take: compressed rows are rows of blocks of order 1.
template <class T, class I>
using block_rows = orvo_spblas_bsr_arrays<T, I>;

template <class I>
struct format_block {
  I sorted;  // nonzero: the indices of every row are known not to decrease
  I rows;    // CSC: columns
  I base;
  I block_size;         // 1 except in BSR
  I blocks_by_columns;  // else by rows
  I* start;
  I* end;  // COO: the row of each entry
  I* index;
  void* values;

  bool three_arrays() const { return end == start + 1; }
};

/// Rows in parts of about equal work: part t is border[t] to border[t + 1] - 1.
template <class I>
struct partition_table {
  I border[299];
  I parts;

  range part(int64_t t) const { return {border[t], border[t + 1]}; }
};
inline constexpr int64_t most_parts = 296;

/// The rows of a triangle in levels: a row needs only rows of earlier levels.
template <class I>
struct level_analysis {
  I levels;
  I* level_start;  // levels + 1 places in level_rows
  I* level_rows;   // every row once, from 0; ascending within a level
  I first_wide_level, wide_level_end;
};

/// The rows of a triangle in steps, which are cut into runs, and these into pieces of consecutive rows. A run needs
/// only earlier steps and itself. A plan with one run has no arrays.
template <class I>
struct step_plan {
  I steps, runs;
  I* start;             // of run r in step s: start[s runs + r]; it ends at the next start
  I* pieces;            // piece p is rows pieces[2 p] to pieces[2 p + 1] - 1
  double microseconds;  // that one thread takes
};

/// LU factors of the diagonal blocks as they lie in memory: of a block by rows they are those of its transpose.
struct diagonal_factors {
  void* lu;
  int64_t* pivots;  // from 1
};

/// Entry k of row s height + l lies at start[s] + k height + l. Columns count from 0.
template <class I>
struct sliced_matrix {
  static constexpr I padding = -1;  // the column of the places behind a row's last entry

  I height, slices;
  I *start, *index;
  void* values;
};

/// What the optimize steps have made for one format block. A slot is null or complete.
template <class I>
struct prepared_data {
  level_analysis<I>* lower_levels;  // by the hint's fill mode, not by the direction of the solve
  level_analysis<I>* upper_levels;
  diagonal_factors* factors;
  I* diagonal_positions;  // of each row's first entry that isn't left of the diagonal, with the base
  partition_table<I>* general_parts;
  partition_table<I>* symmetric_parts;
  partition_table<I>* lower_parts;
  partition_table<I>* upper_parts;
  step_plan<I>* lower_steps;  // as the levels
  step_plan<I>* upper_steps;

  level_analysis<I>*& levels(uint32_t fill) { return fill == ORVO_SPARSE_LOWER ? lower_levels : upper_levels; }
  step_plan<I>*& steps(uint32_t fill) { return fill == ORVO_SPARSE_LOWER ? lower_steps : upper_steps; }
};

/// The transposed pattern of the plain block, kept from one analysis to the next
template <class I>
struct transpose_cache {
  I *start, *end, *index;  // `end` isn't used
};

using any_function = void();

template <class I>
struct hint {
  uint32_t op;
  orvo_sparse_descr descr;
  uint32_t layout;       // of the dense operands
  any_function* kernel;  // null until an optimize step stores one
  hint* next;
  orvo_spblas_kernel_code code;                        // for a kernel that calls a classic product,
  any_function *classic_by_rows, *classic_by_columns;  // or that product itself, for each layout
};

enum hint_list { trsv_hints, trsm_hints, mv_hints, mm_hints, hint_lists };

template <class I>
struct handle {
  uint32_t value_type, format, base, index_bytes;
  I owned;  // nonzero: the plain arrays go with the handle
  I rows, cols;
  I nonzeros;  // stored values; the largest I if there are more
  format_block<I>* plain;
  format_block<I>* transposed;
  sliced_matrix<I>* sliced;
  partition_table<I>* slice_parts;
  prepared_data<I>* prepared_n;
  prepared_data<I>* prepared_t;
  I reserved[2];
  transpose_cache<I>* cache;
  hint<I>* hints[hint_lists];
};

static_assert(sizeof(handle<int32_t>) == 128 && sizeof(handle<int64_t>) == 152);
static_assert(offsetof(handle<int32_t>, plain) == 32 && offsetof(handle<int64_t>, plain) == 48);
static_assert(offsetof(handle<int32_t>, reserved) == 80 && offsetof(handle<int64_t>, reserved) == 96);
static_assert(sizeof(format_block<int32_t>) == 56 && sizeof(format_block<int64_t>) == 72);
static_assert(offsetof(format_block<int32_t>, start) == 24 && offsetof(format_block<int64_t>, start) == 40);

// --- between the records and the opaque types of the interface

inline uint32_t index_bytes_of(const orvo_sparse* a) {
  uint32_t bytes;
  memcpy(&bytes, reinterpret_cast<const char*>(a) + offsetof(handle<int32_t>, index_bytes), sizeof bytes);
  return bytes;
}
template <class I>
handle<I>* record_of(orvo_sparse* a) {
  return reinterpret_cast<handle<I>*>(a);
}
template <class I>
const handle<I>* record_of(const orvo_sparse* a) {
  return reinterpret_cast<const handle<I>*>(a);
}
template <class I>
orvo_sparse* opaque(handle<I>* a) {
  return reinterpret_cast<orvo_sparse*>(a);
}
template <class I>
const orvo_sparse* opaque(const handle<I>* a) {
  return reinterpret_cast<const orvo_sparse*>(a);
}
template <class I>
orvo_sparse_hint* opaque(hint<I>* h) {
  return reinterpret_cast<orvo_sparse_hint*>(h);
}

// --- value types

template <class T>
inline constexpr uint32_t value_type_of = std::is_same_v<T, double>                 ? ORVO_SPARSE_DOUBLE
                                          : std::is_same_v<T, float>                ? ORVO_SPARSE_FLOAT
                                          : std::is_same_v<T, std::complex<double>> ? ORVO_SPARSE_DOUBLE_COMPLEX
                                                                                    : ORVO_SPARSE_FLOAT_COMPLEX;

/// The status of body(T()) for the type T that the code names
template <class Body>
int with_value_type(uint32_t code, Body&& body) {
  switch (code) {
    case ORVO_SPARSE_DOUBLE: return body(double());
    case ORVO_SPARSE_FLOAT: return body(float());
    case ORVO_SPARSE_DOUBLE_COMPLEX: return body(std::complex<double>());
    case ORVO_SPARSE_FLOAT_COMPLEX: return body(std::complex<float>());
  }
  return ORVO_SPARSE_NOT_SUPPORTED;
}

template <class T, class I>
bool has_types(const handle<I>& a) {
  return a.value_type == value_type_of<T> && a.index_bytes == sizeof(I);
}

template <class I>
constexpr bool fits(int64_t n) {
  return n <= std::numeric_limits<I>::max();
}

// --- views

template <class T, class I>
block_rows<T, I> view_of(const format_block<I>& f, int64_t cols) {
  return {{f.rows, cols, f.base, static_cast<const T*>(f.values), f.index, f.start, f.end},
          f.block_size,
          !f.blocks_by_columns};
}

/// The plain block; of a CSC matrix these are the rows of its transpose.
template <class T, class I>
block_rows<T, I> plain_view(const handle<I>& a) {
  return view_of<T>(*a.plain, a.format == ORVO_SPARSE_CSC ? a.rows : a.cols);
}

template <class T, class I>
orvo_spblas_coo_arrays<T, I> coordinates_of(const handle<I>& a) {
  const format_block<I>& f = *a.plain;
  return {a.rows, a.cols, a.nonzeros, f.base, static_cast<const T*>(f.values), f.end, f.index};
}

/// Wherever the rows lie
template <class T, class I>
int64_t stored_entries(const orvo_spblas_csr_arrays<T, I>& a) {
  if (a.three_arrays()) return a.entries();
  int64_t entries = 0;
  for (int64_t i = 0; i < a.rows; ++i) entries += std::max<int64_t>(a.row(i).size(), 0);
  return entries;
}

/// Whether each row ends where the next one starts
template <class T, class I>
bool back_to_back(const orvo_spblas_csr_arrays<T, I>& a) {
  return a.three_arrays() || a.rows < 1 || std::equal(a.pntrb + 1, a.pntrb + a.rows, a.pntre);
}

/// One record, all zero, or false without memory
template <class Record>
work_buffer<Record> new_record() {
  work_buffer<Record> record(1);
  if (record) record[0] = Record{};
  return record;
}

}  // namespace orvo::handles
