/*
 * Checks that the threaders cut vectors into one part per thread, hand the kernel its arguments
 * unchanged and carry the caller's state to the team and errors back. The program itself stands in
 * for the module with the kernels: it exports the state functions, and the threaders get a handle
 * to it. Test kernels compute something simple from elements that equal their index, so a part
 * that starts in the wrong place gives wrong values. Tests that depend on which module is bound
 * run in a process of their own.
 */
#include <dlfcn.h>
#include <gtest/gtest.h>
#include <unistd.h>

#include <mutex>
#include <set>
#include <tuple>
#include <vector>

#include "orvo/threaders.h"
#include "services/thread_settings.hpp"
#include "services/topology.hpp"
#include "tests/support/settings.hpp"

using orvo::test::with_threads;

// What the module with the kernels provides: this program is that module.
namespace {
// The order of the members matters, as a test fills them from a list: callback, mode, status,
// input.
struct kernel_state {
  void* callback = nullptr;
  int32_t mode = 0, status = 0;
  const void* input = nullptr;
};
// One per thread, as a thread of the team would otherwise see the caller's values without the
// threader having handed them on.
thread_local kernel_state own;
}  // namespace
extern "C" {
// C linkage keeps these names as they are written, so they can be looked up through a module
// handle.
ORVO_API void* orvo_vml_kernel_GetErrorCallBack() { return own.callback; }
ORVO_API void orvo_vml_kernel_SetErrorCallBack(void* callback) { own.callback = callback; }
ORVO_API int32_t orvo_vml_kernel_GetMode() { return own.mode; }
ORVO_API void orvo_vml_kernel_SetMode(int32_t mode) { own.mode = mode; }
ORVO_API void orvo_vml_kernel_SetInterfInputVectorPointer(const void* input) { own.input = input; }
ORVO_API int32_t orvo_vml_kernel_GetErrStatus() { return own.status; }
ORVO_API int32_t orvo_vml_kernel_SetErrStatus(int32_t status) { return own.status = status; }
}

namespace {

// With a null name dlopen gives a handle to the running program, through which the functions above
// can be found.
void* this_program() { return dlopen(nullptr, RTLD_NOW); }

template <class T>
std::vector<T> count_up(int32_t n) {
  std::vector<T> x(n);
  for (int32_t i = 0; i < n; ++i) x[i] = static_cast<T>(i);
  return x;
}

std::mutex lock;
std::multiset<std::pair<int64_t, int32_t>> parts;  // first element, size
// The start of the vector under test; it must be set before negate runs, which logs its parts
// relative to it.
const double* whole;

/// r = -a, and an error at element 700
int32_t negate(int32_t m, const double* a, double* r) {
  for (int32_t i = 0; i < m; ++i) {
    r[i] = -a[i];
    if (a[i] == 700) own.status = 3;
  }
  const std::lock_guard guard(lock);
  parts.emplace(a - whole, m);
  // The state must equal the caller's, and the input pointer is the start of the whole vector, not
  // of this part.
  if (m < 1000) {  // on a team
    EXPECT_EQ(own.callback, &lock);
    EXPECT_EQ(own.mode, 5);
    EXPECT_EQ(own.input, whole);
  }
  // Neither 0 nor the error 3, so the caller can tell whether it got the kernel's own result or
  // the status of a team.
  return 11;
}

/// Another vector or another scalar for each position
template <class T>
T argument_at(int position) {
  // Pointers are told apart by their address in an array of 8, so a position has to stay below 8;
  // scalars carry the position as their value.
  if constexpr (std::is_pointer_v<T>) {
    static std::remove_cvref_t<std::remove_pointer_t<T>> vectors[8];
    return vectors + position;
  } else {
    return T(position);
  }
}

/// `Arguments` are those of the threader's kernel.
template <class... Arguments, class Threader>
bool hands_on_its_arguments(Threader threader, void (*)(Arguments...)) {
  // Static because the kernel below must convert to a function pointer and so can't capture it.
  static std::tuple<Arguments...> given;
  int position = 0;
  std::apply([&](Arguments&... each) { ((each = argument_at<Arguments>(position++)), ...); }, given);
  // With a length of 1 the threader returns 1 if all arguments arrived in order, and 0 if two were
  // swapped or one was changed.
  const auto kernel = [](int32_t m, Arguments... seen) -> int32_t { return std::tuple(seen...) == given ? m : 0; };
  return std::apply([&](Arguments... each) { return threader(kernel, 1, each..., 2, nullptr); }, given) == 1;
}

}  // namespace

TEST(vml_threaders, each_thread_takes_one_part_with_the_callers_state) {
  const with_threads budget(4);
  const std::vector<double> a = count_up<double>(1001);
  whole = a.data();
  own = {&lock, 5, 9, whole};
  const auto run = [&](int32_t n) {
    parts.clear();
    // One element more than needed: it must still be 1 afterwards, or a part wrote past its end.
    std::vector<double> r(n + 1, 1);
    const int32_t result = orvo_vml_serv_threader_d_1i_1o(negate, n, a.data(), r.data(), 1, this_program());
    for (int32_t i = 0; i < n; ++i) EXPECT_EQ(r[i], -a[i]);
    EXPECT_EQ(r[n], 1);
    return result;
  };
  // 99 elements stay one call on the caller's thread: the kernel's 11 comes back and the status 9
  // is left alone.
  EXPECT_EQ(run(99), 11);
  EXPECT_EQ(parts, (decltype(parts){{0, 99}}));
  EXPECT_EQ(own.status, 9);

  // 1001 = 4 * 250 + 1, and the first part takes the extra element. Element 700 lies in the third
  // part, and the error of that thread must become the result and the caller's status.
  EXPECT_EQ(run(1001), 3);
  EXPECT_EQ(parts, (decltype(parts){{0, 251}, {251, 250}, {501, 250}, {751, 250}}));
  EXPECT_EQ(own.status, 3);
  EXPECT_EQ(own.input, nullptr);
  // Ends before element 700, so the result is 0 although the caller's status is still 3 from the
  // run before.
  EXPECT_EQ(run(600), 0);
}

// Vectors advance by elements of their own type, scalars reach every part.
TEST(vml_threaders, every_shape_of_kernel) {
  const with_threads budget(3);
  constexpr int32_t n = 200;
  void* const module = this_program();
  const auto expect_all = [](const auto& r, auto expected) {
    for (int32_t i = 0; i < n; ++i) EXPECT_EQ(r[i], expected(i)) << i;
  };
  {
    // Input and output elements differ in size, so an offset computed with the wrong type would
    // show in the second part.
    const auto a = count_up<orvo_complex16>(n);
    std::vector<double> r(n);
    orvo_vml_serv_threader_z_1i_d_1o(
        [](int32_t m, const orvo_complex16* a, double* r) {
          for (int32_t i = 0; i < m; ++i) r[i] = a[i].real() + 1;
          return 0;
        },
        n, a.data(), r.data(), 1, module);
    expect_all(r, [](double i) { return i + 1; });
  }
  {
    const auto a = count_up<float>(n);
    std::vector<orvo_complex8> r(n);
    orvo_vml_serv_threader_s_1i_c_1o(
        [](int32_t m, const float* a, orvo_complex8* r) {
          for (int32_t i = 0; i < m; ++i) r[i] = {1, a[i]};
          return 0;
        },
        n, a.data(), r.data(), 1, module);
    expect_all(r, [](float i) { return orvo_complex8(1, i); });
  }
  {
    const auto a = count_up<orvo_complex8>(n);
    std::vector<orvo_complex8> r1(n), r2(n);
    orvo_vml_serv_threader_c_1i_2o(
        [](int32_t m, const orvo_complex8* a, orvo_complex8* r1, orvo_complex8* r2) {
          for (int32_t i = 0; i < m; ++i) {
            r1[i] = a[i];
            r2[i] = -a[i];
          }
          return 0;
        },
        n, a.data(), r1.data(), r2.data(), 1, module);
    expect_all(r1, [](float i) { return orvo_complex8(i); });
    expect_all(r2, [](float i) { return -orvo_complex8(i); });
  }
  {
    const auto a = count_up<orvo_complex16>(n);
    std::vector<orvo_complex16> r(n);
    orvo_vml_serv_threader_z_cz_2i_z_1o(
        [](int32_t m, const orvo_complex16* a, orvo_complex16 s, orvo_complex16* r) {
          for (int32_t i = 0; i < m; ++i) r[i] = a[i] + s;
          return 0;
        },
        n, a.data(), {2, 3}, r.data(), 1, module);
    expect_all(r, [](double i) { return orvo_complex16(i + 2, 3); });
  }
  {
    // b starts at its element n, so a and b never hold the same value at one index. For i = 0 the
    // result is 3 - (4 * 200 + 5) = -802, and a swapped vector or scalar would change it.
    const auto a = count_up<float>(n), b = count_up<float>(2 * n);
    std::vector<float> r(n);
    orvo_vml_serv_threader_s_6i_1o(
        [](int32_t m, const float* a, const float* b, float s1, float s2, float s3, float s4, float* r) {
          for (int32_t i = 0; i < m; ++i) r[i] = (s1 * a[i] + s2) - (s3 * b[i] + s4);
          return 0;
        },
        n, a.data(), b.data() + n, 2, 3, 4, 5, r.data(), 1, module);
    expect_all(r, [](float i) { return 2 * i + 3 - (4 * (i + n) + 5); });
  }
}

TEST(vml_threaders, every_name_hands_on_its_arguments_in_order) {
// The null function pointer is never called: its type alone tells the template which arguments the
// kernel takes.
#define CHECK(name, shape, A, R)                                                                                     \
  EXPECT_TRUE(                                                                                                       \
      hands_on_its_arguments(orvo_vml_serv_threader_##name, static_cast<void (*)(ORVO_VML_##shape(A, R))>(nullptr))) \
      << #name;
  ORVO_FOR_EACH_VML_THREADER(CHECK)
#undef CHECK
}

TEST(vml_threaders, threads_that_the_cost_is_worth) {
  // As in the other tests with a made-up machine, a first question comes before the numbers are
  // replaced.
  orvo_serv_get_ncpus();
  orvo_topology = {.logical = 8, .cores = 4, .cpus = 1, .cores_per_cpu = 4, .ht = 1};
  // A cheap job of 1000 elements is worth one thread. A request of 20 is lowered to 16. In the
  // last row n times cost is 2e18, far beyond 32 bits, and must still give all 8.
  const struct {
    int32_t threads, n;
    float cost;
    int32_t lowered;
  } rows[] = {{8, 100000, 10, 8}, {20, 100000, 10, 16}, {8, 1000, 1, 1}, {8, 2000000000, 1e9f, 8}};
  for (const auto& row : rows) {
    // A copy, because the function writes the lowered count back through the pointer as well as
    // returning it.
    int32_t threads = row.threads;
    EXPECT_EQ(orvo_vml_serv_GetMinN(&threads, row.n, row.cost), row.lowered);
    EXPECT_EQ(threads, row.lowered);
  }
}

TEST(vml_threaders, one_binding_serves_every_shape_of_kernel) {
  testing::GTEST_FLAG(death_test_style) = "threadsafe";  // a new process, which has bound no module yet
  const auto run = [] {
    const with_threads budget(2);
    std::vector<float> a(200);
    std::vector<double> b(200);
    const auto nothing = [](int32_t, const auto*, auto*) -> int32_t { return 0; };
    // This call binds the module. The next one, for another type, passes null and so can only work
    // with what was bound here.
    orvo_vml_serv_threader_s_1i_1o(nothing, 200, a.data(), a.data(), 1, this_program());
    orvo_vml_serv_threader_d_1i_1o(nothing, 200, b.data(), b.data(), 1, nullptr);
    // Reaching this line is the success; _exit ends the process at once, without running exit
    // handlers.
    _exit(0);
  };
  EXPECT_EXIT(run(), testing::ExitedWithCode(0), "");
}

TEST(vml_threaders, a_module_without_the_services_ends_the_process) {
  testing::GTEST_FLAG(death_test_style) = "threadsafe";  // a new process, which has bound no module yet
  const auto run = [](void* module) {
    // A death test compares only standard error, so standard output is sent there too.
    dup2(2, 1);
    const with_threads budget(2);
    std::vector<double> a(200);
    orvo_vml_serv_threader_d_1i_1o(negate, 200, a.data(), a.data(), 1, module);
  };
  EXPECT_EXIT(run(nullptr), testing::ExitedWithCode(2), "");
  // A valid handle, but libm has none of the state functions; the message must name the one that
  // was looked for.
  EXPECT_EXIT(run(dlopen("libm.so.6", RTLD_NOW)), testing::ExitedWithCode(2), "_vmlGetErrorCallBack");
}
