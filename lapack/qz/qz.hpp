// What the two stages of the QZ method share. Neither touches Q and Z when it finds a rotation: the rotations of one
// column or one sweep are recorded as a set, and many sets are then applied together, with the rows divided among the
// threads.
#pragma once

#include "core/lapack/qz/steps.hpp"
#include "lapack/auxiliary/auxiliary.hpp"
#include "lapack/frame.hpp"

namespace orvo {

/// The reduction goes from the bottom up and keeps step j in row j + 1 of a set; the iteration goes down, with row j.
struct qz_stage {
  std::string_view name;
  step_order order;
  int64_t origin;  // the step of row 0
};
inline constexpr qz_stage reduction_stage{"GGHRD", step_order::falling, -1};
inline constexpr qz_stage iteration_stage{"HGEQZ", step_order::rising, 0};

/// The arrays that orvo/lapack/qz.h describes under applycr
template <class T>
struct rotation_sets {
  int64_t count, n;
  const int64_t *ifirst, *ilast;
  const real_of<T>* cq;
  const real_of<T>* cz;
  const T *sq, *sz;
  T* dz;
};

/// Applies the sets to all rows of q and z, and puts ones back into dz.
template <class T>
void orvo_lapack_applycr(const qz_stage& stage, const rotation_sets<T>& sets, matrix_view<T> q, matrix_view<T> z,
                         int64_t threads);

/// Room for some sets, which go to Q and Z whenever it is full. False if there is no memory.
template <class T>
class rotation_recorder {
 public:
  rotation_recorder(const qz_stage& stage, const pencil<T>& pair, int64_t capacity, int64_t threads)
      : stage_(stage),
        pair_(pair),
        n_(pair.order()),
        capacity_(capacity),
        threads_(threads),
        cosines_(2 * n_ * capacity),
        sines_(2 * n_ * capacity),
        dz_(capacity),
        bounds_(2 * capacity) {}
  explicit operator bool() const { return cosines_ && sines_ && dz_ && bounds_; }

  /// The rotations of rows and of columns in the set that is being filled
  rotation_list<T> left() const { return list(count_); }
  rotation_list<T> right() const { return list(capacity_ + count_); }

  /// Ends that set. Before its steps, column steps.last of Z is to be scaled by `factor`.
  void close(range steps, T factor = 1) {
    bounds_[count_] = steps.first + 1;
    bounds_[capacity_ + count_] = steps.last + 1;
    dz_[count_] = factor;
    if (++count_ == capacity_) apply();
  }

  /// Brings Q and Z up to date.
  void apply() {
    const rotation_list<T> of_q = list(0), of_z = list(capacity_);
    orvo_lapack_applycr<T>(stage_,
                           {count_, n_, &bounds_[0], &bounds_[capacity_], of_q.c, of_z.c, of_q.s, of_z.s, &dz_[0]},
                           pair_.q, pair_.z, threads_);
    count_ = 0;
  }

 private:
  rotation_list<T> list(int64_t column) const { return {&cosines_[column * n_], &sines_[column * n_], stage_.origin}; }

  qz_stage stage_;
  pencil<T> pair_;
  int64_t n_, capacity_, threads_, count_ = 0;
  work_buffer<real_of<T>> cosines_;  // cq, then cz
  work_buffer<T> sines_, dz_;
  work_buffer<int64_t> bounds_;  // ifirst, then ilast
};

/// How many steps have been found. One thread at a time counts up, and the others trail it.
class alignas(64) step_counter {
 public:
  void publish(int64_t count) { count_.store(count, std::memory_order_release); }
  void wait_for(int64_t count) const {
    spin_wait([&] { return count_.load(std::memory_order_acquire) >= count; });
  }

 private:
  std::atomic<int64_t> count_{0};
};

/// qz_sweep::run on a team, with the same result (hgeqz_sweep.cpp)
template <class T>
void run_on_team(const qz_sweep<T>& sweep, int64_t threads);

/// Whether a letter is a compq or compz
constexpr bool is_vector_option(char c) { return upper(c) == 'N' || upper(c) == 'V' || upper(c) == 'I'; }

/// Q or Z as a pencil holds it
template <class T>
matrix_view<T> vectors_if_wanted(char option, T* data, int64_t n, int64_t ld) {
  return {data, upper(option) == 'N' ? 0 : n, n, ld};
}

/// Sets Q or Z to the identity if its option says so.
template <class T>
void start_vectors(char option, matrix_view<T> x) {
  if (upper(option) == 'I') orvo_lapack_laset('A', x.rows, x.cols, T(0), T(1), x.data, x.ld);
}

}  // namespace orvo
