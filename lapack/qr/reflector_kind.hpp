// The four orthogonal factorizations as one. LQ is QR transposed; QL and RQ are QR and LQ turned end for end:
//
//     qr  1 . .      ql  v v v      lq  1 v v v      rq  v 1 . .
//         v 1 .          1 v v          . 1 v v          v v 1 .
//         v v 1          . 1 v          . . 1 v          v v v 1
//         v v v          . . 1
//
// So the drivers count as in QR, from the corner of the longest reflector: reflector j stands in vector j (a column or
// a row of the array) and has its 1 at position j.
#pragma once

#include "core/lapack/basics.hpp"
#include "core/lapack/qr/q.hpp"
#include "core/lapack/qr/reflectors.hpp"

namespace orvo {

constexpr bool in_rows(reflector_kind kind) { return kind == reflector_kind::lq || kind == reflector_kind::rq; }
constexpr bool is_backward(reflector_kind kind) { return kind == reflector_kind::ql || kind == reflector_kind::rq; }
constexpr char direction_letter(reflector_kind kind) { return is_backward(kind) ? 'B' : 'F'; }
constexpr char storage_letter(reflector_kind kind) { return in_rows(kind) ? 'R' : 'C'; }

/// "ORGQR" or "UNGQR" for the operation 'G', and so on
template <class T>
class q_routine {
 public:
  constexpr q_routine(char operation, reflector_kind kind) {
    constexpr std::string_view endings[] = {"QR", "LQ", "QL", "RQ"};
    std::string_view(is_complex<T> ? "UN" : "OR").copy(text_, 2);
    text_[2] = operation;
    endings[static_cast<size_t>(kind)].copy(text_ + 3, 2);
  }
  constexpr operator std::string_view() const { return {text_, sizeof text_}; }

 private:
  char text_[5];
};

/// Where some of `count` things, counted as in QR, are stored
constexpr range stored(reflector_kind kind, range r, int64_t count) {
  return is_backward(kind) ? range{count - r.last, count - r.first} : r;
}

/// An array with k reflectors
template <class T>
struct reflectors {
  reflector_kind kind;
  matrix_view<T> a;
  int64_t k;
  const T* tau;

  /// The order of Q
  int64_t length() const { return in_rows(kind) ? a.cols : a.rows; }
  int64_t vectors() const { return in_rows(kind) ? a.rows : a.cols; }

  matrix_view<T> part(range positions, range some_vectors) const {
    const range p = stored(kind, positions, length());
    const range v = stored(kind, some_vectors, vectors());
    return in_rows(kind) ? a.block(v, p) : a.block(p, v);
  }
  /// The positions on which a block of reflectors acts
  range reach(range block) const { return {block.first, length()}; }
  matrix_view<T> v(range block) const { return part(reach(block), block); }
  const T* factors(range block) const { return tau + stored(kind, block, k).first; }

  /// The triangular factor of a block, in its place in an nb x k array
  void form_triangle(range block, T* triangles, int64_t nb) const {
    orvo_lapack_larft(direction_letter(kind), storage_letter(kind), reach(block).size(), block.size(), v(block).data,
                      a.ld, factors(block), triangles + block.first * nb, nb);
  }
};

}  // namespace orvo
