// What is left of each family's speed when one core of the machine is slow: one thread of the team idles as long as it
// works.
//
//   bench.services.uneven_cores [PART OF A NAME]...     uneven_cores dgemm "trsm 1000" transform
#include <signal.h>
#include <time.h>
#include <unistd.h>

#include <atomic>
#include <filesystem>

#include "bench/support/in_place.hpp"
#include "orvo/fft.h"
#include "orvo/lapack.h"
#include "orvo/serv.h"

using namespace orvo::bench;

namespace {

// Times dense products, solves, factorizations and transforms in alternating turns, with the
// library's threads at full speed and with one of them braked, and prints the ratio of the
// medians. main has one product start the threads first, since the brake needs the id of a thread
// that exists already. The brake calibrates itself on the main thread, then moves its timer to the
// chosen one, and measurement pulls and releases it between turns. Its state is static, shared by
// the main thread and the signal handler, so brakes can't be used side by side.
void insist(bool succeeded, const char* what) {
  if (succeeded) return;
  fprintf(stderr, "%s failed\n", what);
  exit(1);
}

/// Halves the speed of one thread: a timer interrupts it after every 50 microseconds, and it idles as long as it has
/// worked.
class brake {
 public:
  // Finds what a bare interruption costs before slowing the team: the loop runs free, then with
  // the timer firing but without idling. If 200 interruptions stretch it from 10.0 to 10.4 ms, one
  // takes 0.4 ms / 200 = 2000 ns.
  explicit brake(pid_t thread) {
    struct sigaction action = {};
    action.sa_handler = idle;
    action.sa_flags = SA_RESTART;
    // The handler comes before the timers, because the default action of this signal ends the
    // process.
    insist(sigaction(SIGRTMIN, &action, nullptr) == 0, "preparing for a signal");
    const double free_loop = own_loop();
    choose_thread(gettid());
    pull();
    const double interrupted_loop = own_loop();
    release();
    interruption = static_cast<int64_t>(1e9 * (interrupted_loop - free_loop) / interruptions);
    timer_delete(timer);
    choose_thread(thread);
  }
  // The flag and the starting time are set before the timer, or the first signal could be ignored
  // or count time from an earlier turn as work.
  void pull() const {
    pulled = true;
    last_idle = now();
    set_timer();
  }
  void release() const { pulled = false; }

 private:
  static constexpr int64_t working = 50'000;  // nanoseconds

  static void choose_thread(pid_t thread) {
    sigevent event = {};
    event.sigev_notify = SIGEV_THREAD_ID;
    event.sigev_signo = SIGRTMIN;
    event._sigev_un._tid = thread;
    insist(timer_create(CLOCK_MONOTONIC, &event, &timer) == 0, "making a timer");
  }
  static double own_loop() {
    return seconds([] {
      for (int k = 0; k < 20'000'000; ++k) asm volatile("");
    });
  }
  static int64_t now() {
    timespec t;
    clock_gettime(CLOCK_MONOTONIC, &t);
    return t.tv_sec * 1'000'000'000 + t.tv_nsec;
  }
  static void set_timer() {
    // Without an interval it fires once. idle() sets it again when it has finished, so idling
    // doesn't eat into the next 50 microseconds.
    const itimerspec once{{}, {0, working}};
    timer_settime(timer, 0, &once, nullptr);
  }
  // Runs in the braked thread. With an interruption of 2000 ns and 52000 ns since the last idling,
  // 50000 were work; it spins for 48000, which together with the 2000 matches them.
  static void idle(int) {
    // A signal that arrives after release() sets no further timer, which ends the chain until the
    // next pull().
    if (!pulled) return;
    ++interruptions;
    // The interruption itself has taken a part of the time, and is as good as idling.
    const int64_t begin = now(), worked = begin - last_idle - interruption;
    while (interruption > 0 && now() < begin + worked - interruption) asm volatile("pause");
    last_idle = now();
    set_timer();
  }

  static inline timer_t timer;
  static inline std::atomic<bool> pulled{false};
  static inline std::atomic<int64_t> last_idle{0}, interruptions{0};
  // Zero during calibration, which makes idle() skip its spin.
  static inline std::atomic<int64_t> interruption{0};  // nanoseconds that one takes
};

/// One of the threads that the library has started
pid_t thread_of_team() {
  pid_t chosen = 0;
  // Linux lists a directory for each thread, named by its id, and the main thread's id is that of
  // the process. The last other one stays chosen; if there is none, the program ends.
  for (const auto& task : std::filesystem::directory_iterator("/proc/self/task"))
    if (const pid_t thread = std::stoi(task.path().filename()); thread != getpid()) chosen = thread;
  insist(chosen != 0, "finding a thread of the team");
  return chosen;
}

struct measurement {
  const selection chosen;
  const brake slow_core;

  /// prepare() is not timed, call() is: with even cores and with a slow one, in turns.
  template <class Prepare, class Call>
  void operator()(const std::string& name, Prepare&& prepare, Call&& call) const {
    if (!chosen.holds(name)) return;
    constexpr double budget = 0.6, turn = 0.02;
    std::vector<double> even, uneven;
    // The first call after the brake changes is not timed. At least one timed call follows,
    // however long, so neither median lacks data; calls of 6 ms are timed four times, as three
    // make only 18 ms.
    const auto take_turn = [&](std::vector<double>& times) {
      prepare();
      call();
      for (double spent = 0; spent < turn; spent += times.back()) {
        prepare();
        times.push_back(seconds(call));
      }
    };
    const auto start = std::chrono::steady_clock::now();
    while (std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count() < budget) {
      take_turn(even);
      slow_core.pull();
      take_turn(uneven);
      slow_core.release();
    }
    const auto median = [](std::vector<double>& v) {
      std::ranges::nth_element(v, v.begin() + v.size() / 2);
      return 1e3 * v[v.size() / 2];
    };
    // In a team of 8 with one thread at half speed, work shared out freely would leave 7.5 / 8 =
    // 0.94, and equal parts that wait for the slowest 0.5.
    const double all = median(even), slowed = median(uneven);
    printf("%-20s %9.3f ms   %9.3f ms   %5.2f\n", name.c_str(), all, slowed, all / slowed);
    fflush(stdout);
  }
};

template <class T>
struct routines;
#define DEFINE(p, T)                                                              \
  template <>                                                                     \
  struct routines<T> {                                                            \
    static constexpr auto gemm = orvo_blas_##p##gemm;                             \
    static constexpr auto symm = orvo_blas_##p##symm;                             \
    static constexpr auto trsm = orvo_blas_##p##trsm, trmm = orvo_blas_##p##trmm; \
    static constexpr auto syrk = orvo_blas_##p##syrk;                             \
    static constexpr auto getrf = orvo_lapack_##p##getrf;                         \
    static constexpr auto potrf = orvo_lapack_##p##potrf;                         \
    static constexpr auto geqrf = orvo_lapack_##p##geqrf;                         \
  };
ORVO_FOR_EACH_PRECISION(DEFINE)

template <class T>
void measure_dense(const measurement& measure, int64_t n) {
  using call = routines<T>;
  const T one = 1;
  const int64_t lwork = 64 * n;
  const std::vector<T> b = random_array<T>(n * n);
  std::vector<T> a = b, x, tau(n), work(lwork);
  // Steps of n + 1 follow the diagonal. potrf needs a positive definite matrix, which a diagonal
  // that outweighs its rows ensures; it reads only the lower triangle, so the random rest needn't
  // be symmetric.
  for (int64_t i = 0; i < n; ++i) a[i * (n + 1)] = T(2 * n);
  std::vector<int64_t> pivots(n);
  int64_t info;

  // The routines overwrite x, so each call gets a fresh copy, outside the timing. x is empty until
  // the first copy, and the calls below take its address only when they run.
  const auto on_copy = [&](const char* name, const std::vector<T>& input, auto&& run) {
    measure(
        orvo::scalar_traits<T>::letter + std::string(name) + " " + std::to_string(n), [&] { x = input; }, run);
  };
  on_copy("gemm", b, [&] { call::gemm("N", "N", &n, &n, &n, &one, &a[0], &n, &b[0], &n, &one, &x[0], &n); });
  on_copy("symm", b, [&] { call::symm("L", "L", &n, &n, &one, &a[0], &n, &b[0], &n, &one, &x[0], &n); });
  on_copy("trsm", b, [&] { call::trsm("L", "L", "N", "N", &n, &n, &one, &a[0], &n, &x[0], &n); });
  on_copy("trmm", b, [&] { call::trmm("L", "L", "N", "N", &n, &n, &one, &a[0], &n, &x[0], &n); });
  on_copy("syrk", b, [&] { call::syrk("L", "N", &n, &n, &one, &b[0], &n, &one, &x[0], &n); });
  on_copy("getrf", a, [&] { call::getrf(&n, &n, &x[0], &n, &pivots[0], &info); });
  on_copy("potrf", a, [&] { call::potrf("L", &n, &x[0], &n, &info); });
  on_copy("geqrf", a, [&] { call::geqrf(&n, &n, &x[0], &n, &tau[0], &work[0], &lwork, &info); });
}

/// Products with many more rows in the operands than in the result
void measure_gram(const measurement& measure, int64_t n, int64_t k) {
  const double one = 1, zero = 0;
  // k rows and n columns: both calls form the n by n product of the transpose with the matrix
  // itself, dsyrk just one triangle. The factor zero discards the old c, so nothing needs
  // preparing.
  const std::vector<double> a = random_array<double>(k * n);
  std::vector<double> c(n * n);
  const std::string size = std::to_string(n) + " of " + std::to_string(k);
  measure(
      "dsyrk " + size, [] {}, [&] { orvo_blas_dsyrk("L", "T", &n, &k, &one, &a[0], &k, &zero, &c[0], &n); });
  measure(
      "dgemm " + size, [] {},
      [&] { orvo_blas_dgemm("T", "N", &n, &n, &k, &one, &a[0], &k, &a[0], &k, &zero, &c[0], &n); });
}

/// Of zeros, which take as long as any data and don't overflow
void measure_transform(const measurement& measure, int64_t side) {
  orvo_fft_problem problem = {};
  problem.rank = 2;
  problem.length[0] = problem.length[1] = side;
  problem.count = 1;
  problem.in_place = true;
  orvo_fft* fft;
  insist(orvo_fft_prepare(&problem, &fft) == ORVO_FFT_OK, "preparing a transform");
  std::vector<double> x(2 * side * side);
  measure(
      "transform " + std::to_string(side) + "^2", [] {}, [&] { orvo_fft_run(fft, x.data(), x.data()); });
  orvo_fft_free(fft);
}

/// Has the library start its team.
void start_team() {
  const int64_t n = 1000;
  const double one = 1;
  const std::vector<double> a(n * n);
  std::vector<double> c(n * n);
  orvo_blas_dgemm("N", "N", &n, &n, &n, &one, a.data(), &n, a.data(), &n, &one, c.data(), &n);
}

}  // namespace

int main(int argc, char** argv) {
  orvo_serv_set_dynamic(0);  // the slow core stays in the team
  start_team();
  const measurement measure{selection(argc, argv), brake(thread_of_team())};
  printf("%-20s %12s   %12s   share of the speed\n", "", "even cores", "one slow");
  for (const int64_t n : {500, 1000, 2000}) {
    measure_dense<double>(measure, n);
    if (argc == 1) continue;  // the other precisions only by name
    measure_dense<float>(measure, n);
    measure_dense<std::complex<float>>(measure, n);
    measure_dense<std::complex<double>>(measure, n);
  }
  measure_gram(measure, 700, 20000);
  for (const int64_t side : {512, 1024, 2048}) measure_transform(measure, side);
}
