// The search of word lists: one walk through the tree of all pronunciations.
//
// What words have in common is searched once, so a long list costs little more than a short one. A
// path begins at the root, goes from node to child, and is complete in a leaf, which is the pause
// behind the word. A node that lives has the best path for each of its units:
//
//   unit[k] = min(unit[k], unit[k - 1]) + score(k)       unit[0] also from the parent's last unit
//
// Live nodes stand in a row, children before their parents, and are written anew with each frame.
// So a parent finds a child as it is after the frame, and compares like with like; in another order
// a path could pass two units in one frame.
//
// A list can be heard in two ways:
//
// - The root is the pause before the word, and the utterance is one entry of the list. What is
//   alive in leaves at the end are the results.
// - The root is any speech, and never dies: words are heard within a sentence. Now and then, the
//   leaves that are better than the root are taken away and remembered (word_ends.h).
#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "tessal/search/decoder_base.h"
#include "tessal/search/frame_scores.h"
#include "tessal/search/tree/tree_beam.h"
#include "tessal/search/tree/tree_token.h"
#include "tessal/search/tree/word_ends.h"
#include "tessal/treectx/words/tree_ctx.h"

namespace tessal {

class TreeDP final : public DecoderBase {
 public:
  // REQUIRES: a context with an ITreeCtx, whose tree stays as it is.
  explicit TreeDP(const DecoderSetup& setup);

  void ReleaseSearchData() override;
  // The limit counts frames in which the best path was behind a word.
  bool IsFinished() const override { return nbrFramesBehindWord_ >= frameLimit(); }
  bool AcceptsBatches() const override { return true; }

  // --- for builders, until the search data are released ---
  const ITreeCtx& grammar() const noexcept { return grammar_; }
  // The best words and phrases: those that were collected, else those in which the utterance may
  // end now.
  std::vector<TreeWordEnd> FetchBest(std::size_t count);
  // All in which the utterance may end now, each once, the best one first.
  std::vector<TreeWordEnd> FetchLive() const;

  std::size_t GetNbrLive() const noexcept { return now_.nodes.size(); }

 private:
  using Cost = TreeBeam::Cost;
  using NodeId = PrefixTree::NodeId;
  static constexpr std::uint32_t kNone = 0xFFFFFFFF;

  // Its origin is the frame where the word began.
  using Token = TreeToken;

  // A node through which there is a path, with all that a frame asks of it: trees are large, and
  // their nodes lie far apart.
  struct Live {
    const UnitId* units;
    NodeId node;
    NodeId firstChild;
    std::uint32_t firstToken;  // one for each unit
    Cost best;                 // of its tokens
    std::uint16_t nbrChildren;
    std::uint16_t nbrUnits;
    // Has as many tokens again, which tell of the word behind which the path is: what it cost, and
    // where it ended.
    bool isLeaf;

    std::uint32_t nbrTokens() const noexcept { return isLeaf ? 2u * nbrUnits : nbrUnits; }
  };
  // What lives at a boundary of frames.
  struct Row {
    std::vector<Live> nodes;
    std::vector<Token> tokens;
    std::uint32_t nbrTokens = 0;  // behind them is room for more

    Token LastTokenOf(const Live& live) const noexcept {
      return tokens[live.firstToken + live.nbrUnits - 1];
    }
    void MakeRoom(std::uint32_t nbrMore) {
      if (nbrTokens + nbrMore > tokens.size()) tokens.resize(2 * tokens.size() + nbrMore);
    }
    void Clear() noexcept {
      nodes.clear();
      nbrTokens = 0;
    }
  };
  // Of any node: what its parent has to know.
  struct Entrance {
    std::uint32_t place = kNone;  // in the next row; kNone: it isn't there
    UnitId firstUnit = 0;
  };

  void OnStart() override;
  std::uint32_t Step(std::uint32_t frame) override;

  std::span<const UnitId> UnitsOf(NodeId node) const noexcept {
    return dictionary_[tree_.GetEntry(node)].units();
  }
  std::uint32_t Activate(NodeId node);
  void EnterChildren(const Live& parent);
  void Advance(const Live& live);
  void Note(Cost cost, NodeId node) noexcept;
  void KeepLimit(std::size_t nbrSeen);
  template <class MustGo>
  void Drop(MustGo mustGo);
  const Live* FindRoot() const noexcept;  // null: it died
  TreeWordEnd ReadLeaf(const Live& leaf) const noexcept;
  void CollectWordEnds();
  void EmptyLeaves();
  std::vector<TreeWordEnd> FetchCollected(std::size_t count);

  const ITreeCtx& grammar_;
  const WordTree& tree_;
  const HMMDict& dictionary_;
  const std::uint32_t nbrNodesInPause_;
  TreeBeam beam_;
  std::vector<Cost> costs_;  // for a look at the beam
  bool keepsRoot_ = false;
  bool collects_ = false;

  Row now_, next_;
  std::vector<Entrance> entrances_;  // by node
  FrameScores frameScores_;
  Cost best_ = 0;
  NodeId bestNode_ = PrefixTree::kRoot;
  Cost normaliser_ = 0;                   // the best cost of the last frame
  std::int64_t total_ = 0;                // what was taken off all costs
  std::vector<std::int64_t> rootScores_;  // where words begin, by boundaries of frames
  std::uint32_t nbrFramesBehindWord_ = 0;

  TreeWordEnds wordEnds_;
  bool isSure_ = false;  // that a word was said
};

}  // namespace tessal
