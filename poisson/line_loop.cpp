// The lines of a step form tasks of six or a few more, and each thread takes consecutive tasks as one range.
#include "poisson/line_loop.hpp"

#include "core/serv/work_buffer.hpp"
#include "orvo/serv.h"
#include "services/split.hpp"
#include "services/team.hpp"

using namespace orvo;

void orvo_pdepl_pl_get_max_thread(int64_t* threads, int64_t* status) {
  *threads = orvo_serv_get_max_threads();
  *status = 0;
}

int64_t orvo_pdepl_pl_parallel_for(orvo_pdepl_line_task* task, const orvo_pdepl_task_params& block,
                                   double microseconds) {
  constexpr int64_t lines_per_task = 6;
  if (block.status < 0) return block.status;
  if (block.line_count < 1) return poisson::done;
  int64_t threads = thread_budget(0, microseconds);
  // 20 lines make 3 tasks, of 7, 7 and 6 lines; fewer than 6 lines still make one.
  const int64_t tasks = std::max<int64_t>(1, block.line_count / lines_per_task);
  // Otherwise a team may outnumber the tasks, and the surplus threads leave at the empty range
  // below.
  if (orvo_serv_get_dynamic()) threads = std::min(threads, tasks);

  std::atomic<bool> failed{false}, lacked_workspace{false};
  run_team(threads, [&](int64_t thread, int64_t team) {
    const range mine = split_remainder_first(tasks, team, thread);
    if (mine.empty()) return;
    orvo_pdepl_task_params own = block;
    work_buffer<char> workspaces[std::extent_v<decltype(own.work)>];
    for (size_t m = 0; m < std::size(workspaces); ++m) {
      // A workspace of no bytes keeps the pointer that came with the block.
      if (own.work[m].bytes == 0) continue;
      workspaces[m] = work_buffer<char>(static_cast<int64_t>(own.work[m].bytes), 64);
      // This ends only this thread's part: the others go on, so the grid may be partly solved when
      // the caller learns of it.
      if (!workspaces[m]) return lacked_workspace.store(true, std::memory_order_relaxed);
      own.work[m].data = workspaces[m].data();
    }
    // From the first line of the first task to the last of the last one, so the task function is
    // called once a thread and its workspaces serve all these lines.
    const range lines = hull(split_remainder_first(block.line_count, tasks, mine.first),
                             split_remainder_first(block.line_count, tasks, mine.last - 1));
    if (!task(own, lines)) failed.store(true, std::memory_order_relaxed);
  });
  // Checked first, since here some lines were never tried, whatever the others reported.
  if (lacked_workspace) return poisson::no_workspace;
  return failed ? poisson::line_failed : poisson::done;
}
