// The schedule of Cholesky and the packed fronts: a host task is one step on one tile. Tile (i, j), j >= i, is the part
// of panel i in the rows of panel j.
//
//   step s < i   updates it with the tiles (s, i) and (s, j); the last update of a diagonal tile also factors it
//   step i       solves it with the diagonal tile (i, i)
#pragma once

#include "core/lapack/cholesky/packed.hpp"
#include "lapack/offload/services/schedule.hpp"

namespace orvo {

class tile_schedule final : public hybrid_schedule {
 public:
  tile_schedule(hybrid_division& division, card_poll poll)
      : hybrid_schedule(division, std::move(poll), card_lag),
        panels_(division.panels()),
        stages_(work_buffer<stage>::zeroed(panels_ * (panels_ + 1) / 2)),
        complete_tiles_(work_buffer<int64_t>::zeroed(panels_)) {}
  /// False without memory
  explicit operator bool() const { return stages_ && complete_tiles_; }

 private:
  static constexpr int64_t card_lag = 2;

  stage& at(int64_t panel, int64_t tile) const {
    return packed_matrix<stage>{false, panels_, stages_.data()}(tile, panel);
  }
  bool is_complete(int64_t panel, int64_t tile) const { return panel <= factored_ || at(panel, tile).steps > panel; }

  std::optional<task> pick_in(int64_t panel) override {
    for (int64_t tile = panel; tile < panels_; ++tile) {
      stage& now = at(panel, tile);
      const int64_t step = now.steps;
      if (now.held || step > panel || !is_complete(step, panel)) continue;
      if (step < panel && !is_complete(step, tile)) continue;
      now.held = true;
      return task{.kind = task::host, .panel = panel, .tile = tile, .step = step};
    }
    return std::nullopt;
  }

  void host_task_done(const task& done) override {
    const bool factors = done.tile == done.panel && done.step + 1 == done.panel;
    const bool completes = factors || done.step == done.panel;
    at(done.panel, done.tile) = {.steps = completes ? done.panel + 1 : done.step + 1};
    // A panel can't be complete before the one on its left.
    if (completes && ++complete_tiles_[done.panel] == panels_ - done.panel) factored_ = done.panel;
  }

  void receive(int64_t panel, int64_t steps) override {
    for (int64_t tile = panel; tile < panels_; ++tile) at(panel, tile) = {.steps = steps};
  }

  const int64_t panels_;
  work_buffer<stage> stages_;
  work_buffer<int64_t> complete_tiles_;  // of each panel
};

}  // namespace orvo
