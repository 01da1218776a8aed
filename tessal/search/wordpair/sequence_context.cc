/*
 * Makes a grammar for a second search out of the word sequences that a first one found. Sequences
 * are merged into a WordGraph where they begin alike, pauses are put between the words, and
 * ExpandedGraph then gives each word copies with known neighbours. With these the phones of a word
 * can be mapped to the units they have in that context. MakeSequenceContext runs the steps in this
 * order and gives up early if no sequence could be used.
 */
#include "tessal/search/wordpair/sequence_context.h"

#include <algorithm>
#include <iterator>
#include <memory_resource>
#include <span>
#include <utility>

#include "tessal/search/word_graph.h"
#include "tessal/search/wordpair/expanded_graph.h"

namespace tessal {
namespace {

// Stand where a list has no words of its own. Keys of words are lower.
constexpr std::uint64_t kStartPause = std::uint64_t{1} << 32;
constexpr std::uint64_t kEndPause = std::uint64_t{2} << 32;
constexpr std::uint64_t kRoot = std::uint64_t{3} << 32;
// Marks the units of words that are no phones. Their scores are those of the others.
constexpr UnitId kNamedUnit = 0x8000;

class SequenceContextMaker {
 public:
  SequenceContextMaker(const AcMod& model, const IWordPronunciations& words,
                       const WordSequences& found, std::uint32_t count)
      : header_(model.GetHeader()),
        tree_(model.BorrowPhoneticTree()),
        words_(words),
        start_(found.startWord),
        end_(found.endWord) {
    // Both words are needed as different ones that can be heard. Otherwise both ends become plain
    // pauses, even if one of the words would do.
    if (start_ == end_ || PronunciationsOf(found.startWord).empty() ||
        PronunciationsOf(found.endWord).empty()) {
      start_ = kStartPause;
      end_ = kEndPause;
    }
    for (const std::vector<std::uint32_t>& sequence : found.sequences) {
      if (count == 0) break;
      // Sequences that are refused don't use up the count. One that is there already adds nothing
      // but still counts.
      if (AddSequence(sequence)) --count;
    }
  }

  bool IsEmpty() const { return graph_.nodes().empty(); }

  // Call it once, and only if the graph isn't empty: it puts pauses into graph_ itself.
  void Fill(WordPairContext& context) {
    graph_.InsertPauses();
    graph_.CountEntrances();
    const ExpandedGraph graph(graph_);
    const std::vector<ExpandedGraph::Node>& nodes = graph.nodes();
    // Where there is no neighbour, phone 0 stands: a pause.
    std::vector<PhoneId> before(nodes.size(), 0);
    // Starts behind the root, so the words that follow it keep the pause before them. A pause with
    // several ways in gets the sound of the last one.
    for (std::size_t i = 1; i < nodes.size(); ++i) {
      for (const ExpandedGraph::NodeId follower : nodes[i].followers) {
        before[follower] = SoundOf(nodes[i].pronunciation).last;
      }
    }
    for (std::size_t i = 1; i < nodes.size(); ++i) {
      const std::vector<ExpandedGraph::NodeId>& followers = nodes[i].followers;
      // The first follower is enough, as a word has at most one here. Only pauses can have more.
      const PhoneId behind =
          followers.empty() ? 0 : SoundOf(nodes[followers.front()].pronunciation).first;
      // The cast keeps the low 32 bits, so kStartPause and kEndPause both become word 0.
      WordPairContext::Word word{static_cast<std::uint32_t>(nodes[i].word), 0, 0, {}, {}};
      std::vector<UnitId> units = UnitsOf(nodes[i].pronunciation, before[i], behind);
      // What has a sound alone may have none beside others.
      if (units.empty()) units.push_back(static_cast<UnitId>(header_.silenceState));
      word.pronunciations = {std::move(units)};
      // The root isn't added to the context, so node i becomes word i - 1.
      for (const ExpandedGraph::NodeId follower : followers) word.followers.push_back(follower - 1);
      if (followers.empty()) {
        word.flags = WordPairContext::kEndsUtterance;
      } else if (nodes[i].word != start_) {
        word.flags = WordPairContext::kIsShown;
        word.penalty = header_.wordPenalty;
      } else if (i == 1) {
        word.flags = WordPairContext::kBeginsUtterance;
      }
      context.AddWord(std::move(word));
    }
  }

 private:
  struct Sound {
    TranscriptionType type;
    std::vector<std::uint16_t> symbols;
    PhoneId first, last;  // as neighbours of others
  };

  // Those that make a sound: first searches know no others.
  std::vector<std::uint32_t> PronunciationsOf(std::uint32_t word) const {
    std::vector<std::uint32_t> pronunciations;
    if (word >= words_.GetNbrWords()) return pronunciations;
    const auto [begin, end] = words_.GetRange(word);
    for (std::uint32_t n = begin; n != end; ++n) {
      // Tried with a pause on both sides, that is, as if the word were said alone.
      if (!UnitsOf(n, tree_.pausePhone, tree_.pausePhone).empty()) pronunciations.push_back(n);
    }
    return pronunciations;
  }

  // Sequences share the words with which they begin alike. All pronunciations of a word lead to all
  // those of the next one.
  bool AddSequence(const std::vector<std::uint32_t>& sequence) {
    const auto isMute = [this](std::uint32_t word) { return PronunciationsOf(word).empty(); };
    // Checked before anything is added, so a refused sequence leaves no trace in the graph.
    if (std::ranges::any_of(sequence, isMute)) return false;
    if (graph_.nodes().empty()) graph_.AddNode(kRoot, kRoot);
    std::vector<std::uint64_t> words = {start_};
    words.insert(words.end(), sequence.begin(), sequence.end());
    words.push_back(end_);
    std::vector<WordGraph::NodeId> at = {0};
    for (const std::uint64_t word : words) at = Follow(at, word);
    return true;
  }

  std::vector<WordGraph::NodeId> Follow(const std::vector<WordGraph::NodeId>& at,
                                        std::uint64_t word) {
    std::vector<WordGraph::NodeId> next;
    // One node speaks for all in `at`: they are pronunciations of the same word and have the same
    // followers. After "A B", the sequence "A C" finds the nodes of A here and makes new ones only
    // from C on.
    std::ranges::copy_if(graph_.nodes()[at.front()].followers, std::back_inserter(next),
                         [&](auto follower) { return graph_.nodes()[follower].word == word; });
    if (!next.empty()) return next;
    if (word == kStartPause || word == kEndPause) {
      next.push_back(graph_.AddNode(word, word));
    } else {
      for (const std::uint32_t n : PronunciationsOf(static_cast<std::uint32_t>(word))) {
        next.push_back(graph_.AddNode(word, n));
      }
    }
    // If the last word has 2 pronunciations and this one 3, that makes 6 arcs.
    for (const WordGraph::NodeId from : at) {
      for (const WordGraph::NodeId to : next) graph_.AddArc(from, to);
    }
    return next;
  }

  Sound SoundOf(std::uint64_t pronunciation) const {
    Sound sound{TranscriptionType::Phones, {}, tree_.anyPhone, tree_.anyPhone};
    if (pronunciation >= kStartPause) {
      sound.symbols.push_back(tree_.pausePhone);
    } else {
      sound.type = words_.Fetch(static_cast<std::uint32_t>(pronunciation), sound.symbols);
    }
    // Named units tell nothing about phones, so neighbours of such a word see anyPhone.
    if (sound.type != TranscriptionType::Units && !sound.symbols.empty()) {
      sound.first = sound.symbols.front();
      sound.last = sound.symbols.back();
    }
    return sound;
  }

  std::vector<UnitId> UnitsOf(std::uint64_t pronunciation, PhoneId before, PhoneId behind) const {
    Sound sound = SoundOf(pronunciation);
    if (sound.type == TranscriptionType::Units) {
      for (UnitId& unit : sound.symbols) unit |= kNamedUnit;
      // Moved explicitly, because a member of a local object would be copied on return.
      return std::move(sound.symbols);
    }
    std::pmr::vector<UnitId> units;
    tree_.MapPhonesToUnitsInContext(sound.symbols, before, behind, kStartsWord | kEndsWord, units,
                                    nullptr);
    return {units.begin(), units.end()};
  }

  const AcModHeader& header_;
  const PhoneticTree& tree_;
  const IWordPronunciations& words_;
  std::uint64_t start_;
  std::uint64_t end_;
  WordGraph graph_;
};

}  // namespace

// Returns null if no sequence could be used. The parent is read for its model first and handed
// over last. `model` holds the model meanwhile, as the maker has only references into it.
Ref<WordPairContext> MakeSequenceContext(Ref<ICtx> parent, const IWordPronunciations& words,
                                         const WordSequences& found, std::uint32_t maxNBest) {
  const Ref<AcMod> model(parent->BorrowAcMod());
  SequenceContextMaker maker(*model, words, found, maxNBest);
  if (maker.IsEmpty()) return nullptr;
  auto context = NewRef<WordPairContext>(model, maxNBest);
  maker.Fill(*context);
  context->SetParentCtx(std::move(parent));
  return context;
}

}  // namespace tessal
