// What a test may change about the solver on disk, while no call of the library runs.
#pragma once

#include <cerrno>
#include <cstdint>

#include "core/types.hpp"

struct orvo_pds_ooc_answers {
  int scheme = 0;  // 0: as the budget allows; 2: the one-thread loop; 3: the whole team, even with few panels to share

  int64_t file_calls = 0;       // made so far
  int64_t fail_file_call = -1;  // the one with this number, from 0, fails
  int file_errno = EIO;         // with this error; 0: a transfer moves nothing
  int64_t file_chunk = 0;       // above 0: the most bytes that a call moves, and every other one is interrupted
  bool no_tmpfile = false;      // the file system can't make a file without a name
};

extern ORVO_CORE_API orvo_pds_ooc_answers orvo_pds_ooc_seam;
