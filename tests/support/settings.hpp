// Thread settings and core answers for the span of one scope.
#pragma once

#include "core/test_seam.h"
#include "orvo/serv.h"

namespace orvo::test {

/// A budget of exactly `threads` (above the machine's cores too), or of at most so many under dynamic mode.
class with_threads {
 public:
  explicit with_threads(int threads, bool dynamic = false) : dynamic_(orvo_serv_get_dynamic()) {
    orvo_serv_set_dynamic(dynamic);
    for (int domain = 0; domain < 5; ++domain) orvo_serv_domain_set_num_threads(threads, domain);
  }
  ~with_threads() {
    orvo_serv_set_dynamic(dynamic_);
    for (int domain = 0; domain < 5; ++domain) orvo_serv_domain_set_num_threads(0, domain);
  }
  with_threads(const with_threads&) = delete;

 private:
  int dynamic_;
};

/// Remembers the core's answers and gives them back:   with_core core; core->cpu_code = 6;
class with_core {
 public:
  with_core() = default;
  ~with_core() {
    static_cast<orvo_core_answers&>(orvo_core_seam) = answers_;
    orvo_core_seam.fail_allocation = fail_allocation_;
  }
  with_core(const with_core&) = delete;
  orvo_test_seam* operator->() const { return &orvo_core_seam; }

 private:
  orvo_core_answers answers_ = orvo_core_seam;
  int64_t fail_allocation_ = orvo_core_seam.fail_allocation;
};

/// The same for the answers of one family:   with_answers blas(orvo_blas_seam); blas->api_version = 1;
template <class Answers>
class with_answers {
 public:
  explicit with_answers(Answers& seam) : seam_(seam), before_(seam) {}
  ~with_answers() { seam_ = before_; }
  with_answers(const with_answers&) = delete;
  Answers* operator->() const { return &seam_; }

 private:
  Answers& seam_;
  Answers before_;
};

/// Runs call() with the first allocation failing, then with the second, and so on until a run asks for no more memory
/// than that; after each run check(n) looks at the result. No run may keep memory.
template <class Call, class Check>
void with_failing_allocations(Call&& call, Check&& check) {
  // The first question of a process looks at the machine. Without memory it takes it for a single core, and no call
  // fails.
  orvo_serv_get_max_threads();
  with_core core;
  for (int64_t n = 0;; ++n) {
    const int64_t live = core->live_blocks;
    core->allocations = 0;
    core->fail_allocation = n;
    call();
    const bool failed = core->allocations > n;
    core->fail_allocation = -1;
    check(n);
    if (core->live_blocks != live) throw "memory kept after a failed allocation";
    if (!failed) return;
  }
}

}  // namespace orvo::test
