// New matrices from old ones: copies, other formats, transposes, sums and products.
//
// To the layer's conversions of handles, CSR is BSR with blocks of order 1, and CSC is CSR of the transpose: their
// results only need the right label.
#include "core/sparse_handle/sort.hpp"
#include "front/sparse/layer.hpp"

namespace orvo::handles {
namespace {

/// The status of body(T(), record); *made is null unless it succeeds.
template <class Body>
int make_from(const orvo_sparse* a, orvo_sparse** made, Body&& body) {
  // made is tested before the first write through it. Clearing *made ahead of with_types leaves it
  // null also when the handle is missing.
  if (!made) return ORVO_SPARSE_NOT_INITIALIZED;
  *made = nullptr;
  return with_types(a, body);
}

/// Three arrays that an entry of the layer allocates: entry(start, index, values) gives a status.
template <class T, class I, class Entry>
int adopt(uint32_t format, const rows_shape<I>& c, orvo_sparse** made, Entry&& entry) {
  // The pointers have no value until entry succeeds, so a failing status has to return before
  // own_arrays gets them.
  I *start, *index;
  T* values;
  if (const int status = entry(&start, &index, &values)) return status;
  return own_arrays(format, c, start, index, values, made);
}

// Makes a second handle with the pointers of `a`, then lets the layer's copy work on that handle.
// The copy is given nothing else, so the handle must already describe the arrays to be copied.
template <class T, class I>
int duplicate(T, const handle<I>& a, orvo_sparse** made) {
  if (!has_rows(a)) return ORVO_SPARSE_NOT_SUPPORTED;
  format_block<I> arrays = *a.plain;
  // What `a` records in sorted isn't passed on to the new handle.
  arrays.sorted = 0;
  owned_handle copy(opaque(make_handle({a.value_type, a.format, a.rows, a.cols, plain_view<T>(a).entries()}, arrays)));
  if (!copy) return ORVO_SPARSE_ALLOCATION_FAILED;
  // On failure owned_handle releases the new handle, and *made stays null. Ownership passes to the
  // caller by release() after success.
  if (const int status = layer<T, I>::copy(copy.get())) return status;
  *made = copy.release();
  return ORVO_SPARSE_OK;
}

/// The arrays of `a` transposed, as a matrix of the given format and size
template <class T, class I>
int transpose_arrays(const handle<I>& a, uint32_t op, uint32_t format, I rows, I cols, orvo_sparse** made) {
  if (!a.plain->three_arrays()) return ORVO_SPARSE_NOT_SUPPORTED;
  if (const int status = layer<T, I>::transpose(opaque(&a), 0, 0, op, made)) return status;
  // The layer knows nothing of the label that is wanted, so format and size are set afterwards. A
  // 3 by 5 CSC matrix is held as 5 lines; transposed, its arrays have 3 lines and become CSR,
  // still 3 by 5.
  handle<I>& t = *record_of<I>(*made);
  t.format = format;
  t.rows = rows;
  t.cols = cols;
  return ORVO_SPARSE_OK;
}

// Without memory for the marks the answer is false, which reblock then reports as a failed
// allocation.
template <class T, class I>
bool has_repeated_blocks(const handle<I>& a) {
  const auto marks = work_buffer<I>::zeroed(int64_t{a.cols} + 1);
  return marks && has_repeats(plain_view<T>(a), {0, a.rows}, marks.data());
}

// Changes the order of the blocks. The search for repeated blocks costs a pass over the matrix and
// a buffer, so it is left until the layer has failed.
template <class T, class I>
int reblock(const handle<I>& a, uint32_t format, int64_t block, orvo_sparse** made) {
  // A block within 32 bits also fits I, so the cast below loses nothing.
  if (block < 1 || !fits<int32_t>(block)) return refuse("block is below 1 or beyond 32 bits");
  if (!a.plain->three_arrays()) return ORVO_SPARSE_NOT_SUPPORTED;
  switch (layer<T, I>::reblock(opaque(&a), static_cast<I>(block), 0, 0, made)) {
    // Order 1 can mean CSR or BSR, and the caller's format decides. store_as asks for order 1 with
    // the CSR label to get from BSR to CSR.
    case ORVO_SPARSE_OK: record_of<I>(*made)->format = format; return ORVO_SPARSE_OK;
    case ORVO_SPARSE_REBLOCK_BAD_BLOCK: return refuse("block must be a multiple or a divisor of the present order");
    case ORVO_SPARSE_REBLOCK_BAD_SHAPE: return refuse("blocks of the order block don't tile the matrix");
  }
  // Larger blocks have one place for each element. To the layer a repeated one is a failure like the lack of memory.
  if (block % a.plain->block_size == 0 && has_repeated_blocks<T>(a)) return ORVO_SPARSE_NOT_SUPPORTED;
  // Any other status of the layer ends here too. From order 4 to 2 the search for repeats is
  // skipped, since 2 % 4 isn't 0; from 2 to 4 it is made.
  return ORVO_SPARSE_ALLOCATION_FAILED;
}

// Picks the one conversion for a pair of formats. Pairs not listed are not supported, among them
// CSR to CSR; BSR reaches CSC in two calls, by way of CSR.
template <class T, class I>
int store_as(T, const handle<I>& a, uint32_t format, int64_t block, orvo_sparse** made) {
  if (format > ORVO_SPARSE_BSR) return refuse(wrong_format);
  const auto step = [&](uint32_t from, uint32_t to) { return a.format == from && format == to; };
  if (step(ORVO_SPARSE_COO, ORVO_SPARSE_CSR))
    return adopt<T, I>(format, {a.rows, a.cols, a.plain->base}, made, [&](I** start, I** index, T** values) {
      return layer<T, I>::coo_to_csr(opaque(&a), start, index, values);
    });
  // The matrix stays the same and just its arrays are transposed. So rows and cols aren't swapped,
  // and complex values must not be conjugated.
  if (step(ORVO_SPARSE_CSC, ORVO_SPARSE_CSR) || step(ORVO_SPARSE_CSR, ORVO_SPARSE_CSC))
    return transpose_arrays<T>(a, ORVO_SPARSE_TRANSPOSED, format, a.rows, a.cols, made);
  if (step(ORVO_SPARSE_CSR, ORVO_SPARSE_BSR) || step(ORVO_SPARSE_BSR, ORVO_SPARSE_BSR))
    return reblock<T>(a, format, block, made);
  if (step(ORVO_SPARSE_BSR, ORVO_SPARSE_CSR)) return reblock<T>(a, format, 1, made);
  return ORVO_SPARSE_NOT_SUPPORTED;
}

// Here the matrix itself changes: a 3 by 5 CSR matrix becomes a 5 by 3 one, still CSR. The plain
// operation leaves nothing to transpose and makes a copy.
template <class T, class I>
int transposed(T zero, const handle<I>& a, uint32_t op, orvo_sparse** made) {
  if (!is_operation(op)) return refuse(wrong_op);
  if (op == ORVO_SPARSE_PLAIN) return duplicate(zero, a, made);
  return has_rows(a) ? transpose_arrays<T>(a, op, a.format, a.cols, a.rows, made) : ORVO_SPARSE_NOT_SUPPORTED;
}

/// Whether op(A) and B can be combined, if their sizes fit
template <class T, class I>
int check_pair(const handle<I>& a, uint32_t op, const handle<I>* b) {
  if (!b) return ORVO_SPARSE_NOT_INITIALIZED;
  if (!is_operation(op)) return refuse(wrong_op);
  // The callers read b as a record with the index type of `a`. Until has_types confirms that, no
  // other member of b may be used.
  if (!has_types<T>(*b)) return refuse("the two matrices differ in value_type or index_bytes");
  // has_rows is asked of `a` alone, as equal formats then settle it for b.
  if (!has_rows(a) || a.format != b->format || a.plain->block_size != b->plain->block_size)
    return ORVO_SPARSE_NOT_SUPPORTED;
  return ORVO_SPARSE_OK;
}

template <class T, class I>
int sum(const handle<I>& a, uint32_t op, T alpha, const orvo_sparse* right, orvo_sparse** made) {
  if (const int status = check_pair<T>(a, op, record_of<I>(right))) return status;
  const int status = layer<T, I>::add(op, opaque(&a), alpha, right, made);
  // The codes and types have passed check_pair, so an invalid value from the layer is put down to
  // the sizes, which weren't compared before.
  return status == ORVO_SPARSE_INVALID_VALUE ? refuse("rows or cols of op(A) and B differ") : status;
}

/// Whether op(A) B can be formed
template <class T, class I>
int check_product(const handle<I>& a, uint32_t op, const handle<I>* b) {
  if (const int status = check_pair<T>(a, op, b)) return status;
  // Both sizes count blocks of the same order, which check_pair has made sure of. If A is 3 by 4,
  // B needs 4 rows for the plain product and 3 for a transposed one.
  if ((op == ORVO_SPARSE_PLAIN ? a.cols : a.rows) != b->rows) return refuse("cols of op(A) and rows of B differ");
  return ORVO_SPARSE_OK;
}

template <class T, class I>
int product(T, const handle<I>& a, uint32_t op, const orvo_sparse* right, orvo_sparse** made) {
  const handle<I>* b = record_of<I>(right);
  if (const int status = check_product<T>(a, op, b)) return status;
  const block_rows<T, I> x = plain_view<T>(a), y = plain_view<T>(*b);
  // A and B may differ in base. The result takes that of A, and the shape given here must agree
  // with the x.base passed near the end of the call.
  return adopt<T, I>(a.format, {op == ORVO_SPARSE_PLAIN ? x.rows : x.cols, y.cols, x.base, x.lb, x.base == 0}, made,
                     [&](I** start, I** index, T** values) {
                       // The entry takes its outputs as values, index, start: the reverse of the
                       // order in which adopt hands them over.
                       return layer<T, I>::bsr_product(op, x.rows, x.cols, y.cols, x.lb, x.base, !x.blocks_by_rows,
                                                       x.val, x.indx, x.pntrb, x.pntre, y.base, !y.blocks_by_rows,
                                                       y.val, y.indx, y.pntrb, y.pntre, x.base, values, index, start);
                     });
}

template <class T, class I>
int dense_product(T, const handle<I>& a, const orvo_sparse* right, uint32_t layout, orvo_sparse_dense c) {
  const handle<I>* b = record_of<I>(right);
  if (!c.data) return ORVO_SPARSE_NOT_INITIALIZED;
  if (const int status = check_product<T>(a, ORVO_SPARSE_PLAIN, b)) return status;
  const block_rows<T, I> x = plain_view<T>(a), y = plain_view<T>(*b);
  // holds_rows takes any layout but BY_ROWS for one by columns, so a wrong code must be refused
  // before it.
  if (!is_layout(layout)) return refuse("layout must be ORVO_SPARSE_BY_ROWS or _BY_COLUMNS");
  // columns must match exactly, while ld may be larger. With blocks of order 2, a 3 by 4 matrix
  // times a 4 by 5 one needs 10 columns in c, and an ld of at least 10 by rows or 6 by columns.
  if (c.columns != y.cols * y.lb || !holds_rows<I>(c, layout, x.rows * x.lb))
    return refuse("columns or ld of c don't fit the product and the layout");
  return layer<T, I>::bsr_dense_product(x.rows, x.base, x.lb, !x.blocks_by_rows, x.val, x.indx, x.pntrb, x.pntre,
                                        y.cols, y.base, !y.blocks_by_rows, y.val, y.indx, y.pntrb, y.pntre,
                                        static_cast<T*>(c.data), layout, c.ld);
}

}  // namespace
}  // namespace orvo::handles

using namespace orvo::handles;

// The caller owns the new matrix and gives it back with orvo_sparse_release.
int orvo_sparse_duplicate(const orvo_sparse* a, orvo_sparse** made) {
  return make_from(a, made, [&](auto zero, const auto& record) { return duplicate(zero, record, made); });
}

// block matters for a result in BSR alone; the other conversions don't read it.
int orvo_sparse_store_as(const orvo_sparse* a, uint32_t format, int64_t block, orvo_sparse** made) {
  return make_from(a, made, [&](auto zero, const auto& record) { return store_as(zero, record, format, block, made); });
}

int orvo_sparse_transposed(const orvo_sparse* a, uint32_t op, orvo_sparse** made) {
  return make_from(a, made, [&](auto zero, const auto& record) { return transposed(zero, record, op, made); });
}

int orvo_sparse_sum(const orvo_sparse* a, uint32_t op, const void* alpha, const orvo_sparse* b, orvo_sparse** made) {
  return make_from(a, made, [&]<class T>(T, const auto& record) -> int {
    // alpha has the value type of `a`, so it can't be read before with_types has found T.
    if (!alpha) return ORVO_SPARSE_NOT_INITIALIZED;
    return sum(record, op, *static_cast<const T*>(alpha), b, made);
  });
}

int orvo_sparse_product(const orvo_sparse* a, uint32_t op, const orvo_sparse* b, orvo_sparse** made) {
  return make_from(a, made, [&](auto zero, const auto& record) { return product(zero, record, op, b, made); });
}

// The product goes into the caller's array c and no handle is made, hence with_types without
// make_from.
int orvo_sparse_dense_product(const orvo_sparse* a, const orvo_sparse* b, uint32_t layout, orvo_sparse_dense c) {
  return with_types(a, [&](auto zero, const auto& record) { return dense_product(zero, record, b, layout, c); });
}
