// The exported routines of the direct solver take up to fifty arguments, all by address. Their lists stand in the
// headers of orvo/, and the records of arguments are made from them. Arguments that several lists have are named alike,
// so that one function fills them in all records, and no pointer can slip into the place of another.
#pragma once

#include "core/types.hpp"

#define ORVO_PDS_MEMBER(type, name) type name = nullptr;
#define ORVO_PDS_NEXT_MEMBER(type, name) , name
/// A record with a member for each argument of a list, which has all but the first. call() hands them to a routine.
#define ORVO_PDS_ARGUMENT_RECORD(record, LIST)                                \
  template <class T, class I>                                                 \
  struct record {                                                             \
    LIST(ORVO_PDS_MEMBER, T, real_of<T>, I)                                   \
                                                                              \
    template <class Routine, class First, class... Blocks>                    \
    void call(Routine* routine, First first, Blocks... blocks) const {        \
      routine(first LIST(ORVO_PDS_NEXT_MEMBER, T, real_of<T>, I), blocks...); \
    }                                                                         \
  };
