// Part of every test: teams have the size that the test asks for, however busy the machine is.
#include "core/test_seam.h"

[[maybe_unused]] static const bool others_are_ignored = (orvo_core_seam.follow_load = false, true);
