#include "sparse_blas/general_copy.hpp"

#include "core/sparse_handle/blocks.hpp"
#include "sparse_blas/counting_sort.hpp"
#include "sparse_blas/team.hpp"
#include "sparse_blas/transpose.hpp"

namespace orvo::spblas {
namespace {

/// What becomes of a block of A: from 0 on, it is mirrored, and this is its row. A one of a unit diagonal comes from
/// none.
enum part : int64_t { as_it_is = -1, on_diagonal = -2, one = -3 };

/// Calls visit(row of G, block of A, part) for all that G is made of. If the rows of A are in order, so are those of G,
/// but for the ones of a unit diagonal.
template <class T, class I, class Visit>
void for_each_part(orvo_spblas_kernel_code code, const orvo_spblas_bsr_arrays<T, I>& a, range rows, Visit&& visit) {
  const entry_rule rule = rule_of(code);
  const bool unit = code.diag == diagonal::u;
  const int64_t order = std::min(a.rows, a.cols);
  for (int64_t i = rows.first; i < rows.last; ++i) {
    if (unit && i < order) visit(i, i, int64_t{one});
    for (int64_t p = a.begin(i), end = a.end(i); p < end; ++p) {
      const int64_t j = a.column(p);
      if (j == i) {
        if (!unit && code.type != matrix_type::a) visit(i, p, a.whole_diagonal_blocks ? i : int64_t{on_diagonal});
      } else if (code.tri == (j < i ? triangle::l : triangle::u)) {
        if (rule.gather) visit(i, p, int64_t{as_it_is});
        if (rule.scatter) visit(j, p, i);
      }
    }
  }
}

/// The blocks of G that come from a stored one
template <class T>
struct block_source {
  orvo_spblas_kernel_code code;
  entry_rule rule = rule_of(code);

  T as_stored(dense<const T> block, int64_t i, int64_t j) const {
    return rule.conj_gather ? conjugate(block(i, j)) : block(i, j);
  }
  T mirrored(dense<const T> block, int64_t i, int64_t j) const {
    const T value = rule.conj_scatter ? conjugate(block(j, i)) : block(j, i);
    return rule.negate_scatter ? -value : value;
  }
  /// On the diagonal, where one triangle of the block stands for both
  T on_diagonal(dense<const T> block, int64_t i, int64_t j) const {
    if (i == j) return diagonal_of(code, block(i, i));
    return code.tri == (j < i ? triangle::l : triangle::u) ? as_stored(block, i, j) : mirrored(block, i, j);
  }
};

/// Whether op(A) lacks elements of blocks on the diagonal. Zeros in their place would make NaN of an infinity in B.
template <class T, class I>
bool cuts_blocks(orvo_spblas_kernel_code code, const orvo_spblas_bsr_arrays<T, I>& a) {
  const bool triangular = code.type == matrix_type::t && !a.whole_diagonal_blocks;
  return a.lb > 1 && (triangular || code.type == matrix_type::a || code.diag == diagonal::u);
}

}  // namespace

template <class T, class I>
bool general_copy(int64_t threads, orvo_spblas_kernel_code code, const orvo_spblas_bsr_arrays<T, I>& a,
                  handles::new_rows<T, I>& g) {
  const entry_rule rule = rule_of(code);
  if (code.type == matrix_type::g) return transposed_copy(threads, a, rule.conj_scatter, g, true) == ORVO_SPARSE_OK;
  if (cuts_blocks(code, a)) return false;
  const int64_t length = transposed(code) ? a.cols : a.rows, width = transposed(code) ? a.rows : a.cols;
  std::atomic<int64_t> total{0};
  run_team(threads, [&](int64_t t, int64_t team) {
    int64_t count = 0;
    for_each_part(code, a, balanced_rows(a, team, t), [&](int64_t, int64_t, int64_t) { ++count; });
    total += count;
  });
  g = handles::new_rows<T, I>({length, width, a.base, a.lb, a.blocks_by_rows});
  if (!g.allocate_starts() || !g.allocate_entries(total)) return false;

  const auto walk = [&](int64_t chunk, int64_t chunks, auto&& visit) {
    const orvo_spblas_bsr_arrays<T, I> source = a;  // a copy, which no store to an index can change
    for_each_part(code, source, balanced_rows(source, chunks, chunk), visit);
  };
  return handles::with_block_size(a.lb, [&](auto b) {
    const auto place = [b, from = a, source = block_source<T>{code}, index = g.index.data(), values = g.values.data()](
                           int64_t to, int64_t p, int64_t part) {
      const dense<T> block = handles::block_at(values + to * b * b, b, from.blocks_by_rows);
      const auto fill = [&](auto&& element) {
        handles::for_each_in_block(b, [&](int64_t i, int64_t j) { block(i, j) = element(i, j); });
      };
      index[to] = part >= 0     ? static_cast<I>(part + from.base)
                  : part == one ? static_cast<I>(p + from.base)
                                : from.indx[p];
      if (part == one) return fill([](int64_t, int64_t) { return T(1); });
      const dense<const T> stored = handles::block_at(from, p, b);
      if (part == as_it_is) return fill([&](int64_t i, int64_t j) { return source.as_stored(stored, i, j); });
      if (part == on_diagonal) return fill([&](int64_t i, int64_t j) { return source.on_diagonal(stored, i, j); });
      fill([&](int64_t i, int64_t j) { return source.mirrored(stored, i, j); });
    };
    return counting_sort(threads, total, length, g.base, g.start.data(), walk, place) == ORVO_SPARSE_OK;
  });
}

#define ORVO_INSTANTIATE(T, I)                                                                      \
  template bool general_copy(int64_t, orvo_spblas_kernel_code, const orvo_spblas_bsr_arrays<T, I>&, \
                             handles::new_rows<T, I>&);
ORVO_SPBLAS_FOR_EACH_MATRIX(ORVO_INSTANTIATE)

}  // namespace orvo::spblas
