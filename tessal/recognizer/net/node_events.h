// What a recogniser tells the nodes of its search network, and what they report.
#pragma once

#include <cstdint>
#include <variant>
#include <vector>

#include "tessal/context/ctx.h"
#include "tessal/result/result.h"

namespace tessal {

class IDecoder;
class SearchNode;

inline constexpr std::uint32_t kOpenEnd = 0xFFFFFFFF;  // as a frame: not known yet

// To the nodes. Frames count in the utterance.
struct EndUtterance {
  bool beginsAnew = false;  // at once, so that plugins needn't be told to give up
};
struct StopAtFrame {
  std::uint32_t frame;
};
struct BeginSearch {};
struct TrailingSilence {
  std::uint32_t start;
  std::uint16_t length;  // so far
  std::uint16_t total;   // with what belongs to it before its start was known
};
struct SpeechResumed {};
struct AllReportedEnd {};  // every search has reported the end of speech
struct AllSearchesDone {};
struct FirstFrame {};
using NodeCommand = std::variant<EndUtterance, StopAtFrame, BeginSearch, TrailingSilence,
                                 SpeechResumed, AllReportedEnd, AllSearchesDone, FirstFrame>;

// From the nodes.
struct SecondPassWanted {
  IDecoder* decoder;   // of the finished first pass; good until ReleaseSearchData
  std::uint32_t kind;  // as which kind of context it has searched its own
};
struct SecondPassReady {
  Ref<ICtx> context;
  SearchFst searched;  // by the first pass; empty: that was no network
};
struct ResultReported {
  Ref<IResult> result;  // null: none
};
struct SearchEnded {
  enum class How : std::uint8_t { AtSilence, ByItself, Otherwise } how;
  std::uint32_t silenceEnd = 0;  // of AtSilence
};
struct BackwardSearchWanted {};
struct EndOfSpeechReported {
  std::uint32_t frame;
};
struct NodeReport {
  std::variant<SecondPassWanted, SecondPassReady, ResultReported, SearchEnded, BackwardSearchWanted,
               EndOfSpeechReported>
      what;
  std::uint32_t frame;  // the sender's position
  Ref<SearchNode> sender;
};
using NodeReports = std::vector<NodeReport>;

}  // namespace tessal
