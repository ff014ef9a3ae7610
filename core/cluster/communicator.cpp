#include "core/cluster/communicator.hpp"

#include <algorithm>
#include <cstring>

#include "core/cluster/test_answers.hpp"
#include "core/range.hpp"

namespace orvo::cluster {
namespace {

/// A long reduction in one call is some twenty times as slow as in pieces that stay in the cache.
constexpr int64_t reduction_bytes = 128 << 10;
/// With more ranks the 32-bit counts of a collective would not fit the stack; it then goes pair by pair.
constexpr int most_ranks_at_once = 1024;

const orvo_serv_mpi_wrappers& mpi() { return *orvo_serv_get_mpi_wrappers(); }

template <class Bytes>
auto advanced(Bytes* data, int64_t elements, orvo_serv_mpi_type type) {
  using byte = std::conditional_t<std::is_const_v<Bytes>, const char, char>;
  return static_cast<byte*>(data) + elements * bytes_of(type);
}

/// Calls move(first element, count) for each chunk of a message.
template <class Move>
void in_chunks(int64_t count, int64_t longest, Move&& move) {
  in_blocks({0, count}, std::min(longest, orvo_cluster_seam.chunk),
            [&](range some) { move(some.first, static_cast<int32_t>(some.size())); });
}

/// A layout as MPI takes it
struct narrow_parts {
  int32_t counts[most_ranks_at_once], starts[most_ranks_at_once];

  /// False if it doesn't fit one call
  bool take(parts layout, int ranks) {
    if (ranks > most_ranks_at_once) return false;
    for (int r = 0; r < ranks; ++r) {
      const int64_t start = layout.counts[r] > 0 ? layout.starts[r] : 0;
      if (layout.counts[r] > orvo_cluster_seam.chunk || start + layout.counts[r] > INT32_MAX) return false;
      counts[r] = static_cast<int32_t>(layout.counts[r]);
      starts[r] = static_cast<int32_t>(start);
    }
    return true;
  }
};

void copy(const void* from, void* to, int64_t count, orvo_serv_mpi_type type) {
  if (count > 0) memmove(to, from, count * bytes_of(type));
}

}  // namespace

communicator::communicator(int64_t handle) : handle_(static_cast<orvo_pds_comm>(handle)) {
  mpi().comm_rank(handle_, &rank_);
  mpi().comm_size(handle_, &size_);
}

communicator communicator::from_number(int32_t number) { return communicator(mpi().comm_f2c(number)); }

owned_communicator communicator::split(int colour) const {
  int64_t part = 0;
  mpi().comm_split(handle_, colour, 0, &part);
  return owned_communicator(part);
}

owned_communicator::~owned_communicator() {
  int64_t freed = handle();
  mpi().comm_free(&freed);
}

void communicator::barrier() const { mpi().barrier(handle_); }

int64_t communicator::total(int64_t value) const {
  allreduce(&value, &value, 1);
  return value;
}

int64_t communicator::least(int64_t value) const {
  mpi().allreduce(&value, &value, 1, orvo_serv_mpi_int64, orvo_serv_mpi_min, handle_);
  return value;
}

void communicator::bcast(void* data, int64_t count, type element, int root) const {
  in_chunks(count, count,
            [&](int64_t at, int32_t some) { mpi().bcast(advanced(data, at, element), some, element, root, handle_); });
}

void communicator::reduce(const void* terms, void* sum, int64_t count, type element, int root) const {
  in_chunks(count, reduction_bytes / bytes_of(element), [&](int64_t at, int32_t some) {
    void* target = rank_ == root ? advanced(sum, at, element) : nullptr;
    mpi().reduce(advanced(terms, at, element), target, some, element, orvo_serv_mpi_sum, root, handle_);
  });
}

void communicator::allreduce(const void* terms, void* sum, int64_t count, type element) const {
  in_chunks(count, reduction_bytes / bytes_of(element), [&](int64_t at, int32_t some) {
    mpi().allreduce(advanced(terms, at, element), advanced(sum, at, element), some, element, orvo_serv_mpi_sum,
                    handle_);
  });
}

void communicator::send(const void* data, int64_t count, type element, int target, tag label) const {
  in_chunks(count, count, [&](int64_t at, int32_t some) {
    mpi().send(advanced(data, at, element), some, element, target, static_cast<int32_t>(label), handle_);
  });
}

void communicator::recv(void* data, int64_t count, type element, int source, tag label) const {
  in_chunks(count, count, [&](int64_t at, int32_t some) {
    mpi().recv(advanced(data, at, element), some, element, source, static_cast<int32_t>(label), handle_, nullptr);
  });
}

void communicator::gatherv(const void* mine, int64_t count, void* all, parts layout, type element, int root) const {
  narrow_parts narrow;
  if (!agree(rank_ == root && !narrow.take(layout, size_))) {
    if (rank_ == root) count = std::min(count, layout.counts[root]);
    mpi().gatherv(mine, static_cast<int32_t>(count), element, all, narrow.counts, narrow.starts, element, root,
                  handle_);
    return;
  }
  if (rank_ != root) return send(mine, count, element, root, tag::pairwise);
  for (int r = 0; r < size_; ++r) {
    if (layout.counts[r] == 0) continue;
    void* part = advanced(all, layout.starts[r], element);
    if (r == root)
      copy(mine, part, count, element);
    else
      recv(part, layout.counts[r], element, r, tag::pairwise);
  }
}

void communicator::scatterv(const void* all, parts layout, void* mine, int64_t count, type element, int root) const {
  narrow_parts narrow;
  if (!agree(rank_ == root && !narrow.take(layout, size_))) {
    if (rank_ == root) count = std::min(count, layout.counts[root]);
    mpi().scatterv(all, narrow.counts, narrow.starts, element, mine, static_cast<int32_t>(count), element, root,
                   handle_);
    return;
  }
  if (rank_ != root) return recv(mine, count, element, root, tag::pairwise);
  for (int r = 0; r < size_; ++r) {
    if (layout.counts[r] == 0) continue;
    const void* part = advanced(all, layout.starts[r], element);
    if (r == root)
      copy(part, mine, count, element);
    else
      send(part, layout.counts[r], element, r, tag::pairwise);
  }
}

void communicator::alltoallv(const void* sent, parts to, void* received, parts from, type element) const {
  narrow_parts out, in;
  if (!agree(!out.take(to, size_) || !in.take(from, size_))) {
    // MPI takes two null buffers for one and the same, and refuses that.
    int64_t nothing;
    mpi().alltoallv(sent ? sent : &nothing, out.counts, out.starts, element, received, in.counts, in.starts, element,
                    handle_);
    return;
  }
  // All ranks meet their partners in ascending order, and the lower of a pair sends first: no wait goes in a circle.
  for (int r = 0; r < size_; ++r) {
    const void* given = advanced(sent, to.counts[r] > 0 ? to.starts[r] : 0, element);
    void* taken = advanced(received, from.counts[r] > 0 ? from.starts[r] : 0, element);
    if (r == rank_) copy(given, taken, to.counts[r], element);
    if (r > rank_) send(given, to.counts[r], element, r, tag::pairwise);
    if (r != rank_) recv(taken, from.counts[r], element, r, tag::pairwise);
    if (r < rank_) send(given, to.counts[r], element, r, tag::pairwise);
  }
}

template <class I>
void split_levels(const communicator& comm, const I* tree_ranks, int64_t leaves, int64_t* handles) {
  for (int64_t level = 0, nodes = leaves; nodes >= 1; ++level, nodes /= 2) {
    int colour = 0;
    for (int64_t node = nodes - 1; node < 2 * nodes - 1; ++node)
      if (tree_ranks[2 * node] <= comm.rank() && comm.rank() <= tree_ranks[2 * node + 1])
        colour = static_cast<int>(node + 1);
    handles[level] = comm.split(colour).release();
  }
}
template void split_levels(const communicator&, const int32_t*, int64_t, int64_t*);
template void split_levels(const communicator&, const int64_t*, int64_t, int64_t*);

void free_levels(int64_t* handles, int64_t levels) {
  for (int64_t level = 0; level < levels; ++level) {
    if (handles[level] != 0) mpi().comm_free(&handles[level]);
    handles[level] = 0;
  }
}

}  // namespace orvo::cluster
