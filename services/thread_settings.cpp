/*
 * Answers how many threads a call may use. A query takes the calling thread's own count first;
 * without one it makes sure that the environment and the topology have been read, picks the count
 * of the domain or else the general one, and passes it through budget, which fits it to the cores,
 * an enclosing region and the MPI ranks. Setters write to the same atomics without initializing
 * anything. The environment fills only counts that are still negative, so a setter that came
 * earlier keeps its value.
 */
#include "services/thread_settings.hpp"

#include <omp.h>

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <memory>
#include <mutex>
#include <new>
#include <string_view>

#include "core/serv/services.hpp"
#include "orvo/serv.h"
#include "platform/processors.hpp"
#include "platform/system.hpp"
#include "services/atexit_list.hpp"
#include "services/topology.hpp"

using namespace orvo::platform;

// These are plain fields, so readers call orvo_serv_ensure_initialized first: its acquire load of
// init_pending makes them visible.
orvo_serv_topology orvo_topology;

namespace {

// Enough for the settings, as each stands alone. Only created and init_pending publish other data
// and need release and acquire.
constexpr auto relaxed = std::memory_order_relaxed;

orvo_serv_thread_settings settings;
std::mutex init_mutex;
std::atomic<int32_t> ppn_cache{0};  // 0: not determined yet

// --- the calling thread's own count

struct orvo_serv_tls_slot {
  uint32_t index = 0;
  // Set after index, with release order, so whoever sees true also sees a valid index.
  std::atomic<bool> created{false};
  int32_t lock = 0;
};
orvo_serv_tls_slot own_count;

void orvo_serv_tls_key_release(void* argument) {
  auto& slot = *static_cast<orvo_serv_tls_slot*>(argument);
  // The exchange lets only one call free the slot, even if the release runs twice.
  if (slot.created.exchange(false)) TlsFree(slot.index);
}

void orvo_serv_ensure_tls_slot() {
  if (own_count.created.load(std::memory_order_acquire)) return;
  orvo_serv_lock(&own_count.lock);
  if (!own_count.created.load(relaxed)) {
    const uint32_t index = TlsAlloc();
    // Without a slot, created stays false: own_num_threads answers 0, and the next call tries
    // again.
    if (index != ~uint32_t{0}) {
      own_count.index = index;
      own_count.created.store(true, std::memory_order_release);
      orvo_serv_atexit_register(orvo_serv_tls_key_release, &own_count);
    }
  }
  orvo_serv_unlock(&own_count.lock);
}

/// A copy of the process has a single thread: another one that held a lock isn't there to release it.
void in_copy() { std::construct_at(&init_mutex); }
[[maybe_unused]] const int fork_is_watched = on_fork(nullptr, in_copy);

/// A fork waits for the locks of LLVM's OpenMP runtime only once that has started, so it starts with the library.
/// omp_get_max_threads would start it, too, but with OMP_PROC_BIND also bind this thread to a processor.
[[maybe_unused]] const int runtime_has_started = omp_get_dynamic();

int32_t own_num_threads() {
  orvo_serv_ensure_tls_slot();
  if (!own_count.created.load(relaxed)) return 0;
  // The count is stored in the pointer itself, so there is no memory to free when a thread ends. 0
  // means that the thread has no count of its own.
  return static_cast<int32_t>(reinterpret_cast<intptr_t>(TlsGetValue(own_count.index)));
}

// --- environment

constexpr int value_size = 256;

// True for an empty text as well, which is why read_count looks at the first character itself.
bool all_digits(const char* text) { return text[strspn(text, "0123456789")] == 0; }

/// atol, held within 32 bits
int32_t to_count(const char* text) {
  return static_cast<int32_t>(std::clamp(strtol(text, nullptr, 10), long{INT32_MIN}, long{INT32_MAX}));
}

/// What can't be read is taken as one thread.
int32_t read_count(const char* variable, const char* value) {
  // "4x" and "-4" end in the warning, while "0" passes as 0 and is dropped by the callers, which
  // store only counts from 1.
  if (*value && all_digits(value)) return to_count(value);
  fprintf(stderr, "ORVO WARNING: %s: \"%s\" is no number of threads, taken as 1\n", variable, value);
  return 1;
}

/// Stores a value unless a setter or an earlier source has.
void set_if_unset(std::atomic<int32_t>& word, int32_t value) {
  // A failed exchange reloads present, so a setter that gets in between ends the loop and its
  // value stays. 0 counts as set here, though budget takes it as no request.
  int32_t present = word.load(relaxed);
  while (present < 0 && !word.compare_exchange_weak(present, value, relaxed)) {
  }
}

/// "ORVO_DOMAIN_ALL=2, ORVO_DOMAIN_BLAS=4": names and counts, loosely separated
void read_domain_counts(const char* text) {
  // The position of a name is its index in domain_num_threads, so the order must agree with the
  // ORVO_DOMAIN constants that the setters use.
  static constexpr const char* names[] = {"ORVO_DOMAIN_ALL", "ORVO_DOMAIN_BLAS", "ORVO_DOMAIN_FFT", "ORVO_DOMAIN_VML",
                                          "ORVO_DOMAIN_ZOVUVOD"};
  constexpr const char* separators = " ,;:\"'";
  for (const char* at = text;;) {
    at += strspn(at, separators);
    const size_t name_length = strcspn(at, "=\"' ");
    // Ends the loop at the end of the text, but also at a "=" without a name before it.
    if (name_length == 0) return;
    const char* name = at;
    at += name_length;
    at += strspn(at, " =");
    char value[value_size] = {};
    const size_t value_length = strcspn(at, separators);
    // Fits because the caller's text comes from a buffer of value_size, too. The zeroed array
    // supplies the terminator.
    memcpy(value, at, value_length);
    at += value_length;
    if (*at) ++at;

    const int32_t count = read_count("ORVO_DOMAIN_NUM_THREADS", value);
    int domain = 0;
    while (domain < 5 && std::string_view(name, name_length) != names[domain]) ++domain;
    if (domain == 5)
      fprintf(stderr, "ORVO WARNING: ORVO_DOMAIN_NUM_THREADS: there is no domain \"%.*s\"\n",
              static_cast<int>(name_length), name);
    else if (count >= 1)
      set_if_unset(domain == 0 ? settings.num_threads : settings.domain_num_threads[domain], count);
  }
}

/// Only the exact words FALSE and false, plain or quoted, switch dynamic mode off.
int32_t read_dynamic(char* text) {
  text += strspn(text, " \"'");
  // Cuts the text in place, so the caller's buffer must be writable.
  text[strcspn(text, " \"'")] = 0;
  const auto is = [text](const char* word) { return strcmp(text, word) == 0; };
  if (is("FALSE") || is("false")) return 0;
  if (!is("TRUE") && !is("true") && !is("1"))
    fprintf(stderr, "ORVO WARNING: ORVO_DYNAMIC: \"%s\" is neither true nor false, taken as true\n", text);
  return 1;
}

int32_t find_ranks_per_node() {
  struct source {
    const char* variable;
    char end;  // what must follow the number
  };
  static constexpr source sources[] = {{"ORVO_MPI_PPN", 0},
                                       {"Q_MPI_NUMBER_OF_MPI_PROCESSES_PER_NODE", 0},
                                       {"Q_MPI_PIN_MAPPING", ':'},
                                       {"OMPI_COMM_WORLD_LOCAL_SIZE", 0},
                                       {"MPI_LOCALNRANKS", 0}};
  for (const source& s : sources) {
    char value[value_size], *end;
    if (orvo_serv_getenv(s.variable, value, value_size) <= 0) continue;
    const long ranks = strtol(value, &end, 10);
    // The first source with a positive number and the right character after it wins: "4:" counts
    // for the entry that ends in a colon, while "4x" moves on to the next variable.
    if (end != value && *end == s.end && ranks > 0) return static_cast<int32_t>(std::min(ranks, long{INT32_MAX}));
  }
  return -1;
}

void orvo_serv_read_thread_env() {
  char value[value_size];
  // Read before the domain list, so this count wins over an ORVO_DOMAIN_ALL in it, as set_if_unset
  // leaves the first value in place.
  if (orvo_serv_getenv("ORVO_NUM_THREADS", value, value_size) > 0) {
    const int32_t count = read_count("ORVO_NUM_THREADS", value);
    if (count >= 1) set_if_unset(settings.num_threads, count);
  }
  if (orvo_serv_getenv("ORVO_DOMAIN_NUM_THREADS", value, value_size) > 0) read_domain_counts(value);
  set_if_unset(settings.dynamic, orvo_serv_getenv("ORVO_DYNAMIC", value, value_size) > 0 ? read_dynamic(value) : 1);
  if (orvo_serv_getenv("OMP_NUM_THREADS", value, value_size) > 0) {
    // Only a mark that somebody chose: budget gets the count itself from omp_get_max_threads. A
    // list such as "4,2" isn't all digits and still leaves a positive mark.
    const int32_t count = all_digits(value) ? to_count(value) : 1;
    if (count > 0) settings.omp_num_threads_mark.store(count, relaxed);
  }
  settings.mpi_ppn.store(orvo_serv_mpi_get_ppn(), relaxed);
  if (orvo_serv_getenv("Q_MPI_THREAD_LEVEL", value, value_size) > 0) {
    const int32_t level = all_digits(value) ? to_count(value) : 0;
    // Levels above 3 become 0, which budget treats like an unset level.
    settings.mpi_thread_level.store(level <= 3 ? level : 0, relaxed);
  }
}

// --- budget

/// `set` is the count that somebody asked for, below 1 when nobody did.
int32_t budget(int32_t set) {
  const bool dynamic = settings.dynamic.load(relaxed) != 0;
  // A call from within a parallel region gets one thread, so that teams don't multiply. Without
  // dynamic mode the count is returned as it stands, even beyond the number of cores.
  if (dynamic && omp_in_parallel()) return 1;
  const bool asked = set > 0;
  int32_t n = asked ? set : omp_get_max_threads();
  if (!dynamic) return n;
  n = std::min(n, orvo_topology.cores);
  const int32_t ranks = settings.mpi_ppn.load(relaxed);
  if (ranks == -1 || asked || settings.omp_num_threads_mark.load(relaxed) > 0) return n;
  // Under an MPI launcher, and nobody chose: one thread, or the rank's share of the cores if MPI allows threads.
  if (settings.mpi_thread_level.load(relaxed) < 1) return 1;
  // With 16 cores and 4 ranks this gives at most 4. With 20 ranks the quotient is 0, hence the
  // lower bound of 1. ranks is never 0 here, since find_ranks_per_node returns a positive number
  // or -1.
  return std::max(1, std::min(n, orvo_topology.cores / ranks));
}

/// False without memory: then one processor counts, and the next query looks again.
bool count_processors(orvo_serv_topology& t) {
  try {
    const bool detected = orvo_serv_detect_topology(t.cpus, t.cores, t.logical);
    const int32_t quota = GetProcessorQuota();
    // Under a quota of 4, counts of 2, 16 and 32 become 2, 4 and 4. Cores and logical processors
    // are then equal, so ht is off.
    for (int32_t* count : {&t.cpus, &t.cores, &t.logical}) *count = std::min(*count, quota);
    return detected;
  } catch (const std::bad_alloc&) {
    t.cpus = t.cores = t.logical = 1;
    return false;
  }
}

}  // namespace

void orvo_serv_ensure_initialized() {
  if (settings.init_pending.load(std::memory_order_acquire) == 0) return;
  const std::lock_guard guard(init_mutex);
  // Threads that waited for the mutex find the work done by the first one.
  if (settings.init_pending.load(relaxed) == 0) return;
  orvo_serv_read_thread_env();
  orvo_serv_topology t;
  const bool counted = count_processors(t);
  // Divides by cpus, so each way of counting must leave at least 1 there.
  t.cores_per_cpu = t.cores / t.cpus;
  t.ht = t.cores != t.logical;
  orvo_topology = t;
  // Comes last, since it lets other threads pass without the mutex. After a failed count it is
  // left out, and the next query reads the environment again, which doesn't change counts already
  // set.
  if (counted) settings.init_pending.store(0, std::memory_order_release);
}

void orvo_serv_set_num_threads(int32_t n) {
  if (n > 0) settings.num_threads.store(n, relaxed);
}

// Returns the former count, or 0 if there was none; handing that back later restores the state.
// With 0 the thread follows the process-wide settings again.
int32_t orvo_serv_set_num_threads_local(int32_t n) {
  const int32_t former = own_num_threads();
  if (own_count.created.load(relaxed)) TlsSetValue(own_count.index, reinterpret_cast<void*>(intptr_t{n}));
  return former;
}

// Unlike orvo_serv_set_num_threads, this accepts 0, which withdraws a count. Returns 1 if the
// value was stored, 0 if an argument is out of range.
int32_t orvo_serv_domain_set_num_threads(int32_t n, int32_t domain) {
  if (n < 0 || domain < ORVO_DOMAIN_ALL || domain > ORVO_DOMAIN_ZOVUVOD) return 0;
  auto& count = domain == ORVO_DOMAIN_ALL ? settings.num_threads : settings.domain_num_threads[domain];
  count.store(n, relaxed);
  return 1;
}

void orvo_serv_set_dynamic(int32_t flag) { settings.dynamic.store(flag != 0, relaxed); }

int32_t orvo_serv_get_dynamic() {
  orvo_serv_ensure_initialized();
  return settings.dynamic.load(relaxed);
}

int32_t orvo_serv_domain_get_max_threads(int32_t domain) {
  // A thread's own count skips budget altogether: neither the cores nor an enclosing region limit
  // it.
  if (const int32_t own = own_num_threads(); own > 0) return own;
  orvo_serv_ensure_initialized();
  if (domain >= ORVO_DOMAIN_BLAS && domain <= ORVO_DOMAIN_ZOVUVOD)
    if (const int32_t set = settings.domain_num_threads[domain].load(relaxed); set > 0) return budget(set);
  // Reached for ORVO_DOMAIN_ALL, for domains without a count and for numbers that are no domain.
  return budget(settings.num_threads.load(relaxed));
}

int32_t orvo_serv_get_max_threads() { return orvo_serv_domain_get_max_threads(ORVO_DOMAIN_ALL); }

int32_t orvo_serv_omp_in_parallel() { return omp_in_parallel(); }

// The answer -1 is cached, too, so the variables are searched only while the cache holds 0.
// Threads that get here together just repeat the search.
int32_t orvo_serv_mpi_get_ppn() {
  int32_t ranks = ppn_cache.load(relaxed);
  if (ranks == 0) {
    ranks = find_ranks_per_node();
    ppn_cache.store(ranks, relaxed);
  }
  return ranks;
}

int32_t orvo_serv_get_thread_layer() { return 0; }

static const orvo_serv_topology& topology() {
  orvo_serv_ensure_initialized();
  return orvo_topology;
}

int32_t orvo_serv_get_ncpus() { return topology().cpus; }
int32_t orvo_serv_get_ncorespercpu() { return topology().cores_per_cpu; }
int32_t orvo_serv_get_ht() { return topology().ht; }
int32_t orvo_serv_get_nlogicalcores() { return topology().logical; }

// Further names of the same functions
#define ORVO_ALIAS(name) __attribute__((alias(#name)))
// An alias needs its target defined in this same file, under exactly the symbol name given, so the
// functions above must have C linkage.
void orvo_serv_orvo_set_num_threads(int32_t) ORVO_ALIAS(orvo_serv_set_num_threads);
int32_t orvo_serv_orvo_set_num_threads_local(int32_t) ORVO_ALIAS(orvo_serv_set_num_threads_local);
int32_t orvo_serv_orvo_domain_set_num_threads(int32_t, int32_t) ORVO_ALIAS(orvo_serv_domain_set_num_threads);
void orvo_serv_orvo_set_dynamic(int32_t) ORVO_ALIAS(orvo_serv_set_dynamic);
int32_t orvo_serv_orvo_get_max_threads() ORVO_ALIAS(orvo_serv_get_max_threads);
int32_t orvo_serv_orvo_domain_get_max_threads(int32_t) ORVO_ALIAS(orvo_serv_domain_get_max_threads);
int32_t orvo_serv_orvo_get_dynamic() ORVO_ALIAS(orvo_serv_get_dynamic);
int32_t orvo_pds_lp64_get_dynamic_zovuvod() ORVO_ALIAS(orvo_serv_get_dynamic);
