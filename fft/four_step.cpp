// One long complex line on a team. Its n1 n2 points are seen as n1 rows of n2:
//
//   1, 2  each thread transforms some columns and multiplies them by the twiddle factors
//         barrier
//   3, 4  each transforms some rows; frequency k2 of row k1 is element k1 + n1 k2 of the result
#include "core/fft/four_step.hpp"

#include "core/transpose/omatcopy2.hpp"
#include "fft/call.hpp"
#include "orvo/trans.h"
#include "services/shared_pieces.hpp"

namespace orvo::fft {
namespace {

using four_step_plan = orvo_dft_four_step_plan;

/// The plan's work matrix if no other call has it, else one of this call's own
template <class T>
class work_matrix {
 public:
  explicit work_matrix(four_step_plan& plan) : plan_(plan) {
    if (plan.mode != four_step_plan::through_matrix) return;
    const std::atomic_ref in_use(plan.buffer_in_use);
    if (plan.cached_buffer && in_use.load(std::memory_order_relaxed) == 0) {
      orvo_serv_lock(&plan.lock);
      borrowed_ = in_use.exchange(1, std::memory_order_relaxed) == 0;
      orvo_serv_unlock(&plan.lock);
    }
    if (!borrowed_) own_ = work_buffer<T>(plan.n1 * plan.row_stride, 64);
  }
  ~work_matrix() {
    if (!borrowed_) return;
    orvo_serv_lock(&plan_.lock);
    std::atomic_ref(plan_.buffer_in_use).store(0, std::memory_order_relaxed);
    orvo_serv_unlock(&plan_.lock);
  }
  T* data() const { return borrowed_ ? static_cast<T*>(plan_.cached_buffer) : own_.data(); }

 private:
  four_step_plan& plan_;
  bool borrowed_ = false;
  work_buffer<T> own_;
};

template <class R>
struct four_step_args {
  const four_step_plan& plan;
  direction way;
  R scale;
  lines<R> columns_from, columns_to, rows_from, rows_to;
  team_status<int32_t> status;
  shared_pieces columns, rows;
};

template <class R>
int64_t step1234(int64_t thread, int64_t team, void* context) {
  constexpr int64_t granule = 128 / sizeof(std::complex<R>);
  auto& args = *static_cast<four_step_args<R>*>(context);
  const four_step_plan& plan = args.plan;
  // Lines that share cache lines stay together; long transforms go in larger pieces, which are gathered faster.
  const auto half = [&](int64_t count, shared_pieces& pieces, const orvo_dft_descriptor& step, auto&& kernel) {
    const thread_scratch scratch(step.compute_work_size);
    if (!scratch) return args.status.fail(no_memory);
    constexpr int64_t pieces_a_thread = 4;
    const int64_t length = round_up(ceil_div(count, pieces_a_thread * team), granule);
    pieces.work_off(ceil_div(count, length), thread, team, [&](int64_t piece) {
      if (args.status.get() == success) kernel(nth_block(count, length, piece), scratch.data());
    });
  };
  half(plan.n2, args.columns, *plan.first_step, [&](range columns, void* scratch) {
    four_step_columns(plan, args.way, args.columns_from, args.columns_to, columns, scratch);
  });
  team_barrier(team);
  half(plan.n1, args.rows, *plan.second_step, [&](range rows, void* scratch) {
    four_step_rows(plan, args.way, args.rows_from, args.rows_to, rows, args.scale, scratch);
  });
  return args.status.get();
}

void transpose_square(int64_t n, orvo_complex8* a) { orvo_trans_csquare_t_kernel(n, a, n, 0, 1); }
void transpose_square(int64_t n, orvo_complex16* a) { orvo_trans_zsquare_t_kernel(n, a, n, 0, 1); }

template <class T>
int32_t via_2d(const orvo_dft_descriptor& node, direction way, const void* in, void* out) {
  using R = real_of<T>;
  four_step_plan& plan = *node.four_step_plan;
  const int64_t n1 = plan.n1, n2 = plan.n2;
  const bool same_array = node.placement == in_place;
  T* x = static_cast<T*>(const_cast<void*>(in));
  T* y = same_array ? x : static_cast<T*>(out);
  const auto lines_of = [](T* data, int64_t stride, int64_t step) {
    return lines<R>{reinterpret_cast<R*>(data), 2 * stride, 2 * step};
  };

  // Without a matrix column j becomes row j of the output, whose columns are then transformed where they lie.
  const lines<R> result = lines_of(y, n1, 1);
  four_step_args<R> args{plan, way, scale_of<R>(node, way), lines_of(x, n2, 1), lines_of(y, 1, n1), result, result, {},
                         {},   {}};
  const work_matrix<T> matrix(plan);
  if (plan.mode == four_step_plan::through_matrix) {
    if (!matrix.data()) return no_memory;
    args.columns_to = lines_of(matrix.data(), plan.row_stride, 1);
    args.rows_from = lines_of(matrix.data(), 1, plan.row_stride);
  } else if (same_array) {
    transpose_square(n1, x);  // only a square has such a plan
    args.columns_from = args.columns_to;
  } else if (plan.mode == four_step_plan::transposed_first) {
    orvo_trans_omatcopy2_seq('C', 'T', n2, n1, T(1), x, n2, 1, y, n1, 1);
    args.columns_from = args.columns_to;
  }
  return static_cast<int32_t>(node.thread_callbacks->parallel_team(node.thread_limit, step1234<R>, &args));
}

}  // namespace
}  // namespace orvo::fft

#define EXPORT(p, T)                                                                              \
  int32_t orvo_dft_##p##1d_via_2d_f(const void* in, void* out, const orvo_dft_descriptor* node) { \
    return orvo::fft::via_2d<T>(*node, orvo::fft::forward, in, out);                              \
  }                                                                                               \
  int32_t orvo_dft_##p##1d_via_2d_b(const void* in, void* out, const orvo_dft_descriptor* node) { \
    return orvo::fft::via_2d<T>(*node, orvo::fft::backward, in, out);                             \
  }
ORVO_FOR_EACH_COMPLEX(EXPORT)
