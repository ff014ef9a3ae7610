// Packed panels that a group of threads fills together and then reads together.
#pragma once

#include <algorithm>
#include <cstdio>

#include "core/blas/records.hpp"
#include "services/split.hpp"
#include "services/team.hpp"

namespace orvo {

/// Packs one part of a block of op(A), times alpha, into `panel` (depth x rows of the whole block).
template <class T>
void pack_part_of_a(const orvo_blas_matrix_desc<T>& block, const orvo_blas_matrix_desc<T>& panel, const T& alpha,
                    const orvo_blas_kernel_info<T>& kernels, int64_t parts, int64_t part) {
  const range rows = split_ceil(block.rows, parts, part, kernels.map.unit_m);
  if (rows.empty()) return;
  kernels.copy_a(block.view(rows.first, 0, rows.size(), block.cols), panel.view(0, rows.first, panel.rows, rows.size()),
                 alpha, 0);
}

/// The same for a block of op(B), which stays unscaled; the panel is depth x columns.
template <class T>
void pack_part_of_b(const orvo_blas_matrix_desc<T>& block, const orvo_blas_matrix_desc<T>& panel,
                    const orvo_blas_kernel_info<T>& kernels, int64_t parts, int64_t part) {
  const range columns = split_ceil(block.cols, parts, part, kernels.map.unit_n);
  if (columns.empty()) return;
  kernels.copy_b(block.view(0, columns.first, block.rows, columns.size()),
                 panel.view(0, columns.first, panel.rows, columns.size()), T(1), 0);
}

/// Says on the standard error output that a routine ("GEMM") goes on without its packed panels.
template <class T>
void warn_no_memory(const char* routine) {
  char name[16];
  snprintf(name, sizeof name, "%c%s", upper(scalar_traits<T>::letter), routine);
  orvo_serv_check_ptr_and_warn(nullptr, name);
}

/// One thread's place in a group that shares a panel. Member 0 leads.
struct thread_group {
  barrier_cell* cell;
  int64_t member, size;

  void barrier() const { group_barrier(*cell, member, size); }

  /// Every member calls these two with the same block; on return `storage` holds it and the result describes it. The
  /// former content may be in use until the last member arrives.
  template <class T>
  orvo_blas_matrix_desc<T> pack_a(const orvo_blas_matrix_desc<T>& block, const orvo_blas_matrix_desc<T>& storage,
                                  const T& alpha, const orvo_blas_kernel_info<T>& kernels) const {
    const auto panel = storage.view(0, 0, block.cols, block.rows);
    barrier();
    pack_part_of_a(block, panel, alpha, kernels, size, member);
    barrier();
    return panel;
  }
  template <class T>
  orvo_blas_matrix_desc<T> pack_b(const orvo_blas_matrix_desc<T>& block, const orvo_blas_matrix_desc<T>& storage,
                                  const orvo_blas_kernel_info<T>& kernels) const {
    const auto panel = storage.view(0, 0, block.rows, block.cols);
    barrier();
    pack_part_of_b(block, panel, kernels, size, member);
    barrier();
    return panel;
  }
};

/// The groups of a thread, as its plan has formed them (orvo_blas_thread_info)
inline thread_group first_group(const orvo_blas_thread_info& info) {
  return {info.group_cell, info.thread_id, info.num_threads};
}
inline thread_group second_group(const orvo_blas_thread_info& info) {
  return {info.group_cell2, info.thread_id2, info.num_threads2};
}

}  // namespace orvo
