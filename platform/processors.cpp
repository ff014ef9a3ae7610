#include "platform/processors.hpp"

#include <omp.h>
#include <sched.h>
#include <sys/resource.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <atomic>
#include <bit>
#include <cerrno>
#include <cmath>
#include <cstdio>
#include <memory>
#include <new>
#include <set>
#include <sstream>
#include <string>
#include <vector>

#include "core/test_seam.h"
#include "platform/system.hpp"

namespace orvo::platform {

namespace {

thread_local uint32_t last_error = 0;

using processor_set = std::set<int>;

/// "0-3,8" is 0 1 2 3 8
processor_set parse_list(const std::string& text) {
  processor_set set;
  for (const char* at = text.c_str(); *at >= '0' && *at <= '9';) {
    char* end;
    const long first = strtol(at, &end, 10);
    const long last = *end == '-' ? strtol(end + 1, &end, 10) : first;
    for (long p = first; p <= last; ++p) set.insert(static_cast<int>(p));
    at = *end == ',' ? end + 1 : end;
  }
  return set;
}

/// What a file of the system's holds, nothing when there is none. A file stream would read it by a function of the
/// program's, if that has one called `read`.
std::istringstream open(const std::string& file) {
  const std::unique_ptr<FILE, decltype([](FILE* stream) { fclose(stream); })> stream(
      fopen((orvo_core_seam.system_files + file).c_str(), "re"));
  if (!stream) {
    // Without memory no file opens: that mustn't pass for one that isn't there.
    if (errno == ENOMEM) throw std::bad_alloc();
    return std::istringstream();
  }
  std::string text;
  std::array<char, 4096> part;
  while (const size_t length = fread(part.data(), 1, part.size(), stream.get())) text.append(part.data(), length);
  return std::istringstream(text);
}

/// The first line of a file of the system's, empty when there is none
std::string read(const std::string& file) {
  std::string line;
  std::getline(open(file), line);
  return line;
}

constexpr int mask_words = 128;  // 8192 processors
using affinity = uint64_t[mask_words];

bool get_affinity(pid_t thread, affinity& mask) {
  std::fill_n(mask, mask_words, 0);
  return sched_getaffinity(thread, sizeof mask, reinterpret_cast<cpu_set_t*>(mask)) == 0;
}

int64_t count_processors(const auto& mask) {
  int64_t count = 0;
  for (const uint64_t word : mask) count += std::popcount(word);
  return count;
}

/// The mask of one thread doesn't tell what the process may use. An OpenMP runtime that binds threads has moved this
/// one to a single place, but knows all places. Without any, the program may have pinned its threads one by one.
processor_set allowed_processors() {
  if (orvo_core_seam.allowed_processors) return parse_list(orvo_core_seam.allowed_processors);
  processor_set set;
  for (int place = 0; place < omp_get_num_places(); ++place) {
    std::vector<int> members(omp_get_place_num_procs(place));
    omp_get_place_proc_ids(place, members.data());
    set.insert(members.begin(), members.end());
  }
  if (!set.empty()) return set;
  const auto add_processors_of = [&set](pid_t thread) {
    affinity mask;
    if (!get_affinity(thread, mask)) return;
    for (int p = 0; p < 64 * mask_words; ++p)
      if (mask[p / 64] >> (p % 64) & 1) set.insert(p);
  };
  add_processors_of(getpid());
  constexpr int just_started = 64;
  std::vector<int32_t> threads(thread_count() + just_started);
  threads.resize(threads_of_process(threads.data(), std::ssize(threads)));
  for (const int32_t thread : threads) add_processors_of(thread);
  return set;
}

/// A program built by clang brings LLVM's OpenMP runtime, which then runs our teams, too. GCC's is loaded with this
/// library all the same, and where threads are to be bound (OMP_PROC_BIND, OMP_PLACES) it has just bound this one to
/// its first place. LLVM's would later take that for all that the process may use, so the thread gets all places back.
bool give_back_places() {
  void* const gcc = dlopen("libgomp.so.1", RTLD_NOW | RTLD_NOLOAD);
  if (!gcc) return false;
  const auto of_gcc = [gcc]<class F>(F*, const char* name) { return reinterpret_cast<F*>(GetProcAddress(gcc, name)); };
  const auto num_places = of_gcc(omp_get_num_places, "omp_get_num_places");
  if (num_places == omp_get_num_places) return false;  // our teams run on GCC's runtime
  const auto place_num_procs = of_gcc(omp_get_place_num_procs, "omp_get_place_num_procs");
  const auto place_proc_ids = of_gcc(omp_get_place_proc_ids, "omp_get_place_proc_ids");
  affinity first = {}, all = {}, now;
  for (int place = 0; place < num_places(); ++place) {
    std::vector<int> members(place_num_procs(place));
    place_proc_ids(place, members.data());
    for (const int p : members) all[p / 64] |= uint64_t{1} << p % 64;
    if (place == 0) std::ranges::copy(all, first);
  }
  // A thread that the program itself has bound stays where it is.
  if (!get_affinity(0, now) || !std::ranges::equal(now, first)) return false;
  return sched_setaffinity(0, sizeof all, reinterpret_cast<cpu_set_t*>(all)) == 0;
}
[[maybe_unused]] const bool places_are_given_back = give_back_places();

/// Each core is named by the list of its threads; nothing when the system has no such list.
std::set<std::string> cores_of(const processor_set& allowed) {
  std::set<std::string> cores;
  for (const int p : allowed)
    cores.insert(read("/sys/devices/system/cpu/cpu" + std::to_string(p) + "/topology/thread_siblings_list"));
  if (cores.count("")) cores.clear();
  return cores;
}

constexpr int32_t no_quota = INT32_MAX;

int32_t to_processors(double quota, double period) {
  return quota > 0 && period > 0 ? static_cast<int32_t>(std::ceil(quota / period)) : no_quota;
}

/// What one control group grants: "200000 100000" in cpu.max, or "max" for the first; in the older layout two files,
/// the first with -1 for no quota.
int32_t quota_of(const std::string& folder) {
  double quota = 0, period = 0;
  if (open(folder + "/cpu.max") >> quota >> period) return to_processors(quota, period);
  open(folder + "/cpu.cfs_quota_us") >> quota;
  open(folder + "/cpu.cfs_period_us") >> period;
  return to_processors(quota, period);
}

}  // namespace

uint32_t GetLastError() { return last_error; }

bool GetLogicalProcessorInformationEx(void* buffer, uint32_t* length) {
  const processor_set allowed = allowed_processors();
  const std::set<std::string> cores = cores_of(allowed);
  if (cores.empty()) {
    last_error = ERROR_NOT_SUPPORTED;
    return false;
  }
  const processor_set online = parse_list(read("/sys/devices/system/node/online"));
  const auto nodes = std::count_if(online.begin(), online.end(), [&](int node) {
    const processor_set members = parse_list(read("/sys/devices/system/node/node" + std::to_string(node) + "/cpulist"));
    return std::any_of(members.begin(), members.end(), [&](int p) { return allowed.count(p) != 0; });
  });

  const auto needed = static_cast<uint32_t>((cores.size() + nodes) * sizeof(processor_record));
  const bool fits = *length >= needed;
  *length = needed;
  if (!fits) {
    last_error = ERROR_INSUFFICIENT_BUFFER;
    return false;
  }
  auto* record = static_cast<processor_record*>(buffer);
  record = std::fill_n(record, cores.size(), processor_record{RelationProcessorCore, sizeof(processor_record)});
  std::fill_n(record, nodes, processor_record{RelationNumaNode, sizeof(processor_record)});
  return true;
}

int32_t GetActiveProcessorCount() { return static_cast<int32_t>(allowed_processors().size()); }

/// Each line of /proc/self/cgroup names a group:  0::/user/job  or, in the older layout,  4:cpu,cpuacct:/user/job
int32_t GetProcessorQuota() {
  int32_t least = no_quota;
  std::istringstream groups = open("/proc/self/cgroup");
  for (std::string line; std::getline(groups, line);) {
    const size_t controllers = line.find(':') + 1, path = line.find(':', controllers) + 1;
    if (controllers == 0 || path == 0) continue;
    const bool unified = path == controllers + 1;
    const std::string names = ',' + line.substr(controllers, path - controllers - 1) + ',';
    if (!unified && names.find(",cpu,") == std::string::npos) continue;
    // A container may see its own group as the root of all, whatever the name says: groups that aren't there grant all.
    const std::string root = unified ? "/sys/fs/cgroup" : "/sys/fs/cgroup/cpu";
    for (std::string group = line.substr(path);; group.resize(group.rfind('/'))) {
      least = std::min(least, quota_of(root + group));
      if (group.find('/') == std::string::npos) break;
    }
  }
  return least;
}

/// A runtime that binds threads has moved this one to a single place, but its teams go to all places.
int64_t processors_of_this_thread() {
  if (orvo_core_seam.allowed_processors) return std::ssize(allowed_processors());
  if (omp_get_num_places() > 0) return omp_get_num_procs();
  affinity mask;
  if (!get_affinity(0, mask)) return omp_get_num_procs();
  return count_processors(mask);
}

/// The fourth word of "0.20 0.18 0.12 2/80 11206"
int64_t running_threads() {
  double loads[3];
  int64_t running = 1;
  open("/proc/loadavg") >> loads[0] >> loads[1] >> loads[2] >> running;
  return running;
}

int64_t running_beside(std::span<const int32_t> these) {
  const no_cancellation uninterrupted;
  const int32_t self = this_thread();
  std::array<int32_t, 64> threads;
  const int64_t count = threads_of_process(threads.data(), std::ssize(threads));
  return std::count_if(threads.begin(), threads.begin() + count, [&](int32_t thread) {
    return thread != self && std::ranges::find(these, thread) == these.end() && is_running(thread);
  });
}

int64_t processors_of_team() {
  const int64_t own = processors_of_this_thread();
  if (orvo_core_seam.allowed_processors || omp_get_num_places() > 0) return own;
  std::array<int32_t, 64> before;
  const int64_t threads = threads_of_process(before.data(), std::ssize(before));
  std::array<std::atomic<uint64_t>, mask_words> all = {};
  std::atomic<bool> team_is_new = threads > 0;
#pragma omp parallel
  {
    affinity mask;
    if (get_affinity(0, mask))
      for (int k = 0; k < mask_words; ++k) all[k] |= mask[k];
    const bool was_there = std::count(before.begin(), before.begin() + threads, this_thread()) > 0;
    if (was_there && omp_get_thread_num() > 0) team_is_new = false;
  }
  const int64_t together = count_processors(all);
  // Threads that were started for this question alone end again. Older ones may keep data of the program's.
  if (together <= own && team_is_new) omp_pause_resource(omp_pause_soft, omp_get_initial_device());
  return std::max(own, together);
}

busy_clock::busy_clock() {
  const processor_set allowed = allowed_processors();
  for (const int p : allowed) {
    counted_.resize(p + 1);
    counted_[p] = true;
  }
  const size_t cores = cores_of(allowed).size();
  processors_ = static_cast<int64_t>(allowed.size());
  counts_nice_ = getpriority(PRIO_PROCESS, 0) > 0;
  cores_ = cores > 0 ? static_cast<int64_t>(cores) : processors_;
}

/// A line a processor, in ticks:  cpu0 user nice system idle iowait irq softirq ...
double busy_clock::seconds() const {
  const double ticks_a_second = static_cast<double>(sysconf(_SC_CLK_TCK));
  std::istringstream times = open("/proc/stat");
  std::string line;
  std::getline(times, line);  // all processors together
  double ticks = 0;
  bool known = false;
  while (std::getline(times, line) && line.compare(0, 3, "cpu") == 0) {
    unsigned processor = 0;
    unsigned long long user, nice, system, idle, iowait, irq, softirq;
    if (sscanf(line.c_str(), "cpu%u %llu %llu %llu %llu %llu %llu %llu", &processor, &user, &nice, &system, &idle,
               &iowait, &irq, &softirq) != 8)
      continue;
    if (processor >= counted_.size() || !counted_[processor]) continue;
    ticks += static_cast<double>(user + (counts_nice_ ? nice : 0) + system + irq + softirq);
    known = true;
  }
  return known ? ticks / ticks_a_second : -1;
}

void GetProcessAffinityMask(uint64_t* process, uint64_t* system) {
  *process = *system = 0;
  const long online = sysconf(_SC_NPROCESSORS_ONLN);
  const processor_set allowed = allowed_processors();
  if (online < 1 || online > 64 || allowed.empty() || *allowed.rbegin() >= 64) return;
  *system = ~uint64_t{0} >> (64 - online);
  for (const int p : allowed) *process |= uint64_t{1} << p;
}

uint64_t SetThreadAffinityMask(uint64_t mask) {
  affinity former, wanted = {mask};
  // 0 is the calling thread
  if (!get_affinity(0, former) || sched_setaffinity(0, sizeof wanted, reinterpret_cast<cpu_set_t*>(wanted)) != 0)
    return 0;
  return former[0];
}

}  // namespace orvo::platform
