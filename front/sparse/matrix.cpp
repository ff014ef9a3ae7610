// A handle around a user's arrays, which are checked here once and trusted from then on.
#include "core/spblas/csr/csr.hpp"
#include "front/sparse/layer.hpp"

namespace orvo::handles {
namespace {

// Tests all entries at once, and goes through them singly just to name a bad one.
template <class I>
int check_coordinates(const format_block<I>& f, const matrix_shape& shape) {
  if (shape.entries < 0 || !fits<I>(shape.entries)) return refuse("entries is negative or beyond index_bytes");
  // An empty matrix may come without arrays.
  if (shape.entries > 0 && (!f.end || !f.index || !f.values)) return ORVO_SPARSE_NOT_INITIALIZED;
  const auto in_range = [&](range entries) {
    return range{0, shape.rows}.holds(spblas::index_window(f.end, entries, f.base)) &&
           range{0, shape.cols}.holds(spblas::index_window(f.index, entries, f.base));
  };
  if (in_range({0, shape.entries})) return ORVO_SPARSE_OK;
  // The loop needs no bound: the entries failed together, so one of them fails alone. With base 1,
  // 4 rows and row indices 1, 5, 2 it stops at entry 1, counted from 0.
  int64_t p = 0;
  while (in_range({p, p + 1})) ++p;
  return refuse("has a row or column index out of range", "entry", p);
}

/// Also counts the entries.
template <class I>
int check_compressed(const format_block<I>& f, matrix_shape& shape) {
  const char* const line = shape.format == ORVO_SPARSE_CSC ? "column" : "row";
  if (!f.start) return ORVO_SPARSE_NOT_INITIALIZED;
  // The loop below doesn't reach start[0] if there are no rows, though three arrays have that
  // element even then.
  if (f.three_arrays() && f.start[0] < f.base) return refuse("starts before the base", line, 0);
  // These tests come before the indices are read, as start and end tell where to read them. With
  // base 1 and start 1, 4, 3, row 1 is refused: it would end at 3, before its start at 4.
  for (int64_t i = 0; i < f.rows; ++i)
    if (f.start[i] < f.base || f.end[i] < f.start[i])
      return refuse("starts before the base, or behind its end", line, i);

  // No value is looked at, so char will do for their type. In CSC the lines are columns, and their
  // indices run over the rows.
  const auto a = view_of<char>(f, shape.format == ORVO_SPARSE_CSC ? shape.rows : shape.cols);
  // Replaces whatever entries the user gave: for these formats start and end decide.
  shape.entries = stored_entries(a);
  if (shape.entries > 0 && (!f.index || !f.values)) return ORVO_SPARSE_NOT_INITIALIZED;
  const auto in_range = [&](range rows) { return range{0, a.cols}.holds(spblas::column_window(a, rows)); };
  if (in_range({0, a.rows})) return ORVO_SPARSE_OK;
  int64_t i = 0;
  while (in_range({i, i + 1})) ++i;
  return refuse("has an index out of range", line, i);
}

// Checks sizes and codes, gathers the user's pointers in f without copying an element, and makes
// the handle once the indices have passed.
template <class I>
int wrap(const orvo_sparse_arrays& in, orvo_sparse** made) {
  const bool blocked = in.format == ORVO_SPARSE_BSR, coordinates = in.format == ORVO_SPARSE_COO;
  const int64_t b = blocked ? in.block : 1, longest = std::max(in.rows, in.cols);
  if (in.rows < 0 || in.cols < 0 || !fits<I>(longest)) return refuse("rows or cols is negative or beyond index_bytes");
  // These bounds also serve the next test: b * b is neither 0 nor beyond 64 bits. For blocks of
  // order 1000 the longer side must stay below 9223372036854.
  if (b < 1 || !fits<int32_t>(b)) return refuse("block must be the order of the blocks");
  // The diagonal blocks are counted in 64 bits, element by element.
  if (longest >= std::numeric_limits<int64_t>::max() / (b * b)) return refuse("the matrix has too many elements");
  if (blocked && !is_layout(in.block_layout)) return refuse("block_layout must be ORVO_SPARSE_BY_ROWS or _BY_COLUMNS");
  if (coordinates && in.start) return refuse("format is ORVO_SPARSE_COO, which has no start");

  format_block<I> f{};
  // f.rows counts the compressed lines, which are the columns in CSC.
  f.rows = static_cast<I>(in.format == ORVO_SPARSE_CSC ? in.cols : in.rows);
  f.base = in.base;
  f.block_size = static_cast<I>(b);
  f.blocks_by_columns = blocked && in.block_layout == ORVO_SPARSE_BY_COLUMNS;
  f.index = static_cast<I*>(in.index);
  f.values = in.values;
  if (coordinates) {
    // COO has no row ends, so its row indices travel in end. check_coordinates and arrays_of rely
    // on that.
    f.end = static_cast<I*>(in.row);
  } else if (in.start) {
    f.start = static_cast<I*>(in.start);
    f.end = in.end ? static_cast<I*>(in.end) : f.start + 1;
  }

  matrix_shape shape{in.value_type, in.format, in.rows, in.cols, in.entries};
  if (const int status = coordinates ? check_coordinates(f, shape) : check_compressed(f, shape)) return status;
  *made = opaque(make_handle(shape, f));
  return *made ? ORVO_SPARSE_OK : ORVO_SPARSE_ALLOCATION_FAILED;
}

// The way back from wrap. Sizes come from the handle and not from f, whose rows are the columns in
// CSC. end is filled in even if the user gave start alone.
template <class T, class I>
orvo_sparse_arrays arrays_of(T, const handle<I>& a) {
  const format_block<I>& f = *a.plain;
  orvo_sparse_arrays out{};
  out.value_type = a.value_type;
  out.format = a.format;
  out.index_bytes = sizeof(I);
  out.base = static_cast<int32_t>(a.base);
  out.rows = a.rows;
  out.cols = a.cols;
  out.block = f.block_size;
  out.block_layout = f.blocks_by_columns ? ORVO_SPARSE_BY_COLUMNS : ORVO_SPARSE_BY_ROWS;
  out.index = f.index;
  out.values = f.values;
  if (a.format == ORVO_SPARSE_COO) {
    out.entries = a.nonzeros;
    out.row = f.end;
  } else {
    out.entries = stored_entries(plain_view<T>(a));
    out.start = f.start;
    out.end = f.end;
  }
  return out;
}

}  // namespace
}  // namespace orvo::handles

using namespace orvo::handles;

// An earlier refusal is forgotten and *made cleared before any test, so a failure leaves neither
// an old reason nor an old handle.
int orvo_sparse_wrap(const orvo_sparse_arrays* arrays, orvo_sparse** made) {
  orvo::refusal<orvo_sparse>::forget();
  if (made) *made = nullptr;
  if (!arrays || !made) return ORVO_SPARSE_NOT_INITIALIZED;
  if (arrays->value_type > ORVO_SPARSE_FLOAT_COMPLEX) return refuse("value_type is none of the four");
  if (arrays->format > ORVO_SPARSE_BSR) return refuse(wrong_format);
  if (arrays->base != 0 && arrays->base != 1) return refuse("base must be 0 or 1");
  if (arrays->index_bytes == sizeof(int32_t)) return wrap<int32_t>(*arrays, made);
  if (arrays->index_bytes == sizeof(int64_t)) return wrap<int64_t>(*arrays, made);
  return refuse("index_bytes must be 4 or 8");
}

// The pointers are the handle's own, not copies: what is written through them changes the matrix
// without the checks of wrap.
int orvo_sparse_look(const orvo_sparse* a, orvo_sparse_arrays* arrays) {
  if (!arrays) return ORVO_SPARSE_NOT_INITIALIZED;
  return with_types(a, [&](auto zero, const auto& record) {
    *arrays = arrays_of(zero, record);
    return ORVO_SPARSE_OK;
  });
}

// The record must be destroyed with the index type it was made with. Null is let through and does
// nothing.
void orvo_sparse_release(orvo_sparse* a) {
  if (!a) return;
  if (index_bytes_of(a) == sizeof(int32_t))
    destroy_handle(record_of<int32_t>(a));
  else
    destroy_handle(record_of<int64_t>(a));
}

const char* orvo_sparse_status_text(int status) {
  switch (status) {
    case ORVO_SPARSE_OK: return "done";
    case ORVO_SPARSE_NOT_INITIALIZED: return "a handle or an array is missing";
    case ORVO_SPARSE_ALLOCATION_FAILED: return "not enough memory, or a result too large for its integers";
    case ORVO_SPARSE_INVALID_VALUE:
      // The reason of the last refusal, or the general text. Ask right after the failed call, as
      // the next one with a handle forgets the reason.
      return orvo::refusal<orvo_sparse>::text(
          "a code, a size or an index is out of range, or shapes or types don't fit");
    case ORVO_SPARSE_EXECUTION_FAILED: return "more parts than a partition table holds";
    case ORVO_SPARSE_INTERNAL_ERROR: return "the matrix lacks a diagonal block, or the handle its arrays";
    case ORVO_SPARSE_NOT_SUPPORTED:
      return "not supported for this format, type or layout, or with repeated entries, separate row ends or gaps";
  }
  return "unknown status";
}
