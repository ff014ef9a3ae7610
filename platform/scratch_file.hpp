// A file without a name: nobody else can open it, and it is gone with its process, however that ends.
#pragma once

#include <cstdint>

#include "core/types.hpp"

namespace orvo::platform {

/// Every call returns 0, or the bytes that it has moved, or minus the system's error number.
class ORVO_CORE_API scratch_file {
 public:
  scratch_file() = default;
  ~scratch_file() { close(); }
  scratch_file(const scratch_file&) = delete;

  /// Where the file system can't make such a file, or with `by_name`, it has a name for an instant.
  int64_t open(const char* directory, bool by_name);
  void close();
  bool is_open() const { return descriptor_ >= 0; }
  /// Whether no copy of the process can have the file, too: each would see what the other writes.
  bool is_unshared() const;

  /// Claims the space at once, if the file system can.
  int64_t reserve(int64_t bytes) const;

  /// One call of the system, which may move less than it was asked to. Any number of threads may call at once.
  int64_t read_some(int64_t offset, int64_t bytes, void* to) const;
  int64_t write_some(int64_t offset, int64_t bytes, const void* from) const;

  /// What the device has said so far about writes that had long returned. It neither starts writing nor
  /// waits for it.
  int64_t late_error() const;

 private:
  /// In a program that has closed its standard output, the next file to be opened gets that number, and all that is
  /// printed later.
  int64_t leave_standard_numbers();

  int descriptor_ = -1;
  int64_t forks_before_ = 0;
};

}  // namespace orvo::platform
