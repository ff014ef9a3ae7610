/*
 * Builds handle records around existing arrays, appends hints to them and frees what hangs on
 * them. New records stay in work buffers until nothing more can fail, so an early return leaks
 * nothing. destroy_handle frees the handle itself last, because the rest is reached through it.
 * The smaller release functions null the pointer they free, so a second call finds nothing to
 * free.
 */
#include "core/sparse_handle/handle.hpp"

namespace orvo::handles {
namespace {

// The pointers are copied before the first is freed, and freed from left to right, so a record can
// end the same call that names its arrays.
template <class... Blocks>
void release(Blocks*... blocks) {
  (orvo_serv_free(blocks), ...);
}

template <class I>
void release_prepared(prepared_data<I>* p) {
  if (!p) return;
  for (level_analysis<I>* levels : {p->lower_levels, p->upper_levels})
    if (levels) release(levels->level_start, levels->level_rows, levels);
  for (step_plan<I>* steps : {p->lower_steps, p->upper_steps})
    if (steps) release(steps->start, steps->pieces, steps);
  if (p->factors) release(p->factors->lu, p->factors->pivots, p->factors);
  release(p->diagonal_positions, p->general_parts, p->symmetric_parts, p->lower_parts, p->upper_parts, p);
}

}  // namespace

template <class I>
handle<I>* make_handle(const matrix_shape& shape, const format_block<I>& plain) {
  auto record = new_record<handle<I>>();
  auto block = new_record<format_block<I>>();
  if (!record || !block) return nullptr;
  block[0] = plain;
  // The product can pass 64 bits. With 32-bit indices, 600,000,000 blocks of order 2 hold
  // 2,400,000,000 values, and nonzeros becomes 2,147,483,647.
  const __int128 values = static_cast<__int128>(shape.entries) * plain.block_size * plain.block_size;

  handle<I>& a = record[0];
  a.value_type = shape.value_type;
  a.format = shape.format;
  a.base = static_cast<uint32_t>(plain.base);
  a.index_bytes = sizeof(I);
  a.rows = static_cast<I>(shape.rows);
  a.cols = static_cast<I>(shape.cols);
  a.nonzeros = static_cast<I>(std::min<__int128>(values, std::numeric_limits<I>::max()));
  a.plain = block.release();
  a.reserved[1] = 1;
  return record.release();
}

template <class I>
bool add_hint(handle<I>& a, hint_list list, uint32_t op, orvo_sparse_descr descr, uint32_t layout) {
  auto record = new_record<hint<I>>();
  if (!record) return false;
  record[0].op = op;
  record[0].descr = descr;
  record[0].layout = layout;
  // This is the address of a link, not of a hint, so an empty list needs no case of its own.
  hint<I>** tail = &a.hints[list];
  while (*tail) tail = &(*tail)->next;
  *tail = record.release();
  return true;
}

template <class I>
void release_transposed(handle<I>& a) {
  if (format_block<I>* t = std::exchange(a.transposed, nullptr)) release(t->start, t->index, t->values, t);
}

template <class I>
void release_cache(handle<I>& a) {
  if (transpose_cache<I>* cache = std::exchange(a.cache, nullptr)) release(cache->start, cache->index, cache);
}

template <class I>
void release_slices(handle<I>& a) {
  if (sliced_matrix<I>* s = std::exchange(a.sliced, nullptr)) release(s->start, s->index, s->values, s);
  release(std::exchange(a.slice_parts, nullptr));
}

template <class I>
void destroy_handle(handle<I>* a) {
  if (!a) return;
  // The next link is read before the hint that holds it is freed.
  for (hint<I>* h : a->hints)
    while (h) release(std::exchange(h, h->next));
  release_prepared(a->prepared_n);
  release_prepared(a->prepared_t);
  release_cache(*a);
  release_slices(*a);
  release_transposed(*a);
  // `end` isn't freed: for arrays that own_arrays takes over, it points into `start`.
  if (a->plain && a->owned) release(a->plain->start, a->plain->index, a->plain->values);
  release(a->plain, a);
}

#define ORVO_INSTANTIATE(w, I)                                                          \
  template handle<I>* make_handle(const matrix_shape&, const format_block<I>&);         \
  template bool add_hint(handle<I>&, hint_list, uint32_t, orvo_sparse_descr, uint32_t); \
  template void release_transposed(handle<I>&);                                         \
  template void release_cache(handle<I>&);                                              \
  template void release_slices(handle<I>&);                                             \
  template void destroy_handle(handle<I>*);
ORVO_SPARSE_FOR_EACH_WIDTH(ORVO_INSTANTIATE)

}  // namespace orvo::handles
