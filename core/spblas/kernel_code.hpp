// What a sparse product or solve computes, as four letters that are a value.
#pragma once

#include <array>

#include "core/types.hpp"

namespace orvo::spblas {

enum class operation : uint8_t { n, t, c, s };          // A, its transpose, its conjugate transpose, its conjugate
enum class matrix_type : uint8_t { g, s, h, t, a, d };  // general symmetric Hermitian triangular antisymmetric diagonal
enum class triangle : uint8_t { none, l, u };           // the triangle that is read
enum class diagonal : uint8_t { none, n, u };           // stored or ones

constexpr triangle other(triangle t) {
  return t == triangle::l ? triangle::u : t == triangle::u ? triangle::l : triangle::none;
}

}  // namespace orvo::spblas

/// For the types s and a, operation c is conj(A), not its transpose: a decoder knows that they differ by a sign at
/// most.
struct orvo_spblas_kernel_code {
  orvo::spblas::operation op;
  orvo::spblas::matrix_type type;
  orvo::spblas::triangle tri = orvo::spblas::triangle::none;
  orvo::spblas::diagonal diag = orvo::spblas::diagonal::none;

  constexpr bool operator==(const orvo_spblas_kernel_code&) const = default;
};

namespace orvo::spblas {

/// The code as it is spoken of: "nsln", "tg__"
constexpr std::array<char, 5> letters(orvo_spblas_kernel_code code) {
  return {"ntcs"[static_cast<int>(code.op)], "gshtad"[static_cast<int>(code.type)], "_lu"[static_cast<int>(code.tri)],
          "_nu"[static_cast<int>(code.diag)], 0};
}

/// What a stored entry A(i, j) = a off the diagonal does to y = op(A) x. The diagonal of type g is like any entry; of
/// the other types, diagonal_of tells.
struct entry_rule {
  bool gather = false;          // y_i += a x_j
  bool conj_gather = false;     //        with the conjugate of a
  bool scatter = false;         // y_j += a x_i
  bool conj_scatter = false;    //        with the conjugate of a
  bool negate_scatter = false;  //        with -a

  constexpr bool operator==(const entry_rule&) const = default;
};

constexpr entry_rule rule_of(orvo_spblas_kernel_code code) {
  const bool conj = code.op == operation::c || code.op == operation::s;
  switch (code.type) {
    case matrix_type::g:
    case matrix_type::t:
      if (code.op == operation::t || code.op == operation::c) return {.scatter = true, .conj_scatter = conj};
      return {.gather = true, .conj_gather = conj};
    case matrix_type::s:
    case matrix_type::a: return {true, conj, true, conj, code.type == matrix_type::a};
    case matrix_type::h:  // the mirrored entry is the conjugate
      return {true, code.op == operation::t, true, code.op != operation::t, false};
    case matrix_type::d: break;
  }
  return {};
}

/// Whether the matrix is ones on the diagonal and nothing else. Its arrays are then never read, and may be null.
constexpr bool is_identity(orvo_spblas_kernel_code code) {
  return code.type == matrix_type::d && code.diag == diagonal::u;
}

/// Whether y_i depends on row i alone, so that threads may write their rows of y directly
constexpr bool row_local(orvo_spblas_kernel_code code) { return !rule_of(code).scatter; }

/// Whether C = op(A) B has as many rows as A has columns
constexpr bool transposed(orvo_spblas_kernel_code code) { return rule_of(code).scatter && !rule_of(code).gather; }

/// Whether a stored diagonal takes part with its conjugate
constexpr bool conjugates_diagonal(orvo_spblas_kernel_code code) {
  return (code.op == operation::c || code.op == operation::s) && code.type != matrix_type::h;
}

/// What stands on the diagonal for a sum `a` of the stored diagonal entries. Not for type g.
template <class T>
constexpr T diagonal_of(orvo_spblas_kernel_code code, T a) {
  if (code.type == matrix_type::a) return T(0);
  if (code.diag == diagonal::u) return T(1);
  return conjugates_diagonal(code) ? conjugate(a) : a;
}

}  // namespace orvo::spblas
