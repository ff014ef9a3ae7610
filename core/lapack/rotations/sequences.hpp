// k sequences of real plane rotations, each of all neighbouring lines (rows or columns) of a matrix.
//
// Rotation i of sequence j turns lines i and i + 1. It needs only rotations i - 1 of its own sequence and i + 1 of the
// one before, so the grid may be cut along slanted lines, into pieces that each touch a window of at most 2 k lines:
//
//     sequence 0   a a a a a b b b c c c        k = 3, 12 lines
//              1   a a a a b b b c c c c        a touches lines 0 to 5, b 3 to 8, c 6 to 11
//              2   a a a b b b c c c c c
//
// Backward sequences are forward ones with the lines counted from the end. All indices here are the forward ones.
#pragma once

#include "core/lapack/basics.hpp"

namespace orvo {

template <class T>
struct ORVO_CORE_API rotation_grid {
  bool of_rows, backward;
  int64_t lines, k;
  const T* cs;  // the cosines and the sines of each sequence, in turns
  int64_t ldcs;

  int64_t pieces() const { return lines <= 2 * k ? 1 : (lines - 1) / k; }
  /// The lines that a piece touches; its first k are the last of the piece before.
  range window(int64_t piece) const { return {piece * k, piece == pieces() - 1 ? lines : (piece + 2) * k}; }
  /// The rotations of one sequence in a piece
  range rotations(int64_t piece, int64_t sequence) const {
    return {piece == 0 ? 0 : (piece + 1) * k - 1 - sequence,
            piece == pieces() - 1 ? lines - 1 : (piece + 2) * k - 1 - sequence};
  }
  /// Where some of `count` lines are stored
  range stored(range r, int64_t count) const { return backward ? range{count - r.last, count - r.first} : r; }

  /// Applies the rotations one by one, a piece at a time.
  void apply_directly(matrix_view<T> a) const;
  /// Multiplies those of a piece together: column i of U says how the new line i of the window is made of the old ones.
  void accumulate(int64_t piece, matrix_view<T> u) const;
  /// Applies that U. The k lines that the next piece shares are left in t, which has the shape of k lines of A, and
  /// are taken from there.
  void apply_block(int64_t piece, matrix_view<const T> u, matrix_view<T> a, matrix_view<T> t) const;
};

}  // namespace orvo

/// k calls of the published lasr
template <class T>
ORVO_CORE_API void orvo_lapack_xlasr3(char side, char pivot, char direct, int64_t k, const T* cs, int64_t ldcs,
                                      orvo::matrix_view<T> a);
