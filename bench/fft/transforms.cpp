// Transforms beside the threaded FFTW, with an estimated plan and with a measured one; planning is not timed. Run it
// with bound threads (OMP_PROC_BIND=true).
//
//   bench.fft.transforms [seconds for each measured plan, 0: none] [part of a case's name]
#include <fftw3.h>

#include <cstdlib>
#include <cstring>
#include <string>

#include "bench/support/ratio.hpp"
#include "core/serv/work_buffer.hpp"
#include "orvo/fft.h"
#include "orvo/serv.h"

using namespace orvo::bench;

namespace {

// Times our transforms against FFTW's on the same buffers, one printed line for each case. main
// sets FFTW's threads and time limit, then lists the cases; measure turns each into our problem
// description and a name, and drops those that the filter doesn't match. A peer wraps one FFTW
// plan and runs it when called, so the comparison can treat it like our own call. The order of the
// values here has to match variant_names, which they index.
enum variant { complex, single, in_place, real_forward, real_backward };
constexpr const char* variant_names[] = {"complex", "single", "in place", "real forward", "real backward"};

struct transform_case {
  variant kind;
  // The first length is the one whose points lie next to each other in memory; the peer reverses
  // the list for FFTW.
  std::vector<int> lengths;
  int count = 1;
};

class peer {
 public:
  peer(const transform_case& c, int points, double* in, double* out, unsigned effort) {
    // FFTW wants the fastest varying length last.
    const std::vector<int> n(c.lengths.rbegin(), c.lengths.rend());
    // A real transform keeps n / 2 + 1 outputs along the contiguous length only: for 1000 x 1000
    // that is 1,000,000 / 1000 * 501 = 501,000 complex numbers. It is also the distance between
    // the spectra of a batch.
    const int rank = static_cast<int>(n.size()), half = points / n.back() * (n.back() / 2 + 1);
    const auto pairs = [](double* x) { return reinterpret_cast<fftw_complex*>(x); };
    const auto single_pairs = [](double* x) { return reinterpret_cast<fftwf_complex*>(x); };
    // Otherwise a plan could come from what FFTW learned in an earlier case, and the estimated one
    // might really be a measured one.
    fftw_forget_wisdom();
    fftwf_forget_wisdom();
    if (c.kind == single)
      single_ = fftwf_plan_many_dft(rank, n.data(), c.count, single_pairs(in), nullptr, 1, points, single_pairs(out),
                                    nullptr, 1, points, FFTW_FORWARD, effort);
    else if (c.kind == real_forward)
      double_ =
          fftw_plan_many_dft_r2c(rank, n.data(), c.count, in, nullptr, 1, points, pairs(out), nullptr, 1, half, effort);
    else if (c.kind == real_backward)  // which, unlike ours, destroys its input
      double_ =
          fftw_plan_many_dft_c2r(rank, n.data(), c.count, pairs(in), nullptr, 1, half, out, nullptr, 1, points, effort);
    else
      double_ = fftw_plan_many_dft(rank, n.data(), c.count, pairs(in), nullptr, 1, points, pairs(out), nullptr, 1,
                                   points, FFTW_FORWARD, effort);
  }
  ~peer() {
    fftwf_destroy_plan(single_);
    fftw_destroy_plan(double_);
  }
  // The constructor sets one plan and leaves the other null, which selects the precision here.
  void operator()() const {
    if (single_) fftwf_execute(single_);
    if (double_) fftw_execute(double_);
  }

 private:
  fftwf_plan single_ = nullptr;
  fftw_plan double_ = nullptr;
};

void measure(const transform_case& c, bool with_measured_plan, const char* filter) {
  // Must start zeroed, because the loop below counts the rank up from 0.
  orvo_fft_problem p{};
  p.kind = c.kind == real_forward || c.kind == real_backward ? ORVO_FFT_REAL : ORVO_FFT_COMPLEX;
  p.single = c.kind == single;
  p.backward = c.kind == real_backward;
  p.in_place = c.kind == in_place;
  p.count = c.count;
  std::string name = variant_names[c.kind];
  int points = 1;
  for (const int n : c.lengths) {
    // Gives names such as "complex 1000 x 1000" or "complex 64, 16384 lines", which the filter is
    // matched against.
    name += (p.rank == 0 ? " " : " x ") + std::to_string(n);
    p.length[p.rank++] = n;
    points *= n;
  }
  if (c.count > 1) name += ", " + std::to_string(c.count) + " lines";
  if (name.find(filter) == std::string::npos) return;

  // Zeros take as long as any data, and don't overflow when they are transformed again and again.
  const int64_t reals = int64_t{2} * points * c.count;
  // Sized for complex doubles, the largest variant; single and real cases fill only a part. For 1
  // << 24 points each buffer takes 256 MiB.
  const orvo::work_buffer<double> x(reals), y(reals);
  double *in = x.data(), *out = p.in_place ? in : y.data();
  orvo_fft* fft;
  if (orvo_fft_prepare(&p, &fft) != ORVO_FFT_OK) exit(1);
  const auto against = [&](unsigned effort) {
    const peer theirs(c, points, in, out, effort);
    // Has to follow the planning, since FFTW_MEASURE overwrites the arrays that it plans for.
    memset(in, 0, reals * sizeof(double));
    return compare([&] { orvo_fft_run(fft, in, out); }, theirs, 0.3);
  };
  const comparison estimated = against(FFTW_ESTIMATE);
  printf("%-34s %9.3f ms   ratio to estimated %5.2f", name.c_str(), estimated.ours * 1e3, estimated.ratio);
  // Runs our side again next to the new plan, so this ratio has its own timing of ours; the
  // milliseconds printed come from the first comparison.
  if (with_measured_plan) printf("   to measured %5.2f", against(FFTW_MEASURE).ratio);
  printf("\n");
  fflush(stdout);
  orvo_fft_free(fft);
}

}  // namespace

int main(int argc, char** argv) {
  const double planning = argc > 1 ? atof(argv[1]) : 10;
  // FFTW requires this before its other calls, and the thread count below applies only to plans
  // made after it is set. Each precision keeps its own settings, hence the pairs.
  fftw_init_threads();
  fftwf_init_threads();
  fftw_plan_with_nthreads(orvo_serv_get_max_threads());
  fftwf_plan_with_nthreads(orvo_serv_get_max_threads());
  fftw_set_timelimit(planning);
  fftwf_set_timelimit(planning);

  std::vector<transform_case> cases;
  // 20,001 = 3 * 59 * 113 brings in larger primes, while the 54,675 below is 3^7 * 5^2.
  for (const int n : {64, 20'001, 1 << 20, 1 << 22, 1 << 24}) cases.push_back({complex, {n}});
  cases.push_back({single, {54'675}});
  // Keeps the total near 2^20 points: 65,536 lines of 16, but 1048 lines of 1000, as the division
  // rounds down.
  for (const int n : {16, 64, 1024, 1000, 4096, 8192, 16384}) cases.push_back({complex, {n}, (1 << 20) / n});
  // The same short lines with just 8000 points in all: 500, 125 and 8 lines.
  for (const int n : {16, 64, 1000}) cases.push_back({complex, {n}, 8'000 / n});
  for (const int n : {1 << 18, 1 << 20})
    for (const int count : {2, 4}) cases.push_back({complex, {n}, count});
  for (const int n : {512, 2048, 4096, 1000}) cases.push_back({complex, {n, n}});
  for (const int n : {64, 128, 256}) cases.push_back({complex, {n, n, n}});
  for (const variant kind : {single, in_place, real_forward, real_backward}) {
    if (kind == single || kind == in_place) cases.push_back({kind, {1 << 22}});
    cases.push_back({kind, {64}, 1 << 14});
    cases.push_back({kind, {1024}, 1024});
    if (kind == real_forward || kind == real_backward) {
      for (const int n : {1 << 18, 1 << 20, 1 << 24}) cases.push_back({kind, {n}});
      cases.push_back({kind, {1000, 1000}});
    }
    cases.push_back({kind, {2048, 2048}});
    cases.push_back({kind, {128, 128, 128}});
    cases.push_back({kind, {256, 256, 256}});
  }
  for (const transform_case& c : cases) measure(c, planning > 0, argc > 2 ? argv[2] : "");
}
