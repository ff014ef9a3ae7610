// Everyday programs and the share of the cores that their calls get: a program that has just started, that changes from
// loops of its own to calls, that has company for a while, that calls from many threads. Each is timed with the threads
// that the library chooses, and with a fixed number of them. The ratio is that of the best fixed number to the
// library's choice: below 0.8 it chose badly. Other programs of this library have the same settings.
//
//   bench.services.programs [PART OF A NAME]...     programs "after a child" pool
#include <omp.h>
#include <sched.h>

#include <atomic>
#include <barrier>
#include <filesystem>
#include <functional>
#include <string>
#include <thread>

#include "bench/support/busy_programs.hpp"
#include "bench/support/in_place.hpp"
#include "bench/support/sparse.hpp"
#include "orvo/lapack.h"
#include "orvo/spblas.h"

using namespace orvo::bench;

namespace {

// --- the calls, which return their milliseconds

constexpr int64_t step = 1;
// As a factor, it lets a call be repeated on the same data without growth: y gains only 1e-12
// times x at each daxpy, so thousands of calls leave it nearly as it was.
constexpr double one = 1, tiny = 1e-12;

// The factor of c is zero, so each call overwrites c and repeats exactly the same work. The object
// may therefore be called as often as a program likes.
class product {
 public:
  explicit product(int64_t n) : n_(n), a_(random_array<double>(n * n)), c_(a_) {}
  double operator()() {
    constexpr double zero = 0;
    return 1e3 * seconds([&] {
             orvo_blas_dgemm("N", "N", &n_, &n_, &n_, &one, a_.data(), &n_, a_.data(), &n_, &zero, c_.data(), &n_);
           });
  }

 private:
  int64_t n_;
  // The order matters: c_ is initialized from a_. As a copy it is also written once before the
  // first timed call, which so doesn't pay for the first touch of its memory.
  std::vector<double> a_, c_;
};

double vector_update(int64_t n, const double* x, double* y) {
  return 1e3 * seconds([&] { orvo_blas_daxpy(&n, &tiny, x, &step, y, &step); });
}

/// A square matrix and two vectors, for the calls that read or write the whole matrix once
class matrix_vector {
 public:
  // Both vectors lie in x_: the first n elements are the input and those from x_[n] on are the
  // second vector, which multiply() and multiply_symmetric() write and update() only reads.
  explicit matrix_vector(int64_t n) : n_(n), a_(random_array<double>(n * n)), x_(random_array<double>(2 * n)) {}
  double multiply() {
    return 1e3 * seconds([&] {
             orvo_blas_dgemv("N", &n_, &n_, &tiny, a_.data(), &n_, x_.data(), &step, &one, &x_[n_], &step);
           });
  }
  // With "L", only the lower triangle of a_ is read, about half of what multiply() reads at the
  // same order.
  double multiply_symmetric() {
    return 1e3 *
           seconds([&] { orvo_blas_dsymv("L", &n_, &tiny, a_.data(), &n_, x_.data(), &step, &one, &x_[n_], &step); });
  }
  // The rank-one update writes the whole matrix. The factor of 1e-12 keeps a_ practically
  // unchanged over many calls.
  double update() {
    return 1e3 * seconds([&] { orvo_blas_dger(&n_, &n_, &tiny, x_.data(), &step, &x_[n_], &step, a_.data(), &n_); });
  }

 private:
  int64_t n_;
  std::vector<double> a_, x_;
};

// The factors overwrite a, so a caller that repeats the call has to restore its input first. The
// pivots are allocated before the clock starts.
double factor(int64_t n, double* a) {
  std::vector<int64_t> pivots(n);
  int64_t info;
  return 1e3 * seconds([&] { orvo_lapack_dgetrf(&n, &n, a, &n, pivots.data(), &info); });
}

// --- time

const bool fixed_threads = getenv("ORVO_DYNAMIC") != nullptr;

/// How long a program does something only for the library to notice or forget. With fixed threads it does neither.
std::chrono::duration<double> noticed(double seconds) {
  // With ORVO_DYNAMIC set, noticed(2) gives 0.1 s, otherwise 2 s. Only the presence of the
  // variable counts, not its value.
  return std::chrono::duration<double>(fixed_threads ? std::min(seconds, 0.1) : seconds);
}

/// The program's own work, on one thread
void work_for(std::chrono::milliseconds length) {
  // The end is a point in time, so a thread that waits for a core does less work but still stops
  // on time. work_through() is the opposite.
  const auto end = std::chrono::steady_clock::now() + length;
  while (std::chrono::steady_clock::now() < end) continue;
}

/// An amount of work, however long the thread waits for a core: a million steps take some 0.25 ms.
void work_through(int64_t steps) {
  // The empty volatile asm statement has to be executed at each step, or the compiler could drop
  // the whole loop.
  for (int64_t k = 0; k < steps; ++k) asm volatile("");
}

void rest(double seconds) { std::this_thread::sleep_for(noticed(seconds)); }

/// The mean of the calls that begin within so many seconds
template <class Call>
double mean(std::chrono::duration<double> period, Call&& call) {
  // The period covers whatever the call does, but the mean holds only what the call returns.
  // Pauses and copies of the input use up the period without entering the figure.
  const auto end = std::chrono::steady_clock::now() + period;
  double sum = 0;
  int calls = 0;
  // One call is made even if the period is shorter, which also rules out a division by zero. With
  // 0.3 s and calls of 200 ms, two begin, at 0 and 0.2 s, and both run to their end.
  for (; calls == 0 || std::chrono::steady_clock::now() < end; ++calls) sum += call();
  return sum / calls;
}

constexpr std::chrono::duration<double> measured(0.3);
/// Where the library tries a team and one thread in turns
constexpr std::chrono::duration<double> measured_in_turns(2);

template <class Call>
double steady_mean(Call&& call, std::chrono::duration<double> period = measured) {
  // This mean is dropped: it gives the library 0.4 s to settle on a number of threads, or 0.1 s
  // where the number is fixed.
  mean(noticed(0.4), call);
  return mean(period, call);
}

// --- the programs

using times = std::vector<double>;

// The 0 means the calling thread alone, but threads that it starts later inherit the mask.
// run_on_cores(4, 4) allows cores 4 to 7.
void run_on_cores(int first, int count) {
  cpu_set_t cores;
  CPU_ZERO(&cores);
  for (int k = first; k < first + count; ++k) CPU_SET(k, &cores);
  sched_setaffinity(0, sizeof cores, &cores);
}

// The figure is for the whole run and not for one call, so it includes what the two teams cost
// each other at each of the 1000 changes.
times loops_in_turns() {
  product multiply(100);
  const double whole = seconds([&] {
    for (int step = 0; step < 1000; ++step) {
#pragma omp parallel for schedule(static)
      // These are 6.4 million steps per round, some 1.6 ms on one thread or 0.2 ms on eight, so
      // the program's own loop and the product alternate quickly.
      for (int k = 0; k < 64; ++k) work_through(100'000);
      multiply();
    }
  });
  return {1e3 * whole};
}

times second_program() {
  const busy_programs first(1, [] {
    product multiply(2000);
    while (true) multiply();
  });
  first.keep_busy(1);
  product multiply(2000);
  rest(1);
  // The declarators are evaluated from left to right, so the second mean starts when the first has
  // ended. The same holds for the braces of the return statements here.
  const double at_first = mean(noticed(0.5), multiply), then = mean(measured, multiply);
  rest(1);
  const double after_rest = mean(noticed(0.5), multiply);
  return {at_first, then, after_rest, mean(measured, multiply)};
}

times after_a_child() {
  const busy_programs child(8);
  const std::vector<double> input = random_array<double>(4000 * 4000);
  std::vector<double> a;
  // The factorization destroys a, so the input is copied back before each call. That happens
  // outside the time that factor() takes.
  const auto call = [&] {
    a = input;
    return factor(4000, a.data());
  };
  // Its time is dropped, so that "before" is the time of a call that isn't the first.
  call();
  const double before = call();
  // The child takes the cores for 2 s and then stops. The three calls that follow show how soon
  // the library is back at the time from before.
  child.keep_busy(8);
  rest(2);
  child.keep_busy(0);
  const double first = call(), second = call();
  return {before, first, second, call()};
}

times fill_and_factor() {
  constexpr int64_t n = 5000;
  // new double[] leaves the memory untouched, so its pages are first written by the threads of the
  // loop below.
  const std::unique_ptr<double[]> a(new double[n * n]);
#pragma omp parallel for
  for (int64_t j = 0; j < n; ++j) {
    // A seed for each column makes the data independent of the number of threads. It starts at 1,
    // because this generator turns a seed of 0 into 1 and the first two columns would be equal.
    std::minstd_rand random(j + 1);
    // The remainder is 0 to 2000, which gives values from -1 to 1 in steps of 0.001.
    for (int64_t i = 0; i < n; ++i) a[i + j * n] = random() % 2001 / 1000.0 - 1;
  }
  return {factor(n, a.get())};
}

times on_half_of_the_cores() {
  const busy_programs others(4, [] {
    // The others choose their cores themselves, since a mask inherited from "taskset -c 0-3" would
    // put them on the cores of this program.
    run_on_cores(4, 4);
    loop_for_ever();
  });
  others.keep_busy(4);
  rest(0.5);
  return fill_and_factor();
}

times beside_background_jobs() {
  const busy_programs jobs(8, [] {
    // nice() returns the new value. A job that didn't get to 19 ends here, as it would compete for
    // the cores on equal terms.
    if (nice(19) == 19) loop_for_ever();
  });
  jobs.keep_busy(8);
  product multiply(2000);
  rest(1);
  const double at_first = mean(measured, multiply);
  rest(1);
  return {at_first, mean(measured, multiply)};
}

times pinned_team() {
#pragma omp parallel
  // Each thread ties itself to the core of its own number, and the masks outlast the parallel
  // region. Thread 0 is the caller, which stays on core 0 from here on.
  run_on_cores(omp_get_thread_num(), 1);
  return {steady_mean(product(2000))};
}

// The binding comes from the starter in the table, because OpenMP reads OMP_PROC_BIND when the
// process starts.
times bound_team() { return {steady_mean(product(2000))}; }

times long_call_of_a_worker() {
  std::vector<double> a = random_array<double>(5000 * 5000);
  // The main thread calls first, so the long call comes from a thread other than the one that the
  // library has served so far.
  mean(noticed(0.3), product(1000));
  double time;
  // The join comes within the same statement, so time has been written before it is read, and a
  // outlives the thread.
  std::jthread([&] { time = factor(5000, a.data()); }).join();
  return {time};
}

/// The mean of what each of the threads measures
template <class Measure>
times on_threads(int count, Measure measure) {
  // It has its full size before the threads start. Each writes only its own element, so they need
  // no lock.
  times means(count);
  std::vector<std::jthread> threads;
  for (int k = 0; k < count; ++k) threads.emplace_back([&, k] { means[k] = measure(k); });
  // The sum below needs the joins here: the destructors would join only after it had been
  // computed.
  for (std::jthread& thread : threads) thread.join();
  double sum = 0;
  for (const double time : means) sum += time;
  return {sum / count};
}

times pool_with_thought() {
  return on_threads(32, [](int k) {
    std::minstd_rand random(k + 1);
    product multiply(1000);
    const auto think_and_call = [&] {
      // The pause is 100 to 299 ms, different for each thread, and isn't in the figure, for
      // multiply() returns only its own time. 32 threads with a mean pause of 200 ms make at most
      // some 160 calls per second.
      std::this_thread::sleep_for(std::chrono::milliseconds(100 + random() % 200));
      return multiply();
    };
    // The period doesn't go through noticed(): each round lasts at least 100 ms, so a period of
    // 0.1 s would hold a single call.
    mean(std::chrono::duration<double>(0.4), think_and_call);
    return mean(std::chrono::duration<double>(0.8), think_and_call);
  });
}

template <int order>
times threads_that_call_once() {
  product multiply(order);
  double sum = 0;
  constexpr int threads = 200;
  // Each thread is joined before the next one starts, so sum needs no lock and the calls never
  // overlap. The library meets 200 callers that come once each.
  for (int k = 0; k < threads; ++k) std::jthread([&] { sum += multiply(); }).join();
  return {sum / threads};
}

template <int programs>
times beside_busy_programs() {
  const busy_programs others(programs);
  others.keep_busy(programs);
  return {steady_mean(product(1000))};
}

// After each change the calls go on for 0.5 s whose mean is dropped, or 0.1 s with fixed threads.
// Each figure therefore shows the state after the library could adapt.
times company_comes_and_goes() {
  const busy_programs others(4);
  product multiply(1000);
  mean(noticed(0.4), multiply);
  others.keep_busy(4);
  mean(noticed(0.5), multiply);
  const double beside = mean(measured, multiply);
  others.keep_busy(0);
  mean(noticed(0.5), multiply);
  return {beside, mean(measured, multiply)};
}

times calls_now_and_then() {
  const busy_programs others(4);
  others.keep_busy(4);
  product multiply(1000);
  double sum = 0;
  constexpr int calls = 4;
  for (int k = 0; k < calls; ++k) {
    // No calls are made during the rest, so each one has to do with what the library knew 0.7 s
    // before or finds out at once.
    rest(0.7);
    sum += multiply();
  }
  return {sum / calls};
}

// What makes this a rank is the starter in the table, which sets the variables of an MPI launcher.
// The other program multiplies without a pause.
times rank_of_two() {
  const busy_programs other(1, [] {
    product multiply(1000);
    while (true) multiply();
  });
  other.keep_busy(1);
  return {steady_mean(product(1000))};
}

template <int callers>
times constant_callers() {
  // Each thread has its own matrices and its own warm-up, so the callers share nothing but the
  // library and the cores.
  return on_threads(callers, [](int) { return steady_mean(product(1000)); });
}

times busy_thread() {
  // The destructor asks the thread to stop and joins it. That happens after the return value has
  // been computed, so the thread is busy during the whole measurement.
  const std::jthread busy([](const std::stop_token& stop) {
    while (!stop.stop_requested()) continue;
  });
  return {steady_mean(product(1000))};
}

times pinned_caller() {
  // A thread of its own takes the mask, so the main thread stays free. Threads that the library
  // starts from this caller inherit core 7 as their only one.
  return on_threads(1, [](int) {
    run_on_cores(7, 1);
    return steady_mean(product(1000));
  });
}

template <int milliseconds>
times calls_after_pauses() {
  constexpr std::chrono::milliseconds pause(milliseconds);
  product multiply(1000);
  const auto pause_and_call = [&] {
    std::this_thread::sleep_for(pause);
    return multiply();
  };
  mean(noticed(0.4), pause_and_call);
  // At most eight calls begin, since each round takes at least one pause: the period is 96 ms for
  // pauses of 12 ms and 1.2 s for 150 ms.
  return {mean(8 * pause, pause_and_call)};
}

/// From 50 ms after the first call on. No larger call comes before.
template <class Call>
times in_a_new_process(Call&& call) {
  // A first call that takes longer than 50 ms makes up the whole warm-up. The period is the same
  // with fixed threads.
  mean(std::chrono::duration<double>(0.05), call);
  return {mean(measured, call)};
}

times new_process_with_a_shallow_product() {
  // c has 25 million elements, 200 MB, and each gets only 8 multiplications. Memory therefore
  // counts for more than arithmetic.
  constexpr int64_t n = 5000, depth = 8;
  const std::vector<double> a = random_array<double>(n * depth);
  std::vector<double> c(n * n);
  return in_a_new_process([&] {
    return 1e3 * seconds([&] {
             orvo_blas_dgemm("N", "T", &n, &n, &depth, &one, a.data(), &n, a.data(), &n, &one, c.data(), &n);
           });
  });
}

// The routine is a template argument, so each combination is a plain function without parameters,
// as the table needs.
template <int order, double (matrix_vector::*routine)()>
times new_process_with() {
  matrix_vector a(order);
  return in_a_new_process([&] { return (a.*routine)(); });
}

times new_process_with_interchanges() {
  constexpr int64_t n = 4000;
  std::vector<double> a = random_array<double>(n * n);
  std::vector<int64_t> pivots(n);
  std::minstd_rand random(1);
  // Pivots count from 1, and row k + 1 is exchanged with itself or a later one, as after a
  // factorization: the first pivot is 1 to 4000, the last can only be 4000.
  for (int64_t k = 0; k < n; ++k) pivots[k] = k + 1 + random() % (n - k);
  // step stands for both the first row and the increment. The interchanges only move values, so
  // the matrix can be used again and again.
  return in_a_new_process(
      [&] { return 1e3 * seconds([&] { orvo_lapack_dlaswp(&n, a.data(), &n, &step, &n, pivots.data(), &step); }); });
}

times new_process_with_a_sparse_product() {
  constexpr int32_t n = 1'000'000;
  sparse a{n};
  std::minstd_rand random(1);
  // end_row() runs in the loop's increment, after the 7 entries of the row. Random columns scatter
  // the reads of x over a million elements.
  for (int32_t i = 0; i < n; ++i, a.end_row())
    for (int k = 0; k < 7; ++k) a.add(random() % n);
  const std::vector<double> x(n, 1);
  std::vector<double> y(n);
  return in_a_new_process([&] {
    return 1e3 * seconds([&] {
             // One array gives both bounds of the rows, as each ends where the next one starts.
             // The factor tiny keeps y from growing over the calls.
             orvo_spblas_lp64_orvo_dcsrmv("N", &n, &n, &one, "G--F", a.value.data(), a.column.data(), a.start.data(),
                                          a.start.data() + 1, x.data(), &tiny, y.data());
           });
  });
}

times new_process_that_works_in_between() {
  product multiply(600);
  return in_a_new_process([&] {
    // The 20 ms count towards the period but not the figure, as multiply() returns its own time
    // only.
    work_for(std::chrono::milliseconds(20));
    return multiply();
  });
}

/// Starts one short program after another, as a build does.
void build_for_ever() {
  // The process number as the seed gives each of the 8 jobs its own sequence, so they don't start
  // their programs in step.
  std::minstd_rand random(getpid());
  while (true) {
    // The length, 20 to 419 ms, is drawn before the fork. If the child drew it from its copy, the
    // parent's generator would stand still and each program would last equally long.
    const std::chrono::milliseconds length(20 + random() % 400);
    const pid_t compiler = fork();
    if (compiler == 0) {
      // This setting isn't inherited through fork(), so each child makes it anew. It then ends
      // together with its job.
      prctl(PR_SET_PDEATHSIG, SIGKILL);
      work_for(length);
      // _exit() leaves out the exit handlers and the output buffers, which are copies of the
      // parent's and not the child's to flush.
      _exit(0);
    }
    // One program at a time per job, and no ended ones pile up.
    waitpid(compiler, nullptr, 0);
  }
}

template <class Call>
times beside_a_build(Call&& call) {
  const busy_programs jobs(8, build_for_ever);
  jobs.keep_busy(8);
  return {steady_mean(call, measured_in_turns)};
}

times small_calls_beside_a_build() {
  product multiply(100);
  matrix_vector a(500);
  constexpr int64_t n = 100'000;
  std::vector<double> x(n), y(n);
  // The figure is the sum of the three calls, each timed on its own.
  return beside_a_build([&] { return multiply() + a.multiply() + vector_update(n, x.data(), y.data()); });
}

template <int order>
times products_beside_a_build() {
  return beside_a_build(product(order));
}

times factors_beside_a_build() {
  constexpr int64_t n = 600;
  const std::vector<double> input = random_array<double>(n * n);
  std::vector<double> a;
  return beside_a_build([&] {
    a = input;
    return factor(n, a.data());
  });
}

/// The time of both, from the first call on
template <class Work, class Call>
times in_turns(Work&& work, Call&& call) {
  const auto both = [&] {
    work();
    call();
  };
  // There is no warm-up, and the period is a full second with fixed threads too. The clock runs
  // over both parts, so a delay that one causes in the other counts.
  return {mean(std::chrono::duration<double>(1), [&] { return 1e3 * seconds(both); })};
}

/// With a pool of threads that sleeps while the library works, and the other way round
template <int64_t steps, class Call>
times in_turns_with_pool(Call&& call) {
  constexpr int threads = 8;
  // The eight threads and the caller meet twice per round: once to start the work and once when
  // the slowest has finished.
  std::barrier meeting(threads + 1);
  std::atomic<bool> ended = false;
  // Declared after the barrier and the flag, so that it is destroyed, and its threads joined,
  // before them.
  std::vector<std::jthread> pool;
  for (int k = 0; k < threads; ++k)
    pool.emplace_back([&] {
      while (true) {
        meeting.arrive_and_wait();
        // The flag is read only after the first meeting of a round, when the caller has either
        // begun a turn or set it.
        if (ended) return;
        work_through(steps);
        meeting.arrive_and_wait();
      }
    });
  const auto pool_works = [&] {
    meeting.arrive_and_wait();
    meeting.arrive_and_wait();
  };
  const times found = in_turns(pool_works, call);
  ended = true;
  // This meeting wakes the threads from their wait, so that they see the flag and return. Without
  // it the joins in the destructor would never end.
  meeting.arrive_and_wait();
  return found;
}

template <int order, int64_t steps>
times products_and_pool() {
  return in_turns_with_pool<steps>(product(order));
}

template <int order, int64_t steps>
times factors_and_pool() {
  const std::vector<double> input = random_array<double>(order * order);
  std::vector<double> a;
  return in_turns_with_pool<steps>([&] {
    // Here the copy does count, because in_turns() times the whole turn and ignores what factor()
    // returns.
    a = input;
    factor(order, a.data());
  });
}

times products_and_new_threads() {
  const auto new_threads_work = [] {
    // The destructor of the vector joins the threads, so their start, work and end all fall within
    // the turn.
    std::vector<std::jthread> threads;
    for (int k = 0; k < 8; ++k) threads.emplace_back([] { work_through(1'000'000); });
  };
  return in_turns(new_threads_work, product(300));
}

/// The time of both
times in_turns_with_own_team() {
  product multiply(200);
  const auto both = [&] {
#pragma omp parallel for schedule(static) num_threads(4)
    // 64,000 steps are some 16 microseconds on one thread and 4 on four, so the figure depends
    // largely on the change between the two teams.
    for (int k = 0; k < 64; ++k) work_through(1000);
    multiply();
  };
  return {steady_mean([&] { return 1e3 * seconds(both); }, measured_in_turns)};
}

/// With the BLAS that other programs bring along, whose threads spin between its calls. From the first call on.
template <int order>
times in_turns_with_another_blas() {
  // RTLD_DEEPBIND makes the library prefer its own symbols to those of the same name in this
  // program. RTLD_NOW resolves them here and not during a timed call.
  void* const other = dlopen("/usr/lib/x86_64-linux-gnu/openblas-pthread/libopenblas.so.0", RTLD_NOW | RTLD_DEEPBIND);
  if (!other) {
    fprintf(stderr, "%s\n", dlerror());
    exit(1);
  }
  using gemm_type = void(const char*, const char*, const int*, const int*, const int*, const double*, const double*,
                         const int*, const double*, const int*, const double*, double*, const int*);
  const auto their_dgemm = reinterpret_cast<gemm_type*>(dlsym(other, "dgemm_"));
  // The interface of this library takes 32-bit integers, unlike the 64-bit ones in the calls
  // above.
  constexpr int n = order;
  const std::vector<double> a = random_array<double>(n * n);
  std::vector<double> c = a;
  const auto their_product = [&] {
    their_dgemm("N", "N", &n, &n, &n, &one, a.data(), &n, a.data(), &n, &tiny, c.data(), &n);
  };
  return in_turns(their_product, product(order));
}

times beside_threads_that_sleep() {
  std::atomic<int> called = 0;
  std::vector<std::jthread> sleepers;
  for (int k = 0; k < 20; ++k)
    sleepers.emplace_back([&](const std::stop_token& stop) {
      product(600)();
      // Counted only after the product has returned. The measurement starts when the count is 20,
      // so none of these calls overlaps it, but the threads are still alive.
      ++called;
      while (!stop.stop_requested()) std::this_thread::sleep_for(std::chrono::milliseconds(100));
    });
  while (called < 20) std::this_thread::sleep_for(std::chrono::milliseconds(1));
  return {steady_mean(product(200))};
}

// run() has to return as many times as there are figures, since run_anew() reads that number of
// lines. A single figure needs no name: the row then bears the program's.
struct program {
  const char* name;
  times (*run)();
  std::vector<const char*> figures = {""};  // what it measures
  const char* starter = "";                 // the command that starts it
};

// The position in this table is what run_anew() hands to the new process, which looks it up in the
// same executable.
const program programs[] = {
    {"own loops in turns with dgemm 100", loops_in_turns, {"whole run"}},
    {"second program, dgemm 2000", second_program, {"first 0.5 s", "then", "after 1 s of rest: first 0.5 s", "then"}},
    {"dgetrf 4000 after a child used all cores", after_a_child, {"before", "1st", "2nd", "3rd"}},
    {"dgetrf 5000 after an own loop", fill_and_factor},
    {"the same on cores 0-3, others on 4-7", on_half_of_the_cores, {""}, "taskset -c 0-3"},
    {"dgemm 2000 beside 8 jobs at nice 19", beside_background_jobs, {"at first", "after 1 s of rest"}},
    {"dgemm 2000 after pinning the team", pinned_team},
    {"dgemm 2000, OMP_PROC_BIND=true", bound_team, {""}, "env OMP_PROC_BIND=true"},
    {"dgetrf 5000 of a worker", long_call_of_a_worker},
    {"pool of 32 that think, dgemm 1000", pool_with_thought},
    {"threads that end after one dgemm 300", threads_that_call_once<300>},
    {"threads that end after one dgemm 500", threads_that_call_once<500>},
    {"dgemm 1000 while 4 programs come and go",
     company_comes_and_goes,
     {"0.5 s after they came", "0.5 s after they left"}},
    {"dgemm 1000 every 0.7 s beside 4 programs", calls_now_and_then},
    {"steady dgemm 1000 alone", beside_busy_programs<0>},
    {"steady dgemm 1000 beside 2 busy programs", beside_busy_programs<2>},
    {"steady dgemm 1000 beside 4 busy programs", beside_busy_programs<4>},
    {"steady dgemm 1000, at nice 19 beside 4", beside_busy_programs<4>, {""}, "nice -n 19"},
    {"steady dgemm 1000, one of 2 ranks", rank_of_two, {""}, "env OMPI_COMM_WORLD_LOCAL_SIZE=2 Q_MPI_THREAD_LEVEL=1"},
    {"steady dgemm 1000, 4 callers", constant_callers<4>},
    {"steady dgemm 1000, 8 callers", constant_callers<8>},
    {"steady dgemm 1000, own busy thread", busy_thread},
    {"steady dgemm 1000, pinned caller", pinned_caller},
    {"steady dgemm 1000 after 12 ms pauses", calls_after_pauses<12>},
    {"steady dgemm 1000 after 150 ms pauses", calls_after_pauses<150>},
    {"new: dgemm 5000 x 5000, depth 8", new_process_with_a_shallow_product},
    {"new: dgemv 5000", new_process_with<5000, &matrix_vector::multiply>},
    {"new: dgemv 7000", new_process_with<7000, &matrix_vector::multiply>},
    {"new: dger 5000", new_process_with<5000, &matrix_vector::update>},
    {"new: dsymv 7000", new_process_with<7000, &matrix_vector::multiply_symmetric>},
    {"new: dlaswp 4000", new_process_with_interchanges},
    {"new: sparse A x, 7 million entries", new_process_with_a_sparse_product},
    {"new: dgemm 600 after 20 ms of own work", new_process_that_works_in_between},
    {"beside a build: dgemm 100, dgemv, daxpy", small_calls_beside_a_build},
    {"beside a build: dgemm 300", products_beside_a_build<300>},
    {"beside a build: dgetrf 600", factors_beside_a_build},
    {"in turns with 4 own threads, dgemm 200", in_turns_with_own_team},
    {"in turns with another BLAS, dgemm 200", in_turns_with_another_blas<200>},
    {"in turns with another BLAS, dgemm 400", in_turns_with_another_blas<400>},
    {"in turns with a pool of 0.25 ms, dgemm 100", products_and_pool<100, 1'000'000>},
    {"in turns with a pool of 0.25 ms, dgemm 300", products_and_pool<300, 1'000'000>},
    {"in turns with a pool of 0.25 ms, dgetrf 300", factors_and_pool<300, 1'000'000>},
    {"in turns with a pool of 2.5 ms, dgemm 300", products_and_pool<300, 10'000'000>},
    {"in turns with a pool of 2.5 ms, dgemm 1000", products_and_pool<1000, 10'000'000>},
    {"in turns with a pool of 2.5 ms, dgetrf 1000", factors_and_pool<1000, 10'000'000>},
    {"in turns with 8 new threads, dgemm 300", products_and_new_threads},
    {"beside 20 threads that sleep, dgemm 200", beside_threads_that_sleep},
};

// --- the measurement

constexpr const char* in_this_process = "--in-this-process";

/// Runs the program in a process of its own, for the library remembers; 0: with the threads that it chooses.
times run_anew(int index, int threads) {
  const program& chosen = programs[index];
  // exec replaces the shell, so the program is a direct child of this process: pclose() gets its
  // exit status, and it is killed if this process dies. Index 4 with 2 threads gives "exec env
  // ORVO_DYNAMIC=false ORVO_NUM_THREADS=2 taskset -c 0-3 '...' --in-this-process 4".
  std::string command = "exec ";
  if (threads > 0) command += "env ORVO_DYNAMIC=false ORVO_NUM_THREADS=" + std::to_string(threads) + " ";
  command += std::string(chosen.starter) + " '" + std::filesystem::read_symlink("/proc/self/exe").string() + "' " +
             in_this_process + " " + std::to_string(index);
  FILE* const answer = popen(command.c_str(), "r");
  times found(chosen.figures.size());
  bool complete = answer != nullptr;
  // After the first figure that can't be read, the others are no longer tried.
  for (double& time : found) complete = complete && fscanf(answer, "%lf", &time) == 1;
  // A program that was killed, for instance by its alarm, has a status other than 0 and counts as
  // failed.
  if (!complete || pclose(answer) != 0) {
    fprintf(stderr, "\"%s\" failed\n", chosen.name);
    exit(1);
  }
  return found;
}

int run_in_this_process(int index) {
  prctl(PR_SET_PDEATHSIG, SIGKILL);
  alarm(30);  // whatever happens, it ends
  // The figures are printed after the program has ended. Nothing else may go to the standard
  // output, where run_anew() expects only numbers.
  for (const double time : programs[index].run()) printf("%.6f\n", time);
  return 0;
}

}  // namespace

int main(int argc, char** argv) {
  // This comes before the selection, which would take the two arguments for parts of names.
  if (argc == 3 && std::string(argv[1]) == in_this_process) return run_in_this_process(atoi(argv[2]));

  constexpr int fixed[] = {1, 2, 4, 6, 8};
  const selection chosen(argc, argv);
  printf("%-44s %9s   with fixed threads:\n%-44s %9s  ", "milliseconds", "chosen", "", "threads");
  for (const int threads : fixed) printf(" %8d", threads);
  printf("   ratio\n");
  for (int index = 0; index < std::ssize(programs); ++index) {
    const program& now = programs[index];
    if (!chosen.holds(now.name)) continue;
    const times ours = run_anew(index, 0);
    std::vector<times> others;
    for (const int threads : fixed) others.push_back(run_anew(index, threads));
    if (ours.size() > 1) printf("%s\n", now.name);
    for (size_t k = 0; k < ours.size(); ++k) {
      printf("%-44s %9.2f  ", ours.size() > 1 ? (std::string("    ") + now.figures[k]).c_str() : now.name, ours[k]);
      double best = INFINITY;
      for (const times& other : others) {
        printf(" %8.2f", other[k]);
        best = std::min(best, other[k]);
      }
      // If the library took 12 ms and the best fixed number 9 ms, the ratio is 0.75. Above 1, its
      // choice beat each of the fixed numbers.
      printf("   %5.2f\n", best / ours[k]);
    }
    // A program runs six times per row, so finished rows are shown at once, even through a pipe.
    fflush(stdout);
  }
}
