// The stable counting sort behind every transposition and the conversion of coordinates.
//
// The items are cut into chunks, one a thread, and each chunk has a counter for each key:
//
//              key 0  1  2                       key 0  1  2
//   chunk 0        2  0  1     counts become         0  3  4     where the chunk puts its next item of that key
//   chunk 1        1  1  2                           2  3  5
//
// When the items are placed, the counters of the last chunk stand where the keys end: so they lie in the result's own
// pointers, and one chunk needs no memory.
#pragma once

#include <array>
#include <numeric>

#include "core/sparse_handle/records.hpp"
#include "services/split.hpp"
#include "services/team.hpp"

namespace orvo::spblas {

inline constexpr int64_t most_sort_chunks = 64;

/// Counters that far outnumber the items would cost more than the threads gain.
constexpr int64_t sort_chunks(int64_t threads, int64_t items, int64_t keys) {
  // At least one: `threads` is 0 where a call limits it to the rows of a result that has none.
  return std::max<int64_t>(1, std::min({4 * items / std::max<int64_t>(keys, 1), threads, most_sort_chunks}));
}

/// Sorts items by keys from 0 to keys - 1, and writes keys + 1 pointers that count from `base`. Returns a status; a key
/// out of range is found before any item is placed.
///
///   walk(chunk, chunks, visit)    calls visit(key, position, line) for the items of a chunk, in their order
///   place(to, position, line)     moves an item to its place, counted from 0
template <class I, class Walk, class Place>
int counting_sort(int64_t threads, int64_t items, int64_t keys, I base, I* pointers, Walk&& walk, Place&& place) {
  if (!handles::fits<I>(items + base)) return ORVO_SPARSE_ALLOCATION_FAILED;
  threads = sort_chunks(threads, items, keys);
  work_buffer<I> memory;
  if (threads > 1 && !(memory = work_buffer<I>((threads - 1) * keys))) return ORVO_SPARSE_ALLOCATION_FAILED;
  std::array<int64_t, most_sort_chunks> items_of_keys;  // that each thread looks after
  std::atomic<bool> stray_key{false};

  pointers[0] = base;
  run_team(threads, [&](int64_t t, int64_t team) {
    const auto counters = [&](int64_t chunk) { return chunk == team - 1 ? pointers + 1 : &memory[chunk * keys]; };
    I* const mine = counters(t);
    std::fill_n(mine, keys, I(0));
    walk(t, team, [&stray_key, mine, keys](int64_t key, int64_t, int64_t) {
      if (key < 0 || key >= keys) [[unlikely]]
        stray_key = true;
      else
        ++mine[key];
    });
    team_barrier(team);
    if (stray_key) return;

    const range own = split_even(keys, team, t);
    int64_t sum = 0;
    for (int64_t chunk = 0; chunk < team; ++chunk)
      sum = std::accumulate(counters(chunk) + own.first, counters(chunk) + own.last, sum);
    items_of_keys[t] = sum;
    team_barrier(team);

    I next = static_cast<I>(std::accumulate(items_of_keys.begin(), items_of_keys.begin() + t, int64_t{base}));
    for (int64_t key = own.first; key < own.last; ++key)
      for (int64_t chunk = 0; chunk < team; ++chunk) next += std::exchange(counters(chunk)[key], next);
    team_barrier(team);

    walk(t, team, [place, mine, base](int64_t key, int64_t position, int64_t line) {
      place(int64_t{mine[key]++} - base, position, line);
    });
  });
  return stray_key ? ORVO_SPARSE_INVALID_VALUE : ORVO_SPARSE_OK;
}

}  // namespace orvo::spblas
