// What lies where in a stream's buffer. Nothing here touches the file.
#include "core/direct_solver/ooc/store.hpp"

namespace orvo::pds {
namespace {

/// The most panels at one end of `panels` that have no more than `room` elements
range run_within(const panel_stream& stream, range panels, int64_t room, bool at_the_end) {
  if (panels.empty()) return {panels.first, panels.first};
  const int64_t* const first = stream.start + (panels.first - 1);
  const int64_t* const last = stream.start + (panels.last - 1);
  if (at_the_end) return {panels.first + (std::lower_bound(first, last, *last - room) - first), panels.last};
  return {panels.first, panels.first + (std::upper_bound(first + 1, last + 1, *first + room) - (first + 1))};
}

int64_t window_room(const panel_stream& stream) { return stream.capacity - (stream.window_position - 1); }

}  // namespace

void orvo_pds_ooc_ini_struc(panel_store& store, stream_code code) {
  panel_stream& stream = store.streams[code];
  stream.levels = 0;
  stream.window_position = 1;
  stream.window = {1, 1};
}

bool orvo_pds_ooc_set_branch(panel_store& store, stream_code code, std::span<const range> parts) {
  panel_stream& stream = store.streams[code];
  orvo_pds_ooc_ini_struc(store, code);
  if (std::ssize(parts) > most_branch_levels) return false;
  // A part is finished within one branch, so none of those that stay has begun to go out.
  for (auto part = parts.rbegin(); part != parts.rend(); ++part) {
    if (part->empty()) continue;
    if (stream.elements(*part) > window_room(stream)) return false;
    stream.branch[stream.levels++] = {*part, stream.window_position, {part->first, part->first}};
    stream.window_position += stream.elements(*part);
  }
  return true;
}

range orvo_pds_ooc_look_set_pnls(const panel_store& store, stream_code code, range panels) {
  const panel_stream& stream = store.streams[code];
  return run_within(stream, panels, window_room(stream), false);
}

range orvo_pds_ooc_look_set_fb(const panel_store& store, stream_code code, range panels, bool backward) {
  if (panels.empty()) return panels;
  const panel_stream& stream = store.streams[code];
  const int64_t next = backward ? panels.last - 1 : panels.first;
  const int64_t wanted = std::max(sweep_run_bytes / stream.element_bytes, stream.elements({next, next + 1}));
  return run_within(stream, panels, std::min(wanted, window_room(stream)), backward);
}

}  // namespace orvo::pds
