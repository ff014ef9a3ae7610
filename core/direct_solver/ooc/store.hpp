// The factor on disk: one file of streams, each the data of one kind for all panels in their order.
//
// Three streams (rows, L, U) have a buffer in memory. The caller owns it, and the store says what lies where:
//
//   position 1                                                                capacity
//   | top part | ... | bottom part |  window: a run of earlier panels  |  free  |
//   '----------- branch -----------'
//
// Panels and positions count from 1. A transfer that fails returns false and leaves its code in `ioerr`; from then on
// all of them fail, until the owner clears it.
#pragma once

#include <array>
#include <atomic>
#include <span>

#include "core/direct_solver/ooc/control.hpp"
#include "core/range.hpp"
#include "core/serv/work_buffer.hpp"
#include "platform/scratch_file.hpp"

namespace orvo::pds {

/// The factorization writes the two streams of values. The others are written with the file, and never change.
enum stream_code : int {
  row_stream = 1,
  l_stream,
  u_stream,
  l_position_stream,  // for each entry of the matrix in a panel: where it lands in L; negative if it is mirrored
  u_position_stream,
  l_value_index_stream,  // which of the matrix's values it is
  u_value_index_stream,
  l_scale_index_stream,  // which row's scale it takes
  u_scale_index_stream,
  target_stream,       // for each later panel that this one updates: the first row in that panel's columns
  target_rows_stream,  // and the number of rows from there to the end
  stream_codes
};

inline constexpr stream_code buffered_streams[] = {row_stream, l_stream, u_stream};

/// The buffered streams of a factor with or without U
constexpr std::span<const stream_code> panel_streams(bool with_u) { return {buffered_streams, with_u ? 3u : 2u}; }

inline constexpr int64_t most_branch_levels = 64;

struct panel_stream {
  // The owner's
  int64_t element_bytes = 0;       // 0: this factor has no such stream
  const int64_t* start = nullptr;  // panels + 1: where each panel begins in the stream
  int64_t capacity = 0;            // elements of its buffer

  int64_t elements(range panels) const { return start[panels.last - 1] - start[panels.first - 1]; }
  int64_t bytes(range panels) const { return elements(panels) * element_bytes; }
  int64_t offset(int64_t panel) const { return file_offset + (start[panel - 1] - 1) * element_bytes; }

  // The store's
  enum class panel_state : uint8_t { absent, finished, written };
  struct part {
    range panels = {1, 1};
    int64_t position = 1;
    range waiting = {1, 1};  // finished, but not yet written; all before them are, or are on their way
    bool has_writer = false;
  };

  int64_t file_offset = 0;
  work_buffer<panel_state> states;  // of values only: space that was never written would read as zeros
  work_buffer<std::byte> blocks;    // two blocks, which the readers of a list divide: two small ones for each
  work_buffer<int64_t> cached;      // the numbers of those in the stream, or -1; values are never kept

  std::array<part, most_branch_levels> branch;
  int64_t levels = 0;
  int32_t lock = 0;  // of the parts' progress
  int64_t window_position = 1;
  range window = {1, 1};
};

struct panel_store {
  int64_t panels = 0;
  int64_t block_bytes = 0;
  int64_t readers = 1;                             // threads that may read lists at once
  std::array<panel_stream, stream_codes> streams;  // by their codes
  platform::scratch_file file;

  std::atomic<int> ioerr{0};         // an ooc_failure
  std::atomic<int> system_error{0};  // its errno
  std::atomic<int64_t> bytes_read{0}, bytes_written{0};

  bool failed() const { return ioerr.load(std::memory_order_acquire) != 0; }
  /// The first failure stays. Returns false.
  bool fail(ooc_failure code, int error) {
    int none = 0;
    if (ioerr.compare_exchange_strong(none, code, std::memory_order_acq_rel)) system_error = error;
    return false;
  }
  void clear_failure() {
    ioerr = 0;
    system_error = 0;
  }
};

// --- For the owner, who has described the streams

/// The store's own memory: two blocks a stream, their numbers, and a byte a panel for L and for U. False without it.
ORVO_CORE_API bool allocate_store(panel_store& store);
/// Makes the file and claims all its space.
ORVO_CORE_API bool open_store(panel_store& store, const char* directory);
/// Writes whole panels of a stream, which lie one after the other at `source`.
ORVO_CORE_API bool write_panels(panel_store& store, stream_code code, range panels, const void* source);
/// From now on no panel of values counts as written.
ORVO_CORE_API void forget_factor(panel_store& store);
/// Asks for the errors that the system has found after a write had returned.
ORVO_CORE_API bool check_late_errors(panel_store& store);

// --- Single panels

/// The last m entries of each of a panel's ncols columns, which have ld, packed into `destination`. Calls for one
/// stream may overlap if it is a list and they name different readers, from 0.
ORVO_CORE_API bool orvo_pds_zovuvod_read_kpanel_ooc(panel_store& store, stream_code code, int64_t panel, int64_t m,
                                                    int64_t ld, int64_t ncols, void* destination, int64_t reader = 0);

/// Stores a panel of values, an empty one too. One of the branch must lie at its place and stay there: it goes out
/// together with its neighbours, at the latest with the last one of its part. All threads may call at once.
ORVO_CORE_API bool orvo_pds_zovuvod_write_jpanel_ooc(panel_store& store, stream_code code, int64_t panel,
                                                     const void* source);

// --- Branch and window

/// Forgets both.
ORVO_CORE_API void orvo_pds_ooc_ini_struc(panel_store& store, stream_code code);

/// Gives places to the parts of a branch, listed from the bottom up, and empties the window. Upper parts that the last
/// branch had too stay where they are. False if they don't fit.
ORVO_CORE_API bool orvo_pds_ooc_set_branch(panel_store& store, stream_code code, std::span<const range> parts);

/// As many of these panels, from the first on, as fit beside the branch; perhaps none
ORVO_CORE_API range orvo_pds_ooc_look_set_pnls(const panel_store& store, stream_code code, range panels);

/// The next run of a sweep through these panels: their first ones, or backward their last ones
ORVO_CORE_API range orvo_pds_ooc_look_set_fb(const panel_store& store, stream_code code, range panels, bool backward);

/// Makes a run that fits the window; `buffer` is the stream's whole buffer. The members of a team may share the work:
/// each makes this call, and nobody looks for a panel meanwhile.
ORVO_CORE_API bool orvo_pds_zovuvod_read_npanels_ooc(panel_store& store, stream_code code, range panels, void* buffer,
                                                     int64_t member = 0, int64_t team = 1);

/// The position of a panel in its buffer, or 0 if it is in neither window nor branch. All threads may ask at once.
inline int64_t orvo_pds_ooc_look_kpanel(const panel_store& store, stream_code code, int64_t panel) {
  const panel_stream& stream = store.streams[code];
  if (stream.window.holds(panel)) return stream.window_position + stream.elements({stream.window.first, panel});
  for (int64_t level = 0; level < stream.levels; ++level) {
    const panel_stream::part& part = stream.branch[level];
    if (part.panels.holds(panel)) return part.position + stream.elements({part.panels.first, panel});
  }
  return 0;
}

/// A sweep reads no more of a stream at once, unless one panel is larger: longer runs would fall out of the cache.
inline constexpr int64_t sweep_run_bytes = 4 << 20;

}  // namespace orvo::pds
