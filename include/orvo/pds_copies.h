/* What the callers of the direct solver's routines share: orvo_serv_free releases the arrays that these allocate. */
#ifndef ORVO_PDS_COPIES_H
#define ORVO_PDS_COPIES_H

#include "orvo/serv.h"

/* X(infix after orvo_pds_, real type, complex type, index type): the one table from which the four copies of the
 * direct solver's routines are declared and exported */
#define ORVO_PDS_FOR_EACH_COPY(X)           \
  X(, double, orvo_complex16, int64_t)      \
  X(sp_, float, orvo_complex8, int64_t)     \
  X(lp64_, double, orvo_complex16, int32_t) \
  X(lp64_sp_, float, orvo_complex8, int32_t)

/* X(infix, index type), for routines that see no values */
#define ORVO_PDS_FOR_EACH_INDEX(X) X(, int64_t) X(lp64_, int32_t)

/* X(type, name) that makes parameters of a list of arguments, behind the first one */
#define ORVO_PDS_PARAMETER(type, name) , type name

#endif
