#include <utility>

#include "blas/level3/layered_product.hpp"
#include "blas/level3/rank_k/rank_k.hpp"
#include "blas/level3/rank_k/rank_k_plan.hpp"
#include "blas/level3/shared_panel.hpp"
#include "blas/level3/traits.hpp"

using orvo::range;
using orvo::thread_group;

namespace {

template <class T>
bool is_upper(const level3_call<T>& own) {
  return !(own.c.kind & kind_lower);
}

/// Runs step(call) for each product of the update, of which syr2k and her2k have two: A B, then B A with the operands
/// exchanged. The kernel adds both at once in squares on the diagonal, and so the second call leaves them out.
template <class T, class Step>
void for_each_product(level3_call<T> own, Step&& step) {
  const blas_op op = own.params.op;
  step(own);
  if (!rank_k_has_two_products(op)) return;
  std::swap(own.a.base, own.b.base);
  std::swap(own.a.ld, own.b.ld);
  if (op == blas_op::her2k) own.params.alpha = orvo::conjugate(own.params.alpha);
  own.params.beta = T(1);
  own.params.op = blas_op::gemm;
  step(own);
}

/// The part of C(rows, columns) within the triangle. With `packed`, the rows of A come from there.
template <class T>
void update_block(const level3_call<T>& own, range rows, range columns,
                  const orvo_blas_gemm_buffers<T>* packed = nullptr) {
  const auto a = own.a.view(rows.first, 0, rows.size(), own.a.cols);
  const auto b = own.b.view(0, columns.first, own.b.rows, columns.size());
  const auto c = own.c.view(rows.first, columns.first, rows.size(), columns.size());
  own.kernels.triangle_product(own.params, a, b, c, rows.first - columns.first, packed, &own.kernels);
}

/// In Hermitian updates the imaginary parts on the diagonal count as zero before, and are zero afterwards.
template <class T>
void make_real(T& x) {
  x = std::real(x);
}

/// When the shared work memory is missing: warns once, and the team works off tiles, which need none.
template <class T>
void go_on_without_memory(const level3_call<T>& own) {
  constexpr const char* names[] = {"GEMM", "SYMM", "HEMM", "SYRK", "HERK", "SYR2K", "HER2K", "TRMM", "TRSM", "GEMMT"};
  if (own.info.thread_id == 0) orvo::warn_no_memory<T>(names[static_cast<int>(own.params.op)]);
  rank_k_triangle_split(own);
}

}  // namespace

template <class T>
static void update_columns(const level3_call<T>& own) {
  const int64_t n = own.c.rows;
  const range columns = orvo::split_triangle(is_upper(own), n, own.info.num_threads, own.info.thread_id);
  if (columns.empty()) return;
  const range rows = is_upper(own) ? range{0, columns.last} : range{columns.first, n};
  for_each_product(own, [&](const level3_call<T>& product) { update_block(product, rows, columns); });
}

template <class T>
void rank_k_triangle_split(const level3_call<T>& own) {
  const int64_t side = own.info.grid_rows, tiles = side * (side + 1) / 2;
  if (side == 0) return update_columns(own);
  take_pieces(own.info, tiles, [&](int64_t i) {
    const rank_k_tile tile(is_upper(own), own.c.rows, own.kernels.map.unit_m, side, i);
    if (tile.rows.empty() || tile.columns.empty()) return;
    for_each_product(own, [&](const level3_call<T>& product) { update_block(product, tile.rows, tile.columns); });
  });
}

/// C = alpha A B + beta C from packed blocks of A, in turns of all threads
template <class T>
static void multiply_packed(level3_call<T> own, const orvo_blas_gemm_buffers<T>& shared) {
  const thread_group team = orvo::first_group(own.info);
  const auto a = own.a, b = own.b;
  const int64_t n = own.c.rows;
  orvo_blas_gemm_buffers<T> packed = shared;  // a view of the block that only this thread changes
  for (int64_t l = 0; l < a.cols; l += packed.panel_k) {
    const int64_t depth = std::min(packed.panel_k, a.cols - l);
    own.a = a.view(0, l, n, depth);
    own.b = b.view(l, 0, depth, n);
    for (int64_t i = 0; i < n; i += packed.panel_m) {
      const range rows{i, std::min(i + packed.panel_m, n)};
      const auto block = own.a.view(i, 0, rows.size(), depth);
      packed.a_panel = team.pack_a(block, shared.a_panel, own.params.alpha, own.kernels);
      const range columns = orvo::split_triangle(is_upper(own), n, rows, team.size, team.member);
      if (!columns.empty()) update_block(own, rows, columns, &packed);
    }
    own.params.beta = T(1);
  }
}

template <class T>
void rank_k_shared_pack(const level3_call<T>& own) {
  const thread_group team = orvo::first_group(own.info);
  auto& shared = own.group_panels();
  if (team.member == 0) {
    orvo_blas_gemm_initialize_buffers(own.a, own.b, own.kernels.map, shared);
    shared.panel_m = std::min(own.c.rows, shared.panel_m * level3_traits<T>::update_shared_panels);
    shared.panel_kind = panel_of_a;
    shared.allocate(shared);
  }
  team.barrier();
  if (!shared.memory) return go_on_without_memory(own);
  for_each_product(own, [&](const level3_call<T>& product) { multiply_packed(product, shared); });
  team.barrier();
  if (team.member == 0) shared.release(shared);
}

template <class T>
void rank_k_split_k(const level3_call<T>& own) {
  const thread_group team = orvo::first_group(own.info);
  const int64_t n = own.c.rows;
  layered_product<T> product{own, team.size, n};
  void*& memory = own.group_panels().memory;
  if (team.member == 0) {
    memory = orvo_serv_allocate(product.partial_size() * sizeof(T), 128);
    for (int64_t j = 0; j < n && own.params.op == blas_op::herk; ++j) make_real(*own.c.at(j, j));
  }
  team.barrier();
  product.partial = static_cast<T*>(memory);
  if (!product.partial) return go_on_without_memory(own);

  const auto part = is_upper(own) ? orvo::gemm_part::upper : orvo::gemm_part::lower;
  if (rank_k_has_two_products(own.params.op) || !product.multiply_together(part))
    product.multiply({0, n}, {0, n}, orvo::split_remainder_first(own.a.cols, team.size, team.member), team.member);
  team.barrier();
  const range columns = orvo::split_triangle(is_upper(own), n, team.size, team.member);
  for (int64_t j = columns.first; j < columns.last; ++j) {
    product.add_column(orvo::rows_in(part, n, j), j);
    if (own.params.op == blas_op::herk) make_real(*own.c.at(j, j));
  }
  team.barrier();
  if (team.member == 0) orvo_serv_deallocate(memory);
}

#define INSTANTIATE(p, T)                                     \
  template void rank_k_triangle_split(const level3_call<T>&); \
  template void rank_k_shared_pack(const level3_call<T>&);    \
  template void rank_k_split_k(const level3_call<T>&);
ORVO_FOR_EACH_PRECISION(INSTANTIATE)
