/*
 * Checks how packages, cores and logical processors are counted, on made-up system files, quotas
 * and processor identifiers as well as on the real machine. Made-up files lie in a temporary tree,
 * whose path goes to the library through with_core, and the tree has to exist for as long as the
 * library reads it. Most results travel as a machine, so one comparison covers all three counts.
 * Other tests change which processors a thread may run on and check that the count and the
 * thread's mask come out right.
 */
#include "services/topology.hpp"

#include <gtest/gtest.h>
#include <sched.h>

#include <filesystem>
#include <future>
#include <thread>

#include "platform/processors.hpp"
#include "tests/support/settings.hpp"
#include "tests/support/system_files.hpp"

using orvo::test::system_files;
using orvo::test::with_core;

namespace {

// The rows below are written in this order: packages, cores, logical processors.
struct machine {
  int32_t cpus, cores, logical;
  bool operator==(const machine&) const = default;
};
// GoogleTest finds this by its name and the argument's namespace, so it has to stay next to
// machine.
void PrintTo(const machine& m, std::ostream* out) { *out << m.cpus << " / " << m.cores << " / " << m.logical; }

machine detect() {
  machine m;
  orvo_serv_detect_topology(m.cpus, m.cores, m.logical);
  return m;
}

/// A machine with `nodes` nodes of 8 cores with two threads each; as usual, the second threads of all cores are
/// numbered after the first ones.
class machine_files : public system_files {
 public:
  // With 2 nodes there are 16 cores: node 1 has the list "8-15,24-31", and processor 20 has the
  // siblings "4,20".
  explicit machine_files(int nodes) {
    const int cores = 8 * nodes;
    write("sys/devices/system/node/online", "0-" + std::to_string(nodes - 1));
    for (int node = 0; node < nodes; ++node)
      write("sys/devices/system/node/node" + std::to_string(node) + "/cpulist",
            run(8 * node) + "," + run(cores + 8 * node));
    for (int p = 0; p < 2 * cores; ++p)
      write("sys/devices/system/cpu/cpu" + std::to_string(p) + "/topology/thread_siblings_list",
            std::to_string(p % cores) + "," + std::to_string(p % cores + cores));
  }

 private:
  static std::string run(int first) { return std::to_string(first) + "-" + std::to_string(first + 7); }
};

}  // namespace

TEST(topology, counts_what_the_process_may_use) {
  const machine_files files(2);
  with_core core;
  core->system_files = files.path();
  // In the last row 7 lies in node 0, while 8 and 24 are both threads of one core in node 1: 2
  // packages, 2 cores, 3 processors.
  const std::pair<const char*, machine> rows[] = {
      {"0-31", {2, 16, 32}},
      {"0-15", {2, 16, 16}},     // one thread of each core
      {"0-3,16-19", {1, 4, 8}},  // half of a node
      {"7,8,24", {2, 2, 3}},
  };
  for (const auto& [allowed, expected] : rows) {
    core->allowed_processors = allowed;
    EXPECT_EQ(detect(), expected) << allowed;
  }
}

TEST(topology, a_quota_counts_as_processors) {
  constexpr int none = INT32_MAX;
  // The quota is divided by the period and rounded up: 250000 / 100000 = 2.5 gives 3, and half a
  // processor gives 1. A line of /proc/self/cgroup that names cpuset but not cpu doesn't count.
  const struct {
    const char *groups, *file, *text;
    int processors;
  } rows[] = {
      {"0::/user/job", "user/job/cpu.max", "250000 100000", 3},
      {"0::/user/job", "user/cpu.max", "50000 100000", 1},  // of a group above
      {"0::/user/job", "cpu.max", "max 100000", none},
      {"0::/../..", "cpu.max", "400000 100000", 4},  // a container's own group is the root that it sees
      {"5:memory:/job\n4:cpu,cpuacct:/job", "cpu/job/cpu.cfs_quota_us", "150000", 2},
      {"4:cpu,cpuacct:/job", "cpu/cpu.cfs_quota_us", "-1", none},
      {"4:cpuset:/job", "cpu/job/cpu.cfs_quota_us", "150000", none},
  };
  for (const auto& row : rows) {
    // A new tree for each row, or the quota file of an earlier row would still be found.
    const system_files files;
    with_core core;
    core->system_files = files.path();
    files.write("proc/self/cgroup", row.groups);
    files.write(std::string("sys/fs/cgroup/") + row.file, row.text);
    files.write("sys/fs/cgroup/cpu/job/cpu.cfs_period_us", "100000");
    EXPECT_EQ(orvo::platform::GetProcessorQuota(), row.processors) << row.groups << " " << row.file;
  }
}

TEST(topology, one_core_when_there_is_no_memory) {
  with_core core;
  core->allocations = core->fail_allocation = 0;
  EXPECT_EQ(detect(), (machine{1, 1, 1}));
}

// Before anybody asks, an OpenMP runtime that binds threads has moved the main thread to a single place.
TEST(topology, bound_threads_see_the_whole_machine) {
  // This is the second run, started below with the variable set. It must return here, or it would
  // start yet another one.
  if (const char* cores = getenv("ORVO_TEST_CORES")) {
    EXPECT_EQ(detect().cores, atoi(cores));
    return;
  }
  const std::string program = std::filesystem::read_symlink("/proc/self/exe");
  const std::string cores = std::to_string(detect().cores);
  const std::string command = "OMP_PROC_BIND=true ORVO_TEST_CORES=" + cores + " " + program + " --gtest_filter=*bound*";
  EXPECT_EQ(system(command.c_str()), 0);
}

TEST(topology, legacy_way_visits_every_processor_and_returns) {
  // Counted from the real files, before the path below leaves the library without them.
  const int32_t logical = detect().logical;
  with_core core;
  core->system_files = "/nowhere";
  cpu_set_t before, after;
  // This way of counting moves the thread from processor to processor, so its mask is compared
  // before and after.
  sched_getaffinity(0, sizeof before, &before);
  const machine found = detect();
  sched_getaffinity(0, sizeof after, &after);
  EXPECT_TRUE(CPU_EQUAL(&before, &after));
  // A full count is expected only if the process may use every online processor and there are at
  // most 64; otherwise it is 1.
  const bool whole_machine = logical == sysconf(_SC_NPROCESSORS_ONLN) && logical <= 64;
  EXPECT_EQ(found.logical, whole_machine ? logical : 1);
  EXPECT_GE(found.cores, found.cpus);

  core->allowed_processors = "1";
  EXPECT_EQ(detect(), (machine{1, 1, 1}));
}

TEST(topology, a_pinned_main_thread_hides_no_processor_of_the_others) {
  const machine whole = detect();
  std::promise<void> counted;
  // A pid of 0 pins only the calling thread. This one keeps the wide mask, and must live until the
  // count is done.
  std::thread other([&] { counted.get_future().wait(); });
  cpu_set_t before, one;
  sched_getaffinity(0, sizeof before, &before);
  CPU_ZERO(&one);
  CPU_SET(sched_getcpu(), &one);
  sched_setaffinity(0, sizeof one, &one);
  const machine found = detect();
  sched_setaffinity(0, sizeof before, &before);
  counted.set_value();
  other.join();
  EXPECT_EQ(found, whole);
}

TEST(topology, identifiers_split_into_package_core_and_thread) {
  // With the shape {8, 4} the identifiers 0 to 7 are one package and 8 to 15 the next; two threads
  // per core leave 4 cores in each.
  const struct {
    package_shape package;
    int32_t threads_per_core;
    machine expected;  // for the identifiers 0 to 15
  } rows[] = {
      {{8, 4}, 2, {2, 8, 16}},  // two packages of 4 cores with two threads
      {{8, 8}, 1, {2, 16, 16}},
      {{16, 6}, 2, {1, 8, 16}},   // identifiers leave room for 8 cores
      {{1, 1}, 1, {16, 16, 16}},  // a processor that doesn't tell
  };
  for (const auto& row : rows) {
    apic_census census(row.threads_per_core);
    for (uint32_t apic = 0; apic < 16; ++apic) census.add(apic, row.package);
    machine found;
    census.result(found.cpus, found.cores, found.logical);
    EXPECT_EQ(found, row.expected);
  }

  // The same identifier on all 8 visits: the result is one package with 8 cores, one for each
  // visit.
  apic_census unpinned(2);  // one processor answers for all
  for (int visit = 0; visit < 8; ++visit) unpinned.add(5, {8, 4});
  machine found;
  unpinned.result(found.cpus, found.cores, found.logical);
  EXPECT_EQ(found, (machine{1, 8, 8}));
}
