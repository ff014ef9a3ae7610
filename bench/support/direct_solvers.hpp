// Our direct solver and its peers behind one interface: analyse, factor, solve (never with refinement). The matrix
// must outlive the solver. `order`, from 0, makes a peer eliminate as we do; without it, it orders by itself.
#pragma once

#include <cholmod.h>
#include <dlfcn.h>
#include <dmumps_c.h>
#include <umfpack.h>
#include <zmumps_c.h>

#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <string>

#include "bench/support/sparse.hpp"
#include "tests/support/solver/grid_matrix.hpp"

namespace orvo::bench {

using test::grid_matrix;

/// The upper triangle of a pattern, with values that make it definite
inline grid_matrix<double> definite(const sparse& pattern) {
  grid_matrix<double> a(ORVO_SOLVER_POSITIVE_DEFINITE, {0, 0});
  a.n = pattern.rows;
  for (int32_t i = 0; i < pattern.rows; ++i) {
    for (int32_t p = pattern.start[i] - 1; p < pattern.start[i + 1] - 1; ++p) {
      const int32_t j = pattern.column[p] - 1;
      if (j < i) continue;
      a.columns.push_back(j);
      a.values.push_back(j == i ? pattern.start[i + 1] - pattern.start[i] : -pattern.value[p]);
    }
    a.row_start.push_back(static_cast<int32_t>(a.columns.size()));
  }
  return a;
}

inline void insist(bool succeeded, const char* what) {
  if (succeeded) return;
  fprintf(stderr, "%s failed\n", what);
  exit(1);
}

/// The peers call the system's BLAS. The reference BLAS would flatter us, so say which one it is.
inline void print_peer_blas() {
  const auto configuration = reinterpret_cast<char* (*)()>(dlsym(RTLD_DEFAULT, "openblas_get_config"));
  printf("the peers' BLAS: %s\n", configuration ? configuration() : "not OpenBLAS: the ratios may flatter us");
}

inline void set_peer_blas_threads(int threads) {
  if (const auto set = reinterpret_cast<void (*)(int)>(dlsym(RTLD_DEFAULT, "openblas_set_num_threads"))) set(threads);
}

/// The two numbers that this program prints when it is run with these arguments. For a peer it runs without OpenMP
/// threads, which only get in the way of those of its BLAS.
inline std::pair<double, double> ask_own_copy(bool for_peer, const std::string& arguments) {
  const std::string command = std::string(for_peer ? "OMP_THREAD_LIMIT=1 " : "") + "'" +
                              std::filesystem::read_symlink("/proc/self/exe").string() + "' " + arguments;
  std::pair<double, double> answer;
  FILE* output = popen(command.c_str(), "r");
  insist(output && fscanf(output, "%lf %lf", &answer.first, &answer.second) == 2, command.c_str());
  pclose(output);
  return answer;
}

template <class T>
class own_solver {
 public:
  own_solver(const grid_matrix<T>& a, const orvo_solver_options& options) : a_(a), options_(options) {}
  ~own_solver() { orvo_solver_release(solver_); }
  own_solver(const own_solver&) = delete;

  void analyse() {
    orvo_solver_release(solver_);
    const orvo_solver_matrix description = a_.description();
    insist(orvo_solver_analyse(&description, &options_, &solver_) == ORVO_SOLVER_OK, "our analysis");
  }
  void factor() { insist(orvo_solver_factor(solver_, a_.values.data()) == ORVO_SOLVER_OK, "our factorization"); }
  void solve(int64_t nrhs, const T* b, T* x, orvo_solver_sweeps sweeps = ORVO_SOLVER_FASTEST) {
    orvo_solve_options options = {};
    options.sweeps = sweeps;
    options.max_iterations = -1;
    insist(orvo_solver_solve(solver_, nrhs, b, x, &options) == ORVO_SOLVER_OK, "our solve");
  }
  std::vector<int32_t> order() const {
    std::vector<int64_t> order(a_.n);
    orvo_solver_get_order(solver_, order.data());
    return {order.begin(), order.end()};
  }
  orvo_solver_statistics statistics() const { return orvo_solver_get_statistics(solver_); }

 private:
  const grid_matrix<T>& a_;
  orvo_solver_options options_;
  orvo_solver* solver_ = nullptr;
};

/// Supernodal Cholesky; its own order is METIS's. Or with its defaults, which choose both by the matrix
class cholmod_solver {
 public:
  explicit cholmod_solver(const grid_matrix<double>& a, std::vector<int32_t> order = {}, bool with_defaults = false)
      : order_(std::move(order)) {
    cholmod_start(&common_);
    if (!with_defaults) {
      common_.nmethods = 1;
      common_.method[0].ordering = order_.empty() ? CHOLMOD_METIS : CHOLMOD_GIVEN;
      common_.supernodal = CHOLMOD_SUPERNODAL;
    }
    // The upper triangle by rows is the lower one by columns.
    a_.nrow = a_.ncol = a.n;
    a_.nzmax = a.values.size();
    a_.p = const_cast<int32_t*>(a.row_start.data());
    a_.i = const_cast<int32_t*>(a.columns.data());
    a_.x = const_cast<double*>(a.values.data());
    a_.stype = -1;
    a_.xtype = CHOLMOD_REAL;
    a_.sorted = a_.packed = 1;
  }
  ~cholmod_solver() {
    cholmod_free_factor(&factor_, &common_);
    for (cholmod_dense** dense : {&x_, &work_y_, &work_e_}) cholmod_free_dense(dense, &common_);
    cholmod_finish(&common_);
  }
  cholmod_solver(const cholmod_solver&) = delete;

  void analyse() {
    cholmod_free_factor(&factor_, &common_);
    factor_ = cholmod_analyze_p(&a_, order_.empty() ? nullptr : order_.data(), nullptr, 0, &common_);
    insist(factor_, "CHOLMOD's analysis");
  }
  /// Of a factorization in the order that was analysed, without any stored zeros
  double operations() const { return common_.fl; }
  void factor() { insist(cholmod_factorize(&a_, factor_, &common_) && common_.status == 0, "CHOLMOD's factorization"); }
  /// Returns x, which it keeps between solves like its work arrays.
  const double* solve(int64_t nrhs, const double* b) {
    cholmod_dense sides = {};
    sides.nrow = sides.d = a_.nrow;
    sides.ncol = nrhs;
    sides.nzmax = a_.nrow * nrhs;
    sides.x = const_cast<double*>(b);
    sides.xtype = CHOLMOD_REAL;
    insist(cholmod_solve2(CHOLMOD_A, factor_, &sides, nullptr, &x_, nullptr, &work_y_, &work_e_, &common_),
           "CHOLMOD's solve");
    return static_cast<const double*>(x_->x);
  }

 private:
  std::vector<int32_t> order_;
  cholmod_common common_;
  cholmod_sparse a_ = {};
  cholmod_factor* factor_ = nullptr;
  cholmod_dense *x_ = nullptr, *work_y_ = nullptr, *work_e_ = nullptr;
};

/// LU; its own order is METIS's. It takes our rows for columns, and so factors the transpose.
class umfpack_solver {
 public:
  explicit umfpack_solver(const grid_matrix<double>& a, const std::vector<int32_t>& order = {})
      : a_(a),
        start_(a.row_start.begin(), a.row_start.end()),
        index_(a.columns.begin(), a.columns.end()),
        order_(order.begin(), order.end()),
        index_work_(a.n),
        work_(a.n),
        x_(a.n) {
    umfpack_dl_defaults(control_);
    control_[UMFPACK_STRATEGY] = UMFPACK_STRATEGY_SYMMETRIC;
    control_[UMFPACK_ORDERING] = order.empty() ? UMFPACK_ORDERING_METIS : UMFPACK_ORDERING_GIVEN;
    control_[UMFPACK_IRSTEP] = 0;
  }
  ~umfpack_solver() {
    umfpack_dl_free_symbolic(&symbolic_);
    umfpack_dl_free_numeric(&numeric_);
  }
  umfpack_solver(const umfpack_solver&) = delete;

  void analyse() {
    umfpack_dl_free_symbolic(&symbolic_);
    insist(umfpack_dl_qsymbolic(a_.n, a_.n, start_.data(), index_.data(), a_.values.data(),
                                order_.empty() ? nullptr : order_.data(), &symbolic_, control_, nullptr) == UMFPACK_OK,
           "UMFPACK's analysis");
  }
  void factor() {
    umfpack_dl_free_numeric(&numeric_);
    insist(umfpack_dl_numeric(start_.data(), index_.data(), a_.values.data(), symbolic_, &numeric_, control_,
                              nullptr) == UMFPACK_OK,
           "UMFPACK's factorization");
  }
  const double* solve(int64_t nrhs, const double* b) {
    x_.resize(nrhs * a_.n);
    for (int64_t at = 0; at < nrhs * a_.n; at += a_.n)
      insist(umfpack_dl_wsolve(UMFPACK_At, start_.data(), index_.data(), a_.values.data(), &x_[at], b + at, numeric_,
                               control_, nullptr, index_work_.data(), work_.data()) == UMFPACK_OK,
             "UMFPACK's solve");
    return x_.data();
  }

 private:
  const grid_matrix<double>& a_;
  std::vector<SuiteSparse_long> start_, index_, order_, index_work_;
  std::vector<double> work_, x_;
  double control_[UMFPACK_CONTROL];
  void *symbolic_ = nullptr, *numeric_ = nullptr;
};

/// The sequential MUMPS, for double and double complex; a complex matrix is general or symmetric, not Hermitian.
template <class T>
class mumps_solver {
 public:
  explicit mumps_solver(const grid_matrix<T>& a, const std::vector<int32_t>& order = {}) : place_(order.size()) {
    constexpr int whole_world = -987654;
    record_.comm_fortran = whole_world;
    record_.par = 1;
    if (a.one_triangle()) record_.sym = a.kind == ORVO_SOLVER_POSITIVE_DEFINITE ? 1 : 2;
    run(-1, "MUMPS's start");
    for (const int output : {1, 2, 3, 4}) control(output) = 0;
    for (int32_t i = 0; i < a.n; ++i) rows_.resize(a.row_start[i + 1], i + 1);
    for (const int32_t column : a.columns) columns_.push_back(column + 1);
    record_.n = static_cast<int>(a.n);
    record_.nnz = std::ssize(a.values);
    record_.irn = rows_.data();
    record_.jcn = columns_.data();
    record_.a = reinterpret_cast<decltype(record_.a)>(const_cast<T*>(a.values.data()));
    if (order.empty()) return;
    for (int32_t k = 0; k < a.n; ++k) place_[order[k]] = k + 1;
    record_.perm_in = place_.data();
    control(7) = 1;  // the order is given
  }
  ~mumps_solver() { run(-2, "MUMPS's end"); }
  mumps_solver(const mumps_solver&) = delete;

  /// ICNTL(number)
  int& control(int number) { return record_.icntl[number - 1]; }
  void analyse() { run(1, "MUMPS's analysis"); }
  void factor() { run(2, "MUMPS's factorization"); }
  /// b is null on the ranks other than 0.
  const T* solve(int64_t nrhs, const T* b) {
    if (b) x_.assign(b, b + nrhs * record_.n);
    record_.rhs = reinterpret_cast<decltype(record_.rhs)>(x_.data());
    record_.nrhs = static_cast<int>(nrhs);
    record_.lrhs = record_.n;
    run(3, "MUMPS's solve");
    return x_.data();
  }

 private:
  void run(int job, const char* what) {
    record_.job = job;
    if constexpr (is_complex<T>)
      zmumps_c(&record_);
    else
      dmumps_c(&record_);
    insist(record_.infog[0] >= 0, what);
  }

  std::conditional_t<is_complex<T>, ZMUMPS_STRUC_C, DMUMPS_STRUC_C> record_ = {};
  std::vector<int> rows_, columns_, place_;
  std::vector<T> x_;
};

}  // namespace orvo::bench
