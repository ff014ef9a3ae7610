#include "core/cluster/mpi_table.hpp"

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <cstring>

#include "core/cluster/test_answers.hpp"
#include "core/serv/adapter.hpp"
#include "core/serv/made_once.hpp"

orvo_cluster_test_seam orvo_cluster_seam;

namespace orvo::cluster {
namespace {

using type = orvo_serv_mpi_type;
using op = orvo_serv_mpi_op;

const orvo_serv_mpi_wrappers* open_table() {
  return static_cast<const orvo_serv_mpi_wrappers*>(open_adapter("liborvo_mpi.so", "orvo_mpi_adapter"));
}
const orvo_serv_mpi_wrappers* adapter() { return made_once<open_table>(); }

/// A real communicator can't be served without the adapter, and the table has no way to say so.
const orvo_serv_mpi_wrappers& mpi() {
  if (adapter()) return *adapter();
  fputs("ORVO ERROR: an MPI communicator was given, but liborvo_mpi.so can't be loaded\n", stderr);
  abort();
}

/// What every collective comes to on one process: `count` elements move from one buffer to the other.
int copy(const void* from, int64_t from_start, void* to, int64_t to_start, int64_t count, type element) {
  const int64_t size = bytes_of(element);
  if (count > 0)
    memmove(static_cast<char*>(to) + to_start * size, static_cast<const char*>(from) + from_start * size, count * size);
  return 0;
}

int running() { return adapter() && adapter()->running(); }

int allreduce(const void* send, void* receive, int32_t count, type element, op operation, int64_t comm) {
  if (comm == no_mpi) return copy(send, 0, receive, 0, count, element);
  return mpi().allreduce(send, receive, count, element, operation, comm);
}

int barrier(int64_t comm) { return comm == no_mpi ? 0 : mpi().barrier(comm); }

int bcast(void* data, int32_t count, type element, int32_t root, int64_t comm) {
  return comm == no_mpi ? 0 : mpi().bcast(data, count, element, root, comm);
}

int comm_free(int64_t* comm) {
  if (*comm == no_mpi) return 0;
  --orvo_cluster_seam.live_communicators;
  return mpi().comm_free(comm);
}

int comm_rank(int64_t comm, int32_t* rank) {
  *rank = 0;
  return comm == no_mpi ? 0 : mpi().comm_rank(comm, rank);
}

int comm_size(int64_t comm, int32_t* size) {
  *size = 1;
  return comm == no_mpi ? 0 : mpi().comm_size(comm, size);
}

int comm_split(int64_t comm, int32_t colour, int32_t key, int64_t* part) {
  *part = no_mpi;
  if (comm == no_mpi) return 0;
  ++orvo_cluster_seam.live_communicators;
  return mpi().comm_split(comm, colour, key, part);
}

int gatherv(const void* send, int32_t count, type sent, void* receive, const int32_t* counts, const int32_t* starts,
            type received, int32_t root, int64_t comm) {
  if (comm == no_mpi) return copy(send, 0, receive, starts[0], std::min(count, counts[0]), sent);
  return mpi().gatherv(send, count, sent, receive, counts, starts, received, root, comm);
}

int recv(void* data, int32_t count, type element, int32_t source, int32_t tag, int64_t comm, void* status) {
  return comm == no_mpi ? 0 : mpi().recv(data, count, element, source, tag, comm, status);
}

int reduce(const void* send, void* receive, int32_t count, type element, op operation, int32_t root, int64_t comm) {
  if (comm == no_mpi) return copy(send, 0, receive, 0, count, element);
  return mpi().reduce(send, receive, count, element, operation, root, comm);
}

int scatterv(const void* send, const int32_t* counts, const int32_t* starts, type sent, void* receive, int32_t count,
             type received, int32_t root, int64_t comm) {
  if (comm == no_mpi) return copy(send, starts[0], receive, 0, std::min(count, counts[0]), sent);
  return mpi().scatterv(send, counts, starts, sent, receive, count, received, root, comm);
}

int ssend(const void* data, int32_t count, type element, int32_t target, int32_t tag, int64_t comm) {
  return comm == no_mpi ? 0 : mpi().ssend(data, count, element, target, tag, comm);
}

int send(const void* data, int32_t count, type element, int32_t target, int32_t tag, int64_t comm) {
  if (orvo_cluster_seam.synchronous_sends) return ssend(data, count, element, target, tag, comm);
  return comm == no_mpi ? 0 : mpi().send(data, count, element, target, tag, comm);
}

int64_t comm_f2c(int32_t number) { return number == no_mpi ? no_mpi : int64_t{number} + 1; }

int alltoall(const void* send, int32_t send_count, type sent, void* receive, int32_t count, type received,
             int64_t comm) {
  if (comm == no_mpi) return copy(send, 0, receive, 0, count, sent);
  return mpi().alltoall(send, send_count, sent, receive, count, received, comm);
}

int alltoallv(const void* send, const int32_t* send_counts, const int32_t* send_starts, type sent, void* receive,
              const int32_t* counts, const int32_t* starts, type received, int64_t comm) {
  if (comm == no_mpi) return copy(send, send_starts[0], receive, starts[0], counts[0], sent);
  return mpi().alltoallv(send, send_counts, send_starts, sent, receive, counts, starts, received, comm);
}

constexpr orvo_serv_mpi_wrappers make_table() {
  orvo_serv_mpi_wrappers table{};
  table.running = running;
  table.allreduce = allreduce;
  table.barrier = barrier;
  table.bcast = bcast;
  table.comm_free = comm_free;
  table.comm_rank = comm_rank;
  table.comm_size = comm_size;
  table.comm_split = comm_split;
  table.gatherv = gatherv;
  table.recv = recv;
  table.reduce = reduce;
  table.scatterv = scatterv;
  table.send = send;
  table.ssend = ssend;
  table.comm_f2c = comm_f2c;
  table.alltoall = alltoall;
  table.alltoallv = alltoallv;
  return table;
}

}  // namespace
}  // namespace orvo::cluster

const orvo_serv_mpi_wrappers* orvo_serv_get_mpi_wrappers() {
  static constexpr orvo_serv_mpi_wrappers table = orvo::cluster::make_table();
  return &table;
}
