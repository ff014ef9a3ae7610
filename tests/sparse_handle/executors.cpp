// The four executors in every format, each without a hint and prepared, against the definition of the matrix types.
#include "tests/sparse_handle/support.hpp"

namespace orvo::test {
namespace {

template <class Variant>
struct Executors : ::testing::Test {};
TYPED_TEST_SUITE(Executors, all_variants);

// The loop over type counts from GENERAL to BLOCK_DIAGONAL, so it relies on these constants being
// consecutive. Fill and diagonal vary even for types that ignore them, which shows that they are
// ignored.
template <class Body>
void for_each_use(Body&& body) {
  for (const uint32_t op : operations)
    for (uint32_t type = ORVO_SPARSE_GENERAL; type <= ORVO_SPARSE_BLOCK_DIAGONAL; ++type)
      for (const uint32_t fill : {ORVO_SPARSE_LOWER, ORVO_SPARSE_UPPER})
        for (const uint32_t diag : {ORVO_SPARSE_NON_UNIT, ORVO_SPARSE_UNIT})
          for (const uint32_t layout : {ORVO_SPARSE_VECTOR, ORVO_SPARSE_BY_ROWS, ORVO_SPARSE_BY_COLUMNS})
            body(orvo_sparse_use{op, {type, fill, diag}, layout});
}

/// Whether a step stores a kernel; `op` is as the front passes it on.
bool gets_kernel(storage s, orvo_sparse_use use, uint32_t op, bool solve) {
  if (s.format != ORVO_SPARSE_CSR && s.format != ORVO_SPARSE_BSR) return false;
  const bool blocks = s.format == ORVO_SPARSE_BSR, vector = use.layout == ORVO_SPARSE_VECTOR;
  const bool conjugated = op == ORVO_SPARSE_CONJUGATE_TRANSPOSED;
  const uint32_t type = use.part.type;
  // Of the solves with a vector only the conjugate-transposed ones go without a kernel, except
  // that of a CSR diagonal.
  if (solve && vector) return !conjugated || (!blocks && type == ORVO_SPARSE_DIAGONAL);
  if (solve) return blocks && !conjugated && type == ORVO_SPARSE_BLOCK_DIAGONAL && use.layout == ORVO_SPARSE_BY_COLUMNS;
  if (!vector) return blocks ? op == ORVO_SPARSE_PLAIN && type == ORVO_SPARSE_GENERAL : !is_block_type(type);
  if (conjugated) return false;
  if (type == ORVO_SPARSE_GENERAL) return true;
  if (type == ORVO_SPARSE_SYMMETRIC || type == ORVO_SPARSE_TRIANGULAR)
    return blocks && use.part.diag == ORVO_SPARSE_NON_UNIT;
  // CSR has no vector product with a kernel but the general one; in BSR the Hermitian, diagonal
  // and block diagonal parts go without.
  return blocks && type == ORVO_SPARSE_BLOCK_TRIANGULAR;
}

// The status a call must give while no kernel serves it. Only BSR with dense matrices can be
// refused.
int status_without_kernel(storage s, orvo_sparse_use use, uint32_t op, bool solve) {
  if (s.format != ORVO_SPARSE_BSR || use.layout == ORVO_SPARSE_VECTOR) return ORVO_SPARSE_OK;
  const bool conjugated = op == ORVO_SPARSE_CONJUGATE_TRANSPOSED;
  const uint32_t type = use.part.type;
  // Base 0 goes with rows and base 1 with columns: base 0 by columns compares true with false and
  // is refused. A block diagonal solve is refused in either case and works only through its
  // kernel.
  const bool refused = (s.base == 0) != (use.layout == ORVO_SPARSE_BY_ROWS) ||
                       (solve ? type == ORVO_SPARSE_BLOCK_DIAGONAL || (conjugated && type != ORVO_SPARSE_DIAGONAL)
                              : conjugated && type == ORVO_SPARSE_TRIANGULAR);
  return refused ? ORVO_SPARSE_NOT_SUPPORTED : ORVO_SPARSE_OK;
}

// Checks one use on a new handle before and after its hint. The matrix is taken by value because
// some types need it changed.
template <class T, class I>
void check_use(sparse_matrix<T> m, storage s, orvo_sparse_use use, bool solve, bool special, int threads) {
  SCOPED_TRACE(::testing::Message() << "format " << s.format << " base " << s.base << " block " << s.block
                                    << " by rows " << s.blocks_by_rows << " op " << use.op << " type " << use.part.type
                                    << " fill " << use.part.fill << " diag " << use.part.diag << " layout "
                                    << use.layout << " threads " << threads);
  if (!solve && use.part.type == ORVO_SPARSE_HERMITIAN) m.make_diagonal_real();
  // Each row moves down by one within its block and the last one to the top: with blocks of 3, row
  // 4 becomes 5 and row 5 becomes 3. Blocks of 1 stay as they are.
  if (solve && is_block_type(use.part.type))  // diagonal blocks that need their pivots
    for (auto& e : m.entries) e.row += (e.row + 1) % s.block - e.row % s.block;
  const with_team team(threads);
  wrapped<T, I> a(m, s);
  const uint32_t op = simplest<T>(use.op);
  const int unprepared = status_without_kernel(s, use, op, solve);
  ASSERT_TRUE(computes(a, use, solve, special, unprepared));
  if (!has_rows(a.record())) return;

  const bool vector = use.layout == ORVO_SPARSE_VECTOR;
  if (solve && vector) {
    // The analysis refuses a single thread with NOT_SUPPORTED, and the drawn team may be just
    // that, so three threads do it.
    const with_team analysts(3);
    ASSERT_EQ(a.analyse({op, use.part, use.layout}), ORVO_SPARSE_OK);
  } else {
    ASSERT_EQ((solve ? orvo_sparse_expect_solve : orvo_sparse_expect_product)(a, use), ORVO_SPARSE_OK);
    ASSERT_EQ(orvo_sparse_prepare(a), ORVO_SPARSE_OK);
  }
  const bool kernel = a.last_hint(solve ? (vector ? trsv_hints : trsm_hints) : (vector ? mv_hints : mm_hints)).kernel;
  // An exact comparison: a kernel where none is expected fails as well.
  ASSERT_EQ(kernel, gets_kernel(s, use, op, solve));
  // The operands are now of the other sort, so a use meets special and ordinary ones whatever was
  // drawn. A kernel also lifts the refusal expected before.
  ASSERT_TRUE(computes(a, use, solve, !special, kernel ? ORVO_SPARSE_OK : unprepared));
}

/// Every use meets every format; base, block, team and the special operands are drawn, differently for each variant.
template <class T, class I>
void check_all_uses(bool solve) {
  // 60 is a multiple of 1, 2, 3, 4 and 5, so every block size drawn below fits.
  const auto m = solve ? solvable<T>(60, 0.1) : sparse_matrix<T>::random(60, 60, 1, 0.1);
  // A fixed seed makes a failure repeatable. The letter tells apart value types of equal size.
  std::mt19937 draw(sizeof(T) + 100 * sizeof(I) + scalar_traits<T>::letter);
  // BSR stands here twice to get a second set of draws, as it has block sizes to cover too.
  for (const uint32_t format : {ORVO_SPARSE_COO, ORVO_SPARSE_CSR, ORVO_SPARSE_CSC, ORVO_SPARSE_BSR, ORVO_SPARSE_BSR})
    for_each_use([&](orvo_sparse_use use) {
      storage s{format, static_cast<int>(draw() % 2)};
      if (format == ORVO_SPARSE_BSR) s.block = 1 + draw() % 5;
      s.blocks_by_rows = draw() % 2 == 0;
      const bool special = draw() % 2 == 0;
      constexpr int teams[] = {1, 1, 3, 3, 8};
      // A failed ASSERT only leaves check_use, so the remaining uses are skipped here.
      if (!::testing::Test::HasFatalFailure()) check_use<T, I>(m, s, use, solve, special, teams[draw() % 5]);
    });
}

TYPED_TEST(Executors, Products) { check_all_uses<typename TypeParam::T, typename TypeParam::I>(false); }
TYPED_TEST(Executors, Solves) { check_all_uses<typename TypeParam::T, typename TypeParam::I>(true); }

TYPED_TEST(Executors, RectangularAndEmptyGeneralProducts) {
  using T = typename TypeParam::T;
  // 3 divides all these sizes, zero included, so the BSR storage is valid for each shape. Its base
  // 1 suits the layout by columns, which base 0 would have refused.
  for (const auto& [rows, cols] : {std::pair{12, 45}, {45, 12}, {0, 6}, {6, 0}})
    for (const storage s : {storage{ORVO_SPARSE_COO, 1}, {ORVO_SPARSE_CSR}, {ORVO_SPARSE_CSC}, {ORVO_SPARSE_BSR, 1, 3}})
      for (const uint32_t op : operations)
        for (const uint32_t layout : {ORVO_SPARSE_VECTOR, ORVO_SPARSE_BY_COLUMNS})
          check_use<T, typename TypeParam::I>(sparse_matrix<T>::random(rows, cols), s, {op, general, layout}, false,
                                              false, 3);
}

TYPED_TEST(Executors, SlicesSkipTheirPadding) {
  using T = typename TypeParam::T;
  const with_team team(3);
  auto m = sparse_matrix<T>::random(45, 31);
  // With no entry in column 0, nothing but padding could read the first element of x.
  std::erase_if(m.entries, [](const auto& e) { return e.col == 0; });
  wrapped<T, typename TypeParam::I> a(m, {.base = 1, .ends = row_ends::separate});
  // 45 rows leave a last slice of 1, 5, 0 and 6 rows for the first four heights, and 100 is taller
  // than the matrix.
  for (const int64_t height : {4, 8, 5, 13, 100}) {
    ASSERT_EQ(orvo_sparse_slice(a, height), ORVO_SPARSE_OK);
    EXPECT_TRUE(computes(a, on_vector(general), false, height == 8));
    EXPECT_TRUE(computes(a, on_vector(general, ORVO_SPARSE_TRANSPOSED), false));
  }
  // The slices alone are read from here on, and column 0 by no entry.
  std::ranges::fill(a.rows.val, nan_value<T>());
  std::vector<T> x(32, T(1)), y(45);
  // The call gets &x[1] as its x, so x[1] belongs to column 0 and x[0] lies before it, where an
  // index of 0 would lead in base 1. Padding that is multiplied gives zero times infinity, a NaN
  // that the last check finds.
  x[0] = x[1] = T(std::numeric_limits<real_of<T>>::infinity());
  const T one = 1, zero = 0;
  ASSERT_EQ(orvo_sparse_multiply(a, on_vector(general), &one, {&x[1], 1, 0}, &zero, {y.data(), 1, 0}), ORVO_SPARSE_OK);
  for (const T element : y) EXPECT_TRUE(std::isfinite(std::abs(element)));
}

}  // namespace
}  // namespace orvo::test
