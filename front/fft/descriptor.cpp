// Checks a problem, gives dense layouts their strides, and commits the descriptor.
#include "front/fft/descriptor.hpp"

#include <algorithm>
#include <optional>

#include "front/refusal.hpp"
#include "orvo/fft_drivers.h"

namespace orvo::fft {
namespace {

/// No array has more elements: their bytes, and those of the scratch for them, are far from overflowing.
constexpr int64_t most_elements = int64_t{1} << 54;

bool check(bool condition, const char* demand) { return refusal<orvo_fft>::check(condition, demand); }

bool is_well_formed(const orvo_fft_problem& p) {
  if (!check(p.kind >= ORVO_FFT_COMPLEX && p.kind <= ORVO_FFT_PACKED_ENDS_FIRST, "the kind is unknown")) return false;
  if (!check(p.rank >= 1 && p.rank <= max_rank, "the rank must be 1 to 7")) return false;
  if (!check(p.count >= 1, "the count must be 1 or more")) return false;
  int64_t points = p.count;
  for (int k = 0; k < p.rank; ++k) {
    if (!check(p.length[k] >= 1, "each length up to the rank must be 1 or more")) return false;
    // Dividing instead of multiplying keeps `points` within most_elements, so the product can't
    // overflow. A count above 2^54 makes the quotient 0, and then even a length of 1 is refused.
    if (!check(p.length[k] <= most_elements / points, "there are too many points")) return false;
    points *= p.length[k];
  }
  return true;
}

/// Elements of one side along a dimension
int64_t places(const orvo_fft_problem& p, bool spectrum, int dimension) {
  const int64_t n = p.length[dimension];
  // In place the data side needs the same two extra places as the spectrum, since both sides must
  // then have equal layouts: 8 points take 10.
  if (p.kind == ORVO_FFT_PACKED_PADDED && (spectrum || p.in_place)) return n + 2;
  if (p.kind != ORVO_FFT_REAL || dimension > 0) return n;
  // Only dimension 0 is halved: 8 reals along it give 5 complex elements. In place the real side
  // is padded to the same bytes, 10 reals.
  if (spectrum) return n / 2 + 1;
  return p.in_place ? 2 * (n / 2 + 1) : n;
}

/// The steps of one side, or nothing when they are illegal. One transform gets a distance of 0, which the drivers'
/// test of layouts reads.
std::optional<orvo_fft_layout> resolve(const orvo_fft_problem& p, const orvo_fft_layout& given, bool spectrum) {
  const bool dense = given.distance == 0 && std::count(given.stride, given.stride + p.rank, 0) == p.rank;
  // Strides beyond the rank stay 0, so that commit can compare the two whole arrays.
  orvo_fft_layout layout{};
  int64_t span = 1;
  // `span` counts the elements from the first to the last one reached so far. A dense 4 by 3 array
  // gets the strides 1 and 4 while the span goes 1, 4, 12, and a second transform starts at 12. A
  // stride of 0 beside others that are set fails as smaller than 1.
  const auto step = [&](int64_t& result, int64_t wanted, int64_t extent) {
    result = dense ? span : wanted;
    if (result < 1 || result > most_elements || extent - 1 > (most_elements - span) / result) return false;
    span += (extent - 1) * result;
    return true;
  };
  for (int k = 0; k < p.rank; ++k)
    if (!step(layout.stride[k], given.stride[k], places(p, spectrum, k))) return std::nullopt;
  if (p.count > 1 && !step(layout.distance, given.distance, p.count)) return std::nullopt;
  return layout;
}

code packed_format_of(orvo_fft_kind kind) {
  if (kind == ORVO_FFT_PACKED_IN_ORDER) return in_order_format;
  return kind == ORVO_FFT_PACKED_ENDS_FIRST ? ends_first_format : padded_format;
}

using commit_fn = int32_t(orvo_dft_outer_descriptor**);
#define ENTRY(p, R, kind, ranks) orvo_dft_commit_descriptor_##p##_##kind##_##ranks##_omp,
constexpr commit_fn* commit_entries[] = {ORVO_DFT_FOR_EACH_COMMIT(ENTRY)};  // by precision, then kind, then rank

}  // namespace

// `inner` is still null if commit was never called, or refused the problem before it reached the
// entry.
descriptor::~descriptor() {
  if (orvo_dft_descriptor* node = records_->inner) node->release(node);
}

orvo_fft_status descriptor::commit(const orvo_fft_problem& p, bool own_threads) {
  if (!is_well_formed(p)) return ORVO_FFT_BAD_ARGUMENT;
  // The spectrum is the input of a backward transform and the output of a forward one.
  const std::optional<orvo_fft_layout> in = resolve(p, p.in, p.backward), out = resolve(p, p.out, !p.backward);
  if (!check(in.has_value(), "`in` lacks a stride or the distance, or they reach too far"))
    return ORVO_FFT_BAD_ARGUMENT;
  if (!check(out.has_value(), "`out` lacks a stride or the distance, or they reach too far"))
    return ORVO_FFT_BAD_ARGUMENT;
  const bool equal_layouts = in->distance == out->distance && std::ranges::equal(in->stride, out->stride);
  // Real transforms are exempt because their strides count reals on one side and complex elements
  // on the other.
  if (!check(!p.in_place || p.kind == ORVO_FFT_REAL || equal_layouts, "in place, `in` and `out` must be equal"))
    return ORVO_FFT_BAD_ARGUMENT;

  for (int k = 0; k < p.rank; ++k) {
    records_[k].length = p.length[k];
    records_[k].input_stride = in->stride[k];
    records_[k].output_stride = out->stride[k];
  }
  orvo_dft_outer_descriptor* record = records_;
  record->rank = p.rank;
  record->precision = p.single ? single_precision : double_precision;
  record->number_of_transforms = p.count;
  record->input_distance = in->distance;
  record->output_distance = out->distance;
  record->storage_code_a = complex_storage;
  record->storage_code_b = p.kind >= ORVO_FFT_PACKED_PADDED ? packed_storage : complex_storage;
  record->packed_format = packed_format_of(p.kind);
  record->placement = p.in_place ? in_place : out_of_place;
  record->ordering = natural_order;
  record->user_threads = own_threads ? 2 : 1;
  record->only_way = p.backward ? backward : forward;
  // A problem filled with zeros thus transforms unscaled.
  const double scale = p.scale == 0 ? 1 : p.scale;
  record->forward_scale = scale;
  record->backward_scale = scale;
  record->forward_scale_single = static_cast<float>(scale);
  record->backward_scale_single = static_cast<float>(scale);
  // The index adds 4 for double, 2 for every kind but complex, and 1 for a rank above 1. A real
  // double problem of rank 2 gets entry 7.
  const int entry = (p.single ? 0 : 4) + (p.kind == ORVO_FFT_COMPLEX ? 0 : 2) + (p.rank == 1 ? 0 : 1);
  return public_status(commit_entries[entry](&record));
}

// Codes not listed end as a bad argument, among them the bad_pointer of local_transform::run.
orvo_fft_status public_status(int32_t status) {
  switch (status) {
    case success: return ORVO_FFT_OK;
    case no_memory: return ORVO_FFT_NO_MEMORY;
    case not_installed: return ORVO_FFT_NOT_INSTALLED;
    case exchange_failed: return ORVO_FFT_EXCHANGE_FAILED;
    default: return ORVO_FFT_BAD_ARGUMENT;
  }
}

}  // namespace orvo::fft
