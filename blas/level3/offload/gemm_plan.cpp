/*
 * Decides how a product is split before anything moves. The letters and sizes pick a strategy,
 * with block, tiles and efficiency from a table for each precision. That plan then feeds the
 * division between host and cards, and later the sub-band that fits a card's free memory. Nothing
 * is kept between calls.
 */
#include "blas/level3/offload/gemm_plan.hpp"

namespace orvo::offload {
namespace {

// In each row below tile_n is a multiple of nb: 3600 is ten blocks of 360.
struct gemm_card_traits {
  int64_t middle_n;                    // above it a product is of middle size
  int64_t large;                       // m or n above it
  int64_t very_large_m, very_large_n;  // m or n from here on
  double small_efficiency, middle_efficiency, large_efficiency, very_large_efficiency;
  int64_t nb;  // of all but small products
  int64_t tile_m, tile_n, tile_k;
};
// All zeros, so a further precision needs a row of its own: nb and the tiles serve as divisors.
template <class T>
constexpr gemm_card_traits traits_of{};
template <>
constexpr gemm_card_traits traits_of<float>{4096, 8192, 21504, 21504, 0.36, 0.39, 0.48, 0.6, 256, 7168, 7168, 5120};
template <>
constexpr gemm_card_traits traits_of<double>{2048, 4096, 11520, 10800, 0.42, 0.455, 0.56, 0.7, 360, 3840, 3600, 2640};
template <>
constexpr gemm_card_traits traits_of<orvo_complex8>{2048, 4096, 10752, 10752, 0.33, 0.3575,
                                                    0.44, 0.55, 256,   3584,  3584, 2560};
template <>
constexpr gemm_card_traits traits_of<orvo_complex16>{1024, 2048, 5376, 5376, 0.36, 0.39,
                                                     0.48, 0.6,  256,  1792, 1792, 1280};

/// Elements that must move before a card computes, or after it has. `card_share` counts in one pass only.
double elements_in_transit(const orvo_blas_ao_gemm_plan& plan, double m, double n, double k, double card_share) {
  switch (plan.strategy) {
    // All of A travels however small the share; B and C shrink with it.
    case gemm_strategy::one_pass: return m * k + card_share * (n * k + m * n);
    // All of A, then the first chunk of B on the way in and one of C on the way out.
    case gemm_strategy::column_chunks: return m * k + (k + m) * plan.nb;
    default: return (plan.tile_m + plan.tile_n) * k + static_cast<double>(plan.tile_m) * plan.tile_n;
  }
}

}  // namespace

template <class T>
orvo_blas_ao_gemm_plan plan_gemm(char transa, char transb, int64_t m, int64_t n) {
  constexpr gemm_card_traits t = traits_of<T>;
  orvo_blas_ao_gemm_plan plan{gemm_strategy::one_pass, t.nb, t.tile_m, t.tile_n, t.tile_k, t.middle_efficiency};
  if (m > t.large || n > t.large) {
    // Either way A is copied without transposing: column panels pass its tiles as stored, and a
    // row panel lies depth first, as a transposed A already does.
    plan.strategy = upper(transa) == 'N' ? gemm_strategy::column_panels : gemm_strategy::row_panels;
    plan.card_efficiency = m >= t.very_large_m || n >= t.very_large_n ? t.very_large_efficiency : t.large_efficiency;
  } else if (n > t.middle_n) {
    // With B transposed the plan stays at one pass, still with the middle efficiency.
    if (upper(transb) == 'N') plan.strategy = gemm_strategy::column_chunks;
  } else {
    // Smaller blocks let a narrow product be divided more finely.
    plan.nb = 128;
    plan.card_efficiency = t.small_efficiency;
  }
  return plan;
}

template <class T>
orvo_unit_values divide_gemm(const orvo_blas_ao_gemm_plan& plan, int64_t m, int64_t n, int64_t k, int64_t team) {
  constexpr double host_efficiency = 0.9;
  const int cards = orvo_aa_fw_get_device_count();
  // The host counts as a unit. Two cards but a team of 2 give 2 units: one card, and one thread
  // left for the host.
  const int units = static_cast<int>(std::min<int64_t>(cards + 1, team));
  const int64_t host_threads = team - (units - 1);  // the others drive a card
  orvo_unit_values rates{host_efficiency * orvo_aa_fw_get_device_peak_flops(orvo_host_unit, false, host_threads)};
  for (int card = 1; card <= cards; ++card)
    rates[card] = plan.card_efficiency * orvo_aa_fw_get_device_peak_flops(card, false, -1);

  // A complex multiply-add counts as 8 operations, a real one as 2. The leading double keeps the
  // product of the sizes from overflowing an integer.
  const double work = (is_complex<T> ? 8.0 : 2.0) * m * n * k;
  const auto divide = [&](double card_share) {
    const double time = orvo_aa_fw_get_device_trans_time(sizeof(T) * elements_in_transit(plan, m, n, k, card_share));
    return orvo_aa_fw_calc_workdivision(units, work, time, rates);
  };
  // In one pass the share depends on the transfer time and the time on the share. Half is the
  // first guess; if that leaves the host 0.4, the second round counts transfers for 0.6.
  const orvo_unit_values first = divide(0.5);
  return plan.strategy == gemm_strategy::one_pass ? divide(1 - first[orvo_host_unit]) : first;
}

template <class T>
int64_t sub_band_size(const orvo_blas_ao_gemm_plan& plan, int64_t extent, int64_t free_bytes) {
  constexpr double least = 64;
  const bool by_rows = plan.strategy == gemm_strategy::row_panels;
  const int64_t tile = by_rows ? plan.tile_m : plan.tile_n;
  const int64_t passing_tile = by_rows ? plan.tile_n : plan.tile_m;
  const double elements = 0.85 / sizeof(T) * free_bytes;
  const double room = (elements - 2.0 * passing_tile * (plan.tile_k + tile)) / plan.tile_k;
  // Also catches a negative room, when the slots alone don't fit.
  if (room < least) return 0;
  const auto size = static_cast<int64_t>(room);
  if (size >= extent) return extent;
  // Less than one tile stays as it is, since the tile order shrinks its tiles to the sub-band.
  return size > tile ? size / tile * tile : size;
}

#define INSTANTIATE(p, T)                                                                                      \
  template orvo_blas_ao_gemm_plan plan_gemm<T>(char, char, int64_t, int64_t);                                  \
  template orvo_unit_values divide_gemm<T>(const orvo_blas_ao_gemm_plan&, int64_t, int64_t, int64_t, int64_t); \
  template int64_t sub_band_size<T>(const orvo_blas_ao_gemm_plan&, int64_t, int64_t);
ORVO_FOR_EACH_PRECISION(INSTANTIATE)

}  // namespace orvo::offload
