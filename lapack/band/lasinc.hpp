// The reflectors of a group of sweeps of gbbrdm, applied in blocks.
#pragma once

#include "core/lapack/band/general_chase.hpp"

/// C = C G or G^H C, where G is the product of the group's reflectors and C has `extent` rows or columns. e holds one
/// square of order e.cols for each block that is formed at once, one below the other. w has the shape of C, cut to
/// e.cols columns or rows.
template <class T>
void orvo_lapack_lasinc(const orvo::sweep_group<T>& group, bool from_right, int64_t extent, T* c, int64_t ldc,
                        orvo::matrix_view<T> e, T* w, int64_t ldw, int64_t threads);
