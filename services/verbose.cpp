// The line that reports one call of a library function
#include <omp.h>

#include <atomic>
#include <cstdarg>

#include "core/offload/framework.hpp"
#include "core/serv/reproducibility.hpp"
#include "orvo/serv.h"

namespace {

/// A text that is cut where the line is full
struct verbose_line {
  // One byte stays kept for the closing zero, so a line holds at most 399 characters.
  char text[400] = "";
  int32_t used = 0;
};

// Appends at the end of what is there and never past the array. A text that doesn't fit, or a
// formatter that reports failure with a negative length, sets used to 399; later calls then have
// no room and add nothing.
[[gnu::format(printf, 2, 3)]] void orvo_serv_verbose_append(verbose_line& line, const char* format, ...) {
  const int32_t room = static_cast<int32_t>(sizeof line.text) - 1 - line.used;
  va_list arguments;
  va_start(arguments, format);
  const int length = orvo_serv_vsnprintf_s(line.text + line.used, room + 1, room, format, arguments);
  va_end(arguments);
  line.used += length >= 0 && length <= room ? length : room;
}

// Picks the largest unit in which the number is above 1: 0.0025 s prints as 2.50ms, 3e-8 s as
// 30ns. Exactly 1 s isn't above 1 and prints as 1000.00ms.
void append_time(verbose_line& line, double seconds) {
  // Written as a negation so that NaN lands here too, together with zero and negative times.
  if (!(seconds > 0))
    orvo_serv_verbose_append(line, "%.2fs", 0.0);
  else if (seconds > 1)
    orvo_serv_verbose_append(line, "%.2fs", seconds);
  else if (seconds * 1e3 > 1)
    orvo_serv_verbose_append(line, "%.2fms", seconds * 1e3);
  else if (seconds * 1e6 > 1)
    orvo_serv_verbose_append(line, "%.2fus", seconds * 1e6);
  else
    orvo_serv_verbose_append(line, "%.0fns", seconds * 1e9);
}

void append_reproducibility(verbose_line& line) {
  constexpr auto& names = orvo::reproducibility_names;
  const int mode = orvo_serv_cbwr_get(1);
  // The table may have gaps, so a mode within its range still needs a name. Others print as
  // hexadecimal digits, -1 as ffffffff.
  if (mode >= 0 && mode < static_cast<int>(std::size(names)) && names[mode])
    orvo_serv_verbose_append(line, " CNR:%s", names[mode]);
  else
    orvo_serv_verbose_append(line, " CNR:?%x", mode);
}

/// The global budget, and those of the domains that have another one
void append_budgets(verbose_line& line) {
  // Indexed by the domain's number, so the order must follow the ORVO_DOMAIN constants.
  static constexpr const char* names[] = {nullptr, "BLAS", "FFT", "VML", "ZOVUVOD"};
  const int32_t all = orvo_serv_get_max_threads();
  orvo_serv_verbose_append(line, " NThr:%d", all);
  // With 8 threads overall and 4 for BLAS the text is " NThr:8,BLAS:4".
  for (int domain = ORVO_DOMAIN_BLAS; domain <= ORVO_DOMAIN_ZOVUVOD; ++domain)
    if (const int32_t own = orvo_serv_domain_get_max_threads(domain); own != all)
      orvo_serv_verbose_append(line, ",%s:%d", names[domain], own);
}

/// How offloaded work is divided between the host and the cards
void append_work_division(verbose_line& line) {
  orvo_serv_verbose_append(line, " WDiv:HOST:%+6.3f", orvo_serv_zep_get_workdivision(orvo_host_unit));
  for (int card = 1; card <= orvo_aa_fw_get_device_count(); ++card)  // the line counts them from 0
    orvo_serv_verbose_append(line, " WDiv:%d:%+6.3f", card - 1, orvo_serv_zep_get_workdivision(card));
}

// Code 0 adds nothing to the line; an unknown code is shown in hexadecimal.
void append_interface(verbose_line& line, int32_t code) {
  switch (code) {
    case 0: return;
    case -2: return orvo_serv_verbose_append(line, " stdcall");
    case -1: return orvo_serv_verbose_append(line, " cdecl");
    case 1: return orvo_serv_verbose_append(line, " lp64");
    case 2: return orvo_serv_verbose_append(line, " ilp64");
    default: return orvo_serv_verbose_append(line, " iface%x", code);
  }
}

/// The library's build and the machine
verbose_line header(int32_t interface_code) {
  orvo_serv_version version;
  orvo_serv_get_version(&version);
  verbose_line line;
  orvo_serv_verbose_append(line, "ORVO_VERBOSE Tavrin(R) ORVO %d.%d", version.major, version.minor);
  if (version.update > 0) orvo_serv_verbose_append(line, " Update %d", version.update);
  orvo_serv_verbose_append(line, " %s build %s for %s %s, Linux", version.status, version.build, version.platform,
                           version.processor);
  orvo_serv_verbose_append(line, " %.2fGHz", orvo_serv_get_max_cpu_frequency());
  append_interface(line, interface_code);
  orvo_serv_verbose_append(line, " tavrin_thread NZEPDev:%d", orvo_aa_fw_get_device_count());
  return line;
}

// Read without the lock on each call, and written only under header_lock.
std::atomic<bool> header_printed{false};
int32_t header_lock = 0;

}  // namespace

int32_t orvo_serv_print_verbose_info(int32_t interface_code, const char* call, double seconds) {
  verbose_line line;
  append_time(line, seconds);
  append_reproducibility(line);
  orvo_serv_verbose_append(line, " Dyn:%d FastMM:%d TID:%-2d", orvo_serv_get_dynamic(),
                           orvo_serv_get_fast_mm_status() == 0, omp_get_thread_num());
  append_budgets(line);
  append_work_division(line);

  if (!header_printed) {
    // Built before the lock is taken, so that the lock covers just the printing. Several threads
    // may build a header at once, but one prints it, with the interface code of its own call.
    const verbose_line first = header(interface_code);
    orvo_serv_lock(&header_lock);
    // Asked again, because another thread may have printed the header while this one waited.
    if (!header_printed) orvo_serv_format_print(0, "%s\n", 1, first.text);
    // Set after the printing: a thread that sees it set can rely on the header standing above its
    // own line.
    header_printed = true;
    orvo_serv_unlock(&header_lock);
  }
  return orvo_serv_format_print(0, "ORVO_VERBOSE %s %s\n", 2, call, line.text);
}
