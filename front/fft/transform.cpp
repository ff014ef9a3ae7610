// Transforms within one process.
#include <memory>

#include "front/fft/descriptor.hpp"
#include "front/refusal.hpp"

namespace orvo::fft {
namespace {

// Prepares, runs and frees transforms. orvo_fft_prepare commits the user's problem into a
// local_transform and hands it out only on success. orvo_fft_run calls the virtual run, which
// takes the compute function for the direction from the committed record and returns a status of
// the layer, and makes that status public.
struct local_transform : orvo_fft {
  descriptor committed;
  bool is_backward = false;

  int32_t run(const void* in, void* out) const override {
    const orvo_dft_outer_descriptor* record = committed.record();
    const bool suits = (in == out) == (record->placement == in_place);
    // public_status turns bad_pointer into ORVO_FFT_BAD_ARGUMENT, the one status whose text comes
    // from the refusal.
    if (!refusal<orvo_fft>::check(suits, "the arrays must be one in place, and two otherwise")) return bad_pointer;
    return is_backward ? record->compute_backward(record, in, out) : record->compute_forward(record, in, out);
  }
};

}  // namespace
}  // namespace orvo::fft

orvo_fft_status orvo_fft_prepare(const orvo_fft_problem* problem, orvo_fft** fft) {
  orvo::refusal<orvo_fft>::forget();
  if (fft) *fft = nullptr;
  if (!problem || !fft) return ORVO_FFT_BAD_ARGUMENT;
  std::unique_ptr<orvo::fft::local_transform> transform(new orvo::fft::local_transform);
  if (!transform) return ORVO_FFT_NO_MEMORY;
  // The record gets its direction from commit; this copy only selects the compute function in run.
  transform->is_backward = problem->backward;
  const orvo_fft_status status = transform->committed.commit(*problem);
  if (status == ORVO_FFT_OK) *fft = transform.release();
  return status;
}

orvo_fft_status orvo_fft_run(const orvo_fft* fft, const void* in, void* out) {
  orvo::refusal<orvo_fft>::forget();
  if (!fft || !in || !out) return ORVO_FFT_BAD_ARGUMENT;
  return orvo::fft::public_status(fft->run(in, out));
}

// The virtual destructor makes this fit spread transforms too. Null is allowed.
void orvo_fft_free(orvo_fft* fft) { delete fft; }

const char* orvo_fft_status_text(orvo_fft_status status) {
  switch (status) {
    case ORVO_FFT_OK: return "done";
    case ORVO_FFT_BAD_ARGUMENT: return orvo::refusal<orvo_fft>::text();
    case ORVO_FFT_NO_MEMORY: return "not enough memory";
    case ORVO_FFT_NOT_INSTALLED: return "liborvo_fftw.so isn't installed";
    case ORVO_FFT_EXCHANGE_FAILED: return "the exchange between the processes failed";
  }
  return "unknown status";
}
