// The distributed analysis against dense elimination, and the values in every rank's storage
#include "front/cluster/structure_road.hpp"

#include "cluster_solver/rank_factor.hpp"
#include "tests/support/solver/cluster_system.hpp"

namespace orvo::cluster {
namespace {

using namespace orvo::test;

/// A grid of which some rows have no diagonal entry
template <class T>
sparse_system<T> holed_grid(orvo_solver_kind kind, int64_t side) {
  sparse_system<T> a = random_grid<T>(kind, side);
  for (int64_t i = 3; i < a.n(); i += 7) a.rows[i].erase(i);
  return a;
}

/// filled[c][r], r >= c: whether L has an entry there
template <class T, class I>
std::vector<std::vector<char>> eliminate(const sparse_system<T>& a, const structure<I>& s) {
  std::vector filled(s.n, std::vector<char>(s.n));
  for (I i = 0; i < s.n; ++i) {
    filled[i][i] = 1;
    // The pattern is taken as symmetric: an entry marks the lower triangle whichever side of the
    // diagonal it is on. Places 5 and 2 mark filled[2][5].
    for (const auto& [j, value] : a.rows[i])
      filled[std::min(s.iperm[i], s.iperm[j])][std::max(s.iperm[i], s.iperm[j])] = 1;
  }
  // Column c passes its rows from k on to each later column k where it has an entry. c must go
  // upwards, as a column needs the fill of all earlier ones before it passes on its own. Entries
  // (1, 0) and (2, 0) give (2, 1).
  for (I c = 0; c < s.n; ++c)
    for (I k = c + 1; k < s.n; ++k)
      for (I r = k; r < s.n && filled[c][k]; ++r) filled[k][r] |= filled[c][r];
  return filled;
}

template <class T, class I>
void check_symbolic(const sparse_system<T>& a, const structure<I>& s, int64_t widest) {
  const auto filled = eliminate(a, s);
  for (I c = 0; c < s.n; ++c) {
    // The parent is the first row below the diagonal. For a column with none, find leads to n, and
    // the record must say -1.
    const I parent = std::find(filled[c].begin() + c + 1, filled[c].end(), 1) - filled[c].begin();
    EXPECT_EQ(s.parent[c], parent < s.n ? parent : -1);
  }
  using update = std::pair<I, I>;
  // Updates go only to later supernodes, so sources[k] is complete when the loop comes to k, in
  // ascending order of source.
  std::vector<std::vector<update>> sources(s.nsuper);
  for (I k = 0; k < s.nsuper; ++k) {
    // A supernode has exactly the rows of its columns.
    const I first = s.xsuper[k] - 1, end = s.xsuper[k + 1] - 1;
    std::vector<I> rows;
    // The supernode's own columns come first, as each has its diagonal marked, so rows[end -
    // first] is the first row below the block.
    for (I r = first; r < s.n; ++r)
      if (std::any_of(&filled[first], &filled[end - 1] + 1, [&](const auto& column) { return column[r]; }))
        rows.push_back(r + 1);
    ASSERT_EQ(std::vector<I>(s.lindx + s.xlindx[k] - 1, s.lindx + s.xlindx[k + 1] - 1), rows);
    EXPECT_LE(end - first, widest);
    EXPECT_EQ(s.local_aux_b[k], std::ssize(rows) > end - first ? s.snode[rows[end - first] - 1] : 0);

    std::vector<update> targets, listed;
    // A new target starts where the supernode changes between neighbouring rows, and the length
    // counts from there to the last row. With columns 5 and 6, rows 5 6 9 10 14, and 9 and 10 in
    // one supernode, the lengths are 3 and 1.
    for (I p = end - first; p < std::ssize(rows); ++p) {
      const I target = s.snode[rows[p] - 1] - 1;
      if (target == s.snode[rows[p - 1] - 1] - 1) continue;
      // The outgoing list names a target by its first column, the incoming one names a source by
      // its supernode number.
      targets.push_back({s.xsuper[target], rows.size() - p});
      sources[target].push_back({k + 1, rows.size() - p});
    }
    for (int64_t e = s.upd_out_ptr[k] - 1; e < s.upd_out_ptr[k + 1] - 1; ++e)
      listed.push_back({s.upd_out_col[e], s.upd_out_len[e]});
    EXPECT_EQ(listed, targets);
    listed.clear();
    for (int64_t e = s.upd_in_ptr[k]; e < s.upd_in_ptr[k + 1]; ++e)
      listed.push_back({s.upd_in_src[e], s.upd_in_len[e]});
    EXPECT_EQ(listed, sources[k]);
    EXPECT_EQ(s.nmod[k], std::ssize(listed));
  }
}

/// The pieces of all ranks are the permuted matrix, with zeros elsewhere.
template <class T, class I>
void check_storage(const communicator& comm, const sparse_system<T>& a, const structure<I>& s) {
  const auto mine = factor_of<const T>(s, comm.rank(), comm.size(), 0);
  std::vector<int32_t> holders(s.nsuper);
  int64_t wrong = 0;
  for (I k = 1; k <= s.nsuper; ++k) {
    if (!mine.holds(k)) continue;
    holders[k - 1] = 1;
    const pds::panel_view<const T, I> panel = mine.view_of(k);
    for (int64_t j = 0; j < panel.width; ++j) {
      for (int64_t i = 0; i < panel.height; ++i) {
        // perm leads from a place back to the caller's numbering. list.rows counts from 1, but
        // first_scalar from 0.
        const I row = s.perm[panel.list.rows[i] - 1], column = s.perm[panel.first_scalar + j];
        // Without u, the part above the diagonal must be zero. With u, the diagonal block in l has
        // both triangles.
        if (panel.l[i + j * panel.ldl] != (i < j && !panel.u ? T(0) : a.at(row, column))) ++wrong;
        // u has the entries to the right of the diagonal block, stored transposed, hence the
        // swapped arguments.
        if (panel.u && i >= panel.width && panel.u[i - panel.width + j * panel.ldu] != a.at(column, row)) ++wrong;
      }
    }
  }
  EXPECT_EQ(wrong, 0);
  EXPECT_EQ(s.l_size, mine.size().l);
  // A supernode that no rank holds leaves a 0 here. The loop above can't notice that, as it passes
  // over what this rank lacks.
  comm.allreduce(holders.data(), holders.data(), s.nsuper);
  EXPECT_EQ(holders, std::vector<int32_t>(s.nsuper, 1));
}

template <class T, class I>
void check_road(const communicator& comm, sparse_system<T> a, int threads) {
  SCOPED_TRACE(testing::Message() << "kind " << a.kind << ", n " << a.n() << ", " << threads << " threads");
  const with_threads budget(threads);
  const caller_matrix<T, I> given(a, {1, false, 1});
  const job agreed = job_for(comm, given.description(), threads);
  structure_road<T, I> road(agreed);
  road.panels.width = 12;
  road.analyse(given.description());
  if (comm.rank() == comm.size() - 1) check_symbolic(a, road.record, road.panels.width);

  // The second round loads other values into the same analysis, so anything left from the first
  // would show. Multiplying by -2 is exact, so the values can be compared for equality.
  for (int round = 0; round < 2; ++round) {
    // The caller's array is gone after this statement, so load can only use what take_values has
    // kept.
    road.take_values(caller_matrix<T, I>(a).values.data());
    road.load();
    check_storage(comm, a, road.record);
    for (auto& row : a.rows)
      for (auto& [j, value] : row) value *= -2;
  }
  EXPECT_EQ(comm.total(road.statistics.own_factor_entries), road.statistics.whole.factor_entries);
}

template <class T, class I>
void check_kinds(const communicator& comm) {
  for (const orvo_solver_kind kind : all_kinds) check_road<T, I>(comm, holed_grid<T>(kind, 6), kind % 2 == 0 ? 3 : 1);
}

TEST(structure_road, brings_every_value_to_its_place) {
  on_ranks({-1, 1, 2, 3, 4}, check_kinds<std::complex<double>, int32_t>);
  on_ranks({-1, 3}, [](const communicator& comm) {
    const auto two_kinds = [&]<class T, class I>(T, I) {
      for (const orvo_solver_kind kind : {ORVO_SOLVER_GENERAL, ORVO_SOLVER_HERMITIAN})
        check_road<T, I>(comm, holed_grid<T>(kind, 5), 2);
    };
    two_kinds(double{}, int32_t{});
    two_kinds(double{}, int64_t{});
    two_kinds(float{}, int32_t{});
    two_kinds(float{}, int64_t{});
    two_kinds(std::complex<double>{}, int64_t{});
    two_kinds(std::complex<float>{}, int32_t{});
    two_kinds(std::complex<float>{}, int64_t{});
  });
}

TEST(structure_road, takes_trees_with_empty_nodes) {
  on_ranks({-1, 3, 4}, [](const communicator& comm) {
    for (const orvo_solver_kind kind : {ORVO_SOLVER_GENERAL, ORVO_SOLVER_SYMMETRIC}) {
      // A single column is fewer than the 3 or 4 ranks, so the tree can't give each of them a
      // part.
      for (const int64_t n : {1, 3, 60}) {
        sparse_system<double> a(kind, n);
        check_road<double, int32_t>(comm, a, 4);  // no entries at all
        for (int64_t j = 0; j < n; ++j) a.set(0, j, j + 1);
        check_road<double, int32_t>(comm, a, 1);  // an arrow
        for (int64_t i = 0; i < n; ++i)
          for (int64_t j = 0; j < n; ++j) a.set(i, j, i * n + j);
        check_road<double, int32_t>(comm, a, 2);  // full
      }
    }
  });
}

TEST(structure_road, needs_no_buffered_sends) {
  with_awkward_messages awkward;
  on_ranks({4}, [](const communicator& comm) {
    for (const orvo_solver_kind kind : {ORVO_SOLVER_GENERAL, ORVO_SOLVER_SYMMETRIC})
      check_road<double, int32_t>(comm, holed_grid<double>(kind, 5), 1);
  });
}

}  // namespace
}  // namespace orvo::cluster
