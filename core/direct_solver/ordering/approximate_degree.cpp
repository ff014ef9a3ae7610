// Minimum degree for graphs of any size: all that touches AMD (Amestoy, Davis and Duff 1996).
#include <amd.h>

#include <algorithm>
#include <limits>

#include "core/direct_solver/ordering/ordering.hpp"
#include "core/serv/work_buffer.hpp"

namespace orvo::pds {
namespace {

// Its inner routine takes all memory from its caller. The arguments are those of AMD's documentation, in order.
constexpr auto run_amd(int32_t) { return amd_2; }
constexpr auto run_amd(int64_t) { return amd_l2; }
static_assert(sizeof(SuiteSparse_long) == sizeof(int64_t));

}  // namespace

template <class I>
ordering_status orvo_pds_amdorder(const owned_graph<I>& graph, I* order, int64_t last, double* operations) {
  const int64_t n = graph.vertex_count, entries = graph.xadj[n];
  const int64_t room = entries + entries / 5 + n + 1;  // a fifth more than it must have, for its speed
  if (room > std::numeric_limits<I>::max()) return ordering_too_large;
  constexpr int64_t arrays = 9;
  const work_buffer<I> memory(arrays * (n + 1) + room);
  if (!memory) return ordering_no_memory;
  const auto array = [&](int64_t number) { return memory.data() + number * (n + 1); };
  I* const start = array(0);
  I* const length = array(1);
  I* const vertex_at = array(4);
  I* const lists = array(arrays);
  for (int64_t v = 0; v < n; ++v) {
    start[v] = graph.xadj[v];
    length[v] = graph.xadj[v + 1] - graph.xadj[v];
  }
  std::copy_n(graph.adjncy, entries, lists);

  double control[AMD_CONTROL], info[AMD_INFO];
  amd_defaults(control);
  run_amd(I{})(static_cast<I>(n), start, lists, length, static_cast<I>(room), static_cast<I>(entries), array(2),
               array(3), vertex_at, array(5), array(6), array(7), array(8), control, info);
  for (int64_t place = 0; place < n; ++place) order[graph.label[vertex_at[place]]] = static_cast<I>(last - n + place);
  if (operations) *operations = info[AMD_NMULTSUBS_LDL];
  return ordered;
}

template ordering_status orvo_pds_amdorder(const owned_graph<int32_t>&, int32_t*, int64_t, double*);
template ordering_status orvo_pds_amdorder(const owned_graph<int64_t>&, int64_t*, int64_t, double*);

}  // namespace orvo::pds
