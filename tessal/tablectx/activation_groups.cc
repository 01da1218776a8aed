/*
 * Turns weights into scores and keeps what a search reads: a restriction, scored groups and a
 * default score. A change passes through Prepare, which normalises the rows, intersects them with
 * the restriction and reserves memory, then through Commit, which only moves the results into
 * place. Groups are kept in a list whose order matters, since a later one can override an earlier
 * one.
 */
#include "tessal/tablectx/activation_groups.h"

#include <algorithm>
#include <cstdlib>

namespace tessal {
namespace {

// 2500 / ln 3 times the logarithm of the odds of 0.7499, 0.7509 and so on. The last one is never
// weighted.
constexpr std::int32_t kLogOdds[] = {
    2499,  2511,  2523,  2535,  2548,  2560,  2572,  2585,  2597,  2609,  2622,  2634,  2647,  2659,
    2672,  2685,  2697,  2710,  2723,  2736,  2748,  2761,  2774,  2787,  2800,  2813,  2826,  2839,
    2852,  2866,  2879,  2892,  2905,  2919,  2932,  2946,  2959,  2973,  2986,  3000,  3014,  3027,
    3041,  3055,  3069,  3083,  3097,  3111,  3125,  3139,  3153,  3167,  3182,  3196,  3211,  3225,
    3240,  3254,  3269,  3283,  3298,  3313,  3328,  3343,  3358,  3373,  3388,  3403,  3418,  3434,
    3449,  3465,  3480,  3496,  3511,  3527,  3543,  3559,  3575,  3591,  3607,  3623,  3639,  3655,
    3672,  3688,  3705,  3721,  3738,  3755,  3772,  3789,  3806,  3823,  3840,  3857,  3875,  3892,
    3910,  3928,  3945,  3963,  3981,  3999,  4018,  4036,  4054,  4073,  4091,  4110,  4129,  4148,
    4167,  4186,  4205,  4225,  4244,  4264,  4284,  4304,  4324,  4344,  4364,  4385,  4405,  4426,
    4447,  4468,  4489,  4510,  4532,  4553,  4575,  4597,  4619,  4641,  4664,  4687,  4709,  4732,
    4755,  4779,  4802,  4826,  4850,  4874,  4898,  4923,  4947,  4972,  4997,  5023,  5048,  5074,
    5100,  5127,  5153,  5180,  5207,  5235,  5262,  5290,  5318,  5347,  5375,  5405,  5434,  5464,
    5494,  5524,  5555,  5586,  5617,  5649,  5681,  5714,  5747,  5780,  5814,  5848,  5883,  5918,
    5954,  5990,  6026,  6063,  6101,  6139,  6178,  6217,  6257,  6298,  6339,  6381,  6424,  6467,
    6511,  6556,  6602,  6648,  6696,  6744,  6793,  6843,  6894,  6947,  7000,  7055,  7111,  7168,
    7226,  7286,  7347,  7410,  7475,  7541,  7609,  7679,  7751,  7826,  7902,  7982,  8064,  8148,
    8236,  8327,  8422,  8521,  8624,  8732,  8845,  8963,  9088,  9219,  9359,  9507,  9665,  9835,
    10018, 10217, 10434, 10673, 10941, 11243, 11590, 12000, 12499, 13138, 14026, 15500, 20959, 0};

}  // namespace

// Up to 2500 from the middle the distance itself is the score. Beyond that the table is
// interpolated and the sign put back, so 2000 and 8000 give -3154 and 3154.
std::int32_t ActivationGroups::ConfidenceToScore(std::uint32_t weight) noexcept {
  if (weight == 0) return IFuzzySearchCtx::kExcluded;
  if (weight == kMaxWeight) return INT32_MAX;
  const std::int32_t difference = static_cast<std::int32_t>(weight) - 5000;
  const std::int32_t distance = std::abs(difference);
  if (distance <= 2500) return difference;
  // The table begins at distance 2499 with an entry every 10. Weight 8000 has distance 3000: step
  // 50, rest 1, score (3153 * 9 + 3167) / 10 = 3154. Weight 9999 gives step 250 and rest 0, so the
  // final entry is read but counts nothing.
  const std::int32_t step = (distance - 2499) / 10;
  const std::int32_t rest = (distance - 2499) % 10;
  const std::int32_t score = (kLogOdds[step] * (10 - rest) + kLogOdds[step + 1] * rest) / 10;
  return difference < 0 ? -score : score;
}

void ActivationGroups::Reset(std::uint32_t weight) noexcept {
  restriction_.reset();
  groups_.clear();
  // Full weight for every row restricts nothing, so it becomes a neutral 0 instead of INT32_MAX.
  defaultScore_ = weight == kMaxWeight ? 0 : ConfidenceToScore(weight);
}

ActivationGroups::Addition ActivationGroups::Prepare(std::uint32_t weight,
                                                     std::span<const std::uint32_t> rows) {
  Addition addition;
  addition.weight = weight;
  NormaliseRows(rows, addition.rows);
  // The result goes into the addition, so restriction_ stays intact if this throws.
  if (weight == kMaxWeight && restriction_) {
    IntersectRows(restriction_->View(), addition.rows.View(), addition.left);
  }
  // Commit is noexcept and appends at most one group, so its room must exist beforehand. Doubling
  // keeps repeated additions cheap.
  if (groups_.size() == groups_.capacity()) groups_.reserve(2 * groups_.size() + 1);
  return addition;
}

ActivationStatus ActivationGroups::Commit(Addition addition) noexcept {
  if (addition.weight != kMaxWeight) {
    groups_.push_back({ConfidenceToScore(addition.weight), std::move(addition.rows)});
    return ActivationStatus::Done;
  }
  // Otherwise the rows of the restriction would stay excluded by default.
  if (defaultScore_ == IFuzzySearchCtx::kExcluded) defaultScore_ = 0;
  if (!restriction_) {
    restriction_ = std::move(addition.rows);
    // Later weights replace an exclusion: the one that comes last now wins.
    if (!groups_.empty()) std::ranges::rotate(groups_, groups_.begin() + 1);
    return ActivationStatus::Done;
  }
  // Rows that were excluded are wanted again.
  const auto excludes = [](const Group& group) {
    return group.score == IFuzzySearchCtx::kExcluded;
  };
  if (std::ranges::any_of(groups_, excludes)) {
    // The default can't be kExcluded here, because it was replaced by 0 above.
    groups_.push_back({defaultScore_, std::move(addition.rows)});
  }
  // Prepare computed this from the restriction it saw; had there been none, it would be empty and
  // shut out every row.
  restriction_ = std::move(addition.left);
  return restriction_->empty() ? ActivationStatus::NoRow : ActivationStatus::Done;
}

// nullopt means there is no restriction, an empty span that no row may be found.
std::optional<std::span<const std::uint32_t>> ActivationGroups::GetRestriction() const noexcept {
  if (!restriction_) return std::nullopt;
  return restriction_->words();
}

}  // namespace tessal
