// How programs call the library: beside a busy thread of their own, from several threads at once, from a thread that a
// pool has pinned, after a pause, or in the first 0.4 s of a process while two other programs are busy (newcomer). The
// mean microseconds of a call as its caller sees them, and in brackets those of the threaded OpenBLAS.
//
//   bench.services.callers [PART OF A CALL OR A SITUATION]...     callers dgemm;     callers pinned
#include <sched.h>

#include <functional>
#include <string>
#include <thread>

#include "bench/support/busy_programs.hpp"
#include "bench/support/in_place.hpp"
#include "orvo/lapack.h"

using namespace orvo::bench;
using std::chrono::steady_clock;

namespace {

// --- the situations

struct situation {
  const char* name;
  int callers = 1;
  bool busy_thread = false;  // one of the process's own
  bool pinned = false;       // to one core
  std::chrono::milliseconds pause{};
  int busy_programs = 0;  // and the first 0.4 s count; elsewhere the library has time to take notice
};

constexpr situation situations[] = {
    {.name = "idle"},
    {.name = "busy thread", .busy_thread = true},
    {.name = "4 callers", .callers = 4},
    {.name = "8 callers", .callers = 8},
    {.name = "pinned", .pinned = true},
    {.name = "12 ms pause", .pause = std::chrono::milliseconds(12)},
    {.name = "newcomer", .busy_programs = 2},
};

// --- the calls

using timed_call = std::function<double()>;  // returns its seconds

struct measured_call {
  std::string name;
  bool beside_peer;
  std::function<timed_call(bool peer)> with_own_data;
};

/// run(routine, data) on data of each caller's own, again and again
template <class Routine, class Run>
measured_call call_of(const char* name, const std::string& size, Routine* ours, int64_t elements, Run run) {
  const auto with_own_data = [=](bool peer) -> timed_call {
    Routine* const routine = peer ? rival<Routine>((std::string(name) + "_").c_str()) : ours;
    return [=, data = random_array<double>(elements)]() mutable { return seconds([&] { run(routine, data.data()); }); };
  };
  return {name + (" " + size), true, with_own_data};
}

constexpr int64_t step = 1;
constexpr double one = 1, zero = 0, tiny = 1e-12;

/// y += 1e-12 x
measured_call vector_update(int64_t n) {
  return call_of("daxpy", std::to_string(n), orvo_blas_daxpy, 2 * n,
                 [=](auto* daxpy, double* x) { daxpy(&n, &tiny, x, &step, x + n, &step); });
}

measured_call matrix_vector(int64_t n) {
  return call_of("dgemv", std::to_string(n), orvo_blas_dgemv, n * (n + 2), [=](auto* dgemv, double* a) {
    double* const x = a + n * n;
    dgemv("N", &n, &n, &one, a, &n, x, &step, &zero, x + n, &step);
  });
}

/// With ones on the diagonal of A and nearly nothing beside them, X can overwrite B any number of times.
measured_call triangular_solve(int64_t n, int64_t columns) {
  const std::vector<double> a = random_array<double>(n * n, tiny);
  return call_of("dtrsm", std::to_string(n) + " x " + std::to_string(columns), orvo_blas_dtrsm, n * columns,
                 [=](auto* dtrsm, double* b) { dtrsm("L", "L", "N", "U", &n, &columns, &one, a.data(), &n, b, &n); });
}

measured_call product(int64_t n) {
  return call_of("dgemm", std::to_string(n), orvo_blas_dgemm, 3 * n * n, [=](auto* dgemm, double* a) {
    double* const b = a + n * n;
    dgemm("N", "N", &n, &n, &n, &one, a, &n, b, &n, &zero, b + n * n, &n);
  });
}

/// Without the peer, which takes seconds a call where it has to share the cores. Copying the input isn't timed.
measured_call lu(int64_t n) {
  const auto with_own_data = [=](bool) -> timed_call {
    const std::vector<double> input = random_array<double>(n * n);
    return [=, a = input, pivots = std::vector<int64_t>(n)]() mutable {
      a = input;
      int64_t info;
      return seconds([&] { orvo_lapack_dgetrf(&n, &n, a.data(), &n, pivots.data(), &info); });
    };
  };
  return {"dgetrf " + std::to_string(n), false, with_own_data};
}

// --- the measurement

void pin_to_one_core() {
  cpu_set_t allowed, one_core;
  sched_getaffinity(0, sizeof allowed, &allowed);
  int last = CPU_SETSIZE - 1;
  while (!CPU_ISSET(last, &allowed)) --last;
  CPU_ZERO(&one_core);
  CPU_SET(last, &one_core);
  sched_setaffinity(0, sizeof one_core, &one_core);
}

/// Of the calls that begin after `settled` and before `end`, or of one
double mean_seconds(const timed_call& call, std::chrono::milliseconds pause, steady_clock::time_point settled,
                    steady_clock::time_point end) {
  double sum = 0;
  int calls = 0;
  while (calls == 0 || steady_clock::now() < end) {
    if (pause.count() > 0) std::this_thread::sleep_for(pause);
    const bool counts = steady_clock::now() >= settled;
    const double time = call();
    if (!counts) continue;
    sum += time;
    ++calls;
  }
  return sum / calls;
}

double measure(const situation& now, const measured_call& what, bool peer) {
  const bool newcomer = now.busy_programs > 0;
  std::vector<timed_call> calls;
  for (int k = 0; k < now.callers; ++k) calls.push_back(what.with_own_data(peer));

  std::jthread busy;
  if (now.busy_thread)
    busy = std::jthread([](const std::stop_token& stop) {
      while (!stop.stop_requested()) continue;
    });

  // The library looks at the machine some ten times a second, and the system has to spread new threads over the cores.
  const std::chrono::milliseconds settling(newcomer ? 0 : 200), measured(newcomer ? 400 : 200);
  const steady_clock::time_point settled = steady_clock::now() + settling;
  std::vector<double> means(now.callers);
  std::vector<std::jthread> callers;
  for (int k = 0; k < now.callers; ++k)
    callers.emplace_back([&, k] {
      if (now.pinned) pin_to_one_core();
      means[k] = mean_seconds(calls[k], now.pause, settled, settled + measured);
    });
  for (std::jthread& caller : callers) caller.join();
  double sum = 0;
  for (const double mean : means) sum += mean;
  return sum / now.callers;
}

/// In a new process, which knows nothing of the machine and has no threads yet
double measure_in_new_process(const situation& now, const measured_call& what, bool peer) {
  int ends[2];
  double answer = 0;
  const bool started = pipe(ends) == 0;
  const pid_t child = started ? fork() : -1;
  if (child == 0) {
    answer = measure(now, what, peer);
    _exit(write(ends[1], &answer, sizeof answer) == sizeof answer ? 0 : 1);
  }
  int status = 1;
  if (child < 0 || waitpid(child, &status, 0) < 0 || status != 0 ||
      read(ends[0], &answer, sizeof answer) != sizeof answer) {
    fprintf(stderr, "measuring %s failed\n", what.name.c_str());
    exit(1);
  }
  close(ends[0]);
  close(ends[1]);
  return answer;
}

}  // namespace

int main(int argc, char** argv) {
  const busy_programs others(2);
  const selection chosen(argc, argv);
  rival<void>("dgemm_");  // loads the peer once for all processes
  const measured_call calls[] = {
      vector_update(10'000),    vector_update(200'000), matrix_vector(400), triangular_solve(50, 4),
      triangular_solve(100, 8), product(200),           product(1000),      lu(1000)};

  printf("%-14s", "microseconds");
  for (const situation& now : situations) printf(" %17s", now.name);
  printf("\n");
  for (const measured_call& what : calls) {
    const auto wanted = [&](const situation& now) { return chosen.holds(what.name + " " + now.name); };
    if (std::ranges::none_of(situations, wanted)) continue;
    printf("%-14s", what.name.c_str());
    for (const situation& now : situations) {
      if (!wanted(now)) {
        printf(" %17s", "");
        continue;
      }
      others.keep_busy(now.busy_programs);
      const double ours = 1e6 * measure_in_new_process(now, what, false);
      printf(" %8.*f ", ours < 100 ? 1 : 0, ours);
      if (what.beside_peer) {
        const double theirs = 1e6 * measure_in_new_process(now, what, true);
        printf("(%6.*f)", theirs < 100 ? 1 : 0, theirs);
      } else {
        printf("%8s", "");
      }
      fflush(stdout);
    }
    printf("\n");
  }
}
