// Bad arguments and lack of memory: a status, no result, nothing kept.
#include <functional>

#include "tests/sparse_handle/support.hpp"

namespace orvo::test {
namespace {

using T = double;
using I = int32_t;
using handled = wrapped<T, I>;
using maker = std::function<int(orvo_sparse**)>;
constexpr T one = 1;

/// Whether the text of INVALID_VALUE names the culprit
void expect_named(const char* culprit) {
  // The text is asked for by status alone, not by call, so this check has to come before the next
  // refused call.
  const std::string text = orvo_sparse_status_text(ORVO_SPARSE_INVALID_VALUE);
  EXPECT_NE(text.find(culprit), std::string::npos) << text;
}

TEST(Failures, WrapChecksEveryIndex) {
  // In base 1 row 0 holds the columns 3 and 1, and row 1 holds column 2. As row starts, falling
  // lets row 1 begin at 4 and end at 3; as COO rows, it puts entry 1 into row 4 of 2. low begins
  // with 0, which is below the base.
  I start[] = {1, 3, 4}, index[] = {3, 1, 2}, row[] = {1, 1, 2}, falling[] = {1, 4, 3}, low[] = {0, 1, 2};
  T values[3] = {};
  const orvo_sparse_arrays valid{
      ORVO_SPARSE_DOUBLE, ORVO_SPARSE_CSR, 4, 1, 2, 3, 3, 1, 0, start, nullptr, row, index, values};
  const auto status = [&](uint32_t format, const std::function<void(orvo_sparse_arrays&)>& change) {
    orvo_sparse_arrays arrays = valid;
    arrays.format = format;
    // COO refuses a row start array, as the last fault shows, so the valid arrays must drop it
    // first.
    if (format == ORVO_SPARSE_COO) arrays.start = nullptr;
    change(arrays);
    // Left without a value on purpose: wrap itself has to set it to null when it refuses. The
    // release below then gets that null.
    orvo_sparse* made;
    const int result = orvo_sparse_wrap(&arrays, &made);
    EXPECT_EQ(made != nullptr, result == ORVO_SPARSE_OK);
    orvo_sparse_release(made);
    return result;
  };
  // One change to the valid arrays and the word that the text must contain for it.
  struct fault {
    const char* culprit;
    std::function<void(orvo_sparse_arrays&)> change;
  };
  for (const uint32_t format : {ORVO_SPARSE_CSR, ORVO_SPARSE_COO}) {
    const bool rows = format == ORVO_SPARSE_CSR;
    // Rows and entries are counted from 0 in the text, whatever the base. The space at the end
    // keeps "row 1 " from matching a longer number such as 10.
    const char *const first = rows ? "row 0 " : "entry 0 ", *const second = rows ? "row 1 " : "entry 1 ";
    // With 2 columns the very first index, 3, is out of range, so row 0 or entry 0 is named.
    // Further down, 2^31 columns are one more than a 4-byte index can count.
    const fault faults[] = {{first, [](auto& a) { a.cols = 2; }},
                            {"base", [](auto& a) { a.base = 2; }},
                            {"rows", [](auto& a) { a.rows = -1; }},
                            {"cols", [](auto& a) { a.cols = int64_t{1} << 31; }},
                            {"index_bytes", [](auto& a) { a.index_bytes = 0; }},
                            {"value_type", [](auto& a) { a.value_type = 4; }},
                            {"format", [](auto& a) { a.format = 4; }},
                            {"block_layout", [](auto& a) { a.format = ORVO_SPARSE_BSR; }},
                            {first, [&](auto& a) { a.index = low; }},
                            {first, [&](auto& a) { (rows ? a.start : a.row) = low; }},
                            {second, [&](auto& a) { (rows ? a.start : a.row) = falling; }},
                            {"start", [&](auto& a) {
                               a.format = ORVO_SPARSE_COO;
                               a.start = start;
                             }}};
    // The unchanged arrays must pass, or the refusals below would prove nothing about their
    // faults.
    EXPECT_EQ(status(format, [](auto&) {}), ORVO_SPARSE_OK);
    for (const fault& f : faults) {
      EXPECT_EQ(status(format, f.change), ORVO_SPARSE_INVALID_VALUE) << f.culprit;
      expect_named(f.culprit);
    }
    // A missing array has a status of its own, apart from a wrong value. The next line clears
    // start and row together, so the format loses whichever of the two it reads.
    EXPECT_EQ(status(format, [](auto& a) { a.values = nullptr; }), ORVO_SPARSE_NOT_INITIALIZED);
    EXPECT_EQ(status(format, [](auto& a) { a.start = a.row = nullptr; }), ORVO_SPARSE_NOT_INITIALIZED);
    // No entries: the arrays of an empty std::vector may have an address or none.
    EXPECT_EQ(status(format, [](auto& a) { a.entries = 0; }), ORVO_SPARSE_OK);
  }
}

TEST(Failures, TheTextNamesTheMemberOfAUse) {
  const handled a(solvable<T>(4)), wide(sparse_matrix<T>::random(4, 6));
  T x[4] = {}, y[4] = {};
  const auto refused = [](const char* culprit, int status) {
    EXPECT_EQ(status, ORVO_SPARSE_INVALID_VALUE) << culprit;
    expect_named(culprit);
  };
  // Works for vector calls as well as for dense matrices: both operands have one column and a
  // leading dimension of 1.
  const auto expect = [&](const char* culprit, const orvo_sparse* m, const orvo_sparse_use& use) {
    refused(culprit, orvo_sparse_multiply(m, use, &one, {x, 1, 1}, &one, {y, 1, 1}));
  };
  expect("op ", a, {0, general, ORVO_SPARSE_VECTOR});
  expect("part.type", a, on_vector({0, ORVO_SPARSE_LOWER, ORVO_SPARSE_UNIT}));
  expect("part.fill", a, on_vector({ORVO_SPARSE_SYMMETRIC, 0, ORVO_SPARSE_UNIT}));
  // A diagonal part has no use for a fill, so the 0 there passes and the text must name diag.
  expect("part.diag", a, on_vector({ORVO_SPARSE_DIAGONAL, 0, 0}));
  expect("layout", a, {ORVO_SPARSE_PLAIN, general, 1});
  expect("square", wide, on_vector(lower_triangle));
  // By columns the leading dimension must reach the 4 rows, and the 1 given by expect is too
  // short. x is looked at before y, which has the same fault.
  expect("of x", a, {ORVO_SPARSE_PLAIN, general, ORVO_SPARSE_BY_COLUMNS});

  constexpr uint32_t plain = ORVO_SPARSE_PLAIN, by_rows = ORVO_SPARSE_BY_ROWS;
  const handled twos(solvable<T>(4), {ORVO_SPARSE_BSR, 0, 2});
  // The same matrix with 8-byte indices, which can't be combined with a handle of 4-byte ones.
  const wrapped<T, int64_t> long_indices(solvable<T>(4));
  orvo_sparse* made;
  refused("column", orvo_sparse_multiply(a, {plain, general, by_rows}, &one, {x, 0, 4}, &one, {y, 0, 4}));
  refused("height", orvo_sparse_slice(a, 0));
  refused("op ", orvo_sparse_transposed(a, 0, &made));
  refused("format", orvo_sparse_store_as(a, 4, 0, &made));
  refused("block ", orvo_sparse_store_as(a, ORVO_SPARSE_BSR, 0, &made));
  // 3 doesn't divide the 4 rows; the next line asks the same of a matrix that is already in
  // blocks.
  refused("block ", orvo_sparse_store_as(a, ORVO_SPARSE_BSR, 3, &made));
  refused("block ", orvo_sparse_store_as(twos, ORVO_SPARSE_BSR, 3, &made));
  refused("op ", orvo_sparse_sum(a, 0, &one, a, &made));
  refused("cols", orvo_sparse_sum(a, plain, &one, wide, &made));
  refused("index_bytes", orvo_sparse_product(a, plain, long_indices, &made));
  // The inner sizes differ: wide has 6 columns, a has 4 rows.
  refused("cols", orvo_sparse_product(wide, plain, a, &made));
  refused("layout", orvo_sparse_dense_product(a, a, ORVO_SPARSE_VECTOR, {x, 4, 4}));
  // The product of two 4 by 4 matrices needs 4 columns, and c has 3. x holds only 4 values, so
  // neither of these calls may write a result.
  refused("of c", orvo_sparse_dense_product(a, a, by_rows, {x, 3, 4}));

  // The next call begins anew.
  EXPECT_EQ(orvo_sparse_slice(nullptr, 4), ORVO_SPARSE_NOT_INITIALIZED);
  // The refusal before named c. After a call that ended with another status, INVALID_VALUE must be
  // back at a text that speaks of shapes and no longer of c.
  expect_named("shapes");
}

TEST(Failures, CallsWithDenseOperands) {
  const handled a(solvable<T>(4)), wide(sparse_matrix<T>::random(4, 6), {ORVO_SPARSE_BSR, 0, 2});
  T x[40] = {}, y[40] = {};
  float single[4] = {};
  constexpr uint32_t plain = ORVO_SPARSE_PLAIN, by_rows = ORVO_SPARSE_BY_ROWS;
  // The typed entry points take op and descriptor as separate arguments, so their checks are
  // reached apart from those of orvo_sparse_multiply.
  const auto mv = [&](const orvo_sparse* m, uint32_t op, orvo_sparse_descr d) {
    return orvo_sparse_d_mv_i4(op, 1, m, d, x, 0, y);
  };
  // x is fixed at 3 columns and a leading dimension of 4; y varies. 2 columns don't match the 3 of
  // x. By rows, 3 columns need a dimension of at least 3, so 2 is short; by columns, 4 rows need
  // at least 4, so 3 is short. 2^32 is too large for the 4-byte integers of the handle.
  const auto multiply = [&](uint32_t layout, int64_t columns, int64_t ld) {
    return orvo_sparse_multiply(a, {plain, general, layout}, &one, {x, 3, 4}, &one, {y, columns, ld});
  };
  // Each call has one thing wrong: an unknown op or descriptor value, a part that needs a square
  // matrix, a value or index type other than that of the handle, or a wrong count or leading
  // dimension.
  const int invalid[] = {mv(a, 13, general),
                         mv(a, plain, {27, ORVO_SPARSE_LOWER, ORVO_SPARSE_UNIT}),
                         mv(a, plain, {ORVO_SPARSE_SYMMETRIC, ORVO_SPARSE_FULL, ORVO_SPARSE_UNIT}),
                         mv(a, plain, {ORVO_SPARSE_BLOCK_DIAGONAL, ORVO_SPARSE_LOWER, 52}),
                         mv(wide, plain, {ORVO_SPARSE_SYMMETRIC, ORVO_SPARSE_LOWER, ORVO_SPARSE_NON_UNIT}),
                         mv(wide, ORVO_SPARSE_TRANSPOSED, {ORVO_SPARSE_BLOCK_DIAGONAL, 0, ORVO_SPARSE_UNIT}),
                         orvo_sparse_s_mv_i4(plain, 1, a, general, single, 0, single),
                         orvo_sparse_d_mv_i8(plain, 1, a, general, x, 0, y),
                         orvo_sparse_d_trsv_i4(plain, 1, wide, lower_triangle, x, y),
                         orvo_sparse_d_mm_i4(plain, 1, a, general, ORVO_SPARSE_VECTOR, x, 1, 4, 0, y, 4),
                         orvo_sparse_d_mm_i4(plain, 1, a, general, by_rows, x, 0, 4, 0, y, 4),
                         orvo_sparse_d_trsm_i4(plain, 1, a, general, by_rows, x, 1, 4, y, -1),
                         multiply(by_rows, 2, 4),
                         multiply(by_rows, 3, 2),
                         multiply(ORVO_SPARSE_BY_COLUMNS, 3, 3),
                         multiply(by_rows, 3, int64_t{1} << 32),
                         orvo_sparse_multiply(wide, on_vector(lower_triangle), &one, {x, 1, 0}, &one, {y, 1, 0}),
                         orvo_sparse_expect_solve(wide, on_vector(general)),
                         orvo_sparse_solve(a, on_vector({ORVO_SPARSE_GENERAL, 0, 0}), &one, {x, 1, 0}, {y, 1, 0}),
                         orvo_sparse_slice(a, 0),
                         orvo_sparse_dense_product(a, a, by_rows, {y, 3, 4})};
  // The distance from the start of the array is printed, so a failure tells which call it was.
  // This needs the loop variable to be a reference.
  for (const int& status : invalid) EXPECT_EQ(status, ORVO_SPARSE_INVALID_VALUE) << &status - invalid;

  // The general type looks at neither fill nor diag and the diagonal type not at fill, so zeros
  // are accepted there.
  EXPECT_EQ(mv(a, plain, {ORVO_SPARSE_GENERAL, 0, 0}), ORVO_SPARSE_OK);
  EXPECT_EQ(mv(a, plain, {ORVO_SPARSE_DIAGONAL, 0, ORVO_SPARSE_UNIT}), ORVO_SPARSE_OK);
  // Op 13 is wrong too, but the missing handle is reported first.
  EXPECT_EQ(mv(nullptr, 13, general), ORVO_SPARSE_NOT_INITIALIZED);
  EXPECT_EQ(orvo_sparse_solve(a, on_vector(general), &one, {nullptr, 1, 0}, {y, 1, 0}), ORVO_SPARSE_NOT_INITIALIZED);
  // Takes the arrays from the record to reach a state that wrap doesn't let arise. They are put
  // back before the format is changed, so that the second failure comes from the format alone.
  format_block<I>* block = std::exchange(a.record().plain, nullptr);
  EXPECT_EQ(mv(a, plain, general), ORVO_SPARSE_INTERNAL_ERROR);
  a.record().plain = block;
  // Wrap calls format 4 an invalid value; met in a finished handle, it is merely not supported.
  a.record().format = 4;
  EXPECT_EQ(mv(a, plain, general), ORVO_SPARSE_NOT_SUPPORTED);
}

TEST(Failures, CallsThatMakeAMatrix) {
  const auto m = sparse_matrix<T>::random(12, 18);
  const handled csr(m), coo(m, {ORVO_SPARSE_COO}), gaps(m, {.ends = row_ends::separate});
  const handled twos(m, {ORVO_SPARSE_BSR, 0, 2}), threes(m, {ORVO_SPARSE_BSR, 0, 3});
  // Transposed to 18 by 12, so that its shape fits the sum and the product below and the 8-byte
  // indices are the only fault.
  const wrapped<T, int64_t> long_indices(transpose(m));
  orvo_sparse* made;
  // The calls in the braces run in order before expect begins. So made holds what the last call
  // that takes it has left, and that must be null.
  const auto expect = [&](int expected, std::initializer_list<int> statuses) {
    for (const int& status : statuses) EXPECT_EQ(status, expected) << &status - statuses.begin();
    EXPECT_EQ(made, nullptr);
  };
  constexpr uint32_t plain = ORVO_SPARSE_PLAIN, transposed = ORVO_SPARSE_TRANSPOSED;
  // The arguments fit each other here, but the combination isn't offered. 2 and 6 divide both 12
  // and 18, so the new block sizes aren't refused because of the shape.
  expect(ORVO_SPARSE_NOT_SUPPORTED,
         {orvo_sparse_duplicate(coo, &made), orvo_sparse_duplicate(gaps, &made),
          orvo_sparse_transposed(gaps, transposed, &made), orvo_sparse_store_as(coo, ORVO_SPARSE_BSR, 2, &made),
          orvo_sparse_store_as(csr, ORVO_SPARSE_BSR, 2, &made), orvo_sparse_store_as(twos, ORVO_SPARSE_BSR, 6, &made),
          orvo_sparse_sum(csr, plain, &one, twos, &made), orvo_sparse_sum(twos, plain, &one, threes, &made),
          orvo_sparse_sum(csr, plain, &one, gaps, &made), orvo_sparse_product(twos, transposed, threes, &made),
          orvo_sparse_copy_sparse_matrix_i4(coo)});
  // These can't fit: 4 doesn't divide 18 columns, 3 isn't a multiple of 2, the transposed csr is
  // 18 by 12 against 12 by 18, and csr times itself has inner sizes 18 and 12.
  expect(ORVO_SPARSE_INVALID_VALUE,
         {orvo_sparse_store_as(csr, ORVO_SPARSE_BSR, 4, &made), orvo_sparse_store_as(twos, ORVO_SPARSE_BSR, 3, &made),
          orvo_sparse_store_as(twos, ORVO_SPARSE_BSR, 0, &made), orvo_sparse_sum(csr, transposed, &one, csr, &made),
          orvo_sparse_sum(csr, transposed, &one, long_indices, &made), orvo_sparse_product(csr, plain, csr, &made),
          orvo_sparse_product(csr, plain, long_indices, &made), orvo_sparse_transposed(csr, 13, &made)});
  expect(ORVO_SPARSE_NOT_INITIALIZED,
         {orvo_sparse_product(csr, plain, nullptr, &made), orvo_sparse_duplicate(nullptr, &made)});
  // This entry point has its own status values. On blocks of 2 the new sizes 0, 4 and 2 lead to
  // one each; 4 is a bad shape because of the 18 columns.
  expect(ORVO_SPARSE_REBLOCK_BAD_BLOCK, {orvo_sparse_d_bsrbsr_i4(twos, 0, 0, 0, &made)});
  expect(ORVO_SPARSE_REBLOCK_BAD_SHAPE, {orvo_sparse_d_bsrbsr_i4(twos, 4, 0, 0, &made)});
  expect(ORVO_SPARSE_REBLOCK_FAILED, {orvo_sparse_d_bsrbsr_i4(twos, 2, 0, 0, &made)});

  // Wrapping checked the rows once; the conversion has to check them again before it counts with
  // them. Rows go from 0 to 11, so 12 is the first outside.
  coo.record().plain->end[5] = 12;  // a row beyond the last, behind the back of the front
  expect(ORVO_SPARSE_INVALID_VALUE, {orvo_sparse_store_as(coo, ORVO_SPARSE_CSR, 0, &made)});
}

/// All rows of A lie in one place: their lengths add up to more than 32 bits count.
TEST(Failures, ResultsTooLargeForTheirIntegers) {
  // Each of the 50000 rows spans the same 50000 entries, which makes 2,500,000,000 in sum. That is
  // above the 2,147,483,647 of a signed 32-bit integer, though the arrays themselves stay small.
  constexpr I n = 50000;
  std::vector<I> zeros(n, 0), ends(n, n);
  const std::vector<T> values(n);
  I *start, *index;
  T* out;
  // B has equal starts and ends and so no entries. The failure must come from counting A, not from
  // the size of the result.
  EXPECT_EQ(orvo_sparse_d_csr__g_n_spmm_i4(ORVO_SPARSE_TRANSPOSED, n, 1, 1, 0, values.data(), zeros.data(),
                                           zeros.data(), ends.data(), 0, values.data(), zeros.data(), zeros.data(),
                                           zeros.data(), 0, &out, &index, &start),
            ORVO_SPARSE_ALLOCATION_FAILED);
  // The three pointers had no value before the call, so the call must have cleared them itself.
  EXPECT_TRUE(!start && !index && !out);

  orvo_sparse* made;
  // In blocks of 2 the matrix has 2^30 block columns, which a 4-byte index can count. As CSR it
  // would have 2^31 columns, which it can't.
  const handled wide({2, int64_t{1} << 31, {}}, {ORVO_SPARSE_BSR, 0, 2});
  EXPECT_EQ(orvo_sparse_store_as(wide, ORVO_SPARSE_CSR, 0, &made), ORVO_SPARSE_ALLOCATION_FAILED);
}

TEST(Failures, NoMemoryForANewMatrix) {
  const with_team team(3);
  const auto m = sparse_matrix<T>::random(12, 12);
  const handled csr(m), coo(m, {ORVO_SPARSE_COO}), blocks(m, {ORVO_SPARSE_BSR, 0, 2, true, false});
  const handled long_rows(sparse_matrix<T>::random(12, 400, 1, 0.9));
  // One call for each way to build a handle. They share the signature of maker, so the loop below
  // can treat them alike.
  const maker makers[] = {[&](auto made) { return orvo_sparse_wrap(&csr.arrays, made); },
                          [&](auto made) { return orvo_sparse_duplicate(blocks, made); },
                          [&](auto made) { return orvo_sparse_store_as(coo, ORVO_SPARSE_CSR, 0, made); },
                          [&](auto made) { return orvo_sparse_store_as(csr, ORVO_SPARSE_CSC, 0, made); },
                          [&](auto made) { return orvo_sparse_store_as(blocks, ORVO_SPARSE_BSR, 4, made); },
                          [&](auto made) { return orvo_sparse_store_as(blocks, ORVO_SPARSE_CSR, 0, made); },
                          [&](auto made) { return orvo_sparse_sum(csr, ORVO_SPARSE_TRANSPOSED, &one, csr, made); },
                          [&](auto made) { return orvo_sparse_product(blocks, ORVO_SPARSE_TRANSPOSED, blocks, made); },
                          [&](auto made) { return orvo_sparse_product(csr, ORVO_SPARSE_PLAIN, long_rows, made); }};
  for (const maker& make : makers) {
    // Made while memory is still available. Only the nonzeros are compared, so stored zeros make
    // no difference.
    const auto expected = nonzeros(read_back<T, I>(made_by(make).get()));
    orvo_sparse* made;
    int status;
    with_failing_allocations([&] { status = make(&made); },
                             [&](int64_t n) {
                               SCOPED_TRACE(::testing::Message() << "maker " << &make - makers << ", allocation " << n);
                               // Takes ownership before the first ASSERT, which may leave this
                               // function early.
                               const owned_handle result(made);
                               // n counts from 0: with n = 2 the call must fail if it asked for a
                               // third allocation. If it asked for fewer, it never met the failing
                               // one and has to succeed with the full result.
                               const bool failed = orvo_core_seam.allocations > n;
                               ASSERT_EQ(status, failed ? ORVO_SPARSE_ALLOCATION_FAILED : ORVO_SPARSE_OK);
                               EXPECT_TRUE(failed ? !made : (nonzeros(read_back<T, I>(made)) == expected));
                             });
  }
}

TEST(Failures, NoMemoryToPrepare) {
  const with_team team(3);
  // Rows 1200 to 2399 need one row of the first half each, so a triangle has two levels of 1200
  // rows.
  auto m = sparse_matrix<T>::banded(2400, {-1200, 0, 1200});
  m.dominate_diagonal();
  const orvo_sparse_descr part{ORVO_SPARSE_BLOCK_TRIANGULAR, ORVO_SPARSE_LOWER, ORVO_SPARSE_NON_UNIT};
  for (const storage s : {storage{}, {ORVO_SPARSE_BSR, 0, 2}})
    for (const uint32_t op : {ORVO_SPARSE_PLAIN, ORVO_SPARSE_TRANSPOSED}) {
      // CSR stores no kernel for the product of a block triangle, so it takes the general product.
      // BSR can use the same part for both.
      const orvo_sparse_use solve = on_vector(part, op), product = on_vector(s.block == 1 ? general : part, op);
      handled a(m, s);
      // The statuses of the hints are dropped because lack of memory may stop any of them. Only
      // that of the last step is returned, for the run that has memory again.
      const auto prepare = [&] {
        orvo_sparse_expect_solve(a, solve);
        orvo_sparse_expect_product(a, product);
        orvo_sparse_slice(a, 4);
        return orvo_sparse_prepare(a);
      };
      // Lets go of the first handle so that wrapping is among the steps that run out of memory.
      a.owner.reset();
      with_failing_allocations(
          [&] {
            orvo_sparse* made;
            orvo_sparse_wrap(&a.arrays, &made);
            // After a failed wrap made is null, and owner is then empty.
            a.owner.reset(made);
            prepare();
          },
          [&](int64_t n) {
            // The wrap itself failed, so there is no handle to check.
            if (!a.owner) return;
            // Whatever the steps could not build, the calls must still give the right result.
            EXPECT_TRUE(computes(a, solve, true) && computes(a, product, false)) << n;
            // With memory back, a second round of the same steps must complete what the first left
            // undone, down to both kernels.
            EXPECT_EQ(prepare(), ORVO_SPARSE_OK);
            EXPECT_TRUE(a.last_hint(trsv_hints).kernel && a.last_hint(mv_hints).kernel) << n;
            EXPECT_TRUE(computes(a, solve, true) && computes(a, product, false)) << n;
            // Back to the state before the run, with no handle.
            a.owner.reset();
          });
    }
}

TEST(Failures, NoMemoryInACallLeavesYAsItWas) {
  const with_team team(3);
  const handled a(solvable<T>(12), {ORVO_SPARSE_BSR, 0, 2});
  const orvo_sparse_use use = on_vector({ORVO_SPARSE_BLOCK_DIAGONAL, 0, ORVO_SPARSE_NON_UNIT}, ORVO_SPARSE_TRANSPOSED);
  for (const bool solve : {false, true}) {
    const with_core core;
    // The handle was made earlier. Counting starts again at 0, so the first allocation from here
    // on is refused, and that must be one the call needs for its own work.
    core->allocations = 0;
    core->fail_allocation = 1;
    EXPECT_TRUE(computes(a, use, solve, false, ORVO_SPARSE_ALLOCATION_FAILED));
  }
}

}  // namespace
}  // namespace orvo::test
