// The unblocked factorization of a panel by a team. For each reflector in turn:
//
//   all:     products of the current vector x, beyond its pivot, with every vector of the panel, over their own part
//   leader:  sums them, makes the reflector from x^H x, and turns the others into the coefficients of the update
//            and into the new column of T
//   all:     scale their part of x, and update their part of the later vectors
//
// QL is QR from the last row and column backwards. LQ is the QR of the transpose, with tau and T conjugated.
#include "core/blas/level1.hpp"
#include "core/blas/level2.hpp"
#include "core/lapack/team/reflectors.hpp"

using namespace orvo;

namespace {

template <class T>
class panel_steps {
 public:
  panel_steps(const team_member& member, const reflector_panel<T>& panel)
      : member_(member),
        p_(panel),
        by_rows_(panel.kind == panel_kind::lq),
        length_(by_rows_ ? panel.a.cols : panel.a.rows),
        vectors_(by_rows_ ? panel.a.rows : panel.a.cols),
        along_(by_rows_ ? panel.a.ld : 1),
        across_(by_rows_ ? 1 : panel.a.ld),
        own_(member.share({0, length_})) {}

  void run() {
    const int64_t k = std::min(length_, vectors_);
    for (int64_t number = 0; number < k; ++number) {
      const step s = step_number(number);
      const range part = own_part(s.tail);
      const team_row row(p_.sums ? p_.sums : p_.t + s.vector * p_.ldt, s.vector);

      multiply(s, part, member_.leads() ? row.products : slot(member_.rank));
      member_.barrier();
      if (member_.leads()) make_reflector(s, row);
      member_.barrier();
      update(s, part, row);
      member_.barrier();
      if (member_.leads() && p_.t) extend_triangle(s, row.coefficients);
    }
    if (member_.leads() && by_rows_) conjugate_factors(k);
    member_.barrier();
  }

 private:
  struct step {
    int64_t vector, pivot;
    range tail;            // the positions that become zero
    range earlier, later;  // vectors
    range needed;          // those whose products are formed
  };

  /// What the leader works out for the team: one row with an element for each vector, written over as it goes on
  struct team_row {
    T* products;      // (vector c)^H x
    T* coefficients;  // -tau (vector c)^H v, for the other vectors
    T* scale;         // v = scale x, in the place of the current vector

    team_row(T* row, int64_t current) : products(row), coefficients(row), scale(row + current) {}
  };

  step step_number(int64_t number) const {
    if (p_.kind == panel_kind::ql) {
      const int64_t j = vectors_ - 1 - number, pivot = length_ - 1 - number;
      return {j, pivot, {0, pivot}, {j + 1, vectors_}, {0, j}, {0, p_.t ? vectors_ : j + 1}};
    }
    const int64_t j = number;
    return {j, j, {j + 1, length_}, {0, j}, {j + 1, vectors_}, {p_.t ? 0 : j, vectors_}};
  }

  T* at(int64_t position, int64_t vector) const { return p_.a.data + position * along_ + vector * across_; }
  T* slot(int64_t rank) const { return p_.slots + (rank - 1) * vectors_; }
  range own_part(range positions) const {
    const range part = overlap(own_, positions);
    return part.empty() ? range{0, 0} : part;
  }

  /// products(c) = (vector c)^H x over some positions
  void multiply(const step& s, range part, T* products) const {
    const int64_t first = s.needed.first, count = s.needed.size();
    if (part.empty()) {
      std::fill_n(products + first, count, T(0));
    } else if (!by_rows_) {
      orvo_blas_xgemv('C', part.size(), count, T(1), at(part.first, first), p_.a.ld, at(part.first, s.vector), 1, T(0),
                      products + first, 1);
    } else {
      std::fill_n(products + first, count, T(0));
      for (int64_t i = part.first; i < part.last; ++i) {
        const T x = *at(i, s.vector);
        const T* const column = at(i, 0);
        for (int64_t c = first; c < first + count; ++c) products[c] += conjugate(column[c]) * x;
      }
    }
  }

  /// Sums the products, and turns them into the coefficients and the scale.
  void make_reflector(const step& s, const team_row& row) const {
    const int64_t j = s.vector, first = s.needed.first, count = s.needed.size();
    for (int64_t rank = 1; rank < member_.size; ++rank)
      orvo_blas_xaxpy(count, T(1), slot(rank) + first, 1, row.products + first, 1);

    const range checked = hull({j, j + 1}, s.later);
    const int64_t flag = orvo_lapack_checkvec(checked.size(), row.products + checked.first, p_.tol);
    const T scale = orvo_lapack_larfgn(s.tail.size() + 1, at(s.pivot, j), at(s.tail.first, j), along_, row.products[j],
                                       p_.tau + j, flag);
    if (flag != 0) multiply(s, s.tail, row.products);  // x has become v, which is of a safe size
    orvo_lapack_dfirstval(count, row.products + first, at(s.pivot, first), across_, scale, p_.tau[j]);
    *row.scale = scale;
    for (int64_t c = s.later.first; c < s.later.last; ++c) *at(s.pivot, c) += conjugate(row.coefficients[c]);  // v is 1
  }

  /// v = scale x, and (vector c) += v conj(coefficients(c))
  void update(const step& s, range part, const team_row& row) const {
    if (part.empty()) return;
    const T scale = *row.scale;
    T* const v = at(part.first, s.vector);
    if (scale != T(1)) orvo_blas_xscal(part.size(), scale, v, along_);
    if (s.later.empty()) return;
    if (!by_rows_)
      return orvo_blas_xgerc(part.size(), s.later.size(), T(1), v, 1, row.coefficients + s.later.first, 1,
                             at(part.first, s.later.first), p_.a.ld);
    for (int64_t i = part.first; i < part.last; ++i) {
      const T x = *at(i, s.vector);
      T* const column = at(i, 0);
      for (int64_t c = s.later.first; c < s.later.last; ++c) column[c] += conjugate(row.coefficients[c]) * x;
    }
  }

  /// T(earlier, j) = T(earlier, earlier) (-tau V^H v)
  void extend_triangle(const step& s, const T* coefficients) const {
    T* const column = p_.t + s.vector * p_.ldt;
    const int64_t first = s.earlier.first;
    column[s.vector] = p_.tau[s.vector];
    if (s.earlier.empty()) return;
    if (coefficients != column) std::copy_n(coefficients + first, s.earlier.size(), column + first);
    orvo_blas_xtrmv(p_.kind == panel_kind::ql ? 'L' : 'U', 'N', 'N', s.earlier.size(), p_.t + first + first * p_.ldt,
                    p_.ldt, column + first, 1);
  }

  void conjugate_factors(int64_t k) const {
    for (int64_t j = 0; j < k; ++j) {
      p_.tau[j] = conjugate(p_.tau[j]);
      for (int64_t i = 0; p_.t && i <= j; ++i) p_.t[i + j * p_.ldt] = conjugate(p_.t[i + j * p_.ldt]);
    }
  }

  const team_member member_;
  const reflector_panel<T> p_;
  const bool by_rows_;
  const int64_t length_, vectors_;
  const int64_t along_, across_;  // strides within a vector and from one to the next
  const range own_;
};

}  // namespace

template <class T>
void orvo_lapack_factor_panel_team(const team_member& member, const reflector_panel<T>& panel) {
  panel_steps<T>(member, panel).run();
}

#define INSTANTIATE(p, T) template void orvo_lapack_factor_panel_team(const team_member&, const reflector_panel<T>&);
ORVO_FOR_EACH_PRECISION(INSTANTIATE)
