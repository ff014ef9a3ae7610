// Reads transa and matdescra, and turns them into the one code that the kernels go by.
#pragma once

#include <optional>

#include "core/spblas/kernel_code.hpp"
#include "core/spblas/views.hpp"

namespace orvo::spblas {

/// Valid letters mean the same to every routine; what other letters mean differs from format to format.
struct letter_policy {
  char triangle;      // the letter that is looked for: L makes all others upper, U makes all others lower
  char diagonal;      // N makes all others ones, U makes all others stored
  const char* types;  // how G S H T A D and any other letter are taken; - for no matrix at all: the routine decides
  char transposed;    // what a transa that is neither N nor T means; - for T, C only when it is C
};

inline constexpr letter_policy               //  triangle, diagonal, types, transa
    csr_products{'L', 'N', "gshtad-", 'C'},  // csr, csc, coo and dia
    bsr_products{'U', 'U', "gshtad-", '-'}, sky_products{'L', 'U', "-sstad-", 'T'},
    csr_solves{'L', 'N', "dddtddd", 'C'},  // csr, csc, coo and dia
    bsr_solves{'L', 'N', "tttttdt", 'C'}, sky_solves{'L', 'N', "tttttdt", 'T'};

enum class transposition : uint8_t { n, t, c };

constexpr transposition read_transa(char letter, letter_policy policy = csr_products) {
  letter = upper(letter);
  if (letter == 'N') return transposition::n;
  const bool conjugate = policy.transposed == 'C' ? letter != 'T' : policy.transposed == '-' && letter == 'C';
  return conjugate ? transposition::c : transposition::t;
}
constexpr triangle read_triangle(char letter, letter_policy policy = csr_products) {
  return (upper(letter) == policy.triangle) == (policy.triangle == 'L') ? triangle::l : triangle::u;
}
constexpr diagonal read_diagonal(char letter, letter_policy policy = csr_products) {
  return (upper(letter) == policy.diagonal) == (policy.diagonal == 'N') ? diagonal::n : diagonal::u;
}

/// The matrix that a matdescra describes
struct description {
  matrix_type type;
  triangle tri = triangle::none;
  diagonal diag = diagonal::none;
};

/// Nothing for a type letter that names no matrix
constexpr std::optional<description> read_matdescra(const char* matdescra, letter_policy policy) {
  constexpr std::string_view known = "GSHTAD";
  const char type = policy.types[std::min(known.find(upper(matdescra[0])), known.size())];
  if (type == '-') return {};
  return description{static_cast<matrix_type>(std::string_view("gshtad").find(type)),
                     read_triangle(matdescra[1], policy), read_diagonal(matdescra[2], policy)};
}

/// matdescra[3]: indices count from 0 and dense operands lie row by row, or from 1 and column by column.
constexpr int read_base(const char* matdescra) { return upper(matdescra[3]) == 'C' ? 0 : 1; }
constexpr layout layout_of(int base) { return base == 0 ? layout::rows : layout::columns; }

/// The product or solve with the arrays read row by row
struct decoded {
  orvo_spblas_kernel_code code;
  bool negate;  // alpha

  template <class T>
  constexpr T sign(T alpha) const {
    return negate ? -alpha : alpha;
  }
};

/// `by_columns`: the arrays hold the columns of the matrix, so that their rows are those of its transpose M. Then
/// A = M^T, A^T = M, A^H = conj(M), and the triangle is the other one.
template <class T>
constexpr decoded decode(transposition trans, description a, bool by_columns = false) {
  using enum operation;
  operation op = trans == transposition::n ? n : trans == transposition::t ? t : c;
  if (by_columns) {
    op = op == n ? t : op == t ? n : s;  // N and T change places, C becomes the plain conjugate
    a.tri = other(a.tri);
  }
  if (!is_complex<T>) {
    if (op == c) op = t;
    if (op == s) op = n;
    if (a.type == matrix_type::h) a.type = matrix_type::s;
  }
  const bool conj = op == c || op == s, transposed = op == t || op == c;
  switch (a.type) {
    case matrix_type::g: return {{op, a.type}, false};
    case matrix_type::t: return {{op, a.type, a.tri, a.diag}, false};
    case matrix_type::s:  // A^T = A, A^H = conj(A)
      return {{conj ? c : n, a.type, a.tri, a.diag}, false};
    case matrix_type::h:  // A^H = A, A^T = conj(A)
      return {{op == t || op == s ? t : n, a.type, a.tri, a.diag}, false};
    case matrix_type::a:  // A^T = -A, A^H = -conj(A)
      return {{conj ? c : n, a.type, a.tri}, transposed};
    case matrix_type::d: break;
  }
  return {{conj && a.diag == diagonal::n ? c : n, a.type, triangle::none, a.diag}, false};
}

}  // namespace orvo::spblas
