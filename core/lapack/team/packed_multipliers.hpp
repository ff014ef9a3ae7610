// The multipliers of factored panels, packed once for all threads that apply them
#pragma once

#include "core/blas/gemm/gemm_blocked.hpp"
#include "core/lapack/basics.hpp"
#include "core/serv/work_buffer.hpp"

namespace orvo {

template <class T>
class ORVO_CORE_API packed_multipliers {
 public:
  /// Two slots for blocks of `depth` columns with at most `rows` rows; no memory is asked for with depth 0.
  packed_multipliers(int64_t rows, int64_t depth);
  /// False without memory, and without a matrix product of our own for this processor
  explicit operator bool() const { return static_cast<bool>(memory_); }

  /// Packs `l` as the columns from `first` on of the block in a slot.
  void pack(int64_t slot, int64_t first, matrix_view<const T> l);
  /// C -= L U for the L in a slot
  void subtract_product(int64_t slot, matrix_view<const T> u, matrix_view<T> c) const;

 private:
  T* strips(int64_t slot) const;

  const gemm_kernel<T>* const kernel_;
  const int64_t depth_, slot_size_;
  const work_buffer<T> memory_;
};

}  // namespace orvo
