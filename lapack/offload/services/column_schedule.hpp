// The schedule of LU and QR: a host task applies one step to a whole panel, and factors it after its last step.
#pragma once

#include "lapack/offload/services/schedule.hpp"

namespace orvo {

class column_schedule final : public hybrid_schedule {
 public:
  column_schedule(hybrid_division& division, card_poll poll)
      : hybrid_schedule(division, std::move(poll), 0), stages_(work_buffer<stage>::zeroed(division.panels())) {}
  /// False without memory
  explicit operator bool() const { return static_cast<bool>(stages_); }

 private:
  std::optional<task> pick_in(int64_t panel) override {
    stage& now = stages_[panel];
    if (now.held || now.steps > factored_) return std::nullopt;
    now.held = true;
    return task{.kind = task::host, .panel = panel, .tile = panel, .step = now.steps};
  }

  void host_task_done(const task& done) override {
    stages_[done.panel] = {.steps = done.step + 1};
    if (done.step + 1 == done.panel) factored_ = done.panel;
  }

  void receive(int64_t panel, int64_t steps) override { stages_[panel] = {.steps = steps}; }

  work_buffer<stage> stages_;
};

}  // namespace orvo
