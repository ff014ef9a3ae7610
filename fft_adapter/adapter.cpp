// Transforms of contiguous lines by FFTW. Its plans are estimated: they cost no time, and give the same bits in every
// run.
#include "core/fft/adapter.hpp"

#include <fftw3.h>

namespace orvo::fft {
namespace {

// Only declared, so that a precision without FFTW names below fails to compile.
template <class R>
struct fftw;

// Binds one precision to its FFTW library, so the functions below are written once. The guru64
// planners take 64-bit lengths and strides.
#define FFTW_NAMES(R, prefix)                                            \
  template <>                                                            \
  struct fftw<R> {                                                       \
    using plan = prefix##_plan;                                          \
    using complex = prefix##_complex;                                    \
    static constexpr auto plan_complex = prefix##_plan_guru64_dft;       \
    static constexpr auto plan_from_real = prefix##_plan_guru64_dft_r2c; \
    static constexpr auto plan_to_real = prefix##_plan_guru64_dft_c2r;   \
    static constexpr auto run_complex = prefix##_execute_dft;            \
    static constexpr auto run_from_real = prefix##_execute_dft_r2c;      \
    static constexpr auto run_to_real = prefix##_execute_dft_c2r;        \
    static constexpr auto destroy = prefix##_destroy_plan;               \
  };
FFTW_NAMES(float, fftwf)
FFTW_NAMES(double, fftw)

template <class R>
void* make(line_kind kind, int64_t n, int64_t count, int64_t in_pitch, int64_t out_pitch) {
  using complex = typename fftw<R>::complex;
  // An estimate looks only at the addresses: that they differ, and how they are aligned.
  alignas(64) static complex in[1], out[1];
  const fftw_iodim64 line{n, 1, 1};
  // Pitches come in reals, but FFTW counts a complex side in complex elements. For a real forward
  // transform with both pitches 10, lines start 10 reals apart in the input and 5 complex values
  // apart in the output.
  const fftw_iodim64 lines{count, kind == line_kind::real_forward ? in_pitch : in_pitch / 2,
                           kind == line_kind::real_backward ? out_pitch : out_pitch / 2};
  // Since `in` and `out` differ, the plan is for out-of-place use, and it may later run only on
  // arrays that are separate and aligned like these. FFTW returns null if it can't make a plan.
  if (kind == line_kind::real_forward) return fftw<R>::plan_from_real(1, &line, 1, &lines, in[0], out, FFTW_ESTIMATE);
  if (kind == line_kind::real_backward) return fftw<R>::plan_to_real(1, &line, 1, &lines, in, out[0], FFTW_ESTIMATE);
  // FFTW scales neither direction: forward and then backward gives n times the data.
  const int sign = kind == line_kind::forward ? FFTW_FORWARD : FFTW_BACKWARD;
  return fftw<R>::plan_complex(1, &line, 1, &lines, in, out, sign, FFTW_ESTIMATE);
}

// FFTW lets several threads execute one plan at once on different arrays; making and destroying
// plans has no such guarantee. `kind` must be the one the plan was made with, since it selects the
// matching execute function.
template <class R>
void run(line_kind kind, void* handle, const void* input, void* out) {
  using complex = typename fftw<R>::complex;
  const auto plan = static_cast<typename fftw<R>::plan>(handle);
  void* in = const_cast<void*>(input);
  if (kind == line_kind::real_forward)
    fftw<R>::run_from_real(plan, static_cast<R*>(in), static_cast<complex*>(out));
  else if (kind == line_kind::real_backward)
    fftw<R>::run_to_real(plan, static_cast<complex*>(in), static_cast<R*>(out));
  else
    fftw<R>::run_complex(plan, static_cast<complex*>(in), static_cast<complex*>(out));
}

// The handle must come from `make` of the same precision, as the two libraries have separate plan
// types.
template <class R>
void destroy(void* handle) {
  fftw<R>::destroy(static_cast<typename fftw<R>::plan>(handle));
}

// Plans cross this table as void pointers, so its users need no FFTW types.
template <class R>
constexpr line_library library{make<R>, run<R>, destroy<R>};

}  // namespace
}  // namespace orvo::fft

// The unmangled, visible name lets the object be found by symbol. Without `extern "C"`, a const
// object at namespace scope could have internal linkage.
extern "C" __attribute__((visibility("default")))
const orvo::fft::adapter orvo_fft_adapter{orvo::fft::library<float>, orvo::fft::library<double>};
