// The ranks that work together, and all the messages between them. Counts are 64 bits wide: long messages go in chunks.
// No call allocates, so none can fail. Only the thread that entered the library makes them.
//
// The rule that keeps ranks from waiting for ever: allocate, then agree(failed), then talk. No rank leaves between two
// collectives unless an agreement has told them all.
#pragma once

#include <complex>
#include <type_traits>
#include <utility>

#include "core/cluster/mpi_table.hpp"

namespace orvo::cluster {

/// Every point-to-point message bears one of these.
enum class tag : int32_t {
  child_graph = 14,
  panel_bounds = 17,
  tree_ranks = 18,
  right_hand_side = 62,
  length = 77,
  counts = 78,
  entries = 79,
  status = 97,
  pairwise = 99  // the communicator's own, when it takes a collective apart
};

template <class T>
inline constexpr orvo_serv_mpi_type type_code = [] {
  if constexpr (std::is_same_v<T, float>) return orvo_serv_mpi_float;
  if constexpr (std::is_same_v<T, double>) return orvo_serv_mpi_double;
  if constexpr (std::is_same_v<T, std::complex<float>>) return orvo_serv_mpi_complex8;
  if constexpr (std::is_same_v<T, std::complex<double>>) return orvo_serv_mpi_complex16;
  if constexpr (std::is_same_v<T, int32_t>) return orvo_serv_mpi_int32;
  if constexpr (std::is_same_v<T, int64_t>) return orvo_serv_mpi_int64;
}();

/// Where the part of each rank lies in a buffer: counts[r] elements from element starts[r] on
struct parts {
  const int64_t* counts = nullptr;
  const int64_t* starts = nullptr;
};

class owned_communicator;

/// Borrows its handle, and is cheap to copy. By default it is this process alone, without MPI.
class ORVO_CORE_API communicator {
 public:
  communicator() = default;
  explicit communicator(int64_t handle);
  static communicator from_number(int32_t number);

  orvo_pds_comm handle() const { return handle_; }
  int32_t number() const { return handle_ == no_mpi ? no_mpi : handle_ - 1; }
  int rank() const { return rank_; }
  int size() const { return size_; }

  /// The ranks of each colour (0 or more) get a communicator of their own, in their present order.
  owned_communicator split(int colour) const;
  void barrier() const;

  /// How many ranks have failed; on all of them
  int64_t agree(bool failed) const { return total(failed ? 1 : 0); }
  /// The lowest rank that has failed, or size(); on all of them
  int first_failed(bool failed) const { return static_cast<int>(least(failed ? rank_ : size_)); }
  /// Over the values of all ranks; on all of them
  int64_t total(int64_t value) const;
  int64_t least(int64_t value) const;
  int64_t greatest(int64_t value) const { return -least(-value); }

  template <class T>
  void bcast(T* data, int64_t count, int root = 0) const {
    bcast(data, count, type_code<T>, root);
  }
  /// A plain record as it lies in memory
  template <class Record>
  void bcast_record(Record& record, int root = 0) const {
    static_assert(std::is_trivially_copyable_v<Record> && sizeof(Record) % sizeof(int32_t) == 0);
    bcast(&record, sizeof(Record) / sizeof(int32_t), orvo_serv_mpi_int32, root);
  }
  /// Rank r has filled all[start(r) .. start(r + 1)); afterwards every rank has all of it.
  template <class T, class Start>
  void share(T* all, Start&& start) const {
    for (int r = 0; r < size_; ++r) bcast(all + start(r), start(r + 1) - start(r), r);
  }

  /// sum = the sum of all ranks' `terms`, on the root; the others' `sum` is not used. It may be `terms` itself.
  template <class T>
  void reduce(const T* terms, T* sum, int64_t count, int root = 0) const {
    reduce(terms, sum, count, type_code<T>, root);
  }
  /// The same on all ranks
  template <class T>
  void allreduce(const T* terms, T* sum, int64_t count) const {
    allreduce(terms, sum, count, type_code<T>);
  }

  /// Both sides must know the count. Nothing travels if it is 0.
  template <class T>
  void send(const T* data, int64_t count, int target, tag label) const {
    send(data, count, type_code<T>, target, label);
  }
  template <class T>
  void recv(T* data, int64_t count, int source, tag label) const {
    recv(data, count, type_code<T>, source, label);
  }

  /// `all` and `layout` are read on the root only. Its own part stays where it is if its count is 0 on either side.
  template <class T>
  void gatherv(const T* mine, int64_t count, T* all, parts layout, int root = 0) const {
    gatherv(mine, count, all, layout, type_code<T>, root);
  }
  template <class T>
  void scatterv(const T* all, parts layout, T* mine, int64_t count, int root = 0) const {
    scatterv(all, layout, mine, count, type_code<T>, root);
  }
  /// One element from every rank to every rank
  template <class T>
  void alltoall(const T* sent, T* received) const {
    orvo_serv_get_mpi_wrappers()->alltoall(sent, 1, type_code<T>, received, 1, type_code<T>, handle_);
  }
  template <class T>
  void alltoallv(const T* sent, parts to, T* received, parts from) const {
    alltoallv(sent, to, received, from, type_code<T>);
  }
  /// all[r] = rank r's value, on every rank
  template <class T>
  void allgather(T value, T* all) const {
    for (int r = 0; r < size_; ++r) all[r] = r == rank_ ? value : T(0);
    allreduce(all, all, size_);
  }

 private:
  using type = orvo_serv_mpi_type;
  void bcast(void* data, int64_t count, type, int root) const;
  void reduce(const void* terms, void* sum, int64_t count, type, int root) const;
  void allreduce(const void* terms, void* sum, int64_t count, type) const;
  void send(const void* data, int64_t count, type, int target, tag) const;
  void recv(void* data, int64_t count, type, int source, tag) const;
  void gatherv(const void* mine, int64_t count, void* all, parts, type, int root) const;
  void scatterv(const void* all, parts, void* mine, int64_t count, type, int root) const;
  void alltoallv(const void* sent, parts to, void* received, parts from, type) const;

  orvo_pds_comm handle_ = no_mpi;
  int32_t rank_ = 0, size_ = 1;
};

/// Frees its handle. That is a collective call: all its ranks let go at the same point of their messages.
class ORVO_CORE_API owned_communicator : public communicator {
 public:
  owned_communicator() = default;
  explicit owned_communicator(int64_t handle) : communicator(handle) {}
  owned_communicator(owned_communicator&& other) noexcept { swap(other); }
  owned_communicator& operator=(owned_communicator&& other) noexcept {
    swap(other);
    return *this;
  }
  ~owned_communicator();

  /// Hands the handle over.
  int64_t release() { return std::exchange<communicator>(*this, {}).handle(); }

 private:
  void swap(owned_communicator& other) { std::swap<communicator>(*this, other); }
};

/// handles[l] = a new communicator of the ranks that share this rank's node on level l of a tree with `leaves` leaves,
/// for l = 0 .. log2(leaves). `tree_ranks` is the heap of (first, last) ranks. Ranks in no node of a level share one
/// too.
template <class I>
ORVO_CORE_API void split_levels(const communicator& comm, const I* tree_ranks, int64_t leaves, int64_t* handles);
/// Frees those that are not 0, and sets them to 0.
ORVO_CORE_API void free_levels(int64_t* handles, int64_t levels);

}  // namespace orvo::cluster
