// Products and triangular solves with matrices in coordinates (coo).
#include "sparse_blas/coo.hpp"

#include "core/spblas/coo.hpp"
#include "core/spblas/csr/csr.hpp"
#include "sparse_blas/csr/csr.hpp"
#include "sparse_blas/descriptor.hpp"
#include "sparse_blas/drivers.hpp"
#include "sparse_blas/exports.hpp"
#include "sparse_blas/team.hpp"

using namespace orvo::spblas;
using orvo::range;

namespace {

/// Which rows of C the threads own: as many entries add to one's rows as to another's, going by a sample of them. Rows
/// are owned in whole pages, so that a short table tells the owner.
class row_shares {
 public:
  // Pages double until fewer than 1024 cover all rows: 5000 rows give page_bits = 3, as 5000 >> 3
  // = 625. A table of `most` entries then has a place for each page.
  template <class T, class I>
  row_shares(orvo_spblas_kernel_code code, const orvo_spblas_coo_arrays<T, I>& a, int64_t length) : length_(length) {
    while (length >> page_bits >= most) ++page_bits;
    const entry_rule rule = rule_of(code);
    // At most 1024 samples, and no closer than 64 entries: 100000 entries give a step of 98 and
    // 1021 samples, 10000 give 64 and 157.
    const int64_t step = std::max<int64_t>(64, orvo::ceil_div(a.nnz, most));
    for (int64_t p = 0; p < a.nnz; p += step) {
      // An entry that both gathers and scatters adds to its row and to its column, so the samples
      // take the two in turn.
      const bool by_column = rule.scatter && (!rule.gather || count_ % 2);
      rows_[count_++] = int64_t{by_column ? a.colind[p] : a.rowind[p]} - a.base;
    }
    // The boundaries are read from the sorted sample as its quantiles, which keeps them from going
    // backwards.
    std::sort(rows_, rows_ + count_);
  }
  // The parts adjoin and together cover [0, length); a part may be empty where many entries share
  // a page.
  range operator()(int64_t team, int64_t t) const { return {boundary(team, t), boundary(team, t + 1)}; }

  static constexpr int64_t most = 1024;
  int page_bits = 0;

 private:
  int64_t boundary(int64_t team, int64_t t) const {
    if (t == 0 || t == team) return t == 0 ? 0 : length_;
    // With 100 samples and 4 threads, thread 1 begins at sample 25. If that is row 1237 and pages
    // have 8 rows, it is rounded down to 1232. The rounding lets no page have two owners.
    return std::min(length_, rows_[t * count_ / team] >> page_bits << page_bits);
  }
  int64_t length_, count_ = 0, rows_[most];
};

/// The matrix in compressed rows
template <class T, class I>
class compressed_rows {
 public:
  // Works on its own copy of the description; the entries stay the caller's. A failed allocation
  // shows later, when find() or sort() tests the buffers.
  explicit compressed_rows(const orvo_spblas_coo_arrays<T, I>& a) : a_(a) {
    a_.rows = std::max(a.rows, a.cols);  // entries that don't count may stand below the last row
    a_.nnz = std::max<int64_t>(a.nnz, 0);
    pntr_ = orvo::work_buffer<I>(a_.rows + 1);
  }

  /// For entries that lie row by row already: finds where the rows begin. False if they don't, or without memory.
  bool find() {
    // Row starts reach nnz + base, which has to fit the index type: 2147483647 entries counted
    // from 1 don't fit 32 bits.
    I end;
    const int64_t threads = team(finding);
    std::atomic<bool> in_order = pntr_ && !__builtin_add_overflow(a_.nnz, a_.base, &end);
    if (!in_order) return false;
    orvo::run_team(threads, [&](int64_t t, int64_t team) {
      const range mine = orvo::split_even(a_.nnz, team, t);
      // A part also looks at the entry before it, so that the step between two parts is checked:
      // of 10 entries on two threads, the second checks from entry 4. Equal rows count as sorted.
      if (!std::is_sorted(a_.rowind + std::max<int64_t>(mine.first - 1, 0), a_.rowind + mine.last)) in_order = false;
      // All parts must be checked before anyone relies on the answer; otherwise one thread could
      // write row starts from entries that another finds out of order.
      orvo::team_barrier(team);
      if (in_order) orvo_spblas_coo_row_starts(a_, mine, pntr_.data());
    });
    return in_order;
  }
  /// For entries in any order: sorts a copy of them by rows. False without memory. The common counting sort would take
  /// up to 1.7 times as long for small matrices.
  bool sort() {
    // Needs nothing from find() but the buffer of row starts, so it can follow a find() that
    // failed.
    const int64_t threads = team(sorting);
    // An empty matrix still asks for one element, so that a buffer without memory can be told from
    // an empty request.
    const int64_t nnz = std::max<int64_t>(a_.nnz, 1);
    indx_ = orvo::work_buffer<I>(nnz);
    val_ = orvo::work_buffer<T>(nnz);
    const orvo::work_buffer<I> row(nnz), column(nnz);
    const orvo::work_buffer<T> value(nnz);
    // Two square tables: the first team * team counters hold how many entries each thread has for
    // each owner, the next ones where it puts them.
    const orvo::work_buffer<int64_t> counts(2 * threads * threads);
    // Everything is tested before the team starts, so a failure leaves the description as it was.
    if (!pntr_ || !indx_ || !val_ || !row || !column || !value || !counts) return false;

    // Each thread deals its part of the entries to the owners of their rows, then it brings those that it got in order.
    const row_shares share({operation::n, matrix_type::g}, a_, a_.rows);
    pntr_[0] = 0;
    orvo::run_team(threads, [&](int64_t t, int64_t team) {
      const range mine = orvo::split_even(a_.nnz, team, t);
      int32_t owners[row_shares::most];
      // Boundaries inside lie on pages, so stepping a page at a time from own.first meets each
      // page of the part once.
      for (int32_t o = 0; o < team; ++o) {
        const range own = share(team, o);
        for (int64_t i = own.first; i < own.last; i += int64_t{1} << share.page_bits) owners[i >> share.page_bits] = o;
      }
      const auto owner = [&](int64_t p) { return owners[(int64_t{a_.rowind[p]} - a_.base) >> share.page_bits]; };

      // A thread writes only its own line of either table.
      int64_t *count = &counts[t * team], *next = &counts[(team + t) * team];
      std::fill_n(count, team, 0);
      for (int64_t p = mine.first; p < mine.last; ++p) ++count[owner(p)];
      // The sums below read the counts of all threads.
      orvo::team_barrier(team);
      range got{0, 0};
      // Places go by owner, then by thread. If thread 0 has {3, 1} entries for the two owners and
      // thread 1 has {2, 4}, thread 1 writes from {3, 6} and gets [5, 10), while thread 0 writes
      // from {0, 5} and gets [0, 5).
      for (int64_t o = 0, place = 0; o < team; ++o) {
        if (o == t) got.first = place;
        for (int64_t from = 0; from < team; ++from) {
          if (from == t) next[o] = place;
          place += counts[from * team + o];
        }
        if (o == t) got.last = place;
      }
      // No two threads share a place, so this needs no lock. Entries for one owner also keep their
      // original order.
      for (int64_t p = mine.first; p < mine.last; ++p) {
        const int64_t to = next[owner(p)]++;
        row[to] = a_.rowind[p];
        column[to] = a_.colind[p];
        value[to] = a_.val[p];
      }
      // What a thread got was written by the others too, and has to be complete before it is put
      // in order.
      orvo::team_barrier(team);
      // Each owner fills the starts of its own rows and its own stretch of indx_ and val_;
      // got.first tells where that stretch begins in the whole.
      orvo_spblas_coo_to_csr<T, I>({a_.rows, a_.cols, got.size(), a_.base, value.data() + got.first,
                                    row.data() + got.first, column.data() + got.first},
                                   share(team, t), static_cast<I>(got.first), pntr_.data(), indx_.data(), val_.data());
    });
    // Changed only after the team is done, since the threads subtract the old base while they
    // deal. From here on arrays() describes the sorted copy, counted from 0.
    a_.base = 0;
    a_.colind = indx_.data();
    a_.val = val_.data();
    return true;
  }
  // Call it after find() or sort() succeeded. It hands out pointers into this object or to the
  // caller's entries, so both must outlive the result. Fewer rows than were compressed may be
  // asked for; the rest is then left out.
  orvo_spblas_csr_arrays<T, I> arrays(int64_t rows, int64_t cols) const {
    return {rows, cols, a_.base, a_.val, a_.colind, pntr_.data(), pntr_.data() + 1};
  }

 private:
  static constexpr double finding = 0.6e-3, sorting = 8e-3;  // microseconds an entry, on one thread
  // A million entries count as 600 microseconds for finding and 8000 for sorting, so a team pays
  // off sooner for the sort.
  int64_t team(double an_entry) const {
    return private_output_team(call_budget::now(an_entry * a_.nnz), a_.nnz, coo_private_outputs);
  }

  orvo_spblas_coo_arrays<T, I> a_;
  orvo::work_buffer<I> pntr_, indx_;
  orvo::work_buffer<T> val_;
};

/// C += alpha op(A) B, where some entries say between which rows of C they add
template <class T, class I>
struct unsorted_product {
  orvo_spblas_kernel_code code;
  // A reference: the product must not outlive the matrix it was made from.
  const orvo_spblas_coo_arrays<T, I>& a;
  int64_t rows_of_c;
  T alpha;
  dense<const T> b;

  // The window of rows of C that these entries may write. Transposed entries write where their
  // column points; entries that do both need the hull, so rows [10, 20) and columns [3, 12) give
  // [3, 20).
  range touched(range entries) const {
    const range columns = rule_of(code).scatter ? index_window(a.colind, entries, a.base) : range{0, 0};
    return transposed(code) ? columns : hull(columns, index_window(a.rowind, entries, a.base));
  }
  // The kernel is told which rows it may write, so several threads can go through the same entries
  // and each add just its share. B is moved to the first column; C comes already placed.
  void add(range entries, range rows, dense<T> c, range columns) const {
    orvo_spblas_coo_mmout_par(code, a, entries, rows, alpha, b.from_column(columns.first), c, columns.size());
  }
};

/// Threads add to copies of C, or divide its columns.
template <class T, class I>
void add_to_copies(const unsorted_product<T, I>& product, call_budget budget, T beta, dense<T> c, int64_t n) {
  const int64_t nnz = product.a.nnz, length = product.rows_of_c;
  // Any entry may write any row here, because a thread has a copy or whole columns of C to itself.
  // The entries can thus be split evenly, wherever they point.
  add_to_shared_rows(
      budget, coo_private_outputs, nnz, nnz, c, length, n, beta,
      [&](int64_t team, int64_t t) { return orvo::split_even(nnz, team, t); },
      [&](range entries) { return product.touched(entries); },
      [&](dense<T> out, range entries, range columns) {
        product.add(entries, {0, length}, out, columns);
      });
}

/// Each thread writes its own rows of C alone. It goes through its part of the entries, which in most matrices add to
/// just these rows; the chunks that don't are left for all threads to pick from.
template <class T, class I>
void add_to_own_rows(const unsorted_product<T, I>& product, call_budget budget, T beta, dense<T> c, int64_t n) {
  const int64_t nnz = product.a.nnz, length = product.rows_of_c, chunk = coo_private_outputs.chunk;
  const int64_t chunks = orvo::ceil_div(nnz, chunk);
  const auto entries = [&](int64_t i) { return orvo::nth_block(nnz, chunk, i); };
  int64_t threads = private_output_team(budget, nnz, coo_private_outputs);
  // A window of rows for each chunk, needed only by a team. Without memory for it one thread does
  // everything.
  const orvo::work_buffer<range> left(threads > 1 ? chunks : 1);
  if (!left) threads = 1;
  const row_shares share(product.code, product.a, length);

  orvo::run_team(threads, [&](int64_t t, int64_t team) {
    const range own = team == 1 ? range{0, length} : share(team, t), mine = orvo::split_even(chunks, team, t);
    // Each row is scaled once, by its owner, and before anything is added to it.
    scale(beta, c, own, n);
    if (team == 1) return product.add({0, nnz}, own, c, {0, n});

    for (int64_t i = mine.first; i < mine.last; ++i) {
      const range rows = product.touched(entries(i));
      // A chunk that lies within the own rows is done at once and leaves an empty window; any
      // other leaves its window for the second pass.
      left[i] = own.holds(rows) ? range{0, 0} : rows;
      if (own.holds(rows)) product.add(entries(i), own, c, {0, n});
    }
    // The second pass reads the windows that all the threads wrote.
    orvo::team_barrier(team);
    // If the owners have [0, 100) and [100, 200) and a chunk touches [90, 120), both go through
    // it: the first adds to rows 90 to 99, the second to 100 to 119. No row gets a contribution
    // twice.
    for (int64_t i = 0; i < chunks; ++i)
      if (!overlap(left[i], own).empty()) product.add(entries(i), own, c, {0, n});
  });
}

}  // namespace

template <class T, class I>
void orvo_spblas_coo_mmout_omp(orvo_spblas_kernel_code code, const orvo_spblas_coo_arrays<T, I>& a, T alpha,
                               dense<const T> b, T beta, dense<T> c, int64_t n) {
  if (n < 1) return;
  // B has the other of the two sizes: a transposed matrix of 3 by 5 gives 5 rows of C and 3 of B.
  const int64_t rows_of_c = transposed(code) ? a.cols : a.rows, rows_of_b = a.rows + a.cols - rows_of_c;
  if (is_identity(code)) return multiply_identity(rows_of_c, rows_of_b, alpha, b, beta, c, n);

  constexpr int64_t worth_sorting = 4;  // columns: so many take as long without it
  compressed_rows<T, I> rows(a);
  // Finding is tried first, as it copies no entries. Sorting follows only from 4 columns on, and
  // if it fails the product goes on with the entries as they are.
  if (rows.find() || (n >= worth_sorting && rows.sort())) {
    const bool square = rule_of(code).gather && rule_of(code).scatter;
    return orvo_spblas_csr_mmout_omp(code, rows.arrays(a.rows, square ? a.rows : a.cols), alpha, b, beta, c, n);
  }

  // This step adds alpha B and applies beta, so beta must be 1 afterwards. With beta = 0 left in
  // place, the product below would wipe out what was just written.
  if (code.diag == diagonal::u) {  // the ones belong to no entry
    multiply_identity(rows_of_c, rows_of_b, alpha, b, beta, c, n);
    beta = T(1);
  }
  const unsorted_product<T, I> product{code, a, rows_of_c, alpha, b};
  const call_budget budget = call_budget::now(csr_product_time(code, a.nnz, n), shared_row_regions(code, n));
  // New memory costs more than to pick from the entries once a thread, unless these are many for each copied row.
  const bool many_entries = a.nnz >= 2 * budget.threads * rows_of_c;
  if (many_entries || divides_columns(budget, a.nnz, c, n))
    add_to_copies(product, budget, beta, c, n);
  else
    add_to_own_rows(product, budget, beta, c, n);
}

template <class T, class I>
void orvo_spblas_coo_smout_omp(orvo_spblas_kernel_code code, const orvo_spblas_coo_arrays<T, I>& a, T alpha,
                               dense<const T> b, dense<T> c, int64_t n) {
  // The solution is alpha B itself, so there is nothing to do for the columns once they are handed
  // over.
  if (is_identity(code)) return solve_by_columns(alpha, b, c, a.rows, n, [](dense<T>, int64_t) {});
  // A solve goes row by row, and the entries come in any order.
  compressed_rows<T, I> rows(a);
  // Unlike the product, a solve sorts for even a single column, because it depends on the order of
  // rows.
  if (rows.find() || rows.sort()) {
    orvo_spblas_csr_smout_omp(code, rows.arrays(a.rows, a.cols), alpha, b, c, n);
  } else {
    // Without compressed rows, for lack of memory for instance, the kernel works on the entries in
    // the order they came.
    solve_by_columns(alpha, b, c, a.rows, n,
                     [&](dense<T> some, int64_t columns) { orvo_spblas_coo_smout_par(code, a, some, columns); });
  }
}

template <class T, class I>
void orvo::spblas::multiply_coo(transposition trans, description kind, orvo_spblas_coo_arrays<T, I> a, T alpha,
                                dense<const T> b, T beta, dense<T> c, int64_t n) {
  const decoded product = decode<T>(trans, kind);
  // A code may drop the transposition. The sizes must then change places: 3 by 5, asked for
  // transposed, has to count as 5 rows for C to get its length.
  if (trans != transposition::n && !transposed(product.code)) std::swap(a.rows, a.cols);  // as many rows as C has
  orvo_spblas_coo_mmout_omp(product.code, a, product.sign(alpha), b, beta, c, n);
}

// The routines by the names behind which they are exported; each takes the arguments of its form.

template <class T, class I>
void orvo_spblas_orvo_coomv(const char* transa, const I* m, const I* k, const T* alpha, const char* matdescra,
                            const T* val, const I* rowind, const I* colind, const I* nnz, const T* x, const T* beta,
                            T* y) {
  const transposition trans = read_transa(*transa);
  // A description that names no matrix adds nothing: y is only scaled, over m elements, or over k
  // when transposed.
  if (const auto kind = read_matdescra(matdescra, csr_products))
    multiply_coo<T, I>(trans, *kind, {*m, *k, *nnz, read_base(matdescra), val, rowind, colind}, *alpha, dense_vector(x),
                       *beta, dense_vector(y), 1);
  else
    scale(*beta, dense_vector(y), {0, trans == transposition::n ? *m : *k}, 1);
}

template <class T, class I>
void orvo_spblas_orvo_coomm(const char* transa, const I* m, const I* n, const I* k, const T* alpha,
                            const char* matdescra, const T* val, const I* rowind, const I* colind, const I* nnz,
                            const T* b, const I* ldb, const T* beta, T* c, const I* ldc) {
  // The base tells both where indices begin and how B and C lie.
  const I base = read_base(matdescra);
  if (const auto kind = read_matdescra(matdescra, csr_products))
    multiply_coo<T, I>(read_transa(*transa), *kind, {*m, *k, *nnz, base, val, rowind, colind}, *alpha,
                       dense_matrix(b, *ldb, layout_of(base)), *beta, dense_matrix(c, *ldc, layout_of(base)), *n);
}

namespace {

template <class T, class I>
void gemv(I base, const char* transa, const I* m, const T* val, const I* rowind, const I* colind, const I* nnz,
          const T* x, T* y) {
  // A square general matrix with alpha = 1 and beta = 0, so y is overwritten.
  multiply_coo<T, I>(read_transa(*transa), {matrix_type::g}, {*m, *m, *nnz, base, val, rowind, colind}, T(1),
                     dense_vector(x), T(0), dense_vector(y), 1);
}

template <class T, class I>
void symv(I base, const char* uplo, const I* m, const T* val, const I* rowind, const I* colind, const I* nnz,
          const T* x, T* y) {
  // Only entries in the triangle that uplo names count, and they stand for their mirror images as
  // well.
  multiply_coo<T, I>(transposition::n, {matrix_type::s, read_triangle(*uplo), diagonal::n},
                     {*m, *m, *nnz, base, val, rowind, colind}, T(1), dense_vector(x), T(0), dense_vector(y), 1);
}

template <class T, class I>
void trsv(I base, const char* uplo, const char* transa, const char* diag, const I* m, const T* val, const I* rowind,
          const I* colind, const I* nnz, const T* x, T* y) {
  const description kind{matrix_type::t, read_triangle(*uplo), read_diagonal(*diag)};
  // Goes straight to the solve with the decoded code; x is the right-hand side and y takes the
  // solution.
  orvo_spblas_coo_smout_omp<T, I>(decode<T>(read_transa(*transa), kind).code, {*m, *m, *nnz, base, val, rowind, colind},
                                  T(1), dense_vector(x), dense_vector(y), 1);
}

}  // namespace

template <class T, class I>
void orvo_spblas_orvo_coosv(const char* transa, const I* m, const T* alpha, const char* matdescra, const T* val,
                            const I* rowind, const I* colind, const I* nnz, const T* x, T* y) {
  // One right-hand side. The base is read from the description, as for the products.
  orvo_spblas_coo_smout_omp<T, I>(decode<T>(read_transa(*transa), *read_matdescra(matdescra, csr_solves)).code,
                                  {*m, *m, *nnz, read_base(matdescra), val, rowind, colind}, *alpha, dense_vector(x),
                                  dense_vector(y), 1);
}
template <class T, class I>
void orvo_spblas_orvo_coosm(const char* transa, const I* m, const I* n, const T* alpha, const char* matdescra,
                            const T* val, const I* rowind, const I* colind, const I* nnz, const T* b, const I* ldb,
                            T* c, const I* ldc) {
  const I base = read_base(matdescra);
  // As coosv, with n right-hand sides whose layout follows from the base.
  orvo_spblas_coo_smout_omp<T, I>(decode<T>(read_transa(*transa), *read_matdescra(matdescra, csr_solves)).code,
                                  {*m, *m, *nnz, base, val, rowind, colind}, *alpha,
                                  dense_matrix(b, *ldb, layout_of(base)), dense_matrix(c, *ldc, layout_of(base)), *n);
}

// The last argument is the base of the indices: 1 for the plain names, 0 for those with cspblas.
// Both share one routine.
ORVO_SPBLAS_ENTRY(coogemv, gemv, 1)
ORVO_SPBLAS_ENTRY(cspblas_coogemv, gemv, 0)
ORVO_SPBLAS_ENTRY(coosymv, symv, 1)
ORVO_SPBLAS_ENTRY(cspblas_coosymv, symv, 0)
ORVO_SPBLAS_ENTRY(cootrsv, trsv, 1)
ORVO_SPBLAS_ENTRY(cspblas_cootrsv, trsv, 0)

ORVO_SPBLAS_COO_PRODUCTS(ORVO_SPBLAS_EXPORT_FORM)
ORVO_SPBLAS_COO_SOLVES(ORVO_SPBLAS_EXPORT_FORM)

#define ORVO_INSTANTIATE(T, I)                                                                             \
  template void orvo::spblas::multiply_coo(transposition, description, orvo_spblas_coo_arrays<T, I>, T,    \
                                           dense<const T>, T, dense<T>, int64_t);                          \
  template void orvo_spblas_coo_smout_omp(orvo_spblas_kernel_code, const orvo_spblas_coo_arrays<T, I>&, T, \
                                          dense<const T>, dense<T>, int64_t);
ORVO_SPBLAS_FOR_EACH_MATRIX(ORVO_INSTANTIATE)
