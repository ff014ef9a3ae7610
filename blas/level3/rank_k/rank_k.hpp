// Compute modes of the updates of one triangle of C: gemmt, syrk, herk, syr2k and her2k. A and B are described as for
// C = alpha A B + beta C; the kind of C names the triangle. Operands are whole: in each mode the threads of the team
// divide the update themselves.
#pragma once

#include "blas/level3/region.hpp"

/// split_columns: the threads work off the tiles of the triangle.
template <class T>
void rank_k_triangle_split(const level3_call<T>& own);
/// mode_shared_a: each thread takes a strip of the triangle, from blocks of A that the team packs together.
template <class T>
void rank_k_shared_pack(const level3_call<T>& own);
/// split_depth: each thread takes the whole triangle for a part of the depth; then all are added up.
template <class T>
void rank_k_split_k(const level3_call<T>& own);
