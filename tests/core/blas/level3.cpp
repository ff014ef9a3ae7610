/*
 * Runs four matrix products and one application of reflectors twice, first on columns side by side
 * and then on columns far apart in reserved address space, and compares the results up to
 * rounding. Each call is wrapped as a function of the matrix and its column distance alone, so
 * nothing else differs between the two runs.
 */
#include "core/blas/level3.hpp"

#include <sys/mman.h>

#include <functional>

#include "core/lapack/qr/q.hpp"
#include "tests/support/matrix.hpp"

using namespace orvo::test;

namespace {

/// Memory that is only reserved: it takes none but for the few pages that are touched.
template <class T>
class reserved_memory {
 public:
  explicit reserved_memory(int64_t elements)
      : bytes_(elements * sizeof(T)),
        memory_(mmap(nullptr, bytes_, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS | MAP_NORESERVE, -1, 0)) {}
  ~reserved_memory() {
    if (reserved()) munmap(memory_, bytes_);
  }
  bool reserved() const { return memory_ != MAP_FAILED; }
  T* ptr() const { return static_cast<T*>(memory_); }

 private:
  // Must stay declared ahead of memory_: members are initialized in this order, and the mapping is
  // made with this size.
  size_t bytes_;
  void* memory_;
};

template <class T>
class very_long_columns : public ::testing::Test {};
TYPED_TEST_SUITE(very_long_columns, precisions);

}  // namespace

// A side of 33 leaves every kernel for small products a single row at the end.
TYPED_TEST(very_long_columns, change_no_result) {
  using T = TypeParam;
  constexpr int64_t n = 33;
  const auto a = matrix<T>::random(n, n), b = matrix<T>::random(n, n, 0, 2);
  const auto product = [&](char transa, char transb, T beta) {
    return [=, &a, &b](T* c, int64_t ldc) {
      orvo_blas_xgemm(transa, transb, n, n, n, T(2), a.ptr(), n, b.ptr(), n, beta, c, ldc);
    };
  };
  const auto reflect = [&](T* c, int64_t ldc) {
    auto vectors = a;
    std::vector<T> tau(n, T(0.05)), work(10'000);
    orvo_lapack_xorm(orvo::reflector_kind::qr, 'L', 'N', n, n, n, vectors.ptr(), n, tau.data(), c, ldc, work.data(),
                     std::ssize(work));
  };
  const struct {
    const char* name;
    std::function<void(T* c, int64_t ldc)> change;
  } calls[] = {{"gemm NN", product('N', 'N', T(0.5))},
               {"gemm NT", product('N', 'T', T(0.5))},
               {"gemm TN", product('T', 'N', T(0))},
               {"gemm TT", product('T', 'T', T(0))},
               {"ormqr of the archive", reflect}};

  // The first distance fits 32 bits, but the last column begins 32 x 145,000,000 = 4.64e9 elements
  // on, which does not. The second does not fit by itself: cut to 32 bits it would be 0 and all
  // columns would coincide.
  for (const int64_t ldc : {int64_t{145'000'000}, int64_t{1} << 32}) {
    const reserved_memory<T> memory(n * ldc);
    ASSERT_TRUE(memory.reserved());
    for (const auto& [name, change] : calls) {
      auto c = matrix<T>::random(n, n, 0, 3), expected = c;
      change(expected.ptr(), n);
      // Only the n rows in use are copied, so the gaps between the columns stay untouched and take
      // no memory.
      for (int64_t j = 0; j < n; ++j) std::copy_n(&c(0, j), n, memory.ptr() + j * ldc);
      change(memory.ptr(), ldc);
      for (int64_t j = 0; j < n; ++j) std::copy_n(memory.ptr() + j * ldc, n, &c(0, j));
      EXPECT_TRUE(near(c, expected, n)) << name << ", columns of " << ldc;
    }
  }
}
