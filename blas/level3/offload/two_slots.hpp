// Matrices on a card, and the pipeline that sends pieces of an operation through two slots of them.
#pragma once

#include "core/offload/card_buffer.hpp"

namespace orvo::offload {

/// Multiples of 64 that avoid those of 256:   1 -> 64   100 -> 128   256 -> 384   0 -> 128
constexpr int64_t orvo_blas_ao_padded_ld(int64_t rows) {
  const int64_t rounded = round_up(rows, 64);
  return rounded % 256 == 0 ? rounded + 128 : rounded;
}

/// Room on a card for a matrix of up to rows x cols elements. Transfers tell whether they worked.
template <class T>
class card_matrix {
 public:
  card_matrix(int card, int64_t rows, int64_t cols) : ld(orvo_blas_ao_padded_ld(rows)), buffer_(card, ld * cols) {}
  explicit operator bool() const { return static_cast<bool>(buffer_); }

  const int64_t ld;
  card_address column(int64_t j = 0) const { return buffer_.at(j * ld); }

  /// From column j on, op(X) of rows x cols elements
  bool write(char trans, int64_t rows, int64_t cols, const T* x, int64_t ldx, int64_t j = 0) const {
    const bool plain = upper(trans) == 'N';
    return orvo_ueaa_write(trans, plain ? rows : cols, plain ? cols : rows, x, ldx, column(j), ld, buffer_.card()) == 0;
  }
  /// X = this + beta X
  bool read(int64_t rows, int64_t cols, T beta, T* x, int64_t ldx) const {
    return orvo_ueaa_read(rows, cols, column(), ld, beta, x, ldx, buffer_.card()) == 0;
  }

 private:
  card_buffer<T> buffer_;
};

/// Two such matrices, for the even and the odd pieces
template <class T>
class two_slots {
 public:
  two_slots(int card, int64_t rows, int64_t cols) : slot_{{card, rows, cols}, {card, rows, cols}} {}
  explicit operator bool() const { return slot_[0] && slot_[1]; }
  const card_matrix<T>& operator[](int64_t piece) const { return slot_[piece % 2]; }

 private:
  card_matrix<T> slot_[2];
};

/// While the card computes piece t, piece t - 1 is fetched and piece t + 1 sent:
///
///   host   send 0  launch 0  send 1 . . . launch 1  fetch 0  send 2 . . . launch 2  fetch 1 ...
///   card                     0 0 0 0 0 0 0          1 1 1 1 1 1 1 1 1 1 1           2 2 2 2 ...
///
/// The three steps tell whether they worked. Returns how many pieces were fetched before one didn't: those are final.
template <class Send, class Launch, class Fetch>
int64_t run_pipeline(int card, int64_t pieces, Send&& send, Launch&& launch, Fetch&& fetch) {
  int64_t fetched = 0;
  for (int64_t t = 0; t <= pieces; ++t) {
    if (t < pieces && !send(t)) break;
    if (t > 0 && orvo_ueaa_sync(card) != 0) break;
    if (t < pieces && !launch(t)) break;
    if (t > 0 && !fetch(t - 1)) break;
    fetched = t;
  }
  return fetched;
}

}  // namespace orvo::offload
