// The tuning query: it gives LAPACK drivers their block sizes, and most of the sizes at which they change their road or
// their team.
//
// The answers stand in core/lapack/tuning/, one file a family and one small pure function a routine:
//
//   tuning_answer getrf_answer(const tuning_query& q) { ... }
//   const tuning_row getrf_row("GETRF", getrf_answer);
#pragma once

#include <optional>
#include <string_view>

#include "core/lapack/basics.hpp"

/// As the published ilaenv. `name` begins with the precision letter, or is "CPU". What the table doesn't answer, the
/// archive does.
ORVO_CORE_API int64_t orvo_lapack_ilaenv(int64_t ispec, std::string_view name, std::string_view opts, int64_t n1,
                                         int64_t n2, int64_t n3, int64_t n4);

namespace orvo {

/// The questions that most routines ask
namespace ispec {
inline constexpr int64_t block_size = 1, least_block_size = 2, crossover = 3;
inline constexpr int64_t threads = 7, leaf_size = 9;
inline constexpr int64_t panel_weight = 12;  // what a panel costs its thread, in 32nds of the panel's update
inline constexpr int64_t look_ahead = 17, widest_run = 18;  // of a panel graph
inline constexpr int64_t shares_work = 19;                  // 0 leaves more to the calling thread, or all
inline constexpr int64_t team_size = 20;
}  // namespace ispec

/// The questions to "GEQRF_LUT"
namespace geqrf_code {
inline constexpr int64_t widest_panel = 2, first_panel = 3;
inline constexpr int64_t team_sizes[] = {0, 7, 1, 8};  // the size of a team divides all these answers
}  // namespace geqrf_code

/// The n1 of the two crossovers of "STEQR" and "BDSQR"
namespace lasr3_crossover {
inline constexpr int64_t to_threads = 1, to_blocks = 3;
}

/// The query for a routine without options, named without its precision letter
template <class T>
int64_t tuned(int64_t ispec, std::string_view stem, int64_t n1, int64_t n2 = -1, int64_t n3 = -1, int64_t n4 = -1) {
  return orvo_lapack_ilaenv(ispec, routine_name<T>(stem), " ", n1, n2, n3, n4);
}

/// The class of processors that the team schemes are made for, which is every one that this library runs on
inline constexpr int64_t team_processor_class = 5;
inline int64_t processor_class() { return orvo_lapack_ilaenv(1, "CPU", " ", -1, -1, -1, -1); }

struct tuning_query {
  int64_t ispec;
  char precision;            // 'S', 'D', 'C' or 'Z'; ' ' for "CPU"
  std::string_view routine;  // in capitals, without the precision, by its real name: UN, HE, HP, HB read OR, SY, SP, SB
  std::string_view opts;
  int64_t n1, n2, n3, n4;

  bool is_complex() const { return precision == 'C' || precision == 'Z'; }
};

/// One number a precision
struct by_precision {
  int64_t s, d, c, z;

  constexpr int64_t of(const tuning_query& q) const {
    return q.precision == 'S' ? s : q.precision == 'D' ? d : q.precision == 'C' ? c : z;
  }
};

/// Nothing: the question is passed on.
using tuning_answer = std::optional<int64_t>;

/// An object of this type at file scope, in the core, enters one routine into the table.
struct tuning_row {
  tuning_row(std::string_view routine, tuning_answer (*answer)(const tuning_query&));

  std::string_view routine;
  tuning_answer (*answer)(const tuning_query&);
  const tuning_row* next;
};

}  // namespace orvo
