// What a software card costs: the time without a card over the time with one, in double precision. It is one more
// thread on the same cores, so the ratios lie below 1. Arguments choose the cases by parts of their names.
#include "orvo/offload.h"

#include "bench/support/in_place.hpp"
#include "core/offload/test_seam.h"
#include "orvo/lapack.h"
#include "orvo/serv.h"

using namespace orvo::bench;

namespace {

// Runs BLAS calls, dense factorizations and packed fronts in turn with one software card and with
// none, and reports the two times. The switch is global state, orvo_offload_seam, which measure
// sets before each run, and a global count of kernels shows whether the card did any work. blas,
// dense and fronts supply the calls, either one for both sides or a pair of routines. All take
// their input from the matrix that main builds, and each run works on a copy.
constexpr int64_t n = 4000;
constexpr double cube = 1.0 * n * n * n;

// A case without a share gets the automatic one, and one without host_threads runs on all of them.
struct card_case {
  const char* name;
  double flops;
  double share = orvo_share_automatic;
  int host_threads = 0;  // of the run without a card; 0: all
};

/// with_card(copy) returns a status. A run in which the card did nothing would measure nothing.
template <class WithCard, class Without>
void measure(const selection& chosen, const card_case& c, const std::vector<double>& input, WithCard&& with_card,
             Without&& without) {
  if (!chosen.holds(c.name)) return;
  // The seam outlives the case, so the share is set even when it is automatic; otherwise the 0.12
  // of one case would carry over to the next.
  orvo_offload_seam.card[1].share = c.share;
  bool card_worked = true;
  const comparison times = compare_in_place(
      input,
      [&](double* copy) {
        // The count only ever matters as a difference, since earlier runs have raised it. A single
        // run with a bad status or no new kernel spoils the whole case, which then prints no
        // speed.
        const int64_t kernels = orvo_offload_counted.kernels_run;
        orvo_offload_seam.cards = 1;
        if (with_card(copy) != 0 || orvo_offload_counted.kernels_run == kernels) card_worked = false;
      },
      [&](double* copy) {
        orvo_offload_seam.cards = 0;
        // The limit holds for this thread until it is changed, so it is lifted again below;
        // otherwise the runs with a card would be held to it too.
        orvo_serv_set_num_threads_local(c.host_threads);
        without(copy);
        orvo_serv_set_num_threads_local(0);
      },
      2);
  if (card_worked)
    report(c.name, 1e-9 * c.flops, "GF/s", times);
  else
    printf("%-44s the card took no part\n", c.name);
}

/// The same call with a card and without
template <class Call>
void measure(const selection& chosen, const card_case& c, const std::vector<double>& input, Call&& call) {
  // These calls have no status to pass on, or it is dropped, so the kernel count alone tells
  // whether the card took part.
  const auto with_card = [&](double* copy) {
    call(copy);
    return 0;
  };
  measure(chosen, c, input, with_card, call);
}

void blas(const selection& chosen, const std::vector<double>& a) {
  const double one = 1;
  const std::vector<double> b = random_array<double>(n * n);
  measure(chosen, {"dgemm 4000", 2 * cube}, b,
          [&](double* c) { orvo_blas_dgemm("N", "N", &n, &n, &n, &one, a.data(), &n, b.data(), &n, &one, c, &n); });
  measure(chosen, {"dsymm 4000, share 0.12", 2 * cube, 0.12}, b,
          [&](double* c) { orvo_blas_dsymm("L", "L", &n, &n, &one, a.data(), &n, b.data(), &n, &one, c, &n); });
  // The copy of b is the right-hand side and is overwritten by x. The diagonal of 4000 in a keeps
  // x from growing. A triangular solve takes n^3 flops, half of the products above.
  measure(chosen, {"dtrsm 4000, share 0.12", cube, 0.12}, b,
          [&](double* x) { orvo_blas_dtrsm("L", "L", "N", "N", &n, &n, &one, a.data(), &n, x, &n); });
}

void dense(const selection& chosen, const std::vector<double>& a) {
  int64_t info;
  std::vector<int64_t> pivots(n);
  measure(
      chosen, {"dgetrf_hao 4000", lu_flops<double>(n, n)}, a,
      [&](double* f) { return orvo_lapack_ao_dgetrf_hao(&n, &n, f, &n, pivots.data(), &info); },
      [&](double* f) { orvo_lapack_dgetrf(&n, &n, f, &n, pivots.data(), &info); });
  const int64_t lwork = 1000 * n;
  std::vector<double> tau(n), work(lwork);
  measure(
      chosen, {"dgeqrf_hao 4000", 2 * lu_flops<double>(n, n)}, a,
      [&](double* f) { return orvo_lapack_ao_dgeqrf_hao(&n, &n, f, &n, tau.data(), work.data(), &lwork, &info); },
      [&](double* f) { orvo_lapack_dgeqrf(&n, &n, f, &n, tau.data(), work.data(), &lwork, &info); });
  measure(
      chosen, {"dpotrf_hao 4000", cube / 3}, a,
      [&](double* f) { return orvo_lapack_ao_dpotrf_hao("L", &n, f, &n, &info); },
      [&](double* f) { orvo_lapack_dpotrf("L", &n, f, &n, &info); });

  // The reduction takes the leading 2000 x 2000 block of a, so its leading dimension stays n. Its
  // 4/3 * 2000^3 flops equal cube / 6, or 10.7 Gflop.
  const int64_t order = 2000, tuned_width = -1;
  std::vector<double> d(order), e(order);
  const auto reduce = [&](double* f) {
    return orvo_lapack_ao_dsyrdb_hao("N", "L", &order, &tuned_width, f, &n, d.data(), e.data(), tau.data(), nullptr,
                                     &order, work.data(), &lwork, &info);
  };
  // One routine serves both sides: with no cards in the seam it runs on the host, here on one
  // thread.
  measure(chosen, {.name = "dsyrdb_hao 2000, beside one thread", .flops = cube / 6, .host_threads = 1}, a, reduce,
          reduce);
}

void fronts(const selection& chosen, const std::vector<double>& a) {
  const int64_t ncolm = n / 2;
  // Half the columns are eliminated, so the cube of the other half, 1/8 of the whole, is left out:
  // 18.7 Gflop.
  const double flops = cube / 3 * (1 - 0.125);
  std::vector<double> packed;
  // Column j of the packed lower triangle runs from the diagonal to the last row, n - j entries,
  // 8,002,000 in all.
  for (int64_t j = 0; j < n; ++j) packed.insert(packed.end(), a.begin() + j * n + j, a.begin() + (j + 1) * n);
  const auto on_host = [&](double* ap) { orvo_lapack_dspffrt2(ap, &n, &ncolm, nullptr, nullptr); };
  measure(
      chosen, {"dspffrt2_hao 4000, 2000 columns", flops}, packed,
      [&](double* ap) { return orvo_lapack_ao_dspffrt2_hao(ap, &n, &ncolm, nullptr, nullptr); }, on_host);
  measure(
      chosen, {.name = "dspffrt2_hao_v2 4000, beside one thread", .flops = flops, .host_threads = 1}, packed,
      [&](double* ap) { return orvo_lapack_ao_dspffrt2_hao_v2(1, ap, &n, &ncolm, nullptr, nullptr); }, on_host);
}

}  // namespace

int main(int argc, char** argv) {
  const selection chosen(argc, argv);
  std::vector<double> a = random_array<double>(n * n);
  // dpotrf needs a positive definite matrix, and dspffrt2 gets no array for pivots; the heavy
  // diagonal serves both. It has to be in place before the cases, which take a as const.
  for (int64_t i = 0; i < n; ++i) a[i + i * n] = n;
  blas(chosen, a);
  dense(chosen, a);
  fronts(chosen, a);
}
