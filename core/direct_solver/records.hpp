// The record of the direct solver that its solve driver and its iteration read. Its offsets are an interface.
#pragma once

#include <cstddef>
#include <cstdint>

namespace orvo::pds {

/// The values of `mtype`
enum matrix_type : int64_t {
  real_definite = 2,
  real_indefinite = -2,
  complex_definite = 4,
  complex_hermitian = -4,
  complex_symmetric = 6,
  real_general = 11,
  complex_general = 13,
};

/// The integer parameters: 64 entries of 64 bits in every copy, zero but for these two
inline constexpr int iparm_length = 64;
inline constexpr int iparm_partial_mode = 59;  // 1 to 3; below 1 the whole system is solved
inline constexpr int iparm_partial_rows = 60;  // the partial modes work on so many last rows

}  // namespace orvo::pds

/// Every slot is written whole, whatever the width of the indices.
struct orvo_pds_solver_struct {
  int64_t n = 0;  // (block) rows
  int64_t spare_008[3] = {};
  int64_t reals_per_value = 1;  // 1: real, 2: complex
  int64_t spare_028[2] = {};
  int64_t result_in_b = 0;
  int64_t spare_040[2] = {};
  int64_t print_progress = 0;
  int64_t mtype = 0;  // a matrix_type
  int64_t spare_060[2] = {};
  int64_t solve_threads = 1;
  int64_t spare_078[7] = {};
  int64_t work_len = 0;  // rows of the tallest panel
  int64_t spare_0b8[6] = {};
  int64_t solve_size = 0;  // stored entries of the factor
  int64_t nsuper = 0;
  int64_t spare_0f8[8] = {};
  int64_t cgs_divergence = 1000000;
  int64_t cgs_max_iterations = 0;
  int64_t cgs_stagnation_from = 0;
  int64_t refinement_failed = 0;
  int64_t spare_158[4] = {};
  int64_t error = 0;  // -1 after a solve that failed
  int64_t spare_180 = 0;
  int64_t solve_status = 0;  // of the last solve or iteration; 0: done
  int64_t pivot_kind = 0;    // 0 or 2: single pivots; else Bunch-Kaufman. The kernels' pivot mode says the opposite.
  int64_t spare_198[3] = {};
  int64_t solve_phase = 0;  // 0 whole, 1 forward, 2 middle, 3 backward
  int64_t ctl_request = 0;
  int64_t spare_1c0[3] = {};
  int64_t dist_threads = 1;  // leaves of the tree table
  int64_t spare_1e0[6] = {};
  int64_t scale_on = 0;
  int64_t transpose_mode = 0;  // 0 A, 1 its transpose, 2 its conjugate transpose
  int64_t spare_220[22] = {};
  int64_t serial_flag = 0;
  int64_t trailing_mode = 0;  // not 0: the last rows are a Schur block
  int64_t spare_2e0[3] = {};
  int64_t trailing_rows = 0;
  int64_t spare_300[8] = {};
  int64_t bs = 1;  // of fixed blocks; 1 with variable ones
  int64_t spare_348 = 0;
  int64_t is_vbsr = 0;

  /// x = M^-1 b for nrhs columns with the factor at hand; returns 0 when it is done. The iteration calls it.
  int64_t (*precondition)(void* context, int64_t nrhs, void* x, const void* b) = nullptr;
  void* context = nullptr;
};

static_assert(offsetof(orvo_pds_solver_struct, reals_per_value) == 0x020);
static_assert(offsetof(orvo_pds_solver_struct, result_in_b) == 0x038);
static_assert(offsetof(orvo_pds_solver_struct, print_progress) == 0x050);
static_assert(offsetof(orvo_pds_solver_struct, mtype) == 0x058);
static_assert(offsetof(orvo_pds_solver_struct, solve_threads) == 0x070);
static_assert(offsetof(orvo_pds_solver_struct, work_len) == 0x0b0);
static_assert(offsetof(orvo_pds_solver_struct, solve_size) == 0x0e8);
static_assert(offsetof(orvo_pds_solver_struct, nsuper) == 0x0f0);
static_assert(offsetof(orvo_pds_solver_struct, cgs_divergence) == 0x138);
static_assert(offsetof(orvo_pds_solver_struct, cgs_max_iterations) == 0x140);
static_assert(offsetof(orvo_pds_solver_struct, cgs_stagnation_from) == 0x148);
static_assert(offsetof(orvo_pds_solver_struct, refinement_failed) == 0x150);
static_assert(offsetof(orvo_pds_solver_struct, error) == 0x178);
static_assert(offsetof(orvo_pds_solver_struct, solve_status) == 0x188);
static_assert(offsetof(orvo_pds_solver_struct, pivot_kind) == 0x190);
static_assert(offsetof(orvo_pds_solver_struct, solve_phase) == 0x1b0);
static_assert(offsetof(orvo_pds_solver_struct, ctl_request) == 0x1b8);
static_assert(offsetof(orvo_pds_solver_struct, dist_threads) == 0x1d8);
static_assert(offsetof(orvo_pds_solver_struct, scale_on) == 0x210);
static_assert(offsetof(orvo_pds_solver_struct, transpose_mode) == 0x218);
static_assert(offsetof(orvo_pds_solver_struct, serial_flag) == 0x2d0);
static_assert(offsetof(orvo_pds_solver_struct, trailing_mode) == 0x2d8);
static_assert(offsetof(orvo_pds_solver_struct, trailing_rows) == 0x2f8);
static_assert(offsetof(orvo_pds_solver_struct, bs) == 0x340);
static_assert(offsetof(orvo_pds_solver_struct, is_vbsr) == 0x350);

/// x = M^-1 b for the iteration; a failure shows in `solve_status`.
inline void orvo_pds_solve_zovuvod(orvo_pds_solver_struct& solver, int64_t nrhs, void* x, const void* b) {
  solver.solve_status = solver.precondition(solver.context, nrhs, x, b);
}
