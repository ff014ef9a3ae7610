// The table through which the cluster solver reaches MPI. The adapter fills one with MPI's functions; the core's own
// serves the communicator -1, a single process, and hands every other one on.
//
// A communicator's *number* is what MPI_Comm_c2f gives. Its *handle*, which the table and the solver's records hold, is
// the number plus 1, so that 0 can stand for "none". -1 is both number and handle of the process on its own.
#pragma once

#include <cstddef>
#include <cstdint>

#include "core/types.hpp"

using orvo_pds_comm = int32_t;

enum orvo_serv_mpi_type : int32_t {
  orvo_serv_mpi_complex8 = 10005,
  orvo_serv_mpi_double = 10006,
  orvo_serv_mpi_complex16 = 10008,
  orvo_serv_mpi_float = 10013,
  orvo_serv_mpi_int32 = 10014,
  orvo_serv_mpi_int64 = 10016
};
enum orvo_serv_mpi_op : int32_t { orvo_serv_mpi_min = 10023, orvo_serv_mpi_sum = 10024 };

/// The arguments are those of MPI's C interface. A reduction whose two buffers are the same works in place. So does the
/// root of a gather or scatter whose own count is 0 on either side. MPI's own errors end the program.
struct orvo_serv_mpi_wrappers {
  using type = orvo_serv_mpi_type;
  using op = orvo_serv_mpi_op;

  /// Nonzero if MPI has been started and is not yet finalized
  int (*running)();
  void* unused_1[2];
  int (*allreduce)(const void* send, void* receive, int32_t count, type, op, int64_t comm);
  void* unused_4[3];
  int (*barrier)(int64_t comm);
  int (*bcast)(void* data, int32_t count, type, int32_t root, int64_t comm);
  void* unused_9[7];
  int (*comm_free)(int64_t* comm);
  void* unused_17;
  int (*comm_rank)(int64_t comm, int32_t* rank);
  int (*comm_size)(int64_t comm, int32_t* size);
  int (*comm_split)(int64_t comm, int32_t colour, int32_t key, int64_t* part);
  void* unused_21[2];
  int (*gatherv)(const void* send, int32_t count, type, void* receive, const int32_t* counts, const int32_t* starts,
                 type, int32_t root, int64_t comm);
  void* unused_24[13];
  int (*recv)(void* data, int32_t count, type, int32_t source, int32_t tag, int64_t comm, void* status);
  int (*reduce)(const void* send, void* receive, int32_t count, type, op, int32_t root, int64_t comm);
  void* unused_39;
  int (*scatterv)(const void* send, const int32_t* counts, const int32_t* starts, type, void* receive, int32_t count,
                  type, int32_t root, int64_t comm);
  int (*send)(const void* data, int32_t count, type, int32_t target, int32_t tag, int64_t comm);
  /// A send that returns only when its receive has begun
  int (*ssend)(const void* data, int32_t count, type, int32_t target, int32_t tag, int64_t comm);
  void* unused_43[18];
  int64_t (*comm_f2c)(int32_t number);
  int (*alltoall)(const void* send, int32_t send_count, type, void* receive, int32_t count, type, int64_t comm);
  int (*alltoallv)(const void* send, const int32_t* send_counts, const int32_t* send_starts, type, void* receive,
                   const int32_t* counts, const int32_t* starts, type, int64_t comm);
};

#define ORVO_MPI_SLOT(name, slot) static_assert(offsetof(orvo_serv_mpi_wrappers, name) == 8 * slot)
ORVO_MPI_SLOT(allreduce, 3);
ORVO_MPI_SLOT(barrier, 7);
ORVO_MPI_SLOT(comm_free, 16);
ORVO_MPI_SLOT(comm_rank, 18);
ORVO_MPI_SLOT(gatherv, 23);
ORVO_MPI_SLOT(recv, 37);
ORVO_MPI_SLOT(scatterv, 40);
ORVO_MPI_SLOT(comm_f2c, 61);
#undef ORVO_MPI_SLOT

/// The core's table. Its `running` opens the adapter, and is 0 if there is none.
extern "C" ORVO_CORE_API const orvo_serv_mpi_wrappers* orvo_serv_get_mpi_wrappers();

namespace orvo::cluster {

inline constexpr orvo_pds_comm no_mpi = -1;

constexpr int64_t bytes_of(orvo_serv_mpi_type type) {
  if (type == orvo_serv_mpi_float || type == orvo_serv_mpi_int32) return 4;
  return type == orvo_serv_mpi_complex16 ? 16 : 8;
}

}  // namespace orvo::cluster
