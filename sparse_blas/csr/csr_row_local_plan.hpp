// How a product with several columns gets at B and C: pure functions of the sizes and of where the entries lie. The
// number of threads changes at most the order of the rows, so the result doesn't depend on it.
#pragma once

#include <optional>

#include "core/spblas/csr/csr_general.hpp"
#include "sparse_blas/csr/csr_row_local.hpp"
#include "sparse_blas/drivers.hpp"
#include "sparse_blas/team.hpp"

namespace orvo::spblas {

/// Whether C isn't read, is too large to be found in a cache afterwards, and lies so that a block covers whole lines
template <class T, class I>
bool streams_result(const row_local_product<T, I>& p) {
  const bool long_runs = p.c.column_step != 1 || (p.c.row_step == p.n && p.n <= p.widest_block);
  return p.n > 1 && long_runs && outgrows_caches(p.beta, p.a.rows, p.n);
}

/// The measures of a sweep along B, in rows of the columns that one pass serves
struct sweep_scale {
  int64_t step;  // 256 KB

  template <class T>
  static sweep_scale of(int64_t n) {
    return {int64_t{262144 / sizeof(T)} / std::min(n, group_width<T>)};
  }
  /// What is in the cache while these rows are computed
  range within_reach(range rows) const { return {rows.first - step, rows.last + step}; }
  int64_t shortest_long_row() const { return step / 2; }
  /// Whether a B of that length is too large for a core's caches
  bool large(int64_t length) const { return length >= 16 * step; }
};

/// The columns that row i spans if it is a long one, which a sweep cuts into segments; else none. It has many entries,
/// reaches further than the cache, is dense enough to meet a sweep often, and seems to be in order. Whether it is
/// matters for speed alone.
template <class T, class I>
range long_row_span(const orvo_spblas_csr_arrays<T, I>& a, int64_t i, sweep_scale scale) {
  constexpr int64_t sparsest = 128, probes = 4;
  const range row = a.row(i);
  if (row.size() < scale.shortest_long_row()) return {0, 0};
  const auto probe = [&](int64_t k) { return a.column(row.first + (row.size() - 1) * k / probes); };
  const range span{probe(0), probe(probes) + 1};
  if (scale.within_reach({i, i + 1}).holds(span) || span.size() > sparsest * row.size()) return {0, 0};
  for (int64_t k = 0; k < probes; ++k)
    if (probe(k) > probe(k + 1)) return {0, 0};
  return span;
}

/// Whether one of a few entries, evenly spread, lies in a long row
template <class T, class I>
bool meets_long_rows(const orvo_spblas_csr_arrays<T, I>& a, sweep_scale scale) {
  constexpr int64_t samples = 16;
  for (int64_t k = 0; a.rows > 0 && k < samples; ++k) {
    const auto before = [&](int64_t i) { return i < a.rows ? a.begin(i) : a.end(i - 1); };
    const int64_t next = boundary(2 * k + 1, 2 * samples, a.rows, before);  // it lies on one side of this
    for (const int64_t i : {next - 1, next})
      if (range{0, a.rows}.holds(i) && !long_row_span(a, i, scale).empty()) return true;
  }
  return false;
}

/// Whether long rows would fetch B from memory, each for itself. A single column stays in the cache that all cores
/// share, and there a sweep costs more than it saves.
template <class T, class I>
bool long_rows_want_sweep(const row_local_product<T, I>& p) {
  const auto scale = sweep_scale::of<T>(p.n);
  return p.code.type == matrix_type::g && p.n > 1 && scale.large(p.a.cols) && meets_long_rows(p.a, scale);
}

/// The k-th of some rows spread over `rows`, at multiples of the golden ratio: even distances might all meet the edge
/// of a grid.
inline int64_t sample_row(int64_t k, int64_t rows) {
  return static_cast<int64_t>(std::fmod((k + 1) * 0.6180339887498949, 1.0) * rows);
}

/// An order of the rows for a stencil on a grid. It meets a row of B from three planes; where these are larger than a
/// core's cache, they are cut into strips, and a strip is followed through the planes of a thread's slab before the
/// next.
///   one slab of 25 rows, planes of 10, 2 strips:   0-4  10-14  20-24   5-9  15-19  (none)
struct strips {
  int64_t rows, plane, count;
  int64_t granule = 1, phase = 0;  // pieces begin where row + phase is a multiple of the granule

  int64_t pieces(int64_t team) const { return slabs(team) * count * planes(team); }
  range piece(int64_t team, int64_t k) const {
    const int64_t depth = planes(team);
    const range slab = split_even(rows, slabs(team), k / depth / count),
                strip = split_even(plane, count, k / depth % count);
    const auto border = [&](int64_t in_plane) {
      const int64_t i = std::min(slab.first + k % depth * plane + in_plane, slab.last);
      return i == rows ? i : std::max<int64_t>(i - (i + phase) % granule, 0);
    };
    return {border(strip.first), border(strip.last)};
  }

 private:
  /// A slab reads two planes more than it has: a large team rather shares them.
  int64_t slabs(int64_t team) const { return std::clamp<int64_t>(rows / plane / 8, 1, team); }
  int64_t planes(int64_t team) const { return ceil_div(ceil_div(rows, slabs(team)), plane); }
};

/// Where most of a few rows reach equally far from the diagonal, and that is too far for the cache
template <class T, class I>
std::optional<strips> choose_strips(const row_local_product<T, I>& p) {
  constexpr int64_t samples = 8, strip_bytes = 160000;  // of B
  if (p.code.type != matrix_type::g || p.n < 2) return {};
  const bool by_rows = p.b.column_step == 1;
  const int64_t width = by_rows ? p.n : std::min(p.n, group_width<T>);
  const int64_t height = std::max<int64_t>(strip_bytes / sizeof(T) / width, p.block_height);
  if (p.a.rows < 64 * height) return {};
  int64_t reach[samples];
  for (int64_t k = 0; k < samples; ++k) {
    const int64_t i = sample_row(k, p.a.rows);
    const range row = p.a.row(i);
    reach[k] = row.empty() ? 0 : std::max(i - p.a.column(row.first), p.a.column(row.last - 1) - i);
  }
  std::sort(reach, reach + samples);
  const int64_t plane = reach[samples / 2];
  if (plane < 2 * height || plane > p.a.rows / 8 || reach[samples - 2] - reach[1] > height / 4) return {};
  const int64_t count = ceil_div(plane, height);
  if (p.c.column_step == 1) return strips{p.a.rows, plane, count};
  constexpr int64_t line = 64 / sizeof(T);  // pieces don't share a cache line of C
  return strips{p.a.rows, plane, count, line,
                static_cast<int64_t>(reinterpret_cast<uintptr_t>(p.c.data) / sizeof(T) % line)};
}

/// An entry of A meets a row of B. When B lies by columns, each element of that row is in another cache line.
enum class source_of_b {
  in_place,  // few columns, few entries, or shifted rows, which meet neighbours
  window,    // each thread turns round the rows of B near the diagonal as it passes them
  copy       // all of B is turned round first
};

/// For a B that lies by columns, going by a sample of the rows
template <class T, class I>
source_of_b choose_source(orvo_spblas_kernel_code code, const orvo_spblas_csr_arrays<T, I>& a, int64_t n) {
  constexpr int64_t samples = 16, height = row_local_product<T, I>::block_height;
  if (n < 8 || code.type == matrix_type::d) return source_of_b::in_place;
  if (code.type == matrix_type::g && a.rows >= samples * height) {
    const auto scale = sweep_scale::of<T>(n);
    int64_t shifted = 0, near = 0;
    for (int64_t k = 0; k < samples; ++k) {
      const int64_t first = sample_row(k, a.rows - height);
      const range rows{first, first + height};
      if (shifted_rows<pack<T>::size>(a, first)) ++shifted;
      bool holds = scale.large(a.cols);
      for (int64_t i = rows.first; holds && i < rows.last; ++i)
        holds = a.row(i).empty() || !long_row_span(a, i, scale).empty() ||
                scale.within_reach(rows).holds(index_window(a.indx, a.row(i), a.base));
      if (holds) ++near;
    }
    if (2 * shifted >= samples) return source_of_b::in_place;
    if (4 * near >= 3 * samples) return source_of_b::window;
  }
  // The copy costs about as much as 16 entries a row.
  return a.entries() >= 16.0 * std::max(a.rows, a.cols) ? source_of_b::copy : source_of_b::in_place;
}

}  // namespace orvo::spblas
