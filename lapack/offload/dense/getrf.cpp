// A = P L U on the host and the cards, right-looking by panels. The host factors every panel. The interchanges on the
// left of a panel wait until the end, so a factored panel doesn't change while it travels or is applied.
#include "lapack/lu/lu.hpp"
#include "lapack/offload/hybrids.hpp"
#include "lapack/offload/services/policies.hpp"

using namespace orvo;

namespace {

/// Behind its panels a card has room for m pivots.
template <class T>
class hybrid_lu : public column_policy<T> {
  using column_policy<T>::a_, column_policy<T>::grid_, column_policy<T>::layout_;

 public:
  static constexpr bool loads_in_region = true;

  hybrid_lu(matrix_view<T> a, int64_t nb, int64_t* ipiv, int64_t& info)
      : column_policy<T>(a, nb), ipiv_(ipiv), info_(info) {}

  // The pivots are 64-bit integers whatever T is, so they are counted in bytes directly and not
  // through layout_.bytes(). buffer_bytes() adds the same amount again.
  int64_t room(int64_t memory) const { return layout_.room(memory - pivot_bytes(a_.rows)); }
  int64_t buffer_bytes(int64_t capacity) const { return layout_.panels_end(capacity) + pivot_bytes(a_.rows); }
  bool allocate(int64_t) { return true; }

  // False if the first panel has a zero pivot. In later panels one is merely recorded in info_,
  // and the work goes on.
  bool factor_first_panel(int64_t) {
    factor(0);
    return info_ == 0;
  }

  // The update must precede the factorization: panel 3 is factored right after step 2, when it has
  // received steps 0 to 2.
  std::optional<int64_t> work(const hybrid_task& task, int64_t) {
    apply(task.step, grid_.columns(task.panel));
    if (task.step + 1 == task.panel) factor(task.panel);
    return std::nullopt;
  }

  // The pivots on the card mirror ipiv_ from its start: with nb = 256, those of panel 3 go 768 * 8
  // = 6144 bytes behind the panels. They are already global, as factor() leaves them.
  bool drop(const hybrid_card& card, int64_t panel, int64_t slot, int64_t) const {
    const int64_t first = panel * grid_.nb;
    return this->drop_columns(card, panel, slot) &&
           write_vector(card, ipiv_ + first, grid_.nb, layout_.behind_panels(card) + pivot_bytes(first));
  }

  // One kernel does the whole step on the panels held: interchanges, solve for the rows of U, then
  // the product below. For step 2 and nb = 256, top is 512 and below 768, so the interchanges run
  // from k1 = 513 to k2 = 768, counted from 1.
  bool launch(const hybrid_card& card, int64_t step, int64_t slot) const {
    const int64_t nb = grid_.nb, ld = layout_.ld, columns = nb * card.panels_held();
    const auto [top, below] = grid_.columns(step);
    const hybrid_getrf_args arguments{
        .update = {.columns = columns, .rows = a_.rows - below, .depth = nb, .ldl = ld, .ldu = ld, .ldc = ld},
        .solve = {.rows = nb, .columns = columns, .ldl = ld, .ldu = ld},
        .swap = {.columns = columns, .ld = ld, .k1 = top + 1, .k2 = below, .pivots = below, .rows = a_.rows}};
    const card_address u = layout_.held(card, 0, top);
    // The interchanges get the columns from row 0, since global pivots count from there. `u`
    // appears twice: the solve writes it and the product reads it.
    return launch_kernel<T>(card.id, "orvo_lapack_", "getrf_worker", arguments,
                            {layout_.held(card, 0, 0), layout_.behind_panels(card), layout_.slot(card, slot, top), u,
                             layout_.slot(card, slot, below), u, layout_.held(card, 0, below)});
  }

  /// The columns beyond the panels, and then the interchanges that each panel has missed
  void finish(int64_t threads) const {
    // Must come before the interchanges on the left: a step is applied with its multipliers in the
    // row order they had when their panel was factored.
    this->update_the_rest(threads, [&](int64_t step, range columns, int64_t) { apply(step, columns); });
    // The last panel has none after it and is left out. With nb = 256, panel 1 receives the
    // interchanges from 512 on; its own and earlier ones are already in it.
    lapack_dynamic_loop(threads, grid_.panels() - 1, [&](int64_t panel) {
      const range columns = grid_.columns(panel);
      interchange_rows(a_, ipiv_, {columns.last, grid_.order}, columns);
    });
  }

 private:
  static int64_t pivot_bytes(int64_t count) { return count * static_cast<int64_t>(sizeof(int64_t)); }

  void apply(int64_t step, range columns) const {
    const range source = grid_.columns(step);
    // Interchanges and solve come first, because the product needs the finished rows of U.
    solve_rows_of_u(a_, ipiv_, source, columns);
    update_trailing(a_, {source.last, a_.rows}, source, columns);
  }

  /// The panels are factored one after the other.
  void factor(int64_t panel) {
    const range columns = grid_.columns(panel);
    const matrix_view<T> part = this->lower_part(panel);
    const int64_t zero_pivot = orvo_lapack_xgetrf(part.rows, part.cols, part.data, part.ld, ipiv_ + columns.first);
    // The pivot is counted from 1 within the panel: the fifth of panel 2 with nb = 256 is reported
    // as 517. The first one found is kept.
    if (info_ == 0 && zero_pivot > 0) info_ = columns.first + zero_pivot;
    // Must be done before the panel is applied or sent, as both use pivots that count rows of the
    // whole matrix.
    make_pivots_global(ipiv_, columns);
  }

  int64_t* const ipiv_;
  // The caller's variable, which must be 0 at the start, or factor() would record no zero pivot.
  int64_t& info_;
};

}  // namespace

template <class T>
int64_t orvo_lapack_ao_getrf_hao(int64_t m, int64_t n, T* a, int64_t lda, int64_t* ipiv, int64_t& info,
                                 const hybrid_tuning* fixed) {
  info = 0;
  const hybrid_question<T> question{routine_name<T>("GETRF"), m, n, fixed};
  const int64_t nb = question.panel_width();
  // Refused arguments skip the cards and reach the host routine below, which reports them.
  if (!refused_by_getrf(m, n, lda) && nb < std::min(m, n)) {
    hybrid_lu<T> lu({a, m, n, lda}, nb, ipiv, info);
    const int64_t status = hybrid_frame<T>(question).run(lu).dense_status();
    if (status == 0) lu.finish(question.threads);
    // An undivided matrix falls through to the host, whose info replaces ours; any other status is
    // final.
    if (status != hybrid_undivided) return status;
  }
  info = orvo_lapack_getrf(m, n, a, lda, ipiv);
  return info;
}

#define EXPORT(p, T)                                                                                                  \
  template int64_t orvo_lapack_ao_getrf_hao(int64_t, int64_t, T*, int64_t, int64_t*, int64_t&, const hybrid_tuning*); \
  int64_t orvo_lapack_ao_##p##getrf_hao(const int64_t* m, const int64_t* n, T* a, const int64_t* lda, int64_t* ipiv,  \
                                        int64_t* info) {                                                              \
    return orvo_lapack_ao_getrf_hao(*m, *n, a, *lda, ipiv, *info);                                                    \
  }
ORVO_FOR_EACH_PRECISION(EXPORT)
