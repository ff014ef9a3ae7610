// Sums and products of two sparse matrices on the whole team, beside one thread.
#include "bench/support/ratio.hpp"
#include "bench/support/sparse.hpp"
#include "orvo/serv.h"
#include "orvo/spblas.h"

using namespace orvo::bench;

// Squares a matrix and adds it to itself, each on the team and then under a limit of one thread.
// The square is counted first: request 1 fills ic, whose last entry sizes jc and c, and the timed
// calls with request 0 then compute into them. The sum comes last and writes over the same two
// arrays.
static void measure(const char* name, sparse a) {
  const int32_t request = 0, second = 2, sort = 0;
  const double one = 1;
  int32_t info = 0, nzmax = 0;
  std::vector<int32_t> ic(a.rows + 1), jc;
  std::vector<double> c;
  const auto multiply = [&](int32_t wanted) {
    orvo_spblas_lp64_orvo_dcsrmultcsr("N", &wanted, &sort, &a.rows, &a.rows, &a.rows, a.value.data(), a.column.data(),
                                      a.start.data(), a.value.data(), a.column.data(), a.start.data(), c.data(),
                                      jc.data(), ic.data(), &nzmax, &info);
  };
  multiply(1);
  // The starts count from 1, so the last one is the number of entries plus 1.
  nzmax = ic[a.rows] - 1;
  jc.resize(nzmax);
  c.resize(nzmax);
  const auto alone = [&](auto&& call) {
    return [&] {
      orvo_serv_set_num_threads_local(1);
      call();
      orvo_serv_set_num_threads_local(0);
    };
  };
  const auto product = [&] { multiply(request); };
  report((std::string(name) + " squared : one thread").c_str(), 1e-6 * nzmax, "M/s", compare(product, alone(product)));
  // Request 2 takes the row starts of the result as given. A + A has the pattern of A, so a.start
  // serves for them.
  const auto sum = [&] {
    orvo_spblas_lp64_orvo_dcsradd("N", &second, &sort, &a.rows, &a.rows, a.value.data(), a.column.data(),
                                  a.start.data(), &one, a.value.data(), a.column.data(), a.start.data(), c.data(),
                                  jc.data(), a.start.data(), &nzmax, &info);
  };
  report((std::string(name) + " added : one thread").c_str(), 1e-6 * a.column.size(), "M/s", compare(sum, alone(sum)));
}

int main() {
  measure("7 points", laplacian(100, 7));
  measure("27 points", laplacian(50, 27));
}
