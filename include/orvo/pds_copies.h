// The four copies of the direct solver's routines: the one table from which they are declared and exported.
/* What the callers of the direct solver's routines share */
#ifndef ORVO_PDS_COPIES_H
#define ORVO_PDS_COPIES_H

#include "orvo/types.h"

// X(infix after orvo_pds_, real type, complex type, index type)
#define ORVO_PDS_FOR_EACH_COPY(X)           \
  X(, double, orvo_complex16, int64_t)      \
  X(sp_, float, orvo_complex8, int64_t)     \
  X(lp64_, double, orvo_complex16, int32_t) \
  X(lp64_sp_, float, orvo_complex8, int32_t)

// X(infix, index type), for routines that see no values
#define ORVO_PDS_FOR_EACH_INDEX(X) X(, int64_t) X(lp64_, int32_t)

// The X(type, name) that makes parameters of a list of arguments, behind the first one
#define ORVO_PDS_PARAMETER(type, name) , type name

ORVO_BEGIN_DECLS
/* Releases an array that one of these routines has allocated for its caller. */
ORVO_API void orvo_serv_free(void* array);
ORVO_END_DECLS

#endif
