// The search of lexical trees.
//
// All words are in one tree, and the grammar says which of them may follow each other. So what a
// path may still become depends on the word said before, and the tree is searched once for each
// such word: a phone in progress is a node of the tree, together with the word before.
//
//             tree, behind "call"        waiting         tree, behind "Ann"
//     ... ->  a - n          ->          "Ann"      ->   l - e - e          -> ...
//
// At the end of a pronunciation the network says which words may stand there, and the path waits
// at each of them, in silence (waiting_words.h). In the next frame, the best one of the paths that
// wait at a word enters the tree again. All of them are noted as ways to the word, and from these
// notes come the best sentences (history_n_best.h).
//
// The phones of a node are a group, and groups stand in a row, those of children before those of
// their parents. The row is written anew with each frame, and words begin when that is done. So
// whoever enters a node finds there what is as old as himself.
#pragma once

#include <cstdint>
#include <optional>
#include <vector>

#include "tessal/search/decoder_base.h"
#include "tessal/search/frame_scores.h"
#include "tessal/search/lextree/allowed_branches.h"
#include "tessal/search/lextree/known_followers.h"
#include "tessal/search/lextree/waiting_words.h"
#include "tessal/search/tree/tree_beam.h"
#include "tessal/search/tree/tree_token.h"
#include "tessal/search/word_history.h"
#include "tessal/treectx/lextree/lex_tree_ctx.h"

namespace tessal {

// What was said from the beginning of an utterance to its end.
struct LexTreeSentence {
  struct Word {
    WordNetwork::NodeId node;
    std::uint32_t begin;  // boundaries between frames; the pause behind a word is its own
    std::uint32_t end;
  };
  // Without the word penalties of the best sentence.
  std::int64_t score = 0;
  std::vector<Word> words;  // the first one is the start word, the silence at the beginning
};

class LexTreeDP final : public DecoderBase {
 public:
  // REQUIRES: a context with an ILexTreeCtx.
  explicit LexTreeDP(const DecoderSetup& setup);

  // Until then, the grammar can't be changed.
  void ReleaseSearchData() override;
  // The limit counts frames in which the best path waited behind a word.
  bool IsFinished() const override { return nbrFramesBehindWord_ >= frameLimit(); }
  bool AcceptsBatches() const override;

  // --- for builders, until the search data are released ---
  ILexTreeCtx& grammar() const noexcept { return grammar_; }
  // The best sentences that may end now.
  std::vector<LexTreeSentence> FetchBest(std::size_t count);

  // Phones in progress and waiting words.
  std::size_t GetNbrLive() const noexcept { return now_.phones.size() + waiting_.CountPaths(); }

 private:
  using Cost = TreeBeam::Cost;
  using NodeId = PrefixTree::NodeId;
  using WordId = WordNetwork::NodeId;
  using BranchId = AllowedBranches::BranchId;
  static constexpr std::uint32_t kNone = 0xFFFFFFFF;

  // Its origin is a place in the history.
  using Token = TreeToken;

  struct Phone {
    WordId before;             // kNoNode: nothing was said yet
    BranchId branch;           // of the branches that may follow the word before
    std::uint32_t firstToken;  // one for each unit
    std::uint32_t next;        // of the group
    Cost best;                 // of its tokens
  };
  struct Group {
    NodeId node;
    const UnitId* units;
    std::uint16_t nbrUnits;
    std::uint16_t depth;  // of the node; those below the root have 1
    std::uint32_t firstPhone = kNone;
    std::uint32_t nbrPhones = 0;
    // Those that were there before anybody entered. They stand side by side.
    std::uint32_t firstOld = 0;
    std::uint32_t endOfOld = 0;
  };
  // What lives at a boundary of frames.
  struct Row {
    std::vector<Group> groups;
    std::vector<Phone> phones;
    std::vector<Token> tokens;

    void Clear() noexcept {
      groups.clear();
      phones.clear();
      tokens.clear();
    }
    Token LastTokenOf(const Group& group, const Phone& phone) const noexcept {
      return tokens[phone.firstToken + group.nbrUnits - 1];
    }
  };
  // A path on its way into a node.
  struct Entering {
    WordId before;
    Cost cost;  // without the score of the unit that it enters
    WordHistory::NodeId from;
  };
  // How those of the waiting words are chosen behind which others begin. It differs between even
  // and odd frames.
  struct Selection {
    std::uint32_t share;  // of the beam, in percent; 101 to 199: 1 to 99, but from the best path on
    std::uint32_t maxWords;
  };

  // What depends on the grammar, and is made anew when that has changed.
  struct Derived {
    explicit Derived(const ILexTreeCtx& grammar);

    NetworkWalk walk;
    AllowedBranches branches;
    KnownFollowers followers;
    std::vector<UnitId> firstUnits;  // by entry of the dictionary
    std::uint32_t nbrNodesInPause;
    // The start node, if nothing but the start word ends there. Words don't begin with it.
    NodeId onlyStart = PrefixTree::kNoNode;
  };

  void OnStart() override;
  std::uint32_t Step(std::uint32_t frame) override;
  void ReadParams();

  std::uint32_t AddGroup(NodeId node, std::uint32_t depth);
  Phone& AddPhone(Group& group, WordId before, BranchId branch);
  Phone* ClaimPhone(Group& group, WordId before, BranchId branch, Cost cost);
  std::uint32_t GetPhoneLimit(const Group& group) const noexcept;
  void Enter(NodeId node, std::uint32_t depth, BranchId branch, const Entering& path);
  void EnterChildren(NodeId parent, std::uint32_t depth, BranchId branch, const Entering& path);
  void Advance(const Group& group);
  void Note(Cost cost, NodeId node) noexcept;
  template <class MustGo>
  void Drop(MustGo mustGo);
  void KeepPhoneLimit(std::size_t nbrSeen);
  void Narrow(std::size_t nbrExpected, bool isWithWaiting);

  Cost ChooseWords();
  void BeginWords();
  void CollectWordEnds();
  void KeepBestPath();
  bool NoteWaiting() noexcept;
  void CollectHistory();

  ILexTreeCtx& grammar_;
  const LexicalTree& tree_;
  const WordNetwork& network_;
  Ref<RefCounted> lease_;
  std::uint64_t revision_ = 0;
  std::optional<Derived> derived_;

  Cost wordPenalty_ = 0;
  bool hasFixedQuota_ = false;
  std::uint32_t leastPhones_ = 0;
  std::int32_t groupShare_ = 100;
  Selection selections_[2];
  TreeBeam beam_;
  std::vector<Cost> costs_;  // for a look at the beam

  Row now_, next_;
  Row dropped_;                        // for Drop()
  std::vector<std::uint32_t> places_;  // of groups in the next row, by node
  FrameScores frameScores_;
  Cost best_ = 0;
  NodeId bestNode_ = PrefixTree::kRoot;
  Cost normaliser_ = 0;     // the best cost of the last frame
  std::int64_t total_ = 0;  // what was taken off all costs
  std::uint32_t nbrFramesBehindWord_ = 0;

  WaitingWords waiting_;
  std::vector<const WaitingWords::Word*> beginning_;  // the words behind which others begin
  WordHistory history_;
};

}  // namespace tessal
