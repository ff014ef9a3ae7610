/* Types of the exported interface, for C and C++. All integers of the dense interface are 64 bits wide. */
#ifndef ORVO_TYPES_H
#define ORVO_TYPES_H

#include <stdint.h>

#ifdef __cplusplus
#include <complex>
typedef std::complex<float> orvo_complex8;
typedef std::complex<double> orvo_complex16;
#define ORVO_BEGIN_DECLS extern "C" {
#define ORVO_END_DECLS }
#else
/* Not <complex.h>: that defines I. */
typedef float _Complex orvo_complex8;
typedef double _Complex orvo_complex16;
#define ORVO_BEGIN_DECLS
#define ORVO_END_DECLS
#endif

#define ORVO_API __attribute__((visibility("default")))

/* X(letter, type) for the real precisions, the complex ones and all four: the one table from which the dense routines
 * are declared, instantiated and exported. */
#define ORVO_FOR_EACH_REAL(X) X(s, float) X(d, double)
#define ORVO_FOR_EACH_COMPLEX(X) X(c, orvo_complex8) X(z, orvo_complex16)
#define ORVO_FOR_EACH_PRECISION(X) ORVO_FOR_EACH_REAL(X) ORVO_FOR_EACH_COMPLEX(X)

/* X(letters, type, real type) for routines with a real result (scasum), and for those with a real factor (csscal) */
#define ORVO_FOR_EACH_REAL_RESULT(X) \
  X(s, float, float) X(d, double, double) X(sc, orvo_complex8, float) X(dz, orvo_complex16, double)
#define ORVO_FOR_EACH_REAL_FACTOR(X) X(cs, orvo_complex8, float) X(zd, orvo_complex16, double)

#endif
