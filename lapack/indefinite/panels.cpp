// lasyf, lahef, laspf and lahpf: the calling thread factors the columns of a Bunch-Kaufman panel, and the team takes
// the block columns of the update one by one, the tallest first.
#include "core/lapack/indefinite/panel.hpp"
#include "lapack/frame.hpp"

using namespace orvo;

namespace {

template <class T, bool is_packed>
int64_t factor_panel(indefinite_panel<T, is_packed> panel, int64_t* kb) {
  constexpr double regions = 3;  // the threads first fetch the panel from the core that has factored it
  // The columns depend on each other through the pivots and stay on the calling thread. The update
  // may start only when all of them are done.
  const int64_t info = panel.factor_columns();
  const int64_t threads = lapack_budget<T>(indefinite_update_speed, panel.multiply_adds(), regions);
  // A block is the unit that is handed out, so more threads than blocks would find no work. The
  // thread number goes along to give each thread its own scratch.
  lapack_dynamic_loop(std::min(threads, panel.blocks()), panel.blocks(),
                      [&](int64_t block, int64_t thread) { panel.update_block(block, thread); });
  *kb = panel.finish();
  return info;
}

template <class T>
void orvo_lapack_lasyf(symmetry kind, char uplo, int64_t n, int64_t nb, int64_t* kb, T* a, int64_t lda, int64_t* ipiv,
                       T* w, int64_t ldw, int64_t* info) {
  // The Hermitian kind leaves info as it was if the call returns on the next line.
  if (kind == symmetry::symmetric) *info = 0;
  // A pivot block may take two columns, so a panel of fewer cannot be factored. On this return kb
  // is not written.
  if (n < 1 || nb < 2) return;
  *info = factor_panel<T, false>({kind, uplo, n, nb, {a, n, n, lda}, ipiv, w, ldw}, kb);
}

template <class T>
int64_t orvo_lapack_laspf(symmetry kind, char uplo, int64_t n, int64_t nb, int64_t* kb, T* ap, int64_t* ipiv, T* w,
                          int64_t ldw) {
  // Unlike the full storage variant, this one accepts nb = 1 when n = 1, as a single column needs
  // no second one. With n = 5 and nb = 1 it returns with kb = 0, which tells the caller that no
  // column was factored.
  if (n < 1 || nb < std::min<int64_t>(n, 2)) {  // no room for a pivot
    *kb = 0;
    return 0;
  }
  return factor_panel<T, true>({kind, uplo, n, nb, {upper(uplo) == 'U', n, ap}, ipiv, w, ldw}, kb);
}

}  // namespace

// With 'T' or 't' for uplo the packed routine factors nothing: info returns the size of the
// largest team, and no other argument is written.
#define EXPORT(full, packed, kind, T)                                                                                 \
  void orvo_lapack_##full(const char* uplo, const int64_t* n, const int64_t* nb, int64_t* kb, T* a,                   \
                          const int64_t* lda, int64_t* ipiv, T* w, const int64_t* ldw, int64_t* info) {               \
    orvo_lapack_lasyf(symmetry::kind, *uplo, *n, *nb, kb, a, *lda, ipiv, w, *ldw, info);                              \
  }                                                                                                                   \
  void orvo_lapack_##packed(const char* uplo, const int64_t* n, const int64_t* nb, int64_t* kb, T* ap, int64_t* ipiv, \
                            T* w, const int64_t* ldw, int64_t* info) {                                                \
    *info = upper(*uplo) == 'T' ? largest_budget()                                                                    \
                                : orvo_lapack_laspf(symmetry::kind, *uplo, *n, *nb, kb, ap, ipiv, w, *ldw);           \
  }
#define EXPORT_SYMMETRIC(p, T) EXPORT(p##lasyf, p##laspf, symmetric, T)
#define EXPORT_HERMITIAN(p, T) EXPORT(p##lahef, p##lahpf, hermitian, T)
// The symmetric names exist for real and complex types, the Hermitian ones for complex types only.
ORVO_FOR_EACH_PRECISION(EXPORT_SYMMETRIC)
ORVO_FOR_EACH_COMPLEX(EXPORT_HERMITIAN)
