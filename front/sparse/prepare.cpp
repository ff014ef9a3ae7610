// Hints, and what is made of them. A step that refuses a hint leaves it to the default path, which gives the same
// answer: only the front's own lack of memory is reported.
#include "core/sparse_handle/slices.hpp"
#include "front/sparse/layer.hpp"
#include "orvo/serv.h"

namespace orvo::handles {
namespace {

// Records on a sparse handle which products and solves a caller expects, picks kernels for them,
// and cuts CSR matrices into slices. The entry points at the end go through with_types, whose
// callback gets the typed record and a value that serves only to carry T. Expecting a use merely
// adds a hint to one of four lists; prepare walks those lists, so a use expected after it waits
// for the next prepare. The steps share the cache and the transposed copy through the handle.
template <class T, class I>
int expect(T, handle<I>& a, orvo_sparse_use use, bool solve) {
  if (!suits(a, use, solve)) return ORVO_SPARSE_INVALID_VALUE;
  orvo_sparse_descr& part = use.part;
  // A diagonal has no triangle, so uses that differ only in fill are made equal here. In CSR a
  // block diagonal keeps the fill it was given. The change stays in this call's own copy of use.
  if (part.type == ORVO_SPARSE_DIAGONAL || (part.type == ORVO_SPARSE_BLOCK_DIAGONAL && a.format == ORVO_SPARSE_BSR))
    part.fill = ORVO_SPARSE_LOWER;
  const bool vector = use.layout == ORVO_SPARSE_VECTOR;
  const hint_list list = solve ? (vector ? trsv_hints : trsm_hints) : (vector ? mv_hints : mm_hints);
  return add_hint(a, list, simplest<T>(use.op), part, use.layout) ? ORVO_SPARSE_OK : ORVO_SPARSE_ALLOCATION_FAILED;
}

template <class I, class Visit>
void for_each_hint(handle<I>& a, Visit&& visit) {
  for (const hint_list list : {mv_hints, mm_hints, trsv_hints, trsm_hints})
    for (hint<I>* h = a.hints[list]; h; h = h->next) visit(list, *h);
}

/// Whether a hint's kernel would work on the transposed copy
template <class I>
bool reads_transposed(const handle<I>& a, hint_list list, const hint<I>& h) {
  if (h.op != ORVO_SPARSE_TRANSPOSED) return false;
  const bool blocked = a.format == ORVO_SPARSE_BSR;
  switch (list) {
    case mv_hints: return blocked || h.descr.type == ORVO_SPARSE_GENERAL;
    case trsv_hints: return true;
    case trsm_hints: return blocked && h.descr.type == ORVO_SPARSE_BLOCK_DIAGONAL;
    default: return false;
  }
}

/// False without memory. Rows with gaps between them get no copy.
template <class T, class I>
bool attach_transposed(handle<I>& a) {
  orvo_sparse* made;
  const int status = layer<T, I>::transpose(opaque(&a), 0, 0, ORVO_SPARSE_TRANSPOSED, &made);
  if (status != ORVO_SPARSE_OK) return status != ORVO_SPARSE_ALLOCATION_FAILED;
  const owned_handle shell(made);
  // The plain record is taken out of the new handle, so that shell frees the rest on return while
  // the copy lives on in a.
  a.transposed = std::exchange(record_of<I>(made)->plain, nullptr);
  a.transposed->sorted = 1;
  return true;
}

template <class Record>
bool attach(Record*& slot) {
  // A record that is already there is kept, so repeated calls are harmless.
  if (!slot) slot = new_record<Record>().release();
  return slot != nullptr;
}

template <class T, class I>
void run_step(handle<I>& a, hint_list list, hint<I>& h) {
  using entries = layer<T, I>;
  const bool blocked = a.format == ORVO_SPARSE_BSR;
  if (list == mv_hints) {
    (blocked ? entries::optimize_bsr_mv : entries::optimize_csr_mv)(opaque(&a), opaque(&h));
  } else if (list == mm_hints) {
    (blocked ? entries::optimize_bsr_mm : entries::optimize_csr_mm)(opaque(&a), opaque(&h));
  } else if (list == trsv_hints) {
    auto* cache = reinterpret_cast<orvo_sparse_transpose_cache*>(a.cache);
    (blocked ? entries::optimize_bsr_trsv : entries::optimize_csr_trsv)(opaque(&a), opaque(&h), &cache);
  } else if (blocked) {
    entries::optimize_bsr_trsm(opaque(&a), opaque(&h));
  }
}

template <class T, class I>
int prepare(T, handle<I>& a) {
  if (!has_rows(a)) return ORVO_SPARSE_OK;
  // With false it asks about hints still waiting for a kernel, with true about those that have
  // one. If the only hint is a transposed trsv and its step refuses it, the first question builds
  // the copy and the second lets it go.
  const auto any_reads_transposed = [&](bool with_kernel) {
    bool any = false;
    for_each_hint(a, [&](hint_list list, const hint<I>& h) {
      any = any || ((h.kernel != nullptr) == with_kernel && reads_transposed(a, list, h));
    });
    return any;
  };

  // The records must be in place before any step runs. The copy comes last and only if a waiting
  // hint would read it.
  const bool ready = attach(a.prepared_n) && attach(a.prepared_t) && attach(a.cache) &&
                     (a.transposed || !any_reads_transposed(false) || attach_transposed<T>(a));
  if (ready)
    for_each_hint(a, [&](hint_list list, hint<I>& h) {
      if (!h.kernel) run_step<T>(a, list, h);
    });

  // Of the two large things, keep only what a kernel reads.
  release_cache(a);
  // This also runs after a failure, when kernels from an earlier prepare may still need the copy.
  if (!any_reads_transposed(true)) release_transposed(a);
  return ready ? ORVO_SPARSE_OK : ORVO_SPARSE_ALLOCATION_FAILED;
}

template <class T, class I>
int slice(T, handle<I>& a, int64_t height) {
  if (a.format != ORVO_SPARSE_CSR) return ORVO_SPARSE_NOT_SUPPORTED;
  // Heights from 1 to 2147483647 pass.
  if (height < 1 || !fits<int32_t>(height)) return refuse("height is below 1 or beyond 32 bits");
  const int64_t parts = std::min<int64_t>(orvo_serv_get_max_threads(), most_parts);
  return make_slices<T>(a, height, parts) ? ORVO_SPARSE_OK : ORVO_SPARSE_ALLOCATION_FAILED;
}

}  // namespace
}  // namespace orvo::handles

using namespace orvo::handles;

int orvo_sparse_expect_product(orvo_sparse* a, orvo_sparse_use use) {
  return with_types(a, [&](auto zero, auto& record) { return expect(zero, record, use, false); });
}

int orvo_sparse_expect_solve(orvo_sparse* a, orvo_sparse_use use) {
  return with_types(a, [&](auto zero, auto& record) { return expect(zero, record, use, true); });
}

int orvo_sparse_prepare(orvo_sparse* a) {
  return with_types(a, [](auto zero, auto& record) { return prepare(zero, record); });
}

int orvo_sparse_slice(orvo_sparse* a, int64_t height) {
  return with_types(a, [&](auto zero, auto& record) { return slice(zero, record, height); });
}
