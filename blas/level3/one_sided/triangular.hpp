// What the triangular multiply and the triangular solve have in common. trmm.cpp and trsm.cpp have only the order in
// which each goes through the blocks of A.
//
//   triangular_entry          offers the call to coprocessor cards
//     triangular_host         one thread, the older generation, or the operation's own driver:
//       omp_driver_recursive  general products between the halves of A, down to triangles for
//         omp_driver_v2_leaf  the team, each thread with some right-hand sides: the core's sequential routine on them
//                             (core/blas/triangular.cpp), or where it pays block by block, so that threads help others
#pragma once

#include <utility>

#include "blas/level3/one_sided/one_sided.hpp"
#include "blas/level3/one_sided/triangular_plan.hpp"

/// Threads for an operation on an m x n matrix B, within a budget; each gets at least two right-hand sides.
template <class T>
int64_t triangular_num_threads(bool left, int64_t budget, int64_t m, int64_t n);

template <class T>
struct triangular_call : one_sided_call<T> {
  /// Blocks of B contribute to those behind them, as the rows do in op(A) B with op(A) lower. Otherwise to those
  /// before.
  bool forward = this->left != this->a.op_is_upper();

  orvo::range reached_from(orvo::range r) const {
    return forward ? orvo::range{r.last, this->order()} : orvo::range{0, r.first};
  }

  /// Whether the team packs the triangle together and multiplies by it: one that is large, if the core can do so
  bool multiplies_together() const {
    if (this->params.op != blas_op::trmm || !this->left || this->b.rows <= 2500 || this->b.cols <= 256) return false;
    orvo_blas_thread_info plan = this->info;
    plan.compute_mode = mode_shared_a;
    orvo_blas_kernel_map map{};
    orvo_blas_gemm_map_thread_to_kernel(plan, map);
    return plan.compute_mode == mode_shared_a;
  }
  bool worth_halving() const {
    const int64_t threads = this->info.max_threads;
    const bool many = this->right_hand_sides() > threads * triangular_many_right_hand_sides;
    return this->order() >= (many ? triangular_always_halve_from : triangular_halve_from<T>(threads)) &&
           !multiplies_together();
  }
  /// The half that contributes to the other, and the other
  std::pair<orvo::range, orvo::range> halves() const {
    const int64_t middle = orvo::round_up(this->order() / 2, level3_traits<T>::solve_unit);
    const orvo::range head{0, middle}, tail{middle, this->order()};
    return forward ? std::pair{head, tail} : std::pair{tail, head};
  }
  triangular_call diagonal_block(orvo::range r) const { return {one_sided_call<T>::diagonal_block(r)}; }
};

/// The whole operation on at most call.info.max_threads threads, each of which takes some of the right-hand sides
template <class T>
void omp_driver_v2_leaf(const triangular_call<T>& call);

template <class T>
using triangular_function = void(char side, char uplo, char transa, char diag, int64_t m, int64_t n, T alpha,
                                 const T* a, int64_t lda, T* b, int64_t ldb);

/// What sets the two operations apart
template <class T>
struct triangular_operation {
  blas_op op;
  triangular_function<T>* sequential;
  triangular_function<T>* older;  // for a core without records
  // for many threads: block after block along the diagonal, on many-core processors, or by halves, on all others
  void (*iterative)(const triangular_call<T>& call);
  void (*recursive)(const triangular_call<T>& call);
};

/// The operation without cards: decides between one thread and the drivers.
template <class T>
void triangular_host(const triangular_operation<T>& operation, char side, char uplo, char transa, char diag, int64_t m,
                     int64_t n, T alpha, const T* a, int64_t lda, T* b, int64_t ldb);
/// The exported operation: offers a large call to the cards first.
template <class T>
void triangular_entry(const triangular_operation<T>& operation, char side, char uplo, char transa, char diag, int64_t m,
                      int64_t n, T alpha, const T* a, int64_t lda, T* b, int64_t ldb);
