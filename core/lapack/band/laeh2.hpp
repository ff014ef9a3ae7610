// The product of a whole staircase of reflectors, one reflector at a time.
#pragma once

#include "core/lapack/band/staircase.hpp"

/// C = C B(last) ... B(1) B(0). work has an element for each row of C.
template <class T>
ORVO_CORE_API void orvo_lapack_xlaeh2(const orvo::staircase<T>& stairs, orvo::matrix_view<T> c, T* work);
