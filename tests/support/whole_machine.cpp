// Part of every test: teams have the size that the test asks for, however busy the machine is and however small the
// work.
#include "core/test_seam.h"

[[maybe_unused]] static const bool teams_come_as_asked = [] {
  orvo_core_seam.follow_load = false;
  orvo_core_seam.teams_for_any_work = true;
  return true;
}();
