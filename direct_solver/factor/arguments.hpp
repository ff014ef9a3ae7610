// The arguments of the exported factorizations as records, whose members have the arguments' names. The records and the
// calls are made from the lists in orvo/pds_factor.h, so no argument can slip into the place of another.
#pragma once

#include "core/types.hpp"
#include "orvo/pds_factor.h"

namespace orvo::pds {

#define ORVO_PDS_MEMBER(type, name) type name = nullptr;
#define ORVO_PDS_NEXT_MEMBER(type, name) , a.name

template <class T, class I>
struct queue_arguments {
  ORVO_PDS_QUEUE_ARGUMENTS(ORVO_PDS_MEMBER, T, real_of<T>, I)

  template <class Routine, class... Blocks>
  friend void call_scheme(Routine* routine, const queue_arguments& a, Blocks... blocks) {
    routine(nullptr ORVO_PDS_QUEUE_ARGUMENTS(ORVO_PDS_NEXT_MEMBER, T, real_of<T>, I), blocks...);
  }
};

template <class T, class I>
struct tree_arguments {
  ORVO_PDS_TREE_ARGUMENTS(ORVO_PDS_MEMBER, T, real_of<T>, I)

  template <class Routine, class... Blocks>
  friend void call_scheme(Routine* routine, const tree_arguments& a, Blocks... blocks) {
    routine(nullptr ORVO_PDS_TREE_ARGUMENTS(ORVO_PDS_NEXT_MEMBER, T, real_of<T>, I), blocks...);
  }
};

#undef ORVO_PDS_MEMBER
#undef ORVO_PDS_NEXT_MEMBER

}  // namespace orvo::pds
