// The values into the pieces of all ranks. A row of a leaf goes to the rank that holds the leaf; the rows of the top of
// the tree go to all, by way of rank 0. Here pair P - 1 - r of domain_bounds holds the leaves of rank r, and pair P the
// top.
#include "cluster_solver/values/load.hpp"
#include "core/cluster/part_table.hpp"

namespace orvo::cluster {
namespace {

template <class T, class I>
class row_traffic {
 public:
  row_traffic(const structure<I>& s, const communicator& comm, const whole_rows<T, I>& rows)
      : s_(s), comm_(comm), rows_(rows), out_(comm.size()), in_(comm.size()) {}

  /// Fills g_values.
  bool run() {
    T* next = static_cast<T*>(s_.g_values);
    return !comm_.agree(!out_ || !in_) && exchange_leaves(next) && share_top(next);
  }

 private:
  range positions_of(int64_t pair) const {
    const range supernodes = pds::load_pair(s_.domain_bounds, pair);
    return columns_in(structure_of(s_), {supernodes.first + 1, supernodes.last + 1});
  }
  range leaves_of(int rank) const { return positions_of(s_.num_domains - 1 - rank); }

  /// counts[r] = the values that rank r has in the rows at some positions
  void count_by_owner(range positions, int64_t* counts) const {
    std::fill_n(counts, comm_.size(), 0);
    for (int64_t k = positions.first; k < positions.last; ++k) counts[s_.owner[k]] += rows_.length(s_.perm[k]);
  }

  /// The values of this rank's rows among some positions; they are copied to `packed` unless that is null.
  int64_t pack(range positions, T* packed) const {
    int64_t count = 0;
    for (int64_t k = positions.first; k < positions.last; ++k) {
      if (s_.owner[k] != comm_.rank()) continue;
      if (packed) std::copy_n(rows_.begin(s_.perm[k]), rows_.length(s_.perm[k]), packed + count);
      count += rows_.length(s_.perm[k]);
    }
    return count;
  }

  /// Appends the rows at some positions: this rank's own, and those that came from the others as in_ says.
  void unpack(range positions, const T* received, T*& next) {
    for (int64_t k = positions.first; k < positions.last; ++k) {
      const I row = s_.perm[k], owner = s_.owner[k];
      const T* values = owner == comm_.rank() ? rows_.begin(row) : received + in_.starts()[owner];
      next = std::copy_n(values, rows_.length(row), next);
      in_.starts()[owner] += rows_.length(row);
    }
  }

  bool exchange_leaves(T*& next) {
    const int me = comm_.rank();
    for (int r = 0; r < comm_.size(); ++r) out_.counts()[r] = r == me ? 0 : pack(leaves_of(r), nullptr);
    count_by_owner(leaves_of(me), in_.counts());
    in_.counts()[me] = 0;
    const work_buffer<T> sent(out_.pack()), received(in_.pack());
    if (comm_.agree(!sent || !received)) return false;

    for (int r = 0; r < comm_.size(); ++r)
      if (r != me) pack(leaves_of(r), &sent[out_.starts()[r]]);
    comm_.alltoallv(sent.data(), out_, received.data(), in_);
    unpack(leaves_of(me), received.data(), next);
    return true;
  }

  bool share_top(T* const top) {
    const range positions = positions_of(s_.num_domains);
    const bool root = comm_.rank() == 0;
    count_by_owner(positions, in_.counts());
    const int64_t own = std::exchange(in_.counts()[0], 0), others = in_.pack();
    const work_buffer<T> buffer(root ? others : in_.counts()[comm_.rank()]);
    if (comm_.agree(!buffer)) return false;

    comm_.gatherv(buffer.data(), root ? 0 : pack(positions, buffer.data()), buffer.data(), in_);
    T* next = top;
    if (root) unpack(positions, buffer.data(), next);
    comm_.bcast(top, own + others);
    return true;
  }

  const structure<I>& s_;
  const communicator& comm_;
  const whole_rows<T, I> rows_;
  part_table out_, in_;
};

template <class T, class I>
int32_t orvo_cpds_copy_a2l_value(structure<I>& s) {
  const communicator comm(s.comm);
  take_thread_budget(s);
  if (!row_traffic<T, I>(s, comm, complete_rows<T>(s, comm, s.num_threads)).run()) return status_no_memory;

  const rank_pieces mine = rank_pieces::of(structure_of(s), s.full_rows, s.panel_bounds, s.num_levels, comm.rank(), 0);
  if (comm.agree(!allocate_factor<T>(s, comm.rank(), mine))) return status_no_memory;
  place_values<T>(s, mine, s.num_threads);
  return 0;
}

}  // namespace

#define EXPORT(infix, R, C, I) ORVO_CPDS_EXPORT_FOR_VALUES(infix, copy_a2l_value, R, C, I)
ORVO_PDS_FOR_EACH_COPY(EXPORT)

}  // namespace orvo::cluster
