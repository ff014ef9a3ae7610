// The partial L D L^T factorization of a packed front with cards. The entry chooses between the host alone, protocol 2
// (one card holds the whole front; for a host with few threads) and protocol 1 (all cards take blocks of panels).
#include "lapack/cholesky/cholesky.hpp"
#include "lapack/offload/hybrids.hpp"
#include "lapack/offload/packed_front/protocol1.hpp"
#include "lapack/offload/packed_front/protocol2.hpp"

using namespace orvo;

namespace {

// With one card 4 threads are still few; with two cards 3 are already too many.
constexpr bool has_few_threads(int64_t threads, int64_t cards) { return threads <= (cards == 1 ? 4 : 2); }

/// A status, or nothing when the host is to compute
template <class T>
std::optional<int64_t> on_cards(front_form form, T* ap, const hybrid_question<T>& question) {
  const int64_t n = question.m, ncolm = question.n, nb = question.panel_width();
  // Tested before the frame exists, since its constructor waits for the cards; protocol 2 also
  // needs nb < n.
  if (nb >= n) return std::nullopt;
  hybrid_frame<T> frame(question);
  if (frame.status() != 0) return frame.status();

  double resource_limit = 0;
  orvo_serv_zep_get_resource_limit(&resource_limit);
  // Under a limit protocol 1 is never entered: a front too big for the first card ends in
  // ORVO_AO_NO_MEMORY, not on the host.
  const bool limited = resource_limit > 0;
  const hybrid_card& first = frame.cards().front();
  const bool fits = first.memory > areas_of<T>({form, n, ncolm, nb}, n).size;
  if (fits && (limited || has_few_threads(question.threads, std::ssize(frame.cards()))))
    return orvo_lapack_ao_spffrt_v2(form, first.id, ap, n, ncolm, nb);
  if (limited) return ORVO_AO_NO_MEMORY;
  // Comes after protocol 2, which also takes fewer columns than one panel.
  if (ncolm < nb) return std::nullopt;

  hybrid_front<T> front(form, ap, n, ncolm, nb);
  const hybrid_outcome outcome = frame.run(front);
  front.finish(question.threads);
  // hybrid_undivided is an internal marker, so it is translated before it can leave as a status.
  if (outcome.status == hybrid_undivided) return ORVO_AO_NO_MEMORY;
  // Failures before the team starts keep their code; 0 stays 0 either way.
  return outcome.from_region ? failure_while_running(outcome.status) : outcome.status;
}

}  // namespace

template <class T>
int64_t orvo_lapack_ao_spffrt_hao(front_form form, T* ap, int64_t n, int64_t ncolm, const hybrid_tuning* fixed) {
  // Also secures 0 < ncolm <= n, which protocol 2 requires.
  if (ncolm <= 0 || ncolm > n) return 0;
  const routine_name<T> name(form == front_form::scaled ? "SPFFRT2" : "SPFFRTX");
  // Any status, even a failure, ends the call. Nothing comes back only before a protocol has been
  // given ap, so the host starts from an untouched front.
  if (const std::optional<int64_t> status = on_cards<T>(form, ap, {name, n, ncolm, fixed})) return *status;
  orvo_lapack_spffrt(form, ap, n, ncolm);
  return 0;
}

// The two trailing T* are ignored; n and ncolm are dereferenced at once and must not be null.
#define EXPORT(p, T)                                                                                  \
  template int64_t orvo_lapack_ao_spffrt_hao(front_form, T*, int64_t, int64_t, const hybrid_tuning*); \
  int64_t orvo_lapack_ao_##p##spffrt2_hao(T* ap, const int64_t* n, const int64_t* ncolm, T*, T*) {    \
    return orvo_lapack_ao_spffrt_hao(front_form::scaled, ap, *n, *ncolm);                             \
  }                                                                                                   \
  int64_t orvo_lapack_ao_##p##spffrtx_hao(T* ap, const int64_t* n, const int64_t* ncolm, T*, T*) {    \
    return orvo_lapack_ao_spffrt_hao(front_form::unit, ap, *n, *ncolm);                               \
  }
ORVO_FOR_EACH_PRECISION(EXPORT)
