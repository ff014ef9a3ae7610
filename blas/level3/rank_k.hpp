// Compute modes of the updates of one triangle of C by a product: gemmt, syrk, herk, and syr2k and her2k, which are two
// such products. Operands are whole; in each mode the threads of the team together compute C = alpha A B + beta C on
// the triangle that the kind of C names.
#pragma once

#include "blas/level3/region.hpp"

/// split_columns: each thread takes a strip of the triangle.
template <class T>
void rank_k_triangle_split(const level3_call<T>& own);
/// mode_shared_a: the same, from blocks of A that the team packs together
template <class T>
void rank_k_shared_pack(const level3_call<T>& own);
/// split_depth: each thread takes the whole triangle for a part of the depth; then all are added up.
template <class T>
void rank_k_split_k(const level3_call<T>& own);
