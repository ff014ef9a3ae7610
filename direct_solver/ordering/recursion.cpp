// The recursion of nested dissection: by a group of threads that divides, on one thread, or forking into nested regions
// of two.
#include <cmath>
#include <limits>

#include "direct_solver/ordering/dissection.hpp"
#include "direct_solver/ordering/separator.hpp"
#include "orvo/pds_analysis.h"
#include "services/team.hpp"

namespace orvo::pds {
namespace {

/// Pair `slot` = the `count` numbers below `last`
template <class I>
void record(const dissection<I>& job, int64_t slot, int64_t count, int64_t last) {
  // Both ends count: with last 10 and count 3 the pair is 7 and 9. A count of 0 gives 10 and 9, an
  // empty range.
  job.ranges[2 * slot] = static_cast<I>(last - count);
  job.ranges[2 * slot + 1] = static_cast<I>(last - 1);
}

/// Allows nested regions for the span of a scope, if it is asked to.
class nested_regions {
 public:
  explicit nested_regions(bool allow) : allow_(allow) {
    if (allow_) omp_set_max_active_levels(std::numeric_limits<int>::max());
  }
  ~nested_regions() {
    if (allow_) omp_set_max_active_levels(before_);
  }
  // A copy would set the old limit a second time, perhaps while the first object still needs the
  // raised one.
  nested_regions(const nested_regions&) = delete;

 private:
  bool allow_;
  // The initializer runs before the constructor's body, so this holds the limit from before it was
  // raised.
  int before_ = omp_get_max_active_levels();
};

/// Sets the sides and the separator of a graph.
template <class I>
ordering_status separate(const orvo_pds_metis_ctrl<I>& control, owned_graph<I>& graph, float balance,
                         const thread_group& threads) {
  const int64_t n = graph.vertex_count;
  // The list of a vertex ends where that of the next one begins, so the ends are the same array,
  // one further on.
  const graph_view<I> view{n, graph.xadj, graph.xadj + 1, graph.adjncy, graph.weights};
  cut found;
  if (const ordering_status status = find_separator(control, view, balance, found, threads)) return status;
  // One block for two arrays of n: the sides, then the separator, which could at worst hold all
  // vertices.
  graph.refinement_storage = static_cast<I*>(orvo_serv_malloc(2 * n * sizeof(I), 64));
  if (!graph.refinement_storage) return ordering_no_memory;
  graph.side = graph.refinement_storage;
  graph.separator = graph.side + n;
  graph.separator_count = 0;
  // The separator is listed by rising vertex number, and bisect numbers it in this order.
  for (I v = 0; v < n; ++v) {
    graph.side[v] = found.sides[v];
    if (found.sides[v] == in_separator) graph.separator[graph.separator_count++] = v;
  }
  return ordered;
}

/// A whole part has got its numbers.
template <class I>
void close_whole(const dissection<I>& job, graph_part<I>& part) {
  // Read before consume(), as the range needs it. With domains 0 nothing is recorded, for the leaf
  // above has already recorded the whole range. A part with several domains that is ordered whole
  // puts all its numbers into its separator's pair.
  const int64_t n = part.graph.vertex_count;
  const part_place& place = part.place;
  if (place.domains > 0 && n > 0)
    record(job, place.domains == 1 ? place.first_leaf : place.separator_base + 1, n, place.last);
  part.graph.consume();
}

/// Whether a separator is so much larger than that of a cube, n^(2/3), that dissection only adds fill: random graphs
/// and those with a few hubs have no good cut. Difference formulas that reach r points give a vertex of the cube 6 r
/// neighbours, and a separator r layers.
template <class I>
bool is_poor_cut(const owned_graph<I>& graph) {
  constexpr double times_a_cube = 2;
  const auto vertices = static_cast<double>(graph.vertex_count);
  // An empty graph gives 0/0 here, which compares false, so std::max keeps its first argument, 1.
  const double layers = std::max(1.0, static_cast<double>(graph.xadj[graph.vertex_count]) / (6 * vertices));
  // A grid with 6 neighbours a vertex has one layer. For 8000 vertices n^(2/3) is 400, so a
  // separator of more than 800 is poor.
  return vertices > 1000 &&
         static_cast<double>(graph.separator_count) > times_a_cube * layers * std::pow(vertices, 2.0 / 3);
}

/// Orders a part without a good cut by minimum degree, if that promises clearly less work: a dissection would eliminate
/// the separator as a dense block, and more before it. Columns that move behind their leaders afterwards spoil an order
/// by minimum degree more.
template <class I>
bool order_without_cut(const dissection<I>& job, graph_part<I>& part) {
  constexpr double times_the_block = 2;
  const auto separator = static_cast<double>(part.graph.separator_count);
  double operations = 0;
  // If minimum degree fails, that isn't an error: the part is dissected after all. The operations
  // are compared below.
  if (!is_poor_cut(part.graph) || orvo_pds_amdorder(part.graph, job.order, part.place.last, &operations)) return false;
  // A dense block of s columns counts as s^3/6. For s = 900 that is 121.5 million, so up to 243
  // million operations are accepted. Beyond that the part is still dissected, and gets its numbers
  // from there.
  if (operations > times_the_block * std::pow(separator, 3) / 6) return false;
  close_whole(job, part);
  return true;
}

}  // namespace

// Cuts a part in two and numbers its separator, or orders it whole if the cut is poor. The graph
// of the part is used up when this succeeds.
template <class I>
ordering_status bisect(orvo_pds_metis_ctrl<I>& control, const dissection<I>& job, graph_part<I>& whole,
                       graph_part<I>& left, graph_part<I>& right, const thread_group& threads) {
  owned_graph<I>& graph = whole.graph;
  const part_place place = whole.place;
  // A leaf records its range before it is cut, since its halves get domains 0 and record nothing.
  if (place.domains == 1 && graph.vertex_count > 0) record(job, place.first_leaf, graph.vertex_count, place.last);

  const bool timed = (control.debug_level & 1) != 0;
  if (timed) control.timers[separator_timer] -= omp_get_wtime();
  ordering_status status = separate(control, graph, job.balance, threads);
  // Stopped before the status is looked at, so that a failure doesn't leave the timer with a start
  // time taken off.
  if (timed) control.timers[separator_timer] += omp_get_wtime();
  if (status) return status;

  // Left and right then stay as the caller made them, and dissect still goes on to order these
  // empty parts.
  if (order_without_cut(job, whole)) return ordered;
  const int64_t separator = graph.separator_count;
  // The separator gets the highest numbers of the part, so it is eliminated last: with last 100
  // and three vertices, 99, 98 and 97.
  for (int64_t i = 0; i < separator; ++i)
    job.order[graph.label[graph.separator[i]]] = static_cast<I>(place.last - 1 - i);
  ordering_status made[2];
  // Members take sides in strides of the group's size: one thread splits off both, and of a larger
  // group the first two members take one each.
  threads.each([&](int64_t member) {
    for (int64_t side = member; side < 2; side += threads.size())
      made[side] = orvo_pds_metis_splitgraphorder(graph, static_cast<bisection_side>(side),
                                                  side == left_side ? left.graph : right.graph);
  });
  // Both splits read the graph, so it goes after them, and before the check, so that it is used up
  // on failure too.
  graph.consume();
  if (made[left_side] || made[right_side]) return made[left_side] ? made[left_side] : made[right_side];

  // Say a part has 4 domains, first leaf 0 and separator base 3. Its separator is pair 4. The left
  // half gets leaves 0 and 1 and base 4, so its separator is pair 5; the right half gets leaves 2
  // and 3 and base 5, so pair 6.
  const int64_t half = place.domains / 2;
  if (place.separator_base > 0 && half > 0) record(job, place.separator_base + 1, separator, place.last);
  const bool above_leaves = half >= 2;
  // From the top down come separator, right part and left part. With last 100, a separator of 10
  // and a right part of 50, the right part ends below 90 and the left one below 40.
  const int64_t below = place.last - separator;
  right.place = {below, place.first_leaf + half, half, above_leaves ? place.separator_base + half : -1};
  left.place = {below - right.graph.vertex_count, place.first_leaf, half, above_leaves ? place.separator_base + 1 : -1};
  return ordered;
}

// After the cut there are three ways on: a group of several threads divides, a lone thread forks a
// region of two, or it orders both parts itself.
template <class I>
ordering_status dissect(orvo_pds_metis_ctrl<I>& control, const dissection<I>& job, graph_part<I>& whole,
                        const thread_group& threads, nesting nested) {
  graph_part<I> left, right;
  if (const ordering_status status = bisect(control, job, whole, left, right, threads)) return status;
  if (threads.size() > 1) {
    // The halves work at the same time, so they need a control of their own.
    orvo_pds_metis_ctrl<I> controls[] = {control, control};
    ordering_status status[2];
    threads.halves([&](int side, const thread_group& half) {
      graph_part<I>& part = side == 0 ? right : left;
      // A half of one thread leaves its part on the list, if there is one that takes it, and
      // otherwise orders it at once. Errors of a listed part show up in the status of the list.
      const bool waits = half.size() == 1 && job.parts && job.parts->add(part);
      status[side] = waits ? ordered : order_part(controls[side], job, part, half);
    });
    return status[1] ? status[1] : status[0];
  }

  // Rounded down to a power of two, as regions fork in twos; a negative number counts as 0.
  const auto forks = static_cast<int64_t>(std::bit_floor(static_cast<uint64_t>(std::max<int64_t>(nested.threads, 0))));
  // With 6 threads forks is 4. The multiplier goes 1, 2, 4, 5 and stays at 5: the first two levels
  // fork, and the cap keeps it from growing without end.
  const nesting next{std::min(2 * nested.multiplier, forks + 1), forks};
  if (nested.multiplier >= forks) {
    if (const ordering_status status = order_part(control, job, right, threads, next)) return status;
    return order_part(control, job, left, threads, next);
  }

  // The outermost fork raises the limit for all regions inside it, and it is restored on return,
  // when they have ended.
  const nested_regions allowed(nested.multiplier == 1);
  orvo_pds_metis_ctrl<I> left_control = control;
  ordering_status left_status = ordered, right_status = ordered;
  // Threads without a part would wait for this region, and the regions inside it need their cores.
  run_foreign(2, [&](int64_t t, int64_t team) {
    // In a team of one, both conditions hold for the same thread, which then orders both parts.
    if (t == 0) right_status = order_part(control, job, right, threads, next);
    if (t == team - 1) left_status = order_part(left_control, job, left, threads, next);
  });
  return left_status ? left_status : right_status;
}

// Orders a part whole if it is small, a net or narrow. If `done` is false and there is no error,
// nothing has been ordered, and the caller must cut the part.
template <class I>
ordering_status order_by_minimum_degree(const dissection<I>& job, graph_part<I>& part, bool& done) {
  constexpr double edges_of_a_net = 1.25;  // for each vertex; a tree has one, and a grid two
  const owned_graph<I>& graph = part.graph;
  done = part.small();
  if (!done && graph.vertex_count <= job.largest_piece) {
    // Vertices without neighbours, as of fixed unknowns, don't make a mesh a net.
    int64_t linked = 0;
    for (I v = 0; v < graph.vertex_count; ++v) linked += graph.xadj[v] < graph.xadj[v + 1];
    // The lists hold an edge twice, hence the 2. For 1000 linked vertices the bound is 2500
    // entries: a tree has 1998, a large grid nearly 4000.
    done = graph.xadj[graph.vertex_count] < 2 * edges_of_a_net * linked;
    const graph_view<I> view{graph.vertex_count, graph.xadj, graph.xadj + 1, graph.adjncy, graph.weights};
    // The search costs more than counting, so it comes last. It returns false if it had no memory,
    // and its answer goes to `done`.
    if (!done && !look_for_narrow_levels(view, done)) return ordering_no_memory;
  }
  if (!done) return ordered;

  ordering_status status = ordered;
  if (part.small())
    orvo_pds_metis_mmdorder(graph, job.order, part.place.last);
  else
    status = orvo_pds_amdorder(graph, job.order, part.place.last);
  // This uses up the graph, also after a failure, so `graph` must not be read from here on.
  close_whole(job, part);
  return status;
}

// The step of the recursion: it ends where minimum degree has ordered the part or failed, and
// otherwise dissect calls back for both halves.
template <class I>
ordering_status order_part(orvo_pds_metis_ctrl<I>& control, const dissection<I>& job, graph_part<I>& part,
                           const thread_group& threads, nesting nested) {
  bool done;
  const ordering_status status = order_by_minimum_degree(job, part, done);
  return status || done ? status : dissect(control, job, part, threads, nested);
}

// The C entry takes over the caller's graph and starts with a cut, without trying minimum degree
// first. It runs as a group of one, so threads come in by forking alone. `error` is written on
// failure only, so the caller must set it beforehand.
#define EXPORT(copy, I)                                                                                                \
  template ordering_status bisect(orvo_pds_metis_ctrl<I>&, const dissection<I>&, graph_part<I>&, graph_part<I>&,       \
                                  graph_part<I>&, const thread_group&);                                                \
  template ordering_status dissect(orvo_pds_metis_ctrl<I>&, const dissection<I>&, graph_part<I>&, const thread_group&, \
                                   nesting);                                                                           \
  template ordering_status order_by_minimum_degree(const dissection<I>&, graph_part<I>&, bool&);                       \
  template ordering_status order_part(orvo_pds_metis_ctrl<I>&, const dissection<I>&, graph_part<I>&,                   \
                                      const thread_group&, nesting);                                                   \
  extern "C" ORVO_API void orvo_pds_##copy##metis_mlevelnesteddissection_zovuvod(                                      \
      void* control, void* graph, I* order, float balance, I last, I* ranges, I first_leaf, I domains, I multiplier,   \
      I threads, I separator_base, I* error) {                                                                         \
    graph_part<I> whole;                                                                                               \
    whole.graph.take(*static_cast<orvo_pds_metis_graph<I>*>(graph));                                                   \
    whole.place = {last, first_leaf, domains, separator_base};                                                         \
    auto& parameters = *static_cast<orvo_pds_metis_ctrl<I>*>(control);                                                 \
    ordering_status status;                                                                                            \
    thread_group::alone([&](const thread_group& one) {                                                                 \
      status = dissect<I>(parameters, {order, ranges, balance, largest_piece(whole.graph.vertex_count, domains)},      \
                          whole, one, {multiplier, threads});                                                          \
    });                                                                                                                \
    if (status) *error = status;                                                                                       \
  }
ORVO_PDS_FOR_EACH_INDEX(EXPORT)

}  // namespace orvo::pds
