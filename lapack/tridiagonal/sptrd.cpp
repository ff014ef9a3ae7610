// The blocked reduction to tridiagonal form in packed storage. The matrix is never unpacked as a whole: a panel is
// reduced in a copy, and in the update a thread unpacks one block of nb columns at a time.
#include "lapack/frame.hpp"
#include "lapack/tridiagonal/tridiagonal.hpp"

using namespace orvo;

namespace {

/// The workspace is a row of buffers with nb columns: W, V, and one for each thread.
constexpr int64_t shared_buffers = 2;
constexpr int64_t buffer_rows(int64_t n) { return round_up(n + 1, 128); }

template <class T>
packed_matrix<T> as_packed(stored_triangle<T> a) {
  return {a.upper, a.n, a.a};
}

/// The packed latrd: V gets the panel's columns too.
template <class T>
void orvo_lapack_latdp(stored_triangle<T> a, const tridiagonal_panel<T>& panel, real_of<T>* e, T* tau, int64_t threads,
                       T* slots) {
  const int64_t nb = panel.v.cols;
  const range columns = a.upper ? range{a.n - nb, a.n} : range{0, nb};
  orvo_lapack_ppunpack<T>(as_packed(a), {0, a.n}, columns, panel.v.data, panel.v.ld);
  reduce_panel(a, panel, e, tau, panel_takes_threads<T>(a.uplo(), a.n) ? threads : 1, slots);
  orvo_lapack_pppack<T>(as_packed(a), {0, a.n}, columns, panel.v.data, panel.v.ld);
}

/// A -= V W^H + W V^H
template <class T>
void update(stored_triangle<T> a, matrix_view<T> v, matrix_view<T> w, int64_t threads, T* buffers) {
  const int64_t nb = v.cols;
  std::atomic<int64_t> next{0};
  lapack_region(threads, [&](int64_t thread, int64_t) {
    T* c = buffers + thread * nb * v.ld;
    for (int64_t first = nb * next++; first < a.n; first = nb * next++) {
      const range columns{first, std::min(first + nb, a.n)};
      orvo_lapack_ppunpack<T>(as_packed(a), {0, a.n}, columns, c, v.ld);
      orvo_lapack_ps_syr2k_nb(a.upper, columns, v, w, c, v.ld);
      orvo_lapack_pppack<T>(as_packed(a), {0, a.n}, columns, c, v.ld);
    }
  });
}

/// Reduces whole panels while they leave a column, and returns how many columns that were.
template <class T>
int64_t reduce_blocked(stored_triangle<T> a, int64_t nb, real_of<T>* d, real_of<T>* e, T* tau, int64_t threads,
                       T* work) {
  const int64_t ldw = buffer_rows(a.n);
  T* buffers = work + shared_buffers * nb * ldw;
  int64_t done = 0;
  for (; done + nb < a.n; done += nb) {
    const stored_triangle<T> block = a.rest(done);
    const int64_t first = a.unreduced(done).first;
    const matrix_view<T> w{work, block.n, nb, ldw};
    const matrix_view<T> v{work + nb * ldw, block.n, nb, ldw};
    orvo_lapack_latdp(block, {a.upper, v, w}, e + first, tau + first, threads, buffers);
    const range rows = block.unreduced(nb);
    update(block.rest(nb), v.block(rows, {0, nb}), w.block(rows, {0, nb}), threads, buffers);
    restore_tridiagonal(a, {done, done + nb}, d, e);
  }
  return done;
}

template <class T>
int64_t orvo_lapack_sptrd(char uplo, int64_t n, T* ap, real_of<T>* d, real_of<T>* e, T* tau) {
  constexpr std::string_view stem = is_complex<T> ? "HPTRD" : "SPTRD";
  if (!is_uplo(uplo)) return refuse<T>(stem, 1);
  if (n < 0) return refuse<T>(stem, 2);
  if (n == 0) return 0;
  const stored_triangle<T> a{upper(uplo) == 'U', n, ap, stored_triangle<T>::packed};
  const int64_t nb = orvo_lapack_ilaenv(ispec::block_size, routine_name<T>(stem), {&uplo, 1}, n, -1, -1, -1);
  const bool dynamic = orvo_serv_get_dynamic() != 0;
  const double elements = 0.5 * n * n;
  const double microseconds = packed_tridiagonal_speed.microseconds<T>(elements * n * 4 / 3, elements);
  int64_t threads = 1 < nb && nb < n ? lapack_budget(microseconds) : 1;
  if (threads > 1 && dynamic) threads = std::min(threads, n / nb - 1);

  int64_t done = 0;
  if (threads > 1) {
    const auto workspace = [&] { return work_buffer<T>((shared_buffers + threads) * nb * buffer_rows(n)); };
    work_buffer<T> work = workspace();
    while (!work && dynamic && threads > 1) {
      threads /= 2;
      work = workspace();
    }
    if (work) done = reduce_blocked(a, nb, d, e, tau, threads, work.data());
  }
  orvo_lapack_sytd2(a, done, d, e, tau);
  return 0;
}

}  // namespace

#define EXPORT(p, h, he, T, R)                                                                                  \
  void orvo_lapack_##p##h##ptrd(const char* uplo, const int64_t* n, T* ap, R* d, R* e, T* tau, int64_t* info) { \
    *info = orvo_lapack_sptrd(*uplo, *n, ap, d, e, tau);                                                        \
  }
ORVO_FOR_EACH_HERMITIAN(EXPORT)
