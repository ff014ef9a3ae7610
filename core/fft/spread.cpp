// The local steps of the nine-step scheme.
#include "core/fft/spread.hpp"

#include <bit>
#include <cstring>

#include "core/fft/four_step.hpp"

namespace orvo::fft {
namespace {

/// The table of roots holds w^k for k < 2^bits, and then w^(k 2^bits): about the square root of n of each.
int fine_bits(uint64_t n) { return (static_cast<int>(std::bit_width(n)) + 1) / 2; }

/// W[s A B + k B + ib Q + j] = input[k a b + ib a + s Q + j]
void sort_into_blocks(void* rows, const void* input, uint64_t segments, uint64_t block_bytes, uint64_t segment_bytes,
                      int32_t processes, int32_t b, int32_t pad_bytes) {
  const char* from = static_cast<const char*>(input);
  const uint64_t row_bytes = b * segment_bytes + pad_bytes;
  for (uint64_t k = 0; k < segments / processes / b; ++k) {
    for (int32_t ib = 0; ib < b; ++ib) {
      char* to = static_cast<char*>(rows) + k * row_bytes + ib * segment_bytes;
      for (int32_t s = 0; s < processes; ++s) {
        memcpy(to + s * block_bytes, from, segment_bytes);
        from += segment_bytes;
      }
    }
  }
}

/// In row kc, for each ia: times w^(a ib kc), transform over ib, times w^(ia (kc + c kb))
template <class T>
int32_t transform_along_b(const orvo_cfft_local* along_b, orvo_cfft_ops::transform_fn* transform, void* rows,
                          void* scratch, uint64_t first_ia, uint64_t points, uint64_t first, uint64_t count,
                          uint64_t segment, uint64_t pitch, uint64_t b, int32_t way) {
  const int bits = fine_bits(points);
  const uint64_t fine = uint64_t{1} << bits;
  const auto root = [&](uint64_t k) {
    const std::complex<double> w = along_b->roots[k & (fine - 1)] * along_b->roots[fine + (k >> bits)];
    return T(way == forward ? w : std::conj(w));
  };
  const uint64_t a = along_b->a, c = points / (a * b);
  T* line = static_cast<T*>(scratch);
  for (uint64_t kc = first; kc < first + count; ++kc) {
    T* row = static_cast<T*>(rows) + (kc - first) * pitch;
    for (uint64_t j = 0; j < segment; ++j) {
      for (uint64_t ib = 0; ib < b; ++ib) line[ib] = row[ib * segment + j] * root(a * ib * kc);
      if (const int32_t failure = transform(along_b, line)) return failure;
      for (uint64_t kb = 0; kb < b; ++kb) row[kb * segment + j] = line[kb] * root((first_ia + j) * (kc + c * kb));
    }
  }
  return success;
}

/// For row k and each kb the line over ia = s Q + j lies at s A B + k B + kb Q + j.
template <class T>
int32_t transform_along_a(const orvo_cfft_local* along_a, orvo_cfft_ops::transform_fn* transform, void* out,
                          const void* in, void* scratch, uint64_t first, uint64_t count, uint64_t segment,
                          uint64_t pitch, uint64_t b, uint64_t block_rows, uint64_t processes) {
  T* line = static_cast<T*>(scratch);
  for (uint64_t k = first; k < first + count; ++k) {
    for (uint64_t kb = 0; kb < b; ++kb) {
      const auto place = [&](uint64_t s) { return (s * block_rows + k) * pitch + kb * segment; };
      for (uint64_t s = 0; s < processes; ++s)
        std::copy_n(static_cast<const T*>(in) + place(s), segment, line + s * segment);
      if (const int32_t failure = transform(along_a, line)) return failure;
      for (uint64_t s = 0; s < processes; ++s)
        std::copy_n(line + s * segment, segment, static_cast<T*>(out) + place(s));
    }
  }
  return success;
}

}  // namespace

template <class R>
orvo_cfft_ops spread_steps() {
  orvo_cfft_ops ops{};
  ops.compute_general = [](const orvo_cfft_descriptor*, const void*, void*, int32_t) -> int32_t {
    return not_supported;
  };
  ops.local_step1 = sort_into_blocks;
  ops.local_step2 = transform_along_b<std::complex<R>>;
  ops.local_step3 = transform_along_a<std::complex<R>>;
  ops.local_forward = [](const orvo_cfft_local* local, void* data) {
    return local->transform->compute_forward(local->transform, data, data);
  };
  ops.local_backward = [](const orvo_cfft_local* local, void* data) {
    return local->transform->compute_backward(local->transform, data, data);
  };
  return ops;
}
template orvo_cfft_ops spread_steps<float>();
template orvo_cfft_ops spread_steps<double>();

work_buffer<std::complex<double>> spread_roots(int64_t n) {
  const int64_t fine = int64_t{1} << fine_bits(n), coarse = ceil_div(n, fine);
  work_buffer<std::complex<double>> roots(fine + coarse);
  if (!roots) return roots;
  for (int64_t k = 0; k < fine; ++k) roots[k] = root_of_unity(k % n, n);
  for (int64_t k = 0; k < coarse; ++k) roots[fine + k] = root_of_unity(k * fine, n);
  return roots;
}

}  // namespace orvo::fft
