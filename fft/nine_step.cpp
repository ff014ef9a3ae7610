// One complex line of a b c points over several processes (core/fft/spread.hpp has the layout). Each process runs
//
//   sort into blocks -> exchange -> transform along c -> along b, with twiddles -> exchange -> along a -> exchange
//   -> transpose
//
// with a region for each local step, and the exchanges on the calling thread between them.
#include <limits>

#include "core/fft/spread.hpp"
#include "core/transpose/omatcopy2.hpp"
#include "fft/call.hpp"

namespace orvo::fft {
namespace {

/// One region of OpenMP's default size: step(share) on each thread's share of n things
template <class Step>
void divide(int64_t n, Step&& step) {
  run_foreign(omp_get_max_threads(),
              [&](int64_t thread, int64_t team) { step(split_remainder_last(n, team, thread)); });
}

/// The same for a step that needs a line of scratch, and may fail
template <class T, class Step>
int32_t divide_with_line(int64_t n, int64_t line_length, Step&& step) {
  team_status<int32_t> status;
  divide(n, [&](range share) {
    const work_buffer<T> line(line_length);
    status.fail(line ? step(share, line.data()) : int32_t{no_memory});
  });
  return status.get();
}

/// Tells all processes of this one's status, through the exchange buffer, and returns a failure that any of them met.
template <class R>
int32_t agree(const orvo_cfft_descriptor& descriptor, int32_t status) {
  const orvo_cfft_params& params = *descriptor.params;
  R* mine = static_cast<R*>(params.exchange_buffer);
  R* theirs = mine + params.nproc;
  std::fill_n(mine, params.nproc, static_cast<R>(status));
  const int32_t exchanged = descriptor.ops->exchange(mine, 1, precision_of<R>, theirs, 1, precision_of<R>, params.comm);
  if (status != success) return status;
  if (exchanged != success) return exchanged;
  const R* failure = std::find_if(theirs, theirs + params.nproc, [](R other) { return other != R(success); });
  return failure == theirs + params.nproc ? int32_t{success} : static_cast<int32_t>(*failure);
}

template <class R>
int32_t nine_steps(const orvo_cfft_descriptor& descriptor, const void* in, void* out, int32_t way) {
  using T = std::complex<R>;
  const orvo_cfft_ops& ops = *descriptor.ops;
  const orvo_cfft_params& params = *descriptor.params;
  const int64_t processes = params.nproc, a = descriptor.len_a, b = descriptor.len_b, c = descriptor.len_c;
  const uint64_t block_reals = 2 * params.local_count / processes;
  if (a % processes != 0 || c % processes != 0 || block_reals > uint64_t{std::numeric_limits<int32_t>::max()})
    return ops.compute_general(&descriptor, in, out, way);

  const int64_t segment = a / processes, block_rows = c / processes;
  const int64_t pitch = segment * b + descriptor.row_pad_bytes / static_cast<int64_t>(sizeof(T));
  orvo_cfft_ops::transform_fn* const local = way == forward ? ops.local_forward : ops.local_backward;
  const T* input = static_cast<const T*>(in);
  T* output = static_cast<T*>(out);
  T* buffer = static_cast<T*>(params.exchange_buffer);

  // A process that has failed computes no more, but it enters the exchanges, in which the others would wait for it.
  int32_t status = success;
  const auto exchange = [&](const T* send, T* receive) {
    const auto count = static_cast<int32_t>(block_reals);
    const int32_t exchanged = ops.exchange(send, count, precision_of<R>, receive, count, precision_of<R>, params.comm);
    if (status == success) status = exchanged;
  };

  divide(block_rows, [&](range rows) {
    if (rows.empty()) return;
    ops.local_step1(buffer + rows.first * pitch, input + rows.first * a * b, rows.size() * processes * b,
                    block_reals * sizeof(R), segment * sizeof(T), params.nproc, static_cast<int32_t>(b),
                    descriptor.row_pad_bytes);
  });
  exchange(buffer, output);
  if (status == success) status = local(descriptor.local_desc, output);
  if (status == success)
    status = divide_with_line<T>(c, b, [&](range rows, T* line) {
      return ops.local_step2(params.step2_desc, local, output + rows.first * pitch, line, descriptor.step2_arg1,
                             descriptor.step2_arg2, rows.first, rows.size(), segment, pitch, b, way);
    });
  exchange(output, buffer);
  if (status == success)
    status = divide_with_line<T>(block_rows, a, [&](range rows, T* line) {
      return ops.local_step3(params.step3_desc, local, output, buffer, line, rows.first, rows.size(), segment, pitch, b,
                             block_rows, processes);
    });
  status = agree<R>(descriptor, status);
  exchange(output, buffer);  // after a failure too: the agreement itself may have failed for this process alone
  if (status != success) return status;

  // output[j b c + kb c + kc] = W[kc B + kb Q + j]
  divide(b, [&](range segments) {
    for (int64_t kb = segments.first; kb < segments.last; ++kb)
      orvo_trans_omatcopy2_seq('R', 'T', c, segment, T(1), buffer + kb * segment, pitch, 1, output + kb * c, b * c, 1);
  });
  return success;
}

}  // namespace
}  // namespace orvo::fft

int32_t orvo_cfft_compute_1d_c2c_9step_single(const orvo_cfft_descriptor* descriptor, const void* in, void* out,
                                              int32_t direction) {
  return orvo::fft::nine_steps<float>(*descriptor, in, out, direction);
}

int32_t orvo_cfft_compute_1d_c2c_9step_double(const orvo_cfft_descriptor* descriptor, const void* in, void* out,
                                              int32_t direction) {
  return orvo::fft::nine_steps<double>(*descriptor, in, out, direction);
}

void orvo_cfft_do_parallel(int32_t (*fn)(int32_t, int32_t, void*), void* context) {
  orvo::run_foreign(omp_get_max_threads(), [&](int64_t thread, int64_t team) {
    fn(static_cast<int32_t>(thread), static_cast<int32_t>(team), context);
  });
}

int32_t orvo_cfft_dsoi_create_par() { return orvo::fft::no_such_scheme; }
int32_t orvo_cfft_dsoi_compute_par() { return orvo::fft::no_such_scheme; }
void orvo_cfft_dsoi_free_par() {}
