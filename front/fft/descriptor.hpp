// A user's problem as a committed descriptor, and what every prepared transform is.
#pragma once

#include "core/fft/records.hpp"
#include "front/allocated.hpp"
#include "orvo/fft.h"

struct orvo_fft : orvo::allocated {
  virtual ~orvo_fft() = default;
  /// Neither address is null. Returns a status of the layer.
  virtual int32_t run(const void* in, void* out) const = 0;
};

namespace orvo::fft {

class descriptor {
 public:
  descriptor() = default;
  descriptor(const descriptor&) = delete;
  ~descriptor();

  /// Checks the problem. With `own_threads` the transform stays on the thread that calls it.
  orvo_fft_status commit(const orvo_fft_problem& problem, bool own_threads = false);
  const orvo_dft_outer_descriptor* record() const { return records_; }

 private:
  orvo_dft_outer_descriptor records_[max_rank] = {};
};

orvo_fft_status public_status(int32_t status);

}  // namespace orvo::fft
