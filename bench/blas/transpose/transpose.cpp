// Transpositions beside a plain copy of the same matrix by as many threads, in GB/s read and written.
#include <omp.h>

#include <cstring>

#include "bench/support/ratio.hpp"
#include "core/serv/work_buffer.hpp"
#include "orvo/trans.h"

using namespace orvo::bench;

// Times the transposed copy and the square transposition in place against a plain copy that splits
// the bytes evenly among the OpenMP threads, each share ending where the next begins. For each
// precision and order, measure allocates two buffers, writes to them once and compares each
// transposition with the copy of the same matrix.
static void copy(size_t bytes, const char* from, char* to) {
#pragma omp parallel
  {
    const size_t t = omp_get_thread_num(), team = omp_get_num_threads();
    const size_t first = bytes * t / team, last = bytes * (t + 1) / team;
    memcpy(to + first, from + first, last - first);
  }
}

template <class T, class OutOfPlace, class InPlace, class Kernel>
static void measure(const char* letter, OutOfPlace* out_of_place, InPlace* in_place, Kernel* kernel) {
  // The orders include powers of two, an odd number and ordinary ones, as the distance between
  // columns affects how a transposition uses the caches.
  for (const int64_t n : {500, 2048, 8000, 8001, 8192}) {
    const int64_t ld = n;
    const size_t bytes = n * ld * sizeof(T);
    const orvo::work_buffer<T> a(n * ld, 64), b(n * ld, 64);
    // Writing to both buffers first keeps the initial page faults out of the timings.
    memset(static_cast<void*>(a.data()), 1, bytes);
    memset(static_cast<void*>(b.data()), 1, bytes);
    const auto plain = [&] { copy(bytes, reinterpret_cast<char*>(a.data()), reinterpret_cast<char*>(b.data())); };
    const auto line = [&](const char* how, auto&& call) {
      char what[80];
      snprintf(what, sizeof what, "%s %s %ld x %ld", letter, how, n, n);
      // Each byte is read once and written once: 8000 x 8000 doubles are 512 MB and count as 1.024
      // GB.
      report(what, 2e-9 * bytes, "GB/s", compare(call, plain, 0.4));
    };
    line("transposed copy", [&] { out_of_place('C', 'T', n, n, T(1), a.data(), ld, 1, b.data(), ld, 1); });
    // The routine is called once beforehand, and the line appears only if it returns a true value.
    // That trial already transposes a, which does not matter here, since the matrix is square and
    // its elements are all equal.
    if (in_place(n, a.data(), ld, kernel)) line("in place", [&] { in_place(n, a.data(), ld, kernel); });
  }
}

int main() {
#define MEASURE(p, T)                                                                            \
  measure<T>(#p, orvo_trans_orvo_##p##omatcopy2_par, orvo_trans_orvo_##p##imatcopy_square_t_par, \
             orvo_trans_##p##square_t_kernel);
  ORVO_FOR_EACH_PRECISION(MEASURE)
}
