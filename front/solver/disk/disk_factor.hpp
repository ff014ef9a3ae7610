// The factor in a file, made and used within a budget of memory. factor.cpp factors, sweeps.cpp solves;
// core/direct_solver/ooc/plan.hpp accounts for all that they allocate.
#pragma once

#include <memory>
#include <string>

#include "direct_solver/ooc/stored_factor.hpp"
#include "front/solver/disk/schedule.hpp"
#include "front/solver/disk/streams.hpp"
#include "front/solver/factor_store.hpp"

namespace orvo::solver {

inline int64_t budget_of(const orvo_solver_options& options) {
  return options.memory_bytes > 0 ? options.memory_bytes : pds::default_memory_bytes;
}

/// What a factor on disk asks of the analysis: a plain postorder, in which every tree of panels is a run, and
/// panels that are small beside the budget.
template <class T, class I>
void prepare_for_disk(const orvo_solver_options& options, analysis_parameters<I>& parameters) {
  parameters.domains = 1;
  parameters.panels.entries = pds::panel_values_within(budget_of(options), sizeof(T));
  parameters.scale_symmetric_pattern = false;
}

/// Work memory that nobody touches before the layer does: an array would clear complex values, on one thread.
template <class E>
struct scratch : work_buffer<E> {
  explicit scratch(int64_t count) : work_buffer<E>(count) { require(this->data(), ORVO_SOLVER_NO_MEMORY); }
};

template <class T, class I>
class disk_factor final : public factor_store<T, I> {
 public:
  /// The first factorization makes the file, and one that fails closes it. A team follows `schedule`, if it is given.
  explicit disk_factor(const problem<T, I>& problem, std::optional<disk_schedule<I>> schedule = std::nullopt)
      : problem_(problem), directory_(problem.options.directory), given_schedule_(std::move(schedule)) {}

  factor_outcome factor(real_of<T> threshold) override { return factor_with(threshold, nullptr, ORVO_SOLVER_PLAIN); }
  void solve(int64_t nrhs, const T* b, T* x, const orvo_solve_options& options) override;
  factor_outcome factor_and_solve(real_of<T> threshold, const T* b, T* x, const orvo_solve_options& options) override;
  void get_diagonals(T* of_matrix, T* pivots) const override;
  array<I> find_small_pivots(real_of<T> threshold) const override;
  void describe(orvo_solver_statistics& statistics) const override;

  pds::ooc_sizes sizes() const;

 private:
  /// All that is kept between calls while there is a factor
  struct kept {
    pds::memory_plan memory;
    factor_file file;
    array<I> ipiv, jpiv;
    array<T> diag_rec, diag_a, diag_l;
    pds::ooc_tables tables;
    orvo_pds_ooc_control control;
  };

  /// The buffers of the three streams, for the span of one call
  struct panel_buffers {
    panel_buffers(pds::panel_store& store, int64_t row_capacity, int64_t value_capacity)
        : rows(row_capacity), l(value_capacity), u(store.streams[pds::u_stream].start ? value_capacity : 0) {
      store.streams[pds::row_stream].capacity = row_capacity;
      store.streams[pds::l_stream].capacity = value_capacity;
      store.streams[pds::u_stream].capacity = value_capacity;
    }
    scratch<I> rows;
    scratch<T> l, u;
  };

  void create();
  /// The factor as the layer takes it
  pds::stored_factor<T, I> stored(const panel_buffers& buffers);
  /// With `rhs`, in the factor's order, the forward sweep of `operation` is made on the way.
  factor_outcome factor_with(real_of<T> threshold, T* rhs, orvo_solver_operation operation);
  factor_outcome call_factorization(real_of<T> threshold, T* rhs, I trans_mode);
  bool pivots_are_usable() const;
  void substitute(pds::ooc_phase phase, int64_t nrhs, T* x, const orvo_solve_options& options);

  /// Around every call of the layer; the second throws what the store and the record tell.
  void begin_call(pds::ooc_phase phase);
  void end_call();
  /// The system tells only once that it has lost a write, so the factor is then given up.
  void check_file();

  const problem<T, I>& problem_;
  std::string directory_;
  std::optional<disk_schedule<I>> given_schedule_;
  std::unique_ptr<kept> kept_;

  int64_t bytes_read_ = 0, bytes_written_ = 0, least_memory_bytes_ = 0;
  int system_error_ = 0;
};

}  // namespace orvo::solver
