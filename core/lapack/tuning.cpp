/*
 * Takes the first answer it finds: from the function tests may install, then from the routine's
 * row, then from ilaenv_. Rows are static objects that link themselves into hash chains during
 * start-up, so a query only reads the table.
 */
#include "core/lapack/tuning.hpp"

#include <utility>

#include "core/lapack/test_seam.h"

extern "C" int64_t ilaenv_(const int64_t* ispec, const char* name, const char* opts, const int64_t* n1,
                           const int64_t* n2, const int64_t* n3, const int64_t* n4, size_t name_length,
                           size_t opts_length);

orvo_lapack_answers orvo_lapack_seam;

namespace orvo {
namespace {

/// The rows by the hash of their names: a query may take no longer than the smallest factorization.
constinit const tuning_row* first_rows[64] = {};

// Gives the chain's head by reference, so that a constructor can replace it. "CPU" runs 3, 82,
// 490, 2535 and lands in chain 39; names can collide, so a lookup must still compare them.
const tuning_row*& first_row(std::string_view routine) {
  size_t hash = routine.size();
  for (const char letter : routine) hash = 5 * hash + static_cast<unsigned char>(letter);
  return first_rows[hash % std::size(first_rows)];
}

const tuning_row processor_row("CPU", [](const tuning_query&) { return tuning_answer(team_processor_class); });

constexpr size_t longest_name = 16;

/// "zunmqr" -> "ORMQR", in `text`
std::string_view table_name(std::string_view name, char (&text)[longest_name]) {
  constexpr std::pair<std::string_view, std::string_view> real_names[] = {
      {"UN", "OR"}, {"HE", "SY"}, {"HP", "SP"}, {"HB", "SB"}};
  // The min keeps substr from throwing on an empty name; the length limit keeps the transform
  // inside text.
  const std::string_view stem = name.substr(std::min<size_t>(1, name.size()), longest_name);
  std::transform(stem.begin(), stem.end(), text, upper);
  const std::string_view routine(text, stem.size());
  // The view looks into text, so letters replaced there show in the result, which lives no longer
  // than the caller's buffer.
  for (const auto& [complex_name, real_name] : real_names)
    if (routine.starts_with(complex_name)) real_name.copy(text, real_name.size());
  return routine;
}

}  // namespace

// The old head becomes next, so of two rows with one name the later registered is found first.
tuning_row::tuning_row(std::string_view routine_, tuning_answer (*answer_)(const tuning_query&))
    : routine(routine_), answer(answer_), next(std::exchange(first_row(routine_), this)) {}

}  // namespace orvo

int64_t orvo_lapack_ilaenv(int64_t ispec, std::string_view name, std::string_view opts, int64_t n1, int64_t n2,
                           int64_t n3, int64_t n4) {
  using namespace orvo;
  char text[longest_name];
  tuning_query query{ispec, ' ', name, opts, n1, n2, n3, n4};
  if (!name.empty() && name != "CPU") {
    query.precision = upper(name[0]);
    query.routine = table_name(name, text);
  }

  if (orvo_lapack_seam.tuning)
    if (const tuning_answer answer = orvo_lapack_seam.tuning(query)) return *answer;
  const tuning_row* row = first_row(query.routine);
  while (row && row->routine != query.routine) row = row->next;
  if (row)
    if (const tuning_answer answer = row->answer(query)) return *answer;
  // The lengths go along because a view need not end in a null.
  return ilaenv_(&ispec, name.data(), opts.data(), &n1, &n2, &n3, &n4, name.size(), opts.size());
}
