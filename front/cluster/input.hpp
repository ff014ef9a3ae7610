// The caller's side of the cluster solver: the pieces of A, b and x on the ranks, and the whole of them on rank 0. A
// matrix that the caller has on rank 0 is one piece and many empty ones. All ranks make every call together.
#pragma once

#include <memory>

#include "core/range.hpp"
#include "front/cluster/job.hpp"

namespace orvo::cluster {

/// An array that the layer has allocated
struct layer_memory {
  void operator()(void* block) const { orvo_serv_free(block); }
};
template <class T>
using layer_array = std::unique_ptr<T, layer_memory>;

/// The sum of all pieces, on rank 0; the description's arrays are null elsewhere.
struct whole_matrix {
  orvo_solver_matrix description;
  layer_array<void> row_start, columns, values;
};

template <class T, class I>
class input {
 public:
  /// Checks and copies the pattern of this rank's piece: rows `rows` of `a`, which is not read if there are none.
  input(const job& agreed, const orvo_solver_matrix* a, range rows);

  /// If any rank has entries but no values, the result has no values either.
  whole_matrix assemble(const T* values) const;
  /// The sum of the pieces of nrhs vectors, on rank 0
  layer_array<T> gather(int64_t nrhs, const T* b) const;
  /// Every rank's rows of rank 0's vectors
  void scatter(int64_t nrhs, const T* whole, T* x) const;

  bool has_rows() const { return !rows_.empty(); }
  bool has_entries() const { return !columns_.empty(); }

 private:
  const job& job_;
  range rows_;
  array<I> row_start_, columns_;
  I iparm_[64] = {};  // tells the layer of the piece
};

}  // namespace orvo::cluster
