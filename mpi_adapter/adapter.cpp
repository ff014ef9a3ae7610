// liborvo_mpi.so: all that touches MPI. The core opens it when it first meets a real communicator.
#include <dlfcn.h>
#include <mpi.h>

#include <cstring>
#include <memory>
#include <new>

#include "core/cluster/mpi_table.hpp"

namespace {

using type = orvo_serv_mpi_type;
using op = orvo_serv_mpi_op;

// The table's handles are Fortran handles plus 1: Fortran's 0 arrives as 1, and 0 is left free for
// comm_free to write. comm_split adds the 1 again.
MPI_Comm comm_of(int64_t handle) { return MPI_Comm_f2c(static_cast<MPI_Fint>(handle - 1)); }
MPI_Op op_of(op operation) { return operation == orvo_serv_mpi_min ? MPI_MIN : MPI_SUM; }

MPI_Datatype type_of(type element) {
  switch (element) {
    case orvo_serv_mpi_complex8: return MPI_C_FLOAT_COMPLEX;
    case orvo_serv_mpi_double: return MPI_DOUBLE;
    case orvo_serv_mpi_complex16: return MPI_C_DOUBLE_COMPLEX;
    case orvo_serv_mpi_float: return MPI_FLOAT;
    case orvo_serv_mpi_int32: return MPI_INT32_T;
    case orvo_serv_mpi_int64: return MPI_INT64_T;
  }
  return MPI_DATATYPE_NULL;
}

bool is_root(int32_t root, int64_t comm) {
  int rank;
  MPI_Comm_rank(comm_of(comm), &rank);
  return rank == root;
}

/// The solver never looks at a result, so a communicator of its own must not inherit a handler that returns.
int comm_split(int64_t comm, int32_t colour, int32_t key, int64_t* part) {
  MPI_Comm made;
  const int result = MPI_Comm_split(comm_of(comm), colour, key, &made);
  // The parent's handler may return, and then `made` holds no communicator, so the program ends
  // here before the next lines use it.
  if (result != MPI_SUCCESS) MPI_Abort(comm_of(comm), result);
  MPI_Comm_set_errhandler(made, MPI_ERRORS_ARE_FATAL);
  *part = int64_t{MPI_Comm_c2f(made)} + 1;
  return result;
}

// None of the lambdas captures anything, so each turns into a plain function pointer and the table
// can be computed at compile time.
constexpr orvo_serv_mpi_wrappers make_table() {
  orvo_serv_mpi_wrappers table{};
  table.running = []() -> int {
    // The functions of a program with another MPI come before those that this library was built for, but its handles
    // mean nothing here. So ask the latter whether they were started.
    const auto initialized = reinterpret_cast<decltype(&MPI_Initialized)>(dlsym(RTLD_NEXT, "MPI_Initialized"));
    int started, ended;
    initialized(&started);
    MPI_Finalized(&ended);
    // MPI_Initialized stays true after MPI_Finalize, so both answers are needed. MPI allows both
    // questions at any time, even before MPI_Init.
    return started && !ended;
  };
  table.allreduce = [](const void* send, void* receive, int32_t count, type element, op operation, int64_t comm) {
    // MPI forbids the same buffer for both, so equal pointers are how a caller asks for a
    // reduction in place.
    if (send == receive) send = MPI_IN_PLACE;
    return MPI_Allreduce(send, receive, count, type_of(element), op_of(operation), comm_of(comm));
  };
  table.barrier = [](int64_t comm) { return MPI_Barrier(comm_of(comm)); };
  table.bcast = [](void* data, int32_t count, type element, int32_t root, int64_t comm) {
    return MPI_Bcast(data, count, type_of(element), root, comm_of(comm));
  };
  table.comm_free = [](int64_t* comm) {
    // The handle is read before it is cleared, and MPI_Comm_free gets a local variable because it
    // writes MPI_COMM_NULL there.
    MPI_Comm freed = comm_of(*comm);
    *comm = 0;
    return MPI_Comm_free(&freed);
  };
  table.comm_rank = [](int64_t comm, int32_t* rank) { return MPI_Comm_rank(comm_of(comm), rank); };
  table.comm_size = [](int64_t comm, int32_t* size) { return MPI_Comm_size(comm_of(comm), size); };
  table.comm_split = comm_split;
  table.gatherv = [](const void* send, int32_t count, type sent, void* receive, const int32_t* counts,
                     const int32_t* starts, type received, int32_t root, int64_t comm) {
    // The root sends itself nothing if either count is 0. With count 0 and counts[root] 5, its 5
    // elements must already lie at starts[root] of receive. is_root is asked first because counts
    // has a meaning at the root alone.
    if (is_root(root, comm) && (count == 0 || counts[root] == 0)) send = MPI_IN_PLACE;
    return MPI_Gatherv(send, count, type_of(sent), receive, counts, starts, type_of(received), root, comm_of(comm));
  };
  table.recv = [](void* data, int32_t count, type element, int32_t source, int32_t tag, int64_t comm, void*) {
    return MPI_Recv(data, count, type_of(element), source, tag, comm_of(comm), MPI_STATUS_IGNORE);
  };
  table.reduce = [](const void* send, void* receive, int32_t count, type element, op operation, int32_t root,
                    int64_t comm) {
    // MPICH 4.0 crashes where a root other than rank 0 reduces in place, so its terms are copied if there is memory.
    std::unique_ptr<char[]> copy;
    // Only the root receives. The null pointer elsewhere means that a caller may pass one buffer
    // twice on every rank without MPI seeing it as both.
    if (!is_root(root, comm)) {
      receive = nullptr;
    } else if (send == receive) {
      const size_t bytes = count * orvo::cluster::bytes_of(element);
      copy.reset(new (std::nothrow) char[bytes]);
      // memcpy returns its target, so send points to the copy, which lives until MPI_Reduce is
      // done. Without memory the root reduces in place after all.
      send = copy ? std::memcpy(copy.get(), send, bytes) : MPI_IN_PLACE;
    }
    return MPI_Reduce(send, receive, count, type_of(element), op_of(operation), root, comm_of(comm));
  };
  table.scatterv = [](const void* send, const int32_t* counts, const int32_t* starts, type sent, void* receive,
                      int32_t count, type received, int32_t root, int64_t comm) {
    // The mirror of gatherv: the root's part stays where it is in send, and its receive buffer
    // isn't written.
    if (is_root(root, comm) && (count == 0 || counts[root] == 0)) receive = MPI_IN_PLACE;
    return MPI_Scatterv(send, counts, starts, type_of(sent), receive, count, type_of(received), root, comm_of(comm));
  };
  table.send = [](const void* data, int32_t count, type element, int32_t target, int32_t tag, int64_t comm) {
    return MPI_Send(data, count, type_of(element), target, tag, comm_of(comm));
  };
  // Unlike send, this completes only after the matching receive has started, so two ranks that
  // ssend to each other before they receive wait for ever.
  table.ssend = [](const void* data, int32_t count, type element, int32_t target, int32_t tag, int64_t comm) {
    return MPI_Ssend(data, count, type_of(element), target, tag, comm_of(comm));
  };
  // Both counts are for one rank: with 4 ranks and count 10, receive needs room for 40 elements.
  table.alltoall = [](const void* send, int32_t send_count, type sent, void* receive, int32_t count, type received,
                      int64_t comm) {
    return MPI_Alltoall(send, send_count, type_of(sent), receive, count, type_of(received), comm_of(comm));
  };
  table.alltoallv = [](const void* send, const int32_t* send_counts, const int32_t* send_starts, type sent,
                       void* receive, const int32_t* counts, const int32_t* starts, type received, int64_t comm) {
    return MPI_Alltoallv(send, send_counts, send_starts, type_of(sent), receive, counts, starts, type_of(received),
                         comm_of(comm));
  };
  return table;
}

}  // namespace

// A const at namespace scope would be local to this file, so this declaration comes first and
// gives the definition external linkage.
extern "C" ORVO_API const orvo_serv_mpi_wrappers orvo_mpi_adapter;
constinit const orvo_serv_mpi_wrappers orvo_mpi_adapter = make_table();
