/*
 * Prints progress to standard output: a percentage line that grows over several calls, and a line
 * per CGS iteration.
 */
#include "core/direct_solver/vectors.hpp"

#include <cstdio>

namespace orvo::pds {

void orvo_pds_prints_per_cent(percent_line mode, int percent) {
  if (mode == percent_line::open) std::printf("Factored:");
  std::printf(" %d%%%s", percent, percent >= 100 ? "\n" : "");
  // Without a newline the text could wait in the buffer.
  std::fflush(stdout);
}

void orvo_pds_wr_test_cgs(int64_t iteration, double measure, int64_t print) {
  if (print != 0) std::printf(" cgs-iteration:%2lld.%12.3E\n", static_cast<long long>(iteration), measure);
}

}  // namespace orvo::pds
