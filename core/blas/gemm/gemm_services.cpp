/*
 * Fills the records of functions and sizes through which level 3 operations are computed piece by
 * piece. One initializer picks the routines by operation, the other sets the panel sizes and the
 * functions that allocate and release panels. The routines translate matrix descriptors into calls
 * such as orvo_blas_xgemm. In a packed panel the depth runs down the columns, so a packed A is
 * op(A) transposed and its readers pass 'T'. Panel sizes, the version and the choice to share
 * panels are read from the global orvo_blas_seam.
 */
#include "core/blas/gemm/gemm_services.hpp"

#include <algorithm>
#include <cstring>

#include "core/blas/gemm/gemmger.hpp"
#include "core/blas/gemm/gemmt.hpp"
#include "core/blas/gemm/pack_panel.hpp"
#include "core/blas/level3.hpp"
#include "core/blas/test_seam.h"
#include "core/serv/services.hpp"

orvo_blas_answers orvo_blas_seam;

int32_t orvo_blas_get_kernel_api_version() { return orvo_blas_seam.api_version; }

bool orvo_blas_gemm_shares_panels() { return orvo_blas_seam.packed_modes; }

void orvo_blas_gemm_map_thread_to_kernel(orvo_blas_thread_info& info, orvo_blas_kernel_map& map) {
  // The sequential product packs its operands again whatever it is given, so shared panels only add copies and waits.
  if (!orvo_blas_seam.packed_modes && (info.compute_mode == mode_shared_a || info.compute_mode == mode_shared_ab))
    info.compute_mode = mode_direct;
  map.unit_m = gemm_unit_m;
  map.unit_n = gemm_unit_n;
}

namespace {

template <class T>
void scale(const orvo_blas_matrix_desc<T>& x, const T& factor) {
  orvo_blas_gemm_mscale(x.rows, x.cols, factor, x.base, x.ld);
}

template <class T>
void copy_panel(const orvo_blas_matrix_desc<T>& x, bool contiguous, int64_t depth, int64_t extent, const T& scale,
                const orvo_blas_matrix_desc<T>& packed) {
  // The descriptor's rows and cols are those of op(X). `contiguous` says that the depth runs along
  // the columns in memory, which holds for a transposed A and for a B that isn't transposed. The
  // kind_c flag is dealt with here, so products with the panel pass 'T' even where the operand had
  // 'C'.
  orvo::pack_panel(x.base, x.ld, contiguous, (x.kind & kind_c) != 0, depth, extent, scale, packed.base, packed.rows);
}

template <class T>
void copy_a(const orvo_blas_matrix_desc<T>& a, const orvo_blas_matrix_desc<T>& packed, const T& alpha, const int64_t&) {
  copy_panel(a, a.transposed(), a.cols, a.rows, alpha, packed);
}

template <class T>
void copy_b(const orvo_blas_matrix_desc<T>& b, const orvo_blas_matrix_desc<T>& packed, const T& scale, const int64_t&) {
  copy_panel(b, !b.transposed(), b.rows, b.cols, scale, packed);
}

template <class T>
void packed_product(const T& one, const orvo_blas_matrix_desc<T>& a, const orvo_blas_matrix_desc<T>& b, const T& beta,
                    const orvo_blas_matrix_desc<T>& c, const int64_t*) {
  // The depth is a.rows, since the panel is transposed. It may be 0, when the product still has to
  // apply beta, but BLAS wants leading dimensions of at least 1.
  if (c.rows > 0 && c.cols > 0)
    orvo_blas_xgemm('T', 'N', c.rows, c.cols, a.rows, one, a.base, std::max<int64_t>(a.rows, 1), b.base,
                    std::max<int64_t>(b.rows, 1), beta, c.base, c.ld);
}

/// The general product that the operation asks for
template <class T>
auto product_routine(blas_op op) {
  // For real types the branch isn't compiled, so gemm3m then runs as the ordinary product.
  if constexpr (orvo::is_complex<T>)
    if (op == blas_op::gemm3m) return orvo_blas_xgemm3m<T>;
  return orvo_blas_xgemm<T>;
}

template <class T>
void product(const orvo_blas_call_params<T>& p, const orvo_blas_matrix_desc<T>& a, const orvo_blas_matrix_desc<T>& b,
             const orvo_blas_matrix_desc<T>* c, const orvo_blas_gemm_buffers<T>* packed,
             const orvo_blas_kernel_info<T>*) {
  if (c->rows <= 0 || c->cols <= 0) return;
  const auto routine = product_routine<T>(p.op);
  if (packed) {
    // Only A is taken from the panel; B is read where it lies. The factor is 1 because copy_a has
    // put its scale into the panel, and p.alpha would count twice.
    const orvo_blas_matrix_desc<T>& panel = packed->a_panel;
    routine('T', b.trans(), c->rows, c->cols, panel.rows, T(1), panel.base, std::max<int64_t>(panel.rows, 1), b.base,
            b.ld, p.beta, c->base, c->ld);
  } else {
    routine(a.trans(), b.trans(), c->rows, c->cols, a.cols, p.alpha, a.base, a.ld, b.base, b.ld, p.beta, c->base,
            c->ld);
  }
}

/// Products with a symmetric A and operations with a triangular one, the latter in place on B
template <class T>
void one_sided_operation(const orvo_blas_call_params<T>& p, const orvo_blas_matrix_desc<T>& a,
                         const orvo_blas_matrix_desc<T>& b, const orvo_blas_matrix_desc<T>* c,
                         const orvo_blas_gemm_buffers<T>*, const orvo_blas_kernel_info<T>*) {
  if (b.rows <= 0 || b.cols <= 0) return;
  const char side = p.side_code == 0 ? 'L' : 'R', uplo = a.kind & kind_upper ? 'U' : 'L';
  // A result of its own means symm or hemm. Without one the operation is trmm or trsm and
  // overwrites B. The triangle named by uplo is the stored one, and op(A) is applied through
  // trans.
  if (c) {
    const auto routine = p.op == blas_op::hemm ? orvo_blas_xhemm<T> : orvo_blas_xsymm<T>;
    routine(side, uplo, b.rows, b.cols, p.alpha, a.base, a.ld, b.base, b.ld, p.beta, c->base, c->ld);
  } else {
    const auto routine = p.op == blas_op::trmm ? orvo_blas_xtrmm<T> : orvo_blas_xtrsm<T>;
    routine(side, uplo, a.trans(), a.kind & kind_unit ? 'U' : 'N', b.rows, b.cols, p.alpha, a.base, a.ld, b.base, b.ld);
  }
}

// --- updates of one triangle

/// The whole operation on one triangle of a square Z that lies on the diagonal of the result
template <class T>
void diagonal_square(const orvo_blas_call_params<T>& p, const orvo_blas_matrix_desc<T>& x,
                     const orvo_blas_matrix_desc<T>& y, const orvo_blas_matrix_desc<T>& z) {
  const char uplo = z.kind & kind_lower ? 'L' : 'U', trans = x.trans();
  const int64_t n = z.rows, k = x.cols;
  switch (p.op) {
    // A general product has no triangle to update. Operations without a case of their own go to
    // gemmt, which takes x and y with a transposition each.
    case blas_op::gemm: return;
    case blas_op::syrk: return orvo_blas_xsyrk(uplo, trans, n, k, p.alpha, x.base, x.ld, p.beta, z.base, z.ld);
    case blas_op::herk:
      return orvo_blas_xherk(uplo, trans, n, k, std::real(p.alpha), x.base, x.ld, std::real(p.beta), z.base, z.ld);
    case blas_op::syr2k:
      return orvo_blas_xsyr2k(uplo, trans, n, k, p.alpha, x.base, x.ld, y.base, y.ld, p.beta, z.base, z.ld);
    case blas_op::her2k:
      return orvo_blas_xher2k(uplo, trans, n, k, p.alpha, x.base, x.ld, y.base, y.ld, std::real(p.beta), z.base, z.ld);
    default: orvo_blas_xgemmt(uplo, trans, y.trans(), n, k, p.alpha, x.base, x.ld, y.base, y.ld, p.beta, z.base, z.ld);
  }
}

// Updates the part of Z within the triangle, where Z is a block of the result and the diagonal
// passes through the elements with column - row = offset. The part is split into a square on the
// diagonal and up to two rectangles. For a lower 6 x 4 block with offset 2, the square of order 2
// begins at (0, 2), and the rectangles are rows 0 to 1 of columns 0 to 1 and rows 2 to 5 of all
// columns.
template <class T>
int32_t triangle_product(const orvo_blas_call_params<T>& p, const orvo_blas_matrix_desc<T>& x,
                         const orvo_blas_matrix_desc<T>& y, const orvo_blas_matrix_desc<T>& z, const int64_t& offset,
                         const orvo_blas_gemm_buffers<T>* packed, const orvo_blas_kernel_info<T>* info) {
  const auto rectangle = [&](int64_t i, int64_t j, int64_t rows, int64_t cols) {
    const orvo_blas_matrix_desc<T> block = z.view(i, j, rows, cols);
    orvo_blas_gemm_buffers<T> part;
    if (packed) {
      part = *packed;
      // Rows of Z are columns of the transposed panel, so the view moves along its second index.
      // `part` is only a copy of the record; the memory stays with `packed`.
      part.a_panel = packed->a_panel.view(0, i, packed->a_panel.rows, rows);
    }
    product(p, x.view(i, 0, rows, x.cols), y.view(0, j, y.rows, cols), &block, packed ? &part : nullptr, info);
  };
  // The diagonal crosses Z in the square of this order that begins at (i, j).
  const int64_t i = std::max<int64_t>(0, -offset), j = std::max<int64_t>(0, offset);
  // The order is 0 if the diagonal misses Z. One rectangle then covers all of Z or both are empty,
  // and product() returns at once for sizes that are zero or negative.
  const int64_t order = std::max<int64_t>(0, std::min(z.rows - i, z.cols - j));
  // The square is computed from x and y themselves, even when there is a packed panel, so both
  // must still be readable.
  if (order > 0)
    diagonal_square(p, x.view(i, 0, order, x.cols), y.view(0, j, y.rows, order), z.view(i, j, order, order));
  if (z.kind & kind_lower) {
    rectangle(i, 0, order, j);
    rectangle(i + order, 0, z.rows - i - order, z.cols);
  } else {
    // The rows above the square belong to the upper triangle in full. The limit matters when the
    // diagonal passes below Z, where i exceeds z.rows.
    rectangle(0, 0, std::min(i, z.rows), z.cols);
    rectangle(i, j + order, order, z.cols - j - order);
  }
  return 0;
}

template <class T>
void triangle(const orvo_blas_call_params<T>& p, const orvo_blas_matrix_desc<T>& a, const orvo_blas_matrix_desc<T>& b,
              const orvo_blas_matrix_desc<T>* c, const orvo_blas_gemm_buffers<T>* packed,
              const orvo_blas_kernel_info<T>* info) {
  triangle_product(p, a, b, *c, 0, packed, info);
}

// Turns a kernel into a fallback of four arguments. Without a packed panel, the kernel reads the
// operands themselves and applies p.alpha.
template <class T, auto kernel>
void alone(const orvo_blas_call_params<T>& p, const orvo_blas_matrix_desc<T>& a, const orvo_blas_matrix_desc<T>& b,
           const orvo_blas_matrix_desc<T>* c) {
  kernel(p, a, b, c, nullptr, nullptr);
}

/// C = op(A) B in place for a packed piece of a triangular op(A), whose first row crosses the diagonal at depth
/// `offset`. C holds what B has from there on. Nothing on the far side of the diagonal is read.
template <class T, bool upper, bool unit>
void triangle_piece(const T& one, const orvo_blas_matrix_desc<T>& a, const orvo_blas_matrix_desc<T>& b, const T&,
                    const orvo_blas_matrix_desc<T>& c, const int64_t& offset) {
  // The depths beside the triangle, first to last - 1. With 10 depths, 4 rows and offset 3, the
  // triangle takes depths 3 to 6; an upper op(A) leaves 7 to 9 for the product below, a lower one
  // 0 to 2. As the panel is transposed, an upper op(A) is a lower triangle in it.
  const int64_t first = upper ? offset + c.rows : 0, last = upper ? a.rows : offset;
  orvo_blas_xtrmm('L', upper ? 'L' : 'U', 'T', unit ? 'U' : 'N', c.rows, c.cols, one, a.base + offset, a.rows, c.base,
                  c.ld);
  // This must follow the triangular product, which overwrites C and would otherwise multiply the
  // added part too. The rows of B read here are outside those that C began with.
  if (first < last)
    orvo_blas_xgemm('T', 'N', c.rows, c.cols, last - first, one, a.base + first, a.rows, b.base + first, b.rows, one,
                    c.base, c.ld);
}

// --- packed panels

template <class T>
void allocate(orvo_blas_gemm_buffers<T>& b) {
  const int64_t a_size = b.panel_k * b.panel_m, b_size = b.panel_k * b.panel_n;
  int64_t bytes = 0;
  switch (b.panel_kind) {
    case panel_of_a: bytes = a_size * sizeof(T); break;
    case panel_of_b: bytes = b_size * sizeof(T); break;
    case panels_of_b:
      // Each copy is rounded up by itself so that the next one begins aligned. With 1001 doubles,
      // no offset and an alignment of 64, a copy takes 8064 bytes instead of 8008.
      bytes = b.panel_copies * orvo::round_up(b_size * sizeof(T) + b.panel_offset, b.panel_align);
      break;
    case panels_of_a: bytes = b.panel_copies * orvo::round_up(a_size * sizeof(T) + b.a_extra, b.a_align); break;
    default: break;  // a thread's own record only carries views of panels that others hold
  }
  b.memory = orvo_serv_allocate(bytes, 128);
  // Both panels begin at the same address, and panel_kind decides whose size was reserved. Views
  // must be set after this call, which replaces both bases.
  b.a_panel.base = b.b_panel.base = static_cast<T*>(b.memory);
}

template <class T>
void release(orvo_blas_gemm_buffers<T>& b) {
  // The bases of the panels, and views made from them, still hold the old address afterwards and
  // must not be used.
  orvo_serv_deallocate(b.memory);
  b.memory = nullptr;
}

}  // namespace

template <class T>
void orvo_blas_gemm_initialize_kernel_info(const orvo_blas_call_params<T>& p, const orvo_blas_matrix_desc<T>& a,
                                           const orvo_blas_matrix_desc<T>&, const orvo_blas_matrix_desc<T>*,
                                           const orvo_blas_kernel_map&, orvo_blas_kernel_info<T>& info) {
  info.copy_a = copy_a<T>;
  info.copy_b = copy_b<T>;
  info.block_kernel = packed_product<T>;
  info.scale_c = scale<T>;
  switch (p.op) {
    case blas_op::symm:
    case blas_op::hemm:
    case blas_op::trmm:
    case blas_op::trsm:
      info.kernel = one_sided_operation<T>;
      info.fallback = alone<T, one_sided_operation<T>>;
      // What counts is the triangle of op(A), not the stored one: transposing an upper A makes it
      // lower.
      if (a.kind & kind_unit)
        info.triangle_piece = a.op_is_upper() ? triangle_piece<T, true, true> : triangle_piece<T, false, true>;
      else
        info.triangle_piece = a.op_is_upper() ? triangle_piece<T, true, false> : triangle_piece<T, false, false>;
      // This lowers a value that is already in info.map, so the map must be filled in before this
      // call. The map parameter itself isn't read.
      info.map.unit_m = std::min<int64_t>(info.map.unit_m, 4);  // the kernels with A on the right take 4 rows at a time
      break;
    case blas_op::gemm:
    case blas_op::gemm3m:
      info.kernel = product<T>;
      info.fallback = alone<T, product<T>>;
      break;
    default:
      info.kernel = triangle<T>;
      info.fallback = alone<T, triangle<T>>;
      info.triangle_product = triangle_product<T>;
  }
}

template <class T>
void orvo_blas_gemm_initialize_buffers(const orvo_blas_matrix_desc<T>&, const orvo_blas_matrix_desc<T>&,
                                       const orvo_blas_kernel_map&, orvo_blas_gemm_buffers<T>& b) {
  const orvo_blas_answers& seam = orvo_blas_seam;
  // Clears the whole record, including `memory`, without freeing it, so a record that holds panels
  // must be released first. A panel_kind set earlier is lost as well; it has to be chosen between
  // this call and b.allocate.
  b = {};
  b.panel_m = seam.panel_m;
  b.panel_n = seam.panel_n;
  b.panel_k = seam.panel_k;
  b.a_align = b.panel_align = 64;
  b.panel_copies = 1;
  b.a_panel.elem_addr = b.b_panel.elem_addr = orvo_blas_matrix_desc<T>::address_packed;
  b.allocate = allocate<T>;
  b.release = release<T>;
}

#define INSTANTIATE(p, T)                                                                                           \
  template void orvo_blas_gemm_initialize_kernel_info(                                                              \
      const orvo_blas_call_params<T>&, const orvo_blas_matrix_desc<T>&, const orvo_blas_matrix_desc<T>&,            \
      const orvo_blas_matrix_desc<T>*, const orvo_blas_kernel_map&, orvo_blas_kernel_info<T>&);                     \
  template void orvo_blas_gemm_initialize_buffers(const orvo_blas_matrix_desc<T>&, const orvo_blas_matrix_desc<T>&, \
                                                  const orvo_blas_kernel_map&, orvo_blas_gemm_buffers<T>&);
ORVO_FOR_EACH_PRECISION(INSTANTIATE)
