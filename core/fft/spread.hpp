// One complex line of N = a b c points, spread evenly over P processes: the records of the nine-step scheme, and its
// local steps.
//
// Input index ia + a ib + a b ic, output index kc + c kb + b c ka. Each process holds N / P consecutive points of both.
// Between the exchanges its data are c rows of pitch B, each b segments of Q = a / P elements and a pad, and A = c / P
// consecutive rows form the block that goes to one process.
#pragma once

#include "core/fft/records.hpp"
#include "core/serv/work_buffer.hpp"

struct orvo_cfft_descriptor;

/// A committed transform in place, as the local steps get it
struct orvo_cfft_local {
  const orvo_dft_outer_descriptor* transform;
  const std::complex<double>* roots = nullptr;  // for step 2: spread_roots(N),
  uint64_t a = 0;                               // and the first factor of N
};

struct orvo_cfft_params {
  int32_t nproc;
  void* comm;
  int32_t precision;
  void* exchange_buffer;  // W: local_count elements, like the output
  const orvo_cfft_local *step3_desc, *step2_desc;
  uint64_t local_count;  // c B
};

/// The operations of the scheme. Those with a result return a status.
struct orvo_cfft_ops {
  using transform_fn = int32_t(const orvo_cfft_local* local, void* data);

  void* reserved[3];
  /// Sends block s, of so many reals, to process s, and receives block s from it.
  int32_t (*exchange)(const void* send, int32_t send_count, int32_t send_precision, void* receive,
                      int32_t receive_count, int32_t receive_precision, void* comm);
  /// For the sizes that the scheme can't take
  int32_t (*compute_general)(const orvo_cfft_descriptor* descriptor, const void* in, void* out, int32_t direction);
  /// Sorts whole rows of the input, `segments` segments in all, into the blocks of W.
  void (*local_step1)(void* rows, const void* input, uint64_t segments, uint64_t block_bytes, uint64_t segment_bytes,
                      int32_t processes, int32_t b, int32_t pad_bytes);
  /// Transforms along ib, between two multiplications by twiddle factors. `rows` begins with row `first`.
  int32_t (*local_step2)(const orvo_cfft_local* along_b, transform_fn* transform, void* rows, void* scratch,
                         uint64_t first_ia, uint64_t points, uint64_t first, uint64_t count, uint64_t segment,
                         uint64_t pitch, uint64_t b, int32_t direction);
  /// Transforms along ia, in the given rows of every block.
  int32_t (*local_step3)(const orvo_cfft_local* along_a, transform_fn* transform, void* out, const void* in,
                         void* scratch, uint64_t first, uint64_t count, uint64_t segment, uint64_t pitch, uint64_t b,
                         uint64_t block_rows, uint64_t processes);
  transform_fn *local_forward, *local_backward;
};
static_assert(offsetof(orvo_cfft_ops, exchange) == 3 * 8 && sizeof(orvo_cfft_ops) == 10 * 8);

struct orvo_cfft_descriptor {
  const orvo_cfft_local* local_desc;  // Q b lines of length c, stride B, distance 1
  int32_t row_pad_bytes;
  uint64_t step2_arg1, step2_arg2;  // the first ia of this process, and N
  uint64_t len_a, len_b, len_c;
  const orvo_cfft_ops* ops;
  const orvo_cfft_params* params;
};

namespace orvo::fft {

/// All operations but the exchange. There is no general scheme: compute_general answers not_supported.
template <class R>
ORVO_CORE_API orvo_cfft_ops spread_steps();

/// A table from which step 2 gets every root of unity of order n by one product; false without memory
ORVO_CORE_API work_buffer<std::complex<double>> spread_roots(int64_t n);

}  // namespace orvo::fft
