#include "front/cluster/structure_road.hpp"

#include "cluster_solver/rank_factor.hpp"
#include "front/cluster/layer_calls.hpp"
#include "front/solver/analysis/steps.hpp"
#include "front/solver/factoring.hpp"

namespace orvo::cluster {
namespace {

/// Rows from 0, each with its diagonal entry
template <class I>
struct complete_pattern {
  array<I> starts{0}, columns;

  /// `inserted` gets the places of the diagonal entries that `rows` lacks.
  complete_pattern(const solver::compressed_rows<I>& rows, array<I>& inserted) {
    starts.reserve(rows.size() + 1);
    columns.reserve(rows.entries() + rows.size());
    const auto append = [&](const I* first, const I* last) {
      std::transform(first, last, std::back_inserter(columns), [](I column) { return column - 1; });
    };
    for (I i = 0; i < rows.size(); ++i) {
      const I *const first = rows.index.data() + rows.row(i).first, *const last = rows.index.data() + rows.row(i).last;
      const I* const diagonal = std::lower_bound(first, last, i + 1);
      append(first, diagonal);
      if (diagonal == last || *diagonal != i + 1) {
        inserted.push_back(static_cast<I>(columns.size()));
        columns.push_back(i);
      }
      append(diagonal, last);
      starts.push_back(static_cast<I>(columns.size()));
    }
  }
};

/// The same pairs, of supernodes from 0
template <class I>
void store_from_zero(I* pairs, int64_t k, range supernodes) {
  pds::store_pair(pairs, k, {supernodes.first - 1, supernodes.last - 1});
}

}  // namespace

template <class T, class I>
structure_road<T, I>::structure_road(const job& agreed) : shared_road<T, I>(agreed) {
  const unsigned ranks = agreed.comm.size(), threads = agreed.options.threads;
  record.comm = agreed.comm.handle();
  record.n = static_cast<I>(agreed.shape.n);
  record.mtype = static_cast<I>(agreed.mtype);
  record.full_rows = agreed.has_u() ? 1 : 0;
  record.complex_values = is_complex<T> ? 1 : 0;
  record.block_size = 1;
  record.pivot_kind = agreed.options.single_pivots ? 1 : 0;
  record.num_threads = threads;
  record.num_domains = ranks > 1 ? std::bit_ceil(ranks) : std::min<I>(std::bit_floor(threads), pds::most_leaves);
  record.num_levels = static_cast<I>(pds::level_count(record.num_domains));
}

template <class T, class I>
void structure_road<T, I>::analyse(const orvo_solver_matrix& a) {
  on_root(job_.comm, [&] { matrix.emplace(a, 0); });
  deal_rows();
  tables = analyse_on_all_ranks<real_of<T>>(record, job_.comm, panels);
  together(job_.comm, [&] { this->order.assign(record.perm, record.perm + record.n); });
  describe_factor();
}

/// Every rank gets a block of consecutive rows, all of about equal entries.
template <class T, class I>
void structure_road<T, I>::deal_rows() {
  const communicator& comm = job_.comm;
  const int ranks = comm.size();
  std::optional<complete_pattern<I>> whole;
  array<int64_t> first_rows, row_counts;
  together(comm, [&] {
    for (array<int64_t>* table : {&first_rows, &row_counts, &starts_, &counts_}) table->resize(ranks + 1);
    if (!job_.is_root()) return;
    const array<I>& starts = whole.emplace(matrix->rows, inserted_).starts;
    for (int r = 0; r <= ranks; ++r) {
      first_rows[r] = std::ranges::lower_bound(starts, int64_t{starts.back()} * r / ranks) - starts.begin();
      starts_[r] = starts[first_rows[r]];
    }
  });
  comm.bcast(first_rows.data(), ranks + 1);
  comm.bcast(starts_.data(), ranks + 1);
  for (int r = 0; r < ranks; ++r) {
    row_counts[r] = first_rows[r + 1] - first_rows[r];
    counts_[r] = starts_[r + 1] - starts_[r];
  }

  const int me = comm.rank();
  record.first = static_cast<I>(first_rows[me]);
  record.nloc = static_cast<I>(row_counts[me]);
  record.last = record.first + record.nloc - 1;
  together(comm, [&] {
    provide(record.ia, row_counts[me] + 1);
    provide(record.ja, counts_[me]);
  });
  comm.scatterv(whole ? whole->starts.data() : nullptr, {row_counts.data(), first_rows.data()}, record.ia, record.nloc);
  comm.scatterv(whole ? whole->columns.data() : nullptr, {counts_.data(), starts_.data()}, record.ja, counts_[me]);
  for (I i = 0; i < record.nloc; ++i) record.ia[i] -= static_cast<I>(starts_[me]);
  record.ia[record.nloc] = static_cast<I>(counts_[me]);
}

template <class T, class I>
void structure_road<T, I>::describe_factor() {
  const pds::factor_structure<I> f = structure_of(record);
  const rank_pieces all = rank_pieces::whole(f, job_.has_u());
  const rank_pieces mine =
      job_.comm.size() == 1 ? all
                            : rank_pieces::of(f, job_.has_u(), tables.map.data(), record.num_levels, job_.comm.rank());
  orvo_solver_statistics& whole = this->statistics.whole;
  whole.factor_entries = all.size().l + all.size().u;
  whole.panels = record.nsuper;
  for (I k = 1; k <= record.nsuper; ++k) {
    const range columns = pds::columns_of(f, k);
    whole.factor_flops += solver::panel_flops(pds::height_of(f, columns.first), columns.size(), job_.has_u());
  }
  this->statistics.own_factor_entries = mine.size().l + mine.size().u;
}

/// On rank 0: whether some rows or columns are so much smaller than others that their pivots would pass for small
template <class T, class I>
bool structure_road<T, I>::has_mixed_units() const {
  using R = real_of<T>;
  array<R> of_row(record.n, 0), of_column(record.n, 0);
  solver::for_each_entry(*matrix, [&](int64_t i, int64_t j, T value) {
    const R size = magnitude(value);
    of_row[i] = std::max(of_row[i], size);
    of_column[j] = std::max(of_column[j], size);
  });
  const R least = std::min(std::ranges::min(of_row), std::ranges::min(of_column));
  return least < std::sqrt(solver::small_pivot<R>) * std::ranges::max(of_row);
}

/// On rank 0: scales for the present values, and their largest modulus under these. No row moves, so ordinary values
/// had better stay as they are: a matching's scales may make diagonal entries tiny. And a matrix that has no matching
/// needn't be refused.
template <class T, class I>
real_of<T> structure_road<T, I>::follow_values() {
  const bool wanted =
      !job_.options.no_matching && job_.shape.kind != ORVO_SOLVER_POSITIVE_DEFINITE && has_mixed_units();
  if (!wanted) scales_ = {};
  scales_.wanted = wanted;  // the last ones stay while they suit
  real_of<T> largest = 0;
  const orvo_solver_status status = solver::status_of([&] { largest = solver::follow_values(*matrix, scales_); });
  if (status == ORVO_SOLVER_SINGULAR) {
    scales_ = {};
    return solver::follow_values(*matrix, scales_);
  }
  require(status == ORVO_SOLVER_OK, status);
  return largest;
}

/// On rank 0: the scaled values, and zeros for the diagonal entries that `matrix` lacks
template <class T, class I>
array<T> structure_road<T, I>::values_to_deal() const {
  const std::span<const real_of<T>> row_scale = row_scales(), column_scale = column_scales();
  const solver::compressed_rows<I>& rows = matrix->rows;
  array<T> values(starts_.back(), T(0));
  auto inserted = inserted_.begin();
  int64_t place = 0;
  for (I i = 0; i < rows.size(); ++i) {
    for (int64_t p = rows.row(i).first; p < rows.row(i).last; ++p) {
      for (; inserted != inserted_.end() && *inserted == place; ++inserted) ++place;
      values[place] = matrix->values[p];
      if (!row_scale.empty()) values[place] *= row_scale[i] * column_scale[rows.index[p] - 1];
      ++place;
    }
  }
  return values;
}

template <class T, class I>
void structure_road<T, I>::deal_values() {
  const communicator& comm = job_.comm;
  array<T> all;
  together(comm, [&] {
    if (!record.a) provide(record.a, counts_[comm.rank()], sizeof(T));
    if (job_.is_root()) all = values_to_deal();
  });
  comm.scatterv(all.data(), {counts_.data(), starts_.data()}, static_cast<T*>(record.a), counts_[comm.rank()]);
}

/// The factorization raises the record's tables to count from 1, so they are written anew each time.
template <class T, class I>
void structure_road<T, I>::write_tables() {
  for (int64_t k = 0; k < std::ssize(tables.tree) / 2; ++k)
    store_from_zero(record.domain_bounds, k, pds::load_pair(tables.tree.data(), k));
  for (int64_t k = 0; k < std::ssize(tables.map) / 2; ++k)
    store_from_zero(record.panel_bounds, k, pds::load_pair(tables.map.data(), k));
}

template <class T, class I>
void structure_road<T, I>::load() {
  const communicator& comm = job_.comm;
  const int ranks = comm.size();
  deal_values();

  // The copies on the way are not kept: they would take several times the room of A.
  array<T> by_columns, received, whole_rows, by_position;
  together(comm, [&] {
    by_position.resize(values_needed(record, comm, tables));
    if (record.full_rows) return;
    by_columns.resize(record.ia[record.nloc]);
    received.resize(ranks > 1 ? record.offd_len_local : 0);
    whole_rows.resize(record.full_ptr[record.last + 1] - record.full_ptr[record.first]);
  });
  record.t_values = by_columns.data();
  record.recv_values = received.data();
  record.full_values = whole_rows.data();
  record.g_values = by_position.data();

  write_tables();
  int32_t status;
  if (ranks == 1) {
    status = layer_calls<T, I>::load_on_one_process(&record);
  } else {
    // This step knows one domain a rank, whatever leaves that has, and the top of the tree behind them.
    const I leaves = std::exchange(record.num_domains, ranks);
    for (int r = 0; r < ranks; ++r)
      store_from_zero(record.domain_bounds, ranks - 1 - r,
                      pds::load_pair(tables.map.data(), int64_t{r} * record.num_levels));
    store_from_zero(record.domain_bounds, ranks, pds::load_pair(tables.tree.data(), leaves));
    status = layer_calls<T, I>::load_across_ranks(&record);
    record.num_domains = leaves;
    write_tables();
  }
  record.t_values = record.recv_values = record.full_values = record.g_values = nullptr;
  require(status == 0, ORVO_SOLVER_NO_MEMORY);
}

#define INSTANTIATE(T, I) template class structure_road<T, I>;
ORVO_PDS_FOR_EACH_TYPE(INSTANTIATE)

}  // namespace orvo::cluster
