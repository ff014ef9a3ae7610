/*
 * Brings a matrix and vectors that lie in pieces on the ranks together into whole ones, and hands
 * a whole solution out again. The constructor checks and copies this rank's pattern and notes its
 * rows in iparm_, which all three transfers then pass to the layer. Each transfer is a call that
 * the ranks make together, also those without rows. What the layer allocates is handed to an
 * owning layer_array before its error is looked at.
 */
#include "front/cluster/input.hpp"

#include <limits>

#include "cluster_solver/io/piece.hpp"
#include "core/direct_solver/factor.hpp"
#include "front/cluster/layer_calls.hpp"
#include "front/solver/matrix.hpp"

namespace orvo::cluster {

template <class T, class I>
input<T, I>::input(const job& agreed, const orvo_solver_matrix* a, range rows) : job_(agreed), rows_(rows) {
  together(job_.comm, [&] {
    // A rank without rows is checked by the agreed shape, so its `a` is not read.
    solver::check_rows<I>(rows.empty() ? job_.shape : *a, rows);
    if (rows.empty()) return;
    const auto* start = static_cast<const I*>(a->row_start);
    const auto* columns = static_cast<const I*>(a->columns);
    row_start_.assign(start, start + rows.size() + 1);
    // The last start less the base is the number of entries: starts 1, 3, 6 from base 1 give 5.
    columns_.assign(columns, columns + (row_start_.back() - a->index_base));
  });
  iparm_[counts_from_zero] = job_.shape.index_base == 0 ? 1 : 0;
  iparm_[order_of_blocks] = job_.shape.block_size;
  // From half open and 0 to inclusive and 1: [10, 20) becomes 11 to 20, and an empty range gets a
  // first row behind its last.
  iparm_[first_row] = static_cast<I>(rows.first + 1);
  iparm_[last_row] = static_cast<I>(rows.last);
}

template <class T, class I>
whole_matrix input<T, I>::assemble(const T* values) const {
  const communicator& comm = job_.comm;
  const bool lacks_values = has_entries() && !values;
  array<T> zeros;
  together(comm, [&] {
    // Zeros stand in for absent values, so that this rank can still take part in the sum. If the
    // ranks agree that values are lacking, the result is described without any.
    if (lacks_values) zeros.assign(columns_.size() * job_.shape.block_size * job_.shape.block_size, T(0));
  });

  const I n = static_cast<I>(job_.shape.n), mtype = static_cast<I>(job_.mtype), pattern_and_values = 12;
  const int32_t number = comm.number();
  I *row_start = nullptr, *columns = nullptr, error = 0;
  void* sums = nullptr;
  layer_calls<T, I>::assemble_matrix(nullptr, &n, &mtype, iparm_, row_start_.data(), columns_.data(),
                                     lacks_values ? zeros.data() : values, &row_start, &columns, &sums, nullptr,
                                     nullptr, nullptr, &pattern_and_values, &number, &error);
  whole_matrix whole{job_.shape, layer_array<void>(row_start), layer_array<void>(columns), layer_array<void>(sums)};
  if (error != 0) {
    // The total needs every rank, so all must see an error together. It tells a sum too large for
    // the index type from a lack of memory.
    const bool countable = comm.total(std::ssize(columns_)) < std::numeric_limits<I>::max();
    throw solver::failure{countable ? ORVO_SOLVER_NO_MEMORY : ORVO_SOLVER_TOO_LARGE};
  }

  orvo_solver_matrix& a = whole.description;
  a.row_start = row_start;
  a.columns = columns;
  a.values = comm.agree(lacks_values) ? nullptr : sums;
  // The blocks of pieces that count from 0 have arrived transposed.
  if (a.index_base == 0) a.blocks_by_rows = !a.blocks_by_rows;
  // Set only after the test above, which needs the base of the pieces.
  a.index_base = 1;
  return whole;
}

template <class T, class I>
layer_array<T> input<T, I>::gather(int64_t nrhs, const T* b) const {
  const I n = static_cast<I>(job_.shape.n), columns = static_cast<I>(nrhs), mtype = static_cast<I>(job_.mtype);
  const int32_t number = job_.comm.number();
  void* sums = nullptr;
  I error = 0;
  layer_calls<T, I>::assemble_vectors(nullptr, &n, &columns, &mtype, iparm_, nullptr, b, &sums, &number, &error);
  layer_array<T> whole(static_cast<T*>(sums));
  require(error == 0, ORVO_SOLVER_NO_MEMORY);
  return whole;
}

template <class T, class I>
void input<T, I>::scatter(int64_t nrhs, const T* whole, T* x) const {
  const I n = static_cast<I>(job_.shape.n), columns = static_cast<I>(nrhs), mtype = static_cast<I>(job_.mtype);
  const int32_t number = job_.comm.number();
  I error = 0;
  layer_calls<T, I>::distribute_vectors(nullptr, &n, &columns, &mtype, iparm_, whole, x, &number, &error);
  require(error == 0, ORVO_SOLVER_NO_MEMORY);
}

#define INSTANTIATE(T, I) template class input<T, I>;
ORVO_PDS_FOR_EACH_TYPE(INSTANTIATE)

}  // namespace orvo::cluster
