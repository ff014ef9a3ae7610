// What is left of each family's speed beside other programs: endless loops of this benchmark's own, 2 and 8 of them.
//
//   bench.services.shared_machine [PART OF A NAME]...     shared_machine dgetrf solver
#include <functional>
#include <memory>

#include "bench/sparse_handle/support.hpp"
#include "bench/support/busy_programs.hpp"
#include "bench/support/in_place.hpp"
#include "orvo/fft.h"
#include "orvo/lapack.h"
#include "orvo/poisson.h"
#include "orvo/serv.h"
#include "tests/support/solver/grid_matrix.hpp"

using namespace orvo::bench;
using std::to_string;

namespace {

void insist(bool succeeded, const char* what) {
  if (succeeded) return;
  fprintf(stderr, "%s failed\n", what);
  exit(1);
}

using timed_call = std::function<double()>;  // returns its seconds

// An empty theirs means that there is no rival to time. main() tests it before each use.
struct family {
  std::string name;
  timed_call ours, theirs = {};  // theirs: of the threaded OpenBLAS, where a call takes less than seconds
};

/// Of the calls that begin in the half second after a short warm-up; a call that is longer than both counts alone.
double mean_seconds(const timed_call& call) {
  constexpr double settling = 0.05, measured = 0.5;
  const auto start = std::chrono::steady_clock::now();
  const auto elapsed = [&] { return std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count(); };
  double last = 0;
  while (elapsed() < settling) last = call();
  // A call of 0.6 s runs once, as the warm-up, and its time is the result. One of 0.2 s warms up
  // once, and then three calls begin, at 0, 0.2 and 0.4 s.
  if (last > measured) return last;
  const double end = elapsed() + measured;
  double sum = 0;
  int calls = 0;
  for (; calls == 0 || elapsed() < end; ++calls) sum += call();
  return sum / calls;
}

// --- the families

template <class Call>
timed_call timed(Call&& call) {
  // The call is captured by value, so a family holds what it needs, including shares of its solver
  // and arrays, after the function that made it has returned.
  return [=] { return seconds(call); };
}

/// run(routine, copy) on a fresh copy of the input each time, which isn't timed
template <class Routine, class Run>
family in_place(const std::string& name, int64_t n, const std::vector<double>& input, Routine* ours, Run&& run,
                bool beside_rival = true) {
  // Both libraries' calls share one buffer through the pointer, so they must not run at the same
  // time. Copying the input into it comes before the clock starts.
  const auto calls = [=, copy = std::make_shared<std::vector<double>>()](Routine* routine) -> timed_call {
    return [=] {
      *copy = input;
      return seconds([&] { run(routine, copy->data()); });
    };
  };
  family made{name + " " + to_string(n), calls(ours)};
  // The name serves twice: "dgemm" becomes the label "dgemm 200" and the Fortran symbol "dgemm_"
  // of the rival.
  if (beside_rival) made.theirs = calls(rival<Routine>((name + "_").c_str()));
  return made;
}

std::vector<double> dominant_matrix(int64_t n) {
  std::vector<double> a = random_array<double>(n * n);
  // Steps of n + 1 run along the diagonal. If the other entries are at most 1 in size, the n - 1
  // of them in a row sum to less than n, below the 2n here, so the Cholesky factorization
  // succeeds.
  for (int64_t i = 0; i < n; ++i) a[i * (n + 1)] = 2.0 * n;
  return a;
}

family product(int64_t n) {
  const std::vector<double> b = random_array<double>(n * n);
  // The product is added to c, which starts as a fresh copy of b each time, so nothing accumulates
  // over the calls.
  return in_place("dgemm", n, b, orvo_blas_dgemm, [=](auto* dgemm, double* c) {
    const double one = 1;
    dgemm("N", "N", &n, &n, &n, &one, b.data(), &n, b.data(), &n, &one, c, &n);
  });
}

family lu(int64_t n) {
  return in_place("dgetrf", n, dominant_matrix(n), orvo_lapack_dgetrf, [=](auto* dgetrf, double* a) {
    // The pivots are allocated within the timed part, for both libraries alike.
    std::vector<int64_t> pivots(n);
    int64_t info;
    dgetrf(&n, &n, a, &n, pivots.data(), &info);
  });
}

family cholesky(int64_t n) {
  return in_place("dpotrf", n, dominant_matrix(n), orvo_lapack_dpotrf, [=](auto* dpotrf, double* a) {
    int64_t info;
    dpotrf("L", &n, a, &n, &info);
  });
}

family qr(int64_t n) {
  return in_place(
      "dgeqrf", n, dominant_matrix(n), orvo_lapack_dgeqrf,
      [=](auto* dgeqrf, double* a) {
        // Room for blocks of 64 columns. With less, LAPACK routines fall back to smaller blocks or
        // to unblocked code.
        const int64_t lwork = 64 * n;
        std::vector<double> tau(n), work(lwork);
        int64_t info;
        dgeqrf(&n, &n, a, &n, tau.data(), work.data(), &lwork, &info);
      },
      false);
}

family tridiagonal(int64_t n) {
  return in_place(
      "dsytrd", n, dominant_matrix(n), orvo_lapack_dsytrd,
      [=](auto* dsytrd, double* a) {
        const int64_t lwork = 64 * n;
        std::vector<double> d(n), e(n), tau(n), work(lwork);
        int64_t info;
        dsytrd("L", &n, a, &n, d.data(), e.data(), tau.data(), work.data(), &lwork, &info);
      },
      false);
}

/// A prepared product and a prepared solve with the lower triangle, on a cube with couplings to 26 neighbours
void add_sparse(std::vector<family>& families, int32_t side) {
  constexpr orvo_sparse_use plain{ORVO_SPARSE_PLAIN, {ORVO_SPARSE_GENERAL, 0, 0}, ORVO_SPARSE_VECTOR};
  constexpr orvo_sparse_use lower{
      ORVO_SPARSE_PLAIN, {ORVO_SPARSE_TRIANGULAR, ORVO_SPARSE_LOWER, ORVO_SPARSE_NON_UNIT}, ORVO_SPARSE_VECTOR};
  // Static, because the calls below use their addresses long after this function has returned.
  static constexpr double one = 1, zero = 0;
  const auto matrix = std::make_shared<sparse>(laplacian(side, 27));
  // The arrays count from 1, hence the 1 taken from start, and column i + 1 is the diagonal of row
  // i. The values have to be changed before the matrix is wrapped and prepared.
  for (int32_t i = 0; i < matrix->rows; ++i)
    for (int32_t p = matrix->start[i] - 1; p < matrix->start[i + 1] - 1; ++p)
      if (matrix->column[p] == i + 1) matrix->value[p] = 30;  // or the solution would overflow
  const std::shared_ptr<orvo_sparse> a = wrap(arrays_of(*matrix));
  // The preparation comes after both expectations, so that it can take the product and the solve
  // into account.
  check(orvo_sparse_expect_product(a.get(), plain));
  check(orvo_sparse_expect_solve(a.get(), lower));
  check(orvo_sparse_prepare(a.get()));
  const auto x = std::make_shared<std::vector<double>>(matrix->rows, 1), y = std::make_shared<std::vector<double>>(*x);
  const std::string size = " " + to_string(side) + "^3";
  // keep holds the arrays that a was made from for as long as the family exists. Both families
  // share x, which they only read, and y, which they overwrite.
  families.push_back({"sparse product" + size, timed([=, keep = matrix] {
                        check(orvo_sparse_multiply(a.get(), plain, &one, {x->data(), 1, 0}, &zero, {y->data(), 1, 0}));
                      })});
  families.push_back({"sparse triangle" + size, timed([=, keep = matrix] {
                        check(orvo_sparse_solve(a.get(), lower, &one, {x->data(), 1, 0}, {y->data(), 1, 0}));
                      })});
}

void add_direct_solver(std::vector<family>& families, int64_t side) {
  using matrix = orvo::test::grid_matrix<double>;
  const auto a = std::make_shared<matrix>(ORVO_SOLVER_POSITIVE_DEFINITE, orvo::test::grid{side, side, side});
  const orvo_solver_matrix description = a->description();
  orvo_solver* made;
  insist(orvo_solver_analyse(&description, nullptr, &made) == ORVO_SOLVER_OK, "the analysis");
  const std::shared_ptr<orvo_solver> solver(made, orvo_solver_release);
  const auto factor = [=] {
    insist(orvo_solver_factor(solver.get(), a->values.data()) == ORVO_SOLVER_OK, "the factorization");
  };
  // The solves need a factorization even if the selection drops the family that would compute one.
  factor();
  const std::string size = " " + to_string(side) + "^3";
  families.push_back({"solver factor" + size, timed(factor)});
  for (const int64_t columns : {1, 64}) {
    // Each number of columns has its own b and x, and the solve is repeated on the same b.
    const auto b = std::make_shared<std::vector<double>>(a->right_hand_sides(columns));
    const auto x = std::make_shared<std::vector<double>>(b->size());
    families.push_back({"solver solve" + size + " x " + to_string(columns), timed([=] {
                          orvo_solve_options options = {};
                          options.max_iterations = -1;
                          insist(orvo_solver_solve(solver.get(), columns, b->data(), x->data(), &options) ==
                                     ORVO_SOLVER_OK,
                                 "the solve");
                        })});
  }
}

/// Of zeros, which take as long as any data and don't overflow
family transform(int64_t side) {
  orvo_fft_problem problem = {};
  problem.rank = 2;
  problem.length[0] = problem.length[1] = side;
  problem.count = 1;
  problem.in_place = true;
  orvo_fft* made;
  insist(orvo_fft_prepare(&problem, &made) == ORVO_FFT_OK, "preparing a transform");
  const std::shared_ptr<orvo_fft> fft(made, orvo_fft_free);
  // A complex number is two doubles, so a side of 1024 takes 2,097,152 of them. The transform
  // works in place, hence the same pointer twice.
  const auto x = std::make_shared<std::vector<double>>(2 * side * side);
  return {"transform " + to_string(side) + "^2", timed([=] { orvo_fft_run(fft.get(), x->data(), x->data()); })};
}

family poisson(int64_t intervals) {
  const orvo_poisson_axis axis{intervals, 0, 1, ORVO_END_VALUE, ORVO_END_VALUE};
  const orvo_poisson_problem problem{false, false, 2, {axis, axis}, 0};
  orvo_poisson* made;
  insist(orvo_poisson_prepare(&problem, &made) == ORVO_POISSON_OK, "preparing a Poisson solver");
  const std::shared_ptr<orvo_poisson> solver(made, orvo_poisson_free);
  // The grid includes both ends of each axis: 1024 intervals have 1025 points, 1,050,625 in the
  // square.
  const auto grid = std::make_shared<std::vector<double>>((intervals + 1) * (intervals + 1));
  return {"Poisson " + to_string(intervals) + "^2",
          timed([=] { orvo_poisson_solve(solver.get(), grid->data(), nullptr); })};
}

}  // namespace

int main(int argc, char** argv) {
  // The idle machine comes first. Its times are the base of the ratios in the table.
  constexpr int loads[] = {0, 2, 8};
  const busy_programs others(8);
  const selection chosen(argc, argv);
  std::vector<family> families;
  for (const int64_t n : {200, 1000}) {
    families.push_back(product(n));
    families.push_back(lu(n));
    families.push_back(cholesky(n));
  }
  families.push_back(qr(1000));
  families.push_back(tridiagonal(1000));
  add_sparse(families, 50);
  add_direct_solver(families, 30);
  families.push_back(transform(1024));
  families.push_back(poisson(1024));
  // The families are built before the selection, so even a short one waits for each analysis and
  // preparation.
  std::erase_if(families, [&](const family& f) { return !chosen.holds(f.name); });

  struct row {
    double ours[3], theirs[2], alone;  // mean seconds beside so many programs; on one thread beside 8
  };
  // Value-initialized, so the rivals' times are zero where none is measured.
  std::vector<row> rows(families.size());
  for (int load = 0; load < 3; ++load) {
    others.keep_busy(loads[load]);
    // Calls of the first family run for at least half a second under the new load before anything
    // counts.
    for (double spent = 0; spent < 0.5;) spent += families.front().ours();  // the library takes notice meanwhile
    for (size_t k = 0; k < rows.size(); ++k) {
      rows[k].ours[load] = mean_seconds(families[k].ours);
      // load is an index, not a number of programs: the rivals are timed on the idle machine and
      // beside 2 programs, but not beside 8.
      if (families[k].theirs && load < 2) rows[k].theirs[load] = mean_seconds(families[k].theirs);
    }
    if (load < 2) continue;
    // This holds for the rest of the process, so it has to come after the last measurement with
    // the library's own choice.
    orvo_serv_set_num_threads(1);
    for (size_t k = 0; k < rows.size(); ++k) rows[k].alone = mean_seconds(families[k].ours);
  }

  printf("%-26s %8s   speed beside busy programs over this: %31s\n", "", "idle, ms", "OpenBLAS");
  printf("%-26s %8s   %8s %8s %23s %12s\n", "", "", "2", "8", "(over one thread there)", "2");
  for (size_t k = 0; k < rows.size(); ++k) {
    const row& r = rows[k];
    // Times are divided so that more is better: 2 ms idle and 5 ms beside 8 programs give 0.40. In
    // the third ratio, a value above 1 means that the library's choice beat a single thread under
    // the same load.
    printf("%-26s %8.3f   %8.2f %8.2f %23.2f", families[k].name.c_str(), 1e3 * r.ours[0], r.ours[0] / r.ours[1],
           r.ours[0] / r.ours[2], r.alone / r.ours[2]);
    if (families[k].theirs) printf(" %12.3f", r.theirs[0] / r.theirs[1]);
    printf("\n");
  }
}
