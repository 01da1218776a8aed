/*
 * Searches a word pair grammar frame by frame for the cheapest ways to say its sentences. A visit
 * holds the slots of all units of one pair's second word; Step() first notes the words that end,
 * then moves the paths inside the visits, then lets followers in, and finally frees visits without
 * live slots. Costs stay small because the best one of the last frame is subtracted, and `total_`
 * sums up what was taken off. BeamControl sets the limit from the number of slots that lived after
 * the last frame. Paths lead back through nodes of `history_`, from which FetchNBest() makes the
 * sentences.
 */
#include "tessal/search/wordpair/word_pair_decoder.h"

#include <algorithm>
#include <numeric>
#include <utility>

#include "tessal/context/fst_context.h"

namespace tessal {
namespace {

// As those of first searches: what one of them has heard, a second one mustn't lose.
constexpr std::int32_t kMostBeam = 2500;
// Costs in a frame contain its own score and count from the best path before it. The margin leaves
// room for that score beside the beam.
constexpr std::int32_t kMargin = 512;

}  // namespace

// BeamControl

void BeamControl::Start(std::int32_t most, std::uint32_t target) noexcept {
  most_ = beam_ = most;
  target_ = target;
  isAdapting_ = false;
  std::ranges::fill(products_, 0u);
  std::ranges::fill(squares_, 0u);
  next_ = 0;
}

// Steers by the ratio of beam to slots in the latest frames: each missing slot moves the beam by
// about a fifth of that ratio. With beam 300, 3000 slots in all five frames and target 1000, the
// ratio is 12 (in 1 / 128), the step 25 * -2000 * 12 >> 14 = -37, and the new beam 263.
void BeamControl::Adapt(std::uint32_t nbrActive, std::uint32_t nbrFramesDone) noexcept {
  constexpr std::uint32_t kFramesBefore = 11;
  constexpr std::int64_t kGain = 25;
  constexpr std::int64_t kMostStep = 0x1fffc000;  // in 1 / 16384 of the beam's unit
  if (isAdapting_) {
    std::uint64_t products = 0;
    // Starts at 1 so that frames without live slots don't divide by 0. Their products are 0 as
    // well, and the beam stays.
    std::uint64_t squares = 1;
    for (std::size_t i = 0; i < kFrames; ++i) {
      products += products_[i];
      squares += squares_[i];
    }
    // In 1 / 128: how much beam one more slot takes.
    if (products < 0x2000000) {
      products *= 128;
    } else {
      squares = std::max<std::uint64_t>(squares / 128, 1);
    }
    const auto ratio =
        static_cast<std::int64_t>(std::min<std::uint64_t>(products / squares, kMostStep));
    const std::int64_t missing = std::int64_t{target_} - nbrActive;
    const std::int64_t step = std::clamp(kGain * missing * ratio, -kMostStep, kMostStep);
    const std::int32_t least = beam_ / 3;
    beam_ = std::max(std::min(beam_ + static_cast<std::int32_t>(step >> 14), most_), least);
  } else {
    isAdapting_ = nbrFramesDone >= kFramesBefore || nbrActive > target_ / 4;
  }
  if (!isAdapting_) return;
  products_[next_] = static_cast<std::uint64_t>(beam_) * nbrActive >> 3;
  squares_[next_] = std::uint64_t{nbrActive} * nbrActive >> 3;
  next_ = (next_ + 1) % kFrames;
}

// WordPairDP

WordPairDP::WordPairDP(const DecoderSetup& setup)
    : DecoderBase(setup),
      grammar_(*setup.context->QueryInterface<WordPairContext>()),
      maySkipUnits_(model().GetHeader().maySkipUnits) {}

void WordPairDP::ReadPairs() {
  if (changesRead_ == grammar_.CountChanges()) return;
  const std::vector<WordPairContext::Word>& words = grammar_.words();
  pairs_.assign(1, {0});
  pairsOf_.clear();
  for (const WordPairContext::Word& word : words) {
    pairsOf_.push_back(static_cast<std::uint32_t>(pairs_.size()));
    for (const std::uint32_t follower : word.followers) {
      if (grammar_.IsEnabled(follower)) pairs_.push_back({follower});
    }
  }
  pairsOf_.push_back(static_cast<std::uint32_t>(pairs_.size()));
  wordEndOf_.assign(words.size(), kNone);
  // Set last: if an allocation fails before, the next start reads the pairs again.
  changesRead_ = grammar_.CountChanges();
}

void WordPairDP::OnStart() {
  nBest_.reset();
  // Of all pairs, since a failure may have left some that are in no list.
  for (Pair& pair : pairs_) pair.visit = kNone;
  live_.clear();
  freeVisits_.resize(visits_.size());
  std::iota(freeVisits_.begin(), freeVisits_.end(), 0u);
  std::ranges::fill(wordEndOf_, kNone);
  history_.Reset();
  ReadPairs();
  IConfig& config = BorrowContext()->Config();
  recordsUnits_ = config.GetParam(ZR_CTX_PRIVPARAM_ALIGNMENT) != 0;
  beam_.Start(kMostBeam, config.GetParam(ZR_CTX_PARAM_MAXACTIVE));
  normaliser_ = 0;
  total_ = 0;
  nbrFinalFrames_ = nbrActive_ = 0;
  beginsWithWord_ = false;
  if (grammar_.words().empty() || !grammar_.IsEnabled(0)) return;
  // The first unit of a pause may last no frame. Words are said from the first unit on.
  beginsWithWord_ = (grammar_.words()[0].flags & WordPairContext::kIsShown) != 0;
  if (beginsWithWord_) return;
  ForEachPronunciation(VisitOf(0), [&](const auto&, Slot* slots, std::uint16_t) {
    slots[0].cost = 0;
    ++nbrActive_;
  });
}

// Returns the visit of a pair, or gives it a free one with all slots idle. The reference is good
// until the next call, which may enlarge `visits_`.
WordPairDP::Visit& WordPairDP::VisitOf(std::uint32_t pair) {
  std::uint32_t& id = pairs_[pair].visit;
  if (id != kNone) return visits_[id];
  if (freeVisits_.empty()) {
    freeVisits_.push_back(static_cast<std::uint32_t>(visits_.size()));
    visits_.emplace_back();
  }
  id = freeVisits_.back();
  freeVisits_.pop_back();
  live_.push_back(id);
  Visit& visit = visits_[id];
  visit.pair = pair;
  std::size_t nbrUnits = 0;
  for (const auto& units : grammar_.words()[pairs_[pair].word].pronunciations) {
    nbrUnits += units.size();
  }
  visit.slots.assign(nbrUnits, Slot());
  return visit;
}

template <class Function>
void WordPairDP::ForEachPronunciation(Visit& visit, Function function) {
  Slot* slots = visit.slots.data();
  std::uint16_t pronunciation = 0;
  for (const std::vector<UnitId>& units :
       grammar_.words()[pairs_[visit.pair].word].pronunciations) {
    function(units, slots, pronunciation++);
    slots += units.size();
  }
}

std::uint32_t WordPairDP::Step(std::uint32_t frame) {
  nBest_.reset();
  frameScores_.Fetch(*scores_);
  beam_.Adapt(nbrActive_, nbrFramesDone());
  threshold_ = beam_.beam() + kMargin;
  best_ = kIdle;
  isBestFinal_ = false;
  // EndWords() needs the slots as the last frame left them, so it runs before Advance() overwrites
  // them. Followers enter after Advance(), or they would hear the frame twice.
  EndWords(frame);
  Advance(frame);
  if (frame == 0 && beginsWithWord_) Enter(0, 0, WordHistory::kNone);
  for (const WordEnd& end : wordEnds_) {
    wordEndOf_[end.word] = kNone;
    EnterFollowers(end);
  }
  // Not earlier, since EndWords() and Advance() add `total_` to costs from before the frame. With
  // a score of 20 in each of two frames, the slot holds 20 both times, and `total_` goes from 0 to
  // 20: together 40.
  total_ += normaliser_;
  normaliser_ = best_ == kIdle ? 0 : best_;
  nbrFinalFrames_ = isBestFinal_ ? nbrFinalFrames_ + 1 : 0;
  DropIdle();
  return 0;
}

// Paths that are in the last unit of a word may go on to another one in this frame. For each word
// before it, only the best pronunciation does.
void WordPairDP::EndWords(std::uint32_t frame) {
  wordEnds_.clear();
  for (const std::uint32_t id : live_) {
    const std::uint32_t word = pairs_[visits_[id].pair].word;
    Cost cost = kIdle;
    Way way;
    ForEachPronunciation(visits_[id], [&](const auto& units, const Slot* slots, std::uint16_t n) {
      const Slot& last = slots[units.size() - 1];
      if (last.cost > threshold_ || last.cost >= cost) return;
      cost = last.cost;
      way = {total_ + cost, last.back, {word, n, static_cast<std::uint16_t>(units.size() - 1)}};
    });
    if (cost == kIdle) continue;
    std::uint32_t& end = wordEndOf_[word];
    // Visits of one word behind different words share a node: the first one adds it, the others
    // add their ways to it. Followers go on from the cheapest cost.
    if (end == kNone) {
      end = static_cast<std::uint32_t>(wordEnds_.size());
      wordEnds_.push_back({word, cost, history_.Add(frame, way)});
      continue;
    }
    history_.AddWay(wordEnds_[end].node, way);
    wordEnds_[end].cost = std::min(wordEnds_[end].cost, cost);
  }
}

// Every slot takes what is best before the frame: its own path or that of the unit before it, or,
// where units may be left out, of the one before that.
void WordPairDP::Advance(std::uint32_t frame) {
  for (const std::uint32_t id : live_) {
    const std::uint32_t word = pairs_[visits_[id].pair].word;
    ForEachPronunciation(visits_[id], [&](const auto& units, Slot* slots, std::uint16_t n) {
      // From the last unit to the first, so that slots[k - 1] and slots[k - 2] still hold costs
      // from before the frame. Equal costs favour staying.
      for (std::size_t k = units.size(); k-- > 0;) {
        std::size_t from = k;
        if (k > 0 && slots[k - 1].cost < slots[from].cost) from = k - 1;
        if (k > 1 && maySkipUnits_ && slots[k - 2].cost < slots[from].cost) from = k - 2;
        // A copy, as `from` may be k itself, which the next line makes idle.
        const Slot before = slots[from];
        slots[k].cost = kIdle;
        if (before.cost == kIdle) continue;
        const Cost cost = before.cost + frameScores_.Of(units[k]) - normaliser_;
        if (cost > threshold_) continue;
        slots[k] = {cost, before.back};
        // The node tells which unit was left, and when. The last unit of a word gets its node in
        // EndWords().
        if (recordsUnits_ && from != k) {
          const Place place{word, n, static_cast<std::uint16_t>(from)};
          slots[k].back = history_.Add(frame, {total_ + before.cost, before.back, place});
        }
        Note(cost, word);
      }
    });
  }
}

void WordPairDP::EnterFollowers(const WordEnd& end) {
  for (std::uint32_t pair = pairsOf_[end.word]; pair < pairsOf_[end.word + 1]; ++pair) {
    const std::int32_t penalty = grammar_.words()[pairs_[pair].word].penalty;
    Enter(pair, std::int64_t{end.cost} + penalty - normaliser_, end.node);
  }
}

// The cost is checked before VisitOf() is called, so that a follower that is too expensive takes
// no visit. A path that is already in the first unit keeps the slot when costs are equal.
void WordPairDP::Enter(std::uint32_t pair, std::int64_t entering, WordHistory::NodeId back) {
  const std::uint32_t word = pairs_[pair].word;
  std::size_t first = 0;
  for (const std::vector<UnitId>& units : grammar_.words()[word].pronunciations) {
    const std::int64_t cost = entering + frameScores_.Of(units[0]);
    if (cost <= threshold_) {
      Slot& slot = VisitOf(pair).slots[first];
      if (cost < slot.cost) {
        slot = {static_cast<Cost>(cost), back};
        Note(slot.cost, word);
      }
    }
    first += units.size();
  }
}

void WordPairDP::Note(Cost cost, std::uint32_t word) noexcept {
  if (cost > best_) return;
  const bool isFinal = (grammar_.words()[word].flags & WordPairContext::kEndsUtterance) != 0;
  isBestFinal_ = isFinal || (cost == best_ && isBestFinal_);
  best_ = cost;
}

void WordPairDP::DropIdle() {
  nbrActive_ = 0;
  std::erase_if(live_, [&](std::uint32_t id) {
    const auto nbrLive = static_cast<std::uint32_t>(std::ranges::count_if(
        visits_[id].slots, [](const Slot& slot) { return slot.cost != kIdle; }));
    nbrActive_ += nbrLive;
    if (nbrLive != 0) return false;
    pairs_[visits_[id].pair].visit = kNone;
    freeVisits_.push_back(id);
    return true;
  });
  if (!history_.IsCollectionDue()) return;
  std::vector<WordHistory::NodeId> nodes;
  // Later paths and lists go back from the live slots, so each of their nodes must be named here.
  for (const std::uint32_t id : live_) {
    for (const Slot& slot : visits_[id].slots) {
      if (slot.cost != kIdle) nodes.push_back(slot.back);
    }
  }
  history_.Collect(std::move(nodes));
}

// Sentences must have reached the last unit of a word with kEndsUtterance; paths that are still
// inside a word don't count. The list is made once and kept until a new frame, a new start or
// ReleaseSearchData() drops it.
HistoryNBest& WordPairDP::FetchNBest() {
  if (nBest_) return *nBest_;
  std::vector<Way> ends;
  for (const std::uint32_t id : live_) {
    const std::uint32_t word = pairs_[visits_[id].pair].word;
    if ((grammar_.words()[word].flags & WordPairContext::kEndsUtterance) == 0) continue;
    ForEachPronunciation(visits_[id], [&](const auto& units, const Slot* slots, std::uint16_t n) {
      const Slot& last = slots[units.size() - 1];
      if (last.cost == kIdle) return;
      const Place place{word, n, static_cast<std::uint16_t>(units.size() - 1)};
      ends.push_back({total_ + last.cost, last.back, place});
    });
  }
  return nBest_.emplace(history_, ends, nbrFramesDone());
}

}  // namespace tessal
