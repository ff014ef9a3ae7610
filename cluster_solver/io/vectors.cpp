// Right-hand sides from the ranks' pieces to rank 0, and solutions back. Each column travels as one whole vector.
#include <algorithm>

#include "cluster_solver/io/piece.hpp"
#include "orvo/cpds.h"

namespace orvo::cluster {
namespace {

// Each rank lays its rows of a column into a zeroed vector of full length, and the reduction adds
// these vectors up on rank 0. Rows that several pieces hold are therefore summed, not overwritten.
// All ranks must pass the same n and nrhs, as these set the length and number of the collective
// calls.
template <class T, class I>
void orvo_pds_assemble_rhs_full(const communicator& comm, int64_t n, int64_t nrhs, const piece& mine, const T* b_local,
                                void** b_full, I* error) {
  const int64_t length = n * mine.block_size;
  const range rows = mine.scalar_rows();
  const auto column = work_buffer<T>::zeroed(length);  // stays 0 outside the piece
  // The ranks leave together or not at all; one that returned alone would leave the others waiting
  // in the reduction.
  if (!all_in_range(comm, mine, n, error) || !all_have_memory(comm, static_cast<bool>(column), error)) return;
  T* sum = nullptr;
  // Only rank 0 writes b_full, and the caller then owns the memory. A negative nrhs counts as 0
  // here, and the loop below does not run.
  if (comm.rank() == 0) *b_full = sum = work_buffer<T>(length * std::max<int64_t>(nrhs, 0)).release();
  if (!all_have_memory(comm, comm.rank() != 0 || sum, error)) return;

  for (int64_t k = 0; k < nrhs; ++k) {
    // The columns of b_local follow each other without gaps. With scalar rows 2 to 4 of 6, column
    // 1 starts at b_local[3] and lands at column[2]. Each pass overwrites the same rows, so the
    // vector needs no clearing in between.
    std::copy_n(b_local + k * rows.size(), rows.size(), &column[rows.first]);
    comm.reduce(column.data(), sum ? sum + k * length : nullptr, length);
  }
}

// Every rank receives each whole column in turn and keeps only its own rows, so a row that several
// pieces hold reaches all of them.
template <class T, class I>
void orvo_pds_distr_sol(const communicator& comm, int64_t n, int64_t nrhs, const piece& mine, const T* x_full,
                        T* x_local, I* error) {
  const int64_t length = n * mine.block_size;
  const range rows = mine.scalar_rows();
  const work_buffer<T> received(length);
  if (!all_in_range(comm, mine, n, error) || !all_have_memory(comm, static_cast<bool>(received), error)) return;

  for (int64_t k = 0; k < nrhs; ++k) {
    // Rank 0 sends straight from x_full, which the other ranks never read; they reuse one buffer
    // for all columns.
    T* column = comm.rank() == 0 ? const_cast<T*>(x_full) + k * length : received.data();  // the root's is only read
    comm.bcast(column, length);
    std::copy_n(column + rows.first, rows.size(), x_local + k * rows.size());
  }
}

}  // namespace

// The value type is known only at run time, from mtype; the lambda's argument merely carries that
// type.
#define EXPORT(infix, R, C, I)                                                                                         \
  extern "C" ORVO_API void orvo_pds_##infix##assemble_rhs_full(const void*, const I* n, const I* nrhs, const I* mtype, \
                                                               const I* iparm, const void*, const void* b_local,       \
                                                               void** b_full, const int32_t* comm, I* error) {         \
    with_value_type<R>(*mtype, [&]<class T>(T) {                                                                       \
      orvo_pds_assemble_rhs_full(communicator::from_number(*comm), *n, *nrhs, piece::of(iparm),                        \
                                 static_cast<const T*>(b_local), b_full, error);                                       \
    });                                                                                                                \
  }                                                                                                                    \
  extern "C" ORVO_API void orvo_pds_##infix##distr_sol(const void*, const I* n, const I* nrhs, const I* mtype,         \
                                                       const I* iparm, const void* x_full, void* x_local,              \
                                                       const int32_t* comm, I* error) {                                \
    with_value_type<R>(*mtype, [&]<class T>(T) {                                                                       \
      orvo_pds_distr_sol(communicator::from_number(*comm), *n, *nrhs, piece::of(iparm), static_cast<const T*>(x_full), \
                         static_cast<T*>(x_local), error);                                                             \
    });                                                                                                                \
  }
ORVO_PDS_FOR_EACH_COPY(EXPORT)

}  // namespace orvo::cluster
