// Prepared products and solves beside the same calls unprepared, and beside a plain read of the matrix.
// An argument, "products" or "solves", runs only those.
#include <numeric>

#include "bench/sparse_handle/support.hpp"

using namespace orvo::bench;

namespace {

// Times products and lower solves through handles that were told what to expect and then prepared,
// against bare handles on the same arrays. The expect calls come before the prepare call that acts
// on them. The closures made by vectors hold references to the handle and to x and y, so these
// must outlive the comparison. Solves and products write only y, which leaves the same x for both
// sides.
constexpr double one = 1, zero = 0, budget = 0.25;
constexpr orvo_sparse_use plain{ORVO_SPARSE_PLAIN, {ORVO_SPARSE_GENERAL, 0, 0}, ORVO_SPARSE_VECTOR};
constexpr orvo_sparse_use transposed{ORVO_SPARSE_TRANSPOSED, plain.part, ORVO_SPARSE_VECTOR};
constexpr orvo_sparse_use lower{
    ORVO_SPARSE_PLAIN, {ORVO_SPARSE_TRIANGULAR, ORVO_SPARSE_LOWER, ORVO_SPARSE_NON_UNIT}, ORVO_SPARSE_VECTOR};

/// The 5 points of a grid's mesh, whose rows somebody has shuffled within runs of 64
sparse shuffled_mesh(int32_t side) {
  const int32_t rows = side * side;
  // point[i] is the grid point that row i stands for, and row is the inverse.
  std::vector<int32_t> point(rows), row(rows);
  std::iota(point.begin(), point.end(), 0);
  std::mt19937 random(1);
  // The end is written as an offset from the first element, since for the last run it can be one
  // past the array, which must not be indexed.
  for (int32_t i = 0; i < rows; i += 64) std::shuffle(&point[i], &point[0] + std::min(i + 64, rows), random);
  for (int32_t i = 0; i < rows; ++i) row[point[i]] = i;
  // Finds the neighbours on the grid and translates them back to rows. With side 200, point 199
  // ends its line and gets no right neighbour.
  return with_diagonal(rows, [&](int32_t i, auto add) {
    const int32_t p = point[i];
    if (p >= side) add(row[p - side]);
    if (p + side < rows) add(row[p + side]);
    if (p % side > 0) add(row[p - 1]);
    if (p % side < side - 1) add(row[p + 1]);
  });
}

/// Reads every word of an array on the team.
template <class T>
void read(const std::vector<T>& array) {
  const auto* words = reinterpret_cast<const unsigned char*>(array.data());
  // Whole words only: 1,000,001 indices of 4 bytes make 500,000 words, and the last index is left
  // out.
  const int64_t n = array.size() * sizeof(T) / 8;
  uint64_t sum = 0;
#pragma omp parallel for reduction(^ : sum)
  for (int64_t i = 0; i < n; ++i) {
    uint64_t word;
    // A copy, because the array holds doubles or 32-bit integers and must not be read through a
    // pointer to another type.
    __builtin_memcpy(&word, words + 8 * i, 8);
    sum ^= word;
  }
  // Claims to use the sum, so that the compiler can't remove the loop.
  asm volatile("" : : "r"(sum));
}

struct vectors {
  std::vector<double> x, y;
  explicit vectors(int64_t n) : x(n, 1), y(n) {}

  auto product(const handle& a, orvo_sparse_use use) {
    return [this, &a, use] {
      check(orvo_sparse_multiply(a.get(), use, &one, {x.data(), 1, 0}, &zero, {y.data(), 1, 0}));
    };
  }
  auto solve(const handle& a) {
    return [this, &a] { check(orvo_sparse_solve(a.get(), lower, &one, {x.data(), 1, 0}, {y.data(), 1, 0})); };
  }
  /// The bytes of a product
  auto read_with(const sparse& a) {
    return [this, &a] {
      read(a.value);
      read(a.column);
      read(a.start);
      read(x);
      read(y);
    };
  }
};

// Each variant has a handle of its own, so that what is prepared or sliced in one can't speed up
// the bare one. Slices are left out for matrices with uneven rows.
void products(const std::string& name, sparse m, bool even_rows) {
  const handle bare = wrap(arrays_of(m)), prepared = wrap(arrays_of(m)), sliced = wrap(arrays_of(m));
  for (const orvo_sparse_use use : {plain, transposed}) check(orvo_sparse_expect_product(prepared.get(), use));
  check(orvo_sparse_prepare(prepared.get()));
  vectors v(m.rows);
  const auto line = [&](const char* what, auto&& ours, auto&& theirs) {
    report((name + what).c_str(), m.gigabytes(), "GB/s", compare(ours, theirs, budget, 0.01));
  };
  line(" prepared : plain read", v.product(prepared, plain), v.read_with(m));
  line(" prepared : unprepared", v.product(prepared, plain), v.product(bare, plain));
  line(" transposed : unprepared", v.product(prepared, transposed), v.product(bare, transposed));
  if (!even_rows) return;
  check(orvo_sparse_slice(sliced.get(), 8));
  line(" slices of 8 : unprepared", v.product(sliced, plain), v.product(bare, plain));
}

void block_products(int32_t side, int64_t block) {
  sparse m = laplacian(side, 7);
  // Each entry of the pattern becomes a block of block * block values, 9 for blocks of 3. The old
  // values stay at the front and the new ones are 1; column and start go on counting blocks.
  m.value.resize(m.value.size() * block * block, 1);
  orvo_sparse_arrays arrays = arrays_of(m);
  arrays.format = ORVO_SPARSE_BSR;
  arrays.block = block;
  arrays.block_layout = ORVO_SPARSE_BY_COLUMNS;
  const handle a = wrap(arrays);
  check(orvo_sparse_expect_product(a.get(), plain));
  check(orvo_sparse_prepare(a.get()));
  // The rows of m are rows of blocks, so the vectors are longer by the factor block.
  vectors v(m.rows * block);
  report(("blocks of " + std::to_string(block) + " : plain read").c_str(), 8e-9 * m.value.size(), "GB/s",
         compare(v.product(a, plain), v.read_with(m), budget, 0.01));
}

void solves(const std::string& name, sparse m) {
  for (int32_t i = 0; i < m.rows; ++i)  // or the solution would overflow
    for (int32_t p = m.start[i] - 1; p < m.start[i + 1] - 1; ++p)
      if (m.column[p] == i + 1) m.value[p] = 30;
  // Also timed as a whole below, where each run wraps, prepares and releases a handle.
  const auto prepare = [&] {
    handle a = wrap(arrays_of(m));
    check(orvo_sparse_expect_solve(a.get(), lower));
    check(orvo_sparse_prepare(a.get()));
    return a;
  };
  const handle bare = wrap(arrays_of(m)), prepared = prepare();
  vectors v(m.rows);
  report((name + " solve : unprepared").c_str(), 1e-6 * m.rows, "M/s ",
         compare(v.solve(prepared), v.solve(bare), budget));
  // The inverse of the ratio is the time of preparing over that of one bare solve: 30 ms against
  // 10 ms prints 3.0.
  printf("%s: wrapping and preparing take as long as %.1f solves\n", name.c_str(),
         1 / compare(prepare, v.solve(bare), budget).ratio);
}

}  // namespace

int main(int argc, char** argv) {
  const std::string only = argc > 1 ? argv[1] : "";
  // An argument other than the two known words runs both parts.
  if (only != "solves") {
    products("7 points", laplacian(100, 7), true);
    products("27 points", laplacian(80, 27), true);
    products("uneven rows", network(1000000, 1e7, true), false);
    for (const auto& [side, block] : {std::pair{80, 2}, {64, 3}, {50, 4}, {32, 8}}) block_products(side, block);
  }
  if (only == "products") return 0;
  solves("7 points", laplacian(100, 7));
  solves("27 points", laplacian(100, 27));
  // A grid of 1000 x 1000. Neighbours above the first line and below the last fall out of range
  // and are dropped by with_diagonal, so only the ends of lines need a test.
  solves("5 points", with_diagonal(1000000, [](int32_t i, auto add) {
           add(i - 1000);
           add(i + 1000);
           if (i % 1000 > 0) add(i - 1);
           if (i % 1000 < 999) add(i + 1);
         }));
  solves("random", random_columns(1000000, 8));
  solves("small cube", laplacian(30, 7));
  solves("shuffled mesh", shuffled_mesh(200));
  // Each row needs the result of the one before it, so no two rows can be solved at the same time.
  solves("chain", with_diagonal(1000000, [](int32_t i, auto add) { add(i - 1); }));
}
