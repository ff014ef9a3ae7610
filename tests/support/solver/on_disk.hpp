// For tests of the factor on disk: a directory of their own, and matrices that pivot and are stable all the same.
#pragma once

#include <filesystem>

#include "core/direct_solver/ooc/seam.hpp"
#include "tests/support/settings.hpp"
#include "tests/support/solver/sparse_system.hpp"

namespace orvo::test {

class scratch_directory {
 public:
  scratch_directory() : path_(std::filesystem::temp_directory_path() / "orvo-test-XXXXXX") {
    if (!mkdtemp(path_.data())) throw std::runtime_error("no directory for the test");
  }
  ~scratch_directory() { std::filesystem::remove_all(path_); }
  scratch_directory(const scratch_directory&) = delete;

  const char* name() const { return path_.c_str(); }
  bool empty() const { return std::filesystem::is_empty(path_); }

  orvo_solver_options options(int64_t budget, int threads) const {
    orvo_solver_options options = {};
    options.directory = name();
    options.memory_bytes = budget;
    options.threads = threads;
    return options;
  }

  /// The entries of /proc/self/fd that lead to files in it
  std::vector<std::filesystem::path> open_files() const {
    std::vector<std::filesystem::path> found;
    std::error_code gone;
    for (const auto& entry : std::filesystem::directory_iterator("/proc/self/fd"))
      if (std::filesystem::read_symlink(entry, gone).parent_path() == std::filesystem::canonical(path_))
        found.push_back(entry);
    return found;
  }

 private:
  std::string path_;
};

/// Refinement would hide a wrong factor.
inline orvo_solve_options unrefined(orvo_solver_operation operation = ORVO_SOLVER_PLAIN,
                                    orvo_solver_step step = ORVO_SOLVER_WHOLE) {
  orvo_solve_options options = {};
  options.operation = operation;
  options.step = step;
  options.max_iterations = -1;
  return options;
}

/// Two unknowns a node. Unless the matrix is definite they share a dominant block [1 3; 3 -1.5], which makes every kind
/// interchange or take a 2 x 2 pivot, does no harm where a panel's edge cuts it, and has one eigenvalue of each sign.
template <class T>
sparse_system<T> pivoting_grid(orvo_solver_kind kind, int64_t side) {
  sparse_system<T> a = random_grid<T>(kind, side, {2});
  for (int64_t i = 0; i < a.n() && kind != ORVO_SOLVER_POSITIVE_DEFINITE; i += 2) {
    const real_of<T> size = 40 * (1 + i % 7);
    a.set(i, i, a.at(i, i) + size);
    a.set(i + 1, i, a.at(i + 1, i) + 3 * size);
    a.set(i, i + 1, a.one_triangle() ? a.at(i, i + 1) : a.at(i, i + 1) + 3 * size);
    a.set(i + 1, i + 1, a.at(i + 1, i + 1) - 3 * size / 2);
  }
  return a;
}

}  // namespace orvo::test
