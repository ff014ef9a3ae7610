// One line spread over processes: the records of the nine-step scheme, with the caller's exchange.
#include "core/fft/spread.hpp"

#include <memory>

#include "front/fft/descriptor.hpp"
#include "front/refusal.hpp"
#include "orvo/fft_drivers.h"

namespace orvo::fft {
namespace {

// Prepares one complex line of a * b * c points as transforms along the three factors, and runs
// them through the layer's nine-step driver. After can_spread has accepted the factors, prepare
// commits three descriptors, gets the roots and the exchange buffer, and links them all into
// record_, which run hands over with the arrays. The driver reaches the caller's function through
// the static exchange, which finds its object in params_.comm. The records point into the object,
// so it must stay at one address once prepared.
constexpr int64_t most_block_points = (int64_t{1} << 30) - 1;  // an exchange counts reals in 32 bits

class spread_transform : public orvo_fft {
 public:
  spread_transform(bool single, bool is_backward, orvo_fft_exchange* exchange, void* context)
      : single_(single), way_(is_backward ? backward : forward), exchange_(exchange), context_(context) {}

  orvo_fft_status prepare(int64_t a, int64_t b, int64_t c, int process, int processes) {
    // With a = 8, b = 4, c = 6 and 2 processes the segment is 4, the pitch 16, and this process
    // holds 96 of the 192 points.
    const int64_t segment = a / processes, pitch = segment * b;
    orvo_fft_status status = commit(along_a_, a, 1, true);
    if (status == ORVO_FFT_OK) status = commit(along_b_, b, 1, true);
    if (status == ORVO_FFT_OK) status = commit(along_c_, c, pitch, false);
    if (status != ORVO_FFT_OK) return status;
    buffer_ = work_buffer<char>(c * pitch * 2 * real_bytes());
    roots_ = spread_roots(a * b * c);
    if (!buffer_ || !roots_) return ORVO_FFT_NO_MEMORY;

    local_a_ = {along_a_.record()};
    local_b_ = {along_b_.record(), roots_.data(), static_cast<uint64_t>(a)};
    local_c_ = {along_c_.record()};
    ops_ = single_ ? spread_steps<float>() : spread_steps<double>();
    ops_.exchange = exchange;
    params_.nproc = processes;
    params_.comm = this;
    params_.precision = single_ ? single_precision : double_precision;
    params_.exchange_buffer = buffer_.data();
    params_.step3_desc = &local_a_;
    params_.step2_desc = &local_b_;
    params_.local_count = c * pitch;
    record_.local_desc = &local_c_;
    record_.step2_arg1 = process * segment;
    record_.step2_arg2 = a * b * c;
    record_.len_a = a;
    record_.len_b = b;
    record_.len_c = c;
    record_.ops = &ops_;
    record_.params = &params_;
    return ORVO_FFT_OK;
  }

  int32_t run(const void* in, void* out) const override {
    if (single_) return orvo_cfft_compute_1d_c2c_9step_single(&record_, in, out, way_);
    return orvo_cfft_compute_1d_c2c_9step_double(&record_, in, out, way_);
  }

 private:
  int64_t real_bytes() const { return single_ ? sizeof(float) : sizeof(double); }

  /// `count` interleaved lines in place
  orvo_fft_status commit(descriptor& lines, int64_t length, int64_t count, bool own_threads) const {
    orvo_fft_problem problem{};
    problem.single = single_;
    problem.backward = way_ == backward;
    problem.in_place = true;
    problem.rank = 1;
    problem.length[0] = length;
    problem.count = count;
    // Neighbouring lines are 1 apart and the points of a line `count` apart: with 16 lines, point
    // k of line m is at 16 k + m. Zeros would ask commit for dense lines, one after the other.
    problem.in = problem.out = {{count}, 1};
    return lines.commit(problem, own_threads);
  }

  // The driver counts reals, the caller's function bytes. A 0 from that function means success,
  // and anything else becomes exchange_failed.
  static int32_t exchange(const void* send, int32_t reals, int32_t, void* receive, int32_t, int32_t, void* comm) {
    const auto& self = *static_cast<const spread_transform*>(comm);
    return self.exchange_(send, receive, reals * self.real_bytes(), self.context_) == 0 ? success : exchange_failed;
  }

  const bool single_;
  const direction way_;
  orvo_fft_exchange* const exchange_;
  void* const context_;
  descriptor along_a_, along_b_, along_c_;
  work_buffer<char> buffer_;
  work_buffer<std::complex<double>> roots_;
  orvo_cfft_local local_a_{}, local_b_{}, local_c_{};
  orvo_cfft_ops ops_{};
  orvo_cfft_params params_{};
  orvo_cfft_descriptor record_{};
};

// Divides by `processes`, which must be positive; the test 0 <= process < processes before the
// call ensures it.
bool can_spread(int64_t a, int64_t b, int64_t c, int processes) {
  if (a < 1 || b < 1 || c < 1 || a % processes != 0 || c % processes != 0) return false;
  int64_t points;
  if (__builtin_mul_overflow(a, b, &points) || __builtin_mul_overflow(points, c, &points)) return false;
  // Both a and c divide by `processes`, so the quotient is exact. The largest block has 2^30 - 1
  // points, that is 2^31 - 2 reals, which still fit in 32 signed bits.
  return points / processes / processes <= most_block_points;
}

}  // namespace
}  // namespace orvo::fft

orvo_fft_status orvo_fft_prepare_spread(bool single, bool backward, const int64_t factor[3], int process, int processes,
                                        orvo_fft_exchange* exchange, void* context, orvo_fft** fft) {
  using orvo::fft::spread_transform;
  orvo::refusal<orvo_fft>::forget();
  if (fft) *fft = nullptr;
  if (!fft || !factor || !exchange || process < 0 || process >= processes) return ORVO_FFT_BAD_ARGUMENT;
  if (!orvo::fft::can_spread(factor[0], factor[1], factor[2], processes)) return ORVO_FFT_BAD_ARGUMENT;
  std::unique_ptr<spread_transform> transform(new spread_transform(single, backward, exchange, context));
  if (!transform) return ORVO_FFT_NO_MEMORY;
  const orvo_fft_status status = transform->prepare(factor[0], factor[1], factor[2], process, processes);
  // Ownership passes to the caller only here. After a failure *fft stays null and the transform is
  // deleted with its descriptors.
  if (status == ORVO_FFT_OK) *fft = transform.release();
  return status;
}
