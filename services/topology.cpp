#include "services/topology.hpp"

#include <cpuid.h>

#include <algorithm>
#include <bit>

#include "core/serv/work_buffer.hpp"

#include "platform/processors.hpp"

using namespace orvo::platform;

bool orvo_serv_detect_topology(int32_t& cpus, int32_t& cores, int32_t& logical) {
  cpus = cores = logical = 1;
  uint32_t length = 0;
  if (GetLogicalProcessorInformationEx(nullptr, &length)) return true;
  if (GetLastError() == ERROR_NOT_SUPPORTED) {
    orvo_serv_legacy_cpu_topology(cpus, cores, logical);
    return true;
  }
  if (GetLastError() != ERROR_INSUFFICIENT_BUFFER) return true;
  const orvo::work_buffer<char> records(length);
  if (!records) return false;
  if (!GetLogicalProcessorInformationEx(records.data(), &length)) return true;

  int32_t counts[2] = {};  // by relationship: cores, NUMA nodes
  for (const char* at = records.data(); at < records.data() + length;) {
    const auto& record = *reinterpret_cast<const processor_record*>(at);
    if (record.relationship == RelationProcessorCore || record.relationship == RelationNumaNode)
      ++counts[record.relationship];
    at += record.size;
  }
  cores = counts[RelationProcessorCore];
  cpus = std::max(1, counts[RelationNumaNode]);
  logical = GetActiveProcessorCount();
  return true;
}

// --- the legacy way: an identifier holds, from the top, the package, the core and the thread of a processor

void apic_census::add(uint32_t apic, package_shape package) {
  // the bits that number x things
  const auto width = [](int32_t x) { return std::bit_width(static_cast<uint16_t>(x - 1)); };
  const uint32_t above_thread = 0xffu << width(threads_per_core_);
  const uint32_t package_id = apic & (0xffu << width(package.logical)) & 0xff;
  const uint32_t core_id = apic & (above_thread ^ (above_thread << width(package.cores))) & 0xff;
  identifiers_.set(apic & 0xff);
  packages_.set(package_id);
  cores_.set(package_id | core_id);
  ++visited_;
}

void apic_census::result(int32_t& cpus, int32_t& cores, int32_t& logical) const {
  if (visited_ == 0) return;
  logical = visited_;
  // In some sandboxes a thread can't choose its processor: one of them answered for several.
  if (identifiers_.count() < static_cast<size_t>(visited_)) {
    cpus = 1;
    cores = visited_;
    return;
  }
  cpus = static_cast<int32_t>(packages_.count());
  cores = static_cast<int32_t>(cores_.count());
}

/// Only processors that describe their cores in leaf 4 are asked. On all others each logical processor counts as a
/// package of its own: what they say of their logical processors doesn't tell threads from cores.
static package_shape present_package() {
  uint32_t a, b, c, d;
  const uint32_t leaves = __get_cpuid_max(0, nullptr);
  if (leaves < 4) return {};
  __cpuid_count(4, 0, a, b, c, d);
  const int32_t cores = static_cast<int32_t>(a >> 26) + 1;
  if (a == 0) return {};
  __cpuid(1, a, b, c, d);
  if (!(d >> 28 & 1)) return {};
  return {static_cast<int32_t>(b >> 16 & 0xff), cores};
}

static uint32_t present_apic() {
  uint32_t a, b, c, d;
  __cpuid(1, a, b, c, d);
  return b >> 24;
}

void orvo_serv_legacy_cpu_topology(int32_t& cpus, int32_t& cores, int32_t& logical) {
  cpus = cores = logical = 1;
  uint64_t process, system;
  GetProcessAffinityMask(&process, &system);
  if (process != system) return;

  const package_shape package = present_package();
  apic_census census(std::max(1, package.logical / package.cores));
  uint64_t former = 0;
  for (uint64_t mask = 1; mask != 0 && mask <= system; mask <<= 1) {
    const uint64_t left = SetThreadAffinityMask(mask);
    if (left == 0) continue;
    if (former == 0) former = left;
    census.add(present_apic(), present_package());
  }
  if (former != 0) SetThreadAffinityMask(former);
  census.result(cpus, cores, logical);
}
