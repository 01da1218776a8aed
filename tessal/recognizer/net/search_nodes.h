// The kinds of nodes. How they work together on the usual road, for one grammar:
//
//   ForwardNode      searches the grammar while frames arrive
//   ResultNode       makes a small grammar of what was found
//   SecondPassNode   searches that one more finely, over all frames
//   AdaptNode        aligns the best result, from which the model learns the speaker's voice
#pragma once

#include <memory>

#include "tessal/recognizer/net/decoder_node.h"

namespace tessal {

// A first search from the beginning to the end.
class ForwardNode : public DecoderNode {
 public:
  ForwardNode(const SearchNetSetup& setup, std::unique_ptr<IDecoder> decoder)
      : ForwardNode(Type::Forward, setup, std::move(decoder), true) {}

 protected:
  ForwardNode(Type type, const SearchNetSetup& setup, std::unique_ptr<IDecoder> decoder,
              bool usesPrefetcher)
      : DecoderNode(type, IStepObserver::Pass::First, setup, std::move(decoder), usesPrefetcher) {}

  void Start() override;
  void Process() override;
  void Report() override { ReportFirstPass(); }

 private:
  void ReportEndOfSpeech(std::uint32_t frame);

  std::uint32_t searchEnd_ = kOpenEnd;    // where the decoder was done
  std::uint32_t endOfSpeech_ = kOpenEnd;  // where silence ended the search
  bool hasReportedEnd_ = false;
};

// A first search of a grammar that is decoded from its end: while frames arrive it only has them
// scored, and searches once it knows where speech ends. It may begin early, in the hope that a
// silence is the end.
class BackwardNode final : public DecoderNode {
 public:
  BackwardNode(const SearchNetSetup& setup, std::unique_ptr<IDecoder> decoder)
      : DecoderNode(Type::Backward, IStepObserver::Pass::First, setup, std::move(decoder), true) {}

 protected:
  void Start() override;
  void Handle(const NodeCommand& command) override;
  void Process() override;
  void Report() override { ReportFirstPass(); }

 private:
  enum class State : std::uint8_t { Scoring, Early, Searching };

  void ScoreNext();
  void BeginAtEnd();

  State state_ = State::Scoring;
  std::uint32_t earlyMs_ = 0;  // silence after which the search begins early; 0: never
  std::uint32_t earlyFrame_ = kOpenEnd;
  std::uint32_t step_ = kOpenEnd;         // that comes next, going down; kOpenEnd: none is left
  std::uint32_t backwardEnd_ = kOpenEnd;  // where the silence ended the speech
};

// Tells whether there was speech at all. It reports nothing: its decoder is asked.
class PhoneLoopNode final : public DecoderNode {
 public:
  PhoneLoopNode(const SearchNetSetup& setup, std::unique_ptr<IPhoneLoop> decoder)
      : DecoderNode(Type::Other, IStepObserver::Pass::None, setup, std::move(decoder), false) {}

  std::uint32_t GetLoopScore() const {
    return static_cast<const IPhoneLoop&>(decoder()).GetLoopScore();
  }

 protected:
  void Process() override;
  void Report() override { isFinished_ = true; }
};

// Turns a finished first search into the grammar of a second one.
class ResultNode final : public SearchNode {
 public:
  // The decoder belongs to another node, which lives longer.
  ResultNode(const SearchNetSetup& setup, const SecondPassWanted& wanted, std::uint32_t frame)
      : SearchNode(Type::Result, IStepObserver::Pass::First, *setup.reports, setup.observer),
        setup_(setup),
        decoder_(*wanted.decoder),
        kind_(wanted.kind),
        frame_(frame) {}

 protected:
  void Start() override;
  void Handle(const NodeCommand& command) override;
  void Process() override;
  void Finish() override;
  void Report() override;

 private:
  const SearchNetSetup& setup_;
  IDecoder& decoder_;
  std::uint32_t kind_;
  std::uint32_t frame_;
  SecondPassReady ready_;
};

class SecondPassNode final : public DecoderNode {
 public:
  // `searched`: the network of the first search, which ended at `end`.
  SecondPassNode(const SearchNetSetup& setup, std::unique_ptr<IDecoder> decoder, SearchFst searched,
                 std::uint32_t end)
      : DecoderNode(Type::SecondPass, IStepObserver::Pass::Second, setup, std::move(decoder),
                    false),
        searched_(std::move(searched)),
        lastFrame_(end) {}

 protected:
  void Process() override;
  void Report() override;

 private:
  // The result looks its words up in the first grammar, which must stay as it is until then.
  SearchFst searched_;
  std::uint32_t lastFrame_;
};

// Learns from a result how the speaker's voice differs from the model.
class AdaptNode final : public DecoderNode {
 public:
  // The context of `decoder` has nothing but the words of the result, which ends at `end`.
  // `delivers`: reports the alignment, too. `adapts`: see SpeakerProfile::Update.
  AdaptNode(const SearchNetSetup& setup, std::unique_ptr<IDecoder> decoder, std::uint32_t end,
            bool delivers, bool adapts)
      : DecoderNode(Type::Adapt, IStepObserver::Pass::Adaptation, setup, std::move(decoder), false),
        lastFrame_(end),
        delivers_(delivers),
        adapts_(adapts) {}

 protected:
  void Process() override;
  void Report() override;

 private:
  std::uint32_t lastFrame_;
  bool delivers_;
  bool adapts_;
};

}  // namespace tessal
