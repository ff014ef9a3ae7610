// The store's file, and all transfers.
#include "core/direct_solver/ooc/store.hpp"

#include <cstring>

#include "core/direct_solver/ooc/seam.hpp"
#include "core/serv/split.hpp"

// Lays the streams of a factor out in one scratch file and moves panels between it and memory.
// allocate_store and open_store come first, once the owner has described the streams. Finished
// panels of the branch gather until a run is worth a call; reads go straight to the destination,
// through small cached blocks, or as a run into the window. Transfers pass through transfer() and
// file_call(), so the first failure, kept in `ioerr`, stops the later ones. Panels of values carry
// a state that turns to written only after their transfer succeeds, and reads refuse any other.
orvo_pds_ooc_answers orvo_pds_ooc_seam;

namespace orvo::pds {
namespace {

using panel_state = panel_stream::panel_state;

constexpr int64_t page_bytes = 4096;
constexpr int64_t least_write_bytes = 256 << 10;  // one call for each small panel would take as long as factoring it
constexpr int64_t least_share_bytes = 256 << 10;  // of a read that a team divides

bool holds_values(int code) { return code == l_stream || code == u_stream; }
// Rounded down, so that two blocks for each reader fit the stream's two: 64 KiB among 16 readers
// gives 4 KiB each.
int64_t reader_block_bytes(const panel_store& store) { return store.block_bytes / store.readers; }
range all_panels(const panel_store& store) { return {1, store.panels + 1}; }

/// A call on the file, repeated while it is interrupted. Here a test's faults come in.
template <class Call>
int64_t file_call(Call&& call) {
  orvo_pds_ooc_answers& seam = orvo_pds_ooc_seam;
  int64_t result;
  do {
    // The seam's counter is a plain integer that several threads may raise at once, hence the
    // atomic_ref.
    const int64_t number = std::atomic_ref(seam.file_calls).fetch_add(1, std::memory_order_relaxed);
    // With file_errno 0 this returns 0, which transfer() takes for a call that moved nothing.
    if (number == seam.fail_file_call) return -seam.file_errno;
    result = seam.file_chunk > 0 && number % 2 == 0 ? -EINTR : call();
  } while (result == -EINTR);
  return result;
}

bool succeeded(panel_store& store, int64_t result) {
  return result >= 0 || store.fail(write_failed, static_cast<int>(-result));
}

/// Calls move(bytes done, bytes to move) until all are moved.
template <class Move>
bool transfer(panel_store& store, ooc_failure code, int64_t bytes, Move&& move) {
  if (store.failed()) return false;
  const int64_t chunk = orvo_pds_ooc_seam.file_chunk > 0 ? orvo_pds_ooc_seam.file_chunk : bytes;
  for (int64_t done = 0; done < bytes;) {
    const int64_t moved = file_call([&] { return move(done, std::min(chunk, bytes - done)); });
    // A call that moves nothing counts as an error, or the loop would never end.
    if (moved <= 0) return store.fail(code, moved == 0 ? EIO : static_cast<int>(-moved));
    done += moved;
  }
  (code == read_failed ? store.bytes_read : store.bytes_written).fetch_add(bytes, std::memory_order_relaxed);
  return true;
}

bool read_bytes(panel_store& store, int64_t offset, int64_t bytes, std::byte* to) {
  return transfer(store, read_failed, bytes,
                  [&](int64_t done, int64_t count) { return store.file.read_some(offset + done, count, to + done); });
}

/// The same through the reader's two blocks: a thread asks for the panels' lists nearly in order.
bool read_cached(panel_store& store, panel_stream& stream, int64_t reader, int64_t offset, int64_t bytes,
                 std::byte* to) {
  const int64_t size = reader_block_bytes(store);
  const range wanted = {offset - stream.file_offset, offset - stream.file_offset + bytes};
  for (int64_t number = wanted.first / size; number * size < wanted.last; ++number) {
    // The stream's last block is cut at the stream's end.
    const range block = nth_block(stream.bytes(all_panels(store)), size, number);
    // Neighbouring blocks differ in parity, so a list across a border keeps both. With blocks of
    // 4096 bytes, bytes 5000 to 9000 take 3192 from block 1 and 808 from block 2.
    const int64_t slot = 2 * reader + number % 2;
    std::byte* const kept = stream.blocks.data() + slot * size;
    int64_t& cached = stream.cached[slot];
    if (cached != number) {
      // A read that fails may leave the block half overwritten, so it must not pass for its old
      // number.
      cached = -1;
      if (!read_bytes(store, stream.file_offset + block.first, block.size(), kept)) return false;
      cached = number;
    }
    const range piece = overlap(block, wanted);
    std::memcpy(to + (piece.first - wanted.first), kept + (piece.first - block.first), piece.size());
  }
  return true;
}

// Streams without states pass, since only values are tracked.
bool check_written(panel_store& store, const panel_stream& stream, range panels) {
  if (!stream.states) return true;
  const panel_state* const states = stream.states.data() + (panels.first - 1);
  return std::count(states, states + panels.size(), panel_state::written) == panels.size() ||
         store.fail(never_written, EIO);
}

/// The finished panels that are next to go out, if they are enough for a call or the last of their part
range take_due_run(const panel_stream& stream, panel_stream::part& part) {
  // `waiting` grows only over finished panels without a gap. In a part of panels 5 to 8, finishing
  // 6 yields nothing, 5 then makes it 5 to 6, 8 adds nothing, and 7 completes it: small panels all
  // go out in one call.
  range& waiting = part.waiting;
  while (waiting.last < part.panels.last && stream.states[waiting.last - 1] == panel_state::finished) ++waiting.last;
  if (waiting.last < part.panels.last && stream.bytes(waiting) < least_write_bytes) return {1, 1};
  return std::exchange(waiting, {waiting.last, waiting.last});
}

}  // namespace

bool allocate_store(panel_store& store) {
  for (int code = row_stream; code < stream_codes; ++code) {
    panel_stream& stream = store.streams[code];
    if (stream.element_bytes == 0) continue;
    stream.blocks = work_buffer<std::byte>(2 * store.block_bytes);
    stream.cached = work_buffer<int64_t>(2 * store.readers);
    if (!stream.blocks || !stream.cached) return false;
    std::fill_n(stream.cached.data(), 2 * store.readers, -1);
    if (!holds_values(code)) continue;
    stream.states = work_buffer<panel_state>::zeroed(store.panels);
    if (!stream.states) return false;
  }
  return true;
}

// Each stream starts on a page: after a first one of 5000 bytes the next begins at 8192. Failures
// here are reported as write_failed.
bool open_store(panel_store& store, const char* directory) {
  int64_t bytes = 0;
  for (panel_stream& stream : store.streams) {
    if (stream.element_bytes == 0) continue;
    stream.file_offset = ceil_div(bytes, page_bytes) * page_bytes;
    bytes = stream.file_offset + stream.bytes(all_panels(store));
  }
  return succeeded(store, file_call([&] { return store.file.open(directory, orvo_pds_ooc_seam.no_tmpfile); })) &&
         succeeded(store, file_call([&] { return store.file.reserve(bytes); }));
}

bool write_panels(panel_store& store, stream_code code, range panels, const void* source) {
  panel_stream& stream = store.streams[code];
  const auto write = [&](int64_t done, int64_t count) {
    return store.file.write_some(stream.offset(panels.first) + done, count,
                                 static_cast<const std::byte*>(source) + done);
  };
  if (!transfer(store, write_failed, stream.bytes(panels), write)) return false;
  // Only after the transfer, so a failed write leaves the panels unreadable.
  if (stream.states) std::fill_n(stream.states.data() + (panels.first - 1), panels.size(), panel_state::written);
  return true;
}

void forget_factor(panel_store& store) {
  for (panel_stream& stream : store.streams)
    if (stream.states) std::fill_n(stream.states.data(), store.panels, panel_state::absent);
}

bool check_late_errors(panel_store& store) {
  return !store.failed() && succeeded(store, file_call([&] { return store.file.late_error(); }));
}

bool orvo_pds_zovuvod_read_kpanel_ooc(panel_store& store, stream_code code, int64_t panel, int64_t m, int64_t ld,
                                      int64_t ncols, void* destination, int64_t reader) {
  if (store.failed()) return false;
  // Before the check of states, and before `extent`, which would be negative without columns.
  if (m == 0 || ncols == 0) return true;
  panel_stream& stream = store.streams[code];
  if (!check_written(store, stream, {panel, panel + 1})) return false;
  std::byte* const to = static_cast<std::byte*>(destination);
  const int64_t column = m * stream.element_bytes, stride = ld * stream.element_bytes;
  // Skips the ld - m rows above the wanted ones. With m = 3, ld = 5, two columns and 8-byte
  // values, it starts 16 bytes in and spans 64.
  const int64_t first = stream.offset(panel) + stride - column;
  const int64_t extent = (ncols - 1) * stride + column;

  if (m == ld && !holds_values(code) && extent <= reader_block_bytes(store))
    return read_cached(store, stream, reader, first, extent, to);
  if (m == ld || ncols == 1) return read_bytes(store, first, extent, to);
  // One call that also reads the rows between is cheaper than one for each column. The blocks are
  // shared here, so values allow one reader at a time.
  if (holds_values(code) && extent <= 2 * store.block_bytes) {
    if (!read_bytes(store, first, extent, stream.blocks.data())) return false;
    for (int64_t j = 0; j < ncols; ++j) std::memcpy(to + j * column, stream.blocks.data() + j * stride, column);
    return true;
  }
  for (int64_t j = 0; j < ncols; ++j)
    if (!read_bytes(store, first + j * stride, column, to + j * column)) return false;
  return true;
}

bool orvo_pds_zovuvod_write_jpanel_ooc(panel_store& store, stream_code code, int64_t panel, const void* source) {
  panel_stream& stream = store.streams[code];
  const std::span branch(stream.branch.data(), stream.levels);
  const auto part = std::ranges::find_if(branch, [&](const panel_stream::part& p) { return p.panels.holds(panel); });
  if (part == branch.end()) return write_panels(store, code, {panel, panel + 1}, source);

  // A thread that finds another one writing leaves its panel to it and goes on factoring.
  orvo_serv_lock(&stream.lock);
  // Set under the lock, so the current writer sees it on its next look.
  stream.states[panel - 1] = panel_state::finished;
  if (!std::exchange(part->has_writer, true)) {
    for (range run = take_due_run(stream, *part); !run.empty(); run = take_due_run(stream, *part)) {
      orvo_serv_unlock(&stream.lock);
      // The run may begin before this panel; the byte count is then negative and leads back to the
      // run's start in the buffer.
      write_panels(store, code, run, static_cast<const std::byte*>(source) + stream.bytes({panel, run.first}));
      orvo_serv_lock(&stream.lock);
    }
    // Cleared under the same lock as the last look, so no finished panel is left without a writer.
    part->has_writer = false;
  }
  orvo_serv_unlock(&stream.lock);
  return !store.failed();
}

bool orvo_pds_zovuvod_read_npanels_ooc(panel_store& store, stream_code code, range panels, void* buffer, int64_t member,
                                       int64_t team) {
  panel_stream& stream = store.streams[code];
  std::byte* const window = static_cast<std::byte*>(buffer) + (stream.window_position - 1) * stream.element_bytes;
  const range mine = split_granules(stream.bytes(panels), least_share_bytes, team, member);
  const bool done = (member != 0 || check_written(store, stream, panels)) &&
                    read_bytes(store, stream.offset(panels.first) + mine.first, mine.size(), window + mine.first);
  // Member 0 alone checks the states and sets the window; a failed read leaves it empty.
  if (member == 0) stream.window = done ? panels : range{1, 1};
  return done;
}

}  // namespace orvo::pds
