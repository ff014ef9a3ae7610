// The division of symm, trmm and trsm between host and cards: functions of the sizes and of what the framework answers.
#include <cmath>

#include "blas/level3/offload/one_sided.hpp"

namespace orvo::offload {
namespace {

struct one_sided_card_traits {
  double trmm_weight;
  double trsm_weight;
  int64_t trsm_doubled_from;  // the order from which that weight counts twice
  int64_t trmm_framework_order;
};
template <class T>
constexpr one_sided_card_traits traits_of{0.15, 0.15, 4096, 5120};
template <>
constexpr one_sided_card_traits traits_of<float>{0.25, 0.15, 2048, 6656};
template <>
constexpr one_sided_card_traits traits_of<double>{0.15, 0.125, 4096, 5120};
template <>
constexpr one_sided_card_traits traits_of<orvo_complex16>{0.15, 0.15, 8192, 5120};

template <class T>
constexpr bool is_single = std::is_same_v<real_of<T>, float>;

/// What a call costs on each unit
template <class T>
struct cost_model {
  const orvo_blas_ao_problem<T>& problem;
  const orvo_blas_ao_plan& plan;
  transfer_mode mode;
  int64_t team;
  int cards = orvo_aa_fw_get_device_count();

  double work() const {
    const double k = problem.order(), others = problem.right_hand_sides();
    const double real_work = problem.op == blas_op::symm ? 2 * k * k * others : k * (k + 1) * others;
    return is_complex<T> ? 4 * real_work : real_work;
  }
  /// The host has the threads that drive no card.
  double rate(int unit) const {
    return orvo_aa_fw_get_device_peak_flops(unit, is_single<T>, unit == orvo_host_unit ? team - cards : -1);
  }
  double time_alone(int unit) const { return rate(unit) > 0 ? work() / rate(unit) : 0; }
  /// A and B go to the cards, the result there and back: all that the host doesn't keep, or one tile.
  double transfer_time(double host_share) const {
    const double k = problem.order();
    const double moved = mode == transfer_mode::tiles ? plan.tile : problem.right_hand_sides() * (1 - host_share);
    const int trips = problem.op == blas_op::symm ? 3 : 2;
    return orvo_aa_fw_get_device_trans_time(sizeof(T) * k * (k + trips * moved));
  }
};

/// Twice: the first division tells how much will be moved.
template <class T>
orvo_unit_values divide_by_framework(const cost_model<T>& cost) {
  orvo_unit_values rates{cost.plan.host_weight * cost.rate(orvo_host_unit)};
  for (int card = 1; card <= cost.cards; ++card) rates[card] = cost.plan.device_weight * cost.rate(card);
  const int units = static_cast<int>(std::min<int64_t>(cost.cards + 1, cost.team));
  const auto divide = [&](double host_share) {
    return orvo_aa_fw_calc_workdivision(units, cost.work(), cost.transfer_time(host_share), rates);
  };
  return divide(divide(1.0 / (cost.cards + 1))[orvo_host_unit]);
}

/// All cards get the same share, by the times that the units would take alone; the user's own shares come before it.
template <class T>
orvo_unit_values divide_by_estimate(const cost_model<T>& cost) {
  const int cards = cost.cards;
  const double host_time = cost.time_alone(orvo_host_unit);
  double automatic = 0;
  if (host_time > 0) {
    double times = cards * host_time;
    for (int card = 1; card <= cards; ++card) times += cost.time_alone(card);
    const double provisional = host_time / times;  // a card's share if transfers cost nothing
    const double saved = host_time - cost.transfer_time(1 - cards * provisional);
    if (std::abs(saved) > cost.plan.short_time) automatic = saved / times;
  } else {
    const double whole_team = orvo_aa_fw_get_device_peak_flops(orvo_host_unit, is_single<T>, cost.team);
    if (cost.work() / whole_team > cost.plan.short_time) automatic = 1.0 / cards;
  }
  constexpr double least_for_cards = 0.25;
  if (cards * automatic < least_for_cards) automatic = 0;

  orvo_unit_values shares{1};
  for (int card = 1; card <= cards; ++card) {
    const double fixed = orvo_aa_fw_get_workdivision(card);
    shares[card] = fixed == orvo_share_automatic ? automatic : fixed;
    shares[orvo_host_unit] -= shares[card];
  }
  return shares;
}

}  // namespace

template <class T>
orvo_blas_ao_plan plan_one_sided(blas_op op, int64_t order) {
  constexpr one_sided_card_traits t = traits_of<T>;
  constexpr int64_t tile = 256;
  constexpr double short_time = is_single<T> ? 0.025 : 0.01;
  if (op == blas_op::symm) return {tile, 2048, 0.8, 0.5, short_time};
  if (op == blas_op::trmm) return {tile, t.trmm_framework_order, 0.9, t.trmm_weight, short_time};
  return {tile, 3072, 0.9, order < t.trsm_doubled_from ? t.trsm_weight : 2 * t.trsm_weight, short_time};
}

template <class T>
orvo_unit_values orvo_blas_ao_workdiv(const orvo_blas_ao_problem<T>& problem, const orvo_blas_ao_plan& plan,
                                      transfer_mode mode, int64_t team) {
  constexpr int64_t large_team = 16;
  const cost_model<T> cost{problem, plan, mode, team};
  if (problem.order() >= plan.framework_order || team >= large_team) return divide_by_framework(cost);
  return divide_by_estimate(cost);
}

#define INSTANTIATE(p, T)                                                                                  \
  template orvo_blas_ao_plan plan_one_sided<T>(blas_op, int64_t);                                          \
  template orvo_unit_values orvo_blas_ao_workdiv(const orvo_blas_ao_problem<T>&, const orvo_blas_ao_plan&, \
                                                 transfer_mode, int64_t);
ORVO_FOR_EACH_PRECISION(INSTANTIATE)

}  // namespace orvo::offload
