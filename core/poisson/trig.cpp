// Sine and cosine transforms. A set of integers is {kind, n}; its reals are the backward factor and, for the staggered
// kind, the twiddle factors exp(-i pi j / 2n) for j = 0..n/2.
#include "core/poisson/trig.hpp"

#include "core/fft/four_step.hpp"

namespace orvo::poisson {
namespace {

enum trig_kind : int64_t { sine, cosine, staggered_cosine };

/// Scratch is the plans' work memory, a signal and a spectrum.
template <class R>
struct real_transform {
  const trig_plans& plans;
  R *work, *signal, *spectrum;

  real_transform(const trig_plans& p, void* scratch)
      : plans(p),
        work(static_cast<R*>(scratch)),
        signal(work + p.from_real.work_reals()),
        spectrum(signal + p.from_real.in_pitch()) {}
  void forward() const { plans.from_real.run_one(signal, spectrum, work); }
  void backward() const { plans.to_real.run_one(spectrum, signal, work); }
};

/// w(k) = 2 factor sum of w(j) sin(pi j k / n): the spectrum of the odd extension is imaginary.
template <class R>
void sine_transform(const real_transform<R>& t, R* w, int64_t n, R factor) {
  t.signal[0] = 0;
  t.signal[n] = 0;
  for (int64_t j = 1; j < n; ++j) t.signal[j] = -w[j];
  for (int64_t j = 1; j < n; ++j) t.signal[n + j] = w[n - j];
  t.forward();
  for (int64_t k = 1; k < n; ++k) w[k] = factor * t.spectrum[2 * k + 1];
}

/// w(k) = 2 factor sum of w(j) cos(pi j k / n), the ends counting half: that of the even extension is real.
template <class R>
void cosine_transform(const real_transform<R>& t, R* w, int64_t n, R factor) {
  for (int64_t j = 0; j < n; ++j) t.signal[j] = w[j];
  for (int64_t j = 0; j < n; ++j) t.signal[n + j] = w[n - j];
  t.forward();
  for (int64_t k = 0; k <= n; ++k) w[k] = factor * t.spectrum[2 * k];
}

/// w(k) = 2 sum of w(j) cos(pi j (k + 1/2) / n), w(0) counting half. By Makhoul's reordering the signal holds the even
/// positions upwards and then the odd ones downwards.
template <class R>
void staggered_forward(const real_transform<R>& t, R* w, int64_t n, const R* twiddles) {
  t.spectrum[0] = w[0];
  t.spectrum[1] = 0;
  for (int64_t j = 1; j <= n / 2; ++j) {  // conj(twiddle) (w(j) - i w(n - j))
    const R re = twiddles[2 * j], im = twiddles[2 * j + 1];
    t.spectrum[2 * j] = re * w[j] - im * w[n - j];
    t.spectrum[2 * j + 1] = -im * w[j] - re * w[n - j];
  }
  t.backward();
  for (int64_t k = 0; 2 * k < n; ++k) w[2 * k] = t.signal[k];
  for (int64_t k = 0; 2 * k + 1 < n; ++k) w[2 * k + 1] = t.signal[n - 1 - k];
}

/// w(j) = 2 factor sum of w(k) cos(pi j (k + 1/2) / n)
template <class R>
void staggered_backward(const real_transform<R>& t, R* w, int64_t n, R factor, const R* twiddles) {
  for (int64_t k = 0; 2 * k < n; ++k) t.signal[k] = w[2 * k];
  for (int64_t k = 0; 2 * k + 1 < n; ++k) t.signal[n - 1 - k] = w[2 * k + 1];
  t.forward();
  w[0] = 2 * factor * t.spectrum[0];
  for (int64_t j = 1; j <= n / 2; ++j) {  // w(j) - i w(n - j) = 2 factor twiddle spectrum(j)
    const R re = twiddles[2 * j], im = twiddles[2 * j + 1];
    w[n - j] = -2 * factor * (re * t.spectrum[2 * j + 1] + im * t.spectrum[2 * j]);
    w[j] = 2 * factor * (re * t.spectrum[2 * j] - im * t.spectrum[2 * j + 1]);
  }
}

bool is_staggered(ends pair) { return pair == ends::dn || pair == ends::nd; }

fft::status make_plans(trig_plans& plans, int32_t precision, ends pair, int64_t n) {
  if (!is_staggered(pair)) return plans.from_real.make(precision, fft::line_kind::real_forward, 2 * n, 1);
  const fft::status made = plans.from_real.make(precision, fft::line_kind::real_forward, n, 1);
  return made != fft::success ? made : plans.to_real.make(precision, fft::line_kind::real_backward, n, 1);
}

}  // namespace

template <class R>
fft::status trig_tables<R>::build(const axis* axes, int count, orvo_pdepl_task_params& block) {
  int64_t room = 0;
  for (int k = 0; k < count; ++k) room += is_staggered(axes[k].pair) ? axes[k].intervals + 3 : 2;
  reals_ = work_buffer<R>(room);
  if (!reals_) return fft::no_memory;

  int64_t used = 0, scratch = 0;
  for (int k = 0; k < count; ++k) {
    const ends pair = axes[k].pair;
    const int64_t n = pair == ends::pp ? axes[k].intervals / 2 : axes[k].intervals;
    if (const fft::status made = make_plans(plans_[k], fft::precision_of<R>, pair, n); made != fft::success)
      return made;
    const fft::line_plan& plan = plans_[k].from_real;
    scratch = std::max(scratch, plan.work_reals() + plan.in_pitch() + plan.out_pitch());

    const auto enter = [&](parameter_set set, trig_kind kind) {
      integers_[set.integers] = kind;
      integers_[set.integers + 1] = n;
      integers_[set.reals] = used + 1;
      reals_[used++] = static_cast<R>(axes[k].backward_factor / static_cast<double>(2 * n));
    };
    const axis_sets& sets = k == 0 ? sets_along_x : sets_along_y;
    if (pair == ends::pp) enter(sets.even_half, cosine);
    if (!is_staggered(pair)) {
      enter(sets.plain, pair == ends::nn ? cosine : sine);
      continue;
    }
    enter(sets.plain, staggered_cosine);
    for (int64_t j = 0; j <= n / 2; ++j) {
      const std::complex<R> twiddle(fft::root_of_unity(j, 4 * n));
      reals_[used++] = twiddle.real();
      reals_[used++] = twiddle.imag();
    }
  }
  block.int_params = integers_;
  field_of<R>(block.real_params_s, block.real_params_d) = reals_.data();
  block.handle_2d = &plans_[0];
  block.handle_x = &plans_[0];
  block.handle_y = &plans_[1];
  block.work[transform_scratch].bytes = scratch * sizeof(R);
  return fft::success;
}

template class trig_tables<float>;
template class trig_tables<double>;

}  // namespace orvo::poisson

template <class R>
void orvo_pdett_trig_transform(orvo::fft::direction way, R* line, const void* const* handle, const int64_t* integers,
                               const R* reals, int64_t* status, void* scratch) {
  using namespace orvo::poisson;
  if (!*handle || !scratch) {
    *status = line_failed;
    return;
  }
  const real_transform<R> transform(*static_cast<const trig_plans*>(*handle), scratch);
  const int64_t kind = integers[0], n = integers[1];
  const R factor = way == orvo::fft::forward ? R(1) : reals[0];
  if (kind == sine)
    sine_transform(transform, line, n, factor);
  else if (kind == cosine)
    cosine_transform(transform, line, n, factor);
  else if (way == orvo::fft::forward)
    staggered_forward(transform, line, n, reals + 1);
  else
    staggered_backward(transform, line, n, factor, reals + 1);
}

#define INSTANTIATE(p, R)                                                                                             \
  template ORVO_CORE_API void orvo_pdett_trig_transform(orvo::fft::direction, R*, const void* const*, const int64_t*, \
                                                        const R*, int64_t*, void*);
ORVO_FOR_EACH_REAL(INSTANTIATE)
